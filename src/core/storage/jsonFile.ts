import { randomInt } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { isMissingFileError, keepDamagedFile, readText, renameOver } from './atomicWrites.ts';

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
  onDamaged?: () => Promise<void>,
): Promise<unknown> {
  let text = '';
  try {
    text = await readText(path);
    return JSON.parse(text);
  } catch (error) {
    if (isMissingFileError(error)) return undefined;
    if (purpose === 'change' && !(error instanceof SyntaxError)) throw error;
    console.warn(warning, error);
    if (purpose === 'change' && text.trim()) await keepDamagedFile(path);
    if (text.trim()) await onDamaged?.();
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
