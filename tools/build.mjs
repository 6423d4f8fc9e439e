// Builds everything into dist/: the page with Vite, the rest with esbuild. Does nothing when dist/ is current.
//   node tools/build.mjs
import { mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises';
import { existsSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { build as bundle } from 'esbuild';
import { build as buildPage } from 'vite';
import { isBuilt, readStamp, sourcesDigest, stampPath } from './freshness.mjs';
import { withLock } from './lock.mjs';
import { writeSearchProgram } from './searchProgram.mjs';

const root = join(import.meta.dirname, '..');
const dist = join(root, 'dist');
/** Beside dist/, so that source maps lead to the same places from both. */
const unfinished = join(root, 'dist-unfinished');

/** Programs of the main process: entry file (without .ts) by name below dist/. */
const programs = {
  'main/index': 'src/main/index',
  'main/fileSearchWorker': 'src/core/workspace/fileSearchWorker',
  // Also used on its own, before the first start.
  'platform/findChromium': 'src/platform/findChromium',
  'testing/service': 'testing/service/main',
  'testing/browserTools': 'testing/browserToolsProgram',
  'testing/drawn': 'testing/drawnProgram',
  'testing/gallery': 'testing/gallery/program',
};

/** Scripts that run inside pages; each becomes one self-contained file that needs no loader. */
const pageScripts = {
  'scripts/layer': 'src/platform/page/index',
  'scripts/guest': 'src/platform/guest/index',
  'scripts/bridge': 'src/bridge/index',
  'scripts/browserActions': 'src/core/browser/inPage/index',
};

// Test runners set another one, and the page would then get React's slow development build.
process.env.NODE_ENV = 'production';

/** They load compiled files from their own folders. All other packages are built in: reading their many small files
 *  takes longer than anything else that the main process does at its start. */
const nativePackages = ['sharp', '@lydell/*', '@napi-rs/*', '@parcel/*', '@vscode/*'];
/** Older packages call `require`, which modules don't have. */
const bannerWithRequire = `import { createRequire as requireFrom } from 'node:module'; const require = requireFrom(import.meta.url);`;

await withLock('build', async () => {
  if (isBuilt()) return;
  // Taken first: what changes while we build is built next time.
  const sources = sourcesDigest();
  await rm(unfinished, { recursive: true, force: true });
  try {
    await buildInto(unfinished);
  } catch (error) {
    // esbuild has already shown its own errors, with their lines; Vite hasn't, though its errors have a list too.
    if (!error.warnings) console.error(error.message);
    process.exitCode = 1;
    return;
  }
  const files = await moveIntoPlace(readStamp()?.files ?? []);
  await writeFile(stampPath, JSON.stringify({ sources, files }));
});

async function buildInto(outdir) {
  const common = { bundle: true, absWorkingDir: root, outdir, logLevel: 'warning' };
  const entries = files => Object.entries(files).map(([out, file]) => ({ out, in: `${file}.ts` }));
  await Promise.all([
    bundle({
      ...common,
      entryPoints: entries(programs),
      platform: 'node',
      format: 'esm',
      target: 'node20',
      external: nativePackages,
      banner: { js: bannerWithRequire },
      splitting: true,
      sourcemap: true,
      chunkNames: 'chunks/[name]-[hash]',
    }),
    // A single script, since it is packed into one file with Node.js.
    bundle({
      ...common,
      entryPoints: entries({ 'search/ovsearch': 'src/search/main' }),
      platform: 'node',
      format: 'cjs',
      target: 'node20',
      packages: 'external',
      outExtension: { '.js': '.cjs' },
    }).then(() => writeSearchProgram(join(outdir, 'search/ovsearch.cjs'))),
    bundle({ ...common, entryPoints: entries(pageScripts), format: 'iife', target: 'chrome130' }),
    buildPage({
      configFile: join(root, 'vite.config.ts'),
      logLevel: 'warn',
      build: { outDir: join(outdir, 'renderer') },
    }),
    buildPage({
      configFile: join(root, 'vite.config.ts'),
      root: join(root, 'testing/gallery'),
      logLevel: 'warn',
      build: { outDir: join(outdir, 'testing/gallery') },
    }),
  ]);
}

/** The application may be running from dist/, or starting this moment, so at no time is a file missing there:
 *  new names go first, then those that refer to them, and what the build before this one wrote stays. */
async function moveIntoPlace(filesBefore) {
  const files = await filesIn(unfinished);
  const isNew = file => !existsSync(join(dist, file));
  for (const file of [...files.filter(isNew), ...files.filter(file => !isNew(file))]) {
    await mkdir(dirname(join(dist, file)), { recursive: true });
    await rename(join(unfinished, file), join(dist, file));
  }
  await rm(unfinished, { recursive: true, force: true });
  const kept = new Set([...files, ...filesBefore]);
  for (const file of await filesIn(dist)) if (!kept.has(file)) await rm(join(dist, file));
  return files;
}

async function filesIn(folder) {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true });
  return entries
    .filter(entry => entry.isFile() && !entry.name.startsWith('.'))
    .map(entry => relative(folder, join(entry.parentPath, entry.name)));
}
