/** A page may put something of its own in the place of this one, and would get our listeners. */
const listenOnWindow = addEventListener.bind(window);

/** Listens on the window before anything else does, and keeps listening when the page writes its document anew:
 *  `document.open` takes all listeners away. */
export function listenFirst(listeners: Partial<Record<string, (event: any) => void>>) {
  const again = Object.entries(listeners).map(([type, listener]) =>
    listenOnWindow.bind(null, type, listener!, { capture: true, passive: type === 'wheel' }),
  );
  // Does nothing for those that are still there. A page could watch any other kind of loop.
  const listen = () => {
    for (let i = 0; i < again.length; i++) again[i]!();
  };
  listen();
  new MutationObserver(listen).observe(document, { childList: true });
}
