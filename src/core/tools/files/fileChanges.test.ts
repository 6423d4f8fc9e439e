import { execFile } from 'node:child_process';
import { link, mkdir, readdir, readFile, rename, stat, symlink, unlink, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { promisify } from 'node:util';
import { rgPath } from '@vscode/ripgrep';
import sharp from 'sharp';
import { expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import type { FileEditRecord } from '../../../protocol/conversation/toolCalls.ts';
import { createPlanFile } from './createPlanFile.ts';
import { deleteFileHandler, writeFileHandler } from './fileChanges.ts';
import { protectWindowData, refuseProtectedFile } from '../consent/protectedFiles.ts';
import { readFileHandler } from './readFile.ts';
import { searchReplaceHandler } from './searchReplace.ts';
import { findFileOfCall, forgetFiles } from './seenFiles.ts';
import { executeToolRequest } from '../calls/toolExecutor.ts';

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
    read: (args = {}) => readFileHandler({ target_file: 'f.txt', ...args }, root, 'a'),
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
  await symlink(home, join(root, 'linked'));
  await write({ file_path: 'linked/outside.txt', contents: 'y' });
  expect(records[3]).toMatchObject({ filePath: join(home, 'outside.txt'), beforeText: 'x', afterText: 'y' });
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

test('a project that was renamed does not begin anew under its old name', async () => {
  const { home, root, write } = await projectForTest();
  const link = join(home, 'link');
  await symlink(root, link);
  await rename(root, join(home, 'renamed'));
  for (const project of [root, link]) {
    const refusal = `The folder ${project} does not exist.`;
    for (const file_path of ['f.txt', 'new/folder/f.txt'])
      await expect(writeFileHandler({ file_path, contents: 'x' }, project, {})).rejects.toThrow(refusal);
    await expect(createPlanFile(project, { plan: 'x' })).rejects.toThrow(refusal);
  }
  // What lies elsewhere goes on.
  await write({ file_path: join(home, 'notes/f.txt'), contents: 'x' });
  expect(await readdir(home)).not.toContain('project');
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

test('letters that the agent could not read are not written over with what stood for them, nor with guesses', async () => {
  const { root, put, write } = await projectForTest();
  const latin1 = Buffer.from('é = 1', 'latin1');
  await put(latin1);
  for (const contents of ['\uFFFD = 2', 'é = 2']) {
    await expect(write({ file_path: 'f.txt', contents })).rejects.toThrow('not valid UTF-8');
  }
  expect(await readFile(join(root, 'f.txt'))).toEqual(latin1);
});

test('what the user has saved since the agent saw the file is not written over', async () => {
  const { put, read, write, replace, text } = await projectForTest();
  const rewrite = () => write({ file_path: 'f.txt', contents: "the agent's" });
  await put('one two');
  await read();
  await put("one two and the user's");
  await expect(rewrite()).rejects.toThrow('f.txt holds text that you have not been shown');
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

test.each<[string, string, object[], boolean]>([
  ['a limit behind the end', 'a\r\nb\nc\n', [{ limit: 2000 }], true],
  ['each line, but not the empty one at the end', 'a\r\nb\nc\n', [{ limit: 3 }], true],
  ['a part', 'a\r\nb\nc\n', [{ limit: 2 }], false],
  ['the same part again', 'a\r\nb\nc\n', [{ offset: 2 }, { offset: 2 }], false],
  ['parts with a gap', 'a\r\nb\nc\n', [{ offset: 3 }, { limit: 1 }], false],
  ['all parts in any order', 'a\r\nb\nc\n', [{ offset: 3 }, { limit: 1 }, { offset: 2, limit: 1 }], true],
  ['nothing behind the end', 'a\r\nb\nc\n', [{ offset: 9 }], false],
  ['nothing of a binary file', 'a\0b', [{}, { limit: 1 }], false],
  [
    'nothing of a line that is too long',
    `a\n${'b'.repeat(60_000)}`,
    [{}, { limit: 1 }, { offset: 2 }],
    false,
  ],
])('a changed file is written over once all of it was shown: %s', async (_name, saved, reads, isShown) => {
  const { put, read, write, text } = await projectForTest();
  await put('a\n');
  await read();
  await put(saved);
  for (const args of reads) await read(args);
  const result = await write({ file_path: 'f.txt', contents: "the agent's" }).catch(String);
  if (!isShown) expect(result).toContain('Read it again');
  expect(await text()).toBe(isShown ? "the agent's" : saved);
});

test('parts of a file that were shown before it changed are forgotten', async () => {
  const { put, read, write } = await projectForTest();
  await put('a\nb\n');
  await read({ limit: 1 });
  await put('c\nb\n\n');
  await read({ offset: 2 });
  await expect(write({ file_path: 'f.txt', contents: 'x' })).rejects.toThrow('Read it again');
});

test('a file that was missing, was deleted by the agent or holds its plan may hold something of the user by now', async () => {
  const { root, put, read, remove, write } = await projectForTest();
  const rewrite = (file_path: string) => write({ file_path, contents: "the agent's" });
  const { path } = await createPlanFile(root, { plan: 'x' }, 'a');
  expect(await read()).toEqual({ content: 'File not found.' });
  await put('', 'deleted.txt');
  await remove('deleted.txt');
  for (const name of [path, 'f.txt', 'deleted.txt']) {
    await put("the user's", name);
    await expect(rewrite(name)).rejects.toThrow('Read it again');
  }
});

test('after a restart, the conversation tells which files the agent has to read again', async () => {
  const { root, put, text } = await projectForTest();
  const calls = [
    ['read_file', { target_file: './read.txt' }],
    ['write_file', { path: 'written.txt' }],
    ['default_api_search_replace', { file_path: join(root, 'edited.txt') }],
    ['list_dir', { path: 'other.txt' }],
  ] as const;
  const told = calls.flatMap(([name, args], index): CanonicalMessage[] => {
    const call = { id: `${index}`, type: 'function' as const };
    return [
      { role: 'assistant', toolCalls: [{ ...call, function: { name, arguments: JSON.stringify(args) } }] },
      { role: 'tool', toolName: name, toolCallId: call.id, text: '{}' },
    ];
  });
  const plan: CanonicalMessage = { role: 'tool', toolName: 'CreatePlan', text: '{"path":"plan.md"}' };
  const asking = { function: { name: 'write_file', arguments: '{"file_path":"other.txt"}' } };
  const messages: CanonicalMessage[] = [
    ...told,
    plan,
    { role: 'assistant', toolCalls: [{ id: 'now', type: 'function', ...asking }] },
  ];
  const rewrite = (file_path: string, sessionId: string, history = messages) =>
    writeFileHandler({ file_path, contents: "the agent's" }, root, {
      sessionId,
      readMessages: async () => history,
    });
  const names = ['read.txt', 'written.txt', 'edited.txt', 'plan.md'];
  for (const name of [...names, 'other.txt']) await put("the user's", name);
  for (const name of names) {
    await expect(rewrite(name, 'restarted'), name).rejects.toThrow('Read it again');
    await readFileHandler({ target_file: name }, root, 'restarted');
    await rewrite(name, 'restarted');
  }
  const summary: CanonicalMessage = { role: 'system', text: '', meta: { kind: 'conversation_summary' } };
  const edited: CanonicalMessage = { role: 'user', text: '', localMeta: { edited: true } };
  for (const message of [summary, edited]) {
    await expect(rewrite('other.txt', 'shortened', [message])).rejects.toThrow('Read it again');
  }
  expect(await text('other.txt')).toBe("the user's");
  await rewrite('other.txt', 'restarted');
});

test('after a restart, a file that the agent read through a link is known by its place, wherever the link leads now', async () => {
  const { root, put, text } = await projectForTest();
  await put("the user's", 'read.txt');
  await symlink('read.txt', join(root, 'link'));
  const call = { tool: 'read_file', args: { target_file: 'link' } };
  const localMeta = await findFileOfCall(root, call, {});
  await unlink(join(root, 'link'));
  const messages: CanonicalMessage[] = [{ role: 'tool', toolName: call.tool, localMeta }];
  const write = writeFileHandler({ file_path: 'read.txt', contents: "the agent's" }, root, {
    sessionId: 'restarted',
    readMessages: async () => messages,
  });
  await expect(write).rejects.toThrow('Read it again');
  expect(await text('read.txt')).toBe("the user's");
});

test('a renamed file is the same to the agent, also after a restart: what the user has saved in it stays', async () => {
  const { root, put, read, write, text } = await projectForTest();
  const call = { tool: 'read_file', args: { target_file: 'f.txt' } };
  const name = (from: string, to: string) => rename(join(root, from), join(root, to));
  await put('old');
  await read();
  const localMeta = await findFileOfCall(root, call, {});
  const restarted = {
    sessionId: 'restarted',
    readMessages: async () => [{ role: 'tool', localMeta } as const],
  };
  await name('f.txt', 'known.txt');
  // The agent may take it for one that lay there before the summary.
  const summary = { role: 'system', text: '', meta: { kind: 'conversation_summary' } } as const;
  const summedUp = { sessionId: 'a', readMessages: async () => [summary] };
  const mistaken = writeFileHandler({ file_path: 'known.txt', contents: 'x' }, root, summedUp);
  await expect(mistaken).rejects.toThrow('Read it again');
  await write({ file_path: 'known.txt', contents: 'a\nb\n' });
  await name('known.txt', 'part.txt');
  await read({ target_file: 'part.txt', limit: 1 });
  await expect(write({ file_path: 'part.txt', contents: 'a' })).rejects.toThrow('Read it again');
  await name('part.txt', 'known.txt');
  await put("the user's", 'known.txt');
  await name('known.txt', 'new.txt');
  const rewrite = { file_path: 'new.txt', contents: 'x' };
  await expect(write(rewrite)).rejects.toThrow('Read it again');
  await expect(writeFileHandler(rewrite, root, restarted)).rejects.toThrow('Read it again');
  expect(await text('new.txt')).toBe("the user's");
  await read({ target_file: 'new.txt' });
  await write(rewrite);
});

test('a new file is not taken for a deleted one, though the disk gives it the same number', async () => {
  const { root, put, read, remove } = await projectForTest();
  await put('old');
  await read();
  await unlink(join(root, 'f.txt'));
  // Nothing of it could be shown.
  await put('a\0b', 'new.bin');
  expect(await remove('new.bin')).toMatchObject({ success: true });
});

test('what the agent was shown in a part of the conversation that was taken back is not known', async () => {
  const { put, read, write } = await projectForTest();
  await put('a\n');
  await read();
  forgetFiles('a');
  await expect(write({ file_path: 'f.txt', contents: 'x' })).rejects.toThrow('Read it again');
  await read();
  await write({ file_path: 'f.txt', contents: 'x' });
});

test('what the user saves while the agent begins to write is not written over', async () => {
  const { root, put, read, text } = await projectForTest();
  await put('old');
  await read();
  const readMessages = async () => {
    await put("the user's");
    return [];
  };
  const write = writeFileHandler({ file_path: 'f.txt', contents: 'x' }, root, {
    sessionId: 'a',
    readMessages,
  });
  await expect(write).rejects.toThrow('Read it again');
  expect(await text()).toBe("the user's");
});

test('what the agent was still reading when nobody waited for it any more is not known', async () => {
  const { root, put, read, write } = await projectForTest();
  await put('old');
  await read();
  await put("the user's");
  const stop = new AbortController();
  const call = { toolId: '1', toolCallId: '1', tool: 'read_file', args: { target_file: 'f.txt' } };
  const reading = executeToolRequest({ ...call, assistantTextStreamed: true }, root, {
    sessionId: 'a',
    stopSignal: stop.signal,
  });
  stop.abort();
  await reading;
  await expect(write({ file_path: 'f.txt', contents: 'x' })).rejects.toThrow('Read it again');
});

test('what the agent was not shown since it dealt with the file is not deleted', async () => {
  const { root, put, read, replace, remove } = await projectForTest();
  await put('a\n');
  await read();
  await put("the user's\n");
  await symlink('f.txt', join(root, 'link'));
  expect(await remove('link')).toMatchObject({ success: true });
  const refusal = { success: false, error: expect.stringMatching('^f.txt holds text .* Read it again') };
  expect(await remove('f.txt')).toMatchObject(refusal);
  await replace({ old_string: 'the', new_string: 'The' });
  expect(await remove('f.txt')).toMatchObject(refusal);
  const restarted = { sessionId: 'restarted', readMessages: async () => [told] };
  const told: CanonicalMessage = {
    role: 'tool',
    toolName: 'read_file',
    localMeta: { filePlace: join(root, 'f.txt') },
  };
  expect(await deleteFileHandler({ target_file: 'f.txt' }, root, restarted)).toMatchObject(refusal);
  await read();
  expect(await remove('f.txt')).toMatchObject({ success: true });
  await put('never read', 'other.txt');
  expect(await deleteFileHandler({ target_file: 'other.txt' }, root, restarted)).toMatchObject({
    success: true,
  });
});

test('the user is asked about a deletion only once the agent knows the file, and what they save meanwhile stays', async () => {
  const { root, put, text, read } = await projectForTest();
  const onConfirm = vi.fn(async () => true);
  const remove = async (target_file: string) => {
    const call = { toolId: '1', toolCallId: '1', tool: 'delete_file', args: { target_file } };
    const options = { sessionId: 'a', onConfirm };
    return executeToolRequest({ ...call, assistantTextStreamed: true }, root, options);
  };
  const refusal = {
    result: { success: false, error: expect.stringMatching('^f.txt holds text .* Read it') },
  };
  await put('a\nb\n');
  await read({ limit: 1 });
  expect(await remove(' f.txt ')).toMatchObject(refusal);
  expect(onConfirm).not.toHaveBeenCalled();

  await read();
  onConfirm.mockImplementationOnce(async () => {
    await put("the user's");
    return true;
  });
  expect(await remove('f.txt')).toMatchObject(refusal);
  expect([await text(), onConfirm.mock.calls.length]).toEqual(["the user's", 1]);

  await read();
  expect(await remove('f.txt')).toMatchObject({ result: { success: true } });
  // What else is in the way is told to those who have agreed.
  for (const target of ['f.txt', '../outside.txt', '']) {
    expect(await remove(target)).toMatchObject({ result: { success: false } });
  }
  expect(onConfirm).toHaveBeenCalledTimes(5);
});

test('a picture that the agent was shown is deleted, unless it has changed since', async () => {
  const { put, read, remove } = await projectForTest();
  const picture = (width: number) =>
    sharp({ create: { width, height: 1, channels: 3, background: 'red' } })
      .png()
      .toBuffer();
  await put(await picture(1), 'p.png');
  await read({ target_file: 'p.png' });
  await put(await picture(200), 'p.png');
  expect(await remove('p.png')).toMatchObject({ success: false });
  await read({ target_file: 'p.png' });
  expect(await remove('p.png')).toMatchObject({ success: true });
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

test('the agent changes nothing that comes with the programs in the PATH, runs as a server or sets up every Git', async () => {
  const { home, root } = await projectForTest();
  const folders = [
    'conda/lib',
    'mini/lib',
    'versions/3/bin',
    'versions/3/lib',
    'tools/lib',
    'mine/bin',
    'lib',
  ];
  for (const folder of [...folders, 'weather', 'Documents'])
    await mkdir(join(home, folder), { recursive: true });
  await symlink('../versions/3/bin', join(home, 'tools/bin'));
  const programs = ['conda/bin/', 'mini/condabin', 'tools/bin', 'mine/bin', 'bin'].map(each =>
    join(home, each),
  );
  vi.stubEnv('PATH', ['', 'bin', ...programs, process.env.PATH].join(delimiter));
  vi.stubEnv('GIT_CONFIG_SYSTEM', join(home, 'git/system'));
  const mcpServers = {
    notes: { command: join(home, 'servers/notes'), args: [`--config=${home}/servers/notes.yaml`] },
    weather: { command: 'uv', args: ['--directory', join(home, 'weather'), 'run', 'src/weather.py'] },
    files: { command: 'npx', args: ['-y', 'server-files', join(home, 'Documents'), join(home, 'Missing')] },
  };
  await mkdir(join(home, '.orvanteel'));
  await writeFile(join(home, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers }));
  const change = (file: string, project = root) => refuseProtectedFile(join(home, file), project);
  for (const file of [
    ...['conda/etc/profile.d/conda.sh', 'mini/etc/profile.d/conda.sh', 'tools/etc/a', 'versions/3/etc/a'],
    ...['servers/notes', 'servers/notes.yaml', 'weather/src/weather.py', 'git/system'],
  ]) {
    await expect(change(file), file).rejects.toThrow('Refusing to change');
  }
  for (const file of [
    ...['notes.md', 'lib/notes.md', 'mine/notes.md', 'mine/bin/notes.md', 'versions/notes.md'],
    ...['weather/notes.md', 'Documents/notes.md', 'Missing/notes.md', 'servers/notes.md'],
  ]) {
    expect(await change(file), file).toBe(join(home, file));
  }
  // Whoever opens such a folder, or one in it, has it worked on.
  await change('conda/etc/a', join(home, 'conda'));
  await change('conda/etc/a', join(home, 'conda/lib'));
  await change('weather/src/weather.py', join(home, 'weather'));
  await expect(change('conda/etc/a', home)).rejects.toThrow('Refusing to change');
  // A slip in that file keeps nobody's notes from being written.
  await writeFile(join(home, '.orvanteel/mcp.json'), '{');
  await change('notes.md');
});

test('the agent does not write over the ripgrep that it may start unasked', async () => {
  // Only asked, since the real one would go.
  await expect(refuseProtectedFile(rgPath, await scratchHome())).rejects.toThrow('Refusing to change');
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

test('the agent changes no settings that those of a repository include, but the hooks that it tracks', async () => {
  const { root, write } = await projectForTest();
  const script = `
    mkdir docs team sub; git init -q; git init -q sub; ln -s ../team docs/team
    printf '[include] path = more\\n path = ./ours' >team/ours
    git config core.hooksPath hooks; git config include.path ../.gitconfig; git config includeIf.onbranch:x.path ../team/ours
    git -C sub config include.path ../shared/gitconfig; echo '<<<<' >.gitconfig`;
  await promisify(execFile)('/bin/sh', ['-ec', script], { cwd: root });
  for (const file_path of ['.gitconfig', 'team/ours', 'docs/team/more', 'sub/shared/gitconfig'])
    await expect(write({ file_path, contents: 'x' }), file_path).rejects.toThrow('Refusing to change');
  for (const file_path of ['hooks/pre-commit', 'shared/gitconfig']) await write({ file_path, contents: 'x' });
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
