import { flushSync } from 'react-dom';

/** The pane covers the button that opened it, or has one of its own instead: the focus moves there, unless what the pane
 *  shows has taken it. */
export function goInto(pane: string, open: () => void) {
  flushSync(open);
  if (!document.querySelector(pane)?.contains(document.activeElement)) focusInto(pane);
}

export function focusInto(pane: string) {
  // Enter, pressed once too often, does no harm on what is open already.
  const target =
    document.querySelector(
      `${pane} :is([aria-current='page'], [role='tab'][aria-selected='true'], .workbench-launcher input)`,
    ) ?? document.querySelector(`${pane} button`);
  if (target instanceof HTMLElement) target.focus();
}
