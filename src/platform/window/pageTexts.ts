import { meansGone, type Session } from '../browser/connection.ts';
import type { PageServer } from './pageServer.ts';

/** The browser's protocol is slow with texts. The page fetches longer ones from the page server, ten times as fast. */
const LONGEST_TO_PAGE = 20_000;
const READ_AT_ONCE = 8_000_000;

/** Carries texts between the main process and the layer's script in one document, in the order sent. */
export class PageTexts {
  readonly #server: PageServer;
  readonly #onText: (text: string) => void;
  #session: Session | null = null;
  /** The script's object for texts. */
  #inbox = '';
  #ended = false;
  readonly #outgoing: { text: string; isAnswer: boolean }[] = [];
  #sending = false;
  readonly #reading = new Set<Promise<void>>();
  /** Null: a long text that is still being read, by its number. */
  readonly #incoming: { number: number; text: string | null }[] = [];

  constructor(server: PageServer, onText: (text: string) => void) {
    this.#server = server;
    this.#onText = onText;
  }

  get started() {
    return this.#session !== null;
  }

  /** The script is there; what was sent before goes out now. */
  start(session: Session, inbox: string) {
    this.#session = session;
    this.#inbox = inbox;
    for (const { number, text } of this.#incoming) {
      if (text === null) this.#startReading(number);
    }
    void this.#sendAll();
  }

  /** The document has gone. What it sent still counts, but for long texts that it took along. */
  end() {
    this.#ended = true;
    for (const { text } of this.#incoming.splice(0)) {
      if (text !== null) this.#onText(text);
      else console.error('The page ended before a long message of it could be read.');
    }
  }

  /** Resolves when nothing long is under way from the page. */
  async settled() {
    while (this.#reading.size) await Promise.all(this.#reading);
  }

  send(text: string, isAnswer: boolean) {
    this.#outgoing.push({ text, isAnswer });
    // What one turn of the event loop sends goes together: streamed words come in bursts.
    if (!this.#sending) setImmediate(() => void this.#sendAll());
  }

  /** What the page's script has sent: a text, or the number of a long one, which is followed by the text itself
   *  when it could not be read before the page ended. */
  receive(sent: string) {
    const number = Number.parseInt(sent);
    if (Number.isNaN(number)) {
      this.#incoming.push({ number: 0, text: sent });
    } else if (sent.length > `${number}`.length) {
      this.#onRead(number, sent.slice(`${number}`.length));
    } else {
      this.#incoming.push({ number, text: null });
      if (this.started) this.#startReading(number);
    }
    this.#receiveAll();
  }

  #receiveAll() {
    while (this.#incoming.length && this.#incoming[0]!.text !== null) {
      this.#onText(this.#incoming.shift()!.text!);
    }
  }

  #onRead(number: number, text: string) {
    const place = this.#incoming.find(one => one.number === number);
    if (place) place.text ??= text;
    this.#receiveAll();
  }

  #startReading(number: number) {
    const reading = this.#read(number).finally(() => this.#reading.delete(reading));
    this.#reading.add(reading);
  }

  async #read(number: number) {
    const session = this.#session!;
    try {
      const { result } = await this.#call('function(number) { return this.lend(number); }', [number]);
      const { uuid } = await session.send('IO.resolveBlob', { objectId: result.objectId });
      const handle = `blob:${uuid}`;
      const parts: Buffer[] = [];
      for (let eof = false; !eof;) {
        const part = await session.send('IO.read', { handle, size: READ_AT_ONCE });
        parts.push(Buffer.from(part.data, part.base64Encoded ? 'base64' : 'utf8'));
        eof = part.eof;
      }
      this.#onRead(number, Buffer.concat(parts).toString());
      await this.#call('function(number) { this.taken(number); }', [number]);
      await session.send('IO.close', { handle });
      await session.send('Runtime.releaseObject', { objectId: result.objectId });
    } catch (error) {
      // A page that ends sends by itself what was not read.
      if (meansGone(error)) return;
      console.error('A long message has to come the slow way:', error);
      await this.#call('function(number) { this.sendNow(number); }', [number]).catch(reportUnlessGone);
    }
  }

  async #sendAll() {
    if (this.#sending || !this.started) return;
    this.#sending = true;
    while (!this.#ended && this.#outgoing.length) {
      const texts: string[] = [];
      // An answer ends its batch: the page goes on with it before it hears what was sent later.
      for (let last = false; !last && this.#outgoing.length && isShort(this.#outgoing[0]!);) {
        const { text, isAnswer } = this.#outgoing.shift()!;
        texts.push(text);
        last = isAnswer;
      }
      if (texts.length) void this.#deliver(texts);
      else await this.#deliverLong(this.#outgoing.shift()!.text);
    }
    this.#sending = false;
  }

  async #deliver(texts: string[]) {
    const receiveEach =
      'function() { for (let n = 0; n < arguments.length; n++) this.receive(arguments[n]); }';
    await this.#call(receiveEach, texts).catch(reportUnlessGone);
  }

  /** Resolves when the page has it, so that nothing overtakes it. */
  async #deliverLong(text: string) {
    const path = this.#server.offer(text);
    await this.#call('function(path) { return this.fetch(path); }', [path]).catch(reportUnlessGone);
    this.#server.withdraw(path);
  }

  async #call(functionDeclaration: string, values: unknown[]) {
    const answer = await this.#session!.send('Runtime.callFunctionOn', {
      objectId: this.#inbox,
      functionDeclaration,
      arguments: values.map(value => ({ value })),
      awaitPromise: true,
    });
    const { exceptionDetails: failure } = answer;
    if (failure) throw new Error(failure.exception?.description ?? failure.text);
    return answer;
  }
}

const isShort = ({ text }: { text: string }) => text.length <= LONGEST_TO_PAGE;

function reportUnlessGone(error: unknown) {
  if (!meansGone(error)) console.error('The page failed on a message:', error);
}
