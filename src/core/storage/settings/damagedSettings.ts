import { isObject } from '../../../protocol/values/values.ts';
import { keepDamagedFile } from '../files/atomicWrites.ts';
import { readJsonFile, type UnusableFile } from '../files/jsonFile.ts';

const listeners = new Set<(message: string) => void>();
const toldPaths = new Set<string>();

/** Hears what to tell the user when one of their files of settings is of no use: once, until it can be read again. */
export function onDamagedSettings(listener: (message: string) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export interface UserFile {
  /** Undefined without a file. */
  content: unknown;
  /** There is a file, but what the user has decided there can't be known. */
  isUnusable: boolean;
}

/** Like `readJsonFile`, but the user hears that the defaults hold, and a copy of a damaged file is kept at once. */
export async function readUserSettings(
  path: string,
  purpose: 'load' | 'change',
  warning: string,
): Promise<UserFile> {
  let isUnusable = false;
  const onUnusable = async (problem: UnusableFile) => {
    isUnusable = true;
    if (toldPaths.has(path)) return;
    toldPaths.add(path);
    let help = '';
    if (problem === 'unreadable') {
      help = ' Check its permissions and its size, and that it is no folder and no broken link.';
    } else if (problem === 'damaged') {
      const copy = await keepDamagedFile(path).catch(error => console.warn(warning, error));
      if (copy) help = ` A copy of it was kept as ${copy}.`;
    }
    const state = problem === 'unreadable' ? "can't be read" : `is ${problem}`;
    for (const tell of listeners) {
      tell(`The file ${path} ${state}, so the default settings hold in place of yours.${help}`);
    }
  };
  const content = await readJsonFile(path, purpose, warning, onUnusable, parseSettings);
  if (content !== undefined) toldPaths.delete(path);
  return { content, isUnusable };
}

/** "null" or a list says nothing of what the user has decided. */
function parseSettings(text: string): unknown {
  const content: unknown = JSON.parse(text);
  if (!isObject(content)) throw new SyntaxError('Settings are an object.');
  return content;
}
