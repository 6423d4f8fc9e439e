/** Addresses that never reach the network can't be stopped outside the page. Such a document would have no address
 *  that can be typed or kept, and `mailto:` would start another program. */
export function stayOnWeb() {
  navigation.addEventListener('navigate', event => {
    const { url, sameDocument } = event.destination;
    if (sameDocument || event.downloadRequest !== null || !event.cancelable) return;
    const { protocol } = new URL(url);
    if (/^https?:$/.test(protocol) || url === 'about:blank') return;
    if (window !== top && /^(about|blob|data):$/.test(protocol)) return;
    event.preventDefault();
  });
}
