import { ANSWER_TOO_LONG } from './requests.ts';

export interface ServerSentEvent {
  name: string;
  data: string;
}

/** A whole history with its pictures may come in one line. */
const LONGEST_EVENT = 256_000_000;
const SHOWN_END = 200;

/** Collects the events of a stream from its bytes, however they are cut. */
export class ServerSentEvents {
  readonly #decoder = new TextDecoder();
  #unfinishedLine = '';
  /** The last characters, for whoever looks for what is wrong with them. */
  end = '';
  #name = '';
  #data: string | undefined;
  readonly #longestEvent: number;

  constructor(longestEvent = LONGEST_EVENT) {
    this.#longestEvent = longestEvent;
  }

  /** The events that these bytes complete. */
  read(bytes: Uint8Array): ServerSentEvent[] {
    const events: ServerSentEvent[] = [];
    const text = this.#decoder.decode(bytes, { stream: true });
    this.end = (this.end + text.slice(-SHOWN_END)).slice(-SHOWN_END);
    let start = 0;
    // Only the new text is searched, so that a long line in many pieces isn't read over and over.
    for (let end = text.indexOf('\n'); end !== -1; end = text.indexOf('\n', start)) {
      const ended = this.#unfinishedLine + text.slice(start, end);
      const line = ended.endsWith('\r') ? ended.slice(0, -1) : ended;
      this.#unfinishedLine = '';
      start = end + 1;
      if (line) this.#readField(line);
      else this.#endEvent(events);
    }
    this.#unfinishedLine += text.slice(start);
    if (this.#unfinishedLine.length + (this.#data?.length ?? 0) > this.#longestEvent) {
      throw new Error(ANSWER_TOO_LONG);
    }
    return events;
  }

  #readField(line: string) {
    if (line.startsWith('data:')) {
      const data = line.slice(line.startsWith('data: ') ? 'data: '.length : 'data:'.length);
      this.#data = this.#data === undefined ? data : `${this.#data}\n${data}`;
    } else if (line.startsWith('event:')) {
      this.#name = line.slice('event:'.length).trim();
    }
  }

  #endEvent(events: ServerSentEvent[]) {
    if (this.#name && this.#data) events.push({ name: this.#name, data: this.#data });
    this.#name = '';
    this.#data = undefined;
  }
}
