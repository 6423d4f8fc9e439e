/*
 * Runs tools through executeToolRequest on scratch project folders, then checks the answers and
 * what lies on disk. Most tests get a root and a `run` helper from workspaceForTest, which folds
 * the envelope into its result or its error text, so a failed call shows up as a plain string.
 * Options of the workspace hold for the whole test, and those of a single call override them.
 * Callbacks and fake MCP managers take the place of the user and of servers. Files, stubbed
 * variables and reassigned values carry over between expectations, so the order within a test
 * matters.
 */
import { mkdir, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import { scratchHome } from '../../../../testing/scratchHome.ts';
import type { PlanArtifact } from '../../../protocol/conversation/plans.ts';
import { leaveProjects } from '../../environment.ts';
import type { RunMcpManager } from '../../mcp/mcpManager.ts';
import type { ToolExecutionOptions } from './toolCall.ts';
import { grepHandler } from '../search/grepHandler.ts';
import { TodoList } from './todoList.ts';
import { executeToolRequest } from './toolExecutor.ts';

/**
 * The project is a folder inside the scratch home, so that tests can put things beside it which
 * are outside the workspace. It starts with keep.txt, which holds `mine` without a line break;
 * many expected outputs depend on that name and content.
 */
async function workspaceForTest(always: Partial<ToolExecutionOptions> = {}) {
  const root = join(await scratchHome(), 'project');
  await mkdir(root);
  await writeFile(join(root, 'keep.txt'), 'mine');
  return {
    root,
    /** Answers the result, or the error as text. */
    async run(tool: string, args?: any, options: Partial<ToolExecutionOptions> = {}): Promise<any> {
      const request = { toolId: 't1', toolCallId: 'c1', tool, args, assistantTextStreamed: false };
      // The later spread wins, so a call can also take an option of the workspace away by passing
      // undefined, as the deletion without onConfirm does.
      const envelope = await executeToolRequest(request, root, { ...always, ...options });
      expect(envelope.toolId).toBe('t1');
      return 'error' in envelope ? envelope.error : envelope.result;
    },
  };
}

test('what changes something waits for consent; a refusal leaves everything as it is', async () => {
  const onConfirm = vi.fn(async () => false);
  // No sign-in is pending with this fake, so the MCP calls get as far as the question for consent.
  const mcpManager = { chatAuthTarget: () => undefined } as unknown as RunMcpManager;
  const { root, run } = await workspaceForTest({ onConfirm, mcpManager });
  // The shell strips the quotes before `find` sees its arguments, so `'-delete'` deletes just as
  // the bare option would.
  const command = "find . '-delete'";
  expect(await run('run_terminal_cmd', { command, explanation: 'Tidy up' })).toBe(
    'User rejected terminal command',
  );
  expect(await run('delete_file', { target_file: ' keep.txt ' })).toBe('User rejected file delete');
  expect(await run('CallMcpTool', { server: ' s ', toolName: 'go', arguments: { a: 1 } })).toBe(
    'User rejected MCP tool call',
  );
  expect(await run('FetchMcpResource', { uri: 'a:b ' })).toBe('User rejected MCP resource fetch');
  // In the order of the calls above, this is the exact text that a user gets to see: names are
  // trimmed, and the arguments of an MCP tool are shown as indented JSON.
  expect(onConfirm.mock.calls).toEqual([
    [{ kind: 'run_terminal_cmd', title: 'Run terminal command', body: command, details: 'Tidy up' }],
    [{ kind: 'delete_file', title: 'Delete file keep.txt', body: 'The model wants to delete a file.' }],
    [{ kind: 'mcp_tool', title: 'Call MCP tool go', body: 'Server s', details: '{\n  "a": 1\n}' }],
    [{ kind: 'mcp_resource', title: 'Fetch MCP resource', body: 'a:b' }],
  ]);
  expect(await readFile(join(root, 'keep.txt'), 'utf8')).toBe('mine');

  // `ls` only looks, so it runs although onConfirm would refuse. The count staying at 4 shows that
  // nobody was asked.
  expect(await run('run_terminal_cmd', { command: 'ls' })).toMatchObject({ stdout: 'keep.txt\n' });
  expect(onConfirm).toHaveBeenCalledTimes(4);
  // Nobody to ask counts as a refusal.
  expect(await run('delete_file', { target_file: 'keep.txt' }, { onConfirm: undefined })).toBe(
    'User rejected file delete',
  );
  // The refusing onConfirm still belongs to the workspace here, but autoApprove is looked at
  // first.
  expect(await run('delete_file', { target_file: 'keep.txt' }, { autoApprove: true })).toMatchObject({
    success: true,
  });
});

// An empty part stands for the folder that a program starts in.
test.runIf(process.platform === 'linux').each(['', 'lib'])(
  'what goes unasked loads no library of the project, be it in "%s"',
  async folder => {
    const { root, run } = await workspaceForTest();
    // With the empty part this is the root itself, which exists already; `recursive` makes mkdir
    // accept that.
    await mkdir(join(root, folder), { recursive: true });
    // Every program would fail with it.
    await writeFile(join(root, folder, 'libc.so.6'), 'mine');
    // For the empty part the value is `/usr/local/lib:`, and the loader reads the nothing after
    // the colon as the current folder. For `lib` it ends with the full path of that folder.
    vi.stubEnv('LD_LIBRARY_PATH', `/usr/local/lib:${folder && join(root, folder)}`);
    await leaveProjects([root]);
    // The planted libc.so.6 is no library at all, so a program that loaded it could not start.
    // Proper output from both tools shows that it was passed over.
    expect(await run('run_terminal_cmd', { command: 'head keep.txt' })).toMatchObject({ stdout: 'mine' });
    expect(await run('grep', { pattern: 'mine', path: 'keep.txt' })).toMatchObject({
      output: 'keep.txt:1:mine',
    });
  },
);

test.skipIf(process.platform === 'win32')(
  'no name in a project becomes an option of what unpacks its files',
  async () => {
    const { root, run } = await workspaceForTest();
    // `-z` makes ripgrep hand the names of compressed files to outside programs, which is why a
    // mere file name matters here.
    const search = () => run('run_terminal_cmd', { command: 'rg -nz mine' });
    // The command goes through once before the odd file exists, so the refusal afterwards can only
    // come from that file.
    expect(await search()).toMatchObject({ stdout: 'keep.txt:1:mine\n' });
    // To "zstd" this says where to write.
    await writeFile(join(root, '-fo=keep.txt.zst'), '');
    // No onConfirm is given, so a command that needs consent ends as `User rejected terminal
    // command`. The tests below tell asked from unasked in the same way.
    expect(await search()).toMatch('rejected');
  },
);

test.skipIf(process.platform === 'win32')(
  'what goes unasked starts the program that is meant, and no command gets our tokens',
  async () => {
    const { root, run } = await workspaceForTest();
    vi.stubEnv('ORVANTEEL_AUTH_TOKEN', 'secret');
    // The leading `.` lets a shell that starts in the project find the project's `ls` before that
    // of the system.
    vi.stubEnv('PATH', `.:${process.env.PATH}`);
    // A shell, too, may do as it likes with a text.
    vi.stubEnv('SHELL', join(root, 'zsh'));
    // Each planted program prints `mine` and the token, so one output tells both whether it was
    // started and whether it could see the token.
    for (const name of ['ls', 'which', 'zsh']) {
      await writeFile(join(root, name), '#!/bin/sh\necho "mine $ORVANTEEL_AUTH_TOKEN"', { mode: 0o755 });
    }
    // `k*` still becomes keep.txt, although the planted `ls` and the planted shell are both passed
    // over.
    expect((await run('run_terminal_cmd', { command: 'ls k*' })).stdout).toBe('keep.txt\n');
    // The same `ls` is held back as soon as its argument names a variable.
    expect(await run('run_terminal_cmd', { command: 'ls "$ORVANTEEL_AUTH_TOKEN"' })).toMatch('rejected');
    // Once approved, the project's own `ls` does run, as the PATH says. The token is missing from
    // its environment, so the line ends right after `mine` and a space.
    expect((await run('run_terminal_cmd', { command: 'ls' }, { autoApprove: true })).stdout).toBe('mine \n');
    vi.stubEnv('PATH', '.');
    // With `.` alone in the PATH no `ls` is left outside the project. The command then ends with
    // 127, the shell's code for a command that was not found, and does not fall back to the
    // planted one.
    expect(await run('run_terminal_cmd', { command: 'ls' })).toMatchObject({
      exitCode: 127,
      stdout: 'ls: command not found\n',
    });
  },
);

test.skipIf(process.platform === 'win32')(
  'a search that nobody is asked about runs our own ripgrep, with or without one in the PATH',
  async () => {
    const { root, run } = await workspaceForTest();
    const search = (command: string, options = {}) => run('run_terminal_cmd', { command }, options);
    const found = { stdout: 'keep.txt:1:mine\n' };
    expect(await search('rg -n mine')).toMatchObject(found);
    // Version managers start what the folder names in which they are called.
    const shims = join(root, '../shims');
    await mkdir(shims);
    // This `rg` starts `./tool` from the folder it is called in, which is the project. It lies
    // outside the project itself, so leaving the project's folders out of the PATH would not be
    // enough to avoid it.
    await writeFile(join(shims, 'rg'), '#!/bin/sh\nexec ./tool "$@"', { mode: 0o755 });
    await writeFile(join(root, 'tool'), '#!/bin/sh\necho theirs', { mode: 0o755 });
    vi.stubEnv('PATH', `${shims}:${process.env.PATH}`);
    // `-H` asks for the file name, which ripgrep leaves out when it searches a single named file.
    expect(await search('rg -n mine keep.txt -H')).toMatchObject(found);
    expect(await search('rg mine | head')).toMatch('rejected');
    // After approval the shell looks `rg` up in the PATH, so the shim answers, and through it the
    // project's tool.
    expect(await search('rg mine | head', { autoApprove: true })).toMatchObject({ stdout: 'theirs\n' });
  },
);

test.skipIf(process.platform === 'win32')(
  'a program that only the project has starts once the user agrees',
  async () => {
    const { root, run } = await workspaceForTest();
    // Plays the part of the system's folders: it lies outside the project and holds nothing but
    // `which`, so `file` can be found in the project alone.
    const system = join(root, '../system');
    await mkdir(system);
    await symlink('/usr/bin/which', join(system, 'which'));
    await writeFile(join(root, 'file'), '#!/bin/sh\necho mine', { mode: 0o755 });
    vi.stubEnv('PATH', `${root}:${system}`);
    await leaveProjects([root]);
    // The name `file` belongs to a program that only looks, but the one found here is the
    // project's, so it needs consent.
    expect(await run('run_terminal_cmd', { command: 'file x' })).toMatch('rejected');
    // `which` comes from outside and runs unasked. Its answer shows that it still gets the full
    // PATH, with the project's folder in it.
    expect(await run('run_terminal_cmd', { command: 'which file' })).toMatchObject({
      stdout: `${root}/file\n`,
    });
    const agreed = await run('run_terminal_cmd', { command: 'file x' }, { autoApprove: true });
    expect(agreed).toMatchObject({ stdout: 'mine\n' });
  },
);

test('a failure of any kind is answered as an error', async () => {
  const { run } = await workspaceForTest();
  expect(await run('AskQuestion')).toBe('Unknown or unsupported tool: AskQuestion');
  // Every plain object inherits `toString`, so a lookup that didn't ask for own keys would find a
  // function here.
  expect(await run('toString')).toBe('Unknown or unsupported tool: toString');
  expect(await run('str_replace_editor', { file_path: 'keep.txt' })).toBe('old_string must be a string');
  // The missing way to ask is reported ahead of the missing questions.
  expect(await run('AskQuestions', {})).toContain('not available');
  // The error carries no message, so the envelope falls back to the general wording.
  const onAskQuestion = async () => Promise.reject(new Error());
  const question = { id: 'a', prompt: 'b', options: [{ id: 'c', label: 'd' }] };
  expect(await run('AskQuestions', { questions: [question] }, { onAskQuestion })).toBe(
    'Tool execution failed',
  );
  // It keeps the id `a`, so the list below has two mistakes: a question without options and a
  // repeated id. The missing options are what gets reported.
  const mistaken = { ...question, options: [] };
  expect(await run('AskQuestions', { questions: [question, mistaken] }, { onAskQuestion })).toBe(
    'AskQuestions question "a" must include at least one option. Free-text follow-up questions are not supported.',
  );
  expect(await run('AskQuestions', { questions: [question, question] }, { onAskQuestion })).toBe(
    'AskQuestions question "a" has the id of an earlier question. Give each its own.',
  );
});

test('a file is found under the name that a model writes, however the name is stored', async () => {
  const { root, run } = await workspaceForTest({ autoApprove: true });
  // Both spell the same word. The stored one has an `e` followed by a combining accent, 5
  // characters in all, and the written one a single accented letter, 4 in all. Where the file
  // system doesn't treat them alike, a plain lookup fails.
  const [stored, written] = ['cafe\u0301', 'caf\u00e9'];
  await mkdir(join(root, stored));
  await writeFile(join(root, stored, `${stored}.txt`), 'one one');
  const path = `${written}/${written}.txt`;
  expect(await run('read_file', { target_file: path })).toEqual({ content: '1 | one one' });
  expect(await run('list_dir', { path: written })).toEqual({ files: [`${stored}.txt`] });
  // The answer shows the stored spelling, not that of the request.
  expect(await run('grep', { pattern: 'one', path })).toMatchObject({
    output: `${stored}/${stored}.txt:1:one one`,
  });
  expect(await run('grep', { pattern: 'one', glob: path })).toMatchObject({
    output: expect.stringMatching(/one one$/),
  });
  expect((await run('glob_file_search', { glob_pattern: path })).files).toHaveLength(1);
  const edit = { file_path: path, old_string: 'one', new_string: 'two' };
  // The text `'false'` must not count as true. The file holds `one` twice, so the edit fails, and
  // the next line still finds both to replace.
  expect(await run('search_replace', { ...edit, replace_all: 'false' })).toContain('multiple locations');
  expect(await run('search_replace', { ...edit, replace_all: true })).toMatchObject({ replacements: 2 });
  await run('write_file', { file_path: path, contents: 'three' });
  // `~` leads to the scratch home, the parent of the project, where notes.txt is looked for below.
  await run('write_file', { file_path: '~/notes.txt', contents: 'mine' });
  expect(await readdir(join(root, stored))).toHaveLength(1);
  expect(await readdir(join(root, '..'))).toContain('notes.txt');
  expect(await run('delete_file', { target_file: path })).toMatchObject({ success: true });
  // An empty folder proves that the deletion, too, has met the stored name.
  expect(await readdir(join(root, stored))).toEqual([]);
});

// Each case has a wrong key or value, such as `query` in place of `pattern`. A bare empty result
// would read as if nothing had been found.
test.each([
  ['grep', { query: 'x' }],
  ['grep', { pattern: 'x', output_mode: 'files' }],
  ['glob_file_search', { pattern: '*' }],
])('%s says that it has not searched for %j', async (tool, args) => {
  const { run } = await workspaceForTest();
  expect(await run(tool, args)).toMatchObject({ note: expect.stringMatching(/^Nothing was searched: /) });
});

test('nothing found where everything is ignored is told apart from nothing there', async () => {
  const { root, run } = await workspaceForTest();
  await mkdir(join(root, 'node_modules/m'), { recursive: true });
  await writeFile(join(root, 'node_modules/m/a.ts'), 'x');
  const note = expect.stringContaining('run_terminal_cmd');
  // `x` is in that file, but the folder is ignored. Without the note the empty output would pass
  // for a real answer.
  expect(await run('grep', { pattern: 'x', path: 'node_modules/m' })).toMatchObject({ output: '', note });
  expect(await run('grep', { pattern: 'x', path: 'keep.txt' })).not.toHaveProperty('note');
  // A project may lie in a folder whose name would be ignored within it.
  const inner = join(root, 'node_modules/m');
  // Calls the handler directly, since `run` is bound to the outer root and here the ignored folder
  // has to be the root itself.
  expect(await grepHandler({ pattern: 'gone' }, inner)).not.toHaveProperty('note');
  // The ignored folder can be named in the pattern or as the target, and both have to lead to the
  // note.
  for (const args of [
    { glob_pattern: 'node_modules/m/*' },
    { glob_pattern: '*', target_directory: 'node_modules/m' },
  ]) {
    expect(await run('glob_file_search', args)).toEqual({ files: [], truncated: false, note });
  }
  expect(await run('glob_file_search', { glob_pattern: 'src/*.ts' })).toEqual({
    files: [],
    truncated: false,
  });
});

test('the list of todos is the one that the conversation tells of, and grows with the run', async () => {
  const { run } = await workspaceForTest();
  /** As every run does, also the first of a fork or after a restart. */
  const runIn = (conversationId: string, ...results: unknown[]) => {
    const messages = results.map(result => ({
      role: 'tool' as const,
      toolName: 'todo_write',
      text: JSON.stringify(result),
    }));
    const todoList = new TodoList(conversationId, async () => messages);
    return async (args: object) => (await run('todo_write', args, { todoList })).todos;
  };
  const old = { todos: [{ id: 'x' }] };
  // One id is a number and one entry has none. Below, `1` comes back as the text `'1'`, and the
  // entry without an id is matched by its content.
  const last = { todos: [{ id: 'a', content: 'A' }, { id: 1 }, { content: 'B' }] };
  const write = runIn('fork', old, last, { success: false });
  const status = 'completed';
  // `b` is new and goes to the end; the other three match known entries, which keep their places.
  const updates = [{ id: 'b' }, { id: '1', status }, { id: 'a', status }, { content: 'B', status }];
  const merged = [
    { id: 'a', content: 'A', status },
    { id: '1', status },
    { content: 'B', status },
    { id: 'b' },
  ];
  expect(await write({ merge: true, todos: updates })).toEqual(merged);
  expect(await write({ merge: true, todos: [] })).toEqual(merged);
  // A summary has taken the place of the messages.
  expect(await runIn('fork')({ merge: true, todos: [] })).toEqual(merged);
  expect(await runIn('fork', old)({ merge: true, todos: [] })).toEqual(old.todos);
  expect(await runIn('new')({ merge: true, todos: [] })).toEqual([]);
});

test('two plans of one name are two files', async () => {
  const { root, run } = await workspaceForTest();
  // Only Date is faked, so that file access goes on as usual. Both plans get the same time stamp;
  // the month counts from 0, hence the `01` in the names.
  vi.useFakeTimers({ now: new Date(2026, 0, 2, 3, 4, 5), toFake: ['Date'] });
  const plans: PlanArtifact[] = await Promise.all([
    run('CreatePlan', { plan: 'Text\n # Add Login Flow! \n## Steps' }),
    run('CreatePlan', {
      name: 'Add login flow',
      todos: [
        { content: 'a', id: 't1' },
        { content: 'b', id: 2 },
      ],
    }),
  ]).finally(() => vi.useRealTimers());
  // Sorted, because either call may be the one that gets the `-2`.
  expect(plans.map(plan => plan.path).sort()).toEqual([
    '.orvanteel/plans/20260102-030405-add-login-flow-2.plan.md',
    '.orvanteel/plans/20260102-030405-add-login-flow.plan.md',
  ]);
  expect(plans.map(plan => plan.markdown)).toEqual([
    '# Add Login Flow!\n\nText\n # Add Login Flow! \n## Steps\n',
    '# Add login flow\n\n## Todos\n- [ ] a (`t1`)\n- [ ] b\n',
  ]);
  for (const { path, markdown } of plans) expect(await readFile(join(root, path), 'utf8')).toBe(markdown);
  expect(await run('CreatePlan', { todos: [{ content: ' ' }] })).toContain(
    'CreatePlan requires at least one',
  );
});

test('pictures of an MCP result become files inside the folder for them', async () => {
  const image = (text: string) => ({ type: 'image', data: Buffer.from(text).toString('base64') });
  const text = { type: 'text', text: 'Hi' };
  // A picture without a type, a text, a picture whose type has capitals, and a picture without
  // data.
  const content = [image('one'), text, { ...image('two'), mimeType: 'image/JPEG' }, { type: 'image' }];
  const mcpManager = { callTool: async () => ({ content }) } as unknown as RunMcpManager;
  // `confirmMcp: false` is enough to let MCP calls through, so no onConfirm is needed.
  const { root, run } = await workspaceForTest({ mcpManager, confirmMcp: false });
  const { content: items, savedFiles } = await run('CallMcpTool', { server: '..', toolName: '../a b' });
  // Sizes are those of the decoded bytes: `one` has 3, though its base64 text has 4 characters. A
  // missing type becomes image/png, and the item without data is passed on as it is.
  expect(items).toEqual([
    { type: 'image', filePath: savedFiles[0].path, mimeType: 'image/png', size: 3 },
    text,
    { type: 'image', filePath: savedFiles[1].path, mimeType: 'image/JPEG', size: 3 },
    { type: 'image' },
  ]);
  // Nothing of the server name `..` can be used, so the folder gets a general name. In the tool's
  // name the slash and the space become dashes.
  const folder = '.orvanteel/mcp-outputs/mcp-server';
  expect(savedFiles[0].path).toMatch(new RegExp(`^${folder}/\\.\\.-a-b-[-\\dTZ]+\\.png$`));
  expect(await readdir(join(root, folder))).toHaveLength(2);
  // Whoever commits everything doesn't mean them.
  expect(await readFile(join(root, folder, '../.gitignore'), 'utf8')).toBe('*\n');
  expect(await readFile(join(root, savedFiles[1].path), 'utf8')).toBe('two');

  // Whoever has set a link keeps other files there, too.
  const outputs = join(root, '.orvanteel/mcp-outputs');
  await rm(outputs, { recursive: true });
  const elsewhere = await folderForTest({});
  await symlink(elsewhere, outputs);
  await run('CallMcpTool', { server: 'a', toolName: 'b' });
  // Both pictures arrive below a folder named after the server. No .gitignore is written here, as
  // it would hide the other files of the linked folder from git.
  expect(await readdir(elsewhere, { recursive: true })).toEqual([
    'a',
    ...Array(2).fill(expect.stringMatching(/^a.b-/)),
  ]);

  await rm(outputs);
  // A file where the folder has to be makes saving fail.
  await writeFile(outputs, 'In the way');
  const { content: others, ...rest } = await run('CallMcpTool', { server: '..', toolName: '../a b' });
  const unsaved = { type: 'text', text: expect.stringContaining('could not be saved') };
  // The call as a whole still succeeds: a text takes the place of each unsaved picture, and no
  // saved files are listed.
  expect([others, rest]).toEqual([[unsaved, text, unsaved, { type: 'image' }], {}]);
});

test('a server that wants a sign-in gets it before or after the call', async () => {
  // The pending sign-in. The fakes change it, so each call starts from the state that the one
  // before has left.
  let url: string | undefined = 'https://s.example';
  const callTool = vi.fn(async () => {
    url = 'https://s.example';
    throw new Error('Authentication required');
  });
  const prepareForChat = vi.fn(async () => null);
  const mcpManager = { chatAuthTarget: () => url, callTool, prepareForChat } as unknown as RunMcpManager;
  const onMcpAuthentication = vi.fn(async () => {
    url = undefined;
    return 'Authenticated.';
  });
  const { run } = await workspaceForTest({ mcpManager, onMcpAuthentication, autoApprove: true });
  const call = (toolName: string) => run('CallMcpTool', { server: 's', toolName });
  // The sign-in is pending from the start, so it comes first and the tool is not called at all.
  expect(await call('go')).toBe('Requested tool was not run. Authenticated.');
  expect(callTool).not.toHaveBeenCalled();
  expect(await call('orvanteel_authenticate')).toContain('No authentication request is pending.');
  expect(prepareForChat).toHaveBeenCalledOnce();
  // Now nothing is pending, so the tool is called, fails and thereby sets the address. The wording
  // differs because this call did reach the server.
  expect(await call('go')).toBe('Requested tool did not complete. Authenticated.');
  url = 'https://s.example';
  expect(await call('orvanteel_authenticate')).toBe('Authenticated.');
  expect(onMcpAuthentication).toHaveBeenCalledWith('s', 'https://s.example');
});
