/** Whether the user writes there. */
export function isEditable(element: EventTarget | null): boolean {
  if (!(element instanceof HTMLElement)) return false;
  // Anything else counts if it inherits contenteditable from an ancestor, too.
  return isTextField(element) ? !element.disabled && !element.readOnly : element.isContentEditable;
}

/**
 * Goes by the element alone: a checkbox passes as well, and has no caret.
 */
export function isTextField(element: HTMLElement): element is HTMLInputElement | HTMLTextAreaElement {
  return element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
}
