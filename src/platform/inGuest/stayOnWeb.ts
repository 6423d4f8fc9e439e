import { LONGEST_ADDRESS, type GuestMessage } from '../line/guestMessage.ts';

/** Addresses that never reach the network can't be stopped outside the page. Such a document would have no address
 *  that can be typed or kept, and `mailto:` would start another program: the user's own click on a link does that. */
export function stayOnWeb(tell: (message: GuestMessage) => void) {
  navigation.addEventListener('navigate', event => {
    const { url, sameDocument } = event.destination;
    if (sameDocument || event.downloadRequest !== null || !event.cancelable) return;
    const { protocol } = new URL(url);
    if (/^https?:$/.test(protocol) || url === 'about:blank') return;
    if (window !== top && /^(about|blob|data):$/.test(protocol)) return;
    event.preventDefault();
    if (protocol === 'mailto:' && event.userInitiated && url.length <= LONGEST_ADDRESS)
      tell({ kind: 'mail', url });
  });
}
