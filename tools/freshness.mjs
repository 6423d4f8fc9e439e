// Cheap answers to "is there anything to do?". Only Node's own modules: this runs before the first install.
import { createHash } from 'node:crypto';
import { readFileSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';

const root = join(import.meta.dirname, '..');
export const stampPath = join(root, 'dist', '.build.json');

/** Everything that the build reads. Tests are no part of it. */
const sources = [
  'src',
  'testing',
  'tools/build.mjs',
  'tools/bundles.mjs',
  'tools/searchProgram.mjs',
  'vite.config.ts',
  'package.json',
  'package-lock.json',
];
const notBuilt = /\.test\.tsx?$|^testing\/(app|bench)$/;

/** Changes whenever a source file is changed, added or removed. */
export function sourcesDigest() {
  const hash = createHash('sha1');
  const add = path => {
    if (notBuilt.test(path)) return;
    const info = statSync(join(root, path));
    if (info.isDirectory()) for (const name of readdirSync(join(root, path)).sort()) add(`${path}/${name}`);
    else hash.update(`${path}\0${info.size}\0${info.mtimeMs}\n`);
  };
  for (const path of sources) add(path);
  return hash.digest('hex');
}

/** What the last finished build left: the digest of its sources and the files it wrote. */
export function readStamp() {
  try {
    return JSON.parse(readFileSync(stampPath, 'utf8'));
  } catch {
    return null;
  }
}

export const isBuilt = () => readStamp()?.sources === sourcesDigest();

/** npm writes its own list of what it installed as the last step, so an install that was cut short has none. */
export function isInstalled() {
  const wanted = packagesIn('package-lock.json');
  const installed = packagesIn('node_modules/.package-lock.json');
  if (!wanted || !installed) return false;
  return (
    Object.entries(wanted).every(([path, wants]) =>
      installed[path] ? installed[path].version === wants.version : path === '' || !isNeeded(wants),
    ) && Object.keys(installed).every(path => path in wanted)
  );
}

/** Of the packages that npm may leave out, those made for this computer are needed. npm leaves them out without a word
 *  when they don't suit the Node.js that it runs with, and a later Node.js would miss them. */
function isNeeded({ optional, os, cpu, libc }) {
  if (!optional) return true;
  return os?.includes(process.platform) && cpu?.includes(process.arch) && (!libc || libc.includes(ownLibc()));
}

let knownLibc;
function ownLibc() {
  if (knownLibc) return knownLibc;
  process.report.excludeNetwork = true;
  return (knownLibc = process.report.getReport().header.glibcVersionRuntime ? 'glibc' : 'musl');
}

function packagesIn(path) {
  try {
    return JSON.parse(readFileSync(join(root, path), 'utf8')).packages;
  } catch {
    return null;
  }
}
