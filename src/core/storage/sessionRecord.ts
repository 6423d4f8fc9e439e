import type { DesktopSession, TurnFailure } from '../../protocol/conversation.ts';
import { normalizeMode } from '../../protocol/conversation.ts';
import type { CanonicalMessage } from '../../protocol/messages.ts';
import { isPlaceholderTitle } from '../../protocol/sessionSummaries.ts';
import { normalizeStoredWorkbenchState } from '../../protocol/workbench.ts';
import { objectsIn } from '../../protocol/values.ts';
import { buildHistoryTitle, isStoredHistoryMessage, type ReplayedHistory } from './historyLog.ts';
import type { StoredSessionRecord } from './stateFiles.ts';

/** The fields of a conversation that can change without its history. */
export type SessionFields = Partial<
  Omit<DesktopSession, 'id' | 'projectRoot' | 'createdAt' | 'messages' | 'persisted' | 'interrupted'>
>;

/** The record's fields, in the order in which they are stored. */
const RECORD_FIELDS = [
  'id',
  'title',
  'workspaceRoot',
  'projectRoot',
  'workspaceKind',
  'workspaceName',
  'createdAt',
  'updatedAt',
  'lastSubmittedAt',
  'legacyRecencyAt',
  'model',
  'codexConnection',
  'orvanteelGoogle',
  'agent',
  'yolo',
  'messageCount',
  'chat',
  'tabs',
  'workbench',
  'images',
  'composerDraftText',
  'composerDraftReferences',
  'messageQueue',
  'unsentMessages',
  'turnFailure',
  'contextUsage',
  'hasSummary',
  'editBatches',
  'pinned',
  'archived',
  'unread',
  'empty',
];

/** What the page shows and edits, and the main process only stores. */
const PAGE_FIELDS: Record<string, (value: unknown) => boolean> = {
  chat: Array.isArray,
  tabs: Array.isArray,
  workbench: Boolean,
  images: Array.isArray,
  composerDraftText: isText,
  composerDraftReferences: Array.isArray,
  messageQueue: Array.isArray,
  unsentMessages: Array.isArray,
  editBatches: Array.isArray,
  pinned: isBoolean,
  archived: isBoolean,
  unread: isBoolean,
};

/** The stored form of a conversation. Its messages are stored apart, in the history log. */
export function toRecord(session: DesktopSession): StoredSessionRecord {
  const { mode, messages, persisted, interrupted, ...fields } = session;
  return inStoredOrder({
    ...fields,
    updatedAt: toNumericTimestamp(session.updatedAt),
    legacyRecencyAt:
      session.legacyRecencyAt ?? (hasLegacyRecency(session, messages.length) ? session.updatedAt : undefined),
    agent: mode,
    messageCount: messages.filter(isStoredHistoryMessage).length,
    turnFailure: session.turnFailure ?? undefined,
    contextUsage: session.contextUsage ?? undefined,
    hasSummary: session.hasSummary ?? hasConversationSummary(messages),
    empty: session.empty ?? messages.length === 0,
  });
}

/** A conversation from its record, which may be old, damaged or edited by hand. */
export function fromRecord(record: StoredSessionRecord, messages: CanonicalMessage[]): DesktopSession {
  const workspaceRoot = textOr(record.workspaceRoot, '');
  const updatedAt = toIsoTimestamp(record.updatedAt);
  const session: DesktopSession = {
    id: record.id,
    workspaceRoot,
    projectRoot: textOr(record.projectRoot, '') || workspaceRoot,
    workspaceKind: record.workspaceKind === 'worktree' ? 'worktree' : 'local',
    workspaceName: optional(record.workspaceName, isText),
    title: textOr(record.title, ''),
    model: textOr(record.model, '') || 'auto',
    codexConnection: optional(record.codexConnection, isText),
    orvanteelGoogle: optional(record.orvanteelGoogle, isBoolean),
    mode: normalizeMode(record.agent),
    yolo: Boolean(record.yolo),
    createdAt: textOr(record.createdAt, '') || updatedAt,
    updatedAt,
    lastSubmittedAt: normalizeOptionalTimestamp(record.lastSubmittedAt),
    legacyRecencyAt: legacyRecencyOf(record, messages.length),
    messages,
    chat: listOrEmpty(record.chat),
    tabs: listOrEmpty(record.tabs),
    workbench: normalizeStoredWorkbenchState(record.workbench),
    images: listOrEmpty(record.images),
    composerDraftText: textOr(record.composerDraftText, ''),
    composerDraftReferences: listOrEmpty(record.composerDraftReferences),
    messageQueue: listOrEmpty(record.messageQueue),
    unsentMessages: optional(record.unsentMessages, Array.isArray),
    turnFailure: optional(record.turnFailure, isTurnFailure),
    contextUsage: (record.contextUsage as DesktopSession['contextUsage']) ?? null,
    hasSummary: optional(record.hasSummary, isBoolean),
    editBatches: listOrEmpty(record.editBatches),
    pinned: optional(record.pinned, isBoolean),
    archived: Boolean(record.archived),
    unread: Boolean(record.unread),
    empty: optional(record.empty, isBoolean),
    persisted: true,
    interrupted: Boolean(record.interrupted),
  };
  return session;
}

/** The stored record with some of its fields changed. */
export function withFields(stored: StoredSessionRecord, fields: SessionFields): StoredSessionRecord {
  const { mode, ...others } = fields;
  const changed: StoredSessionRecord = { ...stored, ...others };
  if (mode !== undefined) changed.agent = mode;
  if (fields.updatedAt !== undefined) changed.updatedAt = toNumericTimestamp(fields.updatedAt);
  if (fields.contextUsage === null) changed.contextUsage = undefined;
  if (fields.turnFailure === null) changed.turnFailure = undefined;
  return withStoredTimes(changed, stored);
}

/** A record written over the stored one, with the fields that belong to the page as they are stored. */
export function withStoredPageFields(
  record: StoredSessionRecord,
  stored: StoredSessionRecord,
): StoredSessionRecord {
  const kept = Object.entries(PAGE_FIELDS)
    .filter(([name, isUsable]) => isUsable(stored[name]))
    .map(([name]) => [name, stored[name]]);
  return { ...record, ...Object.fromEntries(kept) };
}

/** What the user may have chosen anew since the turn began that this record was written for. */
export function withStoredChoices(
  record: StoredSessionRecord,
  stored: StoredSessionRecord,
): StoredSessionRecord {
  const { model = record.model, agent = record.agent } = stored;
  // How full the context is was measured with the model of the turn.
  const contextUsage = model === record.model ? record.contextUsage : stored.contextUsage;
  return { ...record, model, agent, contextUsage };
}

/** The record of a conversation that has only its log, and what its project remembers of it. */
export function rebuiltRecord(
  id: string,
  { messages, displayTexts, meta, beganAt, changedAt }: ReplayedHistory,
  remembered: Partial<StoredSessionRecord>,
): StoredSessionRecord {
  const firstAsk = messages.findIndex(({ role }) => role === 'user');
  const title = textOr(meta.title, '') || buildHistoryTitle(displayTexts[firstAsk] ?? '') || 'Recovered Chat';
  return inStoredOrder({
    title,
    createdAt: beganAt,
    updatedAt: toNumericTimestamp(changedAt ?? ''),
    ...remembered,
    id,
    messageCount: messages.length,
    hasSummary: hasConversationSummary(messages),
    empty: messages.length === 0,
  });
}

/**
 * Whether the log lacks events that it had when the record was stored. Their numbers only rise, whatever becomes of the
 * messages; the transcript can't tell, since it follows the history later or not at all.
 */
export function hasLostMessages(record: StoredSessionRecord, history: ReplayedHistory): boolean {
  const historySequence = historySequenceOf(record);
  if (historySequence > 0) return history.lastSequence < historySequence;
  // An old record only counts, and may not know that a summary has taken the place of many messages.
  const { messages } = history;
  if (hasConversationSummary(messages)) return false;
  const askCount = objectsIn(record.chat).filter(({ type }) => type === 'ask').length;
  const userCount = messages.filter(({ role }) => role === 'user').length;
  // It is stored before the message, so a crash can leave it one ahead.
  return askCount > userCount && messageCountOf(record) > messages.length + 1;
}

/** The number of the last event that the history log had when the record was stored; 0 when that isn't known. */
export function historySequenceOf({ historySequence }: StoredSessionRecord): number {
  return typeof historySequence === 'number' ? historySequence : 0;
}

/** The last submission never moves back, and the recency of an old conversation stays as first found. */
export function withStoredTimes(
  record: StoredSessionRecord,
  stored: StoredSessionRecord,
): StoredSessionRecord {
  return inStoredOrder({
    ...record,
    lastSubmittedAt: latestTimestamp(record.lastSubmittedAt, stored.lastSubmittedAt),
    legacyRecencyAt: legacyRecencyOf(stored, messageCountOf(stored)) ?? record.legacyRecencyAt,
  });
}

export function messageCountOf(record: StoredSessionRecord): number {
  return typeof record.messageCount === 'number' ? record.messageCount : 0;
}

export function toIsoTimestamp(milliseconds: unknown): string {
  const date = new Date(typeof milliseconds === 'number' ? milliseconds : NaN);
  return (Number.isNaN(date.getTime()) ? new Date() : date).toISOString();
}

export function normalizeOptionalTimestamp(value: unknown): string | undefined {
  const time = timeOf(value);
  return Number.isNaN(time) ? undefined : new Date(time).toISOString();
}

function toNumericTimestamp(value: string) {
  const time = timeOf(value);
  return Number.isNaN(time) ? Date.now() : time;
}

function latestTimestamp(left: unknown, right: unknown) {
  if (Number.isNaN(timeOf(left))) return Number.isNaN(timeOf(right)) ? undefined : right;
  return timeOf(right) > timeOf(left) ? right : left;
}

/** Conversations from before submission times were kept stay where their last change had put them. */
function legacyRecencyOf(record: StoredSessionRecord, messageCount: number) {
  const stored = normalizeOptionalTimestamp(record.legacyRecencyAt);
  if (stored) return stored;
  return hasLegacyRecency(record, messageCount) ? toIsoTimestamp(record.updatedAt) : undefined;
}

function hasLegacyRecency(fields: StoredSessionRecord | DesktopSession, messageCount: number) {
  if (normalizeOptionalTimestamp(fields.lastSubmittedAt)) return false;
  return messageCount > 0 || !isPlaceholderTitle(fields.title);
}

function hasConversationSummary(messages: CanonicalMessage[]) {
  return messages.some(message => message.meta?.kind === 'conversation_summary');
}

function inStoredOrder(record: StoredSessionRecord): StoredSessionRecord {
  const ordered: StoredSessionRecord = { id: record.id };
  for (const name of RECORD_FIELDS) if (record[name] !== undefined) ordered[name] = record[name];
  return ordered;
}

function timeOf(value: unknown) {
  return typeof value === 'string' ? Date.parse(value) : NaN;
}

function listOrEmpty<Item>(value: unknown): Item[] {
  return Array.isArray(value) ? value : [];
}

function textOr(value: unknown, other: string) {
  return isText(value) ? value : other;
}

function optional<Value>(value: unknown, isUsable: (value: unknown) => value is Value) {
  return isUsable(value) ? value : undefined;
}

function isTurnFailure(value: unknown): value is TurnFailure {
  return isText((value as TurnFailure | null | undefined)?.message);
}

function isText(value: unknown): value is string {
  return typeof value === 'string';
}

function isBoolean(value: unknown): value is boolean {
  return typeof value === 'boolean';
}
