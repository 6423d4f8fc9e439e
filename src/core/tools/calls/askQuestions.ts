import { isObject, trimmedText } from '../../../protocol/values/values.ts';

/** What is wrong with the questions that the model wants to ask; null when they can be shown. */
export function validateAskQuestionsArgs(args: any): string | null {
  const questions = args?.questions;
  if (!Array.isArray(questions) || questions.length === 0) {
    return 'AskQuestions requires at least one question.';
  }
  const questionIds = new Set<string>();
  for (const question of questions) {
    const { id, prompt, options } = Object(question);
    if (!trimmedText(id) || !trimmedText(prompt)) return 'AskQuestions contains an invalid question.';
    const named = `AskQuestions question "${id.trim()}"`;
    if (!Array.isArray(options) || options.length === 0) {
      return `${named} must include at least one option. Free-text follow-up questions are not supported.`;
    }
    if (!options.every(option => isObject(option) && trimmedText(option.id) && trimmedText(option.label))) {
      return `${named} contains an invalid option.`;
    }
    // Answers are told apart by these ids alone.
    if (questionIds.has(id)) return `${named} has the id of an earlier question. Give each its own.`;
    questionIds.add(id);
    if (new Set(options.map(option => option.id)).size < options.length) {
      return `${named} has two options with the same id. Give each its own.`;
    }
  }
  return null;
}
