import type { DesktopSession } from '../../../protocol/conversation/conversation.ts';
import {
  conversationFields,
  hasLegacyRecency,
  legacyRecencyOf,
  timeOf,
} from '../../../protocol/conversation/conversationFields.ts';
import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import { objectsIn } from '../../../protocol/values/values.ts';
import { buildHistoryTitle, isStoredHistoryMessage, type ReplayedHistory } from './historyLog.ts';
import type { StoredSessionRecord } from './stateFiles.ts';

/** The fields of a conversation that can change without its history. */
export type SessionFields = Partial<
  Omit<DesktopSession, 'id' | 'projectRoot' | 'createdAt' | 'messages' | 'persisted' | 'interrupted'>
>;

/** The record's fields, in the order in which they are stored. */
const RECORD_FIELDS = conversationFields.flatMap(({ storedAs }) => storedAs ?? []);

/** What a run never writes over. */
const PAGE_FIELDS = conversationFields.filter(({ owner }) => owner !== 'run');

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
  const fields = conversationFields.map(({ name, storedAs, read }) => [
    name,
    read(storedAs === null ? undefined : record[storedAs], record, messages),
  ]);
  return Object.fromEntries(fields);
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
  const kept = PAGE_FIELDS.filter(({ name, fromPage }) => fromPage?.(stored[name]) !== undefined).map(
    ({ name }) => [name, stored[name]],
  );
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

function toNumericTimestamp(value: string) {
  const time = timeOf(value);
  return Number.isNaN(time) ? Date.now() : time;
}

function latestTimestamp(left: unknown, right: unknown) {
  if (Number.isNaN(timeOf(left))) return Number.isNaN(timeOf(right)) ? undefined : right;
  return timeOf(right) > timeOf(left) ? right : left;
}

function hasConversationSummary(messages: CanonicalMessage[]) {
  return messages.some(message => message.meta?.kind === 'conversation_summary');
}

function inStoredOrder(record: StoredSessionRecord): StoredSessionRecord {
  const ordered: StoredSessionRecord = { id: record.id };
  for (const name of RECORD_FIELDS) if (record[name] !== undefined) ordered[name] = record[name];
  return ordered;
}

function textOr(value: unknown, other: string) {
  return typeof value === 'string' ? value : other;
}
