import { mkdir, readdir, writeFile } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import { readTextIfPresent } from '../../src/core/storage/files/readText.ts';
import type { OrvanteelDesktop, OrvanteelTexts } from '../../src/protocol/bridge/desktopApi.ts';
import type { DriverSession } from './appProcess.ts';
import { deleteFolder } from './scratchHome.ts';
import type { Surface } from './surface.ts';

// In the application's page.
declare const orvanteelDesktop: OrvanteelDesktop;
declare const orvanteelTexts: OrvanteelTexts;

/** Ends all that the conversations have going on, and deletes them with their projects. */
export async function deleteProjects(page: Surface, home: string): Promise<void> {
  await page.evaluate(async () => {
    for (const { id, sessions } of (await orvanteelDesktop.bootstrap()).repositories) {
      for (const session of sessions) {
        const sideChats = await orvanteelDesktop.listSideChats(session.id);
        await Promise.all(sideChats.map(({ id: child }) => orvanteelDesktop.stopSideChat(session.id, child)));
        await orvanteelDesktop.deleteSession(session.id);
      }
      await orvanteelDesktop.removeRepository(id);
    }
  });
  const folders = (await readdir(home)).filter(name => name.startsWith('projects-'));
  await Promise.all(folders.map(name => deleteFolder(join(home, name))));
}

/** What lies in a home folder after a first start, and what is of no account once its projects are gone. */
const OF_NO_ACCOUNT = [
  /^(user-data|tmp|\.cache|\.config)\//,
  /^\.local\/share\/Trash\//,
  /^\.(gitconfig|bash_history)$/,
  /^\.orvanteel\/(cli\/logs|sessions|workspaces|desktop\/(texts|worktrees))\//,
  /^\.orvanteel\/desktop\/(cache|repositories)\.json$/,
];

const CONFIG = '.orvanteel/config.json';

/** What the user of a home has set before the start. */
export async function writeConfig(home: string, config: object) {
  await mkdir(dirname(join(home, CONFIG)), { recursive: true });
  await writeFile(join(home, CONFIG), JSON.stringify(config));
}

/** Whether nothing else was changed there, such as settings, which the application may remember until it ends. `config` is
 *  what the user had set before the start. */
export async function isLikeNew(home: string, config?: object): Promise<boolean> {
  const stored = await readTextIfPresent(join(home, CONFIG));
  if (stored !== (config ? JSON.stringify(config) : null)) return false;
  const entries = await readdir(home, { recursive: true, withFileTypes: true }).catch(error => {
    // The browser has deleted a folder meanwhile. Who can't tell begins anew.
    if (error.code === 'ENOENT') return null;
    throw error;
  });
  if (!entries) return false;
  return entries
    .filter(entry => !entry.isDirectory())
    .map(entry => relative(home, join(entry.parentPath, entry.name)).replaceAll(sep, '/'))
    .every(path => path === CONFIG || OF_NO_ACCOUNT.some(pattern => pattern.test(path)));
}

/** Takes away what the page has kept, as it ends. */
export function forgetTexts(page: Surface): Promise<void> {
  return page.evaluate(() => {
    // With text that isn't saved it would refuse to go.
    Event.prototype.preventDefault = () => {};
    addEventListener('pagehide', () => {
      for (const key of orvanteelTexts.keys()) orvanteelTexts.removeItem(key);
      localStorage.clear();
      sessionStorage.clear();
    });
  });
}

/** As large as it opens, whatever a test has made of it. */
export async function resetWindow(session: DriverSession) {
  const { windowId } = await session.send('Browser.getWindowForTarget');
  // The browser takes no size together with a state, nor while the window fills the screen.
  for (const bounds of [{ windowState: 'normal' }, { width: 1440, height: 940 }])
    await session.send('Browser.setWindowBounds', { windowId, bounds });
}
