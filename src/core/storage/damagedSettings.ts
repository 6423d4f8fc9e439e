import { keepDamagedFile } from './atomicWrites.ts';
import { readJsonFile } from './jsonFile.ts';

const listeners = new Set<(message: string) => void>();
const toldPaths = new Set<string>();

/** Hears what to tell the user when one of their files of settings holds no JSON: once, until it can be read again. */
export function onDamagedSettings(listener: (message: string) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Like `readJsonFile`, but the user hears of damage, because the defaults hold then, and a copy is kept at once. */
export async function readUserSettings(
  path: string,
  purpose: 'load' | 'change',
  warning: string,
): Promise<unknown> {
  const content = await readJsonFile(path, purpose, warning, async () => {
    if (toldPaths.has(path)) return;
    toldPaths.add(path);
    const copy = await keepDamagedFile(path).catch(error => console.warn(warning, error));
    const kept = copy ? ` A copy of it was kept as ${copy}.` : '';
    for (const tell of listeners) {
      tell(`The file ${path} is damaged, so the default settings hold in place of yours.${kept}`);
    }
  });
  if (content !== undefined) toldPaths.delete(path);
  return content;
}
