/*
 * Shows the agent's reasoning under a line with its title and duration. The text passes through
 * useThrottledText before it is drawn as Markdown, and while it streams an open block keeps its
 * end in view. The start and the end of streaming open and close the block, and in between the
 * user's own toggling holds.
 */
import { useLayoutEffect, useRef, useState } from 'react';
import type { Components } from 'hast-util-to-jsx-runtime';
import { codeBlockOf, Markdown } from '../markdown/Markdown.tsx';
import { withWholeMarkup } from '../markdown/streamingText.ts';
import type { Timing } from '../../rows/types.ts';
import { FoldHeader } from './FoldHeader.tsx';
import { reasoningTitle } from './reasoningTitle.ts';
import { useElapsedTime } from './useElapsedTime.ts';
import { useThrottledText } from './useThrottledText.ts';
import './ReasoningBlock.css';

interface ReasoningBlockProps extends Timing {
  text: string;
  streaming: boolean;
  /** Stands inside a group of steps. */
  embedded?: boolean;
}

/** What the agent has thought, open while it thinks. */
export function ReasoningBlock({ text, streaming, embedded, ...timing }: ReasoningBlockProps) {
  const [open, setOpen] = useState(streaming);
  const [wasStreaming, setWasStreaming] = useState(streaming);
  // Runs during rendering, so the block never appears for a moment in its old state. Remembering
  // the last value limits it to actual changes.
  if (streaming !== wasStreaming) {
    setWasStreaming(streaming);
    setOpen(streaming);
  }
  // Milliseconds become whole seconds, but at least one: 400 gives 1 and 2600 gives 3.
  const seconds = Math.max(1, Math.round(useElapsedTime(timing, streaming) / 1000));
  const shown = useThrottledText(text, streaming);
  const scroller = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    // Happens before painting, so new text doesn't flash below the edge. The scroller exists only
    // while the block is open, hence the order of the checks.
    if (open && streaming) scroller.current!.scrollTop = scroller.current!.scrollHeight;
  }, [open, streaming, shown]);

  return (
    <div className="reasoning" data-embedded={embedded || undefined}>
      <FoldHeader open={open} onToggle={() => setOpen(!open)}>
        {reasoningTitle(text) || 'Thought'} <span className="reasoning-time">{seconds}s</span>
      </FoldHeader>
      {open && (
        <div className="reasoning-body">
          <div className="reasoning-text prose" ref={scroller} tabIndex={0}>
            <Markdown
              text={streaming ? withWholeMarkup(shown) : shown}
              streaming={streaming}
              components={components}
            />
          </div>
        </div>
      )}
    </div>
  );
}

/**
 * Kept outside the component so that Markdown gets the same object on each render.
 */
const components: Components = {
  pre: props => <pre>{codeBlockOf(props).text}</pre>,
  code: ({ children }) => <code className="reasoning-code">{children}</code>,
};
