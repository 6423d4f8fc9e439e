import { cp, mkdir, mkdtemp, rename } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { createScratchHome, deleteFolder } from './scratchHome.ts';

const { version } = createRequire(import.meta.url)('../../package.json') as { version: string };
/** A browser profile in which the page of this version is installed already; a first start takes more than a second
 *  longer. */
const store = join(import.meta.dirname, `../../node_modules/.cache/window-profile-${version}`);
const profileIn = (home: string) => join(home, 'user-data', 'window');

/** What pages stored is no part of a first start, and what a running browser holds is of use to itself only. */
const notCopied = /[\\/](Storage|Local Storage|Session Storage|Sessions|Cache|Singleton\w+|[^\\/]*\.sock)$/;

/** Gives a new home the stored profile. Without one, `startOnce` makes it: an application that was started in the
 *  given home and has quit again. */
export async function addInstalledProfile(home: string, startOnce: (home: string) => Promise<void>) {
  if (await copyProfile(store, profileIn(home))) return;
  const firstHome = await createScratchHome();
  await mkdir(dirname(store), { recursive: true });
  const unfinished = await mkdtemp(`${store}-`);
  try {
    await startOnce(firstHome);
    await copyProfile(profileIn(firstHome), unfinished);
    await rename(unfinished, store).catch((error: NodeJS.ErrnoException) => {
      // Another test was quicker.
      if (error.code !== 'ENOTEMPTY' && error.code !== 'EEXIST') throw error;
    });
  } finally {
    await Promise.all([firstHome, unfinished].map(deleteFolder));
  }
  await copyProfile(store, profileIn(home));
}

/** False when there is none, or when it was taken away meanwhile. */
async function copyProfile(from: string, to: string): Promise<boolean> {
  try {
    await cp(from, to, { recursive: true, filter: path => !notCopied.test(path) });
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    await deleteFolder(to);
    return false;
  }
}
