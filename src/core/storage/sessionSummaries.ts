/*
 * Turns stored records into sidebar entries and puts those entries in order. `toSummary` gives a
 * missing or mistyped field a fallback, so an old or damaged record still yields an entry.
 * `sortSummaries` works on finished entries alone, and both apply the same test for a conversation
 * that was never submitted.
 */
import type { DesktopSessionSummary } from '../../protocol/conversation.ts';
import { normalizeMode } from '../../protocol/conversation.ts';
import { lastPathSegment } from '../../protocol/workbench.ts';
import { onOneLine } from '../../protocol/values.ts';
import { sameWorkspacePath } from './identity.ts';
import type { StoredSessionRecord } from './projectSessionFileStore.ts';
import {
  isPlaceholderTitle,
  messageCountOf,
  normalizeOptionalTimestamp,
  toIsoTimestamp,
} from './sessionRecord.ts';

const DRAFT_PREVIEW_LENGTH = 60;

/** The sidebar entry of a conversation. `projectRoot` stands in where an old record names no folder. */
export function toSummary(record: StoredSessionRecord, projectRoot: string): DesktopSessionSummary {
  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  const roots = {
    workspaceRoot: text(record.workspaceRoot) || projectRoot,
    projectRoot: text(record.projectRoot) || projectRoot,
  };
  // Counts only for a record without a valid `workspaceKind`: a stored `local` stands even when
  // the two folders differ.
  const isLocal = sameWorkspacePath(roots.workspaceRoot, roots.projectRoot);
  const workspaceKind =
    record.workspaceKind === 'local' || record.workspaceKind === 'worktree'
      ? record.workspaceKind
      : isLocal
        ? 'local'
        : 'worktree';
  const worktreeName = workspaceKind === 'worktree' ? lastPathSegment(roots.workspaceRoot) : undefined;
  // Without a stored number this is the current time, and a missing `createdAt` then takes the
  // same value.
  const updatedAt = toIsoTimestamp(record.updatedAt);
  const summary: DesktopSessionSummary = {
    id: record.id,
    title: text(record.title),
    ...roots,
    workspaceKind,
    workspaceName: text(record.workspaceName) || worktreeName,
    model: text(record.model) || 'auto',
    mode: normalizeMode(record.agent),
    yolo: Boolean(record.yolo),
    pinned: Boolean(record.pinned),
    archived: Boolean(record.archived),
    unread: Boolean(record.unread),
    empty: Boolean(record.empty),
    createdAt: text(record.createdAt) || updatedAt,
    updatedAt,
    lastSubmittedAt: normalizeOptionalTimestamp(record.lastSubmittedAt),
    legacyRecencyAt: normalizeOptionalTimestamp(record.legacyRecencyAt),
    messageCount: messageCountOf(record),
  };
  // Images or references alone make a draft too, but one without a preview.
  if (isNeverSubmittedSummary(summary) && hasMeaningfulDraft(record)) {
    summary.draft = true;
    const preview = onOneLine(text(record.composerDraftText)).slice(0, DRAFT_PREVIEW_LENGTH);
    if (preview) summary.draftPreview = preview;
  }
  return summary;
}

/** Pinned conversations first, then those still waiting for their first message, then the latest. */
export function sortSummaries(summaries: DesktopSessionSummary[]): DesktopSessionSummary[] {
  // Dates are parsed once per entry, not in each comparison, and sorting this new array leaves the
  // caller's as it was.
  const entries = summaries.map(summary => {
    const isNew = isNeverSubmittedSummary(summary);
    const recency = isNew
      ? summary.createdAt
      : (summary.lastSubmittedAt ?? summary.legacyRecencyAt ?? summary.updatedAt);
    return { summary, isNew, time: Date.parse(recency) };
  });
  // A positive result puts `right` first: pinned against unpinned gives 1 - 0. An unparsable date
  // makes the difference NaN, which `|| 0` turns into a tie.
  entries.sort(
    (left, right) =>
      Number(right.summary.pinned) - Number(left.summary.pinned) ||
      Number(right.isNew) - Number(left.isNew) ||
      right.time - left.time ||
      0,
  );
  return entries.map(entry => entry.summary);
}

/**
 * A missing count reads as 0, so an old record is told apart by its submission time or its title.
 */
function isNeverSubmittedSummary(summary: DesktopSessionSummary) {
  return summary.messageCount === 0 && !summary.lastSubmittedAt && isPlaceholderTitle(summary.title);
}

function hasMeaningfulDraft(record: StoredSessionRecord) {
  const hasItems = (value: unknown) => Array.isArray(value) && value.length > 0;
  return (
    (typeof record.composerDraftText === 'string' && record.composerDraftText.trim() !== '') ||
    hasItems(record.images) ||
    hasItems(record.composerDraftReferences)
  );
}
