import {
  conversationFields,
  type SessionUiStatePatch,
} from '../../../protocol/conversation/conversationFields.ts';
import type { KeptRows } from '../../../protocol/bridge/desktopApi.ts';
import { isObject } from '../../../protocol/values/values.ts';
import type { ChatHost } from '../chatHost.ts';
import { cleanupUnusedManagedWorktree, restoreManagedWorktree } from './managedWorktrees.ts';

/** Stores what the page has changed of a conversation. Wrong fields are left out, and the rest is stored. */
export async function saveSessionUiState(
  host: Pick<ChatHost, 'state' | 'sessions' | 'repositories' | 'remote' | 'workspace' | 'tools' | 'push'>,
  sessionId: string,
  sentPatch: unknown,
  keptRows?: KeptRows,
): Promise<void> {
  const { state, sessions, remote } = host;
  const { written } = await sessions.serializeSessionTurnStartWrite(sessionId, async () => {
    if (!(await sessions.storeForSession(sessionId))) throw new Error(`Session not found: ${sessionId}`);
    const patch = sanitizeSessionUiStatePatch(sentPatch);
    // Nobody would see it any more, while no branch can be switched and no worktree made until it has ended.
    if (patch.archived && state.hasRun(sessionId)) {
      throw new Error(
        'The agent still works in this conversation or in a side chat of it. Stop it before you archive it.',
      );
    }
    if (patch.workbench) state.sessionWorkbenchStates.set(sessionId, patch.workbench);
    const { entry: saved, written } = await sessions.changeSession(sessionId, stored =>
      keptRows ? withKeptRows(patch, keptRows, stored.chat) : patch,
    );
    if (patch.mode || patch.model) {
      // The page knows what it has chosen itself.
      remote.event({
        type: 'session_meta',
        sessionId,
        meta: { mode: saved.mode, model: saved.model },
      });
    }
    if (patch.archived) {
      letRest(host, sessionId);
      await cleanupUnusedManagedWorktree(host, saved);
    } else if (patch.archived === false) {
      // The conversation can be read without it; the next message tells the user.
      await restoreManagedWorktree(host, saved).catch(error => {
        console.warn('[Desktop] Could not restore a worktree:', error);
      });
    }
    return { written };
  });
  // A turn that begins now makes its own changes meanwhile, and all go to the disk together.
  await written;
}

/** For a conversation that is out of sight: nothing begins in it by itself any more. */
export function letRest({ remote, state }: Pick<ChatHost, 'remote' | 'state'>, sessionId: string): void {
  remote.disable(sessionId);
  state.shellNotifications.get(sessionId)?.cancel();
  state.awaitingSignIn.delete(sessionId);
}

function withKeptRows(patch: SessionUiStatePatch, { count, of }: KeptRows, stored: unknown) {
  // The rows would end up among others than those that the page means. It sends all of them then.
  if (!Array.isArray(stored) || stored.length !== of || !(count <= of)) {
    throw new Error('Another transcript is stored than the page knows.');
  }
  return { ...patch, chat: [...stored.slice(0, count), ...(patch.chat ?? [])] };
}

export function sanitizeSessionUiStatePatch(sent: unknown): SessionUiStatePatch {
  if (!isObject(sent)) return {};
  const fields = conversationFields.map(({ name, fromPage }) => [name, fromPage?.(sent[name])]);
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined));
}
