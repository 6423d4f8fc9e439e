/*
 * Renders a sent message as a run of plain text and chips. splitMessageText cuts the text into
 * segments, and the type of each decides between long text, a file chip and a reference chip. File
 * chips open their file through a page action, while reference chips take their look and their
 * action from chipByKind.
 */
import { memo } from 'react';
import type { MessageReference, TabMention } from '../../../protocol/conversation/messages.ts';
import { chipByKind, quoteTooltip } from '../editor/chips.ts';
import { fileIconUrl } from '../../kit/controls/fileIcon.ts';
import { RevealedName } from '../../kit/text/RevealedName.tsx';
import { carryOut } from '../../kit/requests/pageActions.ts';
import { LongText } from '../markdown/LongText.tsx';
import { splitMessageText, type MentionSegment } from '../editor/messageText.ts';

interface MessageTextProps {
  text: string;
  mentions: TabMention[];
  references: MessageReference[];
}

/** A sent message with chips where it names files, commands and the like. */
export const MessageText = memo(function MessageText({ text, mentions, references }: MessageTextProps) {
  // The index can serve as key because the segments hold no state here and follow from the text in
  // order.
  return splitMessageText(text, references, mentions).map((segment, index) => {
    if (segment.type === 'text') return <LongText key={index} text={segment.value} />;
    if (segment.type === 'mention') return <MentionToken key={index} {...segment} />;
    return <ReferenceChip key={index} reference={segment.reference} />;
  });
});

/**
 * Without a path, or with one that ends in "/", the button is disabled, so openFile is never asked
 * for a folder.
 */
function MentionToken({ token, path }: MentionSegment) {
  return (
    <button
      type="button"
      className="mention-chip file-chip"
      title={path || token}
      disabled={!path || path.endsWith('/')}
      onClick={() => carryOut({ type: 'openFile', path })}
    >
      <img src={fileIconUrl(path)} alt="" />
      <span className="chip-label">
        <RevealedName name={token} />
      </span>
    </button>
  );
}

function ReferenceChip({ reference }: { reference: MessageReference }) {
  // The slug stands in only when the label is undefined; an empty label stays empty.
  const { kind, slug, label = slug } = reference;
  const { name, mark, open } = chipByKind[kind];
  const className = `mention-chip ${kind}-chip`;
  const content = (
    <>
      <span className="chip-icon" aria-hidden>
        {mark}
      </span>
      <span className="chip-label">{label}</span>
    </>
  );
  // Only kinds with an `open` action become buttons, so the others don't take a tab stop.
  if (open) {
    return (
      <button type="button" className={className} aria-label={name + label} onClick={() => open(reference)}>
        {content}
      </button>
    );
  }
  // False for other kinds, which spreads to no attributes. For a quote, the element carries the
  // quoted data as JSON along with its tooltip.
  const quote = kind === 'quote' && {
    'data-reference-kind': kind,
    'data-quote': JSON.stringify(reference.quote),
    title: quoteTooltip(reference),
  };
  return (
    <span role="group" className={className} aria-label={name + label} {...quote}>
      {content}
    </span>
  );
}
