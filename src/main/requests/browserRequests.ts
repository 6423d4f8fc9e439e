import type { Services } from '../services.ts';
import type { Requests } from './requests.ts';

/** What the agent does in the built-in browser, and how the page follows it. */
export function answerBrowserRequests(requests: Requests, { browser }: Services) {
  const ofSession = (answer: (sessionId: string) => unknown) => (sessionId: unknown) => {
    if (typeof sessionId !== 'string') throw new Error('Invalid browser session.');
    return answer(sessionId);
  };
  requests.answer({
    'desktop:browser-automation': ofSession(sessionId => browser.control.state(sessionId)),
    'desktop:browser-takeover': ofSession(sessionId => browser.takeover(sessionId)),
    'desktop:browser-clear': ofSession(sessionId => browser.clear(sessionId)),
    'desktop:browser-sync': input => browser.sync(input),
  });
  requests.answerRecords({
    'desktop:browser-claim-command': ({ requestId, sessionId }) =>
      typeof requestId === 'string' && typeof sessionId === 'string' && browser.claim(requestId, sessionId),
  });
}
