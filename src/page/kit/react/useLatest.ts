import { useLayoutEffect, useRef, type RefObject } from 'react';

/** For listeners that stay while what they call changes with every drawing. */
export function useLatest<T>(value: T): Readonly<RefObject<T>> {
  const ref = useRef(value);
  useLayoutEffect(() => {
    ref.current = value;
  });
  return ref;
}
