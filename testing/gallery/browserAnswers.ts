// The built-in browser as in the application, and an agent that holds the tab of the conversation "held".
import type { BrowserControlState } from '../../src/protocol/browser/browser.ts';
import { GuestPages } from '../../src/main/guestPages.ts';
import type { AppWindow, Platform } from '../../src/platform/platform.ts';

const held = (sessionId: string): BrowserControlState => ({
  sessionId,
  ...(sessionId === 'held' && { viewId: 'browser:gallery' }),
  active: sessionId === 'held',
  blocked: false,
});

export function answerForBrowser(channels: Platform['channels']) {
  channels.handle('desktop:browser-automation', (_from, sessionId: string) => held(sessionId));
  channels.handle('desktop:browser-takeover', ({ page }, sessionId: string) => {
    page.send('desktop:browser-automation', { sessionId, active: false, blocked: true });
  });
}

export const lookAfterPages = ({ page }: AppWindow) => new GuestPages(page, { attach() {} }, () => {});
