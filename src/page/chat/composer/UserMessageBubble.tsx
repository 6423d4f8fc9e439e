/*
 * Shows a message the user has sent, with its pictures, folded text and buttons to copy, edit or
 * fork it. While it is being edited, the composer takes the bubble's place, filled from the saved
 * draft or else from the message itself. Edits, drafts and forks go to the parent by message id,
 * and the parent decides through isEditing when the editor shows. The state kept here covers only
 * the view: the picture shown large, the copy mark, and whether long text is unfolded.
 */
import { useLayoutEffect, useRef, useState, type FocusEvent } from 'react';
import { flushSync } from 'react-dom';
import { Check, Copy, GitBranch, Pencil } from 'lucide-react';
import { normalizeReferences } from '../../../protocol/conversation/messageReferences.ts';
import type { InlineImage, MessageReference, TabMention } from '../../../protocol/conversation/messages.ts';
import type { SlashCatalog } from '../../../protocol/settings/settingsRequests.ts';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { useCopy } from '../../kit/text/useCopy.ts';
import type { EditDraft } from '../../state/data/conversationRecord.ts';
import { saysTheSame } from '../../state/messages/messageDraft.ts';
import { ImagePreviewLightbox } from '../editor/ImagePreviewLightbox.tsx';
import { AttachedImage } from '../editor/ImageRow.tsx';
import { EditMessageComposer } from './EditMessageComposer.tsx';
import { MessageText } from './MessageText.tsx';
import type { FindMentions } from './useMentionHits.ts';
import './UserMessageBubble.css';

const COPIED_SHOWN_MS = 1500;

interface UserMessageBubbleProps {
  /** Without one the message can only be read. */
  messageId?: string;
  /** Screen readers go from one heading to the next. */
  isHeading?: boolean;
  text: string;
  mentions?: TabMention[];
  references?: MessageReference[];
  images?: InlineImage[];

  isEditing?: boolean;
  /** What the user had written in its editor before. */
  editDraft?: EditDraft;
  /** Why it can't be changed now. */
  changeObstacle?: string;
  /** A summary has taken the message's place in the history. */
  sessionSummarized?: boolean;
  /** These are for the message that is being edited. */
  findMentions?: FindMentions;
  slashCatalog?: SlashCatalog | null;
  imageSupport?: boolean;
  maxImages?: number;

  /** Whether the text has reached the clipboard. */
  onCopy?(text: string): Promise<boolean>;
  onStartEdit?(messageId: string): void;
  onCancelEdit?(): void;
  onSaveEdit?(messageId: string, message: EditDraft): void;
  /** What is written in the editor, unless it is the message as it was sent. */
  onLeaveEdit?(messageId: string, message: EditDraft | undefined): void;
  onFork?(messageId: string): void;
}

/**
 * Shared, so a message without these gets the same arrays on every render. Fresh ones would defeat
 * the memo of MessageText and rerun the measuring in FoldedText.
 */
const NO_MENTIONS: TabMention[] = [];
const NO_REFERENCES: MessageReference[] = [];
const NO_IMAGES: InlineImage[] = [];

/** What the user has sent, or the editor for it. */
export function UserMessageBubble(props: UserMessageBubbleProps) {
  const {
    messageId,
    isHeading = false,
    text,
    isEditing,
    editDraft: draft,
    changeObstacle,
    sessionSummarized,
    onStartEdit,
    onFork,
  } = props;
  const { mentions = NO_MENTIONS, references = NO_REFERENCES, images = NO_IMAGES } = props;
  const [preview, setPreview] = useState<InlineImage | null>(null);

  // Without an id there is nothing to save under, so the message stays readable even if isEditing
  // is set.
  if (isEditing && messageId) {
    const sent = {
      text: typeof text === 'string' ? text : '',
      images,
      tabs: mentions,
      references: normalizeReferences(references),
    };
    // The draft only fills the editor. What is written later is compared with `sent`, so typing
    // the original text again reports undefined instead of a draft.
    const written = draft ?? sent;
    return (
      <EditMessageComposer
        initialText={written.text}
        initialImages={written.images}
        initialTabs={written.tabs}
        initialReferences={normalizeReferences(written.references)}
        findMentions={props.findMentions}
        slashCatalog={props.slashCatalog}
        imageSupport={props.imageSupport}
        maxImages={props.maxImages}
        onSave={message => props.onSaveEdit?.(messageId, message)}
        onCancel={() => props.onCancelEdit?.()}
        onDraft={message => props.onLeaveEdit?.(messageId, saysTheSame(message, sent) ? undefined : message)}
      />
    );
  }

  // A summarized message loses the edit and fork buttons altogether, whereas an obstacle or a
  // missing id leaves them visible but disabled.
  const canChange = !sessionSummarized && Boolean(onStartEdit || onFork);
  const isDisabled = changeObstacle !== undefined || !messageId;
  const edit = () => messageId && onStartEdit?.(messageId);
  // When disabled, the obstacle is given as the reason, or the general text if only the id is
  // missing. An obstacle of "Busy" shows "Busy" on both buttons; no id shows "Edit disabled" or
  // "Fork disabled".
  const tooltip = (name: string, disabled: string) => (isDisabled ? (changeObstacle ?? disabled) : name);

  return (
    <div className="ask">
      <div className="ask-bubble" onDoubleClick={canChange && !isDisabled ? edit : undefined}>
        {images.length > 0 && (
          <div className="ask-images">
            {images.map((image, index) => (
              <AttachedImage key={index} image={image} onPreview={setPreview} />
            ))}
          </div>
        )}
        {text ? (
          <FoldedText {...{ text, mentions, references, isHeading }} />
        ) : (
          isHeading && <div role="heading" aria-level={2} aria-label="Picture" />
        )}
      </div>
      <div className="ask-actions">
        <CopyButton text={text} onCopy={props.onCopy} />
        {canChange && (
          <>
            <IconButton
              name="Edit message"
              tooltip={tooltip('Edit message', 'Edit disabled')}
              disabled={isDisabled}
              onClick={edit}
            >
              <Icon of={Pencil} size={14} />
            </IconButton>
            <IconButton
              name="Fork from here"
              tooltip={tooltip('Fork from here', 'Fork disabled')}
              className="ask-fork"
              disabled={isDisabled}
              onClick={() => messageId && onFork?.(messageId)}
            >
              <Icon of={GitBranch} size={14} />
            </IconButton>
          </>
        )}
      </div>
      <ImagePreviewLightbox image={preview?.data} fileName={preview?.name} onClose={() => setPreview(null)} />
    </div>
  );
}

/**
 * A component of its own, so the change to "Copied!" and back renders only this button and not the
 * message.
 */
function CopyButton({ text, onCopy }: { text: string; onCopy: UserMessageBubbleProps['onCopy'] }) {
  const { copied, copy } = useCopy(COPIED_SHOWN_MS, onCopy);
  return (
    <IconButton
      name="Copy message"
      tooltip={copied ? 'Copied!' : 'Copy message'}
      onClick={() => void copy(text)}
    >
      <Icon of={copied ? Check : Copy} size={14} />
    </IconButton>
  );
}

interface FoldedTextProps {
  isHeading: boolean;
  text: string;
  mentions: TabMention[];
  references: MessageReference[];
}

/** The first lines, until more is asked for. */
function FoldedText(props: FoldedTextProps) {
  const box = useRef<HTMLDivElement>(null);
  const toggle = useRef<HTMLButtonElement>(null);
  const [isExpanded, setExpanded] = useState(false);
  // Whether the folded box cuts something off; the button below exists only then.
  const [isLonger, setLonger] = useState(false);
  // What remains in `message` is just what MessageText takes.
  const { isHeading, ...message } = props;
  const { text, mentions, references } = message;

  useLayoutEffect(() => {
    // Unfolded, the box cuts nothing off, so measuring would yield false and take away "Show
    // less". The last folded result is kept instead.
    if (isExpanded) return;
    const element = box.current!;
    // Both heights are rounded to whole pixels, so a difference of 1 may be no real overflow: 61
    // against 60 doesn't count, 80 against 60 does.
    const measure = () => setLonger(element.scrollHeight - element.clientHeight > 1);
    // Measured at once in the layout effect, so the button is there at the first paint. The
    // observer then covers later changes in size, as when a narrower window wraps the text into
    // more lines.
    measure();
    const resizes = new ResizeObserver(measure);
    resizes.observe(element);
    return () => resizes.disconnect();
  }, [isExpanded, text, mentions, references]);

  /** The keyboard has reached what is folded away. The box would stay scrolled, also once it is folded again, and the text
   *  seem to begin there. */
  const onFocus = ({ target }: FocusEvent) => {
    // A focus target already in view hasn't scrolled the box, and the text stays folded.
    if (box.current!.scrollTop === 0) return;
    box.current!.scrollTop = 0;
    // By a click, so that the view stays here instead of following the end.
    flushSync(() => toggle.current?.click());
    // flushSync has already unfolded the text, so the target is now at its final place and the
    // page can scroll to it.
    target.scrollIntoView({ block: 'nearest' });
  };

  return (
    <>
      <div
        ref={box}
        className="ask-text"
        {...(isHeading && { role: 'heading', 'aria-level': 2 })}
        data-folded={!isExpanded || undefined}
        onFocus={onFocus}
      >
        <MessageText {...message} />
      </div>
      {isLonger && (
        <button
          ref={toggle}
          type="button"
          className="ask-more"
          aria-expanded={isExpanded}
          onClick={() => setExpanded(!isExpanded)}
        >
          {isExpanded ? 'Show less' : 'Show more'}
        </button>
      )}
    </>
  );
}
