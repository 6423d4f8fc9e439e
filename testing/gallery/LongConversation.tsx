import { useEffect, useState } from 'react';
import { ChatPane } from '../../src/page/chat/transcript/ChatPane.tsx';
import type { ReplyRow, TranscriptRow } from '../../src/page/rows/types.ts';
import { useElementRef } from '../../src/page/kit/react/useElementRef.ts';
import { useScrollFollow } from '../../src/page/kit/scrolling/useScrollFollow.ts';
import { rowsBySection } from './transcriptRows.ts';
import './Rows.css';

const TOKENS_PER_SECOND = 200;
const settled = [...rowsBySection.replies!, ...rowsBySection.edits!, ...rowsBySection.commands!];
const rows = Array.from({ length: 5000 }, (_, index): TranscriptRow => {
  if (index % 4 === 0)
    return { type: 'ask', id: `question ${index}`, text: `Question ${index}`, mentions: [], images: [] };
  const row = settled[index % settled.length]!;
  return { ...row, id: `${row.id} ${index}` };
});
const chapter = `## What changes

The offset is kept in \`src/upload.ts\`, so that **nothing** is sent twice, and the next attempt waits a little longer:

- first one second
- then two, and so on

\`\`\`ts
await retry(() => sendChunk(chunk), { tries: 5 });
\`\`\`

`;
const begun = `${chapter.replace(/```[^]*```\n/, '').repeat(15)}${chapter}`.repeat(10);
const tokens = chapter.split(/(?<=\s)/);

let text = begun;
let count = 0;

/** A conversation of 5,000 rows with 1,250 questions, to the last of which `streamReply` adds 200 tokens a second. */
export function LongConversation() {
  const scrollContainerRef = useElementRef();
  const [text, setText] = useState(begun);
  const reply: ReplyRow = { type: 'llm_message', id: 'reply', text, streaming: true };
  const [messages, setMessages] = useState([...rows, reply]);
  if (messages.at(-1) !== reply && (messages.at(-1) as ReplyRow).text !== text) setMessages([...rows, reply]);
  const follow = useScrollFollow({
    scrollContainerRef,
    sessionId: 'long',
    content: messages,
    enabled: true,
    instant: true,
    restorePosition: null,
  });
  useEffect(() => {
    Object.assign(globalThis, { streamReply: (seconds: number) => streamReply(seconds, setText) });
  }, []);
  return (
    <div className="rows-page">
      <ChatPane
        isRunning
        chatViewKey="long"
        chatViewProps={{ messages }}
        chatBoxKey="long"
        chatBoxProps={{ onSend: () => false, loading: true }}
        scrollContainerRef={scrollContainerRef}
        jumpToBottom={{ visible: follow.awayFromBottom, onClick: follow.scrollToBottom, working: true }}
      />
    </div>
  );
}

/** Answers the most frames that it took from a token's arrival to the one that showed it. */
async function streamReply(seconds: number, show: (text: string) => void): Promise<number> {
  const first = count;
  let frame = 0;
  let frames = 0;
  /** The frame in which each token came that is not on the screen yet, by the number that stands in it. */
  const waiting = new Map<number, number>();
  const shownCount = () => {
    const reply = document.querySelector('[data-message-key="id:reply"] .prose');
    const last = reply?.lastElementChild?.textContent ?? '';
    return Number(/.*#(\d+)/s.exec(last)?.[1] ?? -1);
  };
  const add = () => {
    const token = tokens[count % tokens.length]!;
    // Numbers stand only where the text is drawn as it comes.
    const isCounted = count % tokens.length > 4 && count % tokens.length < 20;
    text += isCounted ? `#${count} ` : token;
    if (isCounted) waiting.set(count, frame);
    count++;
  };

  const start = performance.now();
  await new Promise<void>(resolve => {
    const timer = setInterval(() => {
      if (count - first < ((performance.now() - start) / 1000) * TOKENS_PER_SECOND) add();
    }, 1);
    const draw = () => {
      frame++;
      const shown = shownCount();
      for (const [number, arrival] of waiting) {
        if (number > shown) continue;
        // What is there as a frame begins was on the screen with the one before it.
        frames = Math.max(frames, frame - 1 - arrival);
        waiting.delete(number);
      }
      show(text);
      if (performance.now() - start < seconds * 1000) return requestAnimationFrame(draw);
      clearInterval(timer);
      resolve();
    };
    requestAnimationFrame(draw);
  });
  return frames;
}
