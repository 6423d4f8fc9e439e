/*
 * Checks the functions that turn one record of workbench tabs into the next: opening, replacing,
 * closing, renaming, reading anew, storing and restoring. They work on plain values, so nothing is
 * drawn, mocked or read from a disk here. The tests build a starting record by running tabs
 * through `openTab`, apply the function in question and compare titles, ids, contents or the
 * active tab. Where identity matters, as for untouched tabs and editor keys, object references are
 * compared instead of contents.
 */
import { expect, test } from 'vitest';
import type { FilePreview } from '../../../protocol/workspace/workspaceFiles.ts';
import {
  browserTab,
  changesTab,
  changeTab,
  chooseTab,
  closeTab,
  DISCARDED_WARNING,
  externalFileTab,
  fileTab,
  filesTab,
  followMovedFiles,
  hasRoomForBrowserTab,
  openFilesTab,
  openFileTab,
  openTab,
  outputTab,
  restoredTab,
  restoredWorkbench,
  sideChatTab,
  storedWorkbench,
  takeFileRead,
  tabsToRestore,
  terminalTab,
  type FileTab,
  type WorkbenchTab,
  type WorkbenchTabs,
} from './workbenchTabs.ts';

const project = { workspaceRoot: '/project', workspaceName: 'project' };
/**
 * The cast leaves flags such as `truncated` undefined, so these files count as completely read.
 */
const preview = (relativePath: string, content = '') =>
  ({ relativePath, path: relativePath, content }) as FilePreview;
/**
 * A second call with the same path gives the same id but a new `editorKey`, so `file('a.ts').id`
 * can find a tab made earlier.
 */
const file = (path: string, workspace = project) => fileTab(workspace, path, preview(path));
const terminal = terminalTab({ id: 't1', title: 'zsh' } as never);
/**
 * `openTab` activates what it opens, so the last argument ends up active. Several cases depend on
 * that order.
 */
const withTabs = (...tabs: WorkbenchTab[]): WorkbenchTabs =>
  tabs.reduce((workbench, tab) => openTab(workbench, tab), {
    tabs: [],
    activeTabId: '',
    explorerVisible: false,
  } as WorkbenchTabs);
const titles = ({ tabs }: WorkbenchTabs) => tabs.map(({ title }) => title);
/**
 * Differs from the empty `savedContent` of `file()`, which alone makes a tab unsaved; `isEdited`
 * stays unset.
 */
const edited = { content: 'typed' };

// The invitation is found by its id even while the terminal is active, so 'new.ts' lands at index
// 0. A file gives up its tab only if it is active, saved and of the same workspace; otherwise the
// new tab goes to the end.
test.each<[string, WorkbenchTabs, string[]]>([
  ['the invitation to open one', withTabs(filesTab(project), terminal), ['new.ts', 'zsh']],
  ['the file that was only looked at', withTabs(terminal, file('a.ts')), ['zsh', 'new.ts']],
  [
    'no file with unsaved changes',
    changeTab(withTabs(file('a.ts')), 'file', file('a.ts').id, edited),
    ['a.ts', 'new.ts'],
  ],
  [
    'no file of another project',
    withTabs(file('a.ts', { workspaceRoot: '/other', workspaceName: 'other' })),
    ['a.ts', 'new.ts'],
  ],
  ['no file that is out of view', withTabs(file('a.ts'), terminal), ['a.ts', 'zsh', 'new.ts']],
])('a file that opens takes the place of %s', (_, workbench, expected) => {
  const opened = openFileTab(workbench, file('new.ts'));
  expect(titles(opened)).toEqual(expected);
  expect(opened).toMatchObject({ activeTabId: 'file:/project:new.ts', explorerVisible: true });
});

test('what is open already is chosen in its place, with what is new about it', () => {
  const workbench = withTabs(outputTab({ taskId: '1', command: 'npm test' }), changesTab(project));
  const task = { taskId: '1', command: 'npm test', description: 'All tests' };
  const opened = openTab(workbench, outputTab(task));
  expect([titles(opened), opened.activeTabId]).toEqual([['All tests', 'Changes'], 'output:1']);
  // Only the array is copied, so a tab that didn't change must remain the same object.
  expect(opened.tabs[1]).toBe(workbench.tabs[1]);
  expect(openTab(workbench, browserTab(), { activate: false }).activeTabId).toBe('changes:/project');
});

// Closing 'b' at index 1 leaves [a, c], and index 1 is now 'c'. Closing 'c' at index 2 leaves
// nothing there, so the last tab, 'b', takes over. Closing an inactive or unknown tab leaves the
// active one alone.
test.each([
  ['b', 'b', 'c'],
  ['c', 'c', 'b'],
  ['a', 'c', 'c'],
  ['unknown', 'a', 'a'],
])('closing %s while %s is active leaves %s active', (closed, active, next) => {
  const workbench = chooseTab(withTabs(...['a', 'b', 'c'].map(id => sideChatTab(id))), active);
  expect(closeTab(workbench, closed).activeTabId).toBe(next);
  expect(closeTab(withTabs(sideChatTab('a')), 'a').activeTabId).toBe('');
});

test('open files follow a folder that is renamed, and close with one that is deleted', () => {
  const external = externalFileTab(preview('/src/a.ts'));
  // 'src.ts' merely begins like the folder 'src', and the external file has no workspace, so
  // neither may follow the rename. The third tab is typed into in a workbench of its own and taken
  // out with its text; being last, it is active.
  const workbench = withTabs(
    file('src.ts'),
    external,
    changeTab(withTabs(file('src/a.ts')), 'file', file('src/a.ts').id, edited).tabs[0]!,
  );
  const renamed = followMovedFiles(workbench, '/project', 'src', 'lib/new');
  expect(renamed.tabs.slice(0, 2)).toEqual(workbench.tabs.slice(0, 2));
  expect(renamed).toMatchObject({
    activeTabId: 'file:/project:lib/new/a.ts',
    tabs: [
      {},
      {},
      { content: 'typed', preview: { relativePath: 'lib/new/a.ts', path: '/project/lib/new/a.ts' } },
    ],
  });
  // Without a new path the moved file closes despite its unsaved text. The 'a.ts' that remains is
  // the external one.
  expect(titles(followMovedFiles(renamed, '/project', 'lib'))).toEqual(['src.ts', 'a.ts']);
});

test.each<
  [string, (workbench: WorkbenchTabs) => WorkbenchTabs, { name?: string; content?: string }, boolean]
>([
  ['was typed into', now => now, {}, true],
  ['was only looked at', now => now, { name: 'seen.ts' }, false],
  ['has another text by now', now => now, { content: 'new' }, false],
  ['was renamed', now => followMovedFiles(now, '/project', 'a.ts', 'b.ts'), { name: 'b.ts' }, true],
  ['was deleted', now => followMovedFiles(now, '/project', 'a.ts'), {}, false],
])(
  'a file whose tab another one had taken is undone there again: one that %s',
  (_, follow, reopened, isKept) => {
    const { name = 'a.ts', content = 'typed' } = reopened;
    const read = { ...file(name), content, savedContent: content };
    const written = { ...file('a.ts'), content: 'typed', savedContent: 'typed', isEdited: true };
    const seen = { ...file('seen.ts'), content: 'typed', savedContent: 'typed' };
    // 'a.ts' goes into `replacedFiles` when 'seen.ts' takes its tab, because `isEdited` is set.
    // 'seen.ts' lacks that flag, so it leaves nothing behind when 'other.ts' comes.
    const replaced = openFileTab(openFileTab(withTabs(written), seen), file('other.ts'));
    expect(titles(replaced)).toEqual(['other.ts']);
    const { tabs } = openFileTab(follow(replaced), read);
    const editors = [written, seen].map(({ editorKey }) => editorKey);
    expect(tabs).toMatchObject([{ title: name }]);
    // Editor keys are empty objects that would all look equal by content, so `includes` compares
    // them by reference.
    expect(editors.includes((tabs[0] as FileTab).editorKey)).toBe(isKept);
  },
);

test('tabs are named after what they show', () => {
  const output = (command: string, description = '') =>
    outputTab({ taskId: '1', command, description }).title;
  const external = (path: string) => externalFileTab(preview(path)).title;
  // Descriptions are cut to 28 characters and commands to 24, the ellipsis included. The emoji
  // takes two UTF-16 units, of which only the first would fit after 26 letters, so it is dropped
  // whole.
  expect([
    output('  npm   run dev'),
    output(''),
    output('x', 'The development server of the site'),
    output('x', `${'a'.repeat(26)}😀 and more`),
    output('./node_modules/.bin/something --watch'),
    external('/home/me/skills/review/SKILL.md'),
    external('C:\\notes\\a.txt'),
    browserTab({ url: 'http://localhost:3000/a' }).title,
    browserTab({ url: 'about:blank', isolatedSession: true }).title,
    filesTab({ workspaceRoot: '', workspaceName: '' }).id,
  ]).toEqual([
    'npm run',
    'Output',
    'The development server of t…',
    `${'a'.repeat(26)}…`,
    './node_modules/.bin/som…',
    'review/SKILL.md',
    'a.txt',
    'localhost',
    'Isolated browser',
    'files:none',
  ]);
});

/**
 * Has to match the default `warning` of `takeFileRead` word for word.
 */
const onDisk = (change: string) =>
  `This file has ${change} on disk while you were editing. Your unsaved content was kept.`;

// The changes are laid over a file whose text and saved text are both empty. A third value of
// undefined means that the file has gone, and '' that the disk still holds what was saved.
// `isOvertaken: false` differs from undefined: it records that a removal was already reported, so
// the notice can be withdrawn.
test.each<[string, Partial<FileTab>, string | undefined, object | null]>([
  ['is shown', {}, 'new', { content: 'new', savedContent: 'new' }],
  ['that has gone closes', {}, undefined, null],
  [
    'with unsaved changes keeps them, and knows where lines stand on the disk',
    edited,
    'new',
    { ...edited, savedContent: '', error: onDisk('changed'), preview: { content: 'new' } },
  ],
  ['with unsaved changes outlives its file', edited, undefined, { ...edited, error: onDisk('been removed') }],
  [
    'that is as it was leaves unsaved changes in peace',
    edited,
    '',
    expect.not.objectContaining({ error: expect.anything() }),
  ],
  [
    'that others have put back takes back the word about it',
    { ...edited, error: onDisk('been removed'), isOvertaken: false },
    '',
    { ...edited, error: undefined, isOvertaken: undefined },
  ],
  [
    'keeps the word about discarded changes',
    { ...edited, error: DISCARDED_WARNING },
    'new',
    { ...edited, error: DISCARDED_WARNING },
  ],
  ['that was saved meanwhile keeps that', { content: 'x', savedContent: 'x' }, 'old', { content: 'x' }],
])('a file that was read anew %s', (_, changes, content, expected) => {
  // Stands for the tab as the reading began. In the last case `savedContent` has since become 'x'
  // instead of '', so the result 'old' is ignored.
  const before = file('a.ts');
  const workbench = changeTab(withTabs(before), 'file', before.id, changes);
  const read = content === undefined ? undefined : preview('a.ts', content);
  // `toMatchObject` also compares the length of arrays, so `[]` demands that the tab is closed.
  expect(takeFileRead(workbench, before, read).tabs).toMatchObject(expected ? [expected] : []);
});

test('a conversation has room for twelve browser tabs', () => {
  // The terminal makes twelve tabs in all, but only browser tabs count. Each `browserTab()` gets a
  // random id; with equal ids they would merge into one.
  const eleven = withTabs(terminal, ...Array.from({ length: 11 }, () => browserTab()));
  expect([hasRoomForBrowserTab(eleven), hasRoomForBrowserTab(openTab(eleven, browserTab()))]).toEqual([
    true,
    false,
  ]);
});

test('stored tabs come back as they were, read anew', () => {
  const browser = browserTab({ id: 'browser:1', url: 'http://localhost/', isolatedSession: true });
  // Markdown opens in preview by default, so 'source' proves that the chosen mode is kept.
  const markdown = { ...file('a.md'), mode: 'source' as const, content: 'typed' };
  const open = withTabs(
    { ...browser, favicon: 'data:,', viewport: { width: 1, height: 1 } },
    outputTab({ taskId: '1', command: 'ls' }),
    markdown,
    externalFileTab(preview('/x.txt')),
    terminal,
    changesTab(project),
  );
  // The active tab is one that isn't stored. Its id is kept nevertheless, finds no tab on
  // restoring, and the last tab becomes active instead.
  const stored = storedWorkbench(chooseTab(open, 'output:1'), true);
  expect(stored.tabs).toEqual([
    browser,
    {
      id: 'file:/project:a.md',
      kind: 'file',
      title: 'a.md',
      ...project,
      relativePath: 'a.md',
      mode: 'source',
    },
    {
      id: 'file:external:/x.txt',
      kind: 'file',
      title: 'x.txt',
      workspaceRoot: '',
      workspaceName: '',
      relativePath: '/x.txt',
      mode: 'source',
      externalPath: '/x.txt',
    },
    { id: 'terminal:t1', kind: 'terminal', title: 'zsh', terminalId: 't1' },
    changesTab(project),
  ]);
  // The terminal has ended, and the file outside can't be read.
  const restored = restoredWorkbench(
    stored,
    stored.tabs.map(tab =>
      restoredTab(tab, { preview: tab.title === 'a.md' ? preview('a.md', 'new') : undefined }),
    ),
  );
  // The typed text isn't stored and no earlier tabs are passed in, so 'a.md' shows what was just
  // read.
  expect(restored).toMatchObject({
    tabs: [browser, { mode: 'source', content: 'new', savedContent: 'new' }, changesTab(project)],
    activeTabId: 'changes:/project',
  });
});

test('a file that was stored under two paths comes back in one tab', () => {
  // Both ids come from the preview's `relativePath`, not from the stored path, so the second tab
  // is dropped as a duplicate.
  const restored = ['src/../a.ts', 'a.ts'].map(path => fileTab(project, path, preview('a.ts')));
  expect(restoredWorkbench(undefined, restored).tabs).toEqual([file('a.ts')]);
});

test('a panel that was never there begins with the file list; one whose tabs were closed stays empty', () => {
  const restore = (state: Parameters<typeof tabsToRestore>[0]) =>
    restoredWorkbench(
      state,
      tabsToRestore(state, project).map(tab => restoredTab(tab)),
    );
  // `toEqual` overlooks the undefined `lineToShow` that `openTab` adds and a restored panel lacks.
  expect(restore(undefined)).toEqual(openFilesTab(withTabs(), project));
  // An empty list is not a missing one, so no invitation is added, and the unknown id 'x' gives
  // way to an empty one.
  expect(restore({ visible: true, activeTabId: 'x', explorerVisible: false, tabs: [] })).toEqual(withTabs());
});
