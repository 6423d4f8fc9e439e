/** Listens on the window before anything else does, and keeps listening when the page writes its document anew:
 *  `document.open` takes all listeners away. */
export function listenFirst(listeners: Partial<Record<string, (event: any) => void>>) {
  const listen = () => {
    for (const [type, listener] of Object.entries(listeners)) {
      // Does nothing for those that are still there.
      addEventListener(type, listener!, { capture: true, passive: type === 'wheel' });
    }
  };
  listen();
  new MutationObserver(listen).observe(document, { childList: true });
}
