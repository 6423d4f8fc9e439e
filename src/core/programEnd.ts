import type { ChildProcess } from 'node:child_process';

/** For what is still on its way when the program has ended. */
const LAST_OUTPUT_MS = 100;

/**
 * Resolves with the program's exit code once its output was read; null when a signal ended it. What it has left running in
 * the background, as the hooks of git do, can hold the output open for hours: nobody waits for that.
 */
export function programEnd(child: ChildProcess): Promise<number | null> {
  return new Promise((resolve, reject) => {
    child.on('error', reject);
    child.once('close', resolve);
    child.once('exit', code => {
      const letGoAndResolve = () => {
        letGo(child);
        resolve(code);
      };
      // After a busy moment, the output is read only between the two.
      setTimeout(() => setImmediate(letGoAndResolve), LAST_OUTPUT_MS);
    });
  });
}

/** Goes on reading, since a program that writes to a closed output is ended by the system. */
function letGo({ stdout, stderr }: ChildProcess) {
  for (const stream of [stdout, stderr]) {
    stream?.removeAllListeners('data').resume();
    // A socket, though its type doesn't tell: it must not keep this process alive.
    (stream as { unref?(): void } | null)?.unref?.();
  }
}
