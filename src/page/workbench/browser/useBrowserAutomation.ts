import { useEffect, useState } from 'react';
import type { BrowserControlState } from '../../../protocol/browser/browser.ts';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { shareUnchanged } from '../../state/data/shareUnchanged.ts';

export interface BrowserAutomation {
  /** Null until it is known. */
  state: BrowserControlState | null;
  error: string;
  takeOver(): void;
}

/** Who has control of the conversation's browser: the agent or the user. */
export function useBrowserAutomation(sessionId: string): BrowserAutomation {
  const [state, setState] = useState<BrowserControlState | null>(null);
  const [failure, setFailure] = useState({ sessionId, text: '' });
  const fail = (error: unknown, fallback: string) =>
    setFailure({ sessionId, text: invokeErrorMessage(error, fallback) });

  useEffect(() => {
    if (!sessionId) return;
    let isWanted = true;
    const take = (next: BrowserControlState) => {
      if (next.sessionId !== sessionId) return;
      // What is told is newer than the answer.
      isWanted = false;
      // It is told again and again while the agent is at work.
      setState(last => shareUnchanged(last, next));
    };
    const stop = orvanteelDesktop.onBrowserAutomation(take);
    orvanteelDesktop.getBrowserAutomation(sessionId).then(
      answer => isWanted && take(answer),
      error => isWanted && fail(error, 'Could not find out who controls the browser.'),
    );
    return () => {
      isWanted = false;
      stop();
    };
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [sessionId]);

  return {
    state: state?.sessionId === sessionId ? state : null,
    error: failure.sessionId === sessionId ? failure.text : '',
    takeOver: () => {
      setFailure({ sessionId, text: '' });
      orvanteelDesktop
        .takeOverBrowser(sessionId)
        .catch(error => fail(error, 'Could not take over the browser.'));
    },
  };
}

/** What the buttons say about it. */
export const takeOverTooltip = ({ error, state }: BrowserAutomation) =>
  error ||
  (state?.blocked
    ? 'Browser automation is paused until your next request.'
    : 'Stop browser automation and take over. The chat can continue.');
