import type { DesktopBootstrap } from '../../protocol/backend.ts';
import type { DesktopSessionSummary } from '../../protocol/conversation.ts';
import type { InlineImage, MessageReference } from '../../protocol/messages.ts';
import { isNeverSubmittedSummary, previewOf, sortSessionSummaries } from '../../protocol/sessionSummaries.ts';
import type { Conversation } from './appState.ts';
import type { AppStore } from './appStore.ts';

/** What a submission has changed in the sidebar, for the case that it fails. */
type SubmissionRecord = Pick<
  DesktopSessionSummary,
  'title' | 'lastSubmittedAt' | 'messageCount' | 'draft' | 'draftPreview'
> & {
  acceptedSubmittedAt: string;
  previousSubmissionOverride?: string;
  previousTitleOverride?: string;
};

interface SubmissionPayload {
  submittedAt?: string;
  text?: string;
  images?: InlineImage[];
  references?: MessageReference[];
}

/**
 * Moves a conversation to the top of the sidebar the moment a message is sent, long before the main process has stored
 * it. What this page knows better than an older list of conversations is laid over every list that arrives.
 */
export class Submissions {
  readonly #app: AppStore;
  readonly #submissionRecords = new Map<string, SubmissionRecord>();
  readonly #submissionOverrides = new Map<string, string>();
  readonly titleOverrides = new Map<string, string>();
  readonly #deletedIds = new Set<string>();

  constructor(app: AppStore) {
    this.#app = app;
  }

  /** Answers the time of the submission; the times of one conversation always rise. */
  recordSubmission(
    conversation: Conversation,
    { submittedAt, text, images, references }: SubmissionPayload,
    { trackValidation = true, persistImmediately = false } = {},
  ): string {
    const { id } = conversation;
    const summary = this.#app.conversations.findSessionSummary(id);
    const { title, lastSubmittedAt } = summary ?? conversation;
    const messageCount = summary?.messageCount ?? conversation.messages.length;
    const isNew = isNeverSubmittedSummary({ title, lastSubmittedAt, messageCount });
    const override = this.#submissionOverrides.get(id);
    const previous = Math.max(timeOf(lastSubmittedAt), timeOf(override));
    const acceptedSubmittedAt = new Date(
      Math.max(timeOf(submittedAt) || Date.now(), previous ? previous + 1 : 0),
    ).toISOString();

    const draftText = conversation.composerDraftText || text;
    const hasDraft = Boolean(draftText?.trim() || images?.length || references?.length);
    if (trackValidation) {
      this.#submissionRecords.set(id, {
        title,
        lastSubmittedAt,
        messageCount,
        draft: summary?.draft || (isNew && hasDraft) ? true : undefined,
        draftPreview: summary?.draftPreview || previewOf(draftText) || undefined,
        acceptedSubmittedAt,
        previousSubmissionOverride: override,
        previousTitleOverride: this.titleOverrides.get(id),
      });
    }
    this.#submissionOverrides.set(id, acceptedSubmittedAt);
    const preview = isNew ? previewOf(text) : '';
    if (preview) this.titleOverrides.set(id, preview);
    this.#app.conversations.patchConversationSummary(id, {
      lastSubmittedAt: acceptedSubmittedAt,
      messageCount: isNew ? Math.max(1, messageCount) : messageCount,
      draft: undefined,
      draftPreview: undefined,
      ...(preview && { title: preview }),
    });
    if (persistImmediately) this.#app.saver.queueUiState(id, { lastSubmittedAt: acceptedSubmittedAt });
    return acceptedSubmittedAt;
  }

  /** Has no effect once the run has begun. */
  rollbackSubmission(id: string) {
    const record = this.#submissionRecords.get(id);
    if (!record) return;
    this.#submissionRecords.delete(id);
    // A later submission has taken its place.
    if (this.#submissionOverrides.get(id) !== record.acceptedSubmittedAt) return;
    setOrDelete(this.#submissionOverrides, id, record.previousSubmissionOverride);
    setOrDelete(this.titleOverrides, id, record.previousTitleOverride);
    const { title, lastSubmittedAt, messageCount, draft, draftPreview } = record;
    this.#app.conversations.patchConversationSummary(id, {
      title,
      lastSubmittedAt,
      messageCount,
      draft,
      draftPreview,
    });
  }

  /** The run has begun; whatever comes now, the message was sent. */
  confirmSubmission(id: string) {
    this.#submissionRecords.delete(id);
  }

  /** It is deleted; a list from before that doesn't bring it back. */
  forgetConversation(id: string) {
    this.#deletedIds.add(id);
    this.#submissionRecords.delete(id);
    this.#submissionOverrides.delete(id);
    this.titleOverrides.delete(id);
    this.#app.saver.forgetConversation(id);
  }

  applyOverrides(bootstrap: DesktopBootstrap): DesktopBootstrap {
    const known = [this.titleOverrides, this.#submissionOverrides, this.#deletedIds];
    if (known.every(({ size }) => size === 0)) return bootstrap;
    const repositories = bootstrap.repositories.map(repository => {
      const sessions = repository.sessions.filter(({ id }) => !this.#deletedIds.has(id));
      return {
        ...repository,
        sessions: sortSessionSummaries(sessions.map(summary => this.#withOverrides(summary))),
      };
    });
    return { ...bootstrap, repositories };
  }

  #withOverrides(summary: DesktopSessionSummary): DesktopSessionSummary {
    const title = this.titleOverrides.get(summary.id) ?? summary.title;
    const submittedAt = this.#submissionOverrides.get(summary.id);
    if (timeOf(submittedAt) <= timeOf(summary.lastSubmittedAt)) return { ...summary, title };
    return { ...summary, title, lastSubmittedAt: submittedAt, draft: undefined, draftPreview: undefined };
  }
}

/** Milliseconds; 0 when there is no readable time. */
export const timeOf = (text: string | undefined) => (text && Date.parse(text)) || 0;

function setOrDelete<Key, Value>(map: Map<Key, Value>, key: Key, value: Value | undefined) {
  if (value === undefined) map.delete(key);
  else map.set(key, value);
}
