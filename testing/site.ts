import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';

/** A web site on this computer, for pages and servers of others. Stop it when it has served. */
export async function startSite(answer: RequestListener, wantedPort = 0) {
  const server = createServer(answer).listen(wantedPort, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  return {
    port,
    address: `http://127.0.0.1:${port}`,
    async stop() {
      if (!server.listening) return;
      const closed = once(server, 'close');
      server.close();
      server.closeAllConnections();
      await closed;
    },
  };
}

export type Site = Awaited<ReturnType<typeof startSite>>;

/** A port of this computer that was free a moment ago. */
export async function freePort(): Promise<number> {
  const { port, stop } = await startSite(() => {});
  await stop();
  return port;
}
