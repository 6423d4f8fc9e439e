import type { Question } from '../../../protocol/conversation/prompts.ts';
import { isObject } from '../../../protocol/values/values.ts';
import type { AnswersByQuestion } from '../../rows/types.ts';

type Option = Question['options'][number];

/** Chosen option ids, in the order they were chosen, by question id. */
export type Selections = Record<string, string[]>;

/** Stands in the selection of a question that was skipped; never sent. */
export const SKIPPED = '__skipped__';
/** The option that lets the user type an answer, where the question has none; never sent. */
const CUSTOM_OTHER = '__custom_other__';
const SKIPPED_LABEL = 'Skipped';

export function findOtherOption(options: Option[]): Option | undefined {
  return options.find(
    ({ id, label }) =>
      ['other', 'other_answer', CUSTOM_OTHER].includes(id.toLowerCase()) ||
      label.toLowerCase().startsWith('other'),
  );
}

export function withOtherOption(options: Option[]): Option[] {
  return findOtherOption(options)
    ? options
    : [...options, { id: CUSTOM_OTHER, label: 'Other (please specify)' }];
}

/** The labels of what is chosen, in the options' order; what the user has typed comes last. */
function chosenLabels(question: Question, selected: string[], typed: string | undefined): string[] {
  const options = withOtherOption(question.options);
  const other = findOtherOption(options)!;
  const chosen = options.filter(({ id }) => selected.includes(id));
  const labels = chosen.filter(option => option !== other).map(({ label }) => label);
  return chosen.includes(other) ? [...labels, typed?.trim() || 'Other'] : labels;
}

export function answerSummary(question: Question, selected: string[], typed: string | undefined): string {
  if (selected.includes(SKIPPED)) return SKIPPED_LABEL;
  return chosenLabels(question, selected, typed).join(', ') || 'No answer';
}

/** What is sent. */
export function answersOf(
  questions: Question[],
  selections: Selections,
  typedTexts: Record<string, string>,
  fixedChoices: boolean,
): AnswersByQuestion {
  const answerTo = (question: Question) => {
    const selected = (selections[question.id] ?? []).filter(Boolean);
    if (selected.includes(SKIPPED)) return { selected_option_ids: [], selected_labels: [SKIPPED_LABEL] };
    const labels = fixedChoices
      ? question.options.filter(({ id }) => selected.includes(id)).map(({ label }) => label)
      : chosenLabels(question, selected, typedTexts[question.id]);
    return {
      selected_option_ids: selected.filter(id => id !== CUSTOM_OTHER),
      selected_labels: [...new Set(labels)],
    };
  };
  return Object.fromEntries(questions.map(question => [question.id, answerTo(question)]));
}

/** Makes the selection again from what was sent. An answer that the user has typed is known only by its label. */
export function restoreAnswers(questions: Question[], answers: AnswersByQuestion, fixedChoices = false) {
  const selections: Selections = {};
  const typedTexts: Record<string, string> = {};
  for (const question of questions) {
    const { selected_option_ids: ids = [], selected_labels: labels = [] } = answers[question.id] ?? {};
    if (fixedChoices) {
      selections[question.id] = ids;
      continue;
    }
    const options = withOtherOption(question.options);
    const other = findOtherOption(options)!;
    const selected = ids.map(id => (id === CUSTOM_OTHER ? other.id : id));
    const labelsOfSelected = options.filter(({ id }) => selected.includes(id)).map(({ label }) => label);
    const typed = labels.find(label => label !== SKIPPED_LABEL && !labelsOfSelected.includes(label));
    if (typed !== undefined) {
      typedTexts[question.id] = typed;
      if (!selected.includes(other.id)) selected.push(other.id);
    }
    selections[question.id] = selected.length > 0 ? selected : [SKIPPED];
  }
  return { selections, typedTexts };
}

/** Questions as a model wrote them may lack anything. */
export function validQuestions(questions: unknown): Question[] {
  if (!Array.isArray(questions)) return [];
  return questions.filter(isObject).map(question => ({
    ...question,
    id: String(question.id ?? ''),
    prompt: String(question.prompt ?? ''),
    options: (Array.isArray(question.options) ? question.options.filter(isObject) : []).map(option => ({
      id: String(option.id ?? ''),
      label: String(option.label ?? ''),
    })),
  }));
}
