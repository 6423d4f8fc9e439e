import { useEffect, useState } from 'react';

/** Whether this has been waited for so long that its user wants to know. */
export function useIsLate(isWaiting: boolean, afterMs: number) {
  const [isLate, setIsLate] = useState(false);
  useEffect(() => {
    if (!isWaiting) return;
    const timer = setTimeout(() => setIsLate(true), afterMs);
    return () => {
      clearTimeout(timer);
      setIsLate(false);
    };
  }, [isWaiting, afterMs]);
  return isLate;
}
