/*
 * Watches two costs of a reply that streams in fast: how long the page takes to show a press of
 * Stop, and how much memory the Markdown reader holds on to. The first needs the whole application
 * and a service that keeps talking; the second runs the reader alone in this process.
 */
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { MarkdownReader } from '../../src/page/chat/markdown/markdownPieces.ts';
import { limit } from '../bench.ts';
import { openProject, sendMessage } from '../openProject.ts';
import type { Turn } from '../service/turn.ts';
import { withService } from './withApp.ts';

limit({
  name: 'from pressing Stop to the frame that shows it, while 300 kB of words arrive each second',
  aim: 200,
  rounds: 5,
  ours: () =>
    withService(async (app, service) => {
      await openProject(app, 'project');
      service.turn(speakFast);
      await sendMessage(app, 'Go');
      await app.waitUntil(() => (document.querySelector('.reply')?.textContent.length ?? 0) > 300_000);
      // Prepares the measurement before the click. The promise is stored on `window` instead of
      // being returned, as waiting for it here would hold up the click that settles it.
      await app.evaluate(() => {
        const shown = new Promise<number>(resolve => {
          // The timeout set within the frame callback runs after that frame's rendering.
          // `timeStamp` and `performance.now()` share one clock, so the time the press waited for
          // a busy page counts too.
          const onPress = ({ timeStamp }: Event) =>
            requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - timeStamp)));
          addEventListener('click', onPress, { once: true, capture: true });
        });
        Object.assign(window, { timeUntilShown: shown });
      });
      await app.click('button', 'Stop response');
      return app.evaluate<[], number>('timeUntilShown');
    }),
});

limit({
  name: 'memory for the pieces of a reply of 2 MB that has streamed in',
  unit: 'bytes a character',
  aim: 10,
  rounds: 1,
  ours: () => {
    // The flag affects contexts made afterwards, hence the new one from which `gc` is fetched.
    setFlagsFromString('--expose_gc');
    const collectGarbage = runInNewContext('gc') as () => void;
    const reader = new MarkdownReader('');
    let text = '';
    collectGarbage();
    const before = process.memoryUsage().heapUsed;
    // Each step adds 5,101 characters and reads the whole text so far, as happens while a reply
    // grows. It takes 393 steps to pass two million.
    while (text.length < 2_000_000) {
      text += `${'A line of words.\n'.repeat(300)}\n`;
      reader.read(text, true);
    }
    collectGarbage();
    const used = process.memoryUsage().heapUsed - before;
    // It is still there.
    reader.read(text, true);
    return used / text.length;
  },
});

async function speakFast(turn: Turn) {
  const begin = performance.now();
  for (let said = 0; ; await turn.pause(5)) {
    // Catches up with the clock after each pause: 300 characters a millisecond, so 10 ms call for
    // 600 tokens of about five characters. Each hundredth token begins a new paragraph.
    for (; said < (performance.now() - begin) * 300; said += 5) turn.token(said % 500 ? 'word ' : '\n\nAnd ');
  }
}
