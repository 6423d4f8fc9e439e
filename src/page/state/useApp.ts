import { createContext, useContext, useSyncExternalStore } from 'react';
import type { AppShellState } from './appState.ts';
import type { AppStore } from './appStore.ts';

export const AppStoreContext = createContext<AppStore | null>(null);

/** The window's store, for what can be done. It never changes, so reading it draws nothing anew. */
export function useAppStore(): AppStore {
  const app = useContext(AppStoreContext);
  if (!app) throw new Error('This component needs an AppStoreContext around it.');
  return app;
}

/**
 * A part of the window's state. The component is drawn again when that very part changes, so choose no more than it
 * shows, and no object that is made anew each time: `useApp(selectedRepository)`, `useApp(state => state.errorText)`.
 */
export function useApp<Value>(select: (state: AppShellState) => Value): Value {
  const app = useAppStore();
  return useSyncExternalStore(app.subscribe, () => select(app.get()));
}
