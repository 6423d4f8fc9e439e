import { lstat, readFile, rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isObject } from '../protocol/values/values.ts';

/** The name has changed once; both may still be there. */
const CACHE_FOLDERS = ['@orvanteeldesktop-updater', 'orvanteel-desktop-updater'];

const installerNames: Partial<Record<NodeJS.Platform, RegExp>> = {
  win32: /^Orvanteel-(.+)-win-(?:x64|arm64|ia32)\.exe$/,
  darwin: /^Orvanteel-(.+)-mac-(?:x64|arm64)\.zip$/,
};

/** Deletes the downloaded installer of the running version, or of one before it. */
export async function cleanInstalledUpdate(
  runningVersion: string,
  os: NodeJS.Platform = process.platform,
): Promise<void> {
  const installerName = installerNames[os];
  const running = releaseParts(runningVersion);
  if (!installerName || !running) return;
  for (const folder of CACHE_FOLDERS) {
    try {
      await cleanFolder(join(cacheRoot(os), folder, 'pending'), installerName, running);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') continue;
      console.warn('Could not clean installed update:', error);
    }
  }
}

/** [1, 2, 3, 4] for "1.2.3-beta.4", and [1, 2, 3, Infinity] for "1.2.3", which comes after all its betas. */
function releaseParts(version: string): number[] | undefined {
  const [, x, y, z, beta = Infinity] = /^(\d+)\.(\d+)\.(\d+)(?:-beta\.(\d+))?$/.exec(version) ?? [];
  return x === undefined ? undefined : [x, y, z, beta].map(Number);
}

async function cleanFolder(pending: string, installerName: RegExp, running: number[]) {
  // Through a link we could be led to delete something else.
  if (!(await lstat(pending)).isDirectory()) return;
  const infoFile = join(pending, 'update-info.json');
  const info: unknown = JSON.parse(await readFile(infoFile, 'utf8'));
  if (!isObject(info) || typeof info.fileName !== 'string') return;
  const downloaded = releaseParts(installerName.exec(info.fileName)?.[1] ?? '');
  if (!downloaded || isNewer(downloaded, running)) return;
  await rm(join(pending, info.fileName), { force: true });
  await rm(infoFile);
}

function isNewer(parts: number[], others: number[]) {
  const n = parts.findIndex((part, index) => part !== others[index]);
  return n !== -1 && parts[n] > others[n];
}

function cacheRoot(os: NodeJS.Platform) {
  if (os === 'darwin') return join(homedir(), 'Library', 'Caches');
  return process.env.LOCALAPPDATA || join(homedir(), 'AppData', 'Local');
}
