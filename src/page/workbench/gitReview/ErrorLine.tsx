import { useEffect, useRef } from 'react';
import { RevealedNames } from '../../kit/text/RevealedName.tsx';
import './ErrorLine.css';

/** What went wrong, in git's or a hook's own words. Those may be long, and come to the point at their end. */
export function ErrorLine({ text }: { text: string }) {
  const ref = useRef<HTMLParagraphElement>(null);
  // In a low panel it would lie out of view.
  useEffect(() => void ref.current?.scrollIntoView({ block: 'nearest' }), [text]);
  return (
    text && (
      <p ref={ref} role="alert" className="review-error">
        <RevealedNames text={text} />
      </p>
    )
  );
}
