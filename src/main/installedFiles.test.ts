/*
 * Plays through updates that happen while the application starts, using a fake platform whose
 * installed build changes with each attempt to hold the page files. The tests look only at whether
 * the user gets a message.
 */
import { expect, test, vi } from 'vitest';
import { folderForTest } from '../../testing/folderForTest.ts';
import type { Platform } from '../platform/platform.ts';
import { holdInstalledFiles } from './installedFiles.ts';

/** What `holdPageFiles` finds each time it is called: the build that is installed then, or one that is half there. */
async function holdWhile(found: (string | null | 'half')[]) {
  let installed: string | null = '1.0.0+1';
  const message = vi.fn(async () => 0);
  const platform = {
    app: {
      appDir: await folderForTest({ 'dist/chunks/a.js': '' }),
      build: '1.0.0+1',
      installedBuild: async () => installed,
      holdPageFiles: async () => {
        const next = found.shift()!;
        if (next === 'half') throw new Error('a.js.new has gone');
        installed = next;
      },
    },
    dialogs: { message },
    decode: () => null,
  } as unknown as Platform;
  await holdInstalledFiles(platform, 0);
  // Nothing may be left over: `holdInstalledFiles` has to try again after each "half".
  expect(found).toEqual([]);
  return message;
}

// Two attempts fail, and the third succeeds but leaves build 1.0.0+2 installed. That differs from
// the running 1.0.0+1, so the message comes.
test('whoever has updated the application as it started is asked to start it again', async () => {
  expect(await holdWhile(['half', 'half', '1.0.0+2'])).toHaveBeenCalledOnce();
});

// Null stands for an application that was removed: there is no newer build to start.
test.each([[['1.0.0+1']], [['half', '1.0.0+1']], [[null]]])('with %j nobody is asked', async found => {
  expect(await holdWhile(found)).not.toHaveBeenCalled();
});
