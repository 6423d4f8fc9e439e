import type { ReactNode } from 'react';
import { ignoreSecondPress } from '../../kit/ignoreSecondPress.ts';
import { returnToComposer } from '../composer/returnToComposer.ts';

/** The buttons by which a card is answered. They go with the answer. */
export function CardActions({ children }: { children: ReactNode }) {
  return (
    <div ref={returnToComposer} className="chat-card-actions" onClickCapture={ignoreSecondPress}>
      {children}
    </div>
  );
}
