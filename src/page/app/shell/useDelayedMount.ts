import { useEffect, useState } from 'react';

/** Longer than the transition that hides the overview. */
const OVERVIEW_UNMOUNT_DELAY_MS = 260;

/** Keeps something in the page until its way out has been seen, and draws it closed before it opens, unless it shall be
 *  there at once. */
export function useDelayedMount(
  shown: boolean,
  { atOnce }: { atOnce: boolean },
): { mounted: boolean; open: boolean } {
  const [state, setState] = useState({ mounted: shown, open: shown });
  // Drawn at once, not one frame later.
  if (shown ? !state.mounted : state.open) setState({ mounted: true, open: shown && atOnce });

  useEffect(() => {
    if (!shown) {
      const timer = setTimeout(() => setState({ mounted: false, open: false }), OVERVIEW_UNMOUNT_DELAY_MS);
      return () => clearTimeout(timer);
    }
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => setState({ mounted: true, open: true }));
    });
    return () => cancelAnimationFrame(frame);
  }, [shown]);
  return state;
}
