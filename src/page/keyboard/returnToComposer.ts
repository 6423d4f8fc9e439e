import { wasPressedIn } from './lastInput.ts';
import { CHAT } from './places.ts';
import { expectStrayEnter } from './strayEnter.ts';
import { TEXT_FIELD } from './textFields.ts';

const COMPOSER = '[contenteditable]:not([contenteditable="false"], [role="log"] *)';

/** As the `ref` of something that goes once the user is done with it: whoever had the focus in there writes on in the
 *  composer of the same conversation. */
export function returnToComposer(element: HTMLElement | null) {
  if (!element) return;
  const chat = element.closest(CHAT);
  return () => {
    const { activeElement } = document;
    if (!element.contains(activeElement)) return;
    const isByKeyboard = activeElement!.matches(':focus-visible');
    // Only once it is gone does the focus fall to the page, unless somebody else takes it.
    queueMicrotask(() => {
      if (document.activeElement !== document.body) return;
      focusComposerIn(chat);
      if (isByKeyboard) expectStrayEnter();
    });
  };
}

/** Whoever has pressed this element writes in its conversation from now on, where they were if they do so already. */
export function goToComposer(element: HTMLElement) {
  const chat = element.closest(CHAT);
  const { activeElement } = document;
  if (!activeElement?.matches(TEXT_FIELD) || !chat?.contains(activeElement)) focusComposerIn(chat);
}

function focusComposerIn(chat: Element | null) {
  const composer = chat?.querySelector<HTMLElement>(COMPOSER);
  composer?.focus();
  // The next key would replace what was copied there before.
  if (composer && document.activeElement === composer) getSelection()!.collapseToEnd();
}

/** Whether the keyboard is with another conversation than that of this element, where nobody has asked for anything: what
 *  comes back there with it, a moment later, must not take the next words. */
export function isOtherChatFocused(element: HTMLElement): boolean {
  const chat = element.closest(CHAT);
  const { activeElement } = document;
  if (!chat || !activeElement?.matches(TEXT_FIELD)) return false;
  return !chat.contains(activeElement) && !wasPressedIn(chat);
}
