/** How to start this very program with other arguments; packed into one file with Node.js it has no script. */
export function commandOfOurs(...args: string[]): string[] {
  const script = process.argv[1];
  return script === process.execPath ? [process.execPath, ...args] : [process.execPath, script, ...args];
}
