/*
 * Pairs openings of thoughts with their titles; an empty title means no heading, or one too short,
 * too long or too wordy.
 */
import { expect, test } from 'vitest';
import { reasoningTitle } from './reasoningTitle.ts';

test.each([
  ['\n## Planning the `change`:\nFirst …', 'Planning the change'],
  ['**Looking at tests**  \n\nThey …', 'Looking at tests'],
  ['__Reading：__', 'Reading'],
  ['**ab**', ''],
  ['**Bold** at the beginning only', ''],
  ['#no heading', ''],
  [`# ${'word '.repeat(11)}`, ''],
  [`# ${'x'.repeat(81)}`, ''],
  ['', ''],
])('%j is titled %j', (text, title) => {
  expect(reasoningTitle(text)).toBe(title);
});
