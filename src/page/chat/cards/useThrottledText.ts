import { useEffect, useRef, useState } from 'react';

/** Milliseconds between two drawings of a text of this length. */
function intervalFor(length: number) {
  if (length < 8000) return 100;
  return length < 24_000 ? 250 : 500;
}

/** The text, at most a few times a second while it streams in. */
export function useThrottledText(text: string, streaming: boolean): string {
  const [shown, setShown] = useState(text);
  const latest = useRef(text);
  const shownAt = useRef(-Infinity);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);

  useEffect(() => {
    latest.current = text;
    const show = () => {
      timer.current = undefined;
      shownAt.current = performance.now();
      setShown(latest.current);
    };
    const wait = shownAt.current + intervalFor(text.length) - performance.now();
    if (!streaming || wait <= 0) {
      clearTimeout(timer.current);
      show();
    } else {
      timer.current ??= setTimeout(show, wait);
    }
  }, [text, streaming]);
  useEffect(
    () => () => {
      clearTimeout(timer.current);
      timer.current = undefined;
    },
    [],
  );
  return streaming ? shown : text;
}
