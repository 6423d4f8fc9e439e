import { useRef, type MouseEvent, type ReactNode } from 'react';
import { ignoreSecondPress } from '../../kit/ignoreSecondPress.ts';
import { returnToComposer } from '../composer/returnToComposer.ts';

/** The buttons by which a card is answered. They go with the answer. */
export function CardActions({ children }: { children: ReactNode }) {
  const hasBeenPressed = useRef(false);
  const onClickCapture = (event: MouseEvent) => {
    // Whoever goes through the steps of one card may do so quickly.
    if (!hasBeenPressed.current) ignoreSecondPress(event);
    if (event.detail < 2) hasBeenPressed.current = true;
  };
  return (
    <div ref={returnToComposer} className="chat-card-actions" onClickCapture={onClickCapture}>
      {children}
    </div>
  );
}
