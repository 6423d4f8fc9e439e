import type { DesktopSessionSummary } from './conversation.ts';
import { cutText, onOneLine, trimmedText } from './values.ts';

// What both sides say alike of the conversations in the sidebar.

export const NEW_CHAT_TITLE = 'New chat';

const PLACEHOLDER_TITLES = ['', NEW_CHAT_TITLE, 'New Session', 'General chat'];
const PREVIEW_LENGTH = 60;

type SubmissionFields = Pick<DesktopSessionSummary, 'title' | 'messageCount' | 'lastSubmittedAt'>;

/** The title that a conversation has before anybody or anything has named it. */
export function isPlaceholderTitle(title: unknown): boolean {
  return PLACEHOLDER_TITLES.includes(trimmedText(title));
}

export function isNeverSubmittedSummary(summary: SubmissionFields): boolean {
  return summary.messageCount === 0 && !summary.lastSubmittedAt && isPlaceholderTitle(summary.title);
}

/** Nothing has been typed into it either, so it can serve as the next new conversation. */
export function isUntouchedBlankSummary(summary: SubmissionFields & { draft?: boolean }): boolean {
  return isNeverSubmittedSummary(summary) && !summary.draft;
}

/** The beginning of a message or draft, where it stands for the title. */
export function previewOf(text: unknown): string {
  return typeof text === 'string' ? cutText(onOneLine(text), PREVIEW_LENGTH) : '';
}

/** Those still waiting for their first message come first, then the latest. */
export function sortSessionSummaries<Summary extends DesktopSessionSummary>(
  summaries: Summary[],
  { pinnedFirst = true } = {},
): Summary[] {
  const entries = summaries.map(summary => {
    const isNew = isNeverSubmittedSummary(summary);
    const isFirst = pinnedFirst && summary.pinned;
    return { summary, isFirst, isNew, time: Date.parse(isNew ? summary.createdAt : recencyOf(summary)) || 0 };
  });
  entries.sort(
    (left, right) =>
      Number(right.isFirst) - Number(left.isFirst) ||
      Number(right.isNew) - Number(left.isNew) ||
      right.time - left.time,
  );
  return entries.map(entry => entry.summary);
}

/** When the user last wrote in it, as far as that is known. ISO 8601. */
export function recencyOf({ lastSubmittedAt, legacyRecencyAt, updatedAt }: DesktopSessionSummary): string {
  return lastSubmittedAt ?? legacyRecencyAt ?? updatedAt;
}
