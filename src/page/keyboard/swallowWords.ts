import { LAYER } from './places.ts';

/**
 * For a panel that has come over what somebody was writing: the next words go nowhere, rather than into what is shown now or
 * to the agent, until its user presses something. Nothing else gives a panel the focus, neither the mouse nor the Tab key.
 */
export function swallowWords(panel: HTMLElement) {
  const keeping = new AbortController();
  const letGo = () => {
    keeping.abort();
    panel.removeAttribute('tabindex');
    panel.blur();
  };
  const { signal } = keeping;
  const onFocus = () => {
    const { activeElement, body } = document;
    // A menu or a dialog gives it back.
    if (activeElement !== panel && activeElement !== body && !activeElement?.closest(LAYER)) letGo();
  };
  // A press in a web page takes the focus from the window.
  for (const type of ['focusin', 'blur']) addEventListener(type, onFocus, { signal });
  const onPress = ({ target, defaultPrevented }: MouseEvent) => {
    // What leaves the focus where it is leaves it here, too.
    if (!defaultPrevented || panel.contains(target as Node)) letGo();
  };
  addEventListener('mousedown', onPress, { signal });
  const onKey = (event: KeyboardEvent) => {
    const { key, ctrlKey, metaKey, altKey } = event;
    // What was open when the panel came has given the focus back to the text, which is gone.
    if (document.activeElement === document.body) panel.focus({ preventScroll: true });
    if (document.activeElement !== panel) return;
    if (key === 'Escape') letGo();
    else if (!ctrlKey && !metaKey && !altKey && !/^(Tab|F\d+)$/.test(key)) event.preventDefault();
  };
  addEventListener('keydown', onKey, { signal, capture: true });
  panel.tabIndex = -1;
  // A menu would close.
  if (!document.activeElement?.closest(LAYER)) panel.focus({ preventScroll: true });
}
