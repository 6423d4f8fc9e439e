import { refuseAsMissing, type Requests } from './requests.ts';

/** What the agent does in the built-in browser, and how the page follows it. */
export function answerBrowserRequests(requests: Requests) {
  const browserAutomation = () => refuseAsMissing('browser automation');
  const ofSession = (answer: (sessionId: string) => unknown) => (sessionId: unknown) => {
    if (typeof sessionId !== 'string') throw new Error('Invalid browser session.');
    return answer(sessionId);
  };
  requests.answer({
    'desktop:browser-automation': ofSession(browserAutomation),
    'desktop:browser-takeover': ofSession(browserAutomation),
    'desktop:browser-clear': ofSession(browserAutomation),
    'desktop:browser-sync': browserAutomation,
  });
  requests.answerRecords({
    'desktop:browser-claim-command': ({ requestId, sessionId }) => {
      if (typeof requestId !== 'string' || typeof sessionId !== 'string') return false;
      return browserAutomation();
    },
  });
}
