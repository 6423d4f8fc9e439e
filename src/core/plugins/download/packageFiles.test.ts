/*
 * Holds packageFiles to its refusals and its limit, with `files` making regular files so that only
 * paths and their number decide.
 */
import { expect, test } from 'vitest';
import { packageFiles } from './packageFiles.ts';

const files = (...paths: string[]) => paths.map(path => ({ mode: '100644', sha: '', path }));

// The first three clash only once names are normalised and lowercased. The last two are too long:
// 1201 characters where 1000 are allowed, and a folder name of 256 bytes where 255 are.
test.each([
  [['README.md', 'readme.md']],
  [['é.md', 'e\u0301.md']],
  [['Docs', 'docs/a']],
  [['a/aux.txt']],
  [['a./b']],
  [['.Git/config']],
  [['.g\u200Cit/config']],
  [['a\\b']],
  [['c:d']],
  [['../a']],
  [['.Disabled']],
  [['.orvanteel-install.json']],
  [[`${'a/'.repeat(600)}b`]],
  [[`${'ü'.repeat(128)}/a`]],
])('refuses %j', paths => {
  expect(() => packageFiles(files(...paths))).toThrow('can’t install safely');
});

test('takes up to 1500 regular files', () => {
  const many = files(
    'docs/.disabled',
    'auxiliary.md',
    ...Array.from({ length: 1498 }, (_, index) => `${index}`),
  );
  // The link is dropped before counting and before names are checked, so neither its number nor
  // "con" matters.
  expect(packageFiles([...many, { mode: '120000', sha: '', path: 'con' }])).toEqual(many);
  expect(() => packageFiles([...many, ...files('x')])).toThrow('too many files');
});
