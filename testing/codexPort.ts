import { once } from 'node:events';
import { createServer, type Server } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { onTestFinished } from 'vitest';

const CALLBACK_PORT = 1455;
const TURN_PORT = 14_550;

/**
 * Gives the running test the one port that the browser comes back to from OpenAI's sign-in page. Other tests of this
 * computer that ask for it wait until this one has ended.
 */
export async function codexPortForTest() {
  // Listening marks the turn: unlike a file, it ends with the process, however that ends.
  const turn = await listenWhenFree(TURN_PORT);
  onTestFinished(() => close(turn));
  await close(await listenWhenFree(CALLBACK_PORT));
}

async function listenWhenFree(port: number): Promise<Server> {
  for (;;) {
    const server = createServer().listen(port, '127.0.0.1');
    try {
      await once(server, 'listening');
      return server;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
      await delay(50);
    }
  }
}

async function close(server: Server) {
  server.close();
  await once(server, 'close');
}
