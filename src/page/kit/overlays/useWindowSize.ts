import { useSyncExternalStore } from 'react';
import type { Size } from './placement.ts';

let size: Size = { width: 0, height: 0 };

/** The window's inner size; the component is drawn again whenever it changes. */
export function useWindowSize(): Size {
  return useSyncExternalStore(subscribe, windowSize);
}

export function windowSize(): Size {
  if (size.width !== innerWidth || size.height !== innerHeight) {
    size = { width: innerWidth, height: innerHeight };
  }
  return size;
}

function subscribe(onChange: () => void) {
  addEventListener('resize', onChange);
  return () => removeEventListener('resize', onChange);
}
