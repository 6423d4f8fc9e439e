import type { ChatEvent } from '../../protocol/chatEvent.ts';

type RunStarted = Extract<ChatEvent, { type: 'run_started' }>;

/** The conversation itself tells the rest when it is loaded. */
const RETOLD = new Set<ChatEvent['type']>([
  'user_message',
  'token',
  'reasoning',
  'retry_reset',
  'status',
  'tool_request',
  'tool_result',
  'tool_activity',
  'file_edit',
  'file_edit_progress',
  'assistant_message',
  'limit',
  'error',
]);

/**
 * What the running turns have told so far, by conversation. A window that opens meanwhile hears it again, so that it
 * knows as much as one that was there from the beginning: the words of an unfinished reply are nowhere else.
 */
export class RunEvents {
  readonly #eventsById = new Map<string, ChatEvent[]>();

  begin(started: RunStarted) {
    this.#eventsById.set(started.sessionId, [started]);
  }

  add(event: ChatEvent) {
    const events = this.#eventsById.get(event.sessionId);
    if (event.type === 'run_stopped') this.#eventsById.delete(event.sessionId);
    if (!events || !RETOLD.has(event.type)) return;
    const joined = join(events.at(-1)!, event);
    if (joined) events[events.length - 1] = joined;
    else events.push({ ...event, toldAt: Date.now() });
  }

  /** Of all runs, one after another. */
  all(): ChatEvent[] {
    return [...this.#eventsById.values()].flat();
  }

  startOf(sessionId: string): RunStarted | undefined {
    return this.#eventsById.get(sessionId)?.[0] as RunStarted | undefined;
  }
}

/** One event that tells the same as both; they come by the thousand. */
function join(last: ChatEvent, next: ChatEvent): ChatEvent | null {
  if (last.type === 'token' && next.type === 'token') return { ...last, delta: last.delta + next.delta };
  if (last.type === 'reasoning' && next.type === 'reasoning' && !last.done && !next.done) {
    return { ...last, delta: last.delta + next.delta };
  }
  const isSameProgress =
    last.type === 'file_edit_progress' &&
    next.type === 'file_edit_progress' &&
    last.progress.filePath === next.progress.filePath;
  return isSameProgress ? { ...next, toldAt: last.toldAt } : null;
}
