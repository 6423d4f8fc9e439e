import type { DesktopSessionSummary } from './conversation.ts';
import { cutText, onOneLine, trimmedText } from '../values/values.ts';

// What both sides say alike of the conversations in the sidebar.

export const NEW_CHAT_TITLE = 'New chat';

const PLACEHOLDER_TITLES = ['', NEW_CHAT_TITLE, 'New Session', 'General chat'];
const PREVIEW_LENGTH = 60;

type SubmissionFields = Pick<DesktopSessionSummary, 'title' | 'messageCount' | 'lastSubmittedAt'>;

/** The title that a conversation has before anybody or anything has named it. */
export function isPlaceholderTitle(title: unknown): boolean {
  return PLACEHOLDER_TITLES.includes(trimmedText(title));
}

export function isNeverSubmittedSummary(entry: SubmissionFields): boolean {
  return entry.messageCount === 0 && !entry.lastSubmittedAt && isPlaceholderTitle(entry.title);
}

/** Nothing has been typed into it either, so it can serve as the next new conversation. */
export function isUntouchedBlankSummary(entry: SubmissionFields & { draft?: boolean }): boolean {
  return isNeverSubmittedSummary(entry) && !entry.draft;
}

/** What the sidebar calls it. */
export function conversationDisplayTitle(session: DesktopSessionSummary): string {
  if (!isNeverSubmittedSummary(session)) return session.title.trim() || NEW_CHAT_TITLE;
  return (session.draft && session.draftPreview?.trim()) || NEW_CHAT_TITLE;
}

/** The beginning of a message or draft, where it stands for the title. */
export function previewOf(text: unknown): string {
  return typeof text === 'string' ? cutText(onOneLine(text), PREVIEW_LENGTH) : '';
}

/** Those still waiting for their first message come first, then the latest. */
export function sortSidebarEntries<Entry extends DesktopSessionSummary>(
  entries: Entry[],
  { pinnedFirst = true } = {},
): Entry[] {
  const sorted = entries.map(entry => {
    const isNew = isNeverSubmittedSummary(entry);
    const isFirst = pinnedFirst && entry.pinned;
    return { entry, isFirst, isNew, time: Date.parse(isNew ? entry.createdAt : recencyOf(entry)) || 0 };
  });
  sorted.sort(
    (left, right) =>
      Number(right.isFirst) - Number(left.isFirst) ||
      Number(right.isNew) - Number(left.isNew) ||
      right.time - left.time,
  );
  return sorted.map(({ entry }) => entry);
}

/** When the user last wrote in it, as far as that is known. ISO 8601. */
export function recencyOf({ lastSubmittedAt, legacyRecencyAt, updatedAt }: DesktopSessionSummary): string {
  return lastSubmittedAt ?? legacyRecencyAt ?? updatedAt;
}
