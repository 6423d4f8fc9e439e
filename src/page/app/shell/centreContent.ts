import type { AppShellState } from '../../state/data/appState.ts';
import { conversationDisplayTitle } from '../../../protocol/conversation/sidebarEntries.ts';
import {
  currentRecord,
  findRepositoryOfSession,
  repositoriesOf,
  runningConversations,
  selectedConversation,
} from '../../state/data/selectors.ts';
import { runningRows, settledRows } from '../../state/data/shownRows.ts';

/** What the middle of the window shows. */
export type CentreContent = 'starting' | 'creatingWorktree' | 'opening' | 'welcome' | 'chat';

/** Nobody is asked to add a project, or to sign in, before it is known that it is needed. */
export const isStarting = (state: AppShellState) => !state.appState && !state.errorText;

export function centreContent(state: AppShellState): CentreContent {
  const { currentConversation: conversation, loadingSessionId } = state;
  if (isStarting(state)) return 'starting';
  if (state.creatingWorktree) return 'creatingWorktree';
  if (state.creatingConversationIn) return 'opening';
  if (!conversation) {
    return loadingSessionId && selectedConversation(state)?.id === loadingSessionId ? 'opening' : 'welcome';
  }
  const { hasStarted, error } = currentRecord(state);
  const hasBegun =
    settledRows(state).length > 0 || runningRows(state).length > 0 || hasStarted || error !== undefined;
  return hasBegun ? 'chat' : 'welcome';
}

/** Another conversation would disturb what goes on. */
export const isBusy = (state: AppShellState) =>
  state.addingRepository || state.creatingWorktree || runningConversations(state).size > 0;

/** Why no branch can be switched and no worktree made now; empty when both can. */
export function obstacleToSwitch(state: AppShellState): string {
  const nameOf = (id: string) => {
    const repository = findRepositoryOfSession(repositoriesOf(state), id);
    const session = repository?.sessions.find(each => each.id === id);
    return session ? `“${conversationDisplayTitle(session)}”` : 'a conversation';
  };
  const working = [
    ...[...runningConversations(state)].map(nameOf),
    ...[...new Set(state.sideRuns.values())].map(id => `a side chat of ${nameOf(id)}`),
  ];
  if (working.length > 0) return `Wait for current operations to finish: ${working.join(', ')}.`;
  return isBusy(state) ? 'Wait for current operations to finish.' : '';
}
