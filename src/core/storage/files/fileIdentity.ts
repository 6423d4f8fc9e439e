/*
 * Takes snapshots of a file's size, times and inode, so that two of them, taken at different
 * moments, tell whether it was changed or replaced in between.
 */
import type { Stats } from 'node:fs';
import { stat } from 'node:fs/promises';
import { isMissingFileError } from './fileErrors.ts';

/** Tells whether a file is still as this process left it. All 0 when there is none. */
export interface FileIdentity {
  size: number;
  mtimeMs: number;
  /**
   * Unlike mtimeMs, this can't be set back with utimes.
   */
  ctimeMs: number;
  ino: number;
}

export async function fileIdentity(path: string): Promise<FileIdentity> {
  try {
    return identityOf(await stat(path));
  } catch (error) {
    // So two looks at a missing file count as the same.
    if (isMissingFileError(error)) return { size: 0, mtimeMs: 0, ctimeMs: 0, ino: 0 };
    throw error;
  }
}

export function identityOf({ size, mtimeMs, ctimeMs, ino }: Stats): FileIdentity {
  return { size, mtimeMs, ctimeMs, ino };
}

export function isSameFile(left: FileIdentity, right: FileIdentity): boolean {
  return (
    left.size === right.size &&
    left.mtimeMs === right.mtimeMs &&
    left.ctimeMs === right.ctimeMs &&
    left.ino === right.ino
  );
}
