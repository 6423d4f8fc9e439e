import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { untilAborted } from '../service/requests.ts';

/** What the browser brought back from the sign-in page. */
export interface BrowserCallback {
  code?: string;
  state?: string;
  error?: string;
  errorDescription?: string;
}

export interface CallbackReceiverOptions {
  /** Any free one when left out. */
  port?: number;
  /** What the redirect URI calls this computer. */
  hostname?: 'localhost' | '127.0.0.1';
  /** Requests for other paths are then not found; when left out, every request is the callback. */
  pathname?: string;
  timeoutMessage: string;
  renderPage(callback: BrowserCallback): string;
}

export interface CallbackReceiver {
  redirectUri: string;
  waitForCallback(timeoutMs: number, signal?: AbortSignal): Promise<BrowserCallback>;
  /** Resolves when the port is free again; may be called more than once. */
  close(): Promise<void>;
}

/** Listens on this computer for the browser that comes back from a sign-in page. */
export async function startCallbackReceiver(options: CallbackReceiverOptions): Promise<CallbackReceiver> {
  const { port = 0, hostname = '127.0.0.1', pathname, timeoutMessage, renderPage } = options;
  let complete: (callback: BrowserCallback) => void;
  const received = new Promise<BrowserCallback>(resolve => (complete = resolve));
  const server = createServer((request, response) => {
    const [path, ...query] = (request.url ?? '').split('?');
    if (pathname && path !== pathname) {
      response.writeHead(404, { 'Content-Type': 'text/plain; charset=utf-8', Connection: 'close' });
      response.end('Not Found');
      return;
    }
    const callback = readCallback(query.join('?'));
    // Only then: closing the receiver cuts whatever is still being sent.
    response.once('close', () => complete(callback));
    response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', Connection: 'close' });
    response.end(renderPage(callback));
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  return {
    redirectUri: `http://${hostname}:${(server.address() as AddressInfo).port}${pathname ?? '/callback'}`,
    async waitForCallback(timeoutMs, signal) {
      let timer: NodeJS.Timeout | undefined;
      const timeout = new Promise<never>((_resolve, reject) => {
        // A wait that was given up must not keep the application from ending.
        timer = setTimeout(() => reject(new Error(timeoutMessage)), timeoutMs).unref();
      });
      try {
        return await untilAborted(Promise.race([received, timeout]), signal);
      } finally {
        clearTimeout(timer);
      }
    },
    close() {
      return new Promise(resolve => {
        server.close(() => resolve());
        // Browsers keep connections open that they may never use.
        server.closeAllConnections();
      });
    },
  };
}

function readCallback(queryText: string): BrowserCallback {
  const query = new URLSearchParams(queryText);
  const valueOf = (name: string) => query.get(name) || undefined;
  return {
    code: valueOf('code'),
    state: valueOf('state'),
    error: valueOf('error'),
    errorDescription: valueOf('error_description'),
  };
}
