import { isChatMode, normalizeMode, type DesktopSession, type TurnFailure } from './conversation.ts';
import type { CanonicalMessage } from './messages.ts';
import { isPlaceholderTitle } from './sidebarEntries.ts';
import { textOf, trimmedText } from '../values/values.ts';
import { normalizeStoredWorkbenchState, sanitizeWorkbenchState } from '../workspace/workbench.ts';

/** A conversation's record as it was stored: perhaps long ago, damaged or edited by hand. */
type StoredFields = Record<string, unknown>;

/**
 * Who decides about a field while a run and the page both have the conversation.
 * - "run": what a run saves. The page takes it.
 * - "page": what the page shows. A run never writes over it.
 * - "writing": the same, and the user has written it: the page keeps it until it is stored.
 * - "sending": the same, but it leaves the conversation when its turn begins, so that the page takes what is stored.
 */
type Owner = 'run' | 'page' | 'writing' | 'sending';

/**
 * When the page sends what it has changed.
 * - "atOnce": whoever changes it sends it.
 * - "watched": the page's saver sees the change, and sends it with what else changes shortly.
 */
type Sending = 'atOnce' | 'watched';

type ConversationField<Value> = {
  /** Its name in the record, when that is another; null when it isn't stored there. */
  storedAs?: string | null;
  owner: Owner;
  /** What is usable of the stored value. */
  read(stored: unknown, record: StoredFields, messages: CanonicalMessage[]): Value;
} & (
  | { fromPage?: undefined; sent?: undefined }
  | {
      /** For what the page may change by itself: what is stored of the sent value; undefined when it is of no use. */
      fromPage(value: any): Value | undefined;
      sent: Sending;
    }
);

/** All fields of a conversation, in the order in which they are stored. */
export const CONVERSATION_FIELDS = {
  id: { owner: 'run', read: id => id as string },
  title: { owner: 'run', read: textOf },
  workspaceRoot: { owner: 'run', read: textOf },
  projectRoot: { owner: 'run', read: (root, { workspaceRoot }) => textOf(root) || textOf(workspaceRoot) },
  workspaceKind: { owner: 'run', read: kind => (kind === 'worktree' ? 'worktree' : 'local') },
  workspaceName: { owner: 'run', read: textOrNothing },
  createdAt: { owner: 'run', read: (time, { updatedAt }) => textOf(time) || toIsoTimestamp(updatedAt) },
  updatedAt: { owner: 'run', read: toIsoTimestamp },
  lastSubmittedAt: {
    owner: 'run',
    read: normalizeOptionalTimestamp,
    fromPage: normalizeOptionalTimestamp,
    sent: 'atOnce',
  },
  legacyRecencyAt: {
    owner: 'run',
    read: (_time, record, messages) => legacyRecencyOf(record, messages.length),
  },
  model: {
    owner: 'run',
    read: model => textOf(model) || 'auto',
    fromPage: model => trimmedText(model) || undefined,
    sent: 'watched',
  },
  codexConnection: { owner: 'run', read: textOrNothing },
  orvanteelGoogle: { owner: 'run', read: flagOrNothing },
  mode: {
    storedAs: 'agent',
    owner: 'run',
    read: normalizeMode,
    fromPage: mode => (isChatMode(mode) ? mode : undefined),
    sent: 'watched',
  },
  yolo: { owner: 'run', read: Boolean },
  // They lie in the history log; the record only counts them.
  messages: { storedAs: 'messageCount', owner: 'run', read: (_count, _record, messages) => messages },
  chat: { owner: 'page', read: listOrEmpty, fromPage: listOrNothing, sent: 'watched' },
  tabs: { owner: 'writing', read: listOrEmpty, fromPage: listOrNothing, sent: 'watched' },
  workbench: {
    owner: 'page',
    read: normalizeStoredWorkbenchState,
    fromPage: sanitizeWorkbenchState,
    sent: 'watched',
  },
  images: { owner: 'writing', read: listOrEmpty, fromPage: listOrNothing, sent: 'watched' },
  composerDraftText: { owner: 'writing', read: textOf, fromPage: textOrNothing, sent: 'watched' },
  composerDraftReferences: { owner: 'writing', read: listOrEmpty, fromPage: listOrNothing, sent: 'watched' },
  messageQueue: { owner: 'writing', read: listOrEmpty, fromPage: listOrNothing, sent: 'watched' },
  unsentMessages: { owner: 'sending', read: listOrNothing, fromPage: listOrNothing, sent: 'atOnce' },
  turnFailure: {
    owner: 'run',
    read: failure => (isTurnFailure(failure) ? failure : undefined),
    // The page only takes it away.
    fromPage: failure => (failure === null ? null : undefined),
    sent: 'atOnce',
  },
  brokenReply: { owner: 'run', read: textOrNothing },
  contextUsage: {
    owner: 'run',
    read: usage => (usage as DesktopSession['contextUsage']) ?? null,
    // Null takes the reading away.
    fromPage: usage => (typeof usage === 'object' ? usage : undefined),
    sent: 'atOnce',
  },
  hasSummary: { owner: 'run', read: flagOrNothing, fromPage: flagOrNothing, sent: 'watched' },
  editBatches: { owner: 'page', read: listOrEmpty, fromPage: listOrNothing, sent: 'atOnce' },
  pinned: { owner: 'page', read: flagOrNothing, fromPage: flagOrNothing, sent: 'atOnce' },
  archived: { owner: 'page', read: Boolean, fromPage: flagOrNothing, sent: 'atOnce' },
  unread: { owner: 'page', read: Boolean, fromPage: flagOrNothing, sent: 'atOnce' },
  empty: { owner: 'run', read: flagOrNothing, fromPage: flagOrNothing, sent: 'watched' },
  persisted: { storedAs: null, owner: 'run', read: () => true },
  interrupted: {
    storedAs: null,
    owner: 'run',
    read: (_interrupted, { interrupted }) => Boolean(interrupted),
  },
} satisfies { [Field in keyof DesktopSession]-?: ConversationField<DesktopSession[Field]> };

/** The same without the type of each. */
export const conversationFields: readonly (ConversationField<unknown> & {
  name: keyof DesktopSession;
  storedAs: string | null;
})[] = Object.entries<ConversationField<unknown>>(CONVERSATION_FIELDS).map(([name, field]) => ({
  ...field,
  name: name as keyof DesktopSession,
  storedAs: field.storedAs === undefined ? name : field.storedAs,
}));

type Fields = typeof CONVERSATION_FIELDS;
type FieldsWith<Property> = {
  [Field in keyof Fields]: Fields[Field] extends Property ? Field : never;
}[keyof Fields];

/** What the page changes of a conversation by itself. */
export type SessionUiStatePatch = Partial<Pick<DesktopSession, FieldsWith<{ fromPage: unknown }>>>;

/** What the page's saver has to look at. */
export type WatchedFields = {
  [Field in FieldsWith<{ sent: 'watched' }>]: SessionUiStatePatch[Field];
};

export const fieldsOwnedBy = <Kind extends Owner>(...owners: Kind[]) =>
  conversationFields
    .filter(({ owner }) => (owners as Owner[]).includes(owner))
    .map(({ name }) => name as FieldsWith<{ owner: Kind }>);

export function toIsoTimestamp(milliseconds: unknown): string {
  const date = new Date(typeof milliseconds === 'number' ? milliseconds : NaN);
  return (Number.isNaN(date.getTime()) ? new Date() : date).toISOString();
}

export function normalizeOptionalTimestamp(value: unknown): string | undefined {
  const time = timeOf(value);
  return Number.isNaN(time) ? undefined : new Date(time).toISOString();
}

/** Conversations from before submission times were kept stay where their last change had put them. */
export function legacyRecencyOf(record: StoredFields, messageCount: number): string | undefined {
  const stored = normalizeOptionalTimestamp(record.legacyRecencyAt);
  if (stored) return stored;
  return hasLegacyRecency(record, messageCount) ? toIsoTimestamp(record.updatedAt) : undefined;
}

export function hasLegacyRecency(
  { lastSubmittedAt, title }: { lastSubmittedAt?: unknown; title?: unknown },
  messageCount: number,
): boolean {
  if (normalizeOptionalTimestamp(lastSubmittedAt)) return false;
  return messageCount > 0 || !isPlaceholderTitle(title);
}

export function timeOf(value: unknown): number {
  return typeof value === 'string' ? Date.parse(value) : NaN;
}

function textOrNothing(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

function flagOrNothing(value: unknown): boolean | undefined {
  return typeof value === 'boolean' ? value : undefined;
}

function listOrNothing(value: unknown): any[] | undefined {
  return Array.isArray(value) ? value : undefined;
}

function listOrEmpty(value: unknown): any[] {
  return Array.isArray(value) ? value : [];
}

function isTurnFailure(value: unknown): value is TurnFailure {
  return typeof Object(value).message === 'string';
}
