/*
 * Builds icon addresses for web links and marks the transcript's links with them. The hook ties
 * one LinkFavicons to the pane; it scans at once and again after DOM changes, and each new link is
 * probed before its icon is shown. Results are written to the link as data attributes and a CSS
 * variable, for style sheets to use.
 */
import { useEffect } from 'react';
import { FAVICON_SERVICE_URL } from '../../../protocol/settings/publisherAddresses.ts';

const FAVICON_SIZE = 32;
const SCAN_DELAY = 300;
const LOCAL_HOST =
  /\.(local|internal|localhost|intranet|lan|corp|private|home|home\.arpa|test|invalid|example)$/;
const IPV4 = /^\d{1,3}(\.\d{1,3}){3}$/;

/** Empty for what the service can't know, or shouldn't: names of a private network stay there. */
export function faviconUrlFor(link: string, service = FAVICON_SERVICE_URL): string {
  if (!service || !URL.canParse(link)) return '';
  const { protocol, hostname } = new URL(link);
  if (protocol !== 'http:' && protocol !== 'https:') return '';
  // A closing dot would otherwise get "printer.local." past the suffix test below.
  const host = hostname.toLowerCase().replace(/\.+$/, '');
  if (!host.includes('.') || host.includes(':') || IPV4.test(host) || LOCAL_HOST.test(host)) return '';
  return `${service}?domain=${encodeURIComponent(`${protocol}//${host}`)}&sz=${FAVICON_SIZE}`;
}

/** Puts the icons of their sites before the web links of the transcript. */
export function useLinkFavicons(centrePane: HTMLElement | null) {
  useEffect(() => {
    if (!centrePane || !FAVICON_SERVICE_URL) return;
    const favicons = new LinkFavicons(centrePane);
    return () => favicons.dispose();
  }, [centrePane]);
}

class LinkFavicons {
  readonly #centrePane: HTMLElement;
  readonly #observer: MutationObserver;
  readonly #probes = new Map<string, Promise<boolean>>();
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isStopped = false;

  constructor(centrePane: HTMLElement) {
    this.#centrePane = centrePane;
    this.#observer = new MutationObserver(() => {
      // A pending timer is kept, not restarted, so text that keeps streaming in can't put the scan
      // off for ever.
      this.#timer ??= setTimeout(() => this.#scan(), SCAN_DELAY);
    });
    // Only href is watched among the attributes; the data and style attributes that #decorate
    // writes would otherwise set off further scans.
    this.#observer.observe(centrePane, { childList: true, subtree: true, attributeFilter: ['href'] });
    this.#scan();
  }

  dispose() {
    this.#isStopped = true;
    this.#observer.disconnect();
    clearTimeout(this.#timer);
  }

  #scan() {
    this.#timer = undefined;
    for (const link of this.#centrePane.querySelectorAll<HTMLElement>('.transcript .prose a[href^="http"]')) {
      if (link.dataset.faviconFor !== link.getAttribute('href')) void this.#decorate(link);
    }
  }

  async #decorate(link: HTMLElement) {
    const href = link.getAttribute('href')!;
    // Set before the wait, so that a scan in the meantime doesn't take up the same link again.
    link.dataset.faviconFor = href;
    link.dataset.favicon = 'pending';
    link.style.removeProperty('--link-favicon');
    const address = faviconUrlFor(href);
    const isThere = address !== '' && (await this.#probe(address));
    // During the probe the link may have been removed or given another href, whose own call then
    // decides.
    if (this.#isStopped || !link.isConnected || link.getAttribute('href') !== href) return;
    if (isThere) link.style.setProperty('--link-favicon', `url(${JSON.stringify(address)})`);
    link.dataset.favicon = isThere ? 'ready' : 'none';
  }

  #probe(address: string) {
    let probe = this.#probes.get(address);
    if (!probe) {
      // Resolves to false on failure and never rejects. The promise is kept, so links to one site
      // share a single request, failed ones included.
      probe = new Promise(resolve => {
        const image = new Image();
        image.onload = () => resolve(image.naturalWidth > 0);
        image.onerror = () => resolve(false);
        image.src = address;
      });
      this.#probes.set(address, probe);
    }
    return probe;
  }
}
