import { useEffect, useState } from 'react';
import type { UpdateState } from '../../../protocol/bridge/updates.ts';

/** How far an update of the application has come. */
export function useUpdateState(): UpdateState {
  const [state, setState] = useState<UpdateState>({ status: 'disabled' });
  useEffect(() => {
    // What is pushed is newer than the answer, whenever that comes.
    let isSettled = false;
    const stop = orvanteelDesktop.onUpdateState(pushed => {
      isSettled = true;
      setState(pushed);
    });
    orvanteelDesktop.getUpdateState().then(
      answer => {
        if (!isSettled) setState(answer);
      },
      error => console.warn('Could not read the update state:', error),
    );
    return () => {
      isSettled = true;
      stop();
    };
  }, []);
  return state;
}
