import {
  beginsTurn,
  isLossMessage,
  type CanonicalMessage,
  type ToolCall,
} from '../../../protocol/conversation/messages.ts';
import { INTERRUPTED_CALL_ERROR, UNDECIDED_CALL_ERROR } from '../../../protocol/conversation/toolCalls.ts';
import { cutText, isObject, onOneLine } from '../../../protocol/values/values.ts';

// The log of a conversation's messages: one event a line, replayed from the top. It is the only
// stored copy of the messages, so whatever can be read of a damaged log is kept.

const SESSION_HISTORY_VERSION = 1;

const LOSS_TEXT =
  'A part of this conversation is missing, because the file with its history was damaged. What follows is all that is left of it. Ask the user when something that you need to know may have been said in the missing part.';

const REPLACE_REASONS = [
  'edit',
  'summary',
  'backend',
  'fork',
  'reset',
  'recovery',
  'compact',
  'sync',
] as const;
const TURN_STATUSES = ['started', 'completed', 'cancelled', 'error', 'interrupted'] as const;

export type HistoryReplaceReason = (typeof REPLACE_REASONS)[number];
export type HistoryTurnStatus = (typeof TURN_STATUSES)[number];
/** What the user typed for a message, when that was recorded. */
type DisplayText = string | undefined;
type HistoryMeta = Record<string, unknown>;

/** An event's own fields, in the order in which they are written. Messages are in their stored form. */
export type HistoryEventBody =
  | { type: 'message'; message: CanonicalMessage; turnId?: string; displayText?: string }
  | { type: 'update_message'; index: number; message: CanonicalMessage; turnId?: string }
  | {
      type: 'replace_messages';
      messages: CanonicalMessage[];
      reason: HistoryReplaceReason;
      displayTexts?: (string | null)[];
      turnId?: string;
    }
  | { type: 'turn'; status: HistoryTurnStatus; turnId: string }
  | { type: 'meta'; patch: HistoryMeta; turnId?: string };

export type HistoryEvent = HistoryEventBody & { v: 1; sessionId: string; seq: number; ts: string };

/** What a log says. Many share it, so nobody may change anything in it. */
export interface ReplayedHistory {
  eventCount: number;
  /** When the first and the last event were written. */
  beganAt?: string;
  changedAt?: string;
  messages: CanonicalMessage[];
  /** One entry for each message. */
  displayTexts: DisplayText[];
  /** 0 when no event was accepted. */
  lastSequence: number;
  hasInvalidSuffix: boolean;
  /** What lies behind the accepted lines is more than the half line that a cut-off write leaves. */
  losesWholeLines: boolean;
  /** It ends where a newer version of the application has written. */
  isNewer: boolean;
  interrupted: boolean;
  activeTurnId?: string;
  meta: HistoryMeta;
  /** So many messages at the beginning, all of them in whole turns, need no repair. Noted once that was found out: each
   *  turn begins with the question, and all that the log has got since is the turn before. */
  settledCount: number;
}

/** The same with the text that it was read from. */
interface ParsedSessionHistory {
  history: ReplayedHistory;
  /** The accepted lines, each with its line feed. */
  readonly validContent: string;
}

const EMPTY_HISTORY: ReplayedHistory = {
  eventCount: 0,
  messages: [],
  displayTexts: [],
  lastSequence: 0,
  hasInvalidSuffix: false,
  losesWholeLines: false,
  isNewer: false,
  interrupted: false,
  meta: {},
  settledCount: 0,
};

function isReplaceReason(value: unknown): value is HistoryReplaceReason {
  return (REPLACE_REASONS as readonly unknown[]).includes(value);
}

function isTurnStatus(value: unknown): value is HistoryTurnStatus {
  return (TURN_STATUSES as readonly unknown[]).includes(value);
}

export function createHistoryEvent(sessionId: string, seq: number, body: HistoryEventBody): HistoryEvent {
  return { ...body, v: SESSION_HISTORY_VERSION, sessionId, seq, ts: new Date().toISOString() };
}

/** Whether a parsed line can follow the event with this sequence number (0: it is the first one). */
function isValidHistoryEvent(
  value: unknown,
  expectedSessionId: string,
  previousSequence: number,
): value is HistoryEvent {
  if (!isObject(value) || value.v !== SESSION_HISTORY_VERSION || value.sessionId !== expectedSessionId) {
    return false;
  }
  const { seq, ts } = value;
  if (!Number.isInteger(seq) || (seq as number) <= previousSequence) return false;
  if (previousSequence > 0 && seq !== previousSequence + 1) return false;
  if (typeof ts !== 'string' || Number.isNaN(Date.parse(ts))) return false;

  switch (value.type) {
    case 'message':
      return isObject(value.message);
    case 'update_message':
      return Number.isInteger(value.index) && (value.index as number) >= 0 && isObject(value.message);
    case 'replace_messages':
      return (
        Array.isArray(value.messages) &&
        isReplaceReason(value.reason) &&
        (value.displayTexts === undefined || areDisplayTexts(value.displayTexts, value.messages.length))
      );
    case 'turn':
      return typeof value.turnId === 'string' && value.turnId !== '' && isTurnStatus(value.status);
    case 'meta':
      return isObject(value.patch);
    default:
      return false;
  }
}

/** Replays a log. The first line that can't be accepted ends it: what follows may build on what is lost. */
export function parseSessionHistory(raw: string, expectedSessionId: string): ParsedSessionHistory {
  const acceptedLines: string[] = [];
  const history = copyOf(EMPTY_HISTORY);

  for (let start = 0; start < raw.length;) {
    const lineFeed = raw.indexOf('\n', start);
    const end = lineFeed === -1 ? raw.length : lineFeed;
    const line = raw.slice(start, end).trim();
    start = end + 1;
    if (line === '') continue;

    const event = parseJson(line);
    if (
      !isValidHistoryEvent(event, expectedSessionId, history.lastSequence) ||
      (history.lastSequence === 0 && !canBeginLog(event)) ||
      (event.type === 'update_message' && event.index >= history.messages.length)
    ) {
      history.hasInvalidSuffix = true;
      history.losesWholeLines =
        lineFeed !== -1 || event !== undefined || !isCutOffWrite(line, history.lastSequence === 0);
      history.isNewer = isObject(event) && Number(event.v) > SESSION_HISTORY_VERSION;
      break;
    }

    acceptedLines.push(line);
    apply(withPlainTexts(event), history);
  }

  return {
    history,
    get validContent() {
      return acceptedLines.map(line => `${line}\n`).join('');
    },
  };
}

/** Earlier versions have stored whatever a service sent as the text of a message; nobody else expects that. */
function withPlainTexts(event: HistoryEvent): HistoryEvent {
  if ('message' in event) return { ...event, message: withPlainText(event.message) };
  return 'messages' in event ? { ...event, messages: event.messages.map(withPlainText) } : event;
}

function withPlainText(message: CanonicalMessage): CanonicalMessage {
  const text: unknown = message?.text;
  if (text === undefined || typeof text === 'string') return message;
  return { ...message, text: text === null ? '' : JSON.stringify(text) };
}

/** What a log says once these events follow. */
export function historyAfter(history: ReplayedHistory, events: HistoryEvent[]): ReplayedHistory {
  const next = copyOf(history);
  for (const event of events) apply(event, next);
  return next;
}

function apply(event: HistoryEvent, history: ReplayedHistory) {
  const { messages, displayTexts } = history;
  history.eventCount++;
  history.beganAt ??= event.ts;
  history.changedAt = event.ts;
  history.lastSequence = event.seq;
  switch (event.type) {
    case 'message':
      messages.push(event.message);
      displayTexts.push(typeof event.displayText === 'string' ? event.displayText : undefined);
      break;
    case 'update_message':
      messages[event.index] = event.message;
      if (event.index < history.settledCount) history.settledCount = 0;
      break;
    case 'replace_messages':
      history.displayTexts = event.displayTexts
        ? event.displayTexts.map(text => text ?? undefined)
        : reconcileDisplayTexts(messages, displayTexts, event.messages);
      history.messages = event.messages;
      history.settledCount = 0;
      break;
    case 'meta':
      history.meta = { ...history.meta, ...event.patch };
      break;
    case 'turn':
      if (event.status === 'started') history.activeTurnId = event.turnId;
      else if (event.turnId === history.activeTurnId) history.activeTurnId = undefined;
      history.interrupted = history.activeTurnId !== undefined;
      break;
  }
}

/** One whose lists may grow. */
function copyOf(history: ReplayedHistory): ReplayedHistory {
  return { ...history, messages: [...history.messages], displayTexts: [...history.displayTexts] };
}

/**
 * Keeps only tool calls with a result, and results with a call: services refuse a history with anything less. What
 * the model has said beside a call stays. A call id may come back in a later turn. Returns the given list when it is
 * whole.
 */
export function sanitizeProtocolHistory(messages: CanonicalMessage[]): CanonicalMessage[] {
  const kept: CanonicalMessage[] = [];
  const textByCallId = new Map<unknown, string | undefined>();

  for (let position = 0; position < messages.length;) {
    const message = messages[position++];
    // A list read from a damaged or foreign file can hold anything.
    if (!isObject(message) || message.role === 'tool') continue;
    if (beginsTurn(message)) textByCallId.clear();
    if (message.role !== 'assistant' || !Array.isArray(message.toolCalls) || message.toolCalls.length === 0) {
      kept.push(message);
      continue;
    }

    const callIds = message.toolCalls.map(call => call?.id);
    const isRepeated = callIds.some(id => textByCallId.has(id));
    const isStoredTwice = callIds.some(id => textByCallId.has(id) && textByCallId.get(id) === message.text);
    const unanswered = new Set(
      callIds.filter(
        (id, index) =>
          typeof id === 'string' &&
          id !== '' &&
          !isRepeated &&
          callIds.indexOf(id) === index &&
          callIds.lastIndexOf(id) === index,
      ),
    );
    const results: CanonicalMessage[] = [];
    while (messages[position]?.role === 'tool') {
      const result = messages[position++];
      if (unanswered.delete(result.toolCallId!)) results.push(result);
    }
    const answeredIds = new Set(results.map(({ toolCallId }) => toolCallId));
    for (const id of answeredIds) textByCallId.set(id, message.text);
    const reply =
      answeredIds.size === callIds.length
        ? message
        : withToolCalls(
            message,
            message.toolCalls.filter(call => answeredIds.has(call?.id)),
          );
    if (reply && !isStoredTwice) kept.push(reply, ...results);
  }
  const isWhole =
    kept.length === messages.length && kept.every((message, index) => message === messages[index]);
  return isWhole ? messages : kept;
}

/** The same while a turn runs: the latest calls may still get their results. */
export function sanitizeRunningHistory(messages: CanonicalMessage[]): CanonicalMessage[] {
  const open = findOpenExchange(messages);
  return [...sanitizeProtocolHistory(messages.slice(0, open)), ...messages.slice(open)];
}

/** The position of the message whose tool calls at the end of the list lack results; else the list's length. */
export function findOpenExchange(messages: CanonicalMessage[]): number {
  const position = messages.findLastIndex(message => message?.role !== 'tool');
  const { role, toolCalls } = messages[position] ?? {};
  const results = messages.slice(position + 1);
  const isOpen =
    role === 'assistant' &&
    Array.isArray(toolCalls) &&
    toolCalls.some(call => !results.some(({ toolCallId }) => toolCallId === call?.id));
  return isOpen ? position : messages.length;
}

/**
 * The messages as they can be sent and shown. When the application has ended in the middle of tool calls, these say so:
 * the model has to know that a command may have done a part of its work.
 */
export function loadableMessages(history: ReplayedHistory): CanonicalMessage[] {
  const { messages, interrupted, settledCount } = history;
  if (!interrupted) {
    const latest = messages.slice(settledCount);
    const kept = sanitizeProtocolHistory(latest);
    if (kept !== latest) return [...messages.slice(0, settledCount), ...kept];
    history.settledCount = Math.max(messages.findLastIndex(beginsTurn), 0);
    return messages;
  }
  return afterInterruption(messages);
}

/** The messages of a turn in whose middle the application has ended, with what is known of its open tool calls. */
export function afterInterruption(messages: CanonicalMessage[]): CanonicalMessage[] {
  const undecided = messages[findOpenExchange(messages)]?.localMeta?.undecidedCallIds ?? [];
  const missing = resultsOfOpenCalls(messages, id =>
    undecided.includes(id) ? UNDECIDED_CALL_ERROR : INTERRUPTED_CALL_ERROR,
  );
  return sanitizeProtocolHistory(missing.length > 0 ? [...messages, ...missing] : messages);
}

/** Results for the latest tool calls that nobody will carry out any more. */
export function resultsOfOpenCalls(
  messages: CanonicalMessage[],
  errorOf: (callId: string) => string,
): CanonicalMessage[] {
  const open = findOpenExchange(messages);
  const results = messages.slice(open + 1);
  return (messages[open]?.toolCalls ?? [])
    .filter(call => !results.some(({ toolCallId }) => toolCallId === call?.id))
    .map(call => ({
      role: 'tool',
      text: JSON.stringify({ error: errorOf(call?.id) }),
      toolCallId: call?.id,
      toolName: call?.function?.name,
    }));
}

/** Reasoning only makes sense to the service together with the exact calls that it led to. */
function withToolCalls(message: CanonicalMessage, calls: ToolCall[]): CanonicalMessage | null {
  const { toolCalls: _calls, reasoningItems: _reasoning, ...reply } = message;
  if (calls.length > 0) return { ...reply, toolCalls: calls };
  return reply.text?.trim() || reply.images?.length ? reply : null;
}

/** Carries display texts over to a new list: unchanged messages keep theirs, each used once and in order. */
export function reconcileDisplayTexts(
  previousMessages: CanonicalMessage[],
  previousDisplayTexts: DisplayText[],
  nextMessages: CanonicalMessage[],
): DisplayText[] {
  if (nextMessages === previousMessages) return previousDisplayTexts;
  if (previousDisplayTexts.every(text => text === undefined)) return nextMessages.map(() => undefined);

  // The positions of each text, last one first, so that those already passed can be popped.
  const positionsByJson = new Map<string, number[]>();
  for (let position = previousMessages.length - 1; position >= 0; position--) {
    const json = JSON.stringify(previousMessages[position]);
    const positions = positionsByJson.get(json);
    if (positions) positions.push(position);
    else positionsByJson.set(json, [position]);
  }

  let searchFrom = 0;
  return nextMessages.map(message => {
    const positions = positionsByJson.get(JSON.stringify(message));
    while (positions?.length && positions.at(-1)! < searchFrom) positions.pop();
    const position = positions?.pop();
    if (position === undefined) return undefined;
    searchFrom = position + 1;
    return previousDisplayTexts[position];
  });
}

/** The title that a log records at its first turn, from what the user typed. */
export function buildHistoryTitle(text: string): string {
  const firstLine = text.split('\n').find(line => line.trim() !== '') ?? '';
  const title = onOneLine(firstLine);
  if (title === '') return 'Recovered Chat';
  return title.length <= 48 ? title : `${cutText(title, 45)}...`;
}

/** The few events that say the same as a whole log; their numbers go on from its last one. */
export function compactedHistory(
  sessionId: string,
  history: ReplayedHistory,
  preserveMeta: boolean,
): HistoryEvent[] {
  const { messages, displayTexts, meta, activeTurnId: turnId } = history;
  const bodies: HistoryEventBody[] = [
    {
      type: 'replace_messages',
      messages,
      reason: 'compact',
      displayTexts: displayTexts.map(text => text ?? null),
      turnId,
    },
  ];
  if (preserveMeta && Object.keys(meta).length > 0) bodies.push({ type: 'meta', patch: meta, turnId });
  if (turnId !== undefined) bodies.push(turnStart(turnId));
  return bodies.map((body, index) => createHistoryEvent(sessionId, history.lastSequence + 1 + index, body));
}

export function turnStart(turnId: string): HistoryEventBody {
  return { type: 'turn', status: 'started', turnId };
}

/**
 * What is left of a damaged log. Its first message stands for all that is missing, as a summary does, so that the model
 * knows of the gap and nobody takes the rest for the whole conversation.
 */
export function withLossNoted(
  history: ReplayedHistory,
  damagedFile: string,
  lostSequence: number,
): ReplayedHistory {
  const isNoted = history.messages.some(isLossMessage);
  const text = `<conversation_summary>\n${LOSS_TEXT}\n</conversation_summary>`;
  const note: CanonicalMessage = {
    role: 'system',
    text,
    meta: { kind: 'conversation_summary' },
    localMeta: { damagedFile },
  };
  return {
    ...history,
    messages: isNoted ? history.messages : [note, ...history.messages],
    displayTexts: isNoted ? history.displayTexts : [undefined, ...history.displayTexts],
    // What follows must not have the numbers of what is lost, or the next loading would find the same loss again.
    lastSequence: Math.max(history.lastSequence, lostSequence),
    // Whether that turn has ended is among what is lost.
    interrupted: false,
    activeTurnId: undefined,
    settledCount: 0,
  };
}

/** Instructions to the model are made anew for each request; of system messages only summaries are history. */
export function isStoredHistoryMessage(message: CanonicalMessage): boolean {
  return message.role !== 'system' || message.meta?.kind === 'conversation_summary';
}

/** Where the log keeps a message of this list: its position without the messages that are never stored. */
export function storedHistoryIndex(messages: CanonicalMessage[], index: number): number {
  let storedIndex = index;
  for (let position = 0; position < Math.min(index, messages.length); position++) {
    if (!isStoredHistoryMessage(messages[position])) storedIndex--;
  }
  return storedIndex;
}

/** Whether a last line without an end can be what a crash leaves: a part of an event, or space that was never written. */
function isCutOffWrite(line: string, isFirst: boolean) {
  if (/^\0+$/.test(line)) return true;
  // A whole history at the beginning was written in one piece, so the rest of it has been there.
  if (isFirst && line.startsWith('{"type":"replace_messages"')) return false;
  const start = '{"type":"';
  return line.startsWith(start) || start.startsWith(line);
}

function canBeginLog(event: HistoryEvent) {
  // A compacted log begins wherever the old one ended.
  return event.seq === 1 || (event.type === 'replace_messages' && event.reason === 'compact');
}

function areDisplayTexts(value: unknown, length: number) {
  return (
    Array.isArray(value) &&
    value.length === length &&
    value.every(text => text === null || typeof text === 'string')
  );
}

function parseJson(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}
