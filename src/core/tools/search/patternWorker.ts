import { Worker } from 'node:worker_threads';

const MATCHING_BUDGET_MS = 1000;
const MAX_MATCH_CHARS = 4096;

interface MatchRequest {
  texts: string[];
  /** Where the search for a first match starts; missing when all matches are wanted. */
  from?: number;
}

/**
 * Matches a pattern that somebody else wrote, away from the main thread: one that takes for ever fails after a
 * second and stops nothing else. Takes one call at a time; whoever makes it disposes of it.
 */
export class PatternWorker {
  readonly #name: string;
  readonly #worker: Worker;
  readonly #started: Promise<void>;
  #pending: { resolve(answer: any): void; reject(error: Error): void } | undefined;
  #failure: Error | undefined;

  /** The pattern must compile with these flags. Errors call it by the name. */
  constructor(name: string, pattern: string, flags: string) {
    this.#name = name;
    this.#worker = new Worker(matchingProgram, { eval: true, workerData: { pattern, flags }, execArgv: [] });
    this.#worker.on('message', answer => this.#settle()?.resolve(answer));
    this.#worker.on('error', error => this.#fail(error as Error));
    // The application may end at any time. Listening for messages would undo this, so it comes after.
    this.#worker.unref();
    this.#started = new Promise(resolve => {
      this.#worker.once('online', resolve);
      this.#worker.once('exit', () => {
        this.dispose();
        resolve();
      });
    });
  }

  /** The text of the first match, cut to 4096 characters. What stands before `from` is only looked back at. */
  firstMatch(text: string, from = 0): Promise<string | null> {
    return this.#ask({ texts: [text], from });
  }

  /** Where the matches in each of the texts start. */
  allMatches(texts: string[]): Promise<number[][]> {
    return this.#ask({ texts });
  }

  /** A match under way fails. */
  dispose(): void {
    this.#fail(new Error('Output matcher stopped'));
  }

  async #ask(request: MatchRequest): Promise<any> {
    // A busy computer may take long to start the thread; that is not the pattern's fault.
    await this.#started;
    if (this.#failure) throw this.#failure;
    const giveUp = () => this.#fail(new Error(`${this.#name} exceeded its matching time budget`));
    // If it was this thread that was busy, the answer has come and is read before the immediate runs.
    const timer = setTimeout(() => (late = setImmediate(giveUp)), MATCHING_BUDGET_MS).unref();
    let late: NodeJS.Immediate | undefined;
    try {
      return await new Promise((resolve, reject) => {
        this.#pending = { resolve, reject };
        this.#worker.postMessage(request);
      });
    } finally {
      clearTimeout(timer);
      clearImmediate(late);
    }
  }

  #settle() {
    const pending = this.#pending;
    this.#pending = undefined;
    return pending;
  }

  #fail(error: Error) {
    this.#failure ??= error;
    this.#settle()?.reject(error);
    void this.#worker.terminate();
  }
}

/** Runs in the thread. As a text it needs no file of its own, neither in the built application nor in tests. */
const matchingProgram = `
const { parentPort, workerData } = require('node:worker_threads');
const pattern = new RegExp(workerData.pattern, workerData.flags + 'g');

parentPort.on('message', ({ texts, from }) => {
  if (from === undefined) return parentPort.postMessage(texts.map(startsOfMatches));
  pattern.lastIndex = from;
  const match = pattern.exec(texts[0]);
  parentPort.postMessage(match && match[0].slice(0, ${MAX_MATCH_CHARS}));
});

function startsOfMatches(text) {
  const starts = [];
  pattern.lastIndex = 0;
  for (let match; (match = pattern.exec(text)); ) {
    starts.push(match.index);
    if (!match[0]) pattern.lastIndex++;
  }
  return starts;
}
`;
