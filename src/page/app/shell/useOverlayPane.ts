import { useEffect } from 'react';
import { useLatest } from '../../kit/useLatest.ts';
import type { PaneLayout } from './usePaneLayout.ts';

/** What lies above everything: a press there is none on the page below. */
const FLOATING = '.app-menu, dialog';
const PANE_SELECTORS = { sidebar: '.sidebar', right: '.right-pane' };

/** Closes the side pane that lies over the centre on a press beside it, and the sidebar on Escape too. Its toggle
 *  button carries `data-pane-toggle` with "sidebar" or "right". */
export function useOverlayPane({ overlay, dismissOverlay }: Pick<PaneLayout, 'overlay' | 'dismissOverlay'>) {
  const dismiss = useLatest(dismissOverlay);
  useEffect(() => {
    if (!overlay) return;
    const inside = `${PANE_SELECTORS[overlay]}, [data-pane-toggle='${overlay}'], ${FLOATING}`;
    const onPress = ({ target }: PointerEvent) => {
      if (target instanceof Element && !target.closest(inside)) dismiss.current();
    };
    const onKey = (event: KeyboardEvent) => {
      const { target } = event;
      if (event.key !== 'Escape' || event.defaultPrevented || !(target instanceof Element)) return;
      if (!target.closest(PANE_SELECTORS.sidebar) || target.closest('input, textarea')) return;
      event.preventDefault();
      dismiss.current();
      document.querySelector<HTMLElement>("[data-pane-toggle='sidebar']")?.focus();
    };
    document.addEventListener('pointerdown', onPress, true);
    if (overlay === 'sidebar') addEventListener('keydown', onKey);
    return () => {
      document.removeEventListener('pointerdown', onPress, true);
      removeEventListener('keydown', onKey);
    };
  }, [overlay, dismiss]);
}
