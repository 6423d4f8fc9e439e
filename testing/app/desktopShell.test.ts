/*
 * Drives the running desktop application from the test process: functions given to `evaluate` run
 * in its page, call `orvanteelDesktop` there and hand back what it answers. The first two tests
 * start their own application, stop it with SIGTERM while work is under way and look at what is
 * left on disk, in git and after a restart. The others use the shared application for changes in
 * the file tree, requests that must be turned down, and keys pressed in an embedded page. Where
 * events matter, a test gathers them in `told`, a global of the page, and waits for an entry
 * before its next step.
 */
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { KeptTexts } from '../../src/core/storage/conversations/keptTexts.ts';
import type { OrvanteelDesktop, OrvanteelTexts } from '../../src/protocol/bridge/desktopApi.ts';
import { commitMessageKey } from '../../src/protocol/workspace/git.ts';
import { appForTest, sharedApp } from '../appForTest.ts';
import type { RunningApp } from '../driver.ts';
import { folderForTest } from '../folderForTest.ts';
import { repositoryWith } from '../gitRepository.ts';
import { projectFolder } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';

// In the application's page.
declare const orvanteelDesktop: OrvanteelDesktop;
declare const orvanteelTexts: OrvanteelTexts;
/**
 * Set on `globalThis` by the tests that listen for events. The declaration is for the type
 * checker, since functions that run in the page can't reach variables of the test.
 */
declare const told: string[];

/**
 * The folder's name matters to the file tree test, which leaves the project by `..` and comes back
 * through `harbour`.
 */
const projectIn = (app: RunningApp) => projectFolder(app, 'harbour', { 'README.md': '# Harbour\n' });

// Brings three conversations and a terminal each into a different unfinished state before the
// quit: a reply half said, an approved command still running, a command whose approval is pending,
// and a shell with a long sleep.
test('quitting in the middle of everything loses nothing and leaves nothing running', async () => {
  const service = await serviceForTest();
  const home = await folderForTest();
  const app = await appForTest({ home, backendUrl: service.url });
  const workspaceRoot = await projectIn(app);
  // Starts a conversation of its own for each text and returns its id. The root and the text are
  // passed as arguments because the inner function runs in the page.
  const begin = (text: string) =>
    app.evaluate(
      async (workspaceRoot, text) => {
        const { id } = await orvanteelDesktop.createSession({ workspaceRoot });
        await orvanteelDesktop.startChat({ sessionId: id, requestId: crypto.randomUUID(), text });
        return id;
      },
      workspaceRoot,
      text,
    );
  // Listens before the first chat begins, so that no early event is missed. Approval is given to
  // commands with `sleep` in them; the request for `rm README.md` is noted but stays unanswered,
  // which is the state the third conversation needs.
  await app.evaluate(() => {
    const told = ((globalThis as any).told = [] as string[]);
    orvanteelDesktop.onChatEvent(event => told.push(event.type));
    orvanteelDesktop.onTerminalEvent(event => void (event.type === 'data' && told.push(event.data)));
    orvanteelDesktop.onApprovalRequest(({ approvalId, request }) => {
      told.push('approval');
      if (request.body?.includes('sleep'))
        void orvanteelDesktop.answerApproval({ approvalId, approved: true });
    });
  });

  // Each turn is set up just before the chat that is to get it. The long pause keeps this reply
  // open after its first words, through the quit.
  service.turn(async turn => {
    await turn.say('Once upon a time');
    await turn.pause(60_000);
  });
  const sessionIds = [await begin('Tell me a story')];
  // A token shows that the first chat has its reply under way, so the turn set up next is left for
  // the second chat.
  await app.waitUntil(() => told.includes('token'));
  // `begun` marks the start of the command and `built` its end, seven seconds later. With the quit
  // in between, `built` can be there afterwards if the command was left to finish.
  service.turn(async turn => {
    await turn.tool('run_terminal_cmd', { command: 'touch begun && sleep 7 && touch built' });
  });
  sessionIds.push(await begin('Build it'));
  // Looks at the disk rather than at the approval, as the command has to be really running before
  // the test goes on.
  await expect.poll(() => readdir(workspaceRoot)).toContain('begun');
  service.turn(async turn => {
    await turn.tool('run_terminal_cmd', { command: 'rm README.md' });
  });
  sessionIds.push(await begin('Tidy up'));
  // One approval for the build and one for the removal. The second stays open from here on.
  await app.waitUntil(() => told.filter(one => one === 'approval').length === 2);

  // The draft is saved as late as a page can do it, while it is being unloaded. Finding it after
  // the restart shows that a call made at that moment still arrives and is stored.
  await app.evaluate(async sessionId => {
    localStorage.setItem('pane', 'wide');
    addEventListener('pagehide', () => {
      const patch = { composerDraftText: 'Not sent yet' };
      void orvanteelDesktop.saveSessionUiState({ sessionId, patch });
    });
    const { terminal } = await orvanteelDesktop.createTerminal({ sessionId });
    // A terminal also echoes what is typed into it. The typed text has `asl""eep`, and the shell
    // drops the quotes when it runs the line, so `asleep` comes from the command's output alone.
    await orvanteelDesktop.writeTerminal({ id: terminal.id, data: 'echo asl""eep; sleep 999\n' });
  }, sessionIds[0]);
  // Joined because terminal output may arrive in pieces that split the word.
  await app.waitUntil(() => told.join('').includes('asleep'));

  const ended = app.kill('SIGTERM');
  // Its user starts it again at once, while it still ends all this.
  const restarted = appForTest({ home, backendUrl: service.url });
  // No signal and code 0: the process ended by itself after SIGTERM instead of being struck down
  // by it.
  expect(await ended).toEqual({ code: 0, signal: null });
  const again = await restarted;
  // Waits for the command, and fails when a process is left, such as the terminal's.
  await app.close();
  // `README.md` is still there because its removal was not approved, and `built` because the
  // running command reached its end.
  expect(await readdir(workspaceRoot)).toEqual(expect.arrayContaining(['README.md', 'built']));

  // Read through the restarted application, which has the same home. `Promise.all` keeps the order
  // of `sessionIds`, so the answers line up with the expected list. `toMatchObject` also compares
  // the lengths of arrays: the first conversation must have its question as the sole message.
  const stored = await again.evaluate(
    async sessionIds => Promise.all(sessionIds.map(id => orvanteelDesktop.loadSession(id))),
    sessionIds,
  );
  // The two messages a tool call leaves: the assistant's call and the tool's result. The arguments
  // are compared as JSON text, so for `rm README.md` they must read `{"command":"rm README.md"}`
  // exactly, while the result need only contain the given words.
  const callWithResult = (command: string, result: string) => {
    const id = expect.any(String);
    return [
      { role: 'assistant', toolCalls: [{ id, function: { arguments: JSON.stringify({ command }) } }] },
      { role: 'tool', toolCallId: id, text: expect.stringContaining(result) },
    ];
  };
  // An open turn would make them interrupted.
  expect(stored).toMatchObject([
    { interrupted: false, messages: [{ text: 'Tell me a story' }], composerDraftText: 'Not sent yet' },
    {
      interrupted: false,
      messages: [
        { text: 'Build it' },
        ...callWithResult('touch begun && sleep 7 && touch built', '"background":true'),
      ],
    },
    {
      interrupted: false,
      messages: [{ text: 'Tidy up' }, ...callWithResult('rm README.md', 'before the user had decided')],
    },
  ]);
  expect(await again.evaluate(() => localStorage.getItem('pane'))).toBe('wide');
});

test('a commit ends with all its hooks, however the application is asked to quit meanwhile, and then its message goes', async () => {
  const { home, root, sh } = await repositoryWith({ 'README.md': '# Harbour\n' });
  const app = await appForTest({ home });
  const message = [commitMessageKey(root), 'Name the boats'] as const;
  // Opens the store on disk anew at each call, so it gives what has been written there, not what
  // the page or the application has in memory.
  const keptTexts = async () => (await KeptTexts.open(join(home, '.orvanteel/desktop/texts'))).all;
  await app.evaluate((...message) => orvanteelTexts.setItem(...message), ...message);
  // Makes sure that the message is on disk before any commit, or the empty list at the end would
  // prove nothing.
  await expect.poll(keptTexts).toEqual([message]);
  const commit = () =>
    app.evaluate(
      (workspaceRoot, message) => orvanteelDesktop.commitGitChanges({ workspaceRoot, message }),
      root,
      message[1],
    );
  // As hooks do that put aside what isn't staged, and fail when nobody reads what they say.
  const hook =
    'mv notes.txt ../aside && echo begun >../hook && sleep 5 && echo done && mv ../aside notes.txt';
  // Git passes over a hook that isn't executable, hence the mode. Hooks run in the root of the
  // work tree, so `../aside` and `../hook` lie in the home folder beside the repository.
  await writeFile(join(root, '.git/hooks/pre-commit'), `#!/bin/sh\n${hook}\n`, { mode: 0o755 });
  await writeFile(join(root, 'notes.txt'), 'Not to be committed yet\n');
  sh('echo Boats >>README.md && git add README.md');
  // Where it can't write, the hook refuses.
  sh('mkdir ../hook');
  // The directory `../hook` makes the redirection fail. The `&&` chain stops there, the hook exits
  // with an error and git makes no commit. The message must then stay for another try.
  expect(await commit()).toMatchObject({ ok: false });
  expect(await keptTexts()).toEqual([message]);
  // The failed hook had already moved `notes.txt` away, so it is put back and the obstacle removed
  // before the second try.
  sh('mv ../aside notes.txt && rmdir ../hook');
  // Not awaited, as the quit is to come in the middle of it. The page goes away with the
  // application, so the call may reject, and an unhandled rejection would fail the run.
  commit().catch(() => {});
  // The hook writes this file just before its five seconds of sleep, so the signal reaches the
  // application while the hook is at work.
  await expect.poll(() => readdir(home)).toContain('hook');

  expect(await app.kill('SIGTERM')).toEqual({ code: 0, signal: null });
  // Git lists the newest first: the new commit above the one the repository began with.
  expect(sh('git log --format=%s')).toBe('Name the boats\nStart\n');
  expect(await keptTexts()).toEqual([]);
  // Moving this file back is the hook's last step, after the sleep and the `echo`. Its being here
  // shows that the hook ran to its end.
  expect(await readFile(join(root, 'notes.txt'), 'utf8')).toBe('Not to be committed yet\n');
});

test('the file tree changes what it is asked to, and nothing else', async () => {
  const app = await sharedApp();
  const workspaceRoot = await projectIn(app);
  // Two names that differ by a trailing space. Deleting `notes ` below must not trim the name and
  // take `notes` instead.
  await writeFile(join(workspaceRoot, 'notes'), 'keep');
  await writeFile(join(workspaceRoot, 'notes '), 'delete');
  // Calls one of three members by name and adds the project's root to the input. The cast is there
  // because their inputs differ.
  const change = (
    member: 'createWorkspaceEntry' | 'renameWorkspaceEntry' | 'deleteWorkspaceEntry',
    input: object,
  ) =>
    app.evaluate((member, input) => (orvanteelDesktop[member] as any)(input) as Promise<object>, member, {
      workspaceRoot,
      ...input,
    });

  const create = (relativePath: string, kind = 'file') =>
    change('createWorkspaceEntry', { relativePath, kind });
  expect(await create('x.txt')).toEqual({ ok: true, relativePath: 'x.txt' });
  expect(await create('x.txt')).toMatchObject({ ok: false, error: 'x.txt already exists.' });
  // The missing parent `docs` is made too, and the answer has the path without its trailing slash.
  // A directory that exists already is a success, unlike the file above.
  expect(await create('docs/drafts/', 'directory')).toEqual({ ok: true, relativePath: 'docs/drafts' });
  expect(await create('docs/drafts', 'directory')).toEqual({ ok: true, relativePath: 'docs/drafts' });
  for (const path of ['a/../b', '/a', 'a\\b', 'a//b']) {
    const error = 'Enter a relative path using forward slashes.';
    expect(await create(path)).toEqual({ ok: false, relativePath: path, error });
  }
  expect(await create('/')).toMatchObject({ ok: false, error: 'A name is required.' });

  const rename = (relativePath: string, nextName: string) =>
    change('renameWorkspaceEntry', { relativePath, nextName });
  // The new name replaces the last part of the path, so the entry stays in `docs`. A name that is
  // taken, or one with a slash, is refused.
  expect(await rename('docs/drafts', 'final')).toEqual({ ok: true, relativePath: 'docs/final' });
  expect(await rename('x.txt', 'README.md')).toMatchObject({ error: 'README.md already exists.' });
  expect(await rename('x.txt', 'a/b')).toMatchObject({ error: 'Enter a name without slashes.' });

  const remove = (relativePath: string) => change('deleteWorkspaceEntry', { relativePath });
  // Each of them is the project itself.
  for (const path of ['', '/', '.', 'docs/..']) {
    expect(await remove(path)).toEqual({ ok: false, error: 'Nothing to delete.' });
    expect(await rename(path, 'gone')).toMatchObject({ ok: false, error: 'Nothing to rename.' });
  }
  // The project's folder is called `harbour`, so this path leads out and back to the project
  // itself. `../` is its parent and gets the other error.
  expect(await remove('../harbour')).toEqual({ ok: false, error: 'Nothing to delete.' });
  expect(await remove('../')).toEqual({ ok: false, error: 'Path is outside the workspace.' });
  expect(await remove('notes ')).toEqual({ ok: true });
  // The whole listing, so that anything a refused request had made or removed would show.
  expect((await readdir(workspaceRoot)).sort()).toEqual(['README.md', 'docs', 'notes', 'x.txt']);
});

test('requests that make no sense get their answers', async () => {
  const app = await sharedApp();
  const workspaceRoot = await projectIn(app);
  // Sends the requests all at once and turns a rejection into its message, so that answers and
  // errors come back in one list, in the order of the requests. None may count on the effect of
  // another.
  const answers = (requests: [member: keyof OrvanteelDesktop, ...args: unknown[]][]) =>
    app.evaluate(
      requests =>
        Promise.all(
          requests.map(([member, ...args]) =>
            (orvanteelDesktop as any)[member](...args).catch((error: Error) => error.message),
          ),
        ),
      requests,
    );
  // A rejection reaches the page wrapped in the channel's name: `open-path` gives `Error invoking
  // remote method 'desktop:open-path': Error: ` and then the message.
  const ofChannel = (channel: string, message: string) =>
    `Error invoking remote method 'desktop:${channel}': Error: ${message}`;

  // Some refusals are answers, such as `ok: false`, `null` or `false`, and others are rejections,
  // written with `ofChannel`. Callers depend on which of the two they get, so each case pins it
  // down.
  const cases: [request: [keyof OrvanteelDesktop, ...unknown[]], answer: unknown][] = [
    [
      ['openExternal', 'file:///etc/passwd'],
      { ok: false, error: 'Only http and https URLs can be opened externally.' },
    ],
    [['editCommand', 'undo'], { ok: false }],
    [['showWindowMenu', { index: 0, x: 1, y: 1 }], ofChannel('window-menu', 'Invalid window menu sender')],
    [['removeRepository', '  '], ofChannel('remove-repository', 'Repository ID is required.')],
    [['removeRepository', 'unknown'], { ok: true }],
    [['cancelRun', 'unknown'], { ok: false }],
    [['loadSession', 'unknown'], null],
    [['createTerminal', { sessionId: 'x' }], ofChannel('create-terminal', 'Session not found: x')],
    [['listWorkspace', {}], ofChannel('list-workspace', 'Workspace root is required.')],
    [
      ['openPath', { workspaceRoot, relativePath: '../x' }],
      ofChannel('open-path', 'Path is outside the workspace.'),
    ],
    [
      ['openPath', { workspaceRoot, relativePath: 'gone', reveal: true }],
      { ok: false, error: expect.stringContaining('ENOENT') },
    ],
    [
      ['switchGitBranch', { workspaceRoot, branch: 'b'.repeat(256) }],
      ofChannel('switch-git-branch', 'Select a valid branch.'),
    ],
    [
      ['updateGitIndex', { workspaceRoot, action: 'stage', relativePaths: Array(10_001).fill('a') }],
      ofChannel('update-git-index', 'Invalid file selection.'),
    ],
    [['remoteControl', 'other', 'state'], ofChannel('remote-control', 'Choose a saved conversation first.')],
    [
      ['sendSideChat', 'a', 'side-chat', 'Hi', 'two words', 'ask'],
      ofChannel('side-chat-send', 'Invalid side chat model.'),
    ],
    [['listSlashCatalog', ' '], { commands: [], skills: [] }],
    [['claimBrowserCommand', { requestId: 1, sessionId: 'x' }], false],
    [['listPlugins'], { rows: [], status: 'ready', marketplaces: [] }],
  ];
  expect(await answers(cases.map(([request]) => request))).toEqual(cases.map(([, answer]) => answer));
});

test('keys of the application work in a page of the built-in browser, once however long they are held', async () => {
  const app = await sharedApp();
  // Covers the window with an embedded page. It is appended after its `loadstop` listener is in
  // place, or the load could be missed.
  await app.evaluate(() => {
    const told = ((globalThis as any).told = [] as string[]);
    orvanteelDesktop.onBrowserEvent(event => told.push(event.type));
    orvanteelDesktop.onPaneShortcut(action => told.push(action));
    const guest = document.createElement('orvanteel-guest');
    Object.assign(guest, { partition: 'test', src: 'about:blank' });
    guest.style.cssText = 'position: fixed; inset: 0';
    guest.addEventListener('loadstop', () => told.push('loaded'));
    document.body.append(guest);
  });
  await app.waitUntil(() => told.includes('loaded'));
  const guest = await app.guest();
  // The focus is given in the outer page but arrives in the embedded one, so the test waits there
  // before it sends keys.
  await app.evaluate(() => document.querySelector<HTMLElement>('orvanteel-guest')!.focus());
  await guest.waitUntil(() => document.hasFocus());
  for (const letter of ['f', 'b']) {
    const key = { key: letter, code: `Key${letter.toUpperCase()}`, modifiers: 2 };
    // One press followed by two repeats is what holding a key looks like. Modifier 2 is Ctrl in
    // the DevTools protocol.
    for (const autoRepeat of [false, true, true]) {
      await guest.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...key, autoRepeat });
    }
    await guest.session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
  }
  // `sidebar` belongs to the second letter, so by then the first has been dealt with. Six key-down
  // events must leave two entries after `loaded`, one for each letter.
  await app.waitUntil(() => told.includes('sidebar'));
  expect(await app.evaluate(() => told)).toEqual(['loaded', 'focus-find', 'sidebar']);
});
