/*
 * Checks that findChromiums moves snaps behind other browsers. The snaps folder leads the PATH and
 * chromium precedes google-chrome among the commands, so without that step google-chrome would
 * come last.
 */
import { mkdir, symlink, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { folderForTest } from '../../../testing/folderForTest.ts';
import { findChromiums } from './findChromium.ts';

test.skipIf(process.platform !== 'linux')('a snap comes after every other browser', async () => {
  const folder = await folderForTest();
  const [snaps, others] = [join(folder, 'snaps'), join(folder, 'others')];
  await mkdir(snaps);
  await mkdir(others);
  const write = (path: string, text = '') => writeFile(path, `#!/bin/sh\n${text}`, { mode: 0o755 });
  await write(join(folder, 'snap'));
  // A link to a program named snap counts as a snap under the link's own name.
  await symlink(join(folder, 'snap'), join(snaps, 'chromium'));
  await write(join(snaps, 'chromium-browser'), 'exec /snap/bin/chromium "$@"\n');
  await write(join(others, 'google-chrome'));
  vi.stubEnv('PATH', [snaps, others].join(delimiter));
  vi.stubEnv('ORVANTEEL_CHROMIUM', '');
  onTestFinished(() => void vi.unstubAllEnvs());
  // Browsers installed on the testing machine turn up as well, so they are filtered out.
  expect(findChromiums().filter(program => program.startsWith(folder))).toEqual([
    join(others, 'google-chrome'),
    join(snaps, 'chromium'),
    join(snaps, 'chromium-browser'),
  ]);
});
