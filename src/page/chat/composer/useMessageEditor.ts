import { useEffect, useRef, useState, type DragEvent } from 'react';
import type { InlineImage, MessageReference, TabMention } from '../../../protocol/conversation/messages.ts';
import type { SlashCatalog } from '../../../protocol/settings/settingsRequests.ts';
import { takeStrayEnter } from '../../keyboard/strayEnter.ts';
import { ChipEditor, type ChipEditorEvents, type EditorContent } from '../editor/ChipEditor.ts';
import { imageLimitMessage } from '../../state/data/modelValues.ts';
import { chooseImages } from '../editor/imageAttachment.ts';
import { takeExpectedPictures } from '../editor/expectedPictures.ts';
import { checkReferenceLimits, describeUnavailable } from '../editor/references.ts';
import type { SlashAction } from '../../state/data/slashActions.ts';
import { usePendingImages } from '../editor/usePendingImages.ts';
import { useSlashMenu } from '../editor/useSlashMenu.ts';
import type { FindMentions } from './useMentionHits.ts';
import { useMentionMenu } from './useMentionMenu.ts';

/** What is sent beside the pictures. */
export interface WrittenMessage {
  text: string;
  references: MessageReference[];
  /** The files and folders whose chips the text holds. */
  mentions: TabMention[];
  sessionId: string | null;
}

interface MessageEditorOptions {
  /** The conversation that the message is for. */
  sessionId: string | null;
  findMentions: FindMentions | undefined;
  slashCommands: SlashCatalog['commands'];
  slashSkills: SlashCatalog['skills'];
  slashActions?: SlashAction[];
  onSlashAction?(action: SlashAction): void;
  /** Answers how the file is called in the text. */
  onAddMention?(path: string): string;
  onRemoveMention?(mention: TabMention): void;
  images: InlineImage[];
  imageSupport: boolean;
  maxImages: number;
  /** Without it no pictures are taken. */
  onAddImage?(image: InlineImage, sessionId: string | null): void;
  /** The host takes pictures also when the editor has gone. */
  takesLateImages?: boolean;
  /** The host drops a picture that the message has already. */
  dedupeImages?: boolean;
  onChange?(): void;
  /** A key that none of the menus has taken. */
  onKeyDown(event: KeyboardEvent): void;
  /** The message has passed all checks and its pictures are ready. */
  onSend(message: WrittenMessage): void;
  /** The same, but the editor has gone meanwhile. */
  onSendLater?(message: WrittenMessage): void;
  /** Why a picture isn't there, when the editor has gone. */
  onLateError?(error: string, sessionId: string | null): void;
}

export type MessageEditor = ReturnType<typeof useMessageEditor>;

/** All that the composer and the editor of a sent message have in common: the field with its menus, the pictures, and
 *  what has to be right before a message goes. */
export function useMessageEditor(options: MessageEditorOptions) {
  const { sessionId, slashCommands, slashSkills, images, imageSupport, maxImages } = options;
  const [editor] = useState(() => new ChipEditor());
  const [hasText, setHasText] = useState(false);
  const [error, setError] = useState('');
  /** The files that have a chip, in the order in which the host was told of them. */
  const mentioned = useRef<TabMention[]>([]);
  const lastReady = useRef<InlineImage | null>(null);

  const slashMenu = useSlashMenu({
    editor,
    commands: slashCommands,
    skills: slashSkills,
    actions: options.slashActions,
    onAction: options.onSlashAction,
  });
  const mentionMenu = useMentionMenu({
    editor,
    findMentions: options.findMentions,
    onPick(path, start, end) {
      const fileName = options.onAddMention?.(path) ?? path;
      const mention = { fileName, fullPath: path };
      mentioned.current = [...mentioned.current, mention];
      editor.insertMention(start, end, mention);
    },
  });
  const { pending, pendingImages, isSubmitDeferred } = usePendingImages<WrittenMessage>(
    (image, context) => {
      lastReady.current = image;
      options.onAddImage?.(image, context);
    },
    { dedupeByData: options.dedupeImages, finishesAlone: options.takesLateImages },
  );
  const imageCount = images.length + pendingImages.length;

  const closeMenus = () => {
    slashMenu.close();
    mentionMenu.close();
  };
  const markUnavailable = () =>
    // An empty list may only not have arrived yet.
    editor.markUnavailable(
      slashCommands.length > 0 ? slashCommands.map(({ slug }) => slug) : null,
      slashSkills.length > 0 ? slashSkills.map(({ id }) => id) : null,
    );

  /** A file is mentioned exactly as long as the text has a chip of it. */
  const followMentions = () => {
    const before = mentioned.current;
    const now = uniqueMentions(editor.mentions);
    const add = (mention: TabMention) => void options.onAddMention?.(mention.fullPath);
    const remove = (mention: TabMention) => options.onRemoveMention?.(mention);
    const stayed = before.filter(isAmong(now));
    before.filter(mention => !stayed.includes(mention)).forEach(remove);
    // Undo brings chips back.
    const returned = now.filter(mention => !isAmong(before)(mention));
    returned.forEach(add);
    mentioned.current = [...stayed, ...returned];
    // Only their order tells which of several files of one name is meant where.
    const moved = now.filter(({ fileName }) => !isSameOrder(fileName, now, mentioned.current));
    moved.forEach(remove);
    moved.forEach(add);
    mentioned.current = [...mentioned.current.filter(mention => !isAmong(moved)(mention)), ...moved];
  };

  const onChange = () => {
    pending.cancelDeferred();
    setHasText(editor.text.trim() !== '');
    options.onChange?.();
    if (slashMenu.update()) mentionMenu.close();
    else mentionMenu.update();
    followMentions();
  };

  const fill = (content: EditorContent, options?: { takesFocus: boolean }) => {
    editor.fill(content, options);
    const paths = content.mentions?.map(({ fileName, fullPath }) => fullPath || fileName) ?? [];
    mentioned.current = uniqueMentions(editor.mentions).sort(
      (left, right) => paths.indexOf(left.fullPath) - paths.indexOf(right.fullPath),
    );
    setHasText(editor.text.trim() !== '');
    markUnavailable();
    closeMenus();
  };

  const addImages = async (files: File[]) => {
    if (!options.onAddImage || files.length === 0) return;
    // Who attaches a picture writes on, wherever it came from.
    editor.element.focus();
    const chosen = chooseImages(files, { count: imageCount, imageSupport, maxImages });
    setError(chosen.error);
    if (chosen.error) return;
    await showError(pending.add(chosen.files, sessionId));
  };
  const showError = async (adding: Promise<{ errors: string[] }>) => {
    const { errors } = await adding;
    if (!errors[0]) return;
    if (editor.element.isConnected) setError(errors[0]);
    else options.onLateError?.(errors[0], sessionId);
  };

  const awaitExpectedPictures = () => {
    const pictures = takeExpectedPictures(sessionId).map(async image => {
      const attachment = await image;
      if (!attachment) throw new Error('Browser screenshot not attached.');
      return attachment;
    });
    if (pictures.length === 0) return;
    void showError(
      pending.await(
        pictures.map(attachment => ({ name: '', attachment })),
        sessionId,
      ),
    );
  };
  const send = () => {
    const { references } = editor;
    const problem = checkReferenceLimits(references, slashSkills) || describeUnavailable(markUnavailable());
    if (problem) return setError(problem);
    const message = { text: editor.text, references, mentions: editor.mentions, sessionId };
    awaitExpectedPictures();
    if (pending.get().images.length > 0) pending.defer(message, images, () => options.onSendLater?.(message));
    else options.onSend(message);
  };

  useEffect(() => {
    markUnavailable();
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [slashCommands, slashSkills]);

  useEffect(() => {
    if (!isSubmitDeferred) return;
    const problem = imageLimitMessage(imageCount, imageSupport, maxImages);
    if (!problem) return;
    pending.cancelDeferred();
    setError(problem);
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [imageSupport, maxImages]);

  useEffect(() => {
    if (!isSubmitDeferred || pendingImages.length > 0) return;
    // The host may show the last picture a moment after it has got it.
    const last = lastReady.current;
    if (last && !images.some(({ data }) => data === last.data)) return;
    const message = pending.takeDeferred(images);
    if (message && message.sessionId === sessionId) options.onSend(message);
  });

  const events: ChipEditorEvents = {
    onChange,
    onImages: files => void addImages(files),
    onLeave: closeMenus,
    onKeyDown(event) {
      const isTaken = slashMenu.onKeyDown(event) || mentionMenu.onKeyDown(event) || takeStrayEnter(event);
      if (!isTaken) options.onKeyDown(event);
    },
  };

  /** Files may land beside the field, too: on the buttons or the pictures. */
  const dropArea = {
    onDragOver(event: DragEvent) {
      if (event.defaultPrevented || !event.dataTransfer.types.includes('Files')) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'copy';
    },
    onDrop(event: DragEvent) {
      const files = [...event.dataTransfer.files];
      if (event.defaultPrevented || files.length === 0) return;
      event.preventDefault();
      void addImages(files);
    },
  };

  return {
    editor,
    events,
    dropArea,
    hasText,
    error,
    setError,
    slashMenu,
    mentionMenu,
    closeMenus,
    fill,
    pending,
    pendingImages,
    isSubmitDeferred,
    addImages,
    /** Nothing is written and no picture attached. */
    isEmpty: !hasText && imageCount === 0,
    send,
  };
}

const isAmong =
  (mentions: TabMention[]) =>
  ({ fullPath }: TabMention) =>
    mentions.some(mention => mention.fullPath === fullPath);

const uniqueMentions = (mentions: TabMention[]) => [
  ...new Map(mentions.map(mention => [mention.fullPath, mention])).values(),
];

function isSameOrder(fileName: string, left: TabMention[], right: TabMention[]) {
  const pathsIn = (mentions: TabMention[]) =>
    mentions.filter(mention => mention.fileName === fileName).map(({ fullPath }) => fullPath);
  return pathsIn(left).join('\n') === pathsIn(right).join('\n');
}
