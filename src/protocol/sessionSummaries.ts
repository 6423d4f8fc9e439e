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

/** Pinned conversations first, then those still waiting for their first message, then the latest. */
export function sortSessionSummaries<Summary extends DesktopSessionSummary>(summaries: Summary[]): Summary[] {
  const entries = summaries.map(summary => {
    const isNew = isNeverSubmittedSummary(summary);
    const recency = isNew
      ? summary.createdAt
      : (summary.lastSubmittedAt ?? summary.legacyRecencyAt ?? summary.updatedAt);
    return { summary, isNew, time: Date.parse(recency) || 0 };
  });
  entries.sort(
    (left, right) =>
      Number(right.summary.pinned) - Number(left.summary.pinned) ||
      Number(right.isNew) - Number(left.isNew) ||
      right.time - left.time,
  );
  return entries.map(entry => entry.summary);
}
