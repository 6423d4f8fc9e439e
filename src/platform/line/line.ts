import type { Off } from '../../protocol/values/off.ts';
import type { Link } from './link.ts';
import { pack, unpack } from './wire.ts';

const { apply } = Reflect;
const { create, defineProperty } = Object;
const RealPromise = Promise;

type Handler = (...args: any[]) => unknown;
type Message =
  | ['call', id: number, method: string, args: unknown[]]
  | ['answer', id: number, value: unknown]
  | ['failure', id: number, message: string]
  | ['post', method: string, args: unknown[]];
type Waiting = { resolve(value: unknown): void; reject(error: Error): void };

/** Both ends of the Link, which turns into texts here. Also runs in the page: see wire.ts for why it uses so
 *  few methods of the built-in objects. */
export class Line implements Link {
  readonly #write: (text: string, isAnswer: boolean) => void;
  #handlers: Record<string, Handler | undefined> = emptyRecord();
  #waiting: Record<number, Waiting | undefined> = emptyRecord();
  #lastId = 0;
  /** Grows when the other side starts anew; answers to what came before are dropped. */
  #partner = 0;

  constructor(write: (text: string, isAnswer: boolean) => void) {
    this.#write = write;
  }

  call(method: string, ...args: unknown[]): Promise<any> {
    const answer = new RealPromise((resolve, reject) => {
      const text = pack(['call', ++this.#lastId, method, args] satisfies Message);
      this.#waiting[this.#lastId] = { resolve, reject };
      this.#write(text, false);
    });
    // So that `await` never asks Promise.prototype, which the page may have changed.
    return defineProperty(answer, 'constructor', { value: RealPromise });
  }

  /** Without an answer. */
  post(method: string, ...args: unknown[]) {
    this.#write(pack(['post', method, args] satisfies Message), false);
  }

  handle(method: string, fn: Handler): Off {
    if (this.#handlers[method]) throw new Error(`"${method}" has a handler already.`);
    this.#handlers[method] = fn;
    return () => {
      if (this.#handlers[method] === fn) delete this.#handlers[method];
    };
  }

  receive(text: string) {
    const message: Message = unpack(text);
    switch (message[0]) {
      case 'call':
        void this.#answer(message[1], message[2], message[3]);
        return;
      case 'post':
        try {
          const result = apply(this.#handler(message[1]), undefined, message[2]);
          if (result instanceof RealPromise) result.catch(logError);
        } catch (error) {
          logError(error);
        }
        return;
      default: {
        const waiting = this.#waiting[message[1]];
        delete this.#waiting[message[1]];
        if (message[0] === 'answer') waiting?.resolve(message[2]);
        else waiting?.reject(new Error(message[2]));
      }
    }
  }

  /** The other side is gone or starts anew: nobody waits for it any longer. */
  reset(reason: string) {
    this.#partner++;
    const waiting = this.#waiting;
    this.#waiting = emptyRecord();
    for (const id in waiting) waiting[id]?.reject(new Error(reason));
  }

  async #answer(id: number, method: string, args: unknown[]) {
    const partner = this.#partner;
    let text: string;
    try {
      const value = await apply(this.#handler(method), undefined, args);
      text = pack(['answer', id, value] satisfies Message);
    } catch (error) {
      text = pack(['failure', id, error instanceof Error ? error.message : `${error}`] satisfies Message);
    }
    if (partner === this.#partner) this.#write(text, true);
  }

  #handler(method: string): Handler {
    const handler = this.#handlers[method];
    if (!handler) throw new Error(`Nothing answers "${method}".`);
    return handler;
  }
}

const logError = (error: unknown) => console.error(error);

function emptyRecord<Value>(): Record<string | number, Value> {
  return create(null);
}
