import { useSyncExternalStore } from 'react';
import type { Store } from './store.ts';

/** A part of a store's state. The component is drawn again when that very part changes. */
export function useStore<State extends object, Value>(
  store: Store<State>,
  select: (state: State) => Value,
): Value {
  return useSyncExternalStore(store.subscribe, () => select(store.get()));
}
