/*
 * Checks what needsManyFonts counts: the different letters that begin a run of another script, not
 * how many letters or scripts a text has.
 */
import { expect, test } from 'vitest';
import { needsManyFonts } from './manyFonts.ts';

const lettersFrom = (first: number, count: number) =>
  Array.from({ length: count }, (_, index) => String.fromCodePoint(first + index));
const chinese = lettersFrom(0x4e00, 3000);
const korean = lettersFrom(0xac00, 3000);

// The first run is never counted, so 3000 Chinese letters joined by "。" add nothing, and five
// scripts of 20 letters add 99 at most.
test.each([
  ['Chinese sentences', `${chinese.join('。')}！`],
  ['Chinese words with their English ones', chinese.map(letter => `- **${letter}** (word)\n`).join('')],
  ['Korean words', korean.join(' ')],
  [
    'a few words in each of five scripts',
    [0x5d0, 0x627, 0x905, 0xe01, 0x10d0].map(at => lettersFrom(at, 20).join('')).join(' — '),
  ],
])('%s are drawn at once', (_, text) => {
  expect(needsManyFonts(text)).toBe(false);
});

test('letters that each stand beside one of another script need many fonts, also when they come one after the other', () => {
  const pairs = chinese.map((letter, index) => letter + korean[index]!);
  expect(needsManyFonts(pairs.join(''))).toBe(true);
  const searched = new Set<string>();
  // 200 pairs make 400 runs, of which 399 count. The next 200 pairs pass the limit of 500 only
  // because both calls fill the same set.
  expect(needsManyFonts(pairs.slice(0, 200).join(''), searched)).toBe(false);
  expect(needsManyFonts(pairs.slice(200, 400).join(''), searched)).toBe(true);
});
