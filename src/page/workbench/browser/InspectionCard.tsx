/*
 * Shows a small form for an element picked in the page and hands the typed comment to the parent.
 * Enter in the field and the button end in the same submit, and Escape anywhere in the card
 * cancels. Hiding only sets an attribute, so the comment lives on in the component's state.
 */
import { useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react';
import { Button } from '../../kit/controls/Button.tsx';
import type { Size } from '../../kit/overlays/placement.ts';
import { NOTICING_MS } from '../../keyboard/pressOnce.ts';
import { isGuest } from '../../keyboard/textFields.ts';
import type { PickedElement } from './elementPicker.ts';
import './InspectionCard.css';

/**
 * The placing reckons with this height but doesn't set it, so the styles have to agree with it.
 */
const HEIGHT = 44;
const DISTANCE = 12;
const MARGIN = 10;

interface InspectionCardProps {
  element: PickedElement;
  /** What was typed comes back with the page. */
  isHidden: boolean;
  /** Where the page fills it; null where the page has a size of its own. */
  viewport: Size | null;
  isBusy: boolean;
  onSubmit?: (comment: string) => void;
  onCancel(): void;
}

/** Asks what is to be done about the picked element. */
export function InspectionCard(props: InspectionCardProps) {
  const { element, isHidden, viewport, isBusy, onSubmit, onCancel } = props;
  const [comment, setComment] = useState('');
  const fieldRef = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => {
    const field = fieldRef.current!;
    field.focus();
    // The second press of a double click meets the page, which takes the keyboard with it.
    const takeBack = () => {
      // The window's blur also comes when another window takes over, and then the focus isn't
      // fetched back.
      if (!isGuest(document.activeElement)) return;
      // Waits for a later task, when the focus change behind this event is over.
      setTimeout(() => {
        field.focus();
      });
    };
    // Ends the listening after a short time or on unmounting, whichever is first. From then on a
    // click into the page may keep the keyboard.
    const listening = new AbortController();
    addEventListener('blur', takeBack, { signal: listening.signal });
    const timer = setTimeout(() => listening.abort(), NOTICING_MS);
    return () => {
      clearTimeout(timer);
      listening.abort();
    };
  }, []);
  const submit = () => {
    if (!isBusy) onSubmit?.(comment);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Escape') onCancel();
    else if (event.key === 'Enter' && !event.shiftKey && event.target === fieldRef.current) submit();
    else return;
    // Reached only for the keys handled above. Shift+Enter still makes a new line, and Enter on
    // the button still presses it.
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <form
      className="inspection-card"
      hidden={isHidden}
      aria-label={`Add ${element.tag} to chat`}
      data-placed={viewport !== null || undefined}
      style={viewport ? inspectionCardPosition(element.rect, viewport) : undefined}
      onSubmit={event => {
        event.preventDefault();
        submit();
      }}
      onKeyDown={onKeyDown}
    >
      <code>{element.tag}</code>
      <textarea
        ref={fieldRef}
        rows={1}
        placeholder="Describe the change"
        aria-label="Describe the change"
        value={comment}
        onChange={({ target }) => setComment(target.value)}
      />
      <Button type="submit" primary pending={isBusy && 'Adding…'} disabled={!onSubmit}>
        Add to chat
      </Button>
    </form>
  );
}

/** Below the element, above it where there is no room, and always inside. */
function inspectionCardPosition(element: PickedElement['rect'], viewport: Size) {
  // A viewport 360 wide gives 340, one 1000 wide gives 420.
  const width = Math.min(420, Math.max(280, viewport.width - 2 * MARGIN));
  const within = (value: number, length: number, room: number) =>
    Math.max(MARGIN, Math.min(value, room - length - MARGIN));
  const bottom = element.y + element.height;
  const below = bottom + DISTANCE;
  // In a viewport 600 high, an element at 500 with a height of 40 would put the card at 552. It
  // would end at 596, past 590, so it goes above, to 444.
  const top = below + HEIGHT <= viewport.height - MARGIN ? below : element.y - HEIGHT - DISTANCE;
  return {
    width,
    left: within(element.x + element.width / 2 - width / 2, width, viewport.width),
    top: within(top, HEIGHT, viewport.height),
  };
}
