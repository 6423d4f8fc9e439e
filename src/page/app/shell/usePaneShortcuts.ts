import { useEffect } from 'react';
import { flushSync } from 'react-dom';
import {
  isEditingKey,
  matchPaneShortcut,
  type MenuAction,
  type PaneAction,
} from '../../../protocol/workspace/paneShortcuts.ts';
import { isEditable } from '../../keyboard/textFields.ts';
import { isDialogOpen } from '../../keyboard/isDialogOpen.ts';
import { noteUserAsks } from '../../keyboard/lastInput.ts';
import { panelInUse } from '../../keyboard/lastPlaces.ts';
import { AWAITING } from '../../keyboard/places.ts';
import { isMacPlatform } from '../../keyboard/shortcutLabels.ts';
import { useLatest } from '../../kit/react/useLatest.ts';
import { useAppStore } from '../../state/app/useApp.ts';

/** The menu has these, too, but it acts a moment later, when the next letter may be in a text already, and hears of no key that
 *  has waited for a file. */
const MENU_ACTIONS: Partial<Record<string, MenuAction>> = { n: 'newChat', o: 'openFolder', ',': 'settings' };

/** The shortcuts of the panes, from the keyboard, the application menu and the pages of the built-in browser. Behind an
 *  open dialog nothing moves. */
export function usePaneShortcuts(run: (action: PaneAction) => void) {
  const { get, panels } = useAppStore();
  const latest = useLatest((action: PaneAction) => {
    const closesQuickOpen = action === 'quickOpen' && get().quickOpenOpen;
    if (closesQuickOpen || !isDialogOpen()) run(action);
  });
  useEffect(() => {
    const onKey = (event: KeyboardEvent) => {
      // Those typed ahead come again once what was asked for before is there.
      if (event.defaultPrevented || (event.target as Element).matches?.(AWAITING)) return;
      const inTerminal = event.target instanceof Element && event.target.closest('.terminal-panel') !== null;
      const menuKey = !inTerminal && keyWithPrimary(event);
      const menuAction = menuKey && MENU_ACTIONS[menuKey];
      if (menuAction) {
        event.preventDefault();
        if (!event.repeat) panels.runMenuAction(menuAction);
        return;
      }
      const action = menuKey === 'w' ? 'closeTab' : matchPaneShortcut(event, isMacPlatform, inTerminal);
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
  }, [latest, panels]);
}

function keyWithPrimary(event: KeyboardEvent): string | false {
  const { key, ctrlKey, metaKey, altKey, shiftKey, isComposing } = event;
  const isPrimary = isMacPlatform ? metaKey && !ctrlKey : ctrlKey && !metaKey;
  return isPrimary && !isComposing && !altKey && !shiftKey && key.toLowerCase();
}

/** The one that is shown in the panel at the bottom. */
export function focusTerminal() {
  document.querySelector<HTMLElement>('.terminal-dock-surface.active textarea')?.focus();
}

/** Closes the one that is shown in the panel where the user works. */
export function closeFocusedTab() {
  const panel = panelInUse();
  if (!panel?.checkVisibility({ visibilityProperty: true })) return;
  panel.querySelector<HTMLElement>('.panel-tab[data-selected] > button')?.click();
}
