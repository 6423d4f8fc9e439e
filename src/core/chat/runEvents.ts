import { EVENT_USES, type ChatEvent } from '../../protocol/conversation/chatEvent.ts';
import type { SentMessage } from '../../protocol/conversation/conversation.ts';
import { isExploreTool } from '../../protocol/conversation/toolCalls.ts';

type RunStarted = Extract<ChatEvent, { type: 'run_started' }>;

const FILE_EDIT_TOOLS = ['write_file', 'search_replace'];

interface RunningTurn {
  events: [RunStarted, ...ChatEvent[]];
  /** How far the model has come with writing an edit. The next report holds this one; whatever else follows ends it. */
  editProgress?: ChatEvent;
}

/**
 * What the running turns have told so far, by conversation. A window that opens meanwhile hears it again, so that it
 * knows as much as one that was there from the beginning: the words of an unfinished reply are nowhere else. Turns can
 * go on for hours, so only what the window shows is kept.
 */
export class RunEvents {
  readonly #turnById = new Map<string, RunningTurn>();
  #isPageLoading = false;
  /** Of turns that have ended while the window was loading its page anew. */
  #unheard: ChatEvent[] = [];

  /** What ends from here on is kept for the next page: where the service has made a summary, nobody else has the steps. */
  onPageEnded() {
    this.#isPageLoading = true;
  }

  /** No page is on its way, or it knows all. */
  forgetUnheard() {
    this.#isPageLoading = false;
    this.#unheard = [];
  }

  begin(started: RunStarted) {
    this.#turnById.set(started.sessionId, { events: [{ ...started, toldAt: Date.now() }] });
  }

  add(event: ChatEvent) {
    const turn = this.#turnById.get(event.sessionId);
    if (!turn) return;
    if (event.type === 'run_stopped') {
      this.#turnById.delete(event.sessionId);
      if (this.#isPageLoading) this.#unheard.push(...turn.events, event);
    }
    const { retold } = EVENT_USES[event.type];
    if (retold === 'latest') turn.editProgress = event;
    if (retold !== 'every') return;
    delete turn.editProgress;
    const { events } = turn;
    const joined = join(events.at(-1)!, event);
    if (joined) events[events.length - 1] = joined;
    else events.push({ ...withoutUnseen(event), toldAt: Date.now() });
  }

  /** Of all runs, one after another, for a page that hears by itself what follows. */
  retell(): ChatEvent[] {
    const running = [...this.#turnById.values()].flatMap(({ events, editProgress }) =>
      editProgress ? [...events, editProgress] : events,
    );
    const told = [...this.#unheard, ...running];
    this.forgetUnheard();
    return told;
  }

  /** The page's message that the turn answers, until it is stored elsewhere. */
  submissionOf(sessionId: string): SentMessage | undefined {
    return this.#turnById.get(sessionId)?.events[0].submission;
  }

  forgetSubmission(sessionId: string) {
    const events = this.#turnById.get(sessionId)?.events;
    if (events) events[0] = { ...events[0], submission: undefined };
  }
}

/** One event that tells the same as both; they come by the thousand. */
function join(last: ChatEvent, next: ChatEvent): ChatEvent | null {
  if (last.type === 'token' && next.type === 'token') return { ...last, delta: last.delta + next.delta };
  if (last.type === 'reasoning' && next.type === 'reasoning' && !last.done && !next.done) {
    return { ...last, delta: last.delta + next.delta };
  }
  return null;
}

/** Without the contents of files that the agent has read or written: of hours of work, they are nearly everything. */
export function withoutUnseen(event: ChatEvent): ChatEvent {
  if (event.type === 'tool_activity') return { ...event, activity: { ...event.activity, result: undefined } };
  if (event.type !== 'tool_request' && event.type !== 'tool_result') return event;
  if (FILE_EDIT_TOOLS.includes(event.tool)) {
    const { file_path, path, target_file } = Object(event.args);
    return { ...event, args: { file_path, path, target_file } };
  }
  if (event.type === 'tool_request' || !isExploreTool(event.tool)) return event;
  if (!event.result || 'error' in event.result) return event;
  const { success, error } = Object(event.result.result);
  return { ...event, result: { ...event.result, result: { success, error } } };
}
