/*
 * Lists links with what `parseResponseFileLink` makes of each: a decoded path, a path with its
 * line, or undefined.
 */
import { expect, test } from 'vitest';
import { parseResponseFileLink } from './responseFileLink.ts';

// 9007199254740993 is 2^53 + 1, which a number can't hold exactly, so the link is refused rather
// than given a rounded line.
test.each([
  ['notes/plan.md#L12', { path: 'notes/plan.md', line: 12 }],
  ['docs/a%20b%23.md', { path: 'docs/a b#.md' }],
  ['/etc/hosts', { path: '/etc/hosts' }],
  ['~/notes.md', { path: '~/notes.md' }],
  ['', undefined],
  ['#L3', undefined],
  ['//host/file', undefined],
  ['HTTPS://e.test/a.md', undefined],
  ['mailto:a@e.test', undefined],
  ['C:/work/file.txt', undefined],
  ['a.md#L0', undefined],
  ['a.md#L012', undefined],
  ['a.md#section', undefined],
  ['a.md#x#L3', undefined],
  ['a.md#L9007199254740993', undefined],
  ['100%.md', undefined],
  ['a%00.md', undefined],
])('the link "%s"', (href, expected) => {
  expect(parseResponseFileLink(href)).toEqual(expected);
});
