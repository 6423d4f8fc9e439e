import { isMissingFileError, keepDamagedFile, readText } from './atomicWrites.ts';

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
