/*
 * Exercises writing over users' files where a full disk, links or other programs get in the way.
 * The first test runs its writes in a child process under a file size limit, and the second sends
 * agent edits and an editor's save through different links at once. From there on
 * overwriteRealFile is called directly. In the last three tests its text callback plays the other
 * program, since it runs between the reading and the writing.
 */
import { execFile } from 'node:child_process';
import { appendFileSync, renameSync, rmSync } from 'node:fs';
import { mkdir, readdir, readFile, rename, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import { programForTest } from '../../../../testing/programForTest.ts';
import { searchReplaceHandler } from '../../tools/files/searchReplace.ts';
import { writeWorkspaceFile } from '../../workspace/files/workspaceFiles.ts';
import { overwriteRealFile } from './overwriteFile.ts';

test.skipIf(process.platform === 'win32')(
  'what a full disk refuses leaves every file as it was',
  async () => {
    const home = await scratchHome();
    const old = {
      'project/agent.txt': 'old '.repeat(100),
      'project/editor.txt': 'old '.repeat(100),
      'project/.orvanteel/settings.json': '{"general":{"textSize":"large"}}',
      '.orvanteel/config.json': JSON.stringify({ theme: 'mine '.repeat(600) }),
      '.orvanteel/settings.json': '{"general":{"textSize":"large"}}',
      '.orvanteel/mcp.json': '{"mcpServers":{"a":{"command":"a"}}}',
    };
    for (const folder of ['project/.orvanteel', '.orvanteel'])
      await mkdir(join(home, folder), { recursive: true });
    for (const [path, text] of Object.entries(old)) await writeFile(join(home, path), text);
    // The limit holds for a whole process, so the writes need one of their own.
    const program = await programForTest(
      import.meta.dirname,
      `
        import { updateConfig } from '../settings/config.ts';
        import { getMcpConfigPath, updateMcpServers } from '../../mcp/mcpConfigFile.ts';
        import { saveGlobalSettings, saveProjectSettings } from '../settings/settingsFiles.ts';
        import { writeFileHandler } from '../../tools/files/fileChanges.ts';
        import { writeWorkspaceFile } from '../../workspace/files/workspaceFiles.ts';
        const root = ${JSON.stringify(join(home, 'project'))};
        const long = 'new '.repeat(100_000);
        const writes = [
          writeFileHandler({ file_path: 'agent.txt', contents: long }, root, {}),
          writeFileHandler({ file_path: 'new.txt', contents: long }, root, {}),
          writeWorkspaceFile(root, 'editor.txt', long),
          saveProjectSettings(root, { general: { defaultModel: long } }),
          updateConfig(config => ({ ...config, theme: long })),
          // There is room for it in one of the two files.
          saveGlobalSettings({ mcp: { serverEnabled: { ['a'.repeat(5000)]: true } } }),
          updateMcpServers(getMcpConfigPath({}), async servers => ({ ...servers, b: { command: long } })),
        ];
        for (const write of await Promise.allSettled(writes)) console.log(write.reason?.code);`,
    );
    // No file may grow beyond some kilobytes, as on a disk that is nearly full.
    const limited = `trap '' XFSZ; ulimit -f 8; exec "$0" "$1"`;
    // Going past the limit raises SIGXFSZ, which ends a process by default; ignored, it lets the
    // write fail with EFBIG. In overwriteRealFile, 400 old bytes and 400,000 new ones mean 399,600
    // line breaks to append first: that fails at 8 KB, and the file is cut back to 400.
    const { stdout } = await promisify(execFile)('bash', ['-c', limited, process.execPath, program]);
    // One line for each of the seven writes; one that succeeded would print "undefined".
    expect(stdout).toBe('EFBIG\n'.repeat(7));
    for (const [path, text] of Object.entries(old))
      expect(await readFile(join(home, path), 'utf8')).toBe(text);
    // The failed write had created this one itself, so it has to go again.
    await expect(readFile(join(home, 'project/new.txt'))).rejects.toThrow('ENOENT');
  },
);

test('agent and editor change one file in turn, whatever links they take', async () => {
  const root = await scratchHome();
  // The 100,000 bytes behind the words are compared too, so a cut or mixed text shows as well.
  const text = (words: string) => `${words}\n${'line\n'.repeat(20_000)}`;
  await mkdir(join(root, 'folder'));
  await writeFile(join(root, 'folder/file'), text('a b c d'));
  await symlink('folder/file', join(root, 'link'));
  await symlink('folder', join(root, 'linked'));
  // Neither a, b, c nor x occurs in "line", so each search has just one place to match.
  const replace = (file_path: string, old_string: string) =>
    searchReplaceHandler({ file_path, old_string, new_string: old_string.toUpperCase() }, root, {});
  // Three names for one file, so only their common real path makes them wait. Without that, one
  // edit would write back "a B c d" over another's "A b c d".
  await Promise.all([replace('link', 'a'), replace('folder/file', 'b'), replace('linked/file', 'c')]);
  expect(await readFile(join(root, 'link'), 'utf8')).toBe(text('A B C d'));

  // The edit finds its x only in the saved text, so it also proves that the save, which came
  // first, ran first.
  await Promise.all([writeWorkspaceFile(root, 'link', text('saved: x')), replace('link', 'x')]);
  expect(await readFile(join(root, 'link'), 'utf8')).toBe(text('saved: X'));
});

test('a folder that became a link after it was looked up takes no write elsewhere', async () => {
  const root = await folderForTest({ 'folder/old.txt': 'old', 'elsewhere/old.txt': 'theirs' });
  await rename(join(root, 'folder'), join(root, 'moved'));
  await symlink('elsewhere', join(root, 'folder'));
  // The open follows the linked folder, as O_NOFOLLOW guards only the last part of a path. It
  // finds the first name there, but creates the second.
  for (const name of ['old.txt', 'new.txt']) {
    const write = overwriteRealFile(join(root, 'folder', name), 'mine');
    await expect(write).rejects.toThrow('it leads elsewhere now');
  }
  // Here the path itself is the link, which is refused before anything is opened.
  await expect(overwriteRealFile(join(root, 'folder'), 'mine')).rejects.toThrow('a link');
  // The new.txt that the open made here was removed by its real place.
  expect(await readdir(join(root, 'elsewhere'))).toEqual(['old.txt']);
  expect(await readFile(join(root, 'elsewhere/old.txt'), 'utf8')).toBe('theirs');
});

test('what another program appends while a text is made from the file is in that text', async () => {
  const root = await folderForTest({ 'a.txt': 'old\n' });
  const path = join(root, 'a.txt');
  const asked: string[] = [];
  await overwriteRealFile(path, present => {
    asked.push(String(present));
    // Only the first call appends: the size goes from 4 to 13, so the text is asked for again, and
    // then nothing changes any more.
    if (asked.length === 1) appendFileSync(path, 'appended\n');
    return `${present}mine\n`;
  });
  expect(asked).toEqual(['old\n', 'old\nappended\n']);
  expect(await readFile(path, 'utf8')).toBe('old\nappended\nmine\n');
});

test('a file that another program changes all the time keeps all that it writes', async () => {
  const root = await folderForTest({ 'a.txt': '' });
  const path = join(root, 'a.txt');
  let written = '';
  // The file grows by 5 bytes at each call, so it never looks the same twice. After the first call
  // and ten more the write gives up, before it has touched anything.
  const write = overwriteRealFile(path, present => {
    appendFileSync(path, 'line\n');
    written += 'line\n';
    return `${present}mine\n`;
  });
  await expect(write).rejects.toThrow('another program is changing it all the time');
  expect(await readFile(path, 'utf8')).toBe(written);
});

// Each row ends with what must lie at the path afterwards, null for nothing.
test.each([
  ['replaces', (path: string) => renameSync(`${path}.new`, path), 'theirs\n'],
  ['moves away', (path: string) => renameSync(path, `${path}.old`), null],
  ['deletes', (path: string) => rmSync(path), null],
])(
  'a file that another program %s while a text is made from it isn’t said to be written',
  async (_, act, left) => {
    const root = await folderForTest({ 'a.txt': 'old\n', 'a.txt.new': 'theirs\n' });
    const path = join(root, 'a.txt');
    let asked = 0;
    const write = overwriteRealFile(path, () => {
      // The callback may be asked again, because these acts also change the ctime of the open
      // file, and a second rename would find nothing to move.
      if (asked++ === 0) act(path);
      return 'mine\n';
    });
    await expect(write).rejects.toThrow('it leads elsewhere now');
    expect(await readFile(path, 'utf8').catch(() => null)).toBe(left);
    // Only the moved file has this name, and the open handle still leads to it: the text must not
    // have gone there. For the other rows the fallback holds.
    expect(await readFile(`${path}.old`, 'utf8').catch(() => 'old\n')).toBe('old\n');
  },
);
