// Packs the search program with Node.js into one file, resources/ovsearch, and puts ripgrep beside it.
import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { chmod, copyFile, mkdir, open, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';

const run = promisify(execFile);
const root = join(import.meta.dirname, '..');
const resources = join(root, 'resources');
const extension = process.platform === 'win32' ? '.exe' : '';
const program = join(resources, `ovsearch${extension}`);
const ripgrep = join(resources, `rg${extension}`);
/** Says what the program was made of. */
const stamp = join(resources, 'ovsearch.stamp');
/** Node.js looks here whether a program was packed into it. Debian's own has it in a library instead. */
const fuse = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2';

/** Does nothing unless the script or Node.js changed: packing takes seconds. */
export async function writeSearchProgram(script) {
  const bundledRipgrep = await import('@vscode/ripgrep').then(
    ({ rgPath }) => rgPath,
    // There is none for this kind of computer, and the user's own will do.
    () => null,
  );
  const digest = createHash('sha1')
    .update(await readFile(script))
    .update(await readFile(import.meta.filename))
    .update([process.execPath, process.version, bundledRipgrep].join('\n'))
    .digest('hex');
  const isCurrent = (await readFile(stamp, 'utf8').catch(() => '')) === digest;
  if (isCurrent && existsSync(program) && (!bundledRipgrep || existsSync(ripgrep))) return;

  await mkdir(resources, { recursive: true });
  if (bundledRipgrep) await put(ripgrep, file => copyFile(bundledRipgrep, file));
  try {
    await put(program, file => pack(script, file));
  } catch (error) {
    // Windows can't start scripts in place of programs, so there ripgrep does all searches.
    if (process.platform === 'win32')
      console.warn(`The search program could not be packed: ${error.message}`);
    else await put(program, file => writeFile(file, launcher(nodeOrOther)));
  }
  await writeFile(stamp, digest);
}

/** The application may be starting the old one this moment. */
async function put(path, write) {
  const unfinished = `${path.slice(0, path.length - extension.length)}.new${extension}`;
  try {
    await write(unfinished);
    await chmod(unfinished, 0o755);
    // After a power failure it may be empty otherwise, and an empty program finds nothing without any error.
    const file = await open(unfinished, 'r+');
    await file.sync().finally(() => file.close());
    await rename(unfinished, path);
  } finally {
    await rm(unfinished, { force: true });
  }
}

async function pack(script, file) {
  const node = await readFile(process.execPath);
  if (!node.includes(`${fuse}:0`)) throw new Error('Nothing can be packed into this Node.js.');
  await writeFile(file, node, { mode: 0o755 });

  const blob = join(resources, 'ovsearch.blob');
  const config = join(resources, 'ovsearch.json');
  try {
    await writeFile(
      config,
      JSON.stringify({ main: script, output: blob, disableExperimentalSEAWarning: true, useCodeCache: true }),
    );
    await run(process.execPath, ['--experimental-sea-config', config]);
    if (process.platform === 'darwin') await run('codesign', ['--remove-signature', file]);
    const postject = join(root, 'node_modules/postject/dist/cli.js');
    const options = ['--sentinel-fuse', fuse, '--macho-segment-name', 'NODE_SEA'];
    await run(process.execPath, [postject, file, 'NODE_SEA_BLOB', blob, ...options]);
    if (process.platform === 'darwin') await run('codesign', ['--sign', '-', file]);
  } finally {
    await rm(config, { force: true });
    await rm(blob, { force: true });
  }
  const { code, stderr } = await run(file, ['search']).catch(error => error);
  if (code !== 2 || !stderr.includes('Usage')) throw new Error('The packed program does not run.');
}

const nodeOrOther = `node='${process.execPath.replaceAll("'", "'\\''")}'
[ -x "$node" ] || node=node`;

/** The program as a script for the shell, where `findNode` sets the variable "node". It lies in resources/, beside
 *  dist/. */
export function launcher(findNode) {
  return `#!/bin/sh
${findNode}
script="\${0%/*}/../dist/search/ovsearch.cjs"
[ -r "$script" ] || exit 2
exec "$node" "$script" "$@"
`;
}
