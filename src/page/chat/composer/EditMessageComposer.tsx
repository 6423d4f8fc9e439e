/*
 * Lets the user rewrite a sent message in place. Text, mentions and references live in the editor
 * of useMessageEditor, the pictures in state here, and both are joined in what onSave and onDraft
 * receive. Each change starts a timer, unless one is running, that reports the draft; the end of
 * the page and unmounting report it at once if anything has changed.
 */
import { useLayoutEffect, useRef, useState } from 'react';
import { X } from 'lucide-react';
import type { InlineImage, MessageReference, TabMention } from '../../../protocol/conversation/messages.ts';
import type { SlashCatalog } from '../../../protocol/settings/settingsRequests.ts';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { mentionLabel } from '../../kit/text/mentionLabel.ts';
import { onPageEnd } from '../../kit/storage/onPageEnd.ts';
import { useLatest } from '../../kit/react/useLatest.ts';
import { carryOut } from '../../kit/requests/pageActions.ts';
import type { EditDraft } from '../../state/data/conversationRecord.ts';
import { ChipEditorField } from '../editor/ChipEditorField.tsx';
import { SlashMenu } from '../editor/SlashMenu.tsx';
import { Attachments, AttachButton } from './Attachments.tsx';
import { MentionMenu } from './MentionMenu.tsx';
import { isOtherChatFocused, returnToComposer } from '../../keyboard/returnToComposer.ts';
import { SendButton } from './SendButton.tsx';
import type { FindMentions } from './useMentionHits.ts';
import { useMessageEditor } from './useMessageEditor.ts';
import './EditMessageComposer.css';

/**
 * The initial values count only at mounting, except initialTabs, which is read again for each
 * report and when the message is saved.
 */
interface EditMessageComposerProps {
  initialText?: string;
  initialImages?: InlineImage[];
  initialTabs?: TabMention[];
  initialReferences?: MessageReference[];
  findMentions?: FindMentions;
  slashCatalog?: SlashCatalog | null;
  imageSupport?: boolean;
  /** Below 0 there is no limit. */
  maxImages?: number;
  onSave(message: EditDraft): void;
  onCancel(): void;
  /** What is written so far, once there is a change; also when it goes out of view, as it does after the two above, or with
   *  its conversation. */
  onDraft?(message: EditDraft): void;
}

/** Somebody may write for long, and a crash would take it all. */
const REPORT_DELAY_MS = 500;
const NOTHING: SlashCatalog = { commands: [], skills: [] };

/** Takes the place of a sent message while the user changes it. */
export function EditMessageComposer({
  initialText = '',
  initialImages = [],
  initialTabs = [],
  initialReferences = [],
  findMentions,
  slashCatalog,
  imageSupport = false,
  maxImages = 0,
  onSave,
  onCancel,
  onDraft,
}: EditMessageComposerProps) {
  const { commands, skills } = slashCatalog ?? NOTHING;
  const [images, setImages] = useState(initialImages);
  // The timer of the report that is due, or undefined when none is, which lets reportSoon start
  // one.
  const reporting = useRef<ReturnType<typeof setTimeout>>(undefined);
  // Never goes back to false: after the first change, leaving reports the draft even if the timer
  // has just done so.
  const isChanged = useRef(false);

  const message = useMessageEditor({
    sessionId: null,
    findMentions,
    slashCommands: commands,
    slashSkills: skills,
    onAddMention: mentionLabel,
    images,
    imageSupport,
    maxImages,
    onAddImage: image => {
      // The updater form keeps every picture when several arrive before the next drawing.
      setImages(before => [...before, image]);
      reportSoon();
    },
    onChange: () => reportSoon(),
    onKeyDown(event) {
      // Shift with Enter leaves by the last branch like other keys, so its event goes on
      // untouched; the two keys handled here don't reach the elements around.
      if (event.key === 'Escape') cancel();
      else if (event.key === 'Enter' && !event.shiftKey) send();
      else return;
      event.preventDefault();
      event.stopPropagation();
    },
    onSend({ text, references, mentions }) {
      const tabs = withKnownDetails(mentions, initialTabs);
      onSave({ text, images, tabs, references });
    },
  });
  const { pending, isSubmitDeferred, fill } = message;
  const cancel = () => {
    pending.cancelDeferred();
    onCancel();
  };
  const send = () => {
    if (message.isEmpty || isSubmitDeferred) return;
    // Whoever sends by mouse from elsewhere writes on in the composer, which gets the focus from here.
    message.editor.element.focus();
    message.send();
  };

  // Called through the ref, so that the timer and the cleanup, which were set up in an earlier
  // drawing, report the pictures of the latest one.
  const reportDraft = useLatest(() => {
    // A report made on leaving takes the place of the one that the timer had planned.
    clearTimeout(reporting.current);
    reporting.current = undefined;
    const { text, references, mentions } = message.editor;
    const tabs = withKnownDetails(mentions, initialTabs);
    onDraft?.({ text, images, tabs, references });
  });
  const reportSoon = () => {
    isChanged.current = true;
    // A running timer is not started anew, so steady typing can't put the report off: changes at
    // 0, 200 and 400 ms go out together at about 500.
    reporting.current ??= setTimeout(() => reportDraft.current(), REPORT_DELAY_MS);
  };
  useLayoutEffect(() => {
    const onLeaving = () => {
      if (isChanged.current) reportDraft.current();
    };
    const off = onPageEnd(onLeaving);
    return () => {
      // The cleanup of a layout effect runs while the component is being removed, so the last
      // draft reaches the host without waiting for the timer.
      off();
      onLeaving();
    };
  }, [reportDraft]);
  useLayoutEffect(() => {
    const content = { text: initialText, mentions: initialTabs, references: initialReferences };
    fill(content, { takesFocus: !isOtherChatFocused(message.editor.element) });
    if (initialReferences.length > 0) carryOut({ type: 'refreshCommands' });
    // Whatever happens to the sent message meanwhile, what the user writes here stays.
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, []);

  return (
    <div ref={returnToComposer} className="edit-message" {...message.dropArea}>
      <Attachments
        message={message}
        images={images}
        onRemove={removed => {
          // Goes by place and not by content, so that of two equal pictures only the chosen one is
          // removed.
          setImages(before => before.filter((_image, index) => index !== removed));
          reportSoon();
        }}
      />
      <ChipEditorField
        editor={message.editor}
        placeholder="Edit message… use @ to mention files"
        className="edit-message-editor"
        {...message.events}
      />
      <div className="edit-message-menus">
        <SlashMenu menu={message.slashMenu} />
        <MentionMenu menu={message.mentionMenu} />
      </div>
      <div className="edit-message-bar">
        <AttachButton name="Attach image" onFiles={files => void message.addImages(files)} />
        <IconButton name="Cancel edit" tooltip="Cancel" onClick={cancel}>
          <Icon of={X} />
        </IconButton>
        <SendButton
          name="Send edit"
          tooltip="Send"
          isEmpty={message.isEmpty}
          isWaiting={isSubmitDeferred}
          onSend={send}
        />
      </div>
    </div>
  );
}

/** Each file once, and those that were mentioned before with all that was known of them. */
function withKnownDetails(mentions: TabMention[], known: TabMention[]): TabMention[] {
  // Setting a path again keeps its place in a map, so the result has the order in which the paths
  // were first mentioned.
  const byPath = new Map(mentions.map(mention => [mention.fullPath, mention]));
  for (const tab of known) {
    // A known tab without a full path is looked up by its file name.
    const path = tab.fullPath || tab.fileName;
    // Known tabs that are no longer mentioned stay out: mentions a and b with known b and c give a
    // as mentioned and b as known.
    if (byPath.has(path)) byPath.set(path, tab);
  }
  return [...byPath.values()];
}
