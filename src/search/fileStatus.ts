import { lstatSync, type Stats } from 'node:fs';

/** Of the file itself, never of what it links to. Null when there is none; undefined when that can't be told. */
export function statusOf(path: string): Stats | null | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false }) ?? null;
  } catch {
    return undefined;
  }
}
