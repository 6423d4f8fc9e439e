import { LONGEST_ICON_ADDRESS, type GuestMessage } from '../line/guestMessage.ts';

/** More than any tab or tooltip shows. */
const LONGEST_TITLE = 1000;
/** Some pages change their title with every frame drawn. */
const PAUSE_MS = 100;

/** Tells title and icon of the document, and their changes. */
export function reportHead(tell: (message: GuestMessage) => void) {
  let told = '';
  let head: HTMLHeadElement | null = null;
  let pause: ReturnType<typeof setTimeout> | undefined;
  let changedMeanwhile = false;
  const report = () => {
    if (!document.documentElement) return;
    const title = document.title.slice(0, LONGEST_TITLE);
    const icons = document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i]');
    const icon = [...icons].find(({ href }) => href && href.length <= LONGEST_ICON_ADDRESS)?.href;
    const message: GuestMessage = { kind: 'head', title, icon };
    const text = JSON.stringify(message);
    if (text === told) return;
    told = text;
    tell(message);
  };
  const reportSoon = () => {
    if (pause !== undefined) return void (changedMeanwhile = true);
    report();
    pause = setTimeout(() => {
      pause = undefined;
      if (!changedMeanwhile) return;
      changedMeanwhile = false;
      reportSoon();
    }, PAUSE_MS);
  };

  // Only the head: most pages change their body all the time.
  const inHead = new MutationObserver(reportSoon);
  const look = () => {
    if (document.head !== head) {
      head = document.head;
      inHead.disconnect();
      if (head)
        inHead.observe(head, { childList: true, subtree: true, characterData: true, attributes: true });
    }
    if (head) reportSoon();
  };
  const outside = new MutationObserver(() => {
    if (document.documentElement) outside.observe(document.documentElement, { childList: true });
    look();
  });
  outside.observe(document, { childList: true });
  if (document.documentElement) outside.observe(document.documentElement, { childList: true });
  look();
  // Whoever hears that the document is ready finds its title and icon.
  document.addEventListener('DOMContentLoaded', report, { once: true });
}
