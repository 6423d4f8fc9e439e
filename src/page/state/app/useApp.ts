import { createContext, useContext, useLayoutEffect, useRef, useSyncExternalStore } from 'react';
import type { AppShellState } from '../data/appState.ts';
import type { AppStore } from './appStore.ts';

export const AppStoreContext = createContext<AppStore | null>(null);

/** True around a part of the page that goes on showing what it shows, whatever changes in the store. */
export const HeldContext = createContext(false);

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
  const isHeld = useContext(HeldContext);
  const last = useRef<{ value: Value } | null>(null);
  const value = useSyncExternalStore(app.subscribe, () =>
    isHeld && last.current ? last.current.value : select(app.get()),
  );
  useLayoutEffect(() => {
    last.current = { value };
  }, [value]);
  return value;
}
