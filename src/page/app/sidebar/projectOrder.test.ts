/*
 * Checks how the project order is read from its stored text, matched with the loaded projects,
 * used for sorting and changed by a drop. Most projects are single letters, so that an order reads
 * as a short string.
 */
import { expect, test } from 'vitest';
import type { RepositoryGroup } from '../../../protocol/settings/backend.ts';
import {
  moveProjectInOrder,
  readProjectOrder,
  reconcileProjectOrder,
  sortRepositoriesByProjectOrder,
} from './projectOrder.ts';

/**
 * One project per character, with nothing but an ID; the cast hides the absent fields.
 */
const repositories = (ids: string) => Array.from(ids, id => ({ id }) as RepositoryGroup);

// Entries that aren't strings are dropped; broken JSON or anything but an array gives an empty
// order instead of an error.
test.each<[string | null, string[]]>([
  [null, []],
  ['["a", 1, null, "b"]', ['a', 'b']],
  ['{"a": 1}', []],
  ['["a"', []],
])('reads the stored order %s', (stored, order) => {
  expect(readProjectOrder(stored)).toEqual(order);
});

test('new projects go to the top, and gone ones leave the order', () => {
  const order = ['c', 'gone', 'a'];
  // The new n and m keep their loaded order in front, while c and a keep their stored one.
  const reconciled = reconcileProjectOrder(order, repositories('anmc'));
  expect(reconciled).toEqual(['n', 'm', 'c', 'a']);
  expect(sortRepositoriesByProjectOrder(repositories('acnm'), reconciled)).toEqual(repositories('nmca'));
  // The list may not be loaded yet.
  expect(reconcileProjectOrder(order, [])).toBe(order);
  // The very same array must come back when nothing has changed, not just an equal one.
  expect(reconcileProjectOrder(reconciled, repositories('acmn'))).toBe(reconciled);
});

// Taking a out of abcd leaves bcd, so before c gives bacd and after it bcad. A target that is the
// project itself or unknown changes nothing.
test.each([
  ['a', 'c', false, 'bacd'],
  ['a', 'c', true, 'bcad'],
  ['d', 'a', false, 'dabc'],
  ['d', 'a', true, 'adbc'],
  ['a', 'a', true, 'abcd'],
  ['a', 'gone', true, 'abcd'],
])('dropping %s on %s (on its lower half: %s) gives %s', (id, target, after, order) => {
  expect(moveProjectInOrder(['a', 'b', 'c', 'd'], id, target, after).join('')).toBe(order);
});
