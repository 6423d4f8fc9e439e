import type { Stage } from './stage.ts';

const TEXT =
  'textarea, input:not([type="checkbox"], [type="radio"]), [contenteditable]:not([contenteditable="false"])';

/**
 * The browser has one list of all that it has written in the window, and undoes the last of it wherever the keyboard is. While
 * no text has that, nobody sees what would go. The built-in browser's pages undo for themselves.
 */
export function undoWhereWritten(stage: Stage, isInGuest: () => boolean) {
  addEventListener(
    'beforeinput',
    event => {
      const focused = stage.focused ?? document.activeElement;
      if (event.inputType.startsWith('history') && !focused?.matches(TEXT) && !isInGuest())
        event.preventDefault();
    },
    true,
  );
}
