/*
 * Builds a test program into a new folder of its own: the main module as ESM for Node with its
 * packages left external, and three scripts as IIFEs for pages. The folder also gets a copy of
 * `package.json` and a page with its script. The caller gets the path of the main file to start
 * and `remove`, which it has to call itself to delete the folder.
 */
import { cp, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { build } from 'esbuild';

const root = join(import.meta.dirname, '../../..');

const page = `<!doctype html>
<html lang="en">
  <head><meta charset="utf-8"><title>Test</title><script type="module" src="page.js"></script></head>
  <body>
    <a href="https://e.test/same">same window</a>
    <a href="https://e.test/new" target="_blank">new window</a>
    <form action="https://e.test/form" method="post"><button>send</button></form>
    <input aria-label="field">
  </body>
</html>`;
/**
 * The globals are listed first, before the script adds anything. A missing `starts` counts as 0,
 * so it reads 1, 2, 3 over reloads while the storage is kept.
 */
const pageScript = `
  globalThis.firstGlobals = Object.getOwnPropertyNames(globalThis).filter(name => /orvanteel/i.test(name));
  console.warn('loading');
  reportError(new Error('failed while loading'));
  localStorage.starts = Number(localStorage.starts ?? 0) + 1;
  addEventListener('pagehide', () => orvanteelDesktop.invoke('save', 'the last draft'));`;

const windowLayerTest = { main: 'testing/app/windowLayer/program.ts', page, pageScript };

/** Builds a test program with everything that it needs; answers its main file and how to delete it all. */
export async function buildTestProgram({ main, page, pageScript } = windowLayerTest) {
  // Below node_modules, so that it finds the packages.
  const cache = join(root, 'node_modules/.cache');
  await mkdir(cache, { recursive: true });
  // `mkdtemp` adds random characters, so builds that run side by side don't share a folder.
  const folder = await mkdtemp(join(cache, 'window-layer-'));
  const common = {
    bundle: true,
    absWorkingDir: root,
    outdir: join(folder, 'dist'),
    logLevel: 'warning',
  } as const;
  // These steps write to different paths and can run together; only the two page files wait, for
  // their folder.
  await Promise.all([
    build({
      ...common,
      entryPoints: [{ in: main, out: 'main/index' }],
      platform: 'node',
      format: 'esm',
      packages: 'external',
    }),
    build({
      ...common,
      entryPoints: [
        { in: 'src/platform/inPage/index.ts', out: 'scripts/layer' },
        { in: 'src/platform/inGuest/index.ts', out: 'scripts/guest' },
        { in: 'testing/app/windowLayer/bridge.ts', out: 'scripts/bridge' },
      ],
      format: 'iife',
    }),
    cp(join(root, 'package.json'), join(folder, 'package.json')),
    mkdir(join(folder, 'page')).then(() =>
      Promise.all([
        writeFile(join(folder, 'page', 'index.html'), page),
        writeFile(join(folder, 'page', 'page.js'), pageScript),
      ]),
    ),
  ]);
  return { program: join(folder, 'dist/main/index.js'), remove: () => rm(folder, { recursive: true }) };
}
