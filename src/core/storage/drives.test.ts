/*
 * Plays a Linux computer with a mounted network drive that is silent at first and answers later. A
 * made-up mount table turns a folder of the test into that drive, and a `statfs` promise held open
 * keeps it silent. Path checks, text search and the look at shell commands must then go round it,
 * also where a link leads onto it, until the promise resolves.
 */
import { readFileSync } from 'node:fs';
import { statfs, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { folderForTest } from '../../../testing/folderForTest.ts';
import { findLookingProgram } from '../tools/consent/lookingProgram.ts';
import { withoutSilentPlaces } from '../tools/silentPlaces.ts';
import { searchWorkspaceText } from '../workspace/workspaceTextSearch.ts';
import { answers, requireAnswer } from './drives.ts';
import { findRealPath } from './realPath.ts';

vi.mock('node:fs', { spy: true });
vi.mock('node:fs/promises', { spy: true });

test.runIf(process.platform === 'linux')(
  'a drive that does not answer is asked once, and nobody waits for it who goes elsewhere',
  async () => {
    const root = await folderForTest({ 'a.txt': 'text', 'my [drive]/b.txt': 'text', 'c/d.txt': 'text' });
    const drive = join(root, 'my [drive]');
    await symlink('../my [drive]/b.txt', join(root, 'c/link'));
    // Device 0:50 with kind fuse.sshfs counts as a drive to wait for, while 8:1 is passed over.
    // The blank in the folder's name is written \040, octal for 32.
    const mounts = `30 1 8:1 / / rw - ext4 /dev/sda1 rw\n31 30 0:50 / ${drive.replace(' ', '\\040')} rw - fuse.sshfs far: rw\n`;
    const { readFileSync: read } = await vi.importActual<typeof import('node:fs')>('node:fs');
    vi.mocked(readFileSync).mockImplementation((path, ...options) =>
      path === '/proc/self/mountinfo' ? mounts : read(path, ...options),
    );
    let answer = () => {};
    const answered = new Promise<any>(resolve => (answer = () => resolve({})));
    vi.mocked(statfs).mockReturnValue(answered);
    vi.stubEnv('SHELL', '/bin/sh');
    onTestFinished(() => void vi.restoreAllMocks().unstubAllEnvs());

    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const places = [drive, join(root, 'c/link'), join(root, 'c/d.txt')];
    const asked = Promise.all(places.map(answers));
    await vi.advanceTimersByTimeAsync(5000);
    vi.useRealTimers();
    expect(await asked).toEqual([false, false, true]);
    await expect(requireAnswer(drive)).rejects.toThrow('doesn’t answer');
    expect(await findRealPath(join(root, 'c/link'))).toBe(join(drive, 'b.txt'));
    // Ripgrep would look at the link and never end.
    const leftOut = ['--glob', '!/my \\[drive\\]', '--glob', '!/c/link'];
    expect(await withoutSilentPlaces(root)).toEqual(leftOut);
    const { files } = await searchWorkspaceText(root, 'text');
    expect(files.map(({ relativePath }) => relativePath)).toEqual(['a.txt', 'c/d.txt']);
    expect(await findLookingProgram('head c/link', root)).toBeUndefined();
    expect(await findLookingProgram('head c/d.txt', root)).toBeDefined();
    // Two paths led onto the drive, yet they and the later steps shared one kept question.
    expect(statfs).toHaveBeenCalledOnce();

    // The answer removes the kept question, so a later call asks anew and gets true from the same,
    // now resolved promise.
    answer();
    await vi.waitFor(async () => expect(await answers(drive)).toBe(true));
    expect((await searchWorkspaceText(root, 'text')).fileCount).toBe(3);
  },
);
