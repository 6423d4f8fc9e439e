import type { Terminal } from '@xterm/xterm';

const BACKSPACE = '\x7f';

/** An input method has this key. What it writes for that comes by itself. */
export const isTakenByMethod = (event: KeyboardEvent) => event.keyCode === 229;

/**
 * Sends what an input method writes, and shows it while it is being composed. The widget would look into its field in a
 * later step for that: when the next word has already begun, it finds too much or nothing. So it is told of no composing,
 * and mustn't handle the keys that such a method has taken.
 */
export function takeMethodInput(widget: Terminal, type: (text: string) => void): () => void {
  const terminal = widget.element!;
  const field = widget.textarea!;
  const preview = terminal.querySelector<HTMLElement>('.composition-view')!;
  let isComposing = false;
  let isTaken = false;
  /** The widget has sent the character of that key. */
  let isPressed = false;
  let lengthBefore = 0;

  const placePreview = () => {
    if (!isComposing) return;
    const { left, top, height, lineHeight } = field.style;
    const { fontFamily, fontSize } = widget.options;
    Object.assign(preview.style, { left, top, height, lineHeight, fontFamily, fontSize: `${fontSize}px` });
    // So that the list of proposals stands below the end of the word.
    field.style.width = `${preview.offsetWidth}px`;
  };
  const compose = (event: CompositionEvent) => {
    event.stopPropagation();
    isComposing = event.type !== 'compositionend';
    preview.textContent = event.data;
    preview.classList.toggle('active', isComposing);
    if (event.type === 'compositionstart') widget.scrollToBottom();
    placePreview();
    if (!isComposing && event.data) type(event.data);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    isTaken = isTakenByMethod(event);
    isPressed = false;
  };
  const onKeyPress = () => {
    isPressed = true;
  };
  const onBeforeInput = (event: InputEvent) => {
    lengthBefore = field.value.length;
    // Asked by the menu. A shell undoes nothing, and the browser would take words out of the message.
    if (event.inputType.startsWith('history') && document.activeElement === field) event.preventDefault();
  };
  const onInput = (event: InputEvent) => {
    const isOfKey = isPressed;
    isPressed = false;
    if (isComposing || isOfKey) return;
    if (event.inputType === 'insertText' && event.data) {
      event.stopPropagation();
      type(event.data);
    } else if (isTaken && event.inputType.startsWith('delete')) {
      type(BACKSPACE.repeat(Math.max(0, lengthBefore - field.value.length)));
    }
  };

  const listening = new AbortController();
  // Before the widget's own, which are on the field.
  const options = { capture: true, signal: listening.signal };
  terminal.addEventListener('compositionstart', compose, options);
  terminal.addEventListener('compositionupdate', compose, options);
  terminal.addEventListener('compositionend', compose, options);
  terminal.addEventListener('keydown', onKeyDown, options);
  terminal.addEventListener('keypress', onKeyPress, options);
  terminal.addEventListener('beforeinput', event => onBeforeInput(event as InputEvent), options);
  terminal.addEventListener('input', event => onInput(event as InputEvent), options);
  const rendering = widget.onRender(placePreview);
  return () => {
    listening.abort();
    rendering.dispose();
  };
}
