import { lstat, stat } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { keepDamagedFile } from './atomicWrites.ts';
import { isMissingFileError } from './fileErrors.ts';
import { readText } from './readText.ts';

/** These files are read at almost every step of the user's, and one that is larger would stop everything each time. */
const MAX_MEGABYTES = 64;
/** Whoever writes into a file in place doesn't pause for longer, also on a network drive. */
const LONGEST_PAUSE_MS = 1000;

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
  parse?: (text: string) => unknown,
): Promise<unknown> {
  try {
    return await readJson(path, purpose, parse);
  } catch (error) {
    const isMissing = isMissingFileError(error);
    // Somebody may just have made it, and that is no link.
    if (isMissing && !(await lstat(path).catch(() => null))?.isSymbolicLink()) return undefined;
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

/**
 * The parsed content of a file that people and other programs write, too. Most of them write in place, and one may be in
 * the middle of it. Before a change would replace what can't be parsed, nobody may have touched it for a while.
 */
export async function readJson(
  path: string,
  purpose: 'load' | 'change' = 'load',
  parse: (text: string) => unknown = text => JSON.parse(text),
): Promise<unknown> {
  for (let before: string | undefined; ;) {
    const text = await readPresentText(path);
    try {
      // Some editors put a mark at the start, which is no JSON.
      return parse(text.replace(/^\uFEFF/, ''));
    } catch (error) {
      // What a change goes by must not depend on the clock of another machine.
      const isLeftAlone = purpose === 'load' && Date.now() - (await stat(path)).mtimeMs > LONGEST_PAUSE_MS;
      if (text === before || isLeftAlone) throw error;
      before = text;
      await delay(purpose === 'load' ? 100 : LONGEST_PAUSE_MS);
    }
  }
}

async function readPresentText(path: string): Promise<string> {
  try {
    return await readText(path, MAX_MEGABYTES);
  } catch (error) {
    // Another machine has just replaced the file on their network drive.
    if ((error as NodeJS.ErrnoException).code !== 'ESTALE') throw error;
    return readText(path, MAX_MEGABYTES);
  }
}
