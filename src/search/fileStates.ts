import { availableParallelism } from 'node:os';
import { Worker } from 'node:worker_threads';
import type { Fingerprint } from './segment.ts';

/** Files that a thread looks at before it takes the next ones. */
const STEP = 256;
/** More would only wait for each other. */
const MAX_THREADS = 16;

/** What the threads share. */
interface Shared {
  /** The full paths, each with a NUL behind it. */
  names: Uint8Array;
  /** Where they end. */
  ends: Uint32Array;
  /** Three figures for each file. */
  states: Float64Array;
  /** The next file that nobody looks at yet. */
  next: Int32Array;
}

/** How all files looked when they were last looked at. That is done by many threads at once, as it is part of every
 *  search. */
export class FileStates {
  readonly #root: string;
  readonly #workers: Worker[] = [];
  /** Files that were removed keep their row until there is no room for others. */
  #paths: string[] = [];
  #rows = new Map<string, number>();
  #nameBytes = 0;
  #shared: Shared = shared(0, 0);

  constructor(root: string) {
    this.#root = root.endsWith('/') ? root : `${root}/`;
  }

  of(path: string): Fingerprint {
    const start = this.#rows.get(path)! * 3;
    const { states } = this.#shared;
    return [states[start], states[start + 1], states[start + 2]];
  }

  /** Looks at all files, and answers those that have changed since the last time. */
  async check(first = 0): Promise<string[]> {
    this.#shared.next[0] = first;
    const steps = Math.ceil((this.#paths.length - first) / STEP);
    const count = Math.min(steps, availableParallelism(), MAX_THREADS);
    while (this.#workers.length < count) {
      this.#workers.push(new Worker(`(${lookAtFiles})(${STEP})`, { eval: true }));
    }
    const changed = await Promise.all(this.#workers.slice(0, count).map(worker => this.#check(worker)));
    return changed.flatMap(rows => Array.from(rows, row => this.#paths[row]));
  }

  /** Looks at more files, and answers those that are there. */
  async add(paths: string[]): Promise<string[]> {
    const first = this.#paths.length;
    if (this.#append(paths)) return this.check(first);
    const known = [...this.#rows.keys()];
    const states = known.map(path => this.of(path));
    const names = this.#encode([...known, ...paths]);
    this.#shared = shared(names.length * 1.2 + 100_000, (known.length + paths.length) * 1.2 + 1000);
    this.#paths = [];
    this.#nameBytes = 0;
    this.#append([...known, ...paths], names);
    for (const [row, state] of states.entries()) this.#shared.states.set(state, row * 3);
    return this.check(known.length);
  }

  remove(path: string) {
    this.#rows.delete(path);
  }

  /** Answers whether there was room for them. */
  #append(paths: string[], names = this.#encode(paths)): boolean {
    const row = this.#paths.length;
    if (row + paths.length > this.#shared.ends.length) return false;
    if (this.#nameBytes + names.length > this.#shared.names.length) return false;
    this.#shared.names.set(names, this.#nameBytes);
    let end = -1;
    for (const path of paths) {
      end = names.indexOf(0, end + 1);
      this.#shared.ends[this.#paths.length] = this.#nameBytes + end;
      this.#rows.set(path, this.#paths.length);
      this.#paths.push(path);
    }
    this.#nameBytes += names.length;
    return true;
  }

  #encode(paths: string[]): Buffer {
    return Buffer.from(paths.map(path => `${this.#root}${path}\0`).join(''));
  }

  #check(worker: Worker): Promise<Uint32Array> {
    return new Promise((resolve, reject) => {
      worker.once('error', reject).once('message', rows => {
        worker.off('error', reject);
        resolve(rows);
      });
      worker.postMessage({ ...this.#shared, count: this.#paths.length });
    });
  }
}

function shared(nameBytes: number, maxCount: number): Shared {
  const count = Math.ceil(maxCount);
  return {
    names: new Uint8Array(new SharedArrayBuffer(Math.ceil(nameBytes))),
    ends: new Uint32Array(new SharedArrayBuffer(count * 4)),
    // Equal to nothing, so that the first look counts as a change.
    states: new Float64Array(new SharedArrayBuffer(count * 24)).fill(NaN),
    next: new Int32Array(new SharedArrayBuffer(4)),
  };
}

/** Runs in the threads, which get nothing but its text: packed into one file, the program has no scripts for them. */
function lookAtFiles(step: number) {
  const { lstatSync } = process.getBuiltinModule('node:fs');
  const { parentPort } = process.getBuiltinModule('node:worker_threads');
  parentPort!.on('message', ({ names, ends, states, next, count }: Shared & { count: number }) => {
    const changed: number[] = [];
    const look = (row: number) => {
      const path = Buffer.from(
        names.buffer,
        row && ends[row - 1] + 1,
        ends[row] - (row && ends[row - 1] + 1),
      );
      // Also when it can't be looked at; no file looks like that.
      let state = [0, 0, 0];
      try {
        const status = lstatSync(path, { throwIfNoEntry: false });
        if (status) state = [status.ctimeMs, status.size, status.ino];
      } catch {}
      const start = row * 3;
      if (states[start] === state[0] && states[start + 1] === state[1] && states[start + 2] === state[2])
        return;
      states.set(state, start);
      changed.push(row);
    };
    for (let first; (first = Atomics.add(next, 0, step)) < count;) {
      const end = Math.min(first + step, count);
      for (let row = first; row < end; row++) look(row);
    }
    parentPort!.postMessage(Uint32Array.from(changed));
  });
}
