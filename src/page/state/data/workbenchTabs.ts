import { MAX_BROWSER_TABS } from '../../../protocol/browser/browser.ts';
import type { TerminalRecord } from '../../../protocol/workspace/terminals.ts';
import { shortened } from '../../../protocol/values/values.ts';
import {
  lastPathSegment,
  type StoredWorkbenchTab,
  type WorkbenchState,
} from '../../../protocol/workspace/workbench.ts';
import type { FilePreview } from '../../../protocol/workspace/workspaceFiles.ts';
import { shareUnchanged } from './shareUnchanged.ts';
import { isInside, movedPath } from './workspacePaths.ts';

// The tabs of the panel beside the chat, without anything that draws or loads them. Every change makes a new record, in
// which the tabs that didn't change are the same objects.

export interface Workspace {
  workspaceRoot: string;
  workspaceName: string;
}

interface TabOf<Kind> {
  /** No two tabs have the same; opening something that is open already shows its tab. */
  id: string;
  kind: Kind;
  title: string;
}

export type WorkspaceTab = TabOf<'files' | 'changes'> & Workspace;

/** A file outside the workspace has an `externalPath`, and no workspace. */
export interface FileTab extends TabOf<'file'>, Workspace {
  /** As last read or written. */
  preview: FilePreview;
  /** What stands in the editor. */
  content: string;
  /** What stands on the disk, as far as known. */
  savedContent: string;
  /** Others have written to it since, which shows once nothing is typed that would be lost. */
  isOvertaken?: boolean;
  /** The user has typed into it. It is read whole from then on, however long it gets. */
  isEdited?: boolean;
  mode: 'preview' | 'source';
  saving: boolean;
  error?: string;
  externalPath?: string;
  /** The same object for as long as the file is open, whatever it is called. The editor keeps undo, selection and place by
   *  it. */
  editorKey: object;
}

export interface BrowserTab extends TabOf<'browser'> {
  /** Empty until it has been given one. */
  url: string;
  favicon?: string;
  /** Whose page has opened it. */
  openerId?: string;
  isolatedSession?: boolean;
  /** The number of its page, once that is ready. */
  guestId?: number;
  /** Grows when the tab gets another page in place of one that has crashed. */
  pageCount?: number;
  /** The size that the agent has the page believe in. */
  viewport?: { width: number; height: number };
}

export type TerminalTab = TabOf<'terminal'> & { terminal: TerminalRecord };
type OutputTab = TabOf<'output'> & { taskId: string; command: string };
type SideChatTab = TabOf<'side-chat'>;

export type WorkbenchTab = WorkspaceTab | FileTab | BrowserTab | TerminalTab | OutputTab | SideChatTab;

/** What the panel offers to open. A file has to be found first, and the output of a command has its card in the chat. */
export type NewTabKind = Exclude<WorkbenchTab['kind'], 'file' | 'output'>;

export interface FileSearchRequest {
  mode: 'names' | 'contents';
  query: string;
  /** By `performance.now()`. */
  askedAt: number;
}

export interface WorkbenchTabs {
  tabs: WorkbenchTab[];
  /** Empty when none is active. */
  activeTabId: string;
  /** The file tree beside the tabs. */
  explorerVisible: boolean;
  /** Where the user wants to go on, once the file is in view. Without a line, the place in it stays. Each object is one
   *  request, which the editor acts upon once. */
  lineToShow?: { tabId: string; line?: number; isSearch?: true; askedAt: number };
  /** The agent has shown a tab over the one that the user was writing in, `at` that `performance.now()`. It keeps the
   *  keyboard, once for each object. */
  covered?: { tabId: string; byTabId: string; at: number };
  /** The user has asked for a tab that could not be opened, `at` that `performance.now()`. The one in view keeps the keyboard
   *  from what had it before. */
  refused?: { byTabId: string; at: number };
  /** Another object whenever a page has closed itself. */
  closedItself?: object;
  /** What the panel beside the files is to search for, in the same way. An empty query leaves that to the user. */
  searchRequest?: FileSearchRequest;
  /** The user goes on in the commit's message, once for each object. */
  messageRequest?: { askedAt: number };
  /** Another number whenever the file tree is to show where the active file lies. */
  revealCount?: number;
  /** Each object asks the file tree once to open that folder. */
  folderToShow?: { path: string };
  /** Files that were typed into before another one took their tab. They keep their editors, and with them all undo. */
  replacedFiles?: FileTab[];
  /** Stored tabs that can't be shown now, as while the worktree of an archived conversation is away. */
  unreachable?: StoredWorkbenchTab[];
  /** What went wrong last in this panel. */
  error?: string;
  isCreatingTerminal?: boolean;
  /** The one that was started last. */
  newTerminalId?: string;
  /** The user has left them for another conversation; they are restored before they are shown again. */
  isLeft?: boolean;
}

// ------------------------------------------------------------ making tabs

export const filesTab = ({ workspaceRoot, workspaceName }: Workspace): WorkspaceTab => ({
  id: `files:${workspaceRoot || 'none'}`,
  kind: 'files',
  title: 'Open file',
  workspaceRoot,
  workspaceName,
});

export const changesTab = ({ workspaceRoot, workspaceName }: Workspace): WorkspaceTab => ({
  id: `changes:${workspaceRoot}`,
  kind: 'changes',
  title: 'Changes',
  workspaceRoot,
  workspaceName,
});

export const fileTabId = (workspaceRoot: string, relativePath: string) =>
  `file:${workspaceRoot}:${relativePath}`;
export const externalFileTabId = (path: string) => `file:external:${path}`;

export function fileTab(
  { workspaceRoot, workspaceName }: Workspace,
  relativePath: string,
  preview: FilePreview,
): FileTab {
  return {
    // As it will be when the stored tab is restored, whatever way has led to the file.
    id: fileTabId(workspaceRoot, preview.relativePath),
    kind: 'file',
    title: lastPathSegment(preview.relativePath),
    workspaceRoot,
    workspaceName,
    mode: opensInPreview(relativePath) ? 'preview' : 'source',
    ...unchanged(preview),
    editorKey: {},
  };
}

/** Its real path is the same whatever link has led to it, and so is its tab. */
export function externalFileTab(preview: FilePreview): FileTab {
  const externalPath = preview.path;
  return {
    id: externalFileTabId(externalPath),
    kind: 'file',
    title: externalFileTitle(externalPath),
    workspaceRoot: '',
    workspaceName: '',
    mode: opensInPreview(externalPath) ? 'preview' : 'source',
    externalPath,
    ...unchanged(preview),
    editorKey: {},
  };
}

/** The agent's tabs come with an id. */
export function browserTab({
  id = `browser:${crypto.randomUUID()}`,
  url = '',
  isolatedSession = false,
} = {}): BrowserTab {
  const host = URL.canParse(url) ? new URL(url).hostname : '';
  const title = host || (isolatedSession ? 'Isolated browser' : 'Browser');
  return { id, kind: 'browser', title, url, ...(isolatedSession && { isolatedSession }) };
}

export const terminalTab = (terminal: TerminalRecord): TerminalTab => ({
  id: `terminal:${terminal.id}`,
  kind: 'terminal',
  title: terminal.title,
  terminal,
});

export function outputTab(task: { taskId: string; command: string; description?: string }): OutputTab {
  const { taskId, command, description = '' } = task;
  const title =
    shortened(description.trim(), 28) || shortened(command.trim().split(/\s+/, 2).join(' '), 24) || 'Output';
  return { id: `output:${taskId}`, kind: 'output', title, taskId, command };
}

export const sideChatTab = (id = `side-chat-${crypto.randomUUID()}`, title = 'Side chat'): SideChatTab => ({
  id,
  kind: 'side-chat',
  title,
});

/** Markdown and drawings are shown as what they mean; their source is one click away. */
export const opensInPreview = (path: string) => isMarkdownPath(path) || /\.svg$/i.test(path);
export const isMarkdownPath = (path: string) => /\.(md|markdown|mdx)$/i.test(path);

const unchanged = (preview: FilePreview) => ({
  preview,
  content: preview.content,
  savedContent: preview.content,
  saving: false,
});

/** Every skill's file has the same name, so its folder tells which one it is. */
function externalFileTitle(path: string) {
  const segments = path.split(/[\\/]+/).filter(Boolean);
  const name = segments.at(-1) ?? path;
  return name.toLowerCase() === 'skill.md' && segments.length > 1 ? segments.slice(-2).join('/') : name;
}

// ------------------------------------------------------------ changing the list

/**
 * Shows it in the tab that has its id already, which takes over all fields that the new one has, in place of the tab
 * `replacedId`, or behind all others.
 */
export function openTab(
  workbench: WorkbenchTabs,
  tab: WorkbenchTab,
  { activate = true, replacedId = '' } = {},
): WorkbenchTabs {
  const { tabs } = workbench;
  const known = tabs.findIndex(({ id }) => id === tab.id);
  const replaced = tabs.findIndex(({ id }) => id === replacedId);
  let next: WorkbenchTab[];
  if (known !== -1) next = tabs.with(known, { ...tabs[known], ...tab } as WorkbenchTab);
  else if (replaced !== -1) next = tabs.with(replaced, tab);
  else next = [...tabs, tab];
  // A line was asked for in the tab that has gone.
  const { lineToShow } = workbench;
  const isShown = known === -1 && lineToShow?.tabId === tab.id;
  return {
    ...workbench,
    tabs: next,
    activeTabId: activate ? tab.id : workbench.activeTabId,
    lineToShow: isShown ? undefined : lineToShow,
  };
}

export const openFilesTab = (workbench: WorkbenchTabs, workspace: Workspace): WorkbenchTabs => ({
  ...openTab(workbench, filesTab(workspace)),
  explorerVisible: true,
});

/** Opens a file of the workspace, in place of the invitation to open one or of the file that was only looked at. */
export function openFileTab(workbench: WorkbenchTabs, tab: FileTab): WorkbenchTabs {
  const { workspaceRoot } = tab;
  const { tabs, replacedFiles = [] } = workbench;
  const active = activeTab(workbench);
  const isReplaceable =
    active?.kind === 'file' && active.workspaceRoot === workspaceRoot && !hasUnsavedChanges(active);
  const files = tabs.find(({ id }) => id === filesTab(tab).id);
  const replacedId = files?.id ?? (isReplaceable ? active.id : '');
  const revealCount = (workbench.revealCount ?? 0) + 1;
  const isOpen = tabs.some(({ id }) => id === tab.id);
  // Another text of that name is another file: undo would bring back what was deleted with the old one.
  const before = replacedFiles.find(({ id, content }) => !isOpen && id === tab.id && content === tab.content);
  const opened = openTab(workbench, before ? { ...tab, editorKey: before.editorKey } : tab, { replacedId });
  const isReplaced = isReplaceable && active.isEdited && !opened.tabs.some(({ id }) => id === active.id);
  return {
    ...opened,
    ...{ explorerVisible: true, revealCount, folderToShow: undefined },
    replacedFiles: [...replacedFiles.filter(({ id }) => id !== tab.id), ...(isReplaced ? [active] : [])],
  };
}

/** Shows a folder in the tree: beside the file in view, if that lies in the same workspace. */
export function showFolder(workbench: WorkbenchTabs, workspace: Workspace, path: string): WorkbenchTabs {
  const active = activeTab(workbench);
  const isTreeThere = active?.kind === 'file' && active.workspaceRoot === workspace.workspaceRoot;
  const shown = isTreeThere ? { ...workbench, explorerVisible: true } : openFilesTab(workbench, workspace);
  return { ...shown, folderToShow: { path } };
}

export const hasRoomForBrowserTab = ({ tabs }: WorkbenchTabs) =>
  tabs.filter(({ kind }) => kind === 'browser').length < MAX_BROWSER_TABS;

export function chooseTab(workbench: WorkbenchTabs, id: string): WorkbenchTabs {
  const isKnown = workbench.tabs.some(tab => tab.id === id);
  return isKnown && workbench.activeTabId !== id ? { ...workbench, activeTabId: id } : workbench;
}

/** The tab that moves to the place of the active one becomes active, or the new last one. */
export function closeTab(workbench: WorkbenchTabs, id: string): WorkbenchTabs {
  const index = workbench.tabs.findIndex(tab => tab.id === id);
  if (index === -1) return workbench;
  const tabs = workbench.tabs.toSpliced(index, 1);
  if (workbench.activeTabId !== id) return { ...workbench, tabs };
  return { ...workbench, tabs, activeTabId: (tabs[index] ?? tabs.at(-1))?.id ?? '' };
}

export function changeTab<Kind extends WorkbenchTab['kind']>(
  workbench: WorkbenchTabs,
  kind: Kind,
  id: string,
  changes: Partial<Omit<Extract<WorkbenchTab, { kind: Kind }>, 'id' | 'kind'>>,
): WorkbenchTabs {
  const index = workbench.tabs.findIndex(tab => tab.id === id && tab.kind === kind);
  if (index === -1) return workbench;
  return {
    ...workbench,
    tabs: workbench.tabs.with(index, { ...workbench.tabs[index], ...changes } as WorkbenchTab),
  };
}

/** The agent has changed the tabs while their user was writing in the panel. */
export function coverText(workbench: WorkbenchTabs, changed: WorkbenchTabs): WorkbenchTabs {
  const { activeTabId, covered } = workbench;
  const { activeTabId: byTabId, tabs } = changed;
  const isCovered = covered?.byTabId === activeTabId;
  // They go on in what comes in its place.
  const isTextClosed = !isCovered && !tabs.some(({ id }) => id === activeTabId);
  if (byTabId === activeTabId || isTextClosed) return changed;
  const tabId = isCovered ? covered.tabId : activeTabId;
  return { ...changed, covered: { tabId, byTabId, at: performance.now() } };
}

const UNTOUCHED: Partial<FileTab> = { error: undefined, isOvertaken: undefined };
export const DISCARDED_WARNING = 'Changes were discarded on disk. Your unsaved editor content is still open.';

/**
 * A file was read anew, because it may have changed on the disk; without a preview it has gone. `before` is its tab as the
 * reading began. What the user has typed stays in any case, with a word about what happened below it.
 */
export function takeFileRead(
  workbench: WorkbenchTabs,
  before: FileTab,
  preview: FilePreview | undefined,
  warning = `This file has ${preview ? 'changed' : 'been removed'} on disk while you were editing. Your unsaved content was kept.`,
): WorkbenchTabs {
  const tab = workbench.tabs.find(({ id }) => id === before.id) as FileTab | undefined;
  // A save meanwhile is newer than what was read.
  if (!tab || tab.savedContent !== before.savedContent) return workbench;
  // Whoever has written the same text has saved it.
  if (preview?.content === tab.content && !preview.truncated) return takeDiskText(workbench, tab.id, preview);
  if (hasUnsavedChanges(tab)) {
    // The watch tells of discarded changes too, a moment after the user has discarded them.
    if (tab.error === DISCARDED_WARNING) return workbench;
    if (preview?.content === tab.savedContent) {
      // Others may have changed it and put it back, as when Git goes to another branch and returns.
      const wasChanged = tab.isOvertaken !== undefined;
      return wasChanged ? changeTab(workbench, 'file', tab.id, { ...UNTOUCHED, preview }) : workbench;
    }
    const { content, image } = preview ?? tab.preview;
    return changeTab(workbench, 'file', tab.id, {
      error: warning,
      isOvertaken: preview !== undefined,
      // What is typed is still a text that can be saved, whatever the file has become.
      preview: { ...tab.preview, content, image },
    });
  }
  return preview ? takeDiskText(workbench, tab.id, preview) : closeTab(workbench, tab.id);
}

/** Shows what stands on the disk. What was typed is only left to the editor's undo. */
export function takeDiskText(workbench: WorkbenchTabs, id: string, preview: FilePreview): WorkbenchTabs {
  const tab = workbench.tabs.find(tab => tab.id === id) as FileTab | undefined;
  const isShown = tab && !hasUnsavedChanges(tab) && !tab.error && !tab.isOvertaken;
  if (isShown && shareUnchanged(tab.preview, preview) === tab.preview) return workbench;
  return changeTab(workbench, 'file', id, {
    ...unchanged(preview),
    ...UNTOUCHED,
  });
}

/** The user has typed. A text that came from the disk a moment before may not have reached the editor yet. */
export function takeTyped(workbench: WorkbenchTabs, id: string, content: string, before?: string) {
  const tab = workbench.tabs.find(tab => tab.id === id) as FileTab | undefined;
  const isLate = before !== undefined && before !== tab?.content;
  return changeTab(workbench, 'file', id, {
    content,
    ...(isLate && { savedContent: before }),
    error: undefined,
    isEdited: true,
  });
}

/** What the user did to the file or folder at `path`: without a new path it is deleted, whatever was typed into it. */
export function followMovedFiles(
  workbench: WorkbenchTabs,
  workspaceRoot: string,
  path: string,
  newPath?: string,
): WorkbenchTabs {
  const isMoved = (tab: WorkbenchTab): tab is FileTab =>
    tab.kind === 'file' &&
    !tab.externalPath &&
    tab.workspaceRoot === workspaceRoot &&
    isInside(tab.preview.relativePath, path);
  const moved = workbench.tabs.filter(isMoved);
  const replacedFiles = workbench.replacedFiles?.flatMap(tab => {
    if (!isMoved(tab)) return tab;
    return newPath === undefined ? [] : renamedFile(tab, path, newPath);
  });
  const followed: WorkbenchTabs = { ...workbench, replacedFiles };
  if (newPath === undefined) return moved.reduce((changed, { id }) => closeTab(changed, id), followed);
  return moved.reduce((changed, tab) => {
    const renamed = renamedFile(tab, path, newPath);
    const { id } = renamed;
    // What stood there before was deleted behind our back, and may still have unsaved text.
    if (changed.tabs.some(other => other.id === id)) return changed;
    return {
      ...changed,
      tabs: changed.tabs.map(other => (other.id === tab.id ? renamed : other)),
      activeTabId: changed.activeTabId === tab.id ? id : changed.activeTabId,
    };
  }, followed);
}

function renamedFile(tab: FileTab, path: string, newPath: string): FileTab {
  const { workspaceRoot } = tab;
  const relativePath = movedPath(tab.preview.relativePath, path, newPath);
  const id = fileTabId(workspaceRoot, relativePath);
  const preview = { ...tab.preview, relativePath, path: `${workspaceRoot}/${relativePath}` };
  // A save that is under way still knows the old name, so that its answer finds no tab.
  return { ...tab, id, title: lastPathSegment(relativePath), preview, saving: false };
}

/**
 * The file is written. What was typed meanwhile stays, and is unsaved; it was made from the written text, even if the agent
 * has edited that since.
 */
export function takeSavedFile(
  workbench: WorkbenchTabs,
  id: string,
  { text, preview }: { text: string; preview: FilePreview },
): WorkbenchTabs {
  const tab = workbench.tabs.find(tab => tab.id === id) as FileTab | undefined;
  const isDone = tab?.content === text;
  return changeTab(workbench, 'file', id, {
    preview,
    savedContent: isDone ? preview.content : text,
    content: isDone ? preview.content : tab?.content,
    saving: false,
    error: undefined,
    isOvertaken: undefined,
  });
}

/** Why the editor can't save it; empty when it can. */
export function unsavableReason({ preview }: FileTab): string {
  if (preview.truncated || preview.binary) return 'This file cannot be saved from the editor.';
  return preview.readOnly ? 'This file is read-only.' : '';
}

export const activeTab = ({ tabs, activeTabId }: WorkbenchTabs) => tabs.find(({ id }) => id === activeTabId);

export const hasUnsavedChanges = (tab: WorkbenchTab) =>
  tab.kind === 'file' && tab.content !== tab.savedContent;

export const unsavedFiles = (tabs: WorkbenchTab[] = []) =>
  tabs.filter((tab): tab is FileTab => hasUnsavedChanges(tab));

// ------------------------------------------------------------ storing them

/** What the conversation keeps. The output of tasks ends with the tasks, so its tabs aren't kept. */
export function storedWorkbench(workbench: WorkbenchTabs, visible: boolean): WorkbenchState {
  const { tabs, activeTabId, explorerVisible, unreachable = [] } = workbench;
  const others = unreachable.filter(({ id }) => !tabs.some(tab => tab.id === id));
  return {
    visible,
    activeTabId,
    explorerVisible,
    tabs: [...tabs.flatMap(tab => storedTab(tab) ?? []), ...others],
  };
}

function storedTab(tab: WorkbenchTab): StoredWorkbenchTab | null {
  const { id, title } = tab;
  switch (tab.kind) {
    case 'file': {
      const { kind, workspaceRoot, workspaceName, mode, externalPath, preview } = tab;
      const { relativePath } = preview;
      const file = { id, kind, title, workspaceRoot, workspaceName, relativePath, mode };
      return externalPath ? { ...file, externalPath } : file;
    }
    case 'browser':
      return {
        id,
        kind: tab.kind,
        title,
        url: tab.url,
        ...(tab.isolatedSession && { isolatedSession: true }),
      };
    case 'terminal':
      return { id, kind: tab.kind, title, terminalId: tab.terminal.id };
    case 'output':
      return null;
    default:
      return tab;
  }
}

/** A conversation that never had a panel begins with an invitation to open a file. Those in `kept` are there in
 *  any case. */
export function tabsToRestore(
  stored: WorkbenchState | undefined,
  workspace: Workspace,
  kept: WorkbenchTab[] = [],
): StoredWorkbenchTab[] {
  const tabs = stored?.tabs ?? [filesTab(workspace)];
  const missing = kept.filter(({ id }) => !tabs.some(tab => tab.id === id));
  return [...tabs, ...missing.flatMap(tab => storedTab(tab) ?? [])];
}

/** What a stored tab shows again: the file as it was read just now, or the terminal if it still runs. */
export function restoredTab(
  stored: StoredWorkbenchTab,
  { preview, terminal }: { preview?: FilePreview; terminal?: TerminalRecord } = {},
): WorkbenchTab | null {
  switch (stored.kind) {
    case 'file': {
      if (!preview) return null;
      const tab = stored.externalPath
        ? externalFileTab(preview)
        : fileTab(stored, stored.relativePath, preview);
      return { ...tab, title: tab.title || stored.title, mode: stored.mode };
    }
    case 'terminal':
      return terminal ? { ...terminalTab(terminal), title: terminal.title || stored.title } : null;
    default:
      return stored;
  }
}

/**
 * The panel with the tabs that could be restored, in their old order. `before` are those that it had when it was last
 * shown: files that the user was changing are there in any case, with all that was typed.
 */
export function restoredWorkbench(
  stored: WorkbenchState | undefined,
  restored: (WorkbenchTab | null)[],
  before: WorkbenchTab[] = [],
): WorkbenchTabs {
  const readable = restored
    .filter(tab => tab !== null)
    .filter(({ id }, index, tabs) => tabs.findIndex(tab => tab.id === id) === index)
    .map(tab => {
      const earlier = before.find(({ id }) => id === tab.id);
      if (tab.kind !== 'file' || earlier?.kind !== 'file') return tab;
      const { editorKey, isEdited } = earlier;
      return hasUnsavedChanges(earlier) ? earlier : { ...tab, editorKey, isEdited };
    });
  const tabs = [
    ...readable,
    ...before.filter(hasUnsavedChanges).filter(({ id }) => !readable.some(tab => tab.id === id)),
  ];
  const isActive = ({ id }: WorkbenchTab) => id === stored?.activeTabId;
  return {
    tabs,
    activeTabId: (tabs.find(isActive) ?? tabs.at(-1))?.id ?? '',
    explorerVisible: stored?.explorerVisible !== false,
  };
}
