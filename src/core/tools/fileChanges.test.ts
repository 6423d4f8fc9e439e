import { execFile } from 'node:child_process';
import { link, mkdir, readdir, readFile, stat, symlink, utimes, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../testing/scratchHome.ts';
import type { CanonicalMessage } from '../../protocol/messages.ts';
import type { FileEditRecord } from '../../protocol/toolCalls.ts';
import { writeWorkspaceFile } from '../workspace/workspaceFiles.ts';
import { createPlanFile } from './createPlanFile.ts';
import { deleteFileHandler, writeFileHandler } from './fileChanges.ts';
import { protectWindowData } from './consent/protectedFiles.ts';
import { readFileHandler } from './readFile.ts';
import { searchReplaceHandler } from './searchReplace.ts';
import { seeCommand } from './seenFiles.ts';

async function projectForTest() {
  const home = await scratchHome();
  const root = join(home, 'project');
  await mkdir(root);
  const records: FileEditRecord[] = [];
  const options = { sessionId: 'a', onFileEdit: (record: FileEditRecord) => void records.push(record) };
  return {
    home,
    root,
    records,
    read: () => readFileHandler({ target_file: 'f.txt' }, root, 'a'),
    write: (args: object) => writeFileHandler(args, root, options),
    remove: (target_file: string) => deleteFileHandler({ target_file }, root, options),
    replace: (args: object) => searchReplaceHandler({ file_path: 'f.txt', ...args }, root, options),
    put: (text: string | Buffer, file = 'f.txt') => writeFile(join(root, file), text),
    text: (file = 'f.txt') => readFile(join(root, file), 'utf8'),
  };
}

test('a written file is recorded with what it held before, and keeps its links and rights', async () => {
  const { home, root, records, write, text } = await projectForTest();
  expect(await write({ file_path: ' a/b.txt ', contents: 'long old text' })).toEqual({
    success: true,
    file_path: 'a/b.txt',
  });
  const file = join(root, 'a/b.txt');
  await link(file, join(root, 'hard'));
  await symlink(file, join(root, 'soft'));
  const { mode, ino } = await stat(file);

  await write({ path: 'soft', content: 'new' });
  expect(await text('hard')).toBe('new');
  expect(await stat(file)).toMatchObject({ mode, ino });
  expect(records).toMatchObject([
    { filePath: 'a/b.txt', beforeText: null, afterText: 'long old text' },
    { filePath: 'soft', beforeText: 'long old text', afterText: 'new' },
  ]);

  await write({ file_path: join(home, 'outside.txt'), contents: 'x' });
  expect(await readFile(join(home, 'outside.txt'), 'utf8')).toBe('x');
  expect(records[2]).toMatchObject({ filePath: join(home, 'outside.txt'), afterText: 'x' });
  expect(await write({ file_path: ' ', path: 'b', contents: '' })).toEqual({
    success: false,
    error: 'file_path is required',
  });
});

test('nothing is written through a folder that is missing', async () => {
  const { home, root, put, write } = await projectForTest();
  await put('x');
  for (const file_path of ['missing/../new.txt', 'missing/../../new.txt', 'f.txt/../new.txt']) {
    await expect(write({ file_path, contents: 'x' })).rejects.toThrow(
      `There is no folder ${join(root, file_path.split('/')[0]!)}`,
    );
  }
  expect([await readdir(root), await readdir(home)]).toEqual([['f.txt'], ['project']]);
});

test.each([
  ['\uFEFFa\r\nb\r\n', 'a\nx\ny\n', '\uFEFFa\r\nx\r\ny\r\n'],
  ['a\r\n', 'a\nb', 'a\r\nb'],
  ['a\nb\n', 'x\r\n', 'x\r\n'],
  // Both kinds of line ends in one file.
  ['a\nb\r\nc\nd\r\n', 'a\nx\ny\nc\nd\n', 'a\nx\r\ny\r\nc\nd\r\n'],
  ['a\r\nb\n', '', ''],
])('a file with %j that is written anew keeps its form', async (before, contents, after) => {
  const { put, write, text } = await projectForTest();
  await put(before);
  await write({ file_path: 'f.txt', contents });
  expect(await text()).toBe(after);
});

test('letters that the agent could not read are not written over with what stood for them', async () => {
  const { root, put, write } = await projectForTest();
  const latin1 = Buffer.from('é = 1', 'latin1');
  await put(latin1);
  await expect(write({ file_path: 'f.txt', contents: '\uFFFD = 2' })).rejects.toThrow('not valid UTF-8');
  expect(await readFile(join(root, 'f.txt'))).toEqual(latin1);
  expect(await write({ file_path: 'f.txt', contents: 'é = 2' })).toMatchObject({ success: true });
});

test('what the user has saved since the agent saw the file is not written over', async () => {
  const { put, read, write, replace, text } = await projectForTest();
  const rewrite = () => write({ file_path: 'f.txt', contents: "the agent's" });
  await put('one two');
  await read();
  await put("one two and the user's");
  await expect(rewrite()).rejects.toThrow('f.txt has been changed since you last read or wrote it.');
  // A small edit shows the agent nothing of the rest.
  await replace({ old_string: 'two', new_string: '2' });
  await expect(rewrite()).rejects.toThrow('Read it again');
  expect(await text()).toBe("one 2 and the user's");

  await read();
  await replace({ old_string: 'one', new_string: '1' });
  await rewrite();
  await rewrite();
  expect(await text()).toBe("the agent's");
});

test('after a restart, the conversation tells what the agent has seen', async () => {
  const { root, put, text } = await projectForTest();
  const now = Date.now();
  const at = (minutes: number) => ({ localMeta: { at: new Date(now + minutes * 60_000).toISOString() } });
  const called = (id: string, name: string, args: object) => ({
    toolCalls: [{ id, type: 'function' as const, function: { name, arguments: JSON.stringify(args) } }],
  });
  const messagesFrom = (start: number): CanonicalMessage[] => [
    { role: 'user', text: 'Read it', ...at(start) },
    { role: 'assistant', ...called('1', 'read_file', { target_file: './f.txt' }), ...at(start + 1) },
    { role: 'tool', toolName: 'read_file', toolCallId: '1', text: '{"content":""}' },
    { role: 'assistant', text: 'Done', ...at(start + 9) },
    { role: 'user', text: 'Change it', ...at(start + 100) },
    { role: 'assistant', ...called('2', 'write_file', { file_path: 'f.txt' }), ...at(start + 101) },
    { role: 'tool', toolName: 'write_file', toolCallId: '2', text: '{"error":"Read it again"}' },
  ];
  const rewrite = (sessionId: string, start: number) => {
    const options = { sessionId, readMessages: async () => messagesFrom(start) };
    return writeFileHandler({ file_path: 'f.txt', contents: "the agent's" }, root, options);
  };
  await put("the user's");
  await expect(rewrite('restarted', -50)).rejects.toThrow('Read it again');
  // Put back from a copy that has kept its time.
  await utimes(join(root, 'f.txt'), new Date(), new Date('2026-01-01'));
  await expect(rewrite('restarted', -50)).rejects.toThrow('Read it again');
  expect(await text()).toBe("the user's");
  const options = { sessionId: 'restarted', readMessages: async () => messagesFrom(-50) };
  await searchReplaceHandler({ file_path: 'f.txt', old_string: 'the', new_string: 'The' }, root, options);
  await expect(rewrite('restarted', -50)).rejects.toThrow('Read it again');
  expect(await rewrite('forked', -5)).toMatchObject({ success: true });
});

test('what a short command of the agent has done to a file that it names is no news', async () => {
  const { put, read, write, replace, text } = await projectForTest();
  const run = (command: string, change: () => Promise<unknown>) => seeCommand('a', command, change);
  const rewrite = () => write({ file_path: 'f.txt', contents: "the agent's" });
  await put('one two');
  await read();
  await run('sed -i s/one/1/ f.txt', () => put('1 two'));
  await replace({ old_string: 'two', new_string: '2' });
  expect(await text()).toBe('1 2');
  await rewrite();

  await put("the user's, before the command");
  await run('sed -i s/,// f.txt', () => put("the user's before the command"));
  await expect(rewrite()).rejects.toThrow('Read it again');
  await read();
  await run('npm test', () => put("the user's, meanwhile"));
  await expect(rewrite()).rejects.toThrow('Read it again');
});

test('what a command of the agent has changed is known once an edit has found its text there', async () => {
  const { root, put, read, write, replace, text } = await projectForTest();
  const run = (change: () => Promise<unknown>) => seeCommand('a', 'npm run format', change);
  const rewrite = () => write({ file_path: 'f.txt', contents: "the agent's" });
  await put('one two');
  await read();
  await run(() => put('one  two'));
  await expect(rewrite()).rejects.toThrow('Read it again');
  await run(() => put('one   two'));
  await replace({ old_string: 'two', new_string: '2' });
  expect(await text()).toBe('one   2');
  await rewrite();

  await run(() => put('one two'));
  await put("one two and the user's");
  await run(() => put("one  two and the user's"));
  await replace({ old_string: 'two', new_string: '2' });
  await expect(rewrite()).rejects.toThrow('Read it again');
  await read();
  await run(() => writeWorkspaceFile(root, 'f.txt', 'one two, saved in the application'));
  await replace({ old_string: 'two', new_string: '2' });
  await expect(rewrite()).rejects.toThrow('Read it again');
});

test('only files inside the workspace are deleted, also when a linked folder leads out of it', async () => {
  const { home, root, records, put, remove } = await projectForTest();
  await put('mine', '../outside.txt');
  await put('text');
  await mkdir(join(root, 'folder'));
  await symlink(home, join(root, 'linked'));
  for (const target of ['../outside.txt', 'linked/outside.txt']) {
    expect(await remove(target)).toEqual({ success: false, error: 'Refusing to delete outside workspace' });
  }
  for (const target of ['folder', '.', 'missing', 'missing/../f.txt', 'f.txt/../f.txt']) {
    expect(await remove(target)).toMatchObject({ success: false, path: target, error: expect.any(String) });
  }
  expect(records).toEqual([]);
  expect(await remove('f.txt ')).toEqual({ success: true, path: 'f.txt ' });
  expect(await remove('linked')).toEqual({ success: true, path: 'linked' });
  expect(records).toMatchObject([{ filePath: 'f.txt', beforeText: 'text', afterText: null }, {}]);
  expect(await readFile(join(home, 'outside.txt'), 'utf8')).toBe('mine');
});

test('the model changes neither what decides about questions nor the data of the application', async () => {
  const { home, root, put, write, remove, replace, text } = await projectForTest();
  const store = join(home, '.orvanteel');
  const conversation = 'workspaces/p/sessions/s/history.jsonl';
  await mkdir(join(store, 'workspaces/p/sessions/s'), { recursive: true });
  await mkdir(join(home, 'dotfiles'));
  await put('{}', '../dotfiles/settings');
  await symlink(join(home, 'dotfiles/settings'), join(store, 'settings.json'));
  await put('{}', '../.orvanteel/mcp.json');
  await link(join(store, 'mcp.json'), join(root, 'hard'));
  await mkdir(join(home, 'bin'));
  for (const name of ['rg', 'deploy']) await writeFile(join(home, 'bin', name), '', { mode: 0o755 });
  vi.stubEnv('PATH', [join(home, 'bin'), process.env.PATH].join(delimiter));
  vi.stubEnv('XDG_CONFIG_HOME', join(home, 'etc'));
  protectWindowData(join(home, 'window'));
  await symlink(join(home, 'dotfiles/vimrc'), join(home, '.vimrc'));
  await mkdir(join(home, '.config'));
  await symlink(join(home, 'dotfiles/autostart'), join(home, '.config/autostart'));
  await writeFile(
    join(home, '.gitconfig'),
    '[includeIf "gitdir:~/work/"]\npath = ~/work/gitconfig\n[core]\nhooksPath = hooks',
  );
  // Nothing is there yet, and writing would create it.
  await symlink(join(store, 'config.json'), join(root, 'link'));
  await symlink(join(store, 'workspaces'), join(root, 'folder'));
  await symlink(home, join(root, 'home'));
  for (const file_path of [
    ...[
      'config.json',
      'settings.json',
      'credentials/desktop/x',
      'desktop/repositories.json',
      conversation,
    ].map(name => join(store, name)),
    ...[
      'link',
      'hard',
      'folder/p/sessions/s/history.jsonl',
      'home/dotfiles/settings',
      `${root}/folder/../config.json`,
    ],
    ...[
      '.orvanteel/settings.json',
      '.orvanteel/mcp.json',
      'home/.orvanteel/desktop/worktrees/a/.orvanteel/mcp.json',
    ],
    ...['home/.zshenv', 'home/.config/git/config', 'home/bin/rg', 'home/bin/deploy'],
    ...['home/window/Preferences', join(home, 'dotfiles/autostart/a.desktop')],
    ...['home/.ssh/config', 'home/.config/autostart/a.desktop', join(home, 'dotfiles/vimrc')],
    ...[join(home, 'work/gitconfig'), join(home, 'hooks/pre-commit')],
    ...['.git/hooks/pre-commit', 'sub/.git', '.hg/hgrc', 'home/etc/autostart/a.desktop'],
  ]) {
    await expect(write({ file_path, contents: 'x' }), file_path).rejects.toThrow('Refusing to change');
  }
  await expect(replace({ file_path: 'hard', old_string: '{', new_string: '' })).rejects.toThrow('Refusing');
  await put('{}', '.orvanteel/settings.json').catch(() => mkdir(join(root, '.orvanteel')));
  expect(await remove('.orvanteel/settings.json')).toMatchObject({ success: false });
  expect(await remove('link')).toMatchObject({ success: true });
  expect(await text('hard')).toBe('{}');

  for (const name of [
    'rules/a.md',
    'skills/b/SKILL.md',
    'commands/c.md',
    'desktop/worktrees/w/settings.json',
  ]) {
    expect(await write({ file_path: join(store, name), contents: 'x' }), name).toMatchObject({
      success: true,
    });
  }
});

test('what macOS starts as the user signs in is not changed either', async () => {
  const { home, write } = await projectForTest();
  const agent = { file_path: join(home, 'Library/LaunchAgents/a.plist'), contents: 'x' };
  const { platform } = process;
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }));
  Object.defineProperty(process, 'platform', { value: 'darwin' });
  await expect(write(agent)).rejects.toThrow('Refusing to change');
});

test('no links of a repository lead the agent to files that programs start from', async () => {
  const { home, root, write } = await projectForTest();
  const links = { docs: '.', 'NOTES.md': 'docs/../.gitconfig', 'TODO.md': 'docs/NOTES.md' };
  for (const [path, target] of Object.entries(links)) await symlink(target, join(root, path));
  for (const file_path of ['NOTES.md', 'TODO.md', 'docs/../.bash_profile', `${root}/docs/docs/../.profile`]) {
    await expect(write({ file_path, contents: 'x' }), file_path).rejects.toThrow('Refusing to change');
  }
  // Some systems have everything run that lies there.
  await mkdir(join(home, '.bashrc.d'));
  await mkdir(join(root, '.orvanteel'));
  await symlink('../docs/../.bashrc.d', join(root, '.orvanteel/plans'));
  await expect(createPlanFile(root, { plan: 'x' })).rejects.toThrow('Refusing to change');
  expect(await readdir(join(home, '.bashrc.d'))).toEqual([]);
});

test('the agent neither changes the settings of a repository nor makes one, whatever its folder is called', async () => {
  const { home, write, text } = await projectForTest();
  const git = (folder: string, ...args: string[]) => promisify(execFile)('git', args, { cwd: folder });
  await git(home, 'init', '-q', '--bare', 'work/.bare');
  await git(home, 'init', '-q', '--separate-git-dir', 'work/apart', 'project/sub');
  for (const name of ['objects/a', 'refs/a', 'config'])
    await write({ file_path: `lib/${name}`, contents: 'x' });
  for (const file_path of [
    ...['../work/.bare/config', '../work/.bare/hooks/pre-commit', '../work/apart/info/attributes'],
    ...['lib/HEAD', 'lib/HEAD/a'],
  ]) {
    await expect(write({ file_path, contents: 'x' }), file_path).rejects.toThrow('Refusing to change');
  }
  // Many keep their worktrees within the bare repository.
  await mkdir(join(home, 'work/.bare/main'));
  await writeFile(join(home, 'work/.bare/main/.git'), 'gitdir: ../worktrees/main');
  await write({ file_path: '../work/.bare/main/src/a.ts', contents: 'x' });
  expect(await text('../work/.bare/main/src/a.ts')).toBe('x');
});

test.each([
  ['a\r\nb\r\nc\r\n', { old_string: 'a\nb', new_string: 'x\n$&' }, 'x\r\n$&\r\nc\r\n', 1],
  ['a\nb', { old_string: 'a', new_string: 'x\r\ny' }, 'x\ny\nb', 1],
  // Both kinds of line ends in one file.
  ['a\nb\nc\r\n', { old_string: 'a', new_string: 'x\ny' }, 'x\ny\nb\nc\r\n', 1],
  ['a\nb\r\nc\nd', { old_string: '\nc', new_string: '\nx\ny' }, 'a\nb\r\nx\r\ny\nd', 1],
  ['a;\nb\r\na;', { old_string: 'a;', new_string: '1\n2', replace_all: true }, '1\n2\nb\r\n1\r\n2', 2],
  ['\uFEFFaaaa', { old_string: 'aa', new_string: 'a', replace_all: true }, '\uFEFFaa', 2],
])('text is replaced in %j', async (before, args, after, replacements) => {
  const { put, replace, text } = await projectForTest();
  await put(before);
  expect(await replace(args)).toEqual({ success: true, file_path: 'f.txt', replacements });
  expect(await text()).toBe(after);
});

test.each<[string, string | Buffer, object, string]>([
  ['Latin-1', Buffer.from('é = 1', 'latin1'), {}, 'Change it with a command that knows its encoding.'],
  ['two places', '1 1', {}, 'multiple locations'],
  ['another text', '2', {}, 'old_string does not match the file content'],
  ['line numbers', '1', { new_string: '12 | x' }, 'must not include line numbers'],
  ['the workspace itself', '1', { file_path: '.' }, 'file_path must be inside the workspace'],
  ['a file outside', '1', { file_path: '../f.txt' }, 'file_path must be inside the workspace'],
  ['a start file outside', '1', { file_path: '../.profile' }, 'file_path must be inside the workspace'],
  ['a missing file', '1', { file_path: 'g.txt' }, 'file_path does not exist'],
  ['a missing folder', '1', { file_path: 'missing/../f.txt' }, 'file_path does not exist'],
  ['no text', '1', { file_path: 'missing/../f.txt', old_string: '' }, 'old_string cannot be empty'],
  ['a large file', Buffer.alloc(10485761, '1'), {}, 'too large for search_replace (10 MB)'],
])('nothing is replaced in or with %s', async (_name, before, args, message) => {
  const { root, records, put, replace } = await projectForTest();
  await put(before);
  await expect(replace({ old_string: '1', new_string: '2', ...args })).rejects.toThrow(message);
  expect((await readFile(join(root, 'f.txt'))).equals(Buffer.from(before))).toBe(true);
  expect(records).toEqual([]);
});

test('no link takes a replacement out of the workspace', async () => {
  const { home, root, put, replace, text } = await projectForTest();
  await put('1', '../outside.txt');
  await put('1', 'inside.txt');
  await symlink(home, join(root, 'folder'));
  await symlink(join(home, 'outside.txt'), join(root, 'file'));
  await symlink('inside.txt', join(root, 'f.txt'));
  for (const file_path of ['folder/outside.txt', 'file']) {
    await expect(replace({ file_path, old_string: '1', new_string: '2' })).rejects.toThrow(
      'file_path must be inside the workspace',
    );
  }
  expect(await text('../outside.txt')).toBe('1');
  await replace({ old_string: '1', new_string: '2' });
  expect(await text('inside.txt')).toBe('2');
});

test('edits of one file at the same time all remain', async () => {
  const { put, replace, text } = await projectForTest();
  await put('a b c d');
  await Promise.all(
    ['a', 'b', 'c', 'd'].map(old_string => replace({ old_string, new_string: old_string.toUpperCase() })),
  );
  expect(await text()).toBe('A B C D');
});
