import { useCallback, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { classNames } from '../../kit/react/classNames.ts';
import { HiddenSign } from '../../kit/text/RevealedName.tsx';
import { revealHidden } from '../../kit/text/revealHidden.ts';
import { useLatest } from '../../kit/react/useLatest.ts';
import { LongText } from '../markdown/LongText.tsx';
import './ConsentText.css';

interface ConsentTextProps {
  text: string;
  /** Stands before the text and is no part of it. */
  prompt?: string;
  className?: string;
  /** The whole text has been in view. */
  onAllSeen?: () => void;
  /** Stands beside the number of lines below. */
  hint?: string;
}

/** What somebody agrees to: nothing in it is invisible, and it says how much lies below its lower edge. */
export function ConsentText({ text, prompt, className, onAllSeen, hint }: ConsentTextProps) {
  const allSeen = useLatest(onAllSeen);
  const ref = useRef<HTMLPreElement>(null);
  const [linesBelow, setLinesBelow] = useState<number | null>(null);
  const count = useCallback(() => {
    const { scrollHeight, clientHeight, scrollTop } = ref.current!;
    const lineHeight = parseFloat(getComputedStyle(ref.current!).lineHeight);
    const below = Math.ceil((scrollHeight - clientHeight - scrollTop) / lineHeight - 0.25);
    // At the end of a text that scrolls, the line below it stays, so that nothing moves.
    setLinesBelow(scrollHeight - clientHeight > 1 ? Math.max(0, below) : null);
    if (below <= 0) allSeen.current?.();
  }, [allSeen]);
  useLayoutEffect(() => {
    count();
    const observer = new ResizeObserver(count);
    observer.observe(ref.current!);
    return () => observer.disconnect();
  }, [text, count]);

  return (
    <div className="consent-text">
      <pre ref={ref} className={className} tabIndex={0} onScroll={count}>
        {prompt && <span aria-hidden>{prompt}</span>}
        <RevealedText text={text} />
      </pre>
      {linesBelow !== null && (
        <p className={classNames('lines-below', linesBelow === 0 && 'is-end')}>
          {linesBelow === 0 ? 'End' : `${linesBelow} more ${linesBelow === 1 ? 'line' : 'lines'} below`}
          {hint && `. ${hint}`}
        </p>
      )}
    </div>
  );
}

export function RevealedText({ text }: { text: string }) {
  const parts = useMemo(() => revealHidden(text), [text]);
  return parts.map((part, index) => {
    switch (part.kind) {
      case 'text':
        return <LongText key={index} text={part.text} />;
      case 'rightToLeft':
        return <bdi key={index}>{part.text}</bdi>;
      case 'mark':
        return <HiddenSign key={index} text={part.text} />;
      case 'asWritten':
        return (
          <bdo key={index} dir="ltr">
            <LongText text={part.text} />
          </bdo>
        );
    }
  });
}
