// How each part of the application is built. The callers say where to.
import { join } from 'node:path';
import { build as bundle } from 'esbuild';
import { build } from 'vite';
import { withholdGrammars } from './grammars.mjs';

const root = join(import.meta.dirname, '..');

/** The main process and its workers: entry file (without .ts) by name below the output folder. */
export const mainPrograms = {
  'main/index': 'src/main/index',
  'main/fileSearchWorker': 'src/core/workspace/search/fileSearchWorker',
};

/** Scripts that run inside pages; each becomes one self-contained file that needs no loader. */
const pageScripts = {
  'scripts/layer': 'src/platform/inPage/index',
  'scripts/guest': 'src/platform/inGuest/index',
  'scripts/bridge': 'src/bridge/index',
  'scripts/clickedLink': 'src/bridge/clickedLink',
  'scripts/browserActions': 'src/core/browser/inPage/index',
};

/** They load compiled files from their own folders. All other packages are built in: reading their many small files
 *  takes longer than anything else that the main process does at its start. */
const nativePackages = ['sharp', '@lydell/*', '@napi-rs/*', '@parcel/*', '@vscode/*'];
/** Older packages call `require`, which modules don't have. */
const bannerWithRequire = `import { createRequire as requireFrom } from 'node:module'; const require = requireFrom(import.meta.url);`;

// Test runners set another one, and the page would then get React's slow development build.
process.env.NODE_ENV = 'production';

const entries = files => Object.entries(files).map(([out, file]) => ({ out, in: `${file}.ts` }));
const common = outdir => ({
  bundle: true,
  absWorkingDir: root,
  outdir,
  logLevel: 'warning',
  metafile: true,
});

/** Programs of Node.js. */
export function bundlePrograms(outdir, programs, options = {}) {
  return bundle({
    ...common(outdir),
    entryPoints: entries(programs),
    platform: 'node',
    format: 'esm',
    target: 'node20',
    external: nativePackages,
    banner: { js: bannerWithRequire },
    splitting: true,
    chunkNames: 'chunks/[name]-[hash]',
    ...options,
  });
}

/** A single script, since it may be packed into one file with Node.js. */
export function bundleSearchProgram(outdir) {
  return bundle({
    ...common(outdir),
    entryPoints: entries({ 'search/ovsearch': 'src/search/main' }),
    platform: 'node',
    format: 'cjs',
    target: 'node20',
    packages: 'external',
    outExtension: { '.js': '.cjs' },
  });
}

export function bundlePageScripts(outdir) {
  return bundle({
    ...common(outdir),
    entryPoints: entries(pageScripts),
    format: 'iife',
    target: 'chrome130',
  });
}

/** `plugins` see all that is built, also for the page's workers. */
export function buildPage(outDir, { plugins = [], ...config } = {}) {
  const all = [withholdGrammars(), ...plugins];
  return build({
    configFile: join(root, 'vite.config.ts'),
    logLevel: 'warn',
    ...config,
    plugins: all,
    worker: { plugins: () => all },
    build: { outDir },
  });
}
