import { useState, type FocusEvent, type KeyboardEvent } from 'react';

const ROW = '.sidebar-action, .sidebar-heading:has(button), .sidebar-row, .sidebar-more';
const FIRST = '.sidebar-list .sidebar-row-main';
/** A project may be listed only for a conversation in it. */
const FIRST_FOUND = '.sidebar-list :is(.conversation-row, [data-found]) > .sidebar-row-main';

/**
 * Makes the sidebar one stop for the Tab key, however many rows it has: up and down lead from row to row, left and right
 * along the buttons of a row. All its buttons have a `tabIndex` of -1; a text field in it stays a stop of its own.
 */
export function useRowKeys() {
  const [keys] = useState(() => {
    let last: Element | null = null;
    return {
      tabIndex: 0,
      onFocus({ target, currentTarget }: FocusEvent<HTMLElement>) {
        if (target !== currentTarget) last = currentTarget.contains(target) ? target : last;
        // A press beside the rows leaves them alone.
        else if (target.matches(':focus-visible')) entryOf(currentTarget, last)?.focus();
      },
      onKeyDown(event: KeyboardEvent<HTMLElement>) {
        const { key, target, currentTarget: list } = event;
        if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey) return;
        // Menus and dialogs that the sidebar has opened stand elsewhere in the page.
        if (!(target instanceof HTMLElement) || !list.contains(target)) return;
        const isTyping = target instanceof HTMLInputElement;
        if (key === 'Tab' && event.shiftKey) {
          // Otherwise it would lead to the list itself, and so back here.
          list.tabIndex = -1;
          setTimeout(() => (list.tabIndex = 0));
          return;
        }
        const next =
          isTyping && (key === 'Tab' || key === 'ArrowDown')
            ? (list.querySelector<HTMLElement>(FIRST_FOUND) ?? list.querySelector<HTMLElement>(FIRST))
            : !isTyping && neighbour(list, target, key);
        if (!next) return;
        event.preventDefault();
        next.focus();
      },
    };
  });
  return keys;
}

function entryOf(list: Element, last: Element | null): HTMLElement | null {
  if (last instanceof HTMLElement && list.contains(last)) return last;
  return list.querySelector<HTMLElement>('[aria-current="page"]') ?? list.querySelector('button');
}

function neighbour(list: Element, from: Element, key: string): HTMLElement | undefined {
  const row = from.closest(ROW);
  if (key === 'ArrowLeft' || key === 'ArrowRight') {
    const buttons = row ? buttonsOf(row) : [];
    return buttons[buttons.indexOf(from as HTMLElement) + (key === 'ArrowRight' ? 1 : -1)];
  }
  const rows = [...list.querySelectorAll(ROW)];
  const current = row ? rows.indexOf(row) : -1;
  const index = { ArrowDown: current + 1, ArrowUp: current - 1, Home: 0, End: rows.length - 1 }[key];
  const next = index === undefined ? undefined : rows[index];
  return next && (next.querySelector<HTMLElement>('.sidebar-row-main') ?? buttonsOf(next)[0]);
}

const buttonsOf = (row: Element) =>
  row instanceof HTMLButtonElement ? [row] : [...row.querySelectorAll<HTMLElement>('button:not(:disabled)')];
