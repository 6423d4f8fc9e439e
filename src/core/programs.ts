import { spawn, type ChildProcessByStdio } from 'node:child_process';
import { constants, existsSync, realpathSync } from 'node:fs';
import { access, realpath, stat } from 'node:fs/promises';
import { totalmem } from 'node:os';
import { delimiter, isAbsolute, join } from 'node:path';
import type { Readable } from 'node:stream';
import { contains } from './storage/realPath.ts';
import { withTimeout } from './withTimeout.ts';

/**
 * The absolute path of a program such as "git", or null. Started by its bare name with a project as working
 * folder, Windows would rather run a program of that name out of the project.
 */
export async function findProgram(name: string): Promise<string | null> {
  const fileName = process.platform === 'win32' ? `${name}.exe` : name;
  for (const folder of programFolders()) {
    if (await isExecutableFile(join(folder, fileName))) return join(folder, fileName);
  }
  return null;
}

/** Without relative ones, which would lead into the project as well. */
export function programFolders(path = process.env.PATH ?? ''): string[] {
  // Windows users write quotes around folders with blanks.
  const folders = process.platform === 'win32' ? path.replaceAll('"', '') : path;
  return folders.split(delimiter).filter(folder => isAbsolute(folder));
}

/**
 * For commands, terminals, MCP servers, Git and every other program that isn't ours: what the user's shell sets up, which
 * the application has taken over as it started, without what signs the application in.
 */
export function usersEnvironment(): NodeJS.ProcessEnv {
  const ownTokens = /^ORVANTEEL_(AUTH_TOKEN|CODEX_TOKEN|CODEX_API_KEY|GATEWAY_.*_API_KEY)$/i;
  return Object.fromEntries(Object.entries(process.env).filter(([name]) => !ownTokens.test(name)));
}

/**
 * For a program that nobody was asked about: what it loads and starts doesn't come out of the project either. An activated
 * environment of a project has its programs and libraries there, and an empty part of a list, as many leave it behind a last
 * colon, means the folder that a program starts in.
 */
export async function lookingEnvironment(project: string): Promise<NodeJS.ProcessEnv> {
  const env = usersEnvironment();
  const root = realFolder(project);
  // Windows has "Path"; the others name libraries.
  for (const name of Object.keys(env).filter(name => /path$|^(ld|dyld)_/i.test(name))) {
    // The loader of Linux has further signs between them.
    const list = name.startsWith('LD_') ? env[name]?.replace(/[; ]/g, delimiter) : env[name];
    const folders = programFolders(list);
    const places = await Promise.all(folders.map(placeOfPrograms));
    const isElsewhere = (place: string | null) => place !== null && !contains(root, place);
    env[name] = folders.filter((_, index) => isElsewhere(places[index]!)).join(delimiter);
    // An empty one would name the folder that a program starts in, and without it there are the usual folders.
    if (!env[name]) delete env[name];
  }
  return env;
}

const LONGEST_LOOK_MS = 5000;
const placesOfPrograms = new Map<string, Promise<string | null>>();

/** Null for a folder on a drive that doesn't answer, as after its network has gone. Each is asked only once at a time. */
function placeOfPrograms(folder: string): Promise<string | null> {
  let place = placesOfPrograms.get(folder);
  if (!place) {
    const asked = realpath(folder).catch(() => folder);
    place = withTimeout<string | null>(asked, LONGEST_LOOK_MS, () => null);
    placesOfPrograms.set(folder, place);
    void asked.then(() => placesOfPrograms.delete(folder));
  }
  return place;
}

/** Where a folder lies once all links are followed. */
export function realFolder(folder: string): string {
  try {
    return realpathSync.native(folder);
  } catch {
    // Whoever goes there will say that it isn't possible.
    return folder;
  }
}

export interface RipgrepBinary {
  path: string;
  source: 'bundled' | 'path';
}

/** The ripgrep that came with the application, else a working one of the user's. */
export async function inspectRipgrepBinary(): Promise<RipgrepBinary | null> {
  const bundled = await bundledRipgrep();
  if (bundled && (await isExecutableFile(bundled))) return { path: bundled, source: 'bundled' };
  const path = await findProgram('rg');
  return path && (await runs(path, '--version')) ? { path, source: 'path' } : null;
}

export function startRipgrep(
  path: string,
  args: string[],
  folder: string,
): ChildProcessByStdio<null, Readable, Readable> {
  // The user's own ripgrep settings are for the terminal; some of them would garble the output. And libraries that are named
  // here could lie in the project.
  const isLeftOut = (name: string) => /^(RIPGREP_CONFIG_PATH$|LD_|DYLD_)/.test(name);
  const env = Object.fromEntries(Object.entries(usersEnvironment()).filter(([name]) => !isLeftOut(name)));
  const start = withinMemory(path, args);
  const child = spawn(start.file, start.args, {
    cwd: folder,
    env,
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
  });
  // A shell that starts it was started itself, and tells by these codes, which ripgrep doesn't have, that it could not.
  child.once('exit', code => {
    const reason = code === 127 ? 'ENOENT' : code === 126 ? 'EACCES' : null;
    if (reason) child.emit('error', new Error(`spawn ${path} ${reason}`));
  });
  return child;
}

/** Several may run at once. Large files that are searched across lines are held as a whole. */
const MOST_MEMORY_KB = Math.floor(totalmem() / 1024 / 4);

/**
 * For programs that read a project without being asked to: any ".ignore" in it may be a link to something endless, which
 * would fill the memory. Only Linux holds a program to such a limit.
 */
export function withinMemory(file: string, args: string[]): { file: string; args: string[] } {
  // Whatever is missing fails in the usual way then.
  if (process.platform !== 'linux' || !existsSync(file)) return { file, args };
  const script = `ulimit -d ${MOST_MEMORY_KB} 2>/dev/null; exec "$0" "$@"`;
  return { file: '/bin/sh', args: ['-c', script, file, ...args] };
}

export async function isExecutableFile(path: string): Promise<boolean> {
  try {
    await access(path, constants.X_OK);
    return (await stat(path)).isFile();
  } catch {
    return false;
  }
}

async function bundledRipgrep(): Promise<string | null> {
  try {
    return (await import('@vscode/ripgrep')).rgPath;
  } catch {
    // There is none for this kind of computer.
    return null;
  }
}

function runs(program: string, argument: string): Promise<boolean> {
  return new Promise(resolve => {
    const child = spawn(program, [argument], { stdio: 'ignore', windowsHide: true });
    child.once('error', () => resolve(false));
    child.once('close', code => resolve(code === 0));
  });
}
