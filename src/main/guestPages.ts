import type { BrowserEvent } from '../protocol/browser/browser.ts';
import { matchPaneShortcut, type PaneAction } from '../protocol/workspace/paneShortcuts.ts';
import { isBrowserUrl } from '../core/browser/browserUrl.ts';
import type { AppPage, GuestPage, KeyInput } from '../platform/platform.ts';
import type { BrowserController } from '../core/browser/browserController.ts';
import { isWebAddress } from './webAddress.ts';

const MAX_NEW_TABS = 8;
const NEW_TABS_PERIOD_MS = 10_000;
const IS_MAC = process.platform === 'darwin';
/** Their user goes on in what these open. Behind the others they stay where they are. */
const LEADS_OUT = new Set<PaneAction>(['terminal', 'quickOpen', 'searchFiles']);

/** The pages of the built-in browser, as far as the window looks after them. */
export class GuestPages {
  readonly #page: AppPage;
  readonly #openOutside: (url: string) => void;
  /** When tabs were opened for pages that asked for one, oldest first. */
  readonly #newTabTimes: number[] = [];

  constructor(page: AppPage, browser: Pick<BrowserController, 'attach'>, openOutside: (url: string) => void) {
    this.#page = page;
    this.#openOutside = openOutside;
    page.onGuestAttaching(guest => {
      if (!isBrowserUrl(guest.url.trim())) guest.cancel();
    });
    page.onGuestAttached(guest => {
      browser.attach(guest);
      this.#attach(guest);
    });
  }

  #attach(guest: GuestPage) {
    guest.onWillNavigate(navigation => {
      if (!isBrowserUrl(navigation.url)) navigation.cancel();
    });
    guest.onWindowRequest(url => {
      // Pages write into empty ones.
      const mayOpen = isWebAddress(url) || url === 'about:blank';
      if (this.#page.destroyed || !mayOpen || !this.#mayOpenTab()) return;
      this.#push({ type: 'open-new-tab', webContentsId: guest.id, url });
    });
    guest.onMailRequest(url => this.#openOutside(withoutAttachments(url)));
    guest.takeKeys(
      key => {
        const pane = matchPaneShortcut(key, IS_MAC);
        if (pane) return LEADS_OUT.has(pane) ? 'leadsOut' : true;
        return isBrowserShortcut(key) && (key.code === 'KeyR' || 'leadsOut');
      },
      key => {
        // Holding a shortcut down acts once.
        if (!key.repeat) this.#onKey(guest, key);
      },
    );
  }

  #onKey(guest: GuestPage, key: KeyInput) {
    const pane = matchPaneShortcut(key, IS_MAC);
    if (pane) this.#page.send('desktop:pane-shortcut', pane);
    else if (key.code === 'KeyL') this.#push({ type: 'focus-address', webContentsId: guest.id });
    else if (key.code === 'KeyF') this.#push({ type: 'focus-find', webContentsId: guest.id });
    else if (!guest.destroyed) guest.reload({ ignoreCache: key.shiftKey });
  }

  #push(event: BrowserEvent) {
    this.#page.send('desktop:browser-event', event);
  }

  /** A page that opens one window after another must not bury the user's own tabs. */
  #mayOpenTab(): boolean {
    const now = Date.now();
    const times = this.#newTabTimes;
    while (times.length > 0 && times[0] < now - NEW_TABS_PERIOD_MS) times.shift();
    if (times.length >= MAX_NEW_TABS) return false;
    times.push(now);
    return true;
  }
}

/** Some mail programs would attach files of the user's that the link names. */
function withoutAttachments(mailAddress: string): string {
  const [receivers, query = ''] = mailAddress.split(/\?(.*)/s);
  const fields = query.split('&').filter(field => /^(?:to|cc|bcc|subject|body)=/i.test(field));
  return [receivers, ...(fields.length ? [fields.join('&')] : [])].join('?');
}

function isBrowserShortcut({ code, ctrlKey, metaKey, altKey, isComposing }: KeyInput): boolean {
  const isPrimaryHeld = IS_MAC ? metaKey : ctrlKey;
  return isPrimaryHeld && !altKey && !isComposing && ['KeyL', 'KeyF', 'KeyR'].includes(code);
}
