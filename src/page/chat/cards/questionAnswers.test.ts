/*
 * Checks that what a user chose in a question survives being sent and shown again. Each row goes
 * through answersOf, its result through restoreAnswers, and answerSummary draws what that
 * rebuilds, so the three have to agree on ids, labels and the marks for skipped and typed answers.
 * The other tests cover missing answers, cancelled forms and malformed questions.
 */
import { expect, test } from 'vitest';
import type { Question } from '../../../protocol/conversation/prompts.ts';
import { answersOf, answerSummary, restoreAnswers, SKIPPED, validQuestions } from './questionAnswers.ts';

const question: Question = {
  id: 'q',
  prompt: 'Which?',
  options: [
    { id: 'a', label: 'A' },
    { id: 'b', label: 'B' },
  ],
};
/**
 * Has an Other of its own, so none is added and its id is sent like that of an ordinary option.
 */
const ownOther = { ...question, options: [...question.options, { id: 'other', label: 'Other' }] };
/**
 * Must equal the unexported id in questionAnswers.ts; with another value it would be sent as an
 * ordinary id.
 */
const CUSTOM = '__custom_other__';

test.each([
  [
    'in the order chosen, labels in the options’ order',
    question,
    ['b', 'a', CUSTOM],
    ' x ',
    ['b', 'a'],
    ['A', 'B', 'x'],
    'A, B, x',
  ],
  ['the added Other alone', question, [CUSTOM], 'x', [], ['x'], 'x'],
  ['Other with nothing typed', question, [CUSTOM], ' ', [], ['Other'], 'Other'],
  ['typed words that are also an option', question, [CUSTOM, 'a'], 'B', ['a'], ['A', 'B'], 'A, B'],
  ['an Other of the question’s own', ownOther, ['other', 'a'], 'x', ['other', 'a'], ['A', 'x'], 'A, x'],
  ['its own Other with nothing typed', ownOther, ['other'], '', ['other'], ['Other'], 'Other'],
  ['skipped', question, [SKIPPED], '', [], ['Skipped'], 'Skipped'],
])('%s: sent, and shown again', (_, asked, selected, typed, ids, labels, summary) => {
  const answers = answersOf([asked], { q: selected }, { q: typed }, false);
  expect(answers).toEqual({ q: { selected_option_ids: ids, selected_labels: labels } });
  const { selections, typedTexts } = restoreAnswers([asked], answers);
  expect(answerSummary(asked, selections.q!, typedTexts.q)).toBe(summary);
});

test('questions without a stored answer were skipped', () => {
  expect(restoreAnswers([question], {}).selections).toEqual({ q: [SKIPPED] });
});

test('a form that was cancelled has nothing chosen, also when it offers an "Other" of its own', () => {
  const cancelled = { q: { selected_option_ids: [], selected_labels: ['Canceled'] } };
  // The third argument keeps "Canceled" from being taken for typed text, which would select Other.
  expect(restoreAnswers([ownOther], cancelled, true).selections).toEqual({ q: [] });
});

test('what a model left out of its questions breaks nothing', () => {
  expect(validQuestions([null, { id: 1 }, { id: 'x', prompt: 'Why?', options: [{}, 3] }])).toEqual([
    { id: '1', prompt: '', options: [] },
    { id: 'x', prompt: 'Why?', options: [{ id: '', label: '' }] },
  ]);
  expect(validQuestions('x')).toEqual([]);
});
