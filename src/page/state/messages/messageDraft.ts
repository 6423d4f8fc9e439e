import type { InlineImage, TabMention } from '../../../protocol/conversation/messages.ts';
import { mentionLabel } from '../../kit/text/mentionLabel.ts';
import { hasTexts } from '../../kit/storage/storedJson.ts';
import type { ComposerRestoreRequest } from '../../rows/types.ts';
import type { EditDraft } from '../data/conversationRecord.ts';
import { isSameData } from '../data/isSameData.ts';

// The parts of a message that is being written, in the composer of a conversation or of a side chat.

export function mentionOf(path: string): TabMention {
  const fullPath = path.replaceAll('\\', '/');
  return { fileName: mentionLabel(fullPath), fullPath };
}

/** Each file once. */
export const withMention = (tabs: TabMention[], added: TabMention): TabMention[] =>
  tabs.some(tab => tab.fullPath === added.fullPath) ? tabs : [...tabs, added];

/** The path tells files of one name apart. */
export const withoutMention = (tabs: TabMention[], fileName: string, fullPath?: string): TabMention[] =>
  tabs.filter(tab => (fullPath ? tab.fullPath !== fullPath : tab.fileName !== fileName));

/** Each picture once. */
export function withImages(images: InlineImage[], added: InlineImage[]): InlineImage[] {
  const isNew = ({ data }: InlineImage) => !images.some(image => image.data === data);
  return added.some(isNew) ? [...images, ...added.filter(isNew)] : images;
}

/** Puts this into the editor, which doesn't follow the state by itself. */
export const restoreRequestFor = (
  sessionId: string,
  { text, tabs, references }: Omit<EditDraft, 'images'>,
): ComposerRestoreRequest => ({ id: crypto.randomUUID(), sessionId, text, tabs, references });

/** Whether both say the same: an editor doesn't tell all that is known of what a message refers to. */
export function saysTheSame(left: EditDraft, right: EditDraft): boolean {
  const said = ({ text, images, tabs, references }: EditDraft) => [
    text.trim(),
    images.map(({ data }) => data),
    tabs.map(({ fullPath }) => fullPath),
    references.map(({ kind, slug, id }) => [kind, slug, id]),
  ];
  return isSameData(said(left), said(right));
}

/** Whether the page can show it: what was stored may be of any shape. */
export function isEditDraft(value: unknown): value is EditDraft {
  if (!hasTexts(value, 'text')) return false;
  const { images, tabs, references } = value;
  return (
    areAll(images, image => hasTexts(image, 'data', 'mimeType')) &&
    areAll(tabs, tab => hasTexts(tab, 'fileName', 'fullPath')) &&
    areAll(references, reference => hasTexts(reference, 'kind', 'slug'))
  );
}

const areAll = (list: unknown, isUsable: (item: unknown) => boolean) =>
  Array.isArray(list) && list.every(isUsable);
