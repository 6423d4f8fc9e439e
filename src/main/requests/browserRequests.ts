import type { BrowserControlState } from '../../protocol/browser.ts';
import { refuseAsMissing, type Requests } from './requests.ts';

/** What the agent does in the built-in browser, and how the page follows it. */
export function answerBrowserRequests(requests: Requests) {
  const ofSession = (answer: (sessionId: string) => unknown) => (sessionId: unknown) => {
    if (typeof sessionId !== 'string') throw new Error('Invalid browser session.');
    return answer(sessionId);
  };
  requests.answer({
    'desktop:browser-automation': ofSession((sessionId): BrowserControlState => ({
      sessionId,
      active: false,
      blocked: false,
    })),
    'desktop:browser-takeover': ofSession(() => refuseAsMissing('browser automation')),
    // Nobody uses the browser but the user, so nobody has to know its tabs.
    'desktop:browser-clear': ofSession(() => {}),
    'desktop:browser-sync': () => {},
    // There are no commands to claim.
    'desktop:browser-claim-command': () => false,
  });
}
