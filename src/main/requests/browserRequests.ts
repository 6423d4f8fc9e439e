/*
 * Passes the page's browser requests on to the browser service, and checks the session and request
 * IDs that it hands over on their own.
 */
import type { BrowserRequests } from '../../protocol/bridge/desktopApi.ts';
import type { Services } from '../services.ts';
import type { HandlersOf } from './requests.ts';

export function browserRequests({ browser }: Services): HandlersOf<BrowserRequests> {
  // Wraps a handler that needs nothing but a session ID, which is then surely a string.
  const ofSession =
    <Answer>(answer: (sessionId: string) => Answer) =>
    (sessionId: unknown) => {
      if (typeof sessionId !== 'string') throw new Error('Invalid browser session.');
      return answer(sessionId);
    };
  return {
    getBrowserAutomation: ofSession(sessionId => browser.control.state(sessionId)),
    takeOverBrowser: ofSession(sessionId => browser.takeover(sessionId)),
    clearBrowserWorkbench: ofSession(sessionId => browser.clear(sessionId)),
    syncBrowserWorkbench: input => browser.sync(input),
    // A malformed claim is answered with false, where the wrapper above throws.
    claimBrowserCommand: ({ requestId, sessionId }) =>
      typeof requestId === 'string' && typeof sessionId === 'string' && browser.claim(requestId, sessionId),
  };
}
