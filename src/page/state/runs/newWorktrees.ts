import type { RepositoryGroup } from '../../../protocol/settings/backend.ts';
import type { DesktopSession, WholeSessionSummary } from '../../../protocol/conversation/conversation.ts';
import {
  isPlaceholderTitle,
  NEW_CHAT_TITLE,
  sortSidebarEntries,
} from '../../../protocol/conversation/sidebarEntries.ts';
import type { StoredWorkbenchTab } from '../../../protocol/workspace/workbench.ts';
import type { Conversation } from '../data/appState.ts';
import type { ComposerDraft } from '../messages/composerDraft.ts';
import type { ConversationList } from '../store/conversationList.ts';
import type { RestorablePayload } from '../data/conversationRecord.ts';
import type { PageState } from '../store/pageState.ts';
import type { Selection } from './selection.ts';
import type { Submissions } from '../messages/submissions.ts';
import type { UiStateSaver } from '../store/uiStateSaver.ts';

interface Page extends PageState {
  readonly composer: ComposerDraft;
  readonly conversations: ConversationList;
  readonly runs: { startRun(conversation: Conversation, message: RestorablePayload): boolean };
  readonly saver: UiStateSaver;
  readonly selection: Selection;
  readonly submissions: Submissions;
}

/** Sends a message in a worktree that is made for it, as a conversation of its own. */
export class NewWorktrees {
  readonly #app: Page;
  /** The message that waits for its worktree. */
  #messageId = '';

  constructor(app: Page) {
    this.#app = app;
  }

  isWaiting(messageId?: string): boolean {
    return Boolean(messageId) && messageId === this.#messageId;
  }

  async sendInNewWorktree(
    source: Conversation,
    repository: RepositoryGroup,
    baseBranch: string,
    message: RestorablePayload,
  ) {
    const { desktop, saver } = this.#app;
    this.#messageId = message.id;
    try {
      await saver.flushUiState();
      const session = await desktop.createWorktreeSession({
        projectRoot: repository.workspaceRoot,
        baseBranch,
        title: NEW_CHAT_TITLE,
        model: message.model,
        mode: message.mode,
      });
      const payload = await this.#moveMessage(message, source, session);
      const isSourceGone = await this.#removeReplacedDraft(source);
      try {
        this.#app.takeBootstrap(await desktop.bootstrap());
      } catch (error) {
        console.warn('[Desktop] Failed to refresh after creating worktree:', error);
        this.#app.conversations.changeRepositories(group => {
          if (group.id !== repository.id) return group;
          const others = group.sessions.filter(
            ({ id }) => id !== session.id && !(isSourceGone && id === source.id),
          );
          return { ...group, sessions: sortSidebarEntries([...others, sessionSummaryOf(session)]) };
        });
      }
      const conversation = this.#app.selection.openSession(repository.id, session);
      if (!this.#app.runs.startRun(conversation, payload)) {
        // Meanwhile the user has signed out, or the model has gone.
        this.#app.composer.restoreFailedSubmission(session.id, payload);
      }
    } catch (error) {
      this.#app.composer.restoreFailedSubmission(source.id, message);
      this.#app.showError(error, 'Failed to create the worktree.', source.id);
    } finally {
      this.#messageId = '';
      this.#app.set({ creatingWorktree: false });
    }
  }

  /** From here on the message is kept with the new conversation. If that fails, the worktree goes with it. */
  async #moveMessage(
    message: RestorablePayload,
    source: Conversation,
    { id }: DesktopSession,
  ): Promise<RestorablePayload> {
    const { desktop, saver } = this.#app;
    const { references } = message;
    try {
      const fromWorkspaceRoot = source.workspaceRoot;
      const moved = {
        ...message,
        references:
          references.length > 0
            ? await desktop.rebindSkillReferences({ sessionId: id, fromWorkspaceRoot, references })
            : [],
      };
      await saver.saveUiState({ sessionId: id, patch: { unsentMessages: [moved] } });
      saver
        .saveUiState({ sessionId: source.id, patch: { unsentMessages: [] } })
        .catch(error => console.warn('[Desktop] Failed to forget a message that was moved:', error));
      return moved;
    } catch (error) {
      saver.forgetConversation(id);
      await desktop
        .deleteSession(id)
        .catch(reason => console.warn('[Desktop] Failed to remove an unused worktree:', reason));
      throw error;
    }
  }

  /** The conversation that the message was written in, if that was all there ever was in it. */
  async #removeReplacedDraft({ id }: Conversation) {
    const { desktop, saver, submissions } = this.#app;
    try {
      await saver.flushUiState(true);
      const [stored, sideChats, terminals] = await Promise.all([
        desktop.loadSession(id),
        desktop.listSideChats(id),
        desktop.listTerminals({ sessionId: id }),
      ]);
      if (!stored || !isUnused(stored) || sideChats.length + terminals.length > 0) return false;
      await desktop.deleteSession(id);
      submissions.forgetConversation(id);
      return true;
    } catch (error) {
      console.warn('[Desktop] Failed to remove replaced draft:', error);
      return false;
    }
  }
}

/** Nothing was ever said in the conversation, written for it, or opened beside it. */
function isUnused(session: DesktopSession): boolean {
  const { title, messages, composerDraftText, composerDraftReferences, images, messageQueue } = session;
  const isWritten = composerDraftText.trim() !== '';
  const kept = [messages, composerDraftReferences, images, messageQueue];
  const isTool = ({ kind }: StoredWorkbenchTab) => kind === 'files' || kind === 'changes';
  return (
    isPlaceholderTitle(title) &&
    !session.pinned &&
    !isWritten &&
    kept.every(({ length }) => length === 0) &&
    (session.workbench?.tabs ?? []).every(isTool)
  );
}

/** The sidebar's entry for a conversation that no list of the main process names yet. */
function sessionSummaryOf(session: DesktopSession): WholeSessionSummary {
  const { id, workspaceRoot, projectRoot, workspaceKind, workspaceName, title, model, mode, yolo } = session;
  const { createdAt, updatedAt, lastSubmittedAt, legacyRecencyAt, archived, unread } = session;
  return {
    id,
    workspaceRoot,
    projectRoot,
    workspaceKind,
    workspaceName,
    title,
    model,
    mode,
    yolo,
    createdAt,
    updatedAt,
    lastSubmittedAt,
    legacyRecencyAt,
    pinned: session.pinned ?? false,
    archived,
    unread,
    empty: session.empty ?? false,
    messageCount: session.messages.length,
    draft: undefined,
    draftPreview: undefined,
  };
}
