import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { renderCallbackPage } from './callbackPage.ts';

/** What the browser brought back from the sign-in page. */
export interface BrowserCallback {
  code?: string;
  state?: string;
  error?: string;
}

export interface CallbackReceiver {
  redirectUri: string;
  waitForCallback(timeoutMs: number): Promise<BrowserCallback>;
  close(): void;
}

/** Listens on this computer for the browser that comes back from the sign-in page with this state. */
export async function startCallbackReceiver(expectedState: string): Promise<CallbackReceiver> {
  let complete: (callback: BrowserCallback) => void;
  const received = new Promise<BrowserCallback>(resolve => (complete = resolve));
  const server = createServer((request, response) => {
    const callback = readCallback(request.url ?? '');
    const isSuccess = !callback.error && Boolean(callback.code) && callback.state === expectedState;
    // Only then: closing the receiver cuts whatever is still being sent.
    response.once('close', () => complete(callback));
    response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', Connection: 'close' });
    response.end(renderCallbackPage(isSuccess));
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(0, '127.0.0.1', resolve);
  });
  let timer: NodeJS.Timeout | undefined;
  return {
    redirectUri: `http://127.0.0.1:${(server.address() as AddressInfo).port}/callback`,
    async waitForCallback(timeoutMs) {
      const timeout = new Promise<never>((_resolve, reject) => {
        const fail = () => reject(new Error('Timed out waiting for browser authentication callback.'));
        timer = setTimeout(fail, timeoutMs);
      });
      try {
        return await Promise.race([received, timeout]);
      } finally {
        clearTimeout(timer);
      }
    },
    close() {
      clearTimeout(timer);
      server.close();
      // Browsers keep connections open that they may never use.
      server.closeAllConnections();
    },
  };
}

function readCallback(requestUrl: string): BrowserCallback {
  const query = new URLSearchParams(requestUrl.split('?').slice(1).join('?'));
  const valueOf = (name: string) => query.get(name) || undefined;
  return { code: valueOf('code'), state: valueOf('state'), error: valueOf('error') };
}
