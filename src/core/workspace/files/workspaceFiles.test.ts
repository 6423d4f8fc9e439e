/*
 * Checks listing, previewing, path resolution and saving on real temporary folders, comparing what
 * the calls return with what the disk holds afterwards. Reading follows links anywhere, while
 * saving and creating refuse to leave the workspace, so the tests of links set up a second folder
 * outside. A save returns a fresh preview, read with the larger limit for edited text, so its
 * result also shows what was written. One piece of state outlives a call: a successful read
 * remembers the disk of its workspace, and a later save of a missing file depends on it.
 */
import * as fs from 'node:fs/promises';
import { chmod, link, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import {
  listWorkspaceEntries,
  readWorkspaceFile,
  resolveWorkspaceCreationPath,
  resolveWorkspacePath,
  writeWorkspaceFile,
} from './workspaceFiles.ts';

// With `spy`, the real functions go on working but can be given another implementation later,
// which the test of the lost drive needs for `stat`.
vi.mock('node:fs/promises', { spy: true });

const OUTSIDE = 'Path is outside the workspace.';

test('lists folders first, each group as people sort names, without build output', async () => {
  const root = await folderForTest({
    'node_modules/a.js': '',
    'dist/a.js': '',
    build: '',
    '.DS_Store': '',
    '.gitignore': '',
    'b/inside.txt': '',
    'Zoo.txt': '',
    'note-19.txt': '',
    'note-2.txt': '',
    'alpha.txt': '',
    'Éclair.txt': '',
    'Beta.txt': '',
  });
  await symlink(join(root, 'b'), join(root, 'folder link'));
  const entries = await listWorkspaceEntries(root);
  // The link counts as a file because a directory entry describes the link itself and not its
  // target. Digits compare as numbers, so 2 comes before 19.
  expect(entries.map(({ name, type }) => `${type} ${name}`)).toEqual([
    'directory b',
    'file .gitignore',
    'file alpha.txt',
    'file Beta.txt',
    'file Éclair.txt',
    'file folder link',
    'file note-2.txt',
    'file note-19.txt',
    'file Zoo.txt',
  ]);
  expect(await listWorkspaceEntries(root, 'b')).toEqual([
    { name: 'inside.txt', path: join(root, 'b/inside.txt'), relativePath: 'b/inside.txt', type: 'file' },
  ]);
});

test('keeps paths inside the workspace', () => {
  const root = join(tmpdir(), 'project');
  expect(resolveWorkspacePath(root, '')).toBe(root);
  // Resolves to `..x`, a plain name that only begins with two dots. A check for a leading `..`
  // alone would refuse it.
  expect(resolveWorkspacePath(root, 'sub/../..x')).toBe(join(root, '..x'));
  expect(resolveWorkspacePath(root, join(root, 'x'))).toBe(join(root, 'x'));
  // The third path ends in `project2`, a sibling whose path begins with the same characters as the
  // root, so comparing bare prefixes would let it through.
  for (const path of ['..', '../x', 'sub/../../project2/x', tmpdir()]) {
    expect(() => resolveWorkspacePath(root, path), path).toThrow(OUTSIDE);
  }
});

// The sizes lie around the limits: text is cut at 512 KiB, an SVG comes as a picture up to 2 MiB,
// other pictures up to 20 MiB. A 1 MiB SVG therefore has cut text but a whole picture. `undefined`
// in the last column means no `image` at all, `false` one without its data.
test.each([
  // name, size, what is filled in: truncated, binary, length of the text, whether the picture comes whole
  ['text.txt', 600 * 1024, true, false, 512 * 1024, undefined],
  ['small.SVG', 1024 * 1024, true, false, 512 * 1024, true],
  ['large.svg', 3 * 1024 * 1024, true, false, 512 * 1024, false],
  ['small.png', 1000, false, true, 0, true],
  ['large.png', 20 * 1024 * 1024 + 1, false, true, 0, false],
])('previews %s of %i bytes', async (name, size, truncated, binary, length, isWholePicture) => {
  const root = await folderForTest({ [name]: 'a'.repeat(size) });
  const preview = await readWorkspaceFile(root, name);
  expect(preview).toMatchObject({ path: join(root, name), relativePath: name, truncated, binary });
  expect(preview.content).toHaveLength(length);
  if (isWholePicture === undefined) expect(preview.image).toBeUndefined();
  else {
    expect(preview.image!.size).toBe(size);
    const base64 = preview.image!.dataUrl?.replace(/^data:image\/(png|svg\+xml);base64,/, '');
    expect(base64 && Buffer.from(base64, 'base64').length).toBe(isWholePicture ? size : undefined);
  }
});

test.each([
  ['NFD', 'NFC'],
  ['NFC', 'NFD'],
])('a name whose accents are stored as %s is read when it comes as %s', async (stored, asked) => {
  // Both the folder and the file carry an accent, so the whole path has to be found in the stored
  // spelling, which is also the one returned.
  const name = 'Büros/Übersicht.md';
  const root = await folderForTest({ [name.normalize(stored)]: 'text' });
  // The tab, the tree and saving then mean the same file.
  expect(await readWorkspaceFile(root, name.normalize(asked))).toMatchObject({
    relativePath: name.normalize(stored),
    content: 'text',
  });
});

test('text in another encoding opens, cannot be saved, and keeps its bytes', async () => {
  // The last byte is "é" in Latin-1 but an unfinished sequence in UTF-8, so decoding turns it into
  // U+FFFD and the original byte can't be won back from the text.
  const latin1 = Buffer.from([0x63, 0x61, 0x66, 0xe9]);
  const root = await folderForTest({ 'café.txt': latin1, 'utf8.txt': 'café', 'zeros.bin': 'a\0\xe9' });
  expect(await readWorkspaceFile(root, 'café.txt')).toMatchObject({ content: 'caf\ufffd', readOnly: true });
  await expect(writeWorkspaceFile(root, 'café.txt', 'caf\ufffd!')).rejects.toThrow('not UTF-8');
  expect(await readFile(join(root, 'café.txt'))).toEqual(latin1);
  expect(await readWorkspaceFile(root, 'utf8.txt')).not.toHaveProperty('readOnly');
  expect(await readWorkspaceFile(root, 'zeros.bin')).toMatchObject({ binary: true });
});

test('saves in place, and two saves at once never mix', async () => {
  const root = await folderForTest({ 'run.sh': 'old' });
  await chmod(join(root, 'run.sh'), 0o755);
  // A hard link shares the file's contents. Were a save to put a new file in place of the old one,
  // this second name would still hold the old text.
  await link(join(root, 'run.sh'), join(root, 'other name.sh'));
  const long = 'long '.repeat(300_000);
  const short = 'ä\n';
  await Promise.all([writeWorkspaceFile(root, 'run.sh', long), writeWorkspaceFile(root, 'run.sh', short)]);
  expect([long, short]).toContain(await readFile(join(root, 'other name.sh'), 'utf8'));
  // Writing 3 bytes over 1,500,000 shows that nothing of the longer text is left behind the
  // shorter one.
  await writeWorkspaceFile(root, 'run.sh', long);
  expect(await writeWorkspaceFile(root, 'run.sh', short)).toMatchObject({ content: short, truncated: false });
});

test('a save that is to replace a certain text leaves any other', async () => {
  const root = await folderForTest({ 'a.txt': 'by the agent' });
  const save = (replaces: string) => writeWorkspaceFile(root, 'a.txt', 'mine', replaces);
  await expect(save('begun')).rejects.toThrow('changed on disk meanwhile');
  expect(await readFile(join(root, 'a.txt'), 'utf8')).toBe('by the agent');
  expect(await save('by the agent')).toMatchObject({ content: 'mine' });

  // Longer than what is shown of a file, with a character at the cut.
  await writeFile(join(root, 'a.txt'), `x${'é'.repeat(400_000)}`);
  await expect(save('')).rejects.toThrow('changed on disk meanwhile');
  // The file has 800,001 bytes and the preview ends after 524,288. The single `x` makes that cut
  // fall inside an "é", so the shown text ends in U+FFFD. The save is accepted because the
  // comparison decodes the same bytes in the same way.
  const { content: shown } = await readWorkspaceFile(root, 'a.txt');
  expect(await save(shown)).toMatchObject({ content: 'mine' });
});

test('what is being edited stays whole, however long it gets', async () => {
  const root = await folderForTest({ 'a.txt': 'short' });
  const [long, longer] = ['é'.repeat(400_000), 'é'.repeat(500_000)];
  expect(await writeWorkspaceFile(root, 'a.txt', long, 'short')).toMatchObject({
    content: long,
    truncated: false,
  });
  expect(await readWorkspaceFile(root, 'a.txt', { isEdited: true })).toMatchObject({ truncated: false });
  expect(await readWorkspaceFile(root, 'a.txt')).toMatchObject({ truncated: true });
  // `long` takes 800,000 bytes, so it matches only when compared under the limit for edited text.
  // The start shown in a preview would differ from it.
  expect((await writeWorkspaceFile(root, 'a.txt', longer, long)).content).toBe(longer);
});

test('text from a file that has gone is saved anew, but through no link', async () => {
  const root = await folderForTest({});
  const outside = await folderForTest({});
  expect(await writeWorkspaceFile(root, 'folder/a.txt', 'mine', 'begun')).toMatchObject({ content: 'mine' });
  expect(await readFile(join(root, 'folder/a.txt'), 'utf8')).toBe('mine');
  // `realpath` fails for a link without a target, as it does for a missing file. Creating then
  // finds the name taken by the link, and the first error comes through.
  await symlink(join(outside, 'new.txt'), join(root, 'link.txt'));
  await expect(writeWorkspaceFile(root, 'link.txt', 'mine', 'begun')).rejects.toThrow('ENOENT');
  await symlink(outside, join(root, 'elsewhere'));
  await expect(writeWorkspaceFile(root, 'elsewhere/a.txt', 'mine', 'begun')).rejects.toThrow('outside');
  expect(await readdir(outside)).toEqual([]);
});

test('nothing is saved below a drive that has gone', async () => {
  const root = await folderForTest({ 'a.txt': 'begun' });
  // This read records the number of the disk. Without it there would be nothing to compare, and
  // the save below would create the file in the empty folder.
  await readWorkspaceFile(root, 'a.txt');
  // The folder is on a disk with another number then.
  await rm(join(root, 'a.txt'));
  // The replacement has to call the unmocked `stat`, or it would call itself without end.
  const { stat } = await vi.importActual<typeof fs>('node:fs/promises');
  const mocked = vi.mocked(fs.stat).mockImplementation((async (path: string) => {
    const found = await stat(path);
    return path === root ? Object.assign(found, { dev: found.dev + 1 }) : found;
  }) as typeof stat);
  onTestFinished(() => void mocked.mockRestore());
  // The second round shows that the failed read between the saves didn't record the new disk
  // number. Had it done so, the second save would have passed.
  for (let save = 0; save < 2; save++) {
    await expect(writeWorkspaceFile(root, 'a.txt', 'mine', 'begun')).rejects.toThrow('The drive of this');
    await expect(readWorkspaceFile(root, 'a.txt')).rejects.toThrow('ENOENT');
  }
  expect(await readdir(root)).toEqual([]);
});

test('saving reaches only existing files inside the workspace', async () => {
  const root = await folderForTest({ 'folder/a.txt': 'a' });
  const outside = await folderForTest({ 'secret.txt': 'untouched' });
  await symlink(join(outside, 'secret.txt'), join(root, 'link.txt'));
  expect(await readWorkspaceFile(root, 'link.txt')).toMatchObject({ content: 'untouched' });
  await expect(writeWorkspaceFile(root, 'link.txt', 'x')).rejects.toThrow(OUTSIDE);
  await expect(writeWorkspaceFile(root, 'folder', 'x')).rejects.toThrow('Selected path is not a file.');
  // Without `replaces`, a missing file is an error and isn't made anew.
  await expect(writeWorkspaceFile(root, 'new.txt', 'x')).rejects.toThrow('ENOENT');
  await expect(readFile(join(root, 'new.txt'))).rejects.toThrow('ENOENT');
  expect(await readFile(join(outside, 'secret.txt'), 'utf8')).toBe('untouched');
});

test('something new is created only where no link leads out of the workspace', async () => {
  const root = await folderForTest({ 'real/a.txt': '' });
  const outside = await folderForTest({});
  await symlink(outside, join(root, 'away'));
  await symlink(join(root, 'real'), join(root, 'near'));
  expect(await resolveWorkspaceCreationPath(root, 'a/b/c.txt')).toBe(join(root, 'a/b/c.txt'));
  // The link is followed only for the check. The path returned still goes by way of `near`.
  expect(await resolveWorkspaceCreationPath(root, 'near/c.txt')).toBe(join(root, 'near/c.txt'));
  await expect(resolveWorkspaceCreationPath(root, 'away/b/c.txt')).rejects.toThrow(
    'Path follows a symbolic link outside the workspace.',
  );
  // The root itself lies inside the workspace, but the folder it would be created in doesn't.
  await expect(resolveWorkspaceCreationPath(root, '.')).rejects.toThrow(OUTSIDE);
  await expect(resolveWorkspaceCreationPath(join(root, 'gone'), 'a')).rejects.toThrow('ENOENT');
});
