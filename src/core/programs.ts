import { execFile, type ChildProcess, type ExecFileOptionsWithStringEncoding } from 'node:child_process';
import { constants, existsSync } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import { totalmem } from 'node:os';
import { delimiter, isAbsolute, join } from 'node:path';
import { promisify } from 'node:util';

/**
 * The absolute path of a program such as "git", or null. Started by its bare name with a project as working
 * folder, Windows would rather run a program of that name out of the project.
 */
export async function findProgram(name: string, path = process.env.PATH): Promise<string | null> {
  const fileName = process.platform === 'win32' ? `${name}.exe` : name;
  for (const folder of programFolders(path)) {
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

/** Several may run at once. Large files that are searched across lines are held as a whole. */
const MEMORY_TO_READ_KB = Math.floor(totalmem() / 1024 / 4);
/** For those that only list files, which hold no more than their names. */
export const MEMORY_TO_LIST_KB = 1024 * 1024;

/**
 * For programs that read a project without being asked to: any ".ignore" in it may be a link to something endless, which
 * would fill the memory. Only Linux holds a program to such a limit.
 */
export function withinMemory(
  file: string,
  args: string[],
  mostKb = MEMORY_TO_READ_KB,
): { file: string; args: string[] } {
  // Whatever is missing fails in the usual way then.
  if (process.platform !== 'linux' || !existsSync(file)) return { file, args };
  const script = `ulimit -d ${mostKb} 2>/dev/null; exec "$0" "$@"`;
  return { file: '/bin/sh', args: ['-c', script, file, ...args] };
}

const looking = new Set<ChildProcess>();
process.on('exit', () => looking.forEach(child => child.kill()));

/**
 * For programs that only look at a project. A pipe among its files, by the name of a list of rules, keeps them waiting for ever,
 * and nobody would end them once the application has gone.
 */
export function endWithApplication<Child extends ChildProcess>(child: Child): Child {
  looking.add(child);
  const forget = () => looking.delete(child);
  child.once('exit', forget).once('error', forget);
  return child;
}

/** What such a program prints. */
export async function readLooking(
  file: string,
  args: string[],
  options: Omit<ExecFileOptionsWithStringEncoding, 'encoding'>,
): Promise<string> {
  const running = promisify(execFile)(file, args, { windowsHide: true, ...options, encoding: 'utf8' });
  endWithApplication(running.child);
  return (await running).stdout;
}

export async function isExecutableFile(path: string): Promise<boolean> {
  try {
    await access(path, constants.X_OK);
    return (await stat(path)).isFile();
  } catch {
    return false;
  }
}
