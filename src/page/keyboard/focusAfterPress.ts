/** These do something for the whole window. */
const isShortcut = ({ key, ctrlKey, metaKey, altKey }: KeyboardEvent) =>
  key !== 'Enter' && (ctrlKey || metaKey || altKey || /^F\d+$/.test(key));

/**
 * Gives the focus to what the user has asked for, once their press is over: while the mouse is being pressed, the browser would
 * mix up who has the focus, and move it again with the next press. A busy page hears of the next keys before that. The first of
 * them takes the focus there, and is none for what has had it until then. The answered function gives it up.
 */
export function focusAfterPress(focus: () => void): () => void {
  const waiting = new AbortController();
  const giveUp = () => {
    waiting.abort();
    clearTimeout(timer);
  };
  const take = () => {
    giveUp();
    focus();
  };
  const timer = setTimeout(take);
  const onKey = (event: KeyboardEvent) => {
    take();
    if (!isShortcut(event)) event.stopPropagation();
  };
  const options = { capture: true, signal: waiting.signal };
  addEventListener('keydown', onKey, options);
  addEventListener('pointerdown', giveUp, options);
  return giveUp;
}
