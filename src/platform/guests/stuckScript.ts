import { setTimeout as sleep } from 'node:timers/promises';
import type { Session } from '../browser/connection.ts';

/** No script works that long before anybody leaves its page, unless it never ends. */
const STUCK_SCRIPT_MS = 2000;
/** On a busy computer a page takes a while to notice that its script has been ended. */
const LONGEST_END_MS = 8000;

/** False when nothing ends it: a page that loops while its next document is about to come hears of nothing. */
export async function endStuckScript(session: Session, frameId: string): Promise<boolean> {
  const isAnswered = () =>
    new Promise<true>(resolve => {
      const answer = () => {
        off();
        resolve(true);
      };
      // A document that arrives in this moment takes the answer away.
      const off = session.on('Page.frameNavigated', ({ frame }) => {
        if (frame.id === frameId) answer();
      });
      session.send('Runtime.evaluate', { expression: '0' }).then(answer, answer);
    });
  const first = isAnswered();
  if (await Promise.race([first, sleep(STUCK_SCRIPT_MS, false, { ref: false })])) return true;
  const ended = session.send('Runtime.terminateExecution').catch(() => {});
  // When the script has ended by itself meanwhile, the next one is ended in its place. That must not be one of the
  // next document.
  const settled = Promise.all([first, ended]).then(isAnswered);
  return Promise.race([settled, sleep(LONGEST_END_MS, false, { ref: false })]);
}
