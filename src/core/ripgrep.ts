import { spawn, type ChildProcessByStdio } from 'node:child_process';
import type { Readable } from 'node:stream';
import { lookingEnvironment } from './environment.ts';
import {
  endWithApplication,
  findProgram,
  isExecutableFile,
  MEMORY_TO_LIST_KB,
  withinMemory,
} from './programs.ts';

export interface RipgrepBinary {
  path: string;
  source: 'bundled' | 'path';
}

/** The ripgrep that came with the application, else a working one of the user's. */
export async function inspectRipgrepBinary(): Promise<RipgrepBinary | null> {
  const bundled = await findBundledRipgrep();
  if (bundled) return { path: bundled, source: 'bundled' };
  const path = await findProgram('rg');
  return path && (await runs(path, '--version')) ? { path, source: 'path' } : null;
}

/** Null where none came with the application, as for some kinds of computers. */
export async function findBundledRipgrep(): Promise<string | null> {
  const path = await import('@vscode/ripgrep').then(
    ({ rgPath }) => rgPath,
    () => null,
  );
  return path && (await isExecutableFile(path)) ? path : null;
}

/** The signal ends it, which it tells as an error. */
export function startRipgrep(
  path: string,
  args: string[],
  folder: string,
  { signal, mostMemoryKb }: { signal?: AbortSignal; mostMemoryKb?: number } = {},
): ChildProcessByStdio<null, Readable, Readable> {
  // The user's own ripgrep settings are for the terminal; some of them would garble the output.
  const { RIPGREP_CONFIG_PATH: _, ...env } = lookingEnvironment();
  const start = withinMemory(path, args, mostMemoryKb);
  const child = endWithApplication(
    spawn(start.file, start.args, {
      cwd: folder,
      env,
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
      signal,
    }),
  );
  // A shell that starts it was started itself, and tells by these codes, which ripgrep doesn't have, that it could not.
  child.once('exit', code => {
    const reason = code === 127 ? 'ENOENT' : code === 126 ? 'EACCES' : null;
    if (reason) child.emit('error', new Error(`spawn ${path} ${reason}`));
  });
  return child;
}

/** For the names of files alone. */
export const listWithRipgrep = (path: string, args: string[], folder: string) =>
  startRipgrep(path, [...args, '--files'], folder, { mostMemoryKb: MEMORY_TO_LIST_KB });

function runs(program: string, argument: string): Promise<boolean> {
  return new Promise(resolve => {
    const child = spawn(program, [argument], { stdio: 'ignore', windowsHide: true });
    child.once('error', () => resolve(false));
    child.once('close', code => resolve(code === 0));
  });
}
