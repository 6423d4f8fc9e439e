import { useEffect, useRef, useState } from 'react';
import { formatDateTime, relativeTimeText } from '../../kit/text/relativeTime.ts';

/** How long ago a message came. It is worked out again when the user turns to the message, not by a clock. */
export function MessageTime({ at }: { at: string }) {
  const ref = useRef<HTMLTimeElement>(null);
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const row = ref.current!.closest('[data-message-key]');
    const refresh = () => setNow(Date.now());
    row?.addEventListener('pointerenter', refresh);
    row?.addEventListener('focusin', refresh);
    return () => {
      row?.removeEventListener('pointerenter', refresh);
      row?.removeEventListener('focusin', refresh);
    };
  }, []);
  return (
    <time ref={ref} className="message-time" dateTime={at} title={formatDateTime(at)}>
      {relativeTimeText(at, now)}
    </time>
  );
}
