import { goesOnWhenHeld } from '../../protocol/values/heldKeys.ts';
import { isEditable } from './textFields.ts';

/** These know themselves what to do with each key. */
const TAKES_ALL = '.cm-editor, .xterm';
/** Enter begins another line here, or leads to the next match. */
const TAKES_ENTER = 'textarea, [role="search"] input';

/**
 * Keys that an input method composes with, and those that are held down longer than meant, are for the text alone: no list,
 * dialog or shortcut hears of them. Has to be called before anything listens that acts on keys.
 */
export function holdBackKeys() {
  /** The last one that wasn't held. */
  let pressed: KeyboardEvent | undefined;
  addEventListener(
    'keydown',
    event => {
      const { target, key, repeat, isComposing } = event;
      if (!repeat) pressed = event;
      if (!(target instanceof Element)) return;
      if (target.closest(TAKES_ALL)) {
        if (!repeat || !pressed || pressed.target === target) return;
        // A tab was pressed with it, and brought the keyboard here: a shell would run what is half written.
        event.stopImmediatePropagation();
        return event.preventDefault();
      }
      if (isComposing) event.stopImmediatePropagation();
      if (isComposing || !repeat) return;
      const isShortcut = [...key].length === 1 && (event.ctrlKey || event.altKey || event.metaKey);
      if (!isShortcut && goesOn(event, target)) return;
      event.stopImmediatePropagation();
      // The browser goes on with its own ones, such as those that undo or zoom, and begins none that the page has taken.
      if (!isShortcut || pressed?.defaultPrevented) event.preventDefault();
    },
    true,
  );
}

function goesOn({ key, shiftKey, ctrlKey, metaKey }: KeyboardEvent, target: Element): boolean {
  const inText = isEditable(target);
  if (key === 'Enter') return inText && !ctrlKey && !metaKey && (shiftKey || target.matches(TAKES_ENTER));
  // Whoever reads scrolls with it, also after a press on plain text.
  const isScrolled =
    target === document.body || ['auto', 'scroll'].includes(getComputedStyle(target).overflowY);
  return (key === ' ' && isScrolled) || goesOnWhenHeld(key, inText);
}
