// Builds everything into dist/: the page with Vite, the rest with esbuild.
//   node tools/build.mjs
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { build as bundle } from 'esbuild';
import { build as buildPage } from 'vite';

const root = join(import.meta.dirname, '..');
const inDist = path => join(root, 'dist', path);

/** Programs of the main process: entry file (without .ts) by name below dist/. */
const programs = {
  'main/index': 'src/main/index',
  'testing/service': 'testing/service/main',
};

/** Scripts that run inside pages; each becomes one self-contained file that needs no loader. */
const pageScripts = {
  'scripts/layer': 'src/platform/page/index',
  'scripts/guest': 'src/platform/guest/index',
  'scripts/bridge': 'src/bridge/index',
};

const common = { bundle: true, absWorkingDir: root, outdir: inDist(''), logLevel: 'warning' };
const entries = files => Object.entries(files).map(([out, file]) => ({ out, in: `${file}.ts` }));

await rm(inDist(''), { recursive: true, force: true });
await Promise.all([
  bundle({
    ...common,
    entryPoints: entries(programs),
    platform: 'node',
    format: 'esm',
    target: 'node20',
    packages: 'external',
    splitting: true,
    sourcemap: true,
    chunkNames: 'chunks/[name]-[hash]',
  }),
  bundle({ ...common, entryPoints: entries(pageScripts), format: 'iife', target: 'chrome130' }),
  buildPage({ configFile: join(root, 'vite.config.ts'), logLevel: 'warn' }),
]);
