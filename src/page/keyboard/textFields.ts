// Where text can be written.

export const TEXT_FIELD = 'input, textarea, [contenteditable]:not([contenteditable="false"])';

/** Whether the user writes there. */
export function isEditable(element: EventTarget | null): boolean {
  if (!(element instanceof HTMLElement)) return false;
  return isTextField(element) ? !element.disabled && !element.readOnly : element.isContentEditable;
}

export function isTextField(element: HTMLElement): element is HTMLInputElement | HTMLTextAreaElement {
  return element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
}

/** Whether the keyboard is in a web page when this element has it. */
export const isGuest = (element: Element | null | undefined) => element?.localName === 'orvanteel-guest';

export const isWritable = (element: Element | null) => element?.matches(TEXT_FIELD) || isGuest(element);

/** The text that has the keyboard, also if it is empty. */
export function focusedText(): HTMLElement | null {
  const { activeElement } = document;
  return activeElement instanceof HTMLElement && activeElement.matches(TEXT_FIELD) ? activeElement : null;
}
