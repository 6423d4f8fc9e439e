import { createPortal } from 'react-dom';
import { MessageSquareQuote } from 'lucide-react';
import { Icon } from '../controls/Icon.tsx';
import { placeQuoteButton, type Edges } from './placement.ts';
import { useWindowSize } from './useWindowSize.ts';
import './QuoteButton.css';

/** Stands beside selected text of a message. */
export function QuoteButton({ rect, onAdd }: { rect: Edges; onAdd: () => void }) {
  const { centre, top } = placeQuoteButton(rect, useWindowSize());
  return createPortal(
    <button
      type="button"
      className="quote-button"
      style={{ left: centre, top }}
      // The selection is what it is about: it must stay.
      onPointerDown={event => event.preventDefault()}
      onMouseDown={event => event.preventDefault()}
      onClick={onAdd}
    >
      <Icon of={MessageSquareQuote} />
      Add to chat
    </button>,
    document.body,
  );
}
