import type { GuestMessage } from '../guests/guestMessage.ts';

/** Tells title and icons of the document, and their changes. */
export function reportHead(tell: (message: GuestMessage) => void) {
  let told = '';
  let head: HTMLHeadElement | null = null;
  const report = () => {
    if (!document.documentElement) return;
    const { title } = document;
    const icons = [...document.querySelectorAll<HTMLLinkElement>('link[rel~="icon" i]')]
      .map(link => link.href)
      .filter(Boolean);
    const message: GuestMessage = { kind: 'head', title, icons };
    const text = JSON.stringify(message);
    if (text === told) return;
    told = text;
    tell(message);
  };

  // Only the head: most pages change their body all the time.
  const inHead = new MutationObserver(report);
  const look = () => {
    if (document.head !== head) {
      head = document.head;
      inHead.disconnect();
      if (head)
        inHead.observe(head, { childList: true, subtree: true, characterData: true, attributes: true });
    }
    if (head) report();
  };
  const outside = new MutationObserver(() => {
    if (document.documentElement) outside.observe(document.documentElement, { childList: true });
    look();
  });
  outside.observe(document, { childList: true });
  if (document.documentElement) outside.observe(document.documentElement, { childList: true });
  look();
  document.addEventListener('DOMContentLoaded', report);
}
