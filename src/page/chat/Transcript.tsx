/*
 * Shows the messages of a conversation and the status of its run in a scrolling log. The scroll
 * handler notes whether the end is in view, and the layout effect acts on that before the browser
 * paints.
 */
import { memo, useLayoutEffect, useRef } from 'react';
import Markdown from 'react-markdown';
import remarkGfm from 'remark-gfm';
import type { ShownMessage } from '../app/workspace.ts';
import './Transcript.css';

export function Transcript({ messages, status }: { messages: ShownMessage[]; status: string }) {
  const scroller = useRef<HTMLDivElement>(null);
  const atEnd = useRef(true);

  // Follows the reply unless the user has scrolled away from its end.
  useLayoutEffect(() => {
    const element = scroller.current!;
    if (atEnd.current) element.scrollTop = element.scrollHeight;
  }, [messages, status]);

  return (
    <div
      className="transcript"
      ref={scroller}
      role="log"
      aria-label="Conversation"
      tabIndex={0}
      onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
        // Less than 40 pixels from the end counts as the end: 1000 - 570 - 400 = 30 still follows,
        // 1000 - 500 - 400 = 100 doesn't.
        atEnd.current = scrollHeight - scrollTop - clientHeight < 40;
      }}
    >
      <div className="column">
        {messages.map((message, index) => (
          <Message key={index} {...message} />
        ))}
        <div className="run-status">{status && <span>{status}</span>}</div>
      </div>
    </div>
  );
}

/**
 * Both props are strings, so while a reply grows, the other messages aren't parsed as Markdown
 * again.
 */
const Message = memo(function Message({ role, text }: ShownMessage) {
  if (role === 'user') return <div className="user-message">{text}</div>;
  return (
    <div className="prose">
      <Markdown remarkPlugins={[remarkGfm]}>{text}</Markdown>
    </div>
  );
});
