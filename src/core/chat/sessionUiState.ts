import type { KeptRows, SessionUiStatePatch } from '../../protocol/desktopApi.ts';
import { isObject, trimmedText } from '../../protocol/values.ts';
import { sanitizeWorkbenchState } from '../../protocol/workbench.ts';
import { normalizeOptionalTimestamp } from '../storage/sessionRecord.ts';
import type { ChatHost } from './chatHost.ts';
import { cleanupUnusedManagedWorktree, restoreManagedWorktree } from './managedWorktrees.ts';

/** For each field what is stored of the sent value; undefined when it is of no use. */
const PATCH_FIELDS: {
  [Field in keyof SessionUiStatePatch]-?: (value: any) => SessionUiStatePatch[Field] | undefined;
} = {
  chat: listOrNothing,
  tabs: listOrNothing,
  workbench: sanitizeWorkbenchState,
  model: value => trimmedText(value) || undefined,
  mode: value => (['agent', 'plan', 'ask'].includes(value) ? value : undefined),
  images: listOrNothing,
  composerDraftText: value => (typeof value === 'string' ? value : undefined),
  composerDraftReferences: listOrNothing,
  messageQueue: listOrNothing,
  unsentMessages: listOrNothing,
  // The page only takes it away.
  turnFailure: value => (value === null ? null : undefined),
  // Null takes the reading away.
  contextUsage: value => (typeof value === 'object' ? value : undefined),
  hasSummary: flagOrNothing,
  editBatches: listOrNothing,
  lastSubmittedAt: normalizeOptionalTimestamp,
  pinned: flagOrNothing,
  archived: flagOrNothing,
  unread: flagOrNothing,
  empty: flagOrNothing,
};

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
    if (patch.workbench) state.sessionWorkbenchStates.set(sessionId, patch.workbench);
    const { summary: saved, written } = await sessions.changeSession(sessionId, stored =>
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
      remote.disable(sessionId);
      state.shellNotifications.get(sessionId)?.cancel();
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

function withKeptRows(patch: SessionUiStatePatch, { count, of }: KeptRows, stored: unknown) {
  // The rows would end up among others than those that the page means. It sends all of them then.
  if (!Array.isArray(stored) || stored.length !== of || !(count <= of)) {
    throw new Error('Another transcript is stored than the page knows.');
  }
  return { ...patch, chat: [...stored.slice(0, count), ...(patch.chat ?? [])] };
}

export function sanitizeSessionUiStatePatch(sent: unknown): SessionUiStatePatch {
  if (!isObject(sent)) return {};
  const fields = Object.entries(PATCH_FIELDS).map(([name, read]) => [name, read(sent[name])]);
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined));
}

function listOrNothing(value: unknown): any[] | undefined {
  return Array.isArray(value) ? value : undefined;
}

function flagOrNothing(value: unknown): boolean | undefined {
  return typeof value === 'boolean' ? value : undefined;
}
