import { cutText, isFilledText, isObject, textOf } from '../values/values.ts';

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
const MAX_PATH_LENGTH = 16_384;
const MAX_NAME_LENGTH = 1024;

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

/** What the page has sent of a panel, cut down to what may be stored; undefined when the value is none. */
export function sanitizeWorkbenchState(value: unknown): WorkbenchState | undefined {
  if (!isObject(value) || !Array.isArray(value.tabs)) return undefined;
  const tabById = new Map<string, StoredWorkbenchTab>();
  for (const sent of value.tabs.slice(0, MAX_STORED_TABS)) {
    const tab = sanitizeWorkbenchTab(sent);
    if (tab && !tabById.has(tab.id)) tabById.set(tab.id, tab);
  }
  const tabs = [...tabById.values()];
  const activeTabId = cutText(textOf(value.activeTabId), MAX_PATH_LENGTH);
  return {
    visible: value.visible === true,
    activeTabId: tabById.has(activeTabId) ? activeTabId : (tabs.at(-1)?.id ?? ''),
    explorerVisible: value.explorerVisible !== false,
    tabs,
  };
}

type TabKind = StoredWorkbenchTab['kind'];

type FieldsOf<Kind extends TabKind, Tab = StoredWorkbenchTab> = Tab extends { kind: TabKind }
  ? Kind extends Tab['kind']
    ? Omit<Tab, 'id' | 'title' | 'kind'>
    : never
  : never;

interface TabReader {
  value: Record<string, unknown>;
  /** The field's text, or an empty one. */
  path(field: string): string;
  name(field: string): string;
}

/** What a tab of each kind keeps besides its id and title; undefined when it lacks what it can't do without. */
const fieldsByKind: { [Kind in TabKind]: (tab: TabReader) => FieldsOf<Kind> | undefined } = {
  files: workspaceOf,
  changes: workspaceOf,
  file: tab => {
    const relativePath = tab.path('relativePath');
    const externalPath = tab.path('externalPath');
    if (!relativePath) return undefined;
    const mode = tab.value.mode === 'preview' ? 'preview' : 'source';
    return { ...workspaceOf(tab), relativePath, mode, ...(externalPath && { externalPath }) };
  },
  browser: ({ value, path }) => ({
    url: path('url'),
    ...(value.isolatedSession === true && { isolatedSession: true }),
  }),
  terminal: ({ name }) => {
    const terminalId = name('terminalId');
    return terminalId ? { terminalId } : undefined;
  },
  'side-chat': ({ value }) => (isSideChatId(value.id) ? {} : undefined),
};

function workspaceOf({ path, name }: TabReader) {
  return { workspaceRoot: path('workspaceRoot'), workspaceName: name('workspaceName') };
}

function fieldsOf(tab: TabReader): Record<string, unknown> | undefined {
  const { kind } = tab.value;
  if (typeof kind !== 'string' || !Object.hasOwn(fieldsByKind, kind)) return undefined;
  return fieldsByKind[kind as TabKind](tab);
}

/** The tab has all that its kind keeps, whatever else there is. */
function isStoredWorkbenchTab(value: unknown): value is StoredWorkbenchTab {
  if (!isObject(value) || !isFilledText(value.id) || typeof value.title !== 'string') return false;
  const text = (field: string) => textOf(value[field]);
  const fields = fieldsOf({ value, path: text, name: text });
  return fields !== undefined && Object.entries(fields).every(([field, kept]) => value[field] === kept);
}

function sanitizeWorkbenchTab(value: unknown): StoredWorkbenchTab | undefined {
  if (!isObject(value)) return undefined;
  const path = (field: string) => cutText(textOf(value[field]), MAX_PATH_LENGTH);
  const name = (field: string) => cutText(textOf(value[field]), MAX_NAME_LENGTH);
  const fields = fieldsOf({ value, path, name });
  const id = path('id');
  const title = name('title');
  if (!fields || !id || !title) return undefined;
  const { kind } = value;
  if (kind === 'file' && !fields.workspaceRoot && !fields.externalPath) return undefined;
  return { id, title, kind, ...fields } as StoredWorkbenchTab;
}

/** The name that a folder is shown by. */
export const lastPathSegment = (path: string): string => pathSegments(path).at(-1) ?? '';

export function pathSegments(path: string): string[] {
  // A backslash is an ordinary character in the names of POSIX paths.
  const separator = path.startsWith('/') ? /\/+/ : /[\\/]+/;
  return path.split(separator).filter(Boolean);
}
