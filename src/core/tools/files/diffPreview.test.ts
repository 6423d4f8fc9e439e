import { expect, test } from 'vitest';
import { buildFileEditPreview } from './diffPreview.ts';

const preview = (beforeText: string | null, afterText: string | null) =>
  buildFileEditPreview({ filePath: 'f.txt', beforeText, afterText, appliedAt: 1 });
const lines = (count: number, changes: Record<number, string> = {}) =>
  Array.from({ length: count }, (_, index) => `${changes[index + 1] ?? index + 1}\n`).join('');

test('an edit shows the changed lines with two lines around them', () => {
  expect(preview(lines(100), lines(100, { 50: 'x' }))).toEqual({
    filePath: 'f.txt',
    action: 'edited',
    title: 'Edited file',
    added: 1,
    removed: 1,
    rows: [
      { kind: 'context', text: ' 48', line: 48 },
      { kind: 'context', text: ' 49', line: 49 },
      { kind: 'remove', text: '-50', line: 50 },
      { kind: 'add', text: '+x', line: 50 },
      { kind: 'context', text: ' 51', line: 51 },
      { kind: 'context', text: ' 52', line: 52 },
    ],
    truncated: false,
    appliedAt: 1,
  });
  const apart = preview(lines(100), lines(100, { 10: 'x', 90: 'y' }));
  expect(apart.rows.filter(row => row.line === undefined)).toEqual([
    { kind: 'hunk', text: '@@ -88,5 +88,5 @@' },
  ]);
});

test('new, deleted and empty files are shown as such', () => {
  expect(preview(null, 'a\nb')).toMatchObject({
    title: 'Created file',
    added: 2,
    rows: [
      { kind: 'add', text: '+a', line: 1 },
      { kind: 'add', text: '+b', line: 2 },
    ],
  });
  expect(preview('a\n', null)).toMatchObject({
    action: 'deleted',
    rows: [{ kind: 'remove', text: '-a', line: 1 }],
  });
  expect(preview(null, lines(5000))).toMatchObject({ added: 5000, removed: 0, omittedRows: 4600 });
  expect(preview(lines(5000), null)).toMatchObject({ added: 0, removed: 5000, omittedRows: 4600 });
  expect(preview(null, '')).toMatchObject({ added: 0, rows: [{ text: '--- f.txt' }, { text: '+++ f.txt' }] });
});

test('what is too much to store or to compare is left out and said so', () => {
  const long = preview('', lines(1000, { 1: 'x'.repeat(800) }));
  expect(long).toMatchObject({ added: 1000, omittedRows: 600, shortenedRows: 1, truncated: true });
  expect(long.rows).toHaveLength(400);
  expect(long.rows[0]!.text).toBe(`+${'x'.repeat(498)}…`);

  const unavailable = { added: null, removed: null, rows: [], truncated: true, diffUnavailable: true };
  expect(preview(lines(5000), lines(10_000).slice(lines(5000).length))).toMatchObject(unavailable);
  expect(preview('x'.repeat(1_500_000), 'y'.repeat(1_500_000))).toMatchObject(unavailable);
});
