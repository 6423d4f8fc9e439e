import { useLayoutEffect, type Key, type RefObject } from 'react';
import { isTyping } from './lastInput.ts';
import { isEditable, isTextField } from './textFields.ts';

const COMPOSER = '.webview-composer';
const ROW = '.transcript [data-message-key]';

/** By conversation, the row of its transcript in which somebody has written last, unless they have gone on below since. */
const rowByChat = new Map<Key, string>();

/** Whoever comes back to a conversation goes on in the text that they have left there: in its composer or, in its place, in an
 *  earlier message or an answer that is half written. */
export function useReturnToText(chat: Key, transcriptRef: RefObject<HTMLElement | null>) {
  useLayoutEffect(() => {
    const pane = transcriptRef.current!.parentElement!;
    // It has taken the keyboard by now, unless somebody writes elsewhere.
    const composer = document.activeElement?.closest(COMPOSER);
    const row = rowByChat.get(chat);
    // What was typed before the conversation was there stands in the composer.
    if (row !== undefined && composer && pane.contains(composer) && !isTyping()) focusTextIn(pane, row);
    const onFocus = ({ target }: FocusEvent) => {
      if (!(target instanceof Element)) return;
      const key = isEditable(target) && target.closest<HTMLElement>(ROW)?.dataset.messageKey;
      if (key) rowByChat.set(chat, key);
      else if (target.closest(COMPOSER)) rowByChat.delete(chat);
    };
    pane.addEventListener('focusin', onFocus);
    return () => pane.removeEventListener('focusin', onFocus);
  }, [chat, transcriptRef]);
}

function focusTextIn(pane: Element, row: string) {
  const fields = pane.querySelectorAll<HTMLElement>(
    `[data-message-key="${CSS.escape(row)}"] :is([contenteditable="true"], input, textarea)`,
  );
  const field = [...fields].find(each => !each.closest('[inert]'));
  field?.focus({ preventScroll: true });
  // The browser begins at the start.
  if (field && isTextField(field)) field.setSelectionRange(field.value.length, field.value.length);
}
