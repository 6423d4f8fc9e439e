import type { DesktopBootstrap } from '../../../protocol/settings/backend.ts';
import type { DesktopSessionSummary } from '../../../protocol/conversation/conversation.ts';
import type { InlineImage, MessageReference } from '../../../protocol/conversation/messages.ts';
import {
  isNeverSubmittedSummary,
  previewOf,
  sortSidebarEntries,
} from '../../../protocol/conversation/sidebarEntries.ts';
import { sideKeyOf } from '../../kit/storage/sideKeyOf.ts';
import type { Conversation } from '../data/appState.ts';
import type { PageState } from '../store/pageState.ts';
import type { ConversationList } from '../store/conversationList.ts';
import type { MessageEdits } from './messageEdits.ts';
import type { UiStateSaver } from '../store/uiStateSaver.ts';

interface SubmissionPayload {
  submittedAt?: string;
  text?: string;
  images?: InlineImage[];
  references?: MessageReference[];
}

interface Page extends PageState {
  readonly conversations: ConversationList;
  readonly edits: MessageEdits;
  readonly saver: UiStateSaver;
}

/**
 * Moves a conversation to the top of the sidebar the moment a message is sent, long before the main process has stored
 * it. What this page knows better than an older list of conversations is laid over every list that arrives.
 */
export class Submissions {
  readonly #app: Page;
  readonly #deletedIds = new Set<string>();

  constructor(app: Page) {
    this.#app = app;
  }

  /** Answers the time of the submission; the times of one conversation always rise. */
  recordSubmission(
    conversation: Conversation,
    { submittedAt, text, images, references }: SubmissionPayload,
    { trackValidation = true, persistImmediately = false } = {},
  ): string {
    const { id } = conversation;
    const entry = this.#app.conversations.findSessionSummary(id);
    const { title, lastSubmittedAt } = entry ?? conversation;
    const messageCount = entry?.messageCount ?? conversation.messages.length;
    const isNew = isNeverSubmittedSummary({ title, lastSubmittedAt, messageCount });
    const known = this.#app.recordOf(id);
    const previous = Math.max(timeOf(lastSubmittedAt), timeOf(known.submittedAt));
    const acceptedSubmittedAt = new Date(
      Math.max(timeOf(submittedAt) || Date.now(), previous ? previous + 1 : 0),
    ).toISOString();

    const draftText = conversation.composerDraftText || text;
    const hasDraft = Boolean(draftText?.trim() || images?.length || references?.length);
    const preview = isNew ? previewOf(text) : '';
    this.#app.changeRecord(id, {
      summaryError: undefined,
      submittedAt: acceptedSubmittedAt,
      ...(preview && { title: preview }),
      ...(trackValidation && {
        submission: {
          title,
          lastSubmittedAt,
          messageCount,
          draft: entry?.draft || (isNew && hasDraft) ? true : undefined,
          draftPreview: entry?.draftPreview || previewOf(draftText) || undefined,
          acceptedSubmittedAt,
          previousSubmittedAt: known.submittedAt,
          previousTitle: known.title,
        },
      }),
    });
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
    const { submission, submittedAt } = this.#app.recordOf(id);
    if (!submission) return;
    this.confirmSubmission(id);
    // A later submission has taken its place.
    if (submittedAt !== submission.acceptedSubmittedAt) return;
    this.#app.changeRecord(id, {
      submittedAt: submission.previousSubmittedAt,
      title: submission.previousTitle,
    });
    const { title, lastSubmittedAt, messageCount, draft, draftPreview } = submission;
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
    this.#app.changeRecord(id, { submission: undefined });
  }

  /** It is deleted; a list from before that doesn't bring it back. */
  forgetConversation(id: string) {
    this.#deletedIds.add(id);
    this.#app.forgetRecord(id);
    this.#app.saver.forgetConversation(id);
    // What was begun to be written in its side chats; of one that was never sent, nobody else knows.
    const { texts } = this.#app.window;
    const isOfSideChat = (key: string) => key.startsWith(`${sideKeyOf(id, 'side-chat')}:`);
    for (const key of texts.keys()) if (isOfSideChat(key)) texts.removeItem(key);
    this.#app.edits.forget(({ sessionId }) => isOfSideChat(`${sessionId}:`));
  }

  applyOverrides(bootstrap: DesktopBootstrap): DesktopBootstrap {
    const repositories = bootstrap.repositories.map(repository => {
      const sessions = repository.sessions.filter(({ id }) => !this.#deletedIds.has(id));
      return {
        ...repository,
        sessions: sortSidebarEntries(sessions.map(entry => this.#withOverrides(entry))),
      };
    });
    return { ...bootstrap, repositories };
  }

  #withOverrides(entry: DesktopSessionSummary): DesktopSessionSummary {
    const { title = entry.title, submittedAt } = this.#app.recordOf(entry.id);
    if (timeOf(submittedAt) <= timeOf(entry.lastSubmittedAt)) return { ...entry, title };
    return { ...entry, title, lastSubmittedAt: submittedAt, draft: undefined, draftPreview: undefined };
  }
}

/** Milliseconds; 0 when there is no readable time. */
export const timeOf = (text: string | undefined) => (text && Date.parse(text)) || 0;
