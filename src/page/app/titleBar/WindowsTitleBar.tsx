/*
 * Draws the menu labels as buttons and has the desktop side open the menu that belongs to one of
 * them. A click, Arrow Down or Alt with a first letter leads to openMenu, which returns the focus
 * to where the user worked before it asks for the menu. The "about" action comes back through
 * onMenuAction and opens the dialog here. Beside this, the system's window buttons follow the
 * colours of the page's theme.
 */
import { useEffect, useRef, useState, type FocusEvent, type KeyboardEvent } from 'react';
import { useLatest } from '../../kit/react/useLatest.ts';
import { LogoMark } from '../Logo.tsx';
import { WINDOW_MENU_LABELS } from './MenuBar.tsx';
import { AboutDialog } from './AboutDialog.tsx';
import './WindowsTitleBar.css';

/** What the window has in place of the system's title bar, beside the system's own window buttons. */
export function WindowsTitleBar() {
  const buttonsRef = useRef<HTMLDivElement>(null);
  /** Had the focus before the menu bar. */
  const focusedBefore = useRef<HTMLElement | null>(null);
  // A ref rather than state, so that a second call sees it at once, without waiting for a render.
  const isBusy = useRef(false);
  const [openIndex, setOpenIndex] = useState(-1);
  const [aboutOpen, setAboutOpen] = useState(false);
  useWindowChrome();

  // The buttons are the only children of the element, so a child's index is also its index in
  // WINDOW_MENU_LABELS.
  const buttonAt = (index: number) => buttonsRef.current?.children[index] as HTMLButtonElement | undefined;
  const isInside = (element: EventTarget | null) =>
    element instanceof Node && buttonsRef.current!.contains(element);
  const giveFocusBack = () => {
    if (!isInside(document.activeElement)) return;
    if (focusedBefore.current?.isConnected) focusedBefore.current.focus({ preventScroll: true });
    // Still inside when the earlier element has left the document or didn't take the focus; then
    // no element keeps it.
    if (isInside(document.activeElement)) (document.activeElement as HTMLElement).blur();
  };

  const openMenu = async (index: number) => {
    const button = buttonAt(index);
    if (!button || isBusy.current) return;
    // Relative to the viewport; the lower left corner of the button is passed on as the place of
    // the menu.
    const { left, bottom } = button.getBoundingClientRect();
    // "Copy" and its like are meant for what the user was in.
    giveFocusBack();
    isBusy.current = true;
    setOpenIndex(index);
    try {
      await orvanteelDesktop.showWindowMenu({ index, x: left, y: bottom });
    } catch (error) {
      console.error('Could not open window menu:', error);
    }
    // Reached after a failure too, because the error is caught above. Otherwise no menu could be
    // opened again.
    isBusy.current = false;
    setOpenIndex(-1);
  };

  const latest = useLatest({ buttonAt, openMenu });
  useEffect(() => {
    const onKey = (event: globalThis.KeyboardEvent) => {
      // A modal dialog keeps its keys; neither F10 nor Alt leads out of it.
      if (event.target instanceof Element && event.target.closest('dialog:modal, [aria-modal="true"]'))
        return;
      const index = menuIndexOf(event);
      if (index < 0) return;
      event.preventDefault();
      // Focusing the button first lets onFocus note the element that had the focus, which openMenu
      // then gives it back to. F10 stops here, and the arrow keys go on from the button.
      latest.current.buttonAt(index)!.focus();
      if (event.key !== 'F10') void latest.current.openMenu(index);
    };
    // In the capture phase, so it comes before the handlers of the elements within the page. The
    // removal needs the same flag to find the listener.
    addEventListener('keydown', onKey, true);
    const stop = orvanteelDesktop.onMenuAction(action => {
      if (action === 'about') setAboutOpen(true);
    });
    return () => {
      removeEventListener('keydown', onKey, true);
      stop();
    };
  }, [latest]);

  const onFocus = ({ relatedTarget }: FocusEvent) => {
    // Moves from one menu button to the next don't count, so the arrow keys leave the remembered
    // element as it is.
    if (!isInside(relatedTarget)) {
      focusedBefore.current = relatedTarget instanceof HTMLElement ? relatedTarget : null;
    }
  };
  const onButtonKey = (event: KeyboardEvent, index: number) => {
    // Both directions wrap around: with five labels, right from 4 gives 5 % 5 = 0, and left from 0
    // gives 4 % 5 = 4.
    const count = WINDOW_MENU_LABELS.length;
    if (event.key === 'Escape') giveFocusBack();
    else if (event.key === 'ArrowRight') buttonAt((index + 1) % count)!.focus();
    else if (event.key === 'ArrowLeft') buttonAt((index + count - 1) % count)!.focus();
    else if (event.key === 'ArrowDown') void openMenu(index);
    else return;
    // Only for the keys handled above; Enter, Space and Tab keep what the browser does with them.
    event.preventDefault();
  };

  return (
    <header className="title-bar">
      <LogoMark size={16} />
      <div
        ref={buttonsRef}
        className="title-bar-menus"
        role="menubar"
        aria-label="Application menu"
        onFocus={onFocus}
      >
        {WINDOW_MENU_LABELS.map((label, index) => (
          <button
            key={label}
            type="button"
            role="menuitem"
            aria-haspopup="menu"
            aria-expanded={index === openIndex}
            tabIndex={index === 0 ? 0 : -1}
            // The focus stays where the user works.
            onMouseDown={event => event.preventDefault()}
            onClick={() => void openMenu(index)}
            onKeyDown={event => onButtonKey(event, index)}
          >
            {label}
          </button>
        ))}
      </div>
      {aboutOpen && <AboutDialog onClose={() => setAboutOpen(false)} />}
    </header>
  );
}

/** The menu that a key goes to: Alt with its first letter, or F10 for the first. */
function menuIndexOf({ key, altKey, ctrlKey, metaKey, shiftKey }: globalThis.KeyboardEvent): number {
  // Shift+F10 is left alone, as it customarily opens the context menu.
  if (key === 'F10') return shiftKey ? -1 : 0;
  if (!altKey || ctrlKey || metaKey) return -1;
  // Alt+V gives 2, for "View". A letter that begins no label gives -1, which the caller takes as
  // not meant for the menu.
  return WINDOW_MENU_LABELS.findIndex(label => label[0]!.toLowerCase() === key.toLowerCase());
}

/** Keeps the system's window buttons in the colours of the theme. */
function useWindowChrome() {
  useEffect(() => {
    const update = () => {
      const style = getComputedStyle(document.body);
      const color = style.getPropertyValue('--sidebar-bg').trim();
      const symbolColor = style.getPropertyValue('--text-primary').trim();
      orvanteelDesktop.setWindowChrome({ color, symbolColor }).catch(error => {
        console.error('Could not update window chrome:', error);
      });
    };
    // The observer reports only later changes, so the first colours are sent here.
    update();
    const observer = new MutationObserver(update);
    observer.observe(document.body, { attributeFilter: ['data-chat-theme'] });
    return () => observer.disconnect();
  }, []);
}
