import { spawn } from 'node:child_process';
import { constants as os } from 'node:os';

/** Runs a program of Node.js in our place: it has the terminal, gets our signals, and its exit code is the
 *  answer.
 *  @returns {Promise<number>} */
export function runInForeground(args, env = process.env) {
  return new Promise((resolve, reject) => {
    // In a group of its own: Ctrl+C reaches it once, through us, and not a second time from the terminal.
    const child = spawn(process.execPath, args, {
      env,
      stdio: 'inherit',
      detached: process.platform !== 'win32',
    });
    let last = { signal: '', at: 0 };
    for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
      process.on(signal, () => {
        // npm passes on what the terminal has already sent to all of us.
        if (last.signal === signal && performance.now() - last.at < 300) return;
        last = { signal, at: performance.now() };
        child.kill(signal);
      });
    }
    child.once('error', reject);
    child.once('exit', (code, signal) => resolve(code ?? 128 + os.signals[signal]));
  });
}
