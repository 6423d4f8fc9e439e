import { useLayoutEffect } from 'react';
import type { ShellView } from '../../state/store/pageState.ts';
import { useAppStore } from '../../state/app/useApp.ts';

/** Gives the store what only this part of the page can do, as long as it is there. */
export function useShellView(part: Partial<ShellView>) {
  const app = useAppStore();
  useLayoutEffect(() => app.connectView(part), [app, part]);
}
