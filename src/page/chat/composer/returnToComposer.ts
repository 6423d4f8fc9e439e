const COMPOSER = '[contenteditable]:not([contenteditable="false"], [role="log"] *)';

/** As the `ref` of something that goes once the user is done with it: whoever had the focus in there writes on in the
 *  composer of the same conversation. */
export function returnToComposer(element: HTMLElement | null) {
  if (!element) return;
  const chat = element.closest('.center-pane, .side-chat');
  return () => {
    if (!element.contains(document.activeElement)) return;
    // Only once it is gone does the focus fall to the page, unless somebody else takes it.
    queueMicrotask(() => {
      if (document.activeElement === document.body) chat?.querySelector<HTMLElement>(COMPOSER)?.focus();
    });
  };
}
