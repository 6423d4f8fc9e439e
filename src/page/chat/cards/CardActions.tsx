import { useEffect, useState, type MouseEvent, type ReactNode } from 'react';
import { NOTICING_MS } from '../../keyboard/pressOnce.ts';
import { goToComposer, returnToComposer } from '../../keyboard/returnToComposer.ts';

/** The buttons by which a card is answered. They go with the answer, and another card may lie there then, which a key or the
 *  mouse was not meant for. */
export function CardActions({ children }: { children: ReactNode }) {
  const [isNew, setIsNew] = useState(true);
  useEffect(() => {
    const noticing = setTimeout(() => setIsNew(false), NOTICING_MS);
    return () => clearTimeout(noticing);
  }, []);
  const onMouseDown = (event: MouseEvent<HTMLElement>) => {
    if (!isNew) return;
    // Whoever presses too early is with the agent by now: in a shell, the next words would run.
    event.preventDefault();
    goToComposer(event.currentTarget);
  };
  return (
    <div onMouseDown={onMouseDown}>
      <div ref={returnToComposer} className="chat-card-actions" inert={isNew}>
        {children}
      </div>
    </div>
  );
}
