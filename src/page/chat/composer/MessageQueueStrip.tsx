/*
 * Lists the queued messages under a header that folds them away, and lets the user edit, remove,
 * send or reorder them. The queue itself belongs to the parent: the strip reports each wish
 * through an optional handler and shows whatever queue it gets back. A drag starts at a row's
 * handle, which remembers the message id; moving over rows turns the pointer into a gap between
 * them, and the drop turns that gap into a target index. Alt with an arrow key reaches the same
 * reorder handler without the mouse.
 */
import { memo, useState, type DragEvent, type KeyboardEvent } from 'react';
import { flushSync } from 'react-dom';
import {
  ArrowUp,
  ChevronDown,
  ChevronRight,
  GripVertical,
  Pencil,
  Trash2,
  type LucideIcon,
} from 'lucide-react';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { lineOf } from '../../kit/text/lineOf.ts';
import { say } from '../../kit/text/say.ts';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import type { QueuedMessage } from '../../rows/types.ts';
import './MessageQueueStrip.css';

export interface MessageQueueStripProps {
  messageQueue: QueuedMessage[];
  onQueueEdit?(message: QueuedMessage): void;
  onQueueRemove?(id: string): void;
  /**
   * Both are indexes into the queue, and `to` is the place the message has once it has been taken
   * out of its old one. They can be equal when a row is dropped where it was.
   */
  onQueueReorder?(from: number, to: number): void;
  onQueueSendNow?(id: string): void;
  /** The message that goes as soon as the running reply has stopped. */
  queueSendNowPendingId?: string;
}

/** The messages that wait until the running reply is finished. */
export const MessageQueueStrip = memo(function MessageQueueStrip(props: MessageQueueStripProps) {
  const { messageQueue, queueSendNowPendingId = '', onQueueReorder } = props;
  const [isOpen, setOpen] = useState(true);
  // Empty while no row of this strip is being dragged.
  const [draggedId, setDraggedId] = useState('');
  /** Where the dragged message would go, as a place between the rows. */
  const [dropIndex, setDropIndex] = useState<number | null>(null);
  // This has to stay below the useState calls, since React needs the same hooks on every render,
  // also when the queue runs empty.
  if (messageQueue.length === 0) return null;

  // Runs after a drop and at the end of the drag, so a drag that is given up outside the list also
  // clears the line and the marked row.
  const endDrag = () => {
    setDraggedId('');
    setDropIndex(null);
  };
  const onKeyDown = (event: KeyboardEvent, index: number) => {
    const by = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    // Other keys leave `by` undefined. The look at the neighbour stops the first row from going up
    // and the last from going down.
    if (!event.altKey || !by || !messageQueue[index + by]) return;
    event.preventDefault();
    // Has to be read before the move, because afterwards the focused element can no longer be
    // found this way.
    const { activeElement } = document;
    // Without flushSync React could move the row only after this handler, and the focus given back
    // below would be lost again.
    flushSync(() => onQueueReorder?.(index, index + by));
    // Places are told from 1: the row at index 2 moved up goes to index 1, so "place 2" is
    // announced.
    say(`Moved to place ${index + by + 1} of ${messageQueue.length}.`);
    // On its way it has lost the focus.
    if (activeElement instanceof HTMLElement) activeElement.focus();
  };
  const onDragOver = (event: DragEvent<HTMLElement>, index: number) => {
    // Without an id the event is left alone, so the browser goes on refusing the drop. For a row,
    // preventDefault is what allows it.
    if (!queueDragId(event, draggedId)) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'move';
    const { top, height } = event.currentTarget.getBoundingClientRect();
    // The upper half of a row means the gap before it, the lower half the gap after it. With top
    // 100 and height 40, a pointer at 115 over row 1 gives gap 1, and one at 125 gives gap 2.
    setDropIndex(event.clientY < top + height / 2 ? index : index + 1);
  };
  const onDrop = (event: DragEvent<HTMLElement>) => {
    event.preventDefault();
    // The id is looked up at the drop because the queue may have changed during the drag; a
    // message that has left it gives -1 and nothing is moved.
    const from = messageQueue.findIndex(({ id }) => id === queueDragId(event, draggedId));
    if (from !== -1 && dropIndex !== null) {
      // Gaps are counted with the dragged row still in place, so those behind it shift down by
      // one. From 0 to gap 2 becomes index 1; from 2 to gap 0 stays index 0.
      onQueueReorder?.(from, from < dropIndex ? dropIndex - 1 : dropIndex);
    }
    endDrag();
  };

  return (
    <section className="queue" aria-label="Queued messages">
      <button type="button" className="queue-header" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        <Icon of={isOpen ? ChevronDown : ChevronRight} size={14} />
        <span>{messageQueue.length} Queued</span>
        {queueSendNowPendingId && <span className="queue-stopping">Stopping current response…</span>}
      </button>
      {isOpen && (
        <ul className="queue-list" onDrop={onDrop}>
          {messageQueue.map((message, index) => (
            <li
              key={message.id}
              className="queue-row"
              data-dragged={message.id === draggedId || undefined}
              data-drop={dropEdge(dropIndex, index, messageQueue.length)}
              aria-keyshortcuts="Alt+ArrowUp Alt+ArrowDown"
              onKeyDown={event => onKeyDown(event, index)}
              // Whatever the mouse comes to last tells only of that, and would refuse the message.
              onDragEnter={event => onDragOver(event, index)}
              onDragOver={event => onDragOver(event, index)}
            >
              <span
                className="queue-handle"
                title="Drag to reorder"
                draggable
                onDragStart={event => {
                  event.dataTransfer.setData('text/plain', message.id);
                  event.dataTransfer.effectAllowed = 'move';
                  // Shows the whole row under the pointer; by default it would be just the handle,
                  // the element that is draggable.
                  event.dataTransfer.setDragImage(event.currentTarget.parentElement!, 12, 12);
                  setDraggedId(message.id);
                }}
                onDragEnd={endDrag}
              >
                <Icon of={GripVertical} size={14} />
              </span>
              <QueuedText message={message} />
              <QueueButtons {...props} message={message} pendingId={queueSendNowPendingId} />
            </li>
          ))}
        </ul>
      )}
    </section>
  );
});

function QueuedText({ message: { text, images, tabs } }: { message: QueuedMessage }) {
  // Counts of zero come back as empty strings and are filtered out, so no stray separator appears.
  // Two images and one file give "2 images · 1 file".
  const extras = [counted(images.length, 'image'), counted(tabs.length, 'file')].filter(Boolean);
  return (
    <div className="queue-message">
      {text.trim() ? <span title={text}>{lineOf(text)}</span> : <em>Image-only message</em>}
      {extras.length > 0 && <small>{extras.join(' · ')}</small>}
    </div>
  );
}

interface QueueButtonsProps extends MessageQueueStripProps {
  message: QueuedMessage;
  pendingId: string;
}

/**
 * The rest of the strip's props arrive as `handlers`, so each button calls the parent's handler
 * directly. A message with an approved plan gets no edit button.
 */
function QueueButtons({ message, pendingId, ...handlers }: QueueButtonsProps) {
  // While any message is pending, "Send now" is disabled in every row, but only the pending row
  // shows the spinner. An empty pendingId means that none is.
  const isSending = pendingId === message.id;
  const of = lineOf(message.text);
  return (
    <div className="queue-buttons">
      {!message.approvedPlan && (
        <QueueIconButton label="Edit" of={of} icon={Pencil} onClick={() => handlers.onQueueEdit?.(message)} />
      )}
      <IconButton
        name={isSending ? 'Sending…' : 'Send now'}
        aria-description={of}
        disabled={pendingId !== ''}
        onClick={() => handlers.onQueueSendNow?.(message.id)}
      >
        {isSending ? <Spinner /> : <Icon of={ArrowUp} size={14} />}
      </IconButton>
      <QueueIconButton
        label="Remove"
        of={of}
        icon={Trash2}
        onClick={() => handlers.onQueueRemove?.(message.id)}
      />
    </div>
  );
}

interface QueueIconButtonProps {
  label: string;
  /** The message, for who doesn't see the row. */
  of: string;
  icon: LucideIcon;
  onClick(): void;
}

function QueueIconButton({ label, of, icon, onClick }: QueueIconButtonProps) {
  return (
    <IconButton name={label} aria-description={of} onClick={onClick}>
      <Icon of={icon} size={14} />
    </IconButton>
  );
}

/** What is being dragged; the drag itself knows it too. */
function queueDragId({ dataTransfer }: DragEvent, remembered: string) {
  // The remembered id is needed while dragging, since browsers hold back the data of a drag until
  // the drop. The transferred text serves when nothing is remembered.
  return remembered || dataTransfer.getData('text/plain').trim();
}

/** The edge of a row at which the line for the dragged message is drawn. */
function dropEdge(dropIndex: number | null, index: number, count: number) {
  // Each gap is drawn once, before the row that follows it. The last gap has no such row: with 3
  // rows, gap 3 is drawn after row 2.
  if (dropIndex === index) return 'before';
  return dropIndex === count && index === count - 1 ? 'after' : undefined;
}

function counted(count: number, noun: string) {
  return count > 0 ? `${count} ${noun}${count === 1 ? '' : 's'}` : '';
}
