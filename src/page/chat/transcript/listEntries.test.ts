/*
 * Checks how transcript rows become list entries: which rows show, what is kept between two calls
 * of the same list, and which keys entries get. Most tests call one EntryList several times,
 * because identity across calls is what they are about.
 */
import { expect, test } from 'vitest';
import type { TranscriptRow } from '../../rows/types.ts';
import { EntryList, isVisibleRow, measurementKey } from './listEntries.ts';

const ask = (id: string): TranscriptRow => ({ type: 'ask', id, text: id, mentions: [], images: [] });
const reply = (id: string, text: string, streaming = false): TranscriptRow => ({
  type: 'llm_message',
  id,
  text,
  streaming,
});
const notice = (id: string, text = 'Chat context summarized.'): TranscriptRow => ({
  type: 'notice',
  id,
  text,
});

// Empty text doesn't always hide a row: a streaming reply, a loading status and a limit card still
// show. Even null must be answered, with false.
test.each([
  [reply('a', ' \n'), false],
  [reply('a', '', true), true],
  [{ type: 'status', text: '', loading: true }, true],
  [{ type: 'status', text: ' ' }, false],
  [notice('n', ''), false],
  [{ type: 'limit_card', text: '', note: '' }, true],
  [null, false],
] as [TranscriptRow, boolean][])('row %# shows: %s', (row, visible) => {
  expect(isVisibleRow(row)).toBe(visible);
});

test('only the rows after the first changed one are looked at again', () => {
  const list = new EntryList();
  const rows = [ask('1'), reply('hidden', ''), reply('2', 'two'), ask('3'), reply('4', 'f', true)];
  const before = list.of(rows);
  // The hidden reply takes no index, so the four entries count from 0 to 3. askIndex counts the
  // user's messages alone and is -1 elsewhere.
  expect(before.map(({ index, askIndex }) => [index, askIndex])).toEqual([[0, 0], [1, -1], [2, 1], [3, -1]]); // prettier-ignore
  expect(list.of([...rows])).toBe(before);

  const after = list.of([...rows.slice(0, -1), reply('4', 'four', true), ask('5')]);
  expect(after.slice(0, 3)).toEqual(before.slice(0, 3));
  // The same object, not just an equal one, so that what is remembered by entry still holds.
  expect(after[2]).toBe(before[2]);
  // The third user message after '1' and '3', hence askIndex 2.
  expect(after[4]).toMatchObject({ key: 'id:5', askIndex: 2 });
  // A measured height stays with the row while its text grows.
  expect(after[3]!.size).toBe(before[3]!.size);

  // Three rows are left, but one of them is hidden.
  expect(list.of(rows.slice(0, 3)).map(({ key }) => key)).toEqual(['id:1', 'id:2']);
});

test('rows that share an id have keys of their own, and keep them', () => {
  const list = new EntryList();
  const rows = [notice('tool:1'), ask('2'), notice('tool:1')];
  const keys = list.of(rows).map(({ key }) => key);
  expect(new Set(keys).size).toBe(3);
  // The new object for '2' makes the rows from there on be looked at again, and the second
  // 'tool:1' must still get its former key.
  expect(list.of([rows[0]!, ask('2'), rows[2]!, ask('3')]).map(({ key }) => key)).toEqual([...keys, 'id:3']);
});

test("the user's message keeps its element when a summary has moved it, and no other has the same", () => {
  const list = new EntryList();
  const asked = (id: string) => ({ ...ask(id), turnId: 'turn' }) as TranscriptRow;
  const elementKeys = (rows: TranscriptRow[]) => list.of(rows).map(({ elementKey }) => elementKey);
  const [first] = elementKeys([asked('1'), reply('2', 'two')]);
  // Two messages of one turn: the first takes over the element, the second needs another key.
  const later = elementKeys([asked('3'), asked('4')]);
  expect(later[0]).toBe(first);
  expect(later[1]).not.toBe(first);
  expect(elementKeys([asked('5')])).toEqual([first]);
});

test('knows where the last summary stands', () => {
  const list = new EntryList();
  expect(list.of([ask('1')]).at(-1)!.summaryIndex).toBe(-1);
  const rows = [ask('1'), notice('summary:7f'), ask('2'), notice('other')];
  // The last notice has no summary id, so the one at index 1 counts.
  expect(list.of(rows).at(-1)!.summaryIndex).toBe(1);
});

// An id or a key names the row by itself. Without them the text is used, cut from 70 to 64
// characters, with the number passed in at the end.
test.each([
  [{ type: 'status', id: 's', text: 'Retrying' }, 'id:s'],
  [{ type: 'status', key: 'k', text: 'Retrying' }, 'key:k'],
  [{ type: 'status', text: 'x'.repeat(70) }, `status:${'x'.repeat(64)}::7`],
] as [TranscriptRow, string][])('row %# is known as %s', (row, key) => {
  expect(measurementKey(row, 7)).toBe(key);
});
