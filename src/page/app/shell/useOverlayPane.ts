import { useEffect, useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import { focusInto } from '../../keyboard/goInto.ts';
import { isBusyOutside } from '../../keyboard/lastInput.ts';
import { AWAITING } from '../../keyboard/places.ts';
import { useLatest } from '../../kit/react/useLatest.ts';
import type { PaneLayout } from './usePaneLayout.ts';

const PANE_SELECTORS = { sidebar: '.sidebar', right: '.right-pane' };

/** Closes the side pane that lies over the centre on a press beside it, and the sidebar on Escape too. Its toggle
 *  button carries `data-pane-toggle` with "sidebar" or "right". Answers the pane that has the keyboard to itself: what it
 *  covers must be inert. */
export function useOverlayPane({ overlay, dismissOverlay }: Pick<PaneLayout, 'overlay' | 'dismissOverlay'>) {
  const dismiss = useLatest(dismissOverlay);
  const [cover, setCover] = useState({ overlay, holdsFocus: false });
  // One that the agent has opened leaves the keyboard to a message that is being written.
  if (cover.overlay !== overlay) setCover({ overlay, holdsFocus: overlay !== null && !isBusyOutside() });
  // The mouse reaches what lies beside the pane with its first press, as it reaches everything else.
  const [isMouseBeside, setMouseBeside] = useState(false);
  const holding = cover.holdsFocus && !isMouseBeside ? overlay : null;

  useLayoutEffect(() => {
    if (!holding) return;
    const pane = document.querySelector<HTMLElement>(PANE_SELECTORS[holding])!;
    const { activeElement } = document;
    // What waits for a file gives it the keyboard itself.
    if (!pane.contains(activeElement) && !activeElement?.matches(AWAITING))
      focusInto(PANE_SELECTORS[holding]);
  }, [holding]);

  useEffect(() => {
    if (!overlay) return;
    const inside = `${PANE_SELECTORS[overlay]}, [data-pane-toggle='${overlay}'], dialog`;
    // The menu bar is about what its user is in, and menus lie above everything, as dialogs do.
    const pane = document.querySelector(PANE_SELECTORS[overlay])!;
    const isBeside = ({ target }: PointerEvent) =>
      target instanceof Element && pane.parentElement!.contains(target) && !target.closest(inside);
    const onPress = (event: PointerEvent) => isBeside(event) && dismiss.current();
    const onMove = (event: PointerEvent) => isBeside(event) && flushSync(() => setMouseBeside(true));
    // Who goes on by keyboard stays in the pane.
    const onTab = ({ key }: KeyboardEvent) => {
      if (key === 'Tab' && pane.contains(document.activeElement)) flushSync(() => setMouseBeside(false));
    };
    const onKey = (event: KeyboardEvent) => {
      const { target } = event;
      if (event.key !== 'Escape' || event.defaultPrevented || !(target instanceof Element)) return;
      if (!target.closest(PANE_SELECTORS.sidebar) || target.closest('input, textarea')) return;
      event.preventDefault();
      // What it has covered takes no focus before it is gone.
      flushSync(() => dismiss.current());
      document.querySelector<HTMLElement>("[data-pane-toggle='sidebar']")?.focus();
    };
    document.addEventListener('pointerdown', onPress, true);
    document.addEventListener('pointermove', onMove, true);
    document.addEventListener('keydown', onTab, true);
    if (overlay === 'sidebar') addEventListener('keydown', onKey);
    return () => {
      document.removeEventListener('pointerdown', onPress, true);
      document.removeEventListener('pointermove', onMove, true);
      document.removeEventListener('keydown', onTab, true);
      setMouseBeside(false);
      removeEventListener('keydown', onKey);
    };
  }, [overlay, dismiss]);
  return holding;
}
