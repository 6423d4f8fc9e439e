/*
 * Checks the wording of a branch's age, the stored list of recent branches and the order in which
 * branches are offered. Time and storage are passed in, so neither the clock nor a browser is
 * needed.
 */
import { expect, test } from 'vitest';
import { formatUpdatedAgo, orderedBranches, readRecentBranches, rememberRecentBranch } from './branches.ts';

const MINUTE = 60_000;
/**
 * In milliseconds, like the times that are compared.
 */
const DAY = 24 * 60 * MINUTE;

test.each([
  [-DAY, 'Updated just now'],
  [59_000, 'Updated just now'],
  [59 * MINUTE, 'Updated 59m ago'],
  [90 * MINUTE, 'Updated 1h ago'],
  [29 * DAY, 'Updated 29d ago'],
  [45 * DAY, 'Updated 1mo ago'],
  [400 * DAY, 'Updated 1y ago'],
])('a branch of %d ms ago was "%s"', (passed, text) => {
  // A fixed present makes the result independent of when the test runs; a negative `passed` puts
  // the update in the future.
  expect(formatUpdatedAgo(1e12 - passed, 1e12)).toBe(text);
});

test('branches used last stand first, in each repository its own', () => {
  const stored = new Map<string, string>();
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
    removeItem: (key: string) => void stored.delete(key),
  };
  // The second “x” moves to the front instead of being listed twice. “gone” is remembered but
  // isn't among the branches below, so the ordering has to drop it.
  for (const branch of ['gone', 'x', 'y', 'x']) rememberRecentBranch(storage, '/a b', branch);
  const recent = readRecentBranches(storage, '/a b');
  expect(recent).toEqual(['x', 'y', 'gone']);
  expect(readRecentBranches(storage, '/other')).toEqual([]);
  const branches = ['z', 'main', 'y', 'x', 'now'].map(name => ({ name, current: name === 'now' }));
  const snapshot = { isRepository: true, entries: [], branches, currentBranch: 'now', defaultBranch: 'main' };
  expect(orderedBranches(snapshot, recent).map(({ name }) => name)).toEqual(['now', 'x', 'y', 'main', 'z']);

  // Broken JSON, an object and null all have to read as an empty list. The key is spelled out,
  // which also pins how the path is encoded.
  for (const damaged of ['{', '{"0":"x"}', 'null']) {
    storage.setItem('orvanteel.git.recentBranches:%2Fa%20b', damaged);
    expect(readRecentBranches(storage, '/a b')).toEqual([]);
  }
});

test.each([
  ['c', 'b', 'cbad'],
  ['b', 'b', 'bacd'],
  ['gone', undefined, 'abcd'],
])('with %s selected and %s as default, branches come as %s', (currentBranch, defaultBranch, order) => {
  // In the last case neither name finds a branch, so the given order stays.
  const branches = Array.from('abcd', name => ({ name, current: false }));
  const ordered = orderedBranches({ branches, currentBranch, defaultBranch });
  expect(ordered.map(({ name }) => name).join('')).toBe(order);
});
