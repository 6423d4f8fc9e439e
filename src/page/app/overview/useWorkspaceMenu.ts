import { useState, type MouseEvent } from 'react';
import { useContextMenu } from '../../kit/overlays/useContextMenu.ts';
import { workspaceErrorText } from './gitTexts.ts';
import type { WorkspaceState } from './useWorkspaceStatus.ts';

export type WorkspaceMenuState<Kind = unknown> = ReturnType<typeof useWorkspaceMenu<Kind>>;

/** Holds which menu over the workspace is open, and what has become of the change that was chosen there. */
export function useWorkspaceMenu<Kind>({ readError, refresh }: WorkspaceState) {
  const [changeError, setChangeError] = useState('');
  const [pending, setPending] = useState(false);
  const { state, open, close } = useContextMenu<Kind>();
  return {
    state,
    close,
    /** A change is under way. */
    pending,
    /** What is to be said in the menu. */
    error: changeError || readError,
    open(event: MouseEvent<HTMLElement>, kind: Kind) {
      if (pending) return;
      setChangeError('');
      void refresh();
      open(event, kind, 'element');
    },
    /** Closes the menu when it has worked, and otherwise shows there what went wrong. */
    async change(action: () => Promise<unknown>, failure: string) {
      setPending(true);
      setChangeError('');
      try {
        await action();
        close();
      } catch (reason) {
        setChangeError(workspaceErrorText(reason, failure));
      }
      setPending(false);
    },
  };
}
