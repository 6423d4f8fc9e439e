import { useLayoutEffect, useRef, type ReactNode } from 'react';

const COMPOSER_BELOW = ':scope > [role="log"] ~ * [contenteditable]:not([contenteditable="false"])';

/** The buttons by which a card is answered. They go with the answer, and who pressed one writes on in the composer. */
export function CardActions({ children }: { children: ReactNode }) {
  const ref = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const actions = ref.current!;
    const pane = actions.closest('[role="log"]')?.parentElement;
    return () => {
      if (!actions.contains(document.activeElement)) return;
      // Only once they are gone does the focus fall to the page, unless somebody else takes it.
      queueMicrotask(() => {
        if (document.activeElement !== document.body) return;
        pane?.querySelector<HTMLElement>(COMPOSER_BELOW)?.focus();
      });
    };
  }, []);
  return (
    <div ref={ref} className="chat-card-actions">
      {children}
    </div>
  );
}
