/*
 * Checks how the panel beside a conversation opens, restores, saves and closes its tabs, by
 * driving a whole page store against a desktop whose answers each test supplies. A test hands
 * conversations and request handlers to `openPage`, and the conversation named first is the open
 * one. It then calls an action or lets the desktop tell of something, awaits `settled()` so that
 * the answers can reach the state, and compares the record of a conversation or the current
 * workbench with what it expects. Handlers often read a variable of the test or are replaced
 * halfway, which is how a file changes or disappears beneath an open tab. Where the order of
 * answers matters, promises are held back and let go by hand.
 */
import { expect, test } from 'vitest';
import { openPage, settled } from '../../../../testing/pageStore.ts';
import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import { parseResponseFileLink } from '../../../protocol/conversation/responseFileLink.ts';
import type { WorkbenchState } from '../../../protocol/workspace/workbench.ts';
import { EXTERNAL_FILE_REFUSALS } from '../../../protocol/workspace/workspaceFiles.ts';
import type { AppStore } from '../app/appStore.ts';
import { allUnsavedFiles, currentWorkbench, hasUnsavedFiles, selectedRepository } from '../data/selectors.ts';
import { changeTab, closeTab, fileTab, openTab, type FileTab } from '../data/workbenchTabs.ts';

/**
 * The same text serves as relative and as full path, so one helper answers for files of the
 * project and for those outside it. Without `content` the file is empty, and any text typed into
 * it then counts as unsaved.
 */
const file = (relativePath: string, content = '') => ({
  relativePath,
  path: relativePath,
  content,
});
/**
 * With these handlers any path that is asked for exists and is empty. A test that needs a failure
 * or other contents spreads them first and puts its own handler after, since the later key wins.
 */
const reading = {
  readWorkspaceFile: ({ relativePath }: { relativePath: string }) => file(relativePath),
  readReferenceFile: ({ path }: { path: string }) => file(path),
};

/**
 * Both lookups are asserted to find something, so `id` has to be one of the conversations given to
 * `openPage`. Where a test holds answers back, this returns while the conversation is still
 * loading, and some tests rely on that.
 */
async function select({ selection, conversations, get }: AppStore, id: string) {
  selection.selectSession(selectedRepository(get())!, conversations.findSessionSummary(id)!);
  await settled();
}

// Each row has a link, what the last tab must match, and the line, which is undefined where it is
// left out. Paths are resolved before it is decided whether they lie in `/project`:
// `src/../../other/x.txt` goes up from `/project/src` to `/` and ends at `/other/x.txt`, outside.
// `/projects/x.txt` begins with the same letters but is in another folder. A Markdown file opens
// as a preview unless the link names a line, which can be shown in the source alone.
test.each([
  ['docs/My%20Notes.md#L12', { id: 'file:/project:docs/My Notes.md', mode: 'source' }, 12],
  ['src/datetime.js:102', { id: 'file:/project:src/datetime.js' }, 102],
  ['/other/x.txt:7:3', { id: 'file:external:/other/x.txt' }, 7],
  ['/project/notes/x.txt', { id: 'file:/project:notes/x.txt' }],
  ['./a.md', { id: 'file:/project:a.md', mode: 'preview' }],
  ['src/.././/a.txt', { id: 'file:/project:a.txt' }],
  ['/project/../project//src/a.txt', { id: 'file:/project:src/a.txt' }],
  ['src/../../other/x.txt', { id: 'file:external:/other/x.txt' }],
  ['~/../x.md', { id: 'file:external:~/../x.md' }],
  ['/projects/x.txt', { id: 'file:external:/projects/x.txt' }],
  // The project's folder itself is no file.
  ['/project', null],
])('a link to %s opens that file in the panel', async (href, tab, line?: number) => {
  const { app } = await openPage([{ id: 'a' }], reading);
  const link = parseResponseFileLink(href)!;
  app.workbench.openFileInWorkbench(link.path, link);
  await settled();
  const { workbench } = app.recordOf('a');
  // For `/project` the panel must not come up, and its last tab is still the one of kind `files`.
  // The comparison with `true` lets a missing workbench count as not visible.
  expect(app.get().currentConversation!.workbench?.visible === true).toBe(tab !== null);
  expect(workbench!.tabs.at(-1)).toMatchObject(tab ?? { kind: 'files' });
  expect(workbench!.lineToShow?.line).toBe(line);
});

// Relative links start at the folder of the document, so `../LICENSE` in `docs/guide.md` is
// `LICENSE` in the project. A leading slash means the root of the project here, unlike in a reply,
// where `/other/x.txt` is a path on the disk.
test.each([
  ['docs/guide.md', 'more/a.md', 'file:/project:docs/more/a.md'],
  ['docs/guide.md', '../LICENSE', 'file:/project:LICENSE'],
  ['docs/guide.md', '/src/a.ts', 'file:/project:src/a.ts'],
  ['/other/docs/guide.md', '../a.md', 'file:external:/other/a.md'],
])('in the document %s, a link to %s leads there', async (document, path, tabId) => {
  const { app } = await openPage([{ id: 'a' }], reading);
  app.workbench.openFileInWorkbench(document);
  await settled();
  // A file from outside stands beside the tab of kind `files`, while one of the project takes that
  // tab's place. The last tab is the document in both cases.
  const tab = app.recordOf('a').workbench!.tabs.at(-1);
  app.workbench.openLinkInDocument(tab as FileTab, { path });
  await settled();
  expect(currentWorkbench(app.get())!.activeTabId).toBe(tabId);
});

test('a link to a folder shows it in the tree, beside the document', async () => {
  const { app } = await openPage([{ id: 'a' }], {
    readWorkspaceFile: ({ relativePath }) => {
      // Folders are refused with the same message as paths that don't exist, so only
      // `listWorkspace` can tell `docs` from `gone`.
      if (!relativePath.endsWith('.md')) throw new Error('Selected path is not a file.');
      return file(relativePath);
    },
    listWorkspace: ({ relativePath }) => {
      if (relativePath !== 'docs') throw new Error('ENOENT');
      return [];
    },
  });
  app.workbench.openFileInWorkbench('README.md');
  await settled();
  const tab = app.recordOf('a').workbench!.tabs[0] as FileTab;
  app.workbench.openLinkInDocument(tab, { path: './docs/' });
  await settled();
  // The document stays the active tab, and the folder is handed to the tree by `folderToShow`. The
  // refusal of the first read must not remain as an error, since the link did lead somewhere.
  expect(currentWorkbench(app.get())).toMatchObject({ activeTabId: tab.id, folderToShow: { path: 'docs' } });
  expect(currentWorkbench(app.get())!.error).toBeUndefined();
  app.workbench.openLinkInDocument(tab, { path: './gone/' });
  await settled();
  // Neither request succeeds for `gone`. The user is told the message of the read, not the
  // `ENOENT` of the listing that was tried after it.
  expect(currentWorkbench(app.get())!.error).toBe('Selected path is not a file.');
});

test('a file that was typed into is read whole when it is opened again', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }], reading);
  app.workbench.openFileInWorkbench('a.txt');
  await settled();
  app.files.edit('file:/project:a.txt', 'long');
  // This brings the text back to what is on the disk, so nothing is unsaved and `b.txt` may take
  // over the tab. That the file was once typed into must be remembered all the same: the reads of
  // `a.txt`, `b.txt` and again `a.txt` carry false, false and true.
  app.files.edit('file:/project:a.txt', '');
  for (const path of ['b.txt', 'a.txt']) {
    app.workbench.openFileInWorkbench(path);
    await settled();
  }
  const isEdited = desktop.sent('readWorkspaceFile').map(input => input.isEdited);
  expect(isEdited).toEqual([false, false, true]);
});

test('a line that was asked for once is not shown again with a file that opens anew', async () => {
  const { app } = await openPage([{ id: 'a' }], reading);
  for (const [path, line] of [['a.ts', 12], ['b.ts'], ['a.ts']] as const) {
    app.workbench.openFileInWorkbench(path, { line });
    await settled();
  }
  const { workbench } = app.recordOf('a');
  expect([workbench!.tabs.length, workbench!.lineToShow]).toEqual([1, undefined]);
});

test('a Windows path is found in its workspace, and outside it by its drive', async () => {
  // The root ends in a backslash, and the tabs are expected with forward slashes.
  // `C:\work\repo\src\a.py` thus becomes `src/a.py`, whereas the path on the other drive keeps its
  // drive letter and is known by `externalPath`.
  const { app } = await openPage([{ id: 'a', workspaceRoot: 'C:\\work\\repo\\' }], reading);
  app.workbench.openFileInWorkbench('C:\\work\\repo\\src\\a.py');
  app.workbench.openFileInWorkbench('D:\\b.py');
  await settled();
  expect(app.recordOf('a').workbench!.tabs).toMatchObject([
    { preview: { relativePath: 'src/a.py' } },
    { externalPath: 'D:/b.py', title: 'b.py' },
  ]);
});

// The root of this workspace itself ends in a blank. Were it trimmed, `/work/notes /a.txt` would
// no longer be found beneath it and would open as a file from outside.
test.each([
  ['/work/notes /a.txt', 'a.txt'],
  ['a.txt ', 'a.txt '],
])('blanks at the end of a name belong to it, as in "%s"', async (path, relativePath) => {
  const { app } = await openPage([{ id: 'a', workspaceRoot: '/work/notes ' }], reading);
  app.workbench.openFileInWorkbench(path);
  await settled();
  expect(app.recordOf('a').workbench!.tabs.at(-1)).toMatchObject({ id: `file:/work/notes :${relativePath}` });
});

test('a file outside the workspace has one tab, whatever link leads to it', async () => {
  const { app } = await openPage([{ id: 'a' }], {
    ...reading,
    // Stands for a desktop that resolves `~` and symbolic links: the path in the answer may differ
    // from the one that was asked for. The tab has to get its id from the answer, because three
    // spellings lead to `/home/me/x.txt` here.
    readReferenceFile: ({ path }) => file(path.includes('project') ? '/project/a.txt' : '/home/me/x.txt'),
  });
  for (const path of ['~/x.txt', '/home/me/x.txt', '/link/x.txt']) {
    app.workbench.openFileInWorkbench(path);
    await settled();
    // Typing after each opening makes sure that the next link finds unsaved text. A second tab
    // would make the list longer than two, and a fresh read put into the tab would replace
    // `typed`.
    app.files.edit('file:external:/home/me/x.txt', 'typed');
  }
  expect(app.recordOf('a').workbench!.tabs).toMatchObject([{ kind: 'files' }, { content: 'typed' }]);
  // The link's text doesn't show that the file is in the project; only the path in the answer,
  // `/project/a.txt`, does. The tab must therefore get the id of a project file, so that a direct
  // link would find the same one.
  app.workbench.openFileInWorkbench('~/project/a.txt');
  await settled();
  expect(app.recordOf('a').workbench!.tabs.at(-1)).toMatchObject({ id: 'file:/project:a.txt' });
});

test('a link to an open file outside the workspace shows what stands there by now, and never over what is typed', async () => {
  let content: string | undefined = 'run 1';
  let isPressed = false;
  const { app } = await openPage([{ id: 'a' }], {
    readReferenceFile: () => {
      // Each press lets the page read the file once.
      if (!isPressed) throw new Error(EXTERNAL_FILE_REFUSALS.unlinked);
      isPressed = false;
      if (content === undefined) throw new Error('ENOENT');
      return file('/home/me/x.log', content);
    },
  });
  // Returns the text of the second tab, as the first is the one of kind `files`, together with the
  // number of tabs and the error. With `isInReply` false the handler refuses to read, as it does
  // for a link that stands in a document.
  const press = async (path: string, isInReply = true) => {
    isPressed = isInReply;
    app.workbench.openFileInWorkbench(path);
    await settled();
    const { tabs, error } = currentWorkbench(app.get())!;
    return [(tabs[1] as FileTab).content, tabs.length, error];
  };
  await press('/home/me/x.log');
  content = 'run 2';
  expect(await press('/home/me/x.log')).toEqual(['run 2', 2, undefined]);
  content = 'run 3';
  expect(await press('~/x.log')).toEqual(['run 3', 2, undefined]);
  // From a document it is only shown.
  expect(await press('/home/me/x.log', false)).toEqual(['run 3', 2, undefined]);
  // Once the file is gone, a press keeps the text that was last read and adds an error. The next
  // press, over typed text, must clear that error and leave `typed` alone although the disk holds
  // `run 4`.
  content = undefined;
  expect(await press('/home/me/x.log')).toEqual(['run 3', 2, 'Failed to open the file.']);
  app.files.edit('file:external:/home/me/x.log', 'typed');
  content = 'run 4';
  expect(await press('/home/me/x.log')).toEqual(['typed', 2, undefined]);
});

test('two clicks on a link read the file once; an answer that comes too late opens nothing elsewhere', async () => {
  const answers: ((value: object) => void)[] = [];
  const { app, desktop } = await openPage([{ id: 'a' }, { id: 'b' }], {
    // Each request leaves its `resolve` in the queue, so the test decides when it is answered. Had
    // the second click sent another request, `sent` would show two.
    readWorkspaceFile: () => new Promise(resolve => answers.push(resolve)),
  });
  const titles = (id: string) => app.recordOf(id).workbench?.tabs.map(({ title }) => title);
  const open = async (...paths: string[]) => {
    for (const path of paths) app.workbench.openFileInWorkbench(path);
    await settled();
  };
  await open('x.ts', 'x.ts');
  answers.shift()!(file('x.ts'));
  await settled();
  expect([desktop.sent('readWorkspaceFile').length, titles('a')]).toEqual([1, ['x.ts']]);

  // The request is made in `a` and answered while `b` is open. The file must appear in neither:
  // `a` keeps `x.ts`, and `b` has just the tab it starts with.
  await open('late.ts');
  await select(app, 'b');
  answers.shift()!(file('late.ts'));
  await settled();
  expect([titles('a'), titles('b')]).toEqual([['x.ts'], ['Open file']]);
});

test('an open file follows what the agent does to it', async () => {
  let content = 'old';
  const { app, desktop } = await openPage([{ id: 'a' }], {
    // An image that is text as well: the answer carries `content` and `image` together, and the
    // text must be refreshed too. `content` is looked up at each call, so a later read sees `new`.
    readWorkspaceFile: () => ({ ...file('a.svg', content), image: { mime: 'image/svg+xml', size: 3 } }),
  });
  app.workbench.openFileInWorkbench('a.svg');
  await settled();
  content = 'new';
  // The event names no file, so the open tab has to be read again without being told that it is
  // the one that changed.
  desktop.push({ sessionId: 'a', type: 'file_edit' } as ChatEvent);
  await settled();
  expect(app.recordOf('a').workbench!.tabs).toMatchObject([{ content: 'new' }]);
});

test('a file closes when it or a folder around it has gone from the disk', async () => {
  const gone = new Set<string>();
  const { app, desktop } = await openPage([{ id: 'a' }], {
    readWorkspaceFile: ({ relativePath }) => {
      if (gone.has(relativePath)) throw new Error('ENOENT');
      return file(relativePath);
    },
  });
  app.workbench.openFileInWorkbench('src/lib/a.ts');
  await settled();
  // Puts the tab into the state directly. Opened by a link, `b.ts` would take the place of `a.ts`,
  // into which nothing was typed, and the test needs both.
  app.workbench.change(workbench =>
    openTab(
      workbench,
      fileTab({ workspaceRoot: '/project', workspaceName: '' }, 'b.ts', file('b.ts') as never),
    ),
  );
  // The desktop tells of paths by the real folder, `/real/project`, while the tabs know it as
  // `/project`. A change to `src` must reach `src/lib/a.ts` even though that path itself is not
  // named.
  const change = async (path: string, state = {}) => {
    const told = { watchId: 'watch', workspaceRoot: '/project', changedPaths: [path], ...state };
    desktop.tell('onWorkspaceChanged', told);
    await settled();
    return app.recordOf('a').workbench!.tabs.map(({ title }) => title);
  };
  gone.add('src/lib/a.ts');
  expect(await change('/real/project/src')).toEqual(['b.ts']);
  // From here on reading `b.ts` fails, yet a failed read alone doesn't close the tab. While the
  // change is under way the file may be back in a moment, so the tab goes with the next message,
  // which lacks `isUnderWay`.
  gone.add('b.ts');
  // It may be written anew just then.
  expect(await change('/real/project/b.ts', { isUnderWay: true })).toEqual(['b.ts']);
  expect(await change('/real/project/b.ts')).toEqual([]);
});

test('what was typed into a file and not saved is there when its conversation opens again', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }, { id: 'b' }], reading);
  app.workbench.openFileInWorkbench('a.ts');
  app.workbench.openFileInWorkbench('/b.txt');
  await settled();
  for (const id of ['file:/project:a.ts', 'file:external:/b.txt']) {
    app.workbench.change(workbench => changeTab(workbench, 'file', id, { content: 'typed' }));
  }
  await select(app, 'b');
  // The question concerns the open conversation, so it is answered with no while `b` is shown, and
  // with yes again once `a` is back with its typed texts.
  expect(hasUnsavedFiles(app.get())).toBe(false);
  // `/b.txt` was empty when it was typed into and now holds `changed`. Its tab must keep the typed
  // text and say that the file has changed, whereas `a.ts` is still as it was and gets no error.
  desktop.requests.readReferenceFile = () => file('/b.txt', 'changed');
  await select(app, 'a');
  expect(app.recordOf('a').workbench!.tabs).toMatchObject([
    expect.not.objectContaining({ error: expect.anything() }),
    { content: 'typed', error: expect.stringMatching(/changed/) },
  ]);
  expect(hasUnsavedFiles(app.get())).toBe(true);
  await select(app, 'b');
  // A file that can't be read any more would lose its tab if nothing had been typed into it. Here
  // the tab is the only place left that shows the text, so it has to stay.
  desktop.requests.readReferenceFile = () => {
    throw new Error('No such file.');
  };
  await select(app, 'a');
  expect(app.recordOf('a').workbench!.tabs).toMatchObject([{ content: 'typed' }, { content: 'typed' }]);
});

test('a terminal that begins after its conversation was left has its tab there', async () => {
  const terminal = { id: 't', title: 'zsh' };
  let answer!: (value: object) => void;
  const { app } = await openPage([{ id: 'a' }, { id: 'b' }], {
    createTerminal: () => new Promise(resolve => (answer = resolve)),
    listTerminals: () => [terminal],
  });
  // Not awaited, because the answer is held back until `b` is open. `listTerminals` names the
  // terminal as running, which lets its tab survive when the tabs of `a` are restored.
  void app.workbench.createTerminal();
  await select(app, 'b');
  answer({ terminal, buffer: '' });
  await settled();
  await select(app, 'a');
  expect(app.recordOf('a').workbench!.tabs).toMatchObject([{ title: 'Open file' }, { title: 'zsh' }]);
});

/**
 * Tabs in the form in which they are stored: a file tab has its place and mode but not its text.
 * Opening a conversation with it therefore has to read `a.ts`, and tests hold back or fail that
 * read. `activeTabId` is the id of the one tab.
 */
const withFile: WorkbenchState = {
  visible: true,
  activeTabId: 'file:/project:a.ts',
  explorerVisible: true,
  tabs: [
    {
      id: 'file:/project:a.ts',
      kind: 'file',
      title: 'a.ts',
      workspaceRoot: '/project',
      workspaceName: 'project',
      relativePath: 'a.ts',
      mode: 'source',
    },
  ],
};

/** Holds back the answers to a request until it is told to let them go. */
function slow(answer: (...args: any[]) => unknown) {
  const waiting: (() => void)[] = [];
  const request = async (...args: any[]) => {
    // The answer is worked out when the request comes, and just its delivery waits. A read asked
    // for before a change thus brings the old text, however late it is let go. An error that is
    // thrown at once is not held back.
    const answered = answer(...args);
    await new Promise<void>(resolve => waiting.push(resolve));
    return answered;
  };
  const finish = async () => {
    // `splice(0)` empties the list before anything goes on, so requests that arise from these
    // answers wait for the next `finish`. A chain of two requests needs two calls.
    for (const resolve of waiting.splice(0)) resolve();
    await settled();
  };
  return { request, finish };
}

test('what is opened before the tabs of a conversation are there stands among them', async () => {
  const terminal = { id: 't', title: 'zsh' };
  const { app, desktop } = await openPage([{ id: 'a' }, { id: 'b' }], {
    ...reading,
    createTerminal: () => ({ terminal: { id: 'new', title: 'new' }, buffer: '' }),
    listTerminals: () => [terminal],
  });
  const stored = { id: 'terminal:t', kind: 'terminal', title: 'zsh', terminalId: 't' } as const;
  desktop.sessions.get('b')!.workbench = {
    visible: false,
    activeTabId: stored.id,
    explorerVisible: true,
    tabs: [stored],
  };
  // Takes the present handler before it is replaced, so that the real session is still delivered,
  // only later. Loading `b` has two steps here, the session and then the list of terminals, and
  // the test acts before, between and after them.
  const load = slow(desktop.requests.loadSession!);
  const list = slow(() => [terminal]);
  Object.assign(desktop.requests, { loadSession: load.request, listTerminals: list.request });
  await select(app, 'b');
  app.workbench.openChanges();
  app.workbench.openFileInWorkbench('a.ts');
  await settled();
  await load.finish();
  // The stored panel was hidden, but the user has opened things since, so it must stay visible.
  // The tabs are still not there at this point, because the list of terminals is held back.
  expect(app.get().currentConversation).toMatchObject({ id: 'b', workbench: { visible: true } });
  app.browserTabs.open({ url: 'https://tides.test' });
  // By a page of the conversation that was left.
  app.browserTabs.open({ url: 'https://popup.test', openerId: 'browser:left' });
  await app.workbench.createTerminal();
  expect(currentWorkbench(app.get())).toBeUndefined();
  // The list that is held back was made earlier and still names `t`. The tab of a terminal that
  // ended in the meantime must not return with it.
  desktop.tell('onTerminalEvent', { type: 'exit', id: 't', exitCode: 0 });
  await list.finish();
  // `toMatchObject` wants arrays of equal length, so this also proves that neither the popup of
  // the other conversation nor `zsh` is there. The tabs stand in the order in which they were
  // opened, and the newest is active.
  expect(currentWorkbench(app.get())).toMatchObject({
    tabs: ['Changes', 'a.ts', 'tides.test', 'new'].map(title => ({ title })),
    activeTabId: 'terminal:new',
    isCreatingTerminal: false,
  });
});

test('a terminal that begins in a conversation that was left before its tabs were there is seen later', async () => {
  const terminal = { id: 't', title: 'zsh' };
  const { app, desktop } = await openPage([{ id: 'a' }, { id: 'b', workbench: withFile }], {
    ...reading,
    createTerminal: () => ({ terminal, buffer: '' }),
    listTerminals: () => [terminal],
  });
  const read = slow(reading.readWorkspaceFile);
  // Keeps `b` from getting its tabs, so the terminal begins when there is no list to add it to.
  // After leaving and coming back it must stand after the stored file.
  desktop.requests.readWorkspaceFile = read.request;
  await select(app, 'b');
  void app.workbench.createTerminal();
  await select(app, 'a');
  await select(app, 'b');
  await read.finish();
  expect(currentWorkbench(app.get())!.tabs).toMatchObject([{ title: 'a.ts' }, { title: 'zsh' }]);
});

test('a file that changes while it is being restored is shown as it is then', async () => {
  let content = 'old';
  const read = slow(() => file('a.ts', content));
  const { app, desktop } = await openPage([{ id: 'a', workbench: withFile }], {
    readWorkspaceFile: read.request,
  });
  content = 'new';
  desktop.push({ sessionId: 'a', type: 'file_edit' } as ChatEvent);
  await settled();
  // The read that began with the restoring had already taken `old`, so another has to follow it.
  // That one may be asked for only when the first has been answered, which is why the answers are
  // let go twice.
  for (let answers = 0; answers < 2; answers++) await read.finish();
  expect(currentWorkbench(app.get())!.tabs).toMatchObject([{ content: 'new' }]);
});

test('beside a conversation that cannot be loaded the panel works, and keeps its tabs once it can', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }, { id: 'b' }], reading);
  // Kept so that loading can work again later in the test. Until then the panel of `b` has nothing
  // to restore and must live on what the user opens.
  const { loadSession } = desktop.requests;
  desktop.requests.loadSession = () => {
    throw new Error('Not now.');
  };
  await select(app, 'b');
  app.workbench.openFileInWorkbench('a.ts');
  await settled();
  expect(currentWorkbench(app.get())!.tabs).toMatchObject([{ title: 'a.ts' }]);
  app.files.edit('file:/project:a.ts', 'typed');
  app.browserTabs.open({ url: 'https://tides.test' });
  desktop.requests.loadSession = loadSession;
  const loading = select(app, 'b');
  // One turn of the microtask queue lets the loading begin without finishing. What is opened now
  // falls between the old state and the loaded one, and could be lost or be added from both.
  await Promise.resolve();
  // What is opened on the way there opens once.
  app.workbench.openSideChat();
  app.browserTabs.open();
  await loading;
  expect(app.get().currentConversation).toMatchObject({ id: 'b', workbench: { visible: true } });
  // `b` has no stored tabs, so loading gives it the tab `Open file`. What was opened before and
  // during the loading follows in its order, each once, and the typed text is still in its file.
  expect(currentWorkbench(app.get())!.tabs).toMatchObject([
    { title: 'Open file' },
    { content: 'typed' },
    { title: 'tides.test' },
    { title: 'Side chat' },
    { title: 'Browser' },
  ]);
});

test('terminals that cannot be listed cost no other tab, and the panel tells of it', async () => {
  const { app, desktop } = await openPage([{ id: 'a', workbench: withFile }, { id: 'b' }], {
    ...reading,
    createTerminal: () => ({ terminal: { id: 't', title: 'zsh' }, buffer: '' }),
    listTerminals: () => {
      throw new Error('The terminals are busy.');
    },
  });
  await app.workbench.createTerminal();
  await select(app, 'b');
  await select(app, 'a');
  const { tabs, error } = app.recordOf('a').workbench!;
  // The terminal's tab is missing from the panel as long as the list can't be had, but it must not
  // be missing from what is stored. Otherwise one failed listing would lose it for good.
  expect([tabs.map(({ title }) => title), error]).toEqual([['a.ts'], 'The terminals are busy.']);
  await app.saver.flushUiState();
  // They may be there the next time.
  expect(desktop.sessions.get('a')).toMatchObject({
    workbench: { tabs: [{ title: 'a.ts' }, { title: 'zsh' }] },
  });
});

test('tabs whose folder is away are there again with it, whatever was opened meanwhile', async () => {
  const unreachable = () => {
    throw new Error('No such folder.');
  };
  // Made from the project file's tab, with an id and an `externalPath` of its own. Both kinds are
  // needed, since they are read by different requests and both requests fail here.
  const outside = { ...withFile.tabs[0], id: 'file:external:/b.txt', externalPath: '/b.txt' };
  const workbench = { ...withFile, tabs: [...withFile.tabs, outside] };
  const { app, desktop } = await openPage([{ id: 'a', workbench } as never], {
    listWorkspace: unreachable,
    readWorkspaceFile: unreachable,
    readReferenceFile: unreachable,
  });
  expect(app.recordOf('a').workbench!.tabs).toEqual([]);
  await app.saver.flushUiState();
  // No tab is shown, yet storing must leave the earlier workbench exactly as it was: an
  // unreachable folder doesn't mean that its files are gone. The side chat opened next must be
  // stored along with these tabs, not instead of them.
  expect(desktop.sessions.get('a')!.workbench).toEqual(workbench);
  app.workbench.openSideChat({ id: 'side-chat', title: 'Aside' });
  await app.saver.flushUiState();

  // Starts a second page from what the first has stored, now with the folder in reach. The chat
  // comes first, as it was the tab on show, and the files that had been away follow.
  const restarted = await openPage([desktop.sessions.get('a')!], reading);
  const titles = restarted.app.recordOf('a').workbench!.tabs.map(({ title }) => title);
  expect(titles).toEqual(['Aside', 'a.ts', 'b.txt']);
});

test('the tabs of a conversation come back with it, except what can no longer be shown', async () => {
  const first = await openPage([{ id: 'a' }], reading);
  const { workbench } = first.app;
  workbench.openFileInWorkbench('a.ts');
  workbench.openFileInWorkbench('/gone.txt');
  workbench.openTaskOutput({ taskId: 't', command: 'npm test' } as never);
  workbench.openSideChat({ id: 'side-chat', title: 'Aside' });
  await settled();
  await first.app.saver.flushUiState();

  const { app, desktop } = await openPage([first.desktop.sessions.get('a')!], {
    ...reading,
    readReferenceFile: () => {
      throw new Error(EXTERNAL_FILE_REFUSALS.gone);
    },
  });
  // The refusal `gone` is final, so `/gone.txt` gets no tab, and neither does the output of the
  // task. The side chat was opened last and is active again.
  expect(app.recordOf('a').workbench).toMatchObject({
    tabs: [
      { title: 'a.ts', content: '' },
      { id: 'side-chat', title: 'Aside' },
    ],
    activeTabId: 'side-chat',
  });
  app.workbench.setRightPaneVisible(true);
  await app.saver.flushUiState();
  // After the next store the dropped tabs are gone from the session too. This is the opposite of
  // tabs whose folder can't be reached, which are kept in it.
  expect(desktop.sessions.get('a')!.workbench!.tabs).toHaveLength(2);
  // Deleting the chat closes the active tab, so another one has to become active: `a.ts`, the only
  // one left.
  void app.closing.onSideUpdate({ id: 'a', child: 'side-chat', deleted: true });
  await settled();
  expect(app.recordOf('a').workbench!.activeTabId).toBe('file:/project:a.ts');
});

test('what is typed while a file is being saved stays, and is saved next', async () => {
  const writes: { content: string; answer(value: object): void }[] = [];
  const { app } = await openPage([{ id: 'a' }], {
    ...reading,
    writeWorkspaceFile: ({ content }) => new Promise(answer => writes.push({ content, answer })),
  });
  app.workbench.openFileInWorkbench('a.ts');
  await settled();
  const id = 'file:/project:a.ts';
  const finish = async () => {
    const { content, answer } = writes.shift()!;
    answer(file('a.ts', content));
    await settled();
  };
  app.files.edit(id, 'one');
  void app.files.save(id);
  app.files.edit(id, 'one two');
  // The second save begins while the first is unanswered. It must not send its text yet: two
  // writes at once could end in either order, and `writes` therefore still holds just `one`.
  const second = app.files.save(id);
  await settled();
  expect(writes.map(({ content }) => content)).toEqual(['one']);
  await finish();
  // The answer to the first write updates `savedContent` alone; putting `one` into `content` would
  // undo the typing. Only now is `one two` sent, which the next `finish` takes from the queue.
  // `save` resolves to undefined when it succeeds and to a message when it fails.
  expect(app.recordOf('a').workbench!.tabs).toMatchObject([{ content: 'one two', savedContent: 'one' }]);
  await finish();
  expect([await second, hasUnsavedFiles(app.get())]).toEqual([undefined, false]);
});

test('whoever leaves during a save and comes back finds the saved text, however late the old one is read', async () => {
  let onDisk = 'old';
  let finishWrite = () => {};
  let finishReads = () => {};
  let reads = Promise.resolve();
  const { app } = await openPage([{ id: 'a' }, { id: 'b' }], {
    readWorkspaceFile: async () => {
      // Takes the text before it waits, so a read that began ahead of the write delivers `old`
      // after it. The page must not let that late answer replace what was saved.
      const answer = file('a.ts', onDisk);
      await reads;
      return answer;
    },
    writeWorkspaceFile: async ({ content }) => {
      await new Promise<void>(resolve => (finishWrite = resolve));
      onDisk = content;
      return file('a.ts', content);
    },
  });
  app.workbench.openFileInWorkbench('a.ts');
  await settled();
  app.files.edit('file:/project:a.ts', 'new');
  void app.files.save('file:/project:a.ts');
  await select(app, 'b');
  // Has to be set before `a` is chosen, so that the reads made on coming back are the ones held
  // up. Then the write ends first and the reads after it, which is the order under test.
  reads = new Promise(resolve => (finishReads = resolve));
  await select(app, 'a');
  finishWrite();
  await settled();
  finishReads();
  await settled();
  expect(app.recordOf('a').workbench!.tabs).toMatchObject([{ content: 'new', savedContent: 'new' }]);
});

test('the window closes once all files are saved; text that is older than its file is never written', async () => {
  let onDisk = '';
  const { app, window } = await openPage([{ id: 'a' }, { id: 'b' }], {
    ...reading,
    readWorkspaceFile: ({ relativePath }) => file(relativePath, onDisk),
    // Accepts whatever it is sent, without looking at `replaces`. So it is the page itself that
    // has to notice that the text in `a` was begun when the file was empty, while `b` has since
    // saved `newer`.
    writeWorkspaceFile: ({ relativePath, content }) => {
      if (relativePath === 'a.ts') onDisk = content;
      return file(relativePath, content);
    },
  });
  const id = 'file:/project:a.ts';
  const edit = async (text: string) => {
    app.workbench.openFileInWorkbench('a.ts');
    await settled();
    app.files.edit(id, text);
  };
  await edit('old thoughts');
  await select(app, 'b');
  await edit('newer');
  await app.files.save(id);
  app.workbench.openFileInWorkbench('b.ts');
  await settled();
  app.files.edit('file:/project:b.ts', 'also new');

  // Saving goes through the files of both conversations: `b.ts` is written, `a.ts` is refused. One
  // refusal is enough to keep the window open, and the file concerned is named with the id of its
  // conversation.
  app.closing.leave();
  await app.closing.save();
  expect(app.get().closing).toMatchObject({
    error: expect.stringContaining('Couldn’t save “a.ts” (New chat): This file was changed on disk'),
    unsavedFiles: [{ workbenchId: 'a' }],
  });
  expect(onDisk).toBe('newer');
  expect(app.recordOf('b').workbench!.tabs.at(-1)).toMatchObject({ savedContent: 'also new' });
  expect(window.leave).not.toHaveBeenCalled();
  app.closing.closeUnsaved();
  expect(window.leave).toHaveBeenCalledOnce();
});

// `left` stands for two things that must agree: the conversations that remain beside `b`, and
// those that still have unsaved text. `written` is what has reached the file by the time the
// deletion ends.
test.each([
  ['saves them', 'save', { left: [], written: ['mine'] }],
  ['gives them up', 'closeUnsaved', { left: [], written: [] }],
  ['keeps the conversation', 'cancel', { left: ['a'], written: [] }],
] as const)(
  'whoever deletes a conversation with unsaved files is asked, and %s',
  async (_, answer, { left, written }) => {
    const { app, desktop } = await openPage([{ id: 'a' }, { id: 'b' }], {
      ...reading,
      writeReferenceFile: ({ path, content }) => file(path, content),
    });
    app.workbench.openFileInWorkbench('/skills/x.md');
    await settled();
    app.files.edit('file:external:/skills/x.md', 'mine');
    const repository = selectedRepository(app.get())!;
    const session = app.conversations.findSessionSummary('a')!;
    // Not awaited here, as the promise is settled only by the answer to the question. Until then
    // the conversation must still be in the desktop's sessions.
    const deletion = app.actions.deleteConversation({ repository, session });
    await settled();
    expect(app.get().closing).toMatchObject({ unsavedFiles: [{ title: 'x.md' }] });
    expect(desktop.sessions.has('a')).toBe(true);
    void app.closing[answer]();
    await deletion;
    expect([...desktop.sessions.keys()]).toEqual([...left, 'b']);
    expect(desktop.sent('writeReferenceFile').map(({ content }) => content)).toEqual(written);
    expect(allUnsavedFiles(app.get()).map(({ workbenchId }) => workbenchId)).toEqual(left);
  },
);

test('a save never silently undoes what the agent has written since the text was begun', async () => {
  let onDisk = 'begun';
  const { app } = await openPage([{ id: 'a' }], {
    ...reading,
    readWorkspaceFile: ({ relativePath }) => file(relativePath, onDisk),
    writeWorkspaceFile: ({ relativePath, content, replaces }) => {
      // Compares what the page believes to replace with what is there, and refuses if they differ.
      // A save therefore succeeds only if it starts from the present text of the file.
      if (replaces !== onDisk) throw new Error('Changed meanwhile.');
      return file(relativePath, (onDisk = content));
    },
  });
  app.workbench.openFileInWorkbench('a.ts');
  await settled();
  const id = 'file:/project:a.ts';
  app.files.edit(id, 'mine');
  onDisk = 'by the agent';
  expect(await app.files.save(id)).toBe('Changed meanwhile.');
  app.files.edit(id, 'mine too');
  await app.files.saveOrAsk(id);
  expect(app.get().overtakenFile).toMatchObject({ title: 'a.ts' });
  // The file changes once more while the question is open. The first `decide` allows replacing
  // only the text that the question was about, so it writes nothing. The second one concerns `by
  // the agent again` and goes through.
  onDisk = 'by the agent again';
  app.files.decide('typed');
  await settled();
  expect(onDisk).toBe('by the agent again');
  app.files.decide('typed');
  await settled();
  expect([onDisk, app.get().overtakenFile]).toEqual(['mine too', null]);

  // What is read from the disk reaches the editor a moment later.
  onDisk = 'by the agent';
  await app.files.reload();
  // The third argument is the text that the editor had before this edit. The reload has put `by
  // the agent` into the tab, but the typing began from `mine too`, so the save must ask instead of
  // taking the agent's text as its basis.
  app.files.edit(id, 'mine too!', 'mine too');
  await app.files.saveOrAsk(id);
  app.files.decide('onDisk');
  expect(app.recordOf('a').workbench!.tabs).toMatchObject([{ content: 'by the agent' }]);
  expect(hasUnsavedFiles(app.get())).toBe(false);
});

/** Two files with unsaved text, which the agent has changed too, and whose user has saved both and writes on. */
async function saveOvertakenFiles() {
  const onDisk: Record<string, string> = { 'a.ts': 'begun', 'b.ts': 'begun' };
  const { app, window } = await openPage([{ id: 'a' }, { id: 'b' }], {
    ...reading,
    readWorkspaceFile: ({ relativePath }) => file(relativePath, onDisk[relativePath]),
    writeWorkspaceFile: ({ relativePath, content, replaces }) => {
      if (replaces !== onDisk[relativePath]) throw new Error('Changed meanwhile.');
      return file(relativePath, (onDisk[relativePath] = content));
    },
  });
  let isWriting = true;
  let pause = () => {};
  const pausing = new Promise<void>(resolve => (pause = resolve));
  window.untilQuestionFits = async () => {
    // Has to be read before the wait, because `endPause` sets `isWriting` to false and the answer
    // would then be no. It tells the caller whether time has passed and the file may have changed
    // since it asked.
    const waits = isWriting || app.get().overtakenFile !== null;
    await pausing;
    // Both files wait for the same pause, but one question can be shown at a time. Whoever finds
    // another open looks again after each change of the state. It is a loop because the next
    // question may be there by then.
    while (app.get().overtakenFile) await new Promise<void>(resolve => app.subscribe(resolve));
    return waits;
  };
  const ids = ['a.ts', 'b.ts'].map(name => `file:/project:${name}`);
  for (const name in onDisk) {
    app.workbench.openFileInWorkbench(name);
    await settled();
    app.files.edit(`file:/project:${name}`, 'mine');
    // Changed after the typing, so that both saves are refused and lead to a question about which
    // text stays.
    onDisk[name] = 'by the agent';
  }
  // Every file is saved twice, as by a user who presses the keys again when nothing seems to
  // happen. Both saves wait for the pause, and they must end in one question per file.
  for (const id of [...ids, ...ids]) void app.files.saveOrAsk(id);
  await settled();
  expect(app.get().overtakenFile).toBe(null);
  const endPause = async () => {
    isWriting = false;
    pause();
    await settled();
  };
  return { app, onDisk, ids, endPause };
}

test('who writes on after saving is asked in a pause, once for each file, about what stands there then', async () => {
  const { app, onDisk, endPause } = await saveOvertakenFiles();
  // Changes the file after the save was refused and before the question appears. What is shown for
  // comparison must be read when the pause comes, not when the save failed.
  onDisk['a.ts'] = 'by the agent again';
  await endPause();
  const asked: unknown[] = [];
  // Answers one question after another until none is left. `settled()` runs after each answer, to
  // give the next question time to appear; a question asked twice would make `asked` longer.
  for (let file; (file = app.get().overtakenFile); await settled()) {
    asked.push([file.title, file.onDisk.content]);
    app.files.decide('onDisk');
  }
  expect(asked).toEqual([
    ['a.ts', 'by the agent again'],
    ['b.ts', 'by the agent'],
  ]);
});

// The number is how many files still have unsaved text at the end. Undoing or closing leaves none,
// while showing another conversation leaves both texts unsaved in `a`. The files on the disk must
// be untouched in all three cases.
test.each<[string, (app: AppStore, ids: string[]) => unknown, number]>([
  ['all was undone', ({ files }, ids) => ids.forEach(id => files.edit(id, 'begun')), 0],
  ['the tabs are closed', ({ workbench }, ids) => workbench.change(now => ids.reduce(closeTab, now)), 0],
  ['another conversation is shown', app => select(app, 'b'), 2],
])('nobody is asked which text stays once %s', async (_, change, unsaved) => {
  const { app, onDisk, ids, endPause } = await saveOvertakenFiles();
  await change(app, ids);
  await endPause();
  expect(app.get().overtakenFile).toBe(null);
  expect(allUnsavedFiles(app.get())).toHaveLength(unsaved);
  expect(Object.values(onDisk)).toEqual(['by the agent', 'by the agent']);
});

test('whoever undoes all that they typed sees what was written meanwhile; the same text counts as saved', async () => {
  let onDisk = 'begun';
  const { app } = await openPage([{ id: 'a' }], {
    ...reading,
    readWorkspaceFile: ({ relativePath }) => file(relativePath, onDisk),
  });
  app.workbench.openFileInWorkbench('a.ts');
  await settled();
  const id = 'file:/project:a.ts';
  const read = async (text: string) => {
    onDisk = text;
    await app.files.reload();
    return app.recordOf('a').workbench!.tabs[0];
  };
  app.files.edit(id, 'begun!');
  expect(await read('by the agent')).toMatchObject({ error: expect.stringMatching(/changed/) });
  // `begun` is what the typing started from, though no longer what is on the disk. Coming back to
  // it means that nothing of the user's is left to protect, so the tab may show `by the agent` and
  // drop its error.
  app.files.edit(id, 'begun');
  await settled();
  expect(app.recordOf('a').workbench!.tabs).toMatchObject([{ content: 'by the agent', error: undefined }]);

  // The disk receives the very text that was typed. There is nothing to choose between, so it
  // becomes the saved text without an error.
  app.files.edit(id, 'by both');
  expect(await read('by both')).toMatchObject({ savedContent: 'by both', error: undefined });
});

test('files that are renamed keep their tabs in all conversations, with what was typed', async () => {
  const names = new Set(['src/a.ts', 'src/b.ts']);
  const { app } = await openPage([{ id: 'a' }, { id: 'b' }], {
    ...reading,
    readWorkspaceFile: ({ relativePath }) => {
      if (!names.has(relativePath)) throw new Error('ENOENT');
      return file(relativePath);
    },
  });
  for (const name of names) {
    app.workbench.openFileInWorkbench(name);
    await settled();
    // Only `a.ts` is typed into, which also keeps its tab from being replaced when `b.ts` opens.
    // The rename thus meets one unsaved file and one that can simply be read again.
    if (name === 'src/a.ts') app.files.edit('file:/project:src/a.ts', 'typed');
  }
  await select(app, 'b');
  names.clear();
  names.add('lib/a.ts').add('lib/b.ts');
  // Called while `b` is open, so it has to change tabs that stand in the record of a conversation
  // that isn't shown. The old names fail to read by now; a tab left with one would be closed or
  // show an error when `a` opens.
  app.files.follow('/project', 'src', 'lib');
  expect(allUnsavedFiles(app.get())).toMatchObject([{ tabId: 'file:/project:lib/a.ts' }]);
  await select(app, 'a');
  const { tabs, activeTabId } = app.recordOf('a').workbench!;
  expect(tabs).toMatchObject([
    { id: 'file:/project:lib/a.ts', content: 'typed', error: undefined },
    { id: 'file:/project:lib/b.ts' },
  ]);
  expect(activeTabId).toBe('file:/project:lib/b.ts');
});

test('the agent opens, sizes and closes web pages of the open conversation, and is told after each', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }], { claimBrowserCommand: () => true });
  // Returns the latest state of the web pages that was sent to the desktop, which is what the
  // agent learns after its command. The request takes the action's name as its id.
  const tell = async (action: string, more: object = {}, sessionId = 'a') => {
    desktop.tell('onBrowserCommand', { requestId: action, sessionId, tabId: 'browser:1', action, ...more });
    await settled();
    return desktop.sent('syncBrowserWorkbench').at(-1);
  };
  const blank = { id: 'browser:1', isolatedSession: true };
  expect(await tell('new', { isolatedSession: true })).toMatchObject({
    activeTabId: 'browser:1',
    tabs: [blank],
  });
  expect(app.get().currentConversation!.workbench!.visible).toBe(true);
  const viewport = { width: 390, height: 844 };
  expect((await tell('viewport', { viewport })).tabs).toEqual([{ ...blank, viewport }]);
  // A `null` takes the fixed size away again, and the tab is told as it was at the start.
  expect((await tell('viewport', { viewport: null })).tabs).toEqual([blank]);
  const told = desktop.sent('syncBrowserWorkbench').length;
  await tell('select');
  // It waits for this word even when nothing had to change.
  expect(desktop.sent('syncBrowserWorkbench')).toHaveLength(told + 1);
  await tell('close', {}, 'another');
  // The tabs that are told are web pages alone, hence an empty list, although a tab of kind
  // `files` is active in the panel.
  expect(await tell('close')).toMatchObject({ activeTabId: 'files:/project', tabs: [] });
});

test('what the agent shows over a text keeps the keyboard, which only that text gets back', async () => {
  const { app, desktop, window } = await openPage([{ id: 'a' }], {
    ...reading,
    claimBrowserCommand: () => true,
  });
  app.workbench.openFileInWorkbench('a.ts');
  await settled();
  app.workbench.openSideChat({ id: 'side-chat', title: 'Aside' });
  const text = 'file:/project:a.ts';
  app.workbench.chooseTab(text, { takesFocus: false });
  // Makes the page believe that the user is typing all the while. Tabs that the agent opens must
  // then cover the text without taking the keyboard from it.
  window.isWritingIn = window.isWritingInPanel = () => true;
  const after = async (action: string, tabId = 'browser:1') => {
    desktop.tell('onBrowserCommand', { requestId: action, sessionId: 'a', tabId, action });
    await settled();
    const { covered, lineToShow } = currentWorkbench(app.get())!;
    // The three values are the text that is covered, the tab now lying over it, and the tab that
    // is given the keyboard back by `lineToShow`.
    return [covered?.tabId, covered?.byTabId, lineToShow?.tabId];
  };
  expect(await after('new')).toEqual([text, 'browser:1', undefined]);
  expect(await after('new', 'browser:2')).toEqual([text, 'browser:2', undefined]);
  expect(await after('close', 'browser:2')).toEqual([text, 'browser:1', undefined]);
  // With both pages closed, the side chat comes up, not the text. The text remains covered, now by
  // `side-chat`, and the keyboard is handed to nobody.
  expect(await after('close')).toEqual([text, 'side-chat', undefined]);
  await after('new');
  // Without the side chat, the text is what appears when the last page closes. Only then does
  // `lineToShow` name it, so that the typing goes on there.
  app.workbench.change(workbench => closeTab(workbench, 'side-chat'));
  expect(await after('close')).toEqual([text, text, text]);
});

test('where the system watches no more files, that is said once, and coming back reads everything anew', async () => {
  const { app, window } = await openPage([{ id: 'a' }], {
    ...reading,
    watchWorkspace: () => {
      throw new Error("ENOSPC: System limit for number of file watchers reached, watch '/project'");
    },
  });
  expect(app.recordOf('a').workbench?.error).toContain('can’t watch more files');
  // Clears the message as if the user had dismissed it. The handler keeps failing, so a second
  // notice would show up as an error that isn't empty after the window is focused again.
  app.workbench.change(workbench => ({ ...workbench, error: '' }));
  const version = app.get().workspaceVersion;
  window.tell.focus!();
  await settled();
  // Without a watcher nothing tells the page of changes. The higher version on coming back is what
  // makes it read the files again.
  expect(app.get().workspaceVersion).toBeGreaterThan(version);
  expect(app.recordOf('a').workbench!.error).toBe('');
});
