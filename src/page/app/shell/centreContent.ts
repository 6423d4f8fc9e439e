import type { AppShellState } from '../../state/data/appState.ts';
import { currentRecord, runningConversations, selectedConversation } from '../../state/data/selectors.ts';
import { runningRows, settledRows } from '../../state/data/shownRows.ts';

/** What the middle of the window shows. */
export type CentreContent = 'starting' | 'creatingWorktree' | 'opening' | 'welcome' | 'chat';

/** Nobody is asked to add a project, or to sign in, before it is known that it is needed. */
export const isStarting = (state: AppShellState) => !state.appState && !state.errorText;

export function centreContent(state: AppShellState): CentreContent {
  const { currentConversation: conversation, loadingSessionId } = state;
  if (isStarting(state)) return 'starting';
  if (state.creatingWorktree) return 'creatingWorktree';
  if (!conversation) {
    return loadingSessionId && selectedConversation(state)?.id === loadingSessionId ? 'opening' : 'welcome';
  }
  const { hasStarted, error } = currentRecord(state);
  const hasBegun =
    settledRows(state).length > 0 || runningRows(state).length > 0 || hasStarted || error !== undefined;
  return hasBegun ? 'chat' : 'welcome';
}

/** A switch of the branch, or another conversation, would disturb what goes on. */
export const isBusy = (state: AppShellState) =>
  state.addingRepository || state.creatingWorktree || runningConversations(state).size > 0;
