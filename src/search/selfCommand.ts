import { dirname, join } from 'node:path';
import { isSea } from 'node:sea';
import { isExecutableFile } from '../core/programs.ts';
import { inspectRipgrepBinary } from '../core/ripgrep.ts';
import { statusOf } from './fileStatus.ts';

/** Packed into one file with Node.js it has no script. */
const script = isSea() ? null : process.argv[1];

/** How to start this very program with other arguments. */
export function commandOfOurs(...args: string[]): string[] {
  return script ? [process.execPath, script, ...args] : [process.execPath, ...args];
}

/** Changes with an update, after which what runs already must not answer any more: its rules may be old. */
export function stateOfOurProgram(): string {
  const status = statusOf(script ?? process.execPath);
  return `${status?.ino} ${status?.size} ${status?.mtimeMs}`;
}

/** The packed program has it beside itself. */
export async function findRipgrep(): Promise<string> {
  const beside = join(dirname(process.execPath), process.platform === 'win32' ? 'rg.exe' : 'rg');
  if (!script && (await isExecutableFile(beside))) return beside;
  const ripgrep = await inspectRipgrepBinary();
  if (!ripgrep) throw new Error('There is no ripgrep.');
  return ripgrep.path;
}
