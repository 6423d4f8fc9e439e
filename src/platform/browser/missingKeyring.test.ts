/*
 * Puts a fake dbus-send first on the PATH and checks how isKeyringMissing reads it: a lone slash
 * means that no keyring exists, while a path or a failed call does not.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { folderForTest } from '../../../testing/folderForTest.ts';
import { isKeyringMissing } from './missingKeyring.ts';

test.runIf(process.platform === 'linux').each([
  ['names none', 'echo "   /"', true],
  ['names one', 'echo "   /org/freedesktop/secrets/collection/login"', false],
  ['is not there', 'exit 1', false],
])('a keyring service that %s', async (_case, answer, isMissing) => {
  const folder = await folderForTest();
  await writeFile(join(folder, 'dbus-send'), `#!/bin/sh\n${answer}\n`, { mode: 0o755 });
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
  // Without an address isKeyringMissing returns false before it runs dbus-send.
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere');
  onTestFinished(() => void vi.unstubAllEnvs());
  expect(await isKeyringMissing()).toBe(isMissing);
});
