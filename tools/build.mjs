// Builds everything into dist/. Does nothing when dist/ is current.
//   node tools/build.mjs
import { mkdir, readdir, rename, rm, writeFile } from 'node:fs/promises';
import { existsSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import {
  buildPage,
  bundlePageScripts,
  bundlePrograms,
  bundleSearchProgram,
  mainPrograms,
} from './bundles.mjs';
import { isBuilt, readStamp, sourcesDigest, stampPath } from './freshness.mjs';
import { withLock } from './lock.mjs';
import { writeSearchProgram } from './searchProgram.mjs';

const root = join(import.meta.dirname, '..');
const dist = join(root, 'dist');
/** Beside dist/, so that source maps lead to the same places from both. */
const unfinished = join(root, 'dist-unfinished');

/** For those who work on the application. */
const developersPrograms = {
  // Also used on its own, before the first start.
  'platform/findChromium': 'src/platform/browser/findChromium',
  'testing/service': 'testing/service/main',
  'testing/browserTools': 'testing/browserToolsProgram',
  'testing/drawn': 'testing/drawnProgram',
  'testing/gallery': 'testing/gallery/program',
};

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
  await Promise.all([
    bundlePrograms(outdir, { ...mainPrograms, ...developersPrograms }, { sourcemap: true }),
    bundleSearchProgram(outdir).then(() => writeSearchProgram(join(outdir, 'search/ovsearch.cjs'))),
    bundlePageScripts(outdir),
    buildPage(join(outdir, 'renderer')),
    buildPage(join(outdir, 'testing/gallery'), { root: join(root, 'testing/gallery') }),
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
