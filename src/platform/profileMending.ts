import { readFile, readlink, rename, rm, writeFile } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';

/** Takes out of a profile that no browser uses what would keep the next one from showing a window. */
export async function mendProfile(profileDir: string): Promise<void> {
  await Promise.all([removeForeignLock(profileDir), cancelCleaning(profileDir)]);
}

/** A browser that crashed leaves its lock. When the computer has got another name since, as laptops and containers
 *  do, the next one takes it for the lock of another computer, and asks instead of starting. */
async function removeForeignLock(profileDir: string) {
  const lock = join(profileDir, 'SingletonLock');
  const holder = await readlink(lock).catch(() => null);
  if (holder === null || holder.replace(/-\d+$/, '') === hostname()) return;
  await rm(lock, { force: true });
}

/** "Uninstall" in the window's title bar makes the next browser clean up what the page has stored. Until that one
 *  ends, it never finishes loading the page, also when it is installed again. */
async function cancelCleaning(profileDir: string) {
  const path = join(profileDir, 'Default', 'Preferences');
  const text = await readFile(path, 'utf8').catch(() => '');
  const mended = text.replace(/("should_garbage_collect"\s*:\s*)true/, '$1false');
  if (mended === text) return;
  await writeFile(`${path}.mended`, mended, { mode: 0o600 });
  await rename(`${path}.mended`, path);
}
