import { isFilledText, isObject } from './values.ts';

/** A tab of the panel beside the chat, as it is kept with the conversation. */
export type StoredWorkbenchTab = { id: string; title: string } & (
  | { kind: 'files' | 'changes'; workspaceRoot: string; workspaceName: string }
  | {
      kind: 'file';
      workspaceRoot: string;
      workspaceName: string;
      relativePath: string;
      mode: 'preview' | 'source';
      /** Absolute path of a file outside the workspace. */
      externalPath?: string;
    }
  | { kind: 'browser'; url: string; isolatedSession?: true }
  | { kind: 'terminal'; terminalId: string }
  | { kind: 'side-chat' }
);

export interface WorkbenchState {
  visible: boolean;
  /** Empty when no tab is active. */
  activeTabId: string;
  explorerVisible: boolean;
  tabs: StoredWorkbenchTab[];
}

const MAX_STORED_TABS = 100;

/** "side-chat" is a conversation's first side chat; the others carry a UUID. */
export function isSideChatId(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    /^side-chat(-[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12})?$/.test(value)
  );
}

/** The panel of a new conversation: closed, with the file list of its workspace waiting in it. */
export function createDefaultWorkbenchState(workspaceRoot: string): WorkbenchState {
  const id = `files:${workspaceRoot || 'none'}`;
  const workspaceName = lastPathSegment(workspaceRoot);
  return {
    visible: false,
    activeTabId: id,
    explorerVisible: true,
    tabs: [{ id, kind: 'files', title: 'Open file', workspaceRoot, workspaceName }],
  };
}

/** What is usable of a stored panel; undefined when the value is none. */
export function normalizeStoredWorkbenchState(value: unknown): WorkbenchState | undefined {
  if (!isObject(value) || !Array.isArray(value.tabs)) return undefined;
  const tabs = value.tabs.filter(isStoredWorkbenchTab).slice(0, MAX_STORED_TABS);
  const activeTabId = typeof value.activeTabId === 'string' ? value.activeTabId : '';
  return {
    visible: value.visible === true,
    activeTabId: tabs.some(tab => tab.id === activeTabId) ? activeTabId : (tabs.at(-1)?.id ?? ''),
    explorerVisible: value.explorerVisible !== false,
    tabs,
  };
}

function isStoredWorkbenchTab(value: unknown): value is StoredWorkbenchTab {
  if (!isObject(value) || !isFilledText(value.id) || typeof value.title !== 'string') return false;
  const hasWorkspace = typeof value.workspaceRoot === 'string' && typeof value.workspaceName === 'string';
  switch (value.kind) {
    case 'side-chat':
      return isSideChatId(value.id);
    case 'browser':
      return typeof value.url === 'string';
    case 'terminal':
      return isFilledText(value.terminalId);
    case 'file':
      return (
        hasWorkspace &&
        isFilledText(value.relativePath) &&
        (value.mode === 'preview' || value.mode === 'source')
      );
    case 'files':
    case 'changes':
      return hasWorkspace;
    default:
      return false;
  }
}

/** The name that a folder is shown by. */
export function lastPathSegment(path: string): string {
  // A backslash is an ordinary character in the names of POSIX paths.
  const separator = path.startsWith('/') ? /\/+/ : /[\\/]+/;
  return path.split(separator).findLast(Boolean) ?? '';
}
