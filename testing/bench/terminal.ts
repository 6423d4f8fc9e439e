/*
 * Measures how long the event loop is blocked while a real shell prints through the terminal
 * manager.
 */
import { TerminalManager } from '../../src/core/workspace/terminals/terminalManager.ts';
import { limit } from '../bench.ts';

/** How long another request waits at most while a program prints this much, and a page takes it piece by piece. */
limit({
  name: 'hold-up of others while a terminal prints 50 MB',
  aim: 50,
  rounds: 5,
  ours: async () => {
    const terminals = new TerminalManager();
    let longest = 0;
    let received = 0;
    let last = performance.now();
    // A tick that comes late shows the hold-up: after ticks at 10 and 45 ms, `longest` is at least
    // 35.
    const timer = setInterval(() => {
      const now = performance.now();
      longest = Math.max(longest, now - last);
      last = now;
    }, 1);
    const ended = new Promise<void>(resolve => {
      terminals.subscribe(event => {
        if (event.type === 'exit') resolve();
        if (event.type !== 'data') return;
        received += event.data.length;
        // The promise stands for a page that takes a piece only in a later turn of the event loop.
        return new Promise(taken => setImmediate(taken));
      });
    });
    const { id } = terminals.create(process.cwd(), { ownerSessionId: 'bench' });
    terminals.write(id, 'yes 0123456789012345678901234567890123456789 | head -c 50000000; exit\n');
    await ended;
    clearInterval(timer);
    // A command that failed early would otherwise pass as a very short hold-up.
    if (received < 50_000_000) throw new Error(`Only ${received} characters came.`);
    return longest;
  },
});
