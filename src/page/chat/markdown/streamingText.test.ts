/*
 * Feeds readableText with texts that stop in the middle of a list, fence, table, link or emphasis,
 * and compares what it lets through: unfinished markup is either closed or held back.
 */
import { expect, test } from 'vitest';
import { readableText } from './streamingText.ts';

// In "Some **bold *" the last star may still become emphasis, so it is cut, and the open "**" is
// closed behind "bold". In "- [x" the open link goes first, which leaves a bare list marker, and
// that line goes too.
test.each([
  ['Text\n-', 'Text\n'],
  ['Text\n- ', 'Text\n'],
  ['Text\n- one', 'Text\n- one'],
  ['Text\n1. ', 'Text\n'],
  ['1. one\n\n2', '1. one\n\n'],
  ['Count: 1', 'Count: 1'],
  ['1\n2\n3', '1\n2\n3'],
  ['Text\n``', 'Text\n'],
  ['Text\n```ts\nconst a', 'Text'],
  ['```\na\n```\nText', '```\na\n```\nText'],
  ['Text\n\n| a | b |', 'Text\n\n'],
  ['Text\n\n| a | b |\n| - | -', 'Text\n\n'],
  ['| a | b |\n| - | - |\n', '| a | b |\n| - | - |\n'],
  ['| a |\n| - |\n| **b', '| a |\n| - |\n| **b**'],
  ['See [the not', 'See '],
  ['See [the notes](https://docs.te', 'See '],
  ['See [the notes](https://docs.test) now', 'See [the notes](https://docs.test) now'],
  ['The first [1] of', 'The first [1] of'],
  ['- [x', ''],
  ['- [x] done', '- [x] done'],
  ['Some **bold wo', 'Some **bold wo**'],
  ['Some **bold *', 'Some **bold**'],
  ['Some **bold** text', 'Some **bold** text'],
  ['- **Key**: a\n- **Ke', '- **Key**: a\n- **Ke**'],
  ['Run `npm te', 'Run `npm te`'],
  ['Run **`npm` and `b', 'Run **`npm` and `b`**'],
  ['A snake_case name, 2 * 3, 5*3 and *.ts', 'A snake_case name, 2 * 3, 5*3 and *.ts'],
  ['Fish &am', 'Fish '],
])('of %j one can read %j', (text, readable) => {
  expect(readableText(text)).toBe(readable);
});
