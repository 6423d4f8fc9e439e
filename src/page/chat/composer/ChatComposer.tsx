import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { Square } from 'lucide-react';
import type { ChatMode, ContextUsage } from '../../../protocol/conversation/conversation.ts';
import type { InlineImage, MessageReference, TabMention } from '../../../protocol/conversation/messages.ts';
import type { SlashCatalog } from '../../../protocol/settings/settingsRequests.ts';
import { hasLost } from '../../keyboard/lastInput.ts';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import { ChipEditorField } from '../editor/ChipEditorField.tsx';
import { ImagePreviewLightbox } from '../editor/ImagePreviewLightbox.tsx';
import { SlashMenu } from '../editor/SlashMenu.tsx';
import { parseSlashAction } from '../editor/slashItems.ts';
import { BUILTIN_SLASH_ACTIONS, type SlashAction } from '../../state/data/slashActions.ts';
import type {
  ComposerInsertRequest,
  ComposerRestoreRequest,
  ModelEntry,
  ModelProfile,
  ModelValue,
} from '../../rows/types.ts';
import { AttachButton, Attachments } from './Attachments.tsx';
import { ContextRing } from './ContextRing.tsx';
import { MentionMenu } from './MentionMenu.tsx';
import { MessageQueueStrip, type MessageQueueStripProps } from './MessageQueueStrip.tsx';
import { ModeButton } from './ModeButton.tsx';
import { ModelPicker } from './ModelPicker.tsx';
import { describeActiveModel, normalizeModelProfiles } from './modelProfiles.ts';
import { returnToComposer } from '../../keyboard/returnToComposer.ts';
import { expectOpeningEnter } from '../../keyboard/strayEnter.ts';
import { SendButton } from './SendButton.tsx';
import type { FindMentions } from './useMentionHits.ts';
import { useMessageEditor, type WrittenMessage } from './useMessageEditor.ts';
import './ChatComposer.css';

const PLACEHOLDER = 'Message… use @ to mention files or folders';
const STOPPING = 'Stopping…';
/** So long it takes to see that something else stands there, and to keep the finger from Enter. */
const NOTICING_MS = 1000;

export interface ChatComposerProps extends Partial<MessageQueueStripProps> {
  /** Sends or queues the message. Exactly false means refused, and the composer keeps what it holds. */
  onSend(text: string, message: { references: MessageReference[]; sessionId: string | null }): unknown;
  /** The user has gone elsewhere while the message waited for its pictures. Without it, the message stays a draft. */
  onSendLater?(text: string, references: MessageReference[], sessionId: string): void;
  /** Why a picture isn't in the message that the user has left. */
  onLateError?(error: string, sessionId: string): void;
  onStop?(): void;
  /** Its user is taken here to write, unless this is false. */
  takesFocus?: boolean;
  /** A response is running. */
  loading?: boolean;
  /** It has been stopped, but hasn't ended yet. */
  stopping?: boolean;
  /** What is sent while a response runs waits for its turn. */
  queueEnabled?: boolean;

  draftText?: string;
  draftReferences?: MessageReference[];
  /** The conversation whose draft it is. */
  draftSessionId?: string | null;
  onDraftChange?(text: string, references: MessageReference[], sessionId: string | null): void;
  composerRestoreRequest?: ComposerRestoreRequest | null;
  onComposerRestoreHandled?(id: string): void;
  composerInsertRequest?: ComposerInsertRequest | null;
  onComposerInsertHandled?(id: string): void;

  /** The files and folders that the draft mentions. */
  tabs?: TabMention[];
  /** Without it nothing can be mentioned. */
  findMentions?: FindMentions;
  /** Answers how the file is called in the text. */
  onAddMention?(path: string, sessionId: string | null): string;
  onRemoveMention?(fileName: string, sessionId: string | null, fullPath: string): void;

  images?: InlineImage[];
  onAddImage?(image: InlineImage, sessionId: string | null): void;
  onRemoveImage?(index: number, sessionId: string | null): void;
  imageSupport?: boolean;
  /** Below 0 there is no limit. */
  maxImages?: number;

  agent?: ChatMode;
  onAgentChange?(mode: ChatMode): void;
  model?: ModelValue;
  /** Those that are enabled. */
  models?: readonly ModelEntry[];
  modelProfiles?: readonly ModelProfile[];
  activeModelMeta?: ModelEntry | null;
  activeModelProfile?: ModelProfile | null;
  /** The value last chosen for each model. */
  modelConfigsByBase?: Record<string, ModelValue>;
  onModelChange?(value: ModelValue): void;
  contextUsage?: ContextUsage | null;
  maxContextTokens?: number;

  slashCommands?: SlashCatalog['commands'];
  slashSkills?: SlashCatalog['skills'];
  /** Runs a slash action, and answers what it leaves of the text. Without it there are no actions. */
  onAction?(id: string, text?: string): unknown;
  /** Beside those that every conversation has. */
  additionalActions?: SlashAction[];
}

// The same objects with every drawing, so that what depends on them is not computed anew.
const NONE: never[] = [];
const NO_CONFIGS = {};
const ignore = () => {};

/** The box in which a message is written. What it holds belongs to its host, which is told of every change. */
export function ChatComposer(props: ChatComposerProps) {
  const { onSend, onStop, loading = false, queueEnabled = true, draftSessionId = null } = props;
  const isStopping = loading && props.stopping === true;
  const { tabs = NONE, images = NONE, imageSupport = false, maxImages = 0, messageQueue = NONE } = props;
  const { slashCommands = NONE, slashSkills = NONE, onAction, additionalActions = NONE } = props;
  const { composerRestoreRequest: restoreRequest, composerInsertRequest: insertRequest } = props;
  const [preview, setPreview] = useState<InlineImage | null>(null);
  const lastInsertId = useRef('');
  const extendedAt = useRef(-Infinity);

  const handlesActions = onAction !== undefined;
  const slashActions = useMemo(
    () => (handlesActions ? [...BUILTIN_SLASH_ACTIONS, ...additionalActions] : undefined),
    [handlesActions, additionalActions],
  );

  const reportDraft = () => props.onDraftChange?.(editor.text, editor.references, draftSessionId);
  const refill = (...content: Parameters<typeof fill>) => {
    fill(...content);
    reportDraft();
  };
  /** Whoever is writing goes on where they were. */
  const extend = (content: Parameters<typeof fill>[0]) => {
    pending.cancelDeferred();
    const takesFocus = editor.element === document.activeElement;
    // What was being written in an editor that has gone comes last.
    const isWriting = takesFocus && editor.text.trim() !== '' && !hasLost('.edit-message');
    const caret = isWriting ? editor.caret : null;
    refill(content, { takesFocus });
    if (caret !== null) editor.caret = caret;
    extendedAt.current = performance.now();
  };
  const empty = () => {
    refill({ text: '' });
    setError('');
  };

  const message = useMessageEditor({
    sessionId: draftSessionId,
    findMentions: props.findMentions,
    slashCommands,
    slashSkills,
    slashActions,
    onSlashAction(action) {
      if (onAction?.(action.id) !== false) empty();
    },
    onAddMention: path => props.onAddMention?.(path, draftSessionId) ?? path,
    onRemoveMention: ({ fileName, fullPath }) => props.onRemoveMention?.(fileName, draftSessionId, fullPath),
    images,
    imageSupport,
    maxImages,
    onAddImage: props.onAddImage,
    takesLateImages: true,
    dedupeImages: true,
    onChange: reportDraft,
    onKeyDown(event) {
      if (event.key !== 'Enter') return;
      // A new line is the editor's own business, and nobody else's.
      event.stopPropagation();
      if (event.shiftKey) return;
      event.preventDefault();
      submit();
    },
    onSend({ text, references, sessionId }: WrittenMessage) {
      if (onSend(text.trim(), { references, sessionId }) !== false) empty();
    },
    onSendLater: ({ text, references, sessionId }) =>
      sessionId && props.onSendLater?.(text.trim(), references, sessionId),
    onLateError: (error, sessionId) => sessionId && props.onLateError?.(error, sessionId),
  });
  const { editor, fill, setError, slashMenu, mentionMenu, pending, isSubmitDeferred } = message;

  /** True when the text was an action and not a message. */
  const runAction = () => {
    if (!slashActions || editor.references.length > 0) return false;
    const commandSlugs = editor.hasActionChip ? [] : slashCommands.map(({ slug }) => slug);
    const parsed = parseSlashAction(editor.text, slashActions, commandSlugs);
    if (!parsed) return false;
    if (loading && !parsed.action.opensPage) return true;
    const rest = onAction?.(parsed.action.id, parsed.text);
    if (rest === false) return true;
    refill({ text: typeof rest === 'string' ? rest : '', mentions: tabs });
    setError('');
    return true;
  };
  const submit = () => {
    if (message.isEmpty || isSubmitDeferred) return;
    if (performance.now() - extendedAt.current < NOTICING_MS) return;
    const hasPicked = slashMenu.isOpen && slashMenu.pickActive();
    if (!hasPicked && !runAction()) message.send();
  };

  useLayoutEffect(() => {
    pending.reset();
    fill(
      { text: props.draftText ?? '', mentions: tabs, references: props.draftReferences },
      { takesFocus: props.takesFocus ?? true },
    );
    if (editor.element === document.activeElement) expectOpeningEnter(draftSessionId);
    // From here on the editor is ahead of its host.
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [draftSessionId]);

  const isForThis = ({ sessionId }: { sessionId?: string }) =>
    sessionId === undefined || sessionId === (draftSessionId ?? '');
  useEffect(() => {
    if (!restoreRequest?.id || !isForThis(restoreRequest)) return;
    const { id, text, tabs: mentions, references, isAddition } = restoreRequest;
    if (isAddition) {
      extend({ text, mentions, references });
    } else {
      pending.reset();
      refill({ text, mentions, references });
      setError('');
    }
    props.onComposerRestoreHandled?.(id);
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [restoreRequest?.id, draftSessionId]);
  useEffect(() => {
    if (!insertRequest?.id || insertRequest.id === lastInsertId.current || !isForThis(insertRequest)) return;
    lastInsertId.current = insertRequest.id;
    const { reference, text } = insertRequest;
    // The draft that the composer began with may have it already.
    const isThere = reference?.id !== undefined && editor.references.some(({ id }) => id === reference.id);
    if (!isThere) editor.append(reference, text);
    message.closeMenus();
    props.onComposerInsertHandled?.(insertRequest.id);
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [insertRequest?.id, draftSessionId]);

  const { model = 'auto', activeModelMeta: knownEntry, activeModelProfile: knownProfile } = props;
  const { models: enabledModels = NONE, modelProfiles = NONE } = props;
  const models = useMemo(
    () => (enabledModels.length > 0 ? enabledModels : [{ label: model, value: model }]),
    [enabledModels, model],
  );
  const profiles = useMemo(() => normalizeModelProfiles(modelProfiles, models), [modelProfiles, models]);
  const activeModel = useMemo(
    () => describeActiveModel({ value: model, models, profiles, knownEntry, knownProfile }),
    [model, models, profiles, knownEntry, knownProfile],
  );
  const focusEditor = useCallback(() => editor.element.focus(), [editor]);

  const canSend = !loading || (queueEnabled && (message.hasText || images.length > 0));
  return (
    <div className="chat-composer" {...message.dropArea}>
      <MessageQueueStrip
        messageQueue={messageQueue}
        onQueueEdit={props.onQueueEdit}
        onQueueRemove={props.onQueueRemove}
        onQueueReorder={props.onQueueReorder}
        onQueueSendNow={props.onQueueSendNow}
        queueSendNowPendingId={props.queueSendNowPendingId}
      />
      <Attachments
        message={message}
        images={images}
        onRemove={index => props.onRemoveImage?.(index, draftSessionId)}
        onPreview={setPreview}
      />
      <div className="composer-field">
        <SlashMenu menu={slashMenu} className="composer-menu" />
        <MentionMenu menu={mentionMenu} className="composer-menu" />
        <ChipEditorField
          editor={editor}
          placeholder={PLACEHOLDER}
          className="composer-editor"
          {...message.events}
        />
      </div>
      <div className="composer-controls">
        <ModeButton mode={props.agent ?? 'agent'} onChange={props.onAgentChange} onChosen={focusEditor} />
        <ModelPicker
          value={model}
          active={activeModel}
          models={models}
          profiles={profiles}
          lastByBase={props.modelConfigsByBase ?? NO_CONFIGS}
          onChange={props.onModelChange ?? ignore}
          onChosen={focusEditor}
        />
        {/* Screen readers say the new name of the button. */}
        <span className="composer-gap" aria-hidden="true">
          {isStopping && STOPPING}
        </span>
        <ContextRing
          usage={props.contextUsage}
          maxTokens={props.maxContextTokens}
          isAuto={activeModel.isAuto}
        />
        <AttachButton
          name="Upload image"
          className="composer-upload"
          onFiles={files => void message.addImages(files)}
        />
        {canSend ? (
          <SendButton
            name="Send message"
            isEmpty={message.isEmpty}
            isWaiting={isSubmitDeferred}
            onSend={submit}
          />
        ) : (
          <button
            ref={returnToComposer}
            type="button"
            className="send-button"
            aria-label={isStopping ? STOPPING : 'Stop response'}
            title={isStopping ? STOPPING : 'Stop response'}
            aria-disabled={isStopping || undefined}
            // The editor keeps the focus when this makes room for the other button.
            onPointerDown={event => event.preventDefault()}
            onClick={isStopping ? undefined : onStop}
          >
            {isStopping ? <Spinner /> : <Square size={11} fill="currentColor" aria-hidden />}
          </button>
        )}
      </div>
      <ImagePreviewLightbox image={preview?.data} fileName={preview?.name} onClose={() => setPreview(null)} />
    </div>
  );
}
