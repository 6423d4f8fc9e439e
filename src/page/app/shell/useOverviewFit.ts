import { useEffect, useState } from 'react';
import { overviewFits } from './overviewFit.ts';

/** Presses here don't end a peek. The overview's toggle button carries `data-overview-toggle`. */
const BELONGS_TO_OVERVIEW = '.overview-column, [data-overview-toggle], .app-menu';
/** The header stands between the button and the overview, which never covers it. */
const KEEPS_PEEK = `${BELONGS_TO_OVERVIEW}, .thread-header, dialog`;

/** Whether the overview has room beside the chat, and whether it lies over the chat for a moment. */
export function useOverviewFit(paneWidth: number, active: boolean) {
  const [didFit, setFits] = useState(false);
  const fits = overviewFits(paneWidth, didFit);
  if (fits !== didFit) setFits(fits);
  const [peek, setPeek] = useState(false);
  if (peek && (fits || !active)) setPeek(false);

  useEffect(() => {
    if (!peek) return;
    const onPress = ({ target }: PointerEvent) => {
      if (!(target instanceof Element && target.closest(BELONGS_TO_OVERVIEW))) setPeek(false);
    };
    const onKey = (event: KeyboardEvent) => {
      if (event.key === 'Escape' && !event.defaultPrevented) setPeek(false);
    };
    // The Tab key has led to something that may lie below.
    const onKeyUp = ({ key, target }: KeyboardEvent) => {
      if (key === 'Tab' && target instanceof Element && !target.closest(KEEPS_PEEK)) setPeek(false);
    };
    document.addEventListener('pointerdown', onPress, true);
    addEventListener('keydown', onKey);
    addEventListener('keyup', onKeyUp);
    return () => {
      document.removeEventListener('pointerdown', onPress, true);
      removeEventListener('keydown', onKey);
      removeEventListener('keyup', onKeyUp);
    };
  }, [peek]);

  return { fits, peek, setPeek };
}
