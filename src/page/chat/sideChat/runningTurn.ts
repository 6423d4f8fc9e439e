import type { ChatEvent } from '../../../protocol/conversation/chatEvent.ts';
import type { ApprovalPrompt } from '../../../protocol/conversation/prompts.ts';
import { settleConnectCards } from '../../rows/connectCards.ts';
import { applyChatEvent } from '../../rows/liveTranscript.ts';
import { applyApprovalRequest } from '../../rows/promptRows.ts';
import type { LiveTranscript, TranscriptRow } from '../../rows/types.ts';

/** The running turn of a side chat, made of its events. */
export type RunningTurn = LiveTranscript & {
  eventCount: number;
  /** By the key of the tool call, the id of the row that was last when the call was made; undefined when there was none. */
  rowBeforeCall: ReadonlyMap<string, string | undefined>;
};

export const NO_TURN: RunningTurn = { rows: [], eventCount: 0, rowBeforeCall: new Map() };

export function continueTurn(turn: RunningTurn, events: ChatEvent[], workspaceName: string): RunningTurn {
  let live: LiveTranscript = turn;
  const rowBeforeCall = new Map(turn.rowBeforeCall);
  for (const event of events) {
    live = applyChatEvent(live, event, workspaceName);
    if (event.type === 'tool_request') {
      rowBeforeCall.set(event.callKey, live.rows.at(-1)?.id);
    }
  }
  const { rows, checkpoint } = live;
  return { rows, checkpoint, rowBeforeCall, eventCount: turn.eventCount + events.length };
}

/** What the running turn asks its user. It reaches the page by another way than the turn's events. */
export class TurnPrompts {
  /** By id, the questions of the turn, also those that are over, with the row that they follow. */
  readonly #questions = new Map<string, { row: TranscriptRow; after: string | undefined }>();

  /** The rows of the turn, with each question where it was asked and buttons on what needs consent. */
  addTo(turn: RunningTurn, questions: TranscriptRow[], approvals: ApprovalPrompt[]): TranscriptRow[] {
    for (const row of questions) {
      const id = row.id!;
      const known = this.#questions.get(id);
      this.#questions.set(id, { row, after: known ? known.after : turn.rows.at(-1)?.id });
    }
    const rows = approvals.reduce(applyApprovalRequest, this.#addQuestions(turn));
    return settleConnectCards(rows, rows);
  }

  /** The turn is over. */
  clear() {
    this.#questions.clear();
  }

  #addQuestions({ rows, rowBeforeCall }: RunningTurn): TranscriptRow[] {
    if (this.#questions.size === 0) return rows;
    const ids = new Set(rows.map(({ id }) => id));
    const first: TranscriptRow[] = [];
    const last: TranscriptRow[] = [];
    const following = new Map<string, TranscriptRow[]>();
    for (const { row, after } of this.#questions.values()) {
      // A question can arrive before the events that led to it.
      const place = rowBeforeCall.has(row.callKey!) ? rowBeforeCall.get(row.callKey!) : after;
      if (place === undefined) first.push(row);
      else if (!ids.has(place)) last.push(row);
      else following.set(place, [...(following.get(place) ?? []), row]);
    }
    return [...first, ...rows.flatMap(row => [row, ...(following.get(row.id!) ?? [])]), ...last];
  }
}
