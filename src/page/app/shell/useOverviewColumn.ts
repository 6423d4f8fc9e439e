import { useEffect, useState } from 'react';
import { classNames } from '../../kit/react/classNames.ts';
import { useLatest } from '../../kit/react/useLatest.ts';
import { useDelayedMount } from './useDelayedMount.ts';
import { useOverviewFit } from './useOverviewFit.ts';

interface OverviewColumnOptions {
  centrePane: HTMLElement | null;
  /** Where its neighbours leave it, once they have glided there; 0 until that is known. */
  paneWidth: number;
  /** Of the conversation in it. */
  sessionId: string;
  /** The user wants to see it; survives restarts. */
  wanted: boolean;
  setWanted: (wanted: boolean) => void;
  workspaceSelected: boolean;
}

/** Whether the overview stands beside the chat, lies over it, or is hidden. */
export function useOverviewColumn({
  centrePane,
  paneWidth,
  sessionId,
  wanted,
  setWanted,
  workspaceSelected,
}: OverviewColumnOptions) {
  const { fits, peek, setPeek } = useOverviewFit(paneWidth, wanted && workspaceSelected);
  const docked = wanted && workspaceSelected && fits;
  const shown = docked || (workspaceSelected && peek);
  // On its way out it keeps the look that it had.
  const [mode, setMode] = useState<'docked' | 'floating'>('docked');
  const newMode = docked ? 'docked' : shown ? 'floating' : mode;
  if (newMode !== mode) setMode(newMode);
  const hasSettled = useHasSettled(centrePane, sessionId);
  const { mounted, open } = useDelayedMount(shown, { atOnce: !hasSettled });
  const isPresent = mounted && workspaceSelected;

  const show = () => {
    setWanted(true);
    setPeek(!fits);
  };
  const actions = useLatest({
    show,
    toggle: () => {
      if (!shown) return show();
      setWanted(false);
      setPeek(false);
    },
  });
  // The same two functions for good, so that whoever gets them isn't drawn again for them.
  const [stable] = useState(() => ({
    show: () => actions.current.show(),
    toggle: () => actions.current.toggle(),
  }));

  return {
    shown,
    /** From now on the chat glides aside for the column. */
    hasSettled,
    /** Draw the column; while not `shown` it must be inert. */
    mounted: isPresent,
    columnClass: classNames(
      'overview-column',
      open && shown && 'is-open',
      newMode === 'floating' && 'is-floating',
    ),
    /** The chat keeps clear of the column: the centre pane has the class `with-overview`. */
    reservesRoom: isPresent && newMode === 'docked',
    ...stable,
  };
}

/** The pane has been painted once with this conversation. A column that is there from the start doesn't come in. */
function useHasSettled(centrePane: HTMLElement | null, sessionId: string) {
  const [settledId, setSettledId] = useState<string | null>(null);
  useEffect(() => {
    if (!centrePane) return;
    let frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => setSettledId(sessionId));
    });
    return () => cancelAnimationFrame(frame);
  }, [centrePane, sessionId]);
  return settledId === sessionId;
}
