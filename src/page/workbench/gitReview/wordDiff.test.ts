/*
 * Checks which words of two lines count as changed, how those ranges are marked in HTML, and which
 * rows of a diff are paired for comparison. The table runs wordDiff and markDiffWords together on
 * escaped text; the tests after it call markDiffWords and pairChangedLines on their own.
 */
import { expect, test } from 'vitest';
import { escapeHtml } from '../../../protocol/values/values.ts';
import type { GitDiffRow } from './unifiedDiff.ts';
import { markDiffWords, pairChangedLines, wordDiff } from './wordDiff.ts';

/** Both sides, the changed parts in brackets. */
const marked = (removed: string, added: string) => {
  const changes = wordDiff(removed, added);
  return [removed, added].map((text, side) =>
    markDiffWords(escapeHtml(text), changes[side]!)
      .replace(/<mark[^>]*>/g, '[')
      .replaceAll('</mark>', ']'),
  );
};

// Three cases expect no marks: “foo” and “bar” share nothing and count as rewritten, an empty side
// has no tokens, and 121 words with 121 blanks make 242 tokens, over the limit of 240.
test.each([
  ['x = 1;', 'y = 1;', '[x] = 1;', '[y] = 1;'],
  ['foo', 'bar', 'foo', 'bar'],
  ['call(a, b)', 'call(a)', 'call(a[, b])', 'call(a)'],
  [
    'if (a < b && c) x',
    'if (a < b && d) x',
    'if (a &lt; b &amp;&amp; [c]) x',
    'if (a &lt; b &amp;&amp; [d]) x',
  ],
  ['say 😀 now', 'say 😃 now', 'say [😀] now', 'say [😃] now'],
  ['', 'new', '', 'new'],
  ['a '.repeat(121), `${'a '.repeat(120)}b `, 'a '.repeat(121), `${'a '.repeat(120)}b `],
])('marks what makes "%s" into "%s"', (removed, added, ...expected) => {
  expect(marked(removed, added)).toEqual(expected);
});

test('marks end where the colours change', () => {
  // The text is “let a”, so the range from 1 to 5 covers “et a” and has to be split at the closing
  // tag.
  const html = '<span class="line"><span style="color:red">let</span> a</span>';
  expect(markDiffWords(html, [{ start: 1, end: 5 }])).toBe(
    '<span class="line"><span style="color:red">l<mark class="diff-word">et</mark></span>' +
      '<mark class="diff-word"> a</mark></span>',
  );
});

test('pairs lines only where new ones directly follow old ones', () => {
  const rows = [...'--- ++ -+ -'.replaceAll(' ', '')].map((sign): GitDiffRow =>
    sign === '-' ? { kind: 'removed', text: '', oldLine: 1 } : { kind: 'added', text: '', newLine: 1 },
  );
  // Rows 2 and 7 are removed lines without a partner.
  expect(pairChangedLines(rows)).toEqual([
    [0, 3],
    [1, 4],
    [5, 6],
  ]);
  rows.splice(3, 0, { kind: 'context', text: '', oldLine: 1, newLine: 1 });
  expect(pairChangedLines(rows)).toEqual([[6, 7]]);
});
