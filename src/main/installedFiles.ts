import { readdir } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Platform } from '../platform/platform.ts';

/** Nobody who starts working at once has to wait for it. */
const DELAY_MS = 5000;

/** A package manager replaces or removes the application while it runs. Those who go on working in it must not find
 *  half of it gone, or mixed with another version: what would be loaded later is loaded now. Programs that it starts are
 *  those that are installed then. */
export function holdInstalledFilesSoon(platform: Platform): void {
  const report = (error: unknown) => console.error('An update would disturb this window:', error);
  setTimeout(() => void holdFiles(platform).catch(report), DELAY_MS).unref();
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
