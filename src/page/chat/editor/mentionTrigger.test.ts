/*
 * Pins which "@" before the caret is a mention being typed, and which belongs to an address, a
 * version or a finished word.
 */
import { expect, test } from 'vitest';
import { findMentionTrigger } from './mentionTrigger.ts';

test.each([
  ['look at @src/ma', 'src/ma'],
  ['(@', ''],
  ['参见@索引', '索引'],
  ['Upgrade react to react@18', undefined],
  ['mail me@example', undefined],
  ['two @words here', undefined],
])('the mention being typed in %j', (typed, query) => {
  // The search reads only these two fields, so the cast spares a whole editor.
  const editor = { caret: typed.length, typedBeforeCaret: typed } as Parameters<typeof findMentionTrigger>[0];
  expect(findMentionTrigger(editor)?.query).toBe(query);
});
