import { randomInt } from 'node:crypto';
import { copyFile, readFile, rm, writeFile } from 'node:fs/promises';
import { isMissingFileError, renameOver } from './atomicWrites.ts';

const lastStepByPath = new Map<string, Promise<unknown>>();

/**
 * Runs the step once every earlier step for this file has ended. Loads take part as well as changes: many small files
 * are written in place, and a load in the middle of that would find half of it. A step must not start another one for
 * the same file and wait for it.
 */
export async function inFileOrder<T>(path: string, step: () => Promise<T>): Promise<T> {
  const previous = lastStepByPath.get(path) ?? Promise.resolve();
  const result = previous.then(step);
  const settled = result.catch(() => undefined);
  lastStepByPath.set(path, settled);
  try {
    return await result;
  } finally {
    if (lastStepByPath.get(path) === settled) lastStepByPath.delete(path);
  }
}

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
): Promise<unknown> {
  let text = '';
  try {
    text = await readFile(path, 'utf8');
    return JSON.parse(text);
  } catch (error) {
    if (isMissingFileError(error)) return undefined;
    if (purpose === 'change' && !(error instanceof SyntaxError)) throw error;
    console.warn(warning, error);
    // An empty file holds nothing to keep, and its copy would replace one that does.
    if (purpose === 'change' && text.trim()) await copyFile(path, `${path}.damaged`);
    return undefined;
  }
}

/** Replaces the file in one step, so that no reader ever finds a part of it. Its folder must exist. */
export async function writeJsonAtomic(path: string, value: unknown): Promise<void> {
  const temporary = `${path}.${process.pid}.${Date.now()}.${randomInt(2 ** 47).toString(36)}.tmp`;
  try {
    await writeFile(temporary, JSON.stringify(value, null, 2), { mode: 0o600 });
    await renameOver(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}
