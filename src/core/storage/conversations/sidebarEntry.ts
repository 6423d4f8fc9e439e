/*
 * Turns the stored record of a conversation into the entry that the sidebar shows. The record may
 * be old or damaged, so a field of the wrong type falls back to a default instead of failing. A
 * draft is looked for last, because whether the conversation was ever submitted is judged from the
 * finished entry.
 */
import type { WholeSessionSummary } from '../../../protocol/conversation/conversation.ts';
import { normalizeMode } from '../../../protocol/conversation/conversation.ts';
import { lastPathSegment } from '../../../protocol/workspace/workbench.ts';
import { isNeverSubmittedSummary, previewOf } from '../../../protocol/conversation/sidebarEntries.ts';
import { sameWorkspacePath } from '../identity.ts';
import {
  normalizeOptionalTimestamp,
  toIsoTimestamp,
} from '../../../protocol/conversation/conversationFields.ts';
import { messageCountOf } from './sessionRecord.ts';
import type { StoredSessionRecord } from './stateFiles.ts';

/** The sidebar entry of a conversation. `projectRoot` stands in where an old record names no folder. */
export function toSidebarEntry(record: StoredSessionRecord, projectRoot: string): WholeSessionSummary {
  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  const roots = {
    workspaceRoot: text(record.workspaceRoot) || projectRoot,
    projectRoot: text(record.projectRoot) || projectRoot,
  };
  // Decides only when the record names no valid kind: the same folder for both roots means
  // `local`, different ones mean `worktree`.
  const isLocal = sameWorkspacePath(roots.workspaceRoot, roots.projectRoot);
  const workspaceKind =
    record.workspaceKind === 'local' || record.workspaceKind === 'worktree'
      ? record.workspaceKind
      : isLocal
        ? 'local'
        : 'worktree';
  const worktreeName = workspaceKind === 'worktree' ? lastPathSegment(roots.workspaceRoot) : undefined;
  // Stands in for a missing `createdAt` as well.
  const updatedAt = toIsoTimestamp(record.updatedAt);
  const entry: WholeSessionSummary = {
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
    draft: undefined,
    draftPreview: undefined,
  };
  // Once something was submitted, unsent text no longer makes the conversation a draft.
  if (isNeverSubmittedSummary(entry) && hasMeaningfulDraft(record)) {
    entry.draft = true;
    const [unsent] = unsentMessagesOf(record);
    // The text in the composer goes before the first unsent message. A draft may consist of images
    // or references alone, and then has no preview.
    const preview = previewOf(record.composerDraftText) || previewOf(unsent?.text);
    if (preview) entry.draftPreview = preview;
  }
  return entry;
}

/**
 * Text of nothing but white space doesn't count, while a single image, reference or unsent message
 * is enough.
 */
function hasMeaningfulDraft(record: StoredSessionRecord) {
  const hasItems = (value: unknown) => Array.isArray(value) && value.length > 0;
  return (
    (typeof record.composerDraftText === 'string' && record.composerDraftText.trim() !== '') ||
    hasItems(record.images) ||
    hasItems(record.composerDraftReferences) ||
    unsentMessagesOf(record).length > 0
  );
}

/**
 * Only the list itself is checked, not what is in it, hence the `?.` where its first message is
 * read.
 */
function unsentMessagesOf({ unsentMessages }: StoredSessionRecord): any[] {
  return Array.isArray(unsentMessages) ? unsentMessages : [];
}
