import type { ModelDescriptor, RepositoryGroup } from '../../../protocol/settings/backend.ts';
import type { DesktopSessionSummary } from '../../../protocol/conversation/conversation.ts';
import { conversationDisplayTitle } from '../../../protocol/conversation/sidebarEntries.ts';
import {
  getGatewayIdForModelValue,
  resolveDesktopNewSessionModel,
} from '../../../protocol/settings/modelValues.ts';
import { lastPathSegment } from '../../../protocol/workspace/workbench.ts';
import { filterModelProfiles, findModelEntry, findModelProfile } from './modelValues.ts';
import type { AppShellState, ChatTheme, UnsavedFile } from './appState.ts';
import { EMPTY_RECORD } from './conversationRecord.ts';
import { STOP_RESPONSE_FIRST, WAIT_FOR_SUMMARY } from './failures.ts';
import { hasUnsavedChanges, unsavedFiles } from './workbenchTabs.ts';
import { externalLinkPath, workspaceRelativeLinkPath } from './workspacePaths.ts';

// What follows from the page's state. Everything that makes a new object remembers it, so that a component that
// shows it is drawn again only when it has changed.

type Inputs<Values extends unknown[]> = { [Index in keyof Values]: (state: AppShellState) => Values[Index] };

/** Remembers its last answer as long as everything that it was made from stays the same. */
export function derive<Values extends unknown[], Result>(
  inputs: [...Inputs<Values>],
  make: (...values: Values) => Result,
): (state: AppShellState) => Result {
  let last: { values: unknown[]; result: Result } | undefined;
  return state => {
    const values = inputs.map(input => input(state)) as Values;
    if (!last || values.some((value, index) => value !== last!.values[index])) {
      last = { values, result: make(...values) };
    }
    return last.result;
  };
}

// ------------------------------------------------------------ selection

const NO_REPOSITORIES: RepositoryGroup[] = [];

export const repositoriesOf = (state: AppShellState) => state.appState?.repositories ?? NO_REPOSITORIES;

export function findRepositoryOfSession(repositories: RepositoryGroup[], id: string): RepositoryGroup | null {
  const wanted = id.trim();
  if (!wanted) return null;
  return repositories.find(({ sessions }) => sessions.some(session => session.id === wanted)) ?? null;
}

export const selectedRepository = derive(
  [
    repositoriesOf,
    state => state.selectedRepositoryId,
    state => state.selectedConversationId,
    state => state.appState?.activeSessionId ?? '',
  ],
  (repositories, repositoryId, conversationId, activeId) =>
    repositories.find(({ id }) => id === repositoryId) ??
    findRepositoryOfSession(repositories, conversationId) ??
    findRepositoryOfSession(repositories, activeId) ??
    repositories[0] ??
    null,
);

export const selectedConversation = derive(
  [selectedRepository, state => state.selectedConversationId, state => state.appState?.activeSessionId],
  (repository, conversationId, activeId): DesktopSessionSummary | null =>
    repository?.sessions.find(({ id }) => id === conversationId) ??
    repository?.sessions.find(({ id, archived }) => id === activeId && !archived) ??
    repository?.sessions.find(({ archived }) => !archived) ??
    null,
);

/** The selected conversation as it is loaded, or what the sidebar knows of it. */
export function shownConversation(state: AppShellState) {
  const selected = selectedConversation(state);
  const current = state.currentConversation;
  return current && current.id === selected?.id ? current : selected;
}

/** Another page, or a panel over the whole width, stands in the conversation's place. */
export const isConversationHidden = ({ pluginsOpen, rightMaximized }: AppShellState) =>
  pluginsOpen || rightMaximized;

export const workspaceRoot = (state: AppShellState): string =>
  shownConversation(state)?.workspaceRoot || selectedRepository(state)?.workspaceRoot || '';

export const workspaceName = (state: AppShellState): string =>
  nameOfWorkspace(selectedRepository(state), shownConversation(state), workspaceRoot(state));

/** A worktree beside the project has a name of its own. */
export function nameOfWorkspace(
  repository: RepositoryGroup | null,
  conversation: Pick<DesktopSessionSummary, 'workspaceKind' | 'workspaceName'> | null | undefined,
  workspaceRoot: string,
): string {
  const folder = lastPathSegment(workspaceRoot);
  if (conversation?.workspaceKind === 'worktree') return conversation.workspaceName || folder || 'worktree';
  return repository?.name || folder || 'workspace';
}

export const hasWorkspace = (state: AppShellState) =>
  selectedRepository(state) !== null && workspaceRoot(state) !== '';

export function newWorktreeBaseBranch(state: AppShellState): string {
  const choice = state.newWorktreeChoice;
  return choice && choice.repositoryId === selectedRepository(state)?.id ? choice.baseBranch : '';
}

/** The files that replies can link to. Until they are listed, what lies at the top of the workspace. */
export const fileList = derive(
  [state => state.workspaceFilePaths, state => state.workspaceEntries],
  (paths, entries) =>
    paths.length > 0
      ? paths
      : entries.map(({ relativePath, type }) => (type === 'directory' ? `${relativePath}/` : relativePath)),
);

/** What the page knows of the shown conversation. */
export const currentRecord = (state: AppShellState) =>
  state.conversations.get(state.currentConversation?.id ?? '') ?? EMPTY_RECORD;

/** What has failed in the shown conversation, or else in something that belongs to none. Why its run failed comes first;
 *  what was refused since stands below. */
export const shownError = (state: AppShellState) => {
  const { summaryError, errorText } =
    state.conversations.get(shownConversation(state)?.id ?? '') ?? EMPTY_RECORD;
  const errors = [currentRecord(state).error?.message, summaryError, errorText];
  return errors.filter(Boolean).join('\n') || state.errorText;
};

export const isCurrentRunning = (state: AppShellState) => currentRecord(state).run.kind !== 'idle';

/** A message that is sent now waits in the queue. */
export const isCurrentBusy = (state: AppShellState) =>
  isCurrentRunning(state) || currentRecord(state).isSummarizing === true;

/** Why earlier messages of the conversation can't be changed now. */
export function obstacleToChanges(state: AppShellState): string | undefined {
  if (isCurrentRunning(state)) return STOP_RESPONSE_FIRST;
  return isCurrentBusy(state) ? WAIT_FOR_SUMMARY : undefined;
}

let lastRunning: ReadonlySet<string> = new Set();

export const runningConversations = derive([state => state.conversations], conversations => {
  const ids = [...conversations].filter(([, { run }]) => run.kind !== 'idle').map(([id]) => id);
  const isSame = ids.length === lastRunning.size && ids.every(id => lastRunning.has(id));
  // Every word of a reply makes a new map, but the same conversations run.
  return isSame ? lastRunning : (lastRunning = new Set(ids));
});

/** The same with those in whose side chats it works. */
export const workingConversations = derive(
  [runningConversations, state => state.sideRuns],
  (running, sideRuns): ReadonlySet<string> => new Set([...running, ...sideRuns.values()]),
);

/** The agent may write to the project's files now. */
export const isProjectRunning = (state: AppShellState) =>
  isCurrentRunning(state) ||
  (selectedRepository(state)?.sessions.some(({ id }) => runningConversations(state).has(id)) ?? false);

/**
 * Where the tabs of the panel are remembered: with the conversation, also while that is on its way or can't be loaded, or
 * with the project while none is selected.
 */
export const workbenchId = (state: AppShellState) =>
  (state.currentConversation ?? selectedConversation(state))?.id ??
  `no-conversation:${selectedRepository(state)?.id ?? ''}`;

/** Undefined while its tabs are being restored. */
export function currentWorkbench(state: AppShellState) {
  const workbench = state.conversations.get(workbenchId(state))?.workbench;
  return workbench?.isLeft ? undefined : workbench;
}

export const hasUnsavedFiles = (state: AppShellState) =>
  currentWorkbench(state)?.tabs.some(hasUnsavedChanges) ?? false;

/** Wherever they are open. */
export const allUnsavedFiles = derive([state => state.conversations], conversations =>
  [...conversations].flatMap(([workbenchId, { workbench }]): UnsavedFile[] =>
    unsavedFiles(workbench?.tabs).map(({ id, title, preview }) => ({
      workbenchId,
      tabId: id,
      title,
      path: preview.relativePath,
    })),
  ),
);

/** Several files may have the same name: says where one is open, unless that is where its user is. */
export function nameOfUnsaved(state: AppShellState, file: UnsavedFile): string {
  const name = `“${file.path}”`;
  if (file.workbenchId === workbenchId(state)) return name;
  const repository = findRepositoryOfSession(repositoriesOf(state), file.workbenchId);
  const session = repository?.sessions.find(({ id }) => id === file.workbenchId);
  if (!repository || !session) return name;
  const project = repository.id === selectedRepository(state)?.id ? '' : `, ${repository.name}`;
  return `${name} (${conversationDisplayTitle(session)}${project})`;
}

/** The ids of the conversations in which they are open. */
export const sessionsWithUnsavedFiles = derive(
  [state => [...new Set(allUnsavedFiles(state).map(({ workbenchId }) => workbenchId))].join('\n')],
  ids => ids.split('\n'),
);

/** The files of this workspace that aren't saved in any conversation, also where another path has led to them. */
export function unsavedPathsIn(state: AppShellState, workspaceRoot: string): string[] {
  const paths = [...state.conversations.values()]
    .flatMap(({ workbench }) => unsavedFiles(workbench?.tabs))
    .map(({ preview }) => workspaceRelativeLinkPath(preview.path, workspaceRoot));
  return [...new Set(paths)].filter(path => !externalLinkPath(path, workspaceRoot));
}

/**
 * Why a plan can't be carried out now: its file lacks what the user has just written there. That may be open in another
 * conversation, too, and by another path. Its name tells it from all others, as it begins with the second of its making.
 */
export function obstacleToPlan(state: AppShellState, path = ''): string | undefined {
  const name = lastPathSegment(path);
  const isUnsaved = allUnsavedFiles(state).some(({ title }) => title === name);
  return isUnsaved ? 'Save or discard your changes to the plan first.' : undefined;
}

const NO_SIDE_CHATS: AppShellState['sideChatList']['entries'] = [];

export const currentSideChats = (state: AppShellState) =>
  state.sideChatList.parent === state.currentConversation?.id ? state.sideChatList.entries : NO_SIDE_CHATS;

// ------------------------------------------------------------ models

const NO_MODELS: ModelDescriptor[] = [];

/** Those that the settings enable. */
export const enabledModels = (state: AppShellState) => state.appState?.backend.models ?? NO_MODELS;

/** All that the service offers. */
export const modelCatalog = (state: AppShellState) =>
  state.appState?.backend.bootstrap?.models ?? enabledModels(state);

const allModelProfiles = (state: AppShellState) => state.appState?.backend.bootstrap?.modelProfiles;

const defaultModel = derive(
  [state => state.preferredModel, enabledModels, state => state.appState?.config.defaultModel],
  (preferred, models, configured) => resolveDesktopNewSessionModel(preferred, models, configured),
);

export const activeModel = (state: AppShellState) => state.currentConversation?.model || defaultModel(state);

export const activeModelEntry = derive([enabledModels, modelCatalog, activeModel], findModelEntry);
/** The open conversation, when its model is used through a Codex account. */
export function codexSessionId(state: AppShellState): string | undefined {
  const model = activeModelEntry(state);
  const isCodex =
    getGatewayIdForModelValue(activeModel(state)) === 'codex' ||
    model?.gatewayId === 'codex' ||
    model?.availableGatewayIds?.[0] === 'codex';
  return isCodex ? state.currentConversation?.id : undefined;
}

export const activeModelProfile = derive([allModelProfiles, activeModel], findModelProfile);
export const offeredModelProfiles = derive([allModelProfiles, enabledModels], filterModelProfiles);

export const takesImages = (state: AppShellState) => activeModelEntry(state)?.supportsImages === true;

export function maxImages(state: AppShellState): number {
  const limit = activeModelEntry(state)?.maxImages;
  return typeof limit === 'number' ? limit : 0;
}

export const activeMode = (state: AppShellState) =>
  state.currentConversation?.mode ?? state.appState?.config.defaultMode ?? 'agent';

export function contextUsage(state: AppShellState) {
  const conversation = state.currentConversation;
  return conversation && (currentRecord(state).contextUsage ?? conversation.contextUsage);
}

// ------------------------------------------------------------ appearance

export function effectiveTheme({ themePreference, systemPrefersDark }: AppShellState): ChatTheme {
  if (themePreference !== 'auto') return themePreference;
  return systemPrefersDark ? 'slate' : 'light';
}
