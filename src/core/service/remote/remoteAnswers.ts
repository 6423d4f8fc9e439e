import type { QuestionAnswers } from '../../../protocol/conversation/prompts.ts';

/** Keeps of the dashboard's response, which may be anything, the well-formed answers to the questions asked. */
export function normalizeRemoteQuestionAnswers(
  { questions }: { questions: { id: string }[] },
  rawResponse: unknown,
): QuestionAnswers['answers'] {
  const given = Object(Object(rawResponse).answers);
  const answers = questions.flatMap(({ id }) => {
    const answer = Object(Object.hasOwn(given, id) ? given[id] : undefined);
    const selected_option_ids = textsOf(answer.selected_option_ids);
    const selected_labels = textsOf(answer.selected_labels);
    const isAnswered = selected_option_ids.length > 0 || selected_labels.length > 0;
    return isAnswered ? [[id, { selected_option_ids, selected_labels }] as const] : [];
  });
  return Object.fromEntries(answers);
}

const textsOf = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter(item => typeof item === 'string' && item.trim()) : [];
