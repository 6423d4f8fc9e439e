import { resolve } from 'node:path';
import { contains, findRealPath } from './realPath.ts';

/** Steps that touch the same paths, or one inside the other, one after another in the order in which they came. */
class Turns {
  readonly #turns = new Set<{ paths: string[]; ended: Promise<unknown> }>();

  async take<T>(paths: string[], step: () => Promise<T>): Promise<T> {
    const earlier = [...this.#turns].filter(turn =>
      turn.paths.some(theirs => paths.some(ours => contains(theirs, ours) || contains(ours, theirs))),
    );
    const result = Promise.all(earlier.map(turn => turn.ended)).then(step);
    const turn = { paths, ended: result.catch(() => undefined) };
    this.#turns.add(turn);
    try {
      return await result;
    } finally {
      this.#turns.delete(turn);
    }
  }
}

const turnsByName = new Turns();
const turnsByRealPath = new Turns();

/**
 * Runs the step once every earlier step for this file has ended, whatever link led there; a folder stands for all that
 * lies in it. Everything that changes a file takes part: an agent's edit that reads, thinks and writes would else undo
 * what the user saves meanwhile. So do loads of our own files, which are written in place: in the middle of that they
 * would find half of it.
 *
 * A step that needs more files names all of them at the start. One that started another step inside would hold its own
 * files while it waits for others, and two such steps could wait for each other for ever. Unit tests fail for it: to
 * notice it here, Node.js 20 would have to follow every promise of the process.
 */
export function inFileOrder<T>(path: string | string[], step: () => Promise<T>): Promise<T> {
  const paths = [path].flat();
  const names = paths.map(each => resolve(each));
  // Finding the real path takes a moment of its own, in which a later step for the same name must not overtake.
  return turnsByName.take(names, async () =>
    turnsByRealPath.take(await Promise.all(paths.map(findRealPath)), step),
  );
}
