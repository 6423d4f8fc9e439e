import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { untilAborted } from '../service/requests.ts';

/** What the browser brought back from the sign-in page. */
export interface BrowserCallback {
  code?: string;
  error?: string;
  errorDescription?: string;
}

interface CallbackReceiverOptions {
  /** What the sign-in page was given to send back: any program on this computer can reach the receiver. */
  state: string;
  /** Any free one when left out. */
  port?: number;
  /** What the redirect URI calls this computer. */
  hostname?: 'localhost' | '127.0.0.1';
  /** Requests for other paths are then not found; when left out, any path will do. */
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
  const { state, port = 0, hostname = '127.0.0.1', pathname, timeoutMessage, renderPage } = options;
  let complete: (callback: BrowserCallback) => void;
  const received = new Promise<BrowserCallback>(resolve => (complete = resolve));
  const server = createServer((request, response) => {
    const [path, ...query] = (request.url ?? '').split('?');
    if (pathname && path !== pathname) {
      response.writeHead(404, { 'Content-Type': 'text/plain; charset=utf-8', Connection: 'close' });
      response.end('Not Found');
      return;
    }
    const callback = readCallback(query.join('?'), state);
    // Only then: closing the receiver cuts whatever is still being sent.
    if (callback) response.once('close', () => complete(callback));
    response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', Connection: 'close' });
    response.end(renderPage(callback ?? { error: 'This page belongs to another sign-in.' }));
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

/** Null for what doesn't come from the page of this sign-in. */
function readCallback(queryText: string, state: string): BrowserCallback | null {
  const query = new URLSearchParams(queryText);
  if (query.get('state') !== state) return null;
  const valueOf = (name: string) => query.get(name) || undefined;
  return { code: valueOf('code'), error: valueOf('error'), errorDescription: valueOf('error_description') };
}
