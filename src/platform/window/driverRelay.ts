import type { Connection } from '../browser/connection.ts';
import type { WindowBrowser } from './windowBrowser.ts';

type Request = { id: number; method: string; params?: object; sessionId?: string };

/** Lets a test that started the application drive its window: its messages go to the browser as they are. */
export function relayToDriver(browser: WindowBrowser) {
  if (!process.send) return;
  let connection: Connection | null = null;
  const tell = (message: object) => process.connected && process.send!(message);

  const follow = (sessionId: string) => {
    const session = connection!.session(sessionId);
    session.on('*', event => tell({ cdp: { ...event, sessionId } }));
    session.onEnd(() => tell({ cdp: { method: 'Target.detachedFromTarget', params: { sessionId } } }));
  };

  const answer = async ({ id, method, params, sessionId }: Request) => {
    try {
      if (!connection) throw new Error('No window is open.');
      const session = sessionId ? connection.session(sessionId) : connection.browser;
      const result = await session.send(method, params);
      if (method.startsWith('Target.attachTo')) follow(result.sessionId);
      tell({ cdp: { id, sessionId, result } });
    } catch (error) {
      tell({ cdp: { id, sessionId, error: { message: (error as Error).message } } });
    }
  };

  process.on('message', (message: { cdp?: Request }) => {
    if (message.cdp) void answer(message.cdp);
  });
  // A driver that was killed leaves nobody else to close the window.
  process.once('disconnect', () => process.kill(process.pid, 'SIGTERM'));
  // The application ends by itself, not because or although its driver listens.
  process.channel?.unref();

  browser.windowOpened.on(host => {
    host.attached.on(() => {
      connection = host.connection;
      host.session.on('Page.loadEventFired', () => tell({ ready: { pageTargetId: host.targetId } }));
    });
  });
}
