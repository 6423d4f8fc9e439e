/*
 * Compares two ways of clicking a button and answers how many times as long the agent's tool
 * takes. The clicks happen inside the program at `PROGRAM`, which is started with a port in its
 * environment. A conversation must exist first, since its session id goes into the request along
 * with the address of a small counting page. The answer to that request holds the timings of both
 * ways.
 */
import { join } from 'node:path';
import { limit, median } from '../bench.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { freePort, startSite } from '../site.ts';
import { withService } from './withApp.ts';

const PROGRAM = join(import.meta.dirname, '../../dist/testing/browserTools.js');
const PAGE = `<!doctype html><title>Counter</title><script>count = 0</script>
  <button onclick="count++">Count</button>`;

limit({
  name: "a click by the agent's browser tool: times as long as the same protocol commands alone",
  unit: 'times',
  aim: 1.5,
  rounds: 3,
  ours: async () => {
    const site = await startSite((_request, response) => {
      response.writeHead(200, { 'content-type': 'text/html' }).end(PAGE);
    });
    const port = await freePort();
    try {
      return await withService(
        async app => {
          await openProject(app, 'harbour');
          await sendMessage(app, 'hello');
          await app.waitFor('button', 'Send message');
          const sessionId = await app.evaluate<[], string>(
            'orvanteelDesktop.bootstrap().then(({ activeSessionId }) => activeSessionId)',
          );
          const body = JSON.stringify({ sessionId, url: `${site.address}/` });
          const response = await fetch(`http://127.0.0.1:${port}`, { method: 'POST', body });
          const { clicks, count } = await response.json();
          // Each entry of `clicks` stands for two clicks, one for each way: 5 entries need a count
          // of 10. A click that missed the page would otherwise make its way look fast.
          if (count !== 2 * clicks.length) throw new Error(`${count} clicks have reached the page.`);
          const timeOf = (way: string) => median(clicks.map((click: Record<string, number>) => click[way]!));
          // A returned number replaces the measured duration, so starting the program doesn't
          // count. Medians of 6 ms and 4 ms give 1.5, which just reaches the aim.
          return timeOf('tool') / timeOf('bare');
        },
        { program: PROGRAM, env: { BROWSER_TOOLS_PORT: String(port) } },
      );
    } finally {
      await site.stop();
    }
  },
});
