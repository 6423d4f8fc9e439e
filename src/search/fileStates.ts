import { availableParallelism } from 'node:os';
import { Worker } from 'node:worker_threads';
import type { Fingerprint } from './segment.ts';

/** Files that a thread looks at before it takes the next ones. */
const STEP = 256;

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
  readonly #workers = Array.from(
    { length: Math.min(availableParallelism(), 16) },
    () => new Worker(`(${lookAtFiles})(${STEP})`, { eval: true }),
  );
  #paths: string[] = [];
  #rows = new Map<string, number>();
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
    const changed = await Promise.all(this.#workers.map(worker => this.#check(worker)));
    return changed.flatMap(rows => Array.from(rows, row => this.#paths[row]));
  }

  /** Sets which files there are, and looks at those that are new; answers them. */
  async setPaths(paths: string[]): Promise<string[]> {
    const known = paths.filter(path => this.#rows.has(path));
    const all = [...known, ...paths.filter(path => !this.#rows.has(path))];
    const names = Buffer.from(all.map(path => `${this.#root}${path}\0`).join(''));
    const next = shared(names.length, all.length);
    next.names.set(names);
    for (let row = 0, end = -1; row < all.length; row++) next.ends[row] = end = names.indexOf(0, end + 1);
    for (const [row, path] of known.entries()) next.states.set(this.of(path), row * 3);
    this.#shared = next;
    this.#paths = all;
    this.#rows = new Map(all.map((path, row) => [path, row]));
    return this.check(known.length);
  }

  #check(worker: Worker): Promise<Uint32Array> {
    return new Promise((resolve, reject) => {
      worker.once('error', reject).once('message', rows => {
        worker.off('error', reject);
        resolve(rows);
      });
      worker.postMessage(this.#shared);
    });
  }
}

function shared(nameBytes: number, count: number): Shared {
  return {
    names: new Uint8Array(new SharedArrayBuffer(nameBytes)),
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
  parentPort!.on('message', ({ names, ends, states, next }: Shared) => {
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
    for (let first; (first = Atomics.add(next, 0, step)) < ends.length;) {
      const end = Math.min(first + step, ends.length);
      for (let row = first; row < end; row++) look(row);
    }
    parentPort!.postMessage(Uint32Array.from(changed));
  });
}
