// Tests of the page are checked without the types of Node.js.
declare const process: { cpuUsage(): { user: number; system: number } };

/** Milliseconds that this process has worked so far. What else keeps the computer busy doesn't count, so that limits hold
 *  there, too. */
export function processorTime(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
}
