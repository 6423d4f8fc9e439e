import { useEffect, useRef, useState, type MouseEvent, type ReactNode } from 'react';
import { ignoreSecondPress } from '../../kit/ignoreSecondPress.ts';
import { goToComposer, returnToComposer } from '../composer/returnToComposer.ts';

/** So long it takes to see that another card lies where one was just answered, and not to press again what had seemed to do
 *  nothing. */
const NOTICING_MS = 500;

/** The buttons by which a card is answered. They go with the answer. */
export function CardActions({ children }: { children: ReactNode }) {
  const [isNew, setIsNew] = useState(true);
  useEffect(() => {
    const noticing = setTimeout(() => setIsNew(false), NOTICING_MS);
    return () => clearTimeout(noticing);
  }, []);
  const hasBeenPressed = useRef(false);
  const onClickCapture = (event: MouseEvent) => {
    // Whoever goes through the steps of one card may do so quickly.
    if (!hasBeenPressed.current) ignoreSecondPress(event);
    if (event.detail < 2) hasBeenPressed.current = true;
  };
  const onMouseDown = (event: MouseEvent<HTMLElement>) => {
    if (!isNew) return;
    // Whoever presses too early is with the agent by now: in a shell, the next words would run.
    event.preventDefault();
    goToComposer(event.currentTarget);
  };
  return (
    <div onMouseDown={onMouseDown}>
      <div ref={returnToComposer} className="chat-card-actions" inert={isNew} onClickCapture={onClickCapture}>
        {children}
      </div>
    </div>
  );
}
