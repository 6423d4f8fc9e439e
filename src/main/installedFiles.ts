import { readdir } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { Platform } from '../platform/platform.ts';

/** Nobody who starts working at once has to wait for it. */
const DELAY_MS = 5000;
/** While a package manager is at work, files come and go. */
const MOST_TRIES = 10;

/** A package manager replaces or removes the application while it runs. Those who go on working in it must not find
 *  half of it gone, or mixed with another version: what would be loaded later is loaded now. Programs that it starts are
 *  those that are installed then. Whoever has updated it before that is asked to start it again. */
export async function holdInstalledFiles(platform: Platform, delay = DELAY_MS): Promise<void> {
  const { app, dialogs } = platform;
  const isSame = async () => (await app.installedBuild()) === app.build;
  let failure: unknown;
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    await sleep(delay, undefined, { ref: false });
    if (!(await isSame())) break;
    failure = await holdFiles(platform).catch(error => error);
    if (!failure && (await isSame())) return;
  }
  if (failure) console.error('An update would disturb this window:', failure);
  const build = await app.installedBuild();
  if (build === null || build === app.build) return;
  await dialogs.message({
    type: 'warning',
    message: 'Orvanteel was updated while it was starting',
    detail: 'Quit it and start it again. Until then, parts of it may not work.',
  });
}

async function holdFiles({ app, decode }: Platform) {
  await app.holdPageFiles();
  const chunks = join(app.appDir, 'dist', 'chunks');
  for (const name of await readdir(chunks)) {
    if (name.endsWith('.js')) await import(pathToFileURL(join(chunks, name)).href);
  }
  // Packages with compiled files, in the way in which each is loaded when it is used: asked for in another, Node.js
  // would look for its files again. Not every kind of computer has all of them.
  const packages = [
    () => decode(new Uint8Array()),
    () => import('sharp'),
    () => import('@napi-rs/keyring'),
    () => createRequire(import.meta.url)('@lydell/node-pty'),
  ];
  for (const load of packages) {
    try {
      await load();
    } catch {
      // Whoever needs it hears the reason then.
    }
  }
}
