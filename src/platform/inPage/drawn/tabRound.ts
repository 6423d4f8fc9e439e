/** The browser has more places than the Tab key stops at. */
const PASSED = '[tabindex="-1"], [type="radio"]:not(:checked), label, legend';

/**
 * The browser alone knows which place is a dialog's last. There only while it looks for the next one, this is in nobody's
 * way. There is only one: of two, if a busy page hadn't yet removed the first, each would pass the focus on to the other
 * without end.
 */
const end = document.createElement('div');
end.tabIndex = 0;
end.style.position = 'fixed';

/**
 * To be called before the browser acts on a Tab key. Behind the last place of a modal dialog that would lead out of the page,
 * where the next Enter opens the browser's own menu of the window; it leads to the first one instead, and back likewise.
 */
export function tabRound(event: KeyboardEvent, dialog: HTMLDialogElement) {
  const goRound = () => {
    const places = [...dialog.querySelectorAll<HTMLElement>(`:not(${PASSED})`)].filter(each => each !== end);
    if (event.shiftKey) places.reverse();
    const root = dialog.getRootNode() as Document | ShadowRoot;
    // What is hidden or disabled takes no focus.
    const isTaken = (place: HTMLElement) => {
      place.focus();
      return root.activeElement === place;
    };
    if (!places.some(isTaken)) dialog.focus();
  };
  end.onfocus = goRound;
  if (event.shiftKey) dialog.prepend(end);
  else dialog.append(end);
  setTimeout(() => end.remove());
  // After a press on its text the dialog itself has the focus, and nothing comes before that.
  if (event.shiftKey && dialog.matches(':focus')) {
    event.preventDefault();
    goRound();
  }
}
