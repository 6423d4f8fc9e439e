import { useEffect, useRef, useState } from 'react';

/** Whether the text has reached the clipboard. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch (error) {
    console.warn('The text could not be copied:', error);
    return false;
  }
}

/** Copies, and tells for a while that it worked. A new copy begins the time anew. */
export function useCopy(shownFor: number, write: (text: string) => Promise<boolean> = copyText) {
  const [copied, setCopied] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const isGone = useRef(false);
  useEffect(() => {
    isGone.current = false;
    return () => {
      isGone.current = true;
      clearTimeout(timer.current);
    };
  }, []);

  const copy = async (text: string) => {
    if (!(await write(text)) || isGone.current) return;
    clearTimeout(timer.current);
    setCopied(true);
    timer.current = setTimeout(() => setCopied(false), shownFor);
  };
  return { copied, copy };
}
