import { expect, test } from 'vitest';
import { launcherRows, launcherUrlFromQuery } from './launcherRows.ts';

test.each([
  ['localhost:3000', 'http://localhost:3000'],
  ['127.0.0.1/a', 'http://127.0.0.1/a'],
  ['HTTPS://Example.test/a?b', 'HTTPS://Example.test/a?b'],
  ['docs.example.test:8080/a', 'https://docs.example.test:8080/a'],
  ['localhost:port', null],
  ['1.2', null],
  ['http://a b', null],
  ['http://', null],
  ['README', null],
])('%s opens %s', (text, url) => {
  expect(launcherUrlFromQuery(text)).toBe(url);
});

const hit = { relativePath: 'a.md', name: 'a.md', directory: '' } as never;

test.each([
  // Files come before an address that could be a file's name, and the choice waits for them.
  ['a.md', undefined, ['search'], -1],
  ['a.md', [hit], ['file', 'search'], 0],
  ['a.md', [], ['url', 'search'], 0],
  ['localhost:3000', undefined, ['url'], 0],
  ['localhost:3000', [hit], ['url', 'file'], 0],
  ['http://a b', [], [], -1],
])('%s with %j gives %j', (text, files, kinds, selected) => {
  const { rows, selectedIndex } = launcherRows(text, { hasWorkspace: true, files }, 0);
  expect([rows.map(({ kind }) => kind), selectedIndex]).toEqual([kinds, selected]);
});

test('without a workspace only an address leads anywhere', () => {
  const rowsFor = (text: string) => launcherRows(text, { hasWorkspace: false, files: undefined }, 0).rows;
  expect([rowsFor('example.test').length, rowsFor('word').length]).toEqual([1, 0]);
});
