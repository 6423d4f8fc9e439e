import { useEffect } from 'react';
import { flushSync } from 'react-dom';
import { isEditingKey, matchPaneShortcut, type PaneAction } from '../../../protocol/paneShortcuts.ts';
import { isEditable } from '../../keyboard/isEditable.ts';
import { isDialogOpen } from '../../keyboard/isDialogOpen.ts';
import { noteUserAsks } from '../../keyboard/keepFocus.ts';
import { isMacPlatform } from '../../keyboard/shortcutLabels.ts';
import { useLatest } from '../../kit/react/useLatest.ts';
import { useAppStore } from '../../state/useApp.ts';

/** What lies above the composer takes the keys for itself. */
const OPEN_LAYER = '.app-menu, dialog[open]';
/** A file that is only shown is read by keyboard, too, a web page may still be on its way, and a question of its own comes
 *  while somebody writes in it. */
const OTHER_TAKERS =
  'input, textarea, select, [role=textbox][contenteditable=false], orvanteel-guest, .browser-dialog *';
const COMPOSER = ':is(.webview-composer, .welcome-composer) [contenteditable]:not([contenteditable="false"])';

/** The shortcuts of the panes, from the keyboard, the application menu and the pages of the built-in browser. Behind an
 *  open dialog nothing moves. */
export function usePaneShortcuts(run: (action: PaneAction) => void) {
  const { get } = useAppStore();
  const latest = useLatest((action: PaneAction) => {
    const closesQuickOpen = action === 'quickOpen' && get().quickOpenOpen;
    if (closesQuickOpen || !isDialogOpen()) run(action);
  });
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      if (event.defaultPrevented) return;
      const inTerminal = event.target instanceof Element && event.target.closest('.terminal-panel') !== null;
      const action = matchPaneShortcut(event, isMacPlatform, inTerminal);
      if (!action || (isEditingKey(event) && isEditable(event.target))) return;
      event.preventDefault();
      event.stopPropagation();
      // Held down in a terminal or an editor, it comes here again.
      if (!event.repeat) latest.current(action);
    };
    addEventListener('keydown', onKey, true);
    const stop = orvanteelDesktop.onPaneShortcut(action => {
      noteUserAsks();
      flushSync(() => latest.current(action));
    });
    return () => {
      removeEventListener('keydown', onKey, true);
      stop();
    };
  }, [latest]);
}

const TAB_PANEL = '.workbench, .terminal-dock';
/** Where the user worked last. A tab that closes takes the focus with it, and the next key is meant for its panel. */
let lastPanel: Element | null = null;
for (const type of ['focusin', 'pointerdown']) {
  const note = ({ target }: Event) => {
    if (!(target instanceof Element) || target.closest(OPEN_LAYER)) return;
    // Shells have a use of their own for the key, which must not end the next one when a shell has just ended.
    lastPanel = target.closest('.terminal-panel') ? null : target.closest(TAB_PANEL);
  };
  addEventListener(type, note, true);
}

/** The one that is shown in the panel where the user works. */
export function closeFocusedTab() {
  const { activeElement } = document;
  const panel = activeElement === document.body ? lastPanel : activeElement?.closest(TAB_PANEL);
  if (!panel?.checkVisibility({ visibilityProperty: true })) return;
  panel.querySelector<HTMLElement>('.panel-tab[data-selected] > button')?.click();
}

const LINK = '.transcript a[href]';
const PRESSED = `${LINK}, :is(${TAB_PANEL}) :is(button:not([role]), [type="checkbox"], label:has([type="checkbox"]))`;
/** Somebody was writing a message when they pressed it with the mouse, perhaps after others, and writes on there: a space
 *  belongs to the next word, and would press it again. */
let pressedButton: Element | null = null;
const isStillPressed = () => pressedButton !== null && document.activeElement === pressedButton;
addEventListener(
  'mousedown',
  event => {
    const isWriting = document.activeElement?.matches(COMPOSER) || isStillPressed();
    const pressed = isWriting && event.target instanceof Element ? event.target.closest(PRESSED) : null;
    pressedButton = pressed instanceof HTMLLabelElement ? pressed.control : pressed;
    if (!pressedButton?.matches('.cm-search [name="close"]')) return;
    // The file would get the keyboard as its search closes, and the next key replace what was found.
    event.preventDefault();
    focusComposer();
  },
  true,
);
// This key closes the search, too.
const onEscape = ({ key }: KeyboardEvent) => {
  if (key === 'Escape' && isStillPressed() && pressedButton!.closest('.cm-search')) focusComposer();
};
addEventListener('keydown', onEscape, true);

/** Who goes to a button of the editor's search is still searching there, unless they were writing a message. */
let searchButton: Element | null = null;
addEventListener('focusin', ({ target }) => {
  const isReached =
    target instanceof Element && target !== pressedButton && target.matches('.cm-panel button');
  searchButton = isReached ? target : null;
});

/** Whoever begins to type while nothing takes text writes a message. `typeAhead` answers whether it has taken the key
 *  for a composer that isn't there yet. */
export function useTypingToComposer(typeAhead: (key: string) => boolean) {
  const { view } = useAppStore();
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      const { key, code, metaKey, ctrlKey, altKey, defaultPrevented } = event;
      if (metaKey || ctrlKey || altKey || defaultPrevented || key === 'Shift') return;
      const focused = document.activeElement;
      const writesOn = isStillPressed();
      pressedButton = null;
      if ((!writesOn && focused?.matches(OTHER_TAKERS)) || document.querySelector(OPEN_LAYER)) return;
      if (searchButton && focused === searchButton) return;
      if (writesOn && key === 'Enter' && focused!.matches(LINK)) {
        // Pressed again, it would lead the next words into its file.
        event.preventDefault();
        return focusComposer();
      }
      const isEditing = focused instanceof HTMLElement && focused.isContentEditable;
      if ((!isEditing || focused.matches(COMPOSER)) && typeAhead(key)) return event.preventDefault();
      // An input method that has taken the key goes on writing where the focus was then.
      const beginsWord =
        key === 'Process' ? /^(?:Key|Digit)/.test(code) : [...key].length === 1 && (key !== ' ' || writesOn);
      if (isEditing || !beginsWord || !document.querySelector(COMPOSER)) return;
      // A pane may lie over it.
      flushSync(() => view.dismissOverlay());
      focusComposer();
    };
    addEventListener('keydown', onKey);
    return () => removeEventListener('keydown', onKey);
  }, [view, typeAhead]);
}

/** The one that is shown in the panel at the bottom. */
export function focusTerminal() {
  document.querySelector<HTMLElement>('.terminal-dock-surface.active textarea')?.focus();
}

/** Whoever comes from elsewhere writes on where they were, or at the end if something is selected there: the next key would
 *  replace what they had copied. */
export function focusComposer() {
  const composer = document.querySelector<HTMLElement>(COMPOSER);
  if (!composer || document.activeElement === composer) return;
  composer.focus();
  const selection = getSelection()!;
  if (document.activeElement === composer && !selection.isCollapsed)
    selection.modify('move', 'forward', 'documentboundary');
}
