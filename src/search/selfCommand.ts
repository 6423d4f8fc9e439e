import { statusOf } from './fileStatus.ts';

/** How to start this very program with other arguments; packed into one file with Node.js it has no script. */
export function commandOfOurs(...args: string[]): string[] {
  const script = process.argv[1];
  return script === process.execPath ? [process.execPath, ...args] : [process.execPath, script, ...args];
}

/** Changes with an update, after which what runs already must not answer any more: its rules may be old. */
export function stateOfOurProgram(): string {
  const status = statusOf(process.argv[1]);
  return `${status?.ino} ${status?.size} ${status?.mtimeMs}`;
}
