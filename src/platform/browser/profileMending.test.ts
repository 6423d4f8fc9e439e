/*
 * Runs mendProfile on various Preferences and compares the whole text, because settings that need
 * no change must keep their spelling.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { folderForTest } from '../../../testing/folderForTest.ts';
import { mendProfile } from './profileMending.ts';

const off = '"printing":{"enabled":false}';

// The newline after the zoom settings goes, since the closing brace is replaced together with the
// white space behind it. Printer settings that stand alone are written anew, with their header
// kept.
test.each([
  ['a new profile', null, `{${off}}`],
  ['one without settings', '{}', `{${off}}`],
  ['damaged settings', '{"zoom":', `{${off}}`],
  ['other settings, which stay as they are written', '{"zoom":{"x":1.0}}\n', `{"zoom":{"x":1.0},${off}}`],
  ['settings of the printer', '{"printing":{"header":"}"}}', '{"printing":{"header":"}","enabled":false}}'],
  ['it was done before', `{ ${off}, "zoom": 1 }`, `{ ${off}, "zoom": 1 }`],
  [
    'the page was to be removed',
    `{"should_garbage_collect":true,${off}}`,
    `{"should_garbage_collect":false,${off}}`,
  ],
])('web pages can print nothing: %s', async (_name, before, after) => {
  const profile = await folderForTest();
  const path = join(profile, 'Default', 'Preferences');
  // With null not even the Default folder exists, so mendProfile has to make it.
  if (before !== null) {
    await mkdir(join(profile, 'Default'));
    await writeFile(path, before);
  }
  await mendProfile(profile, '1');
  expect(await readFile(path, 'utf8')).toBe(after);
});
