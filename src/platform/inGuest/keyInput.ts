import type { KeyInput } from '../../protocol/browser/guestPage.ts';

export function keyInput(event: KeyboardEvent): KeyInput {
  const { code, repeat, metaKey, ctrlKey, altKey, shiftKey } = event;
  // The first key of a composition only shows by its old number.
  const isComposing = event.isComposing || event.keyCode === 229;
  return { code, repeat, metaKey, ctrlKey, altKey, shiftKey, isComposing };
}
