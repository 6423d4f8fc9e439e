import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { limit } from '../bench.ts';
import { launchApp } from '../driver.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { startStandInService } from '../service/standInService.ts';

const PROGRAM = join(import.meta.dirname, '../../dist/testing/browserTools.js');
const PAGE = `<!doctype html><title>Counter</title><script>count = 0</script>
  <button onclick="count++">Count</button>`;

limit({
  name: "a click by the agent's browser tool: times as long as the same protocol commands alone",
  unit: 'times',
  aim: 1.5,
  rounds: 3,
  ours: async () => {
    const service = await startStandInService();
    const site = createServer((_request, response) =>
      response.writeHead(200, { 'content-type': 'text/html' }).end(PAGE),
    );
    const url = `http://127.0.0.1:${await listen(site)}/`;
    const port = await freePort();
    const env = { BROWSER_TOOLS_PORT: String(port) };
    const app = await launchApp({ backendUrl: service.url, program: PROGRAM, env });
    try {
      await openProject(app, 'harbour');
      await sendMessage(app, 'hello');
      await app.waitFor('button', 'Send message');
      const sessionId = await app.evaluate<[], string>(
        'orvanteelDesktop.bootstrap().then(({ activeSessionId }) => activeSessionId)',
      );
      const body = JSON.stringify({ sessionId, url });
      const response = await fetch(`http://127.0.0.1:${port}`, { method: 'POST', body });
      const { clicks, count } = await response.json();
      if (count !== 2 * clicks.length) throw new Error(`${count} clicks have reached the page.`);
      const median = (way: string) => {
        const times = clicks.map((click: Record<string, number>) => click[way]!);
        return times.sort((a: number, b: number) => a - b)[Math.floor(times.length / 2)];
      };
      return median('tool') / median('bare');
    } finally {
      await app.close();
      await service.close();
      site.close();
      site.closeAllConnections();
    }
  },
});

async function listen(server: Server): Promise<number> {
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  return (server.address() as AddressInfo).port;
}

async function freePort(): Promise<number> {
  const server = createServer();
  const port = await listen(server);
  await new Promise(resolve => server.close(resolve));
  return port;
}
