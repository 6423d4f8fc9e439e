import { lstat, stat } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { isMissingFileError, keepDamagedFile, readText } from './atomicWrites.ts';

/** These files are read at almost every step of the user's, and one that is larger would stop everything each time. */
const MAX_MEGABYTES = 64;

/** Why a file that is there is of no use. A link that leads nowhere can't be read either. */
export type UnusableFile = 'damaged' | 'empty' | 'unreadable';

/**
 * The file's parsed content, or undefined when there is no file or what it holds is no JSON (with the warning). For any
 * other failure the purpose decides: a load makes do without the content, but what is about to be saved back must not
 * start from nothing while good content may still lie there. For the same reason a change first copies what is no JSON
 * to the same name with ".damaged": one missing comma in a file that somebody edited must not cost them the rest.
 */
export async function readJsonFile(
  path: string,
  purpose: 'load' | 'change',
  warning: string,
  onUnusable?: (problem: UnusableFile) => Promise<void>,
): Promise<unknown> {
  try {
    return await readJson(path);
  } catch (error) {
    const isMissing = isMissingFileError(error);
    if (isMissing && !(await lstat(path).catch(() => null))) return undefined;
    const isNoJson = error instanceof SyntaxError;
    if (purpose === 'change' && !isNoJson && !isMissing) throw error;
    console.warn(warning, error);
    const isEmpty = isNoJson && !(await readText(path).catch(() => '')).trim();
    const problem = isEmpty ? 'empty' : isNoJson ? 'damaged' : 'unreadable';
    if (purpose === 'change' && problem === 'damaged') await keepDamagedFile(path);
    await onUnusable?.(problem);
    return undefined;
  }
}

/** The parsed content of a file that people and other programs write, too. */
export async function readJson(path: string): Promise<unknown> {
  for (let isFirst = true; ; isFirst = false) {
    // Some editors put a mark at the start, which is no JSON.
    const text = (await readText(path, MAX_MEGABYTES)).replace(/^\uFEFF/, '');
    try {
      return JSON.parse(text);
    } catch (error) {
      // Most programs write in place, and this one may be in the middle of it.
      if (!isFirst || Date.now() - (await stat(path)).mtimeMs > 1000) throw error;
      await delay(100);
    }
  }
}
