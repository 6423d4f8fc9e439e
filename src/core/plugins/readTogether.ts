import { setImmediate } from 'node:timers/promises';

/**
 * One read for all who ask in the same moment. It begins only after the last of them has asked, so nobody gets what was
 * read before.
 */
export function readTogether<Result>(read: () => Promise<Result>): () => Promise<Result> {
  let next: Promise<Result> | undefined;
  return () =>
    (next ??= setImmediate().then(() => {
      next = undefined;
      return read();
    }));
}
