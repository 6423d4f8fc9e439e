import type { RepositoryGroup } from '../../../protocol/settings/backend.ts';
import type { DesktopSessionSummary } from '../../../protocol/conversation/conversation.ts';
import type { InlineImage, MessageReference } from '../../../protocol/conversation/messages.ts';
import {
  conversationDisplayTitle,
  isNeverSubmittedSummary,
  previewOf,
  sortSidebarEntries,
} from '../../../protocol/conversation/sidebarEntries.ts';
import type { PageState } from './pageState.ts';
import type { UiStateSaver } from './uiStateSaver.ts';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { isConversationHidden, repositoriesOf, selectedConversation } from '../data/selectors.ts';
import { hasAlready } from './store.ts';

/** What the user points at in the sidebar. */
export interface SessionTarget {
  repository: RepositoryGroup;
  session: DesktopSessionSummary;
}

type Flags = Partial<Pick<DesktopSessionSummary, 'pinned' | 'archived' | 'unread'>>;

/** Null takes the repository out of the sidebar. */
type RepositoryChange = (repository: RepositoryGroup) => RepositoryGroup | null;

interface Page extends PageState {
  /** How many lists have been asked for. */
  readonly bootstrapRequests: number;
  readonly saver: UiStateSaver;
  readonly selection: { reselectAfterRemoval(removedIds: string[]): void };
}

/** The conversations as the sidebar lists them, with what can be done to one without opening it. */
export class ConversationList {
  readonly #app: Page;
  /** What the user has changed, and how many lists had been asked for by the time it was stored. */
  readonly #changes = new Map<RepositoryChange, number>();

  constructor(app: Page) {
    this.#app = app;
  }

  findSessionSummary(id: string): DesktopSessionSummary | undefined {
    for (const { sessions } of repositoriesOf(this.#app.get())) {
      const entry = sessions.find(session => session.id === id);
      if (entry) return entry;
    }
    return undefined;
  }

  /** Changes the conversation wherever the page shows it, and puts it where it now belongs in its list. */
  patchConversationSummary(id: string, fields: Partial<DesktopSessionSummary>) {
    // The last three are told of the sidebar's entry alone.
    const { messageCount, draft, draftPreview, ...shared } = fields;
    this.#app.changeConversation(id, () => shared);
    this.changeRepositories(repository => withFields(repository, id, fields));
  }

  /** Lists that were asked for before this was stored don't undo it. */
  keepChange(change: RepositoryChange, stored: Promise<unknown>) {
    this.#changes.set(change, Infinity);
    stored.then(
      () => this.#changes.set(change, this.#app.bootstrapRequests),
      () => this.#changes.delete(change),
    );
  }

  /** A list that has just come, with what the user has changed since. Without its number, it may be older than all. */
  withChanges(repositories: RepositoryGroup[], request = 0): RepositoryGroup[] {
    for (const [change, requestsBefore] of this.#changes) {
      if (request > requestsBefore) this.#changes.delete(change);
    }
    return [...this.#changes.keys()].reduce(
      (changed, change) => changed.flatMap(repository => change(repository) ?? []),
      repositories,
    );
  }

  /** Shows the flags at once; rejects when they can't be stored. */
  saveFlags(id: string, flags: Flags): Promise<void> {
    this.patchConversationSummary(id, flags);
    const saved = this.#app.saver.saveUiState({ sessionId: id, patch: flags });
    this.keepFlags(id, flags, saved);
    return saved;
  }

  keepFlags(id: string, flags: Flags, stored: Promise<unknown>) {
    this.keepChange(repository => withFields(repository, id, flags), stored);
  }

  changeRepositories(change: RepositoryChange) {
    const { appState } = this.#app.get();
    if (!appState) return;
    const repositories = appState.repositories.flatMap(repository => change(repository) ?? []);
    const isSame =
      repositories.length === appState.repositories.length &&
      repositories.every((repository, index) => repository === appState.repositories[index]);
    if (!isSame) this.#app.set({ appState: { ...appState, repositories } });
  }

  /** Marks a conversation without messages as a draft as long as something stands in its composer. */
  updateDraftMarker(id: string | null, text: string, images: InlineImage[], references: MessageReference[]) {
    const conversation = this.#app.get().currentConversation;
    if (!conversation || conversation.id !== id) return;
    const entry = this.findSessionSummary(id);
    const isNew = isNeverSubmittedSummary({
      title: entry?.title ?? conversation.title,
      messageCount: entry?.messageCount ?? conversation.messages.length,
      lastSubmittedAt: entry?.lastSubmittedAt ?? conversation.lastSubmittedAt,
    });
    if (!isNew) return;
    const isDraft = text.trim() !== '' || images.length > 0 || references.length > 0;
    this.patchConversationSummary(id, {
      draft: isDraft || undefined,
      draftPreview: (isDraft && previewOf(text)) || undefined,
    });
  }

  /** Says which one is meant, unless that is shown: the message stands above another one's text. */
  showRefusal(error: unknown, fallback: string, session: DesktopSessionSummary) {
    const message = invokeErrorMessage(error, fallback);
    const isShown = !this.isBackgroundConversation(session.id);
    this.#app.set({ errorText: isShown ? message : `“${conversationDisplayTitle(session)}”: ${message}` });
  }

  // ------------------------------------------------------------ flags

  readonly setSessionPinned = (target: SessionTarget, pinned: boolean) =>
    this.setConversationFlags(target, { pinned });

  readonly setSessionUnread = (target: SessionTarget, unread: boolean) =>
    this.setConversationFlags(target, { unread });

  /** Whether they are stored; otherwise the conversation has its old ones again. */
  readonly setConversationFlags = async ({ session }: SessionTarget, flags: Flags): Promise<boolean> => {
    const { id } = session;
    await this.#app.saver.flushUiState();
    const known = this.findSessionSummary(id) ?? session;
    const names = Object.keys(flags) as (keyof Flags)[];
    try {
      await this.saveFlags(id, flags);
      return true;
    } catch (error) {
      this.patchConversationSummary(id, Object.fromEntries(names.map(name => [name, known[name]])));
      this.showRefusal(error, 'Failed to update conversation.', known);
      return false;
    }
  };

  readonly archiveConversation = async (target: SessionTarget, archived: boolean) => {
    const { id } = target.session;
    if (this.#app.runOf(id)) return;
    const isDone = await this.setConversationFlags(target, { archived });
    if (isDone && archived && this.#app.get().selectedConversationId === id) {
      this.#app.selection.reselectAfterRemoval([id]);
    }
  };

  readonly markAllRead = async () => {
    const isUnread = ({ unread, archived }: DesktopSessionSummary) => unread && !archived;
    const unread = repositoriesOf(this.#app.get()).flatMap(({ sessions }) => sessions.filter(isUnread));
    if (unread.length === 0) return;
    await this.#app.saver.flushUiState();
    this.#app.set({ errorText: '' });
    const saves: Promise<void>[] = [];
    this.#app.together(() => saves.push(...unread.map(({ id }) => this.saveFlags(id, { unread: false }))));
    const failed = (await Promise.allSettled(saves)).find(({ status }) => status === 'rejected');
    if (!failed) return;
    await this.#app.refreshBootstrap();
    this.#app.showError((failed as PromiseRejectedResult).reason, 'Failed to mark conversations as read.');
  };

  markUnread(id: string) {
    this.saveFlags(id, { unread: true }).catch(error => {
      console.warn('[Desktop] Failed to mark a conversation unread:', error);
    });
  }

  /** What happens there now isn't seen. */
  isUnseen(id: string): boolean {
    return this.isBackgroundConversation(id) || isConversationHidden(this.#app.get());
  }

  isBackgroundConversation(id: string): boolean {
    return id !== selectedConversation(this.#app.get())?.id;
  }

  // ------------------------------------------------------------ names and folders

  /** Rejects when it failed, so that the user can try again where they have typed. */
  readonly renameConversation = async ({ session }: SessionTarget, title: string) => {
    this.#app.set({ errorText: '' });
    try {
      await this.#app.saver.flushUiState();
      const renamed = await this.#app.desktop.renameSession({ sessionId: session.id, title });
      this.#app.changeRecord(session.id, { title: renamed.title });
      this.patchConversationSummary(session.id, { title: renamed.title, updatedAt: renamed.updatedAt });
    } catch (error) {
      this.showRefusal(error, 'Failed to rename conversation.', session);
      throw error;
    }
  };

  readonly revealRepository = async ({ workspaceRoot }: RepositoryGroup) => {
    try {
      const opened = await this.#app.desktop.openPath({ workspaceRoot });
      if (!opened.ok) throw new Error(opened.error);
    } catch (error) {
      this.#app.showError(error, 'Failed to reveal repository.');
    }
  };

  readonly copyRepositoryPath = async ({ workspaceRoot }: RepositoryGroup) => {
    try {
      await this.#app.window.copyText(workspaceRoot);
    } catch (error) {
      this.#app.showError(error, 'Failed to copy repository path.');
    }
  };
}

function withFields(
  repository: RepositoryGroup,
  id: string,
  fields: Partial<DesktopSessionSummary>,
): RepositoryGroup {
  const index = repository.sessions.findIndex(session => session.id === id);
  const entry = repository.sessions[index];
  if (!entry || hasAlready(entry, fields)) return repository;
  const sessions = repository.sessions.with(index, { ...entry, ...fields });
  return { ...repository, sessions: sortSidebarEntries(sessions) };
}
