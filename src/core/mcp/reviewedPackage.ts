/*
 * Decides whether the local server that comes with the application may run, and how. Once the host
 * is set, a launch is resolved by comparing the lockfile, the installed manifest and a hash of the
 * package's files with the policy; the command, arguments and working folder are put together
 * after that. A mismatch with the policy ends in the same general error whichever check found it,
 * while a missing host or runtime has its own. The check against the workspace is exported because
 * the launch repeats it.
 */
import { createHash } from 'node:crypto';
import { readdir, readFile, realpath, stat } from 'node:fs/promises';
import { isAbsolute, join, sep } from 'node:path';
import { isObject } from '../../protocol/values/values.ts';
import { createFolder } from '../storage/files/folders.ts';
import { contains, findRealPath } from '../storage/files/realPath.ts';
import { getOrvanteelHomeDir } from '../storage/identity.ts';
import { validChildEnvPolicy } from './childEnvPolicy.ts';

/**
 * The slash at the end matters: compared as a prefix, a longer host name that begins the same way
 * does not pass.
 */
const PUBLIC_REGISTRY = 'https://registry.npmjs.org/';
const INSTALL_SCRIPTS = ['install', 'preinstall', 'postinstall', 'prepare'];

interface ReviewedServerHost {
  /** The servers that come with the application lie there. */
  resourcesDir: string;
  /** How the application's own executable runs a script instead of the application. */
  scriptMode: { executable: string; env: Record<string, string> };
}

let host: ReviewedServerHost | undefined;

/** Until this is called there are no reviewed servers. */
export function setReviewedServerHost(app: ReviewedServerHost): void {
  host = app;
}

export function reviewedServerHost(): ReviewedServerHost {
  if (!host) throw new Error('The reviewed local server is not available in this app.');
  return host;
}

export interface LaunchRecord {
  command: string;
  args: string[];
  cwd: string;
}

/** How to start the server, after making sure that its files are the ones that were reviewed. */
export async function resolveReviewedChild(policy: unknown, workspaceRoot: string): Promise<LaunchRecord> {
  // Comes first because it also narrows the type: all that follows reads the policy's fields
  // without checking them again.
  demand(validChildEnvPolicy(policy));
  const { resourcesDir, scriptMode } = reviewedServerHost();
  const runtime = await findRuntime(join(resourcesDir, 'framelink'));

  const lock = await readJson(join(runtime, 'package-lock.json'));
  const locked = isObject(lock) && isObject(lock.packages) && lock.packages[`node_modules/${policy.package}`];
  demand(isObject(locked) && locked.version === policy.version && locked.integrity === policy.integrity);
  demand(!locked.hasInstallScript && String(locked.resolved).startsWith(PUBLIC_REGISTRY));

  // Links are resolved before the comparison, so a package folder that is linked to from elsewhere
  // is refused.
  const folder = await realPathWithin(runtime, 'node_modules', policy.package);
  const manifest = await readJson(join(folder, 'package.json'));
  demand(isObject(manifest) && manifest.name === policy.package && manifest.version === policy.version);
  demand(manifest.license === 'MIT');
  // The mere presence of such a script counts, whatever its text. A manifest without scripts
  // passes, since Object(undefined) is an empty object.
  demand(!INSTALL_SCRIPTS.some(name => Object.hasOwn(Object(manifest.scripts), name)));
  demand((await packageFilesHash(folder)) === policy.filesHash);

  // A manifest names its program either directly or in a map by command name; of a map, the entry
  // with the package's own name counts.
  const bin: unknown = isObject(manifest.bin) ? manifest.bin[policy.package] : manifest.bin;
  // Both kinds of slash separate names here, on every system: "lib/../x.js" is refused, while
  // "a..b.js" passes.
  demand(typeof bin === 'string' && !isAbsolute(bin) && !bin.split(/[/\\]/).includes('..'));
  const script = await realPathWithin(folder, bin);

  const cwd = join(getOrvanteelHomeDir(), 'desktop', 'child-env');
  // The folder has to exist before its real path can be asked for below.
  await createFolder(cwd);
  const record = {
    command: await realpath(scriptMode.executable),
    args: [script, ...policy.args],
    cwd: await realpath(cwd),
  };
  // Covers the package's folder, too: a script inside the workspace could be changed after its
  // hash was taken.
  await requireOutsideWorkspace(workspaceRoot, record.cwd, folder);
  return record;
}

/** What the agent can write to must not decide how a server runs that holds a secret. The paths are real ones. */
export async function requireOutsideWorkspace(workspaceRoot: string, ...paths: string[]): Promise<void> {
  const workspace = await findRealPath(workspaceRoot);
  if (paths.some(path => contains(workspace, path))) {
    throw new Error('The local server cannot run inside this workspace.');
  }
}

/** The same on every system. Packages that it depends on are pinned by the lockfile instead. */
export async function packageFilesHash(folder: string): Promise<string> {
  const hash = createHash('sha256');
  // Folders are read in an order that differs between systems; sorting the whole paths makes the
  // hash independent of it.
  for (const path of (await filesBelow(folder)).sort()) {
    // The zero characters keep path and content apart: "a" holding "bc" and "ab" holding "c" would
    // otherwise feed the same bytes.
    hash.update(`${path}\0`).update(await readFile(join(folder, path)));
    hash.update('\0');
  }
  return hash.digest('hex');
}

/** Relative, with "/" between the names. */
async function filesBelow(folder: string, prefix = ''): Promise<string[]> {
  const paths: string[] = [];
  for (const entry of await readdir(join(folder, prefix), { withFileTypes: true })) {
    // The prefix ends in a slash, so "a.js" below "lib/" becomes "lib/a.js", also on Windows.
    const path = prefix + entry.name;
    if (entry.name === 'node_modules') continue;
    if (entry.isDirectory()) paths.push(...(await filesBelow(folder, `${path}/`)));
    else if (entry.isFile()) paths.push(path);
  }
  return paths;
}

async function findRuntime(folder: string): Promise<string> {
  // What cannot be looked up becomes null, so a missing file and one of the wrong kind lead to the
  // same error.
  const [lock, packages] = await Promise.all(
    ['package-lock.json', 'node_modules'].map(name => stat(join(folder, name)).catch(() => null)),
  );
  if (lock?.isFile() && packages?.isDirectory()) return realpath(folder);
  throw new Error('The reviewed local server is not available in this app.');
}

/**
 * The folder must be a real path already, or the comparison fails. With the separator added,
 * "/x/pkg-other" is not within "/x/pkg", and neither is the folder itself. A path that does not
 * exist becomes empty text and is refused.
 */
async function realPathWithin(folder: string, ...names: string[]): Promise<string> {
  const path = await realpath(join(folder, ...names)).catch(() => '');
  demand(path.startsWith(folder + sep));
  return path;
}

async function readJson(path: string): Promise<unknown> {
  return JSON.parse(await readFile(path, 'utf8'));
}

function demand(isAsReviewed: boolean): asserts isAsReviewed {
  if (!isAsReviewed) throw new Error('This local server does not match the reviewed release.');
}
