/*
 * Supplies the inputs of transcript tests and a short written form of their outcome. One step
 * description can be turned into history messages, a call and its result, or into live events, a
 * request and its result, so both routes can be fed from the same object. Events are folded one
 * after another into a live transcript, whose rows are then written out as strings to compare.
 */
import type { ChatEvent } from '../../protocol/conversation/chatEvent.ts';
import type { CanonicalMessage } from '../../protocol/conversation/messages.ts';
import type { ActivityItem, LiveTranscript, TranscriptRow } from './types.ts';
import { applyChatEvent } from './liveTranscript.ts';

// For the tests of this folder: short ways to write down messages, events and rows.

export const conversationId = 'c1';

export const user = (text: string, more: Partial<CanonicalMessage> = {}): CanonicalMessage => ({
  role: 'user',
  text,
  ...more,
});

export const reply = (text: string, more: Partial<CanonicalMessage> = {}): CanonicalMessage => ({
  role: 'assistant',
  text,
  ...more,
});

export const summary: CanonicalMessage = {
  role: 'system',
  text: 'What was said before.',
  meta: { kind: 'conversation_summary' },
};

/** An assistant message with these calls. */
export const calls = (...steps: Pick<Step, 'id' | 'tool' | 'args'>[]): CanonicalMessage => ({
  role: 'assistant',
  toolCalls: steps.map(({ id, tool, args }) => ({
    id,
    type: 'function',
    function: { name: tool, arguments: JSON.stringify(args) },
  })),
});

/**
 * The answer travels as JSON text, `{}` when the step has none. `callKey` and `fileEdit` appear in
 * `localMeta` only when given; a `fileEdit` of null is still written, as just undefined leaves it
 * out.
 */
export const toolResult = ({ id, callKey, tool, result, fileEdit }: Step): CanonicalMessage => ({
  role: 'tool',
  toolCallId: id,
  toolName: tool,
  text: JSON.stringify(result ?? {}),
  localMeta: { ...(callKey && { callKey }), ...(fileEdit !== undefined && { fileEdit }) },
});

export interface Step {
  id: string;
  /**
   * Events fall back to `id` when this is missing; `toolResult` leaves the key out instead.
   */
  callKey?: string;
  tool: string;
  args: Record<string, unknown>;
  result?: Record<string, unknown>;
  fileEdit?: unknown;
}

/** An event without its conversation. */
type EventFields = ChatEvent extends infer Event
  ? Event extends unknown
    ? Omit<Event, 'sessionId'>
    : never
  : never;

/**
 * `EventFields` applies Omit to each event type by itself, which keeps the fields that belong to
 * each `type`. Omit over the whole union would leave only the fields they share.
 */
export const event = (fields: EventFields) => ({ sessionId: conversationId, ...fields }) as ChatEvent;
export const token = (delta: string) => event({ type: 'token', delta });
export const status = (message: string) => event({ type: 'status', message });
export const reasoning = (delta: string, done = false) => event({ type: 'reasoning', delta, done });
export const runStarted = event({ type: 'run_started', requestId: 'r1' });

export const request = ({ id, callKey = id, tool, args }: Step) =>
  event({
    type: 'tool_request',
    callKey,
    toolId: `request-${id}`,
    toolCallId: id,
    tool,
    args,
    assistantTextStreamed: true,
  });

/**
 * Derives its ids just as `request` does, so both events name one call: a step with id `1` has the
 * `toolId` `request-1` in both.
 */
export const result = ({ id, callKey = id, tool, args, result: answer = {} }: Step) =>
  event({
    type: 'tool_result',
    callKey,
    toolId: `request-${id}`,
    toolCallId: id,
    tool,
    args,
    result: { toolId: `request-${id}`, result: answer },
  });

/**
 * Passing an earlier outcome as `from` goes on from there, so a test can look at the rows midway.
 */
export function play(events: ChatEvent[], from: LiveTranscript = { rows: [] }): LiveTranscript {
  return events.reduce((live, each) => applyChatEvent(live, each, 'demo'), from);
}

/** The rows as a reader sees them, a line each. A star marks what still goes on. */
export const outline = (rows: TranscriptRow[]) => rows.map(describeRow);

function describeRow(row: TranscriptRow): string {
  switch (row.type) {
    case 'tool_activity': {
      const items = row.items.map(describeItem).join(', ');
      // Outside exploration only a failure is told; a step that runs and one that is done read
      // alike.
      if (row.group !== 'explore') return `${row.status === 'failed' ? 'failed ' : ''}step [${items}]`;
      return `group ${row.status} [${items}]`;
    }
    case 'llm_message':
    case 'reasoning':
    case 'plan_stream':
      return `${row.type}${row.streaming ? '*' : ''} ${row.text}`;
    case 'status':
      return `status${row.loading ? '*' : ''} ${row.text}`;
    case 'terminal_command':
      return `${row.status} $ ${row.command}`;
    case 'tool_card':
      return `${row.tool} ${row.status}`;
    case 'file_edit_progress':
      return `edit ${row.filePath} ${row.status}`;
    case 'diff':
      return `diff ${row.filePath}`;
    case 'plan_created':
      return `plan ${row.approvalStatus}`;
    case 'plan_question':
      return `question ${row.questions.map(({ prompt }) => prompt).join()}`;
    // Asks and notices end up here, as in `ask one`.
    default:
      return `${row.type} ${row.text}`;
  }
}

/**
 * A streaming item `Read a.ts` gives `Read a.ts*`; with the error `gone` and no streaming it gives
 * `Read a.ts (gone)`.
 */
const describeItem = ({ label, error, text, streaming }: ActivityItem) =>
  `${label}${text ? ` "${text}"` : ''}${streaming ? '*' : ''}${error ? ` (${error})` : ''}`;
