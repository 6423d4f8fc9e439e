import { watch } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { getConfigPath } from './config.ts';
import { findRealPath } from '../files/realPath.ts';
import { getOrvanteelHomeDir } from '../identity.ts';
import { getGlobalSettingsPath } from './settingsFiles.ts';

/** A program that writes a file takes several steps. */
const QUIET_MS = 50;

/** Tells when the user's settings may have changed, whoever has written them, as long as the process lives. */
export async function watchUserSettings(onChange: () => void): Promise<void> {
  const paths = [getGlobalSettingsPath(), getConfigPath()];
  let waiting: NodeJS.Timeout | undefined;
  const notice = () => {
    clearTimeout(waiting);
    waiting = setTimeout(onChange, QUIET_MS).unref();
  };
  try {
    await mkdir(getOrvanteelHomeDir(), { recursive: true, mode: 0o700 });
    // Some people keep their settings elsewhere, with links here.
    const watched = new Set([...paths, ...(await Promise.all(paths.map(findRealPath)))]);
    for (const folder of new Set([...watched].map(path => dirname(path)))) {
      const names = [...watched].filter(path => dirname(path) === folder).map(path => basename(path));
      watch(folder, { persistent: false }, (_type, name) => {
        if (name === null || names.includes(name)) notice();
      }).on('error', warn);
    }
  } catch (error) {
    warn(error);
  }
}

function warn(error: unknown) {
  console.warn('[Desktop Settings] Changes by other programs are only seen later:', error);
}
