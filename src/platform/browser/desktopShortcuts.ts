import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { makePrivateFolder } from './privateFolder.ts';

// On Linux Chromium puts an installed page into the start menu and onto the desktop. Opened from there, the page would
// run without the application, and on the profile that the application needs.

/** The programs by which menu entries are made, and the one by which any web page could open the user's mail program:
 *  by a frame or a redirect, as often as it likes. */
const REFUSED_TOOLS = ['xdg-desktop-menu', 'xdg-icon-resource', 'xdg-email'];

/** An environment for the browser in which these programs do nothing. */
export async function environmentWithoutDesktopTools(profileDir: string): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== 'linux') return process.env;
  const folder = join(profileDir, 'no-menu-entries');
  await makePrivateFolder(folder);
  await Promise.all(
    REFUSED_TOOLS.map(name =>
      writeFile(join(folder, name), '#!/bin/sh\n', { mode: 0o755, flag: 'wx' }).catch(error => {
        if (error.code !== 'EEXIST') throw error;
      }),
    ),
  );
  return { ...process.env, PATH: `${folder}:${process.env.PATH ?? '/usr/bin:/bin'}` };
}

/** The browser writes this one itself, before it reports the page as installed. */
export async function removeDesktopShortcut(profileDir: string): Promise<void> {
  if (process.platform !== 'linux') return;
  const folder = await desktopFolder();
  const names = await readdir(folder).catch((): string[] => []);
  for (const name of names.filter(name => name.endsWith('.desktop'))) {
    const path = join(folder, name);
    const text = await readFile(path, 'utf8').catch(() => '');
    if (text.includes(`--user-data-dir=${profileDir}`)) await rm(path, { force: true });
  }
}

/** Its name depends on the user's language. */
async function desktopFolder(): Promise<string> {
  const settings = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'user-dirs.dirs');
  const text = await readFile(settings, 'utf8').catch(() => '');
  const [, path = '$HOME/Desktop'] = /^\s*XDG_DESKTOP_DIR="(.+)"/m.exec(text) ?? [];
  return path.replace(/^\$HOME/, () => homedir());
}
