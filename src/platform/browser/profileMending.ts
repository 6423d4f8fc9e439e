import { mkdir, readFile, readlink, rename, rm, writeFile } from 'node:fs/promises';
import { hostname } from 'node:os';
import { join } from 'node:path';

/** Takes out of a profile that no browser uses what would keep the next one from showing a window, or a page that was
 *  installed as another version, and what would let web pages cover the window. */
export async function mendProfile(profileDir: string, pageVersion: string): Promise<void> {
  await Promise.all([
    removeForeignLock(profileDir),
    mendPreferences(profileDir),
    forgetOtherVersion(profileDir, pageVersion),
  ]);
}

/** Called once the page is installed. */
export async function noteInstalledVersion(profileDir: string, pageVersion: string): Promise<void> {
  // Without it, the page is only installed once more.
  await writeFile(installedVersionFile(profileDir), pageVersion, { mode: 0o600 }).catch(() => {});
}

/** A browser that crashed leaves its lock. When the computer has got another name since, as laptops and containers
 *  do, the next one takes it for the lock of another computer, and asks instead of starting. */
async function removeForeignLock(profileDir: string) {
  const lock = join(profileDir, 'SingletonLock');
  const holder = await readlink(lock).catch(() => null);
  if (holder === null || holder.replace(/-\d+$/, '') === hostname()) return;
  await rm(lock, { force: true });
}

/** In a new profile, too. */
async function mendPreferences(profileDir: string) {
  const folder = join(profileDir, 'Default');
  const path = join(folder, 'Preferences');
  const text = await readFile(path, 'utf8').catch(({ code }) => (code === 'ENOENT' ? '' : null));
  // The browser itself says that it can't read them.
  if (text === null) return;
  const mended = withoutPrinting(withoutCleaning(text));
  if (mended === text) return;
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFile(`${path}.mended`, mended, { mode: 0o600 });
  await rename(`${path}.mended`, path);
}

/** "Uninstall" in the window's title bar makes the next browser clean up what the page has stored. Until that one
 *  ends, it never finishes loading the page, also when it is installed again. */
const withoutCleaning = (preferences: string) =>
  preferences.replace(/("should_garbage_collect"\s*:\s*)true/, '$1false');

/** Any web page could print without end, and the dialog for it covers the whole window. */
function withoutPrinting(preferences: string): string {
  const { printing, ...others } = parsePreferences(preferences);
  if (printing?.enabled === false) return preferences;
  const entry = `"printing":${JSON.stringify({ ...printing, enabled: false })}}`;
  if (Object.keys(others).length === 0) return `{${entry}`;
  // The rest stays as it is written: to the browser, 1.0 is another kind of number than 1. Of two entries with the same
  // name it takes the last one.
  return preferences.replace(/}\s*$/, () => `,${entry}`);
}

/** The browser begins anew, too, when they are damaged. */
function parsePreferences(text: string): { printing?: { enabled?: boolean } } {
  try {
    return JSON.parse(text) ?? {};
  } catch {
    return {};
  }
}

/** The browser's own dialogs name the version as which the page was installed. It can't be installed over another one,
 *  and to remove that would delete all that its pages have stored. Without the browser's list of installed pages it is
 *  new to the browser, and still finds what is stored. */
async function forgetOtherVersion(profileDir: string, pageVersion: string) {
  const installed = await readFile(installedVersionFile(profileDir), 'utf8').catch(() => '');
  if (installed === pageVersion) return;
  const list = join(profileDir, 'Default', 'Sync Data', 'LevelDB');
  const forgotten = join(profileDir, 'forgotten-pages');
  await rm(forgotten, { recursive: true, force: true });
  // As a whole or not at all. A new profile has none.
  await rename(list, forgotten).catch(() => {});
  await rm(forgotten, { recursive: true, force: true });
}

function installedVersionFile(profileDir: string) {
  return join(profileDir, 'installed-version');
}
