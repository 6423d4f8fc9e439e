import { once } from 'node:events';
import { chmod, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { PassThrough, Writable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { WebSocket } from 'ws';
import { Connection } from '../../src/platform/browser/connection.ts';
import { findChromium } from '../../src/platform/browser/findChromium.ts';
import { PAGE_ORIGIN } from '../../src/platform/browser/pageAddress.ts';

// An installed application has nothing by which a test could drive its window. The browser that it starts is the
// user's choice, though, and this one listens to others, too.

const portFile = (home: string) => join(home, 'user-data', 'window', 'DevToolsActivePort');

/** Answers the path of the browser, for an application that will live in `home`. */
export async function writeOpenBrowser(home: string): Promise<string> {
  // From the last start.
  await rm(portFile(home), { force: true });
  const path = join(home, 'open-browser');
  await writeFile(path, `#!/bin/sh\nexec '${findChromium()}' "$@" --remote-debugging-port=0\n`);
  await chmod(path, 0o755);
  return path;
}

/** Speaks with that browser as soon as it is there. */
export function connectToOpenBrowser(home: string): Connection {
  const input = new PassThrough();
  const socket = openSocket(home).then(socket => {
    socket.on('message', (message: Buffer) => input.write(`${message.toString()}\0`));
    socket.on('close', () => input.destroy());
    return socket;
  });
  const output = new Writable({
    write(chunk: Buffer, _encoding, done) {
      socket.then(open => open.send(chunk.subarray(0, -1).toString(), done), done);
    },
  });
  return new Connection(output, input);
}

/** Resolves with the id of the application's page once that has loaded. */
export async function loadedPage(connection: Connection): Promise<string> {
  const { browser } = connection;
  for (; ; await sleep(20)) {
    const { targetInfos } = await browser.send('Target.getTargets', { filter: [{}] });
    const page = targetInfos.find((info: any) => info.type === 'app' && info.url.startsWith(PAGE_ORIGIN));
    if (!page) continue;
    const { targetId } = page;
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
    const expression = 'document.readyState';
    const { result } = await connection.session(sessionId).send('Runtime.evaluate', { expression });
    await browser.send('Target.detachFromTarget', { sessionId });
    if (result.value === 'complete') return targetId;
  }
}

async function openSocket(home: string): Promise<WebSocket> {
  for (;;) {
    const [port, path] = (await readFile(portFile(home), 'utf8').catch(() => '')).split('\n');
    if (port && path) {
      const socket = new WebSocket(`ws://127.0.0.1:${port}${path}`, { perMessageDeflate: false });
      await once(socket, 'open');
      return socket;
    }
    await sleep(10);
  }
}
