/*
 * Starts, forks, deletes and archives conversations, and takes projects out of the sidebar. Most
 * methods take a similar path: flush what the page hasn't saved yet, ask the main process, then
 * bring the list and the selection in line. New conversations and forks ask for a fresh bootstrap
 * before they are selected, while removals change the list in place. Some failures are shown here,
 * others are passed on to the caller, and deleting does both.
 */
import type { RepositoryGroup } from '../../../protocol/settings/backend.ts';
import type { CreateSessionInput } from '../../../protocol/bridge/desktopApi.ts';
import type { DesktopSession } from '../../../protocol/conversation/conversation.ts';
import { isUntouchedBlankSummary, NEW_CHAT_TITLE } from '../../../protocol/conversation/sidebarEntries.ts';
import { isUserMessageAfterSummary } from '../../rows/canonicalMessages.ts';
import { userIndexFromRowId } from '../../rows/rowIds.ts';
import type { PageState } from '../store/pageState.ts';
import type { ComposerDraft } from '../messages/composerDraft.ts';
import type { ClosingWithCare } from '../workbench/closing.ts';
import type { ConversationList } from '../store/conversationList.ts';
import type { UiStateSaver } from '../store/uiStateSaver.ts';
import type { Selection } from '../runs/selection.ts';
import type { Submissions } from '../messages/submissions.ts';
import type { SessionTarget } from '../store/conversationList.ts';
import { findRepositoryOfSession, isCurrentRunning, selectedRepository } from '../data/selectors.ts';

interface Page extends PageState {
  readonly closing: ClosingWithCare;
  readonly composer: ComposerDraft;
  readonly conversations: ConversationList;
  readonly saver: UiStateSaver;
  readonly selection: Selection;
  readonly submissions: Submissions;
}

/** Makes conversations, copies them and takes them away. */
export class ConversationActions {
  readonly #app: Page;
  /** The projects that a new conversation is being made in. */
  readonly #creatingIn = new Set<string>();

  constructor(app: Page) {
    this.#app = app;
  }

  // ------------------------------------------------------------ new ones

  /** Opens a new conversation, or the one that is still as good as new. */
  readonly createConversation = async (repository?: RepositoryGroup | null) => {
    this.#app.uncoverConversation();
    this.#app.set({ newWorktreeChoice: null });
    if (!repository) {
      await this.#app.selection.addRepository();
      return;
    }
    // Its user writes on at once, and a shell would run what is meant for the agent. Here it waits for the conversation.
    this.#app.view.leaveOtherTexts();
    // An untouched conversation in this folder is reused, so asking for a new one again doesn't
    // pile up empty ones.
    const blank = findUntouchedBlank(repository, repository.workspaceRoot);
    if (blank) return this.#app.selection.select(repository.id, blank.id);
    const { id } = repository;
    // If it takes long, the transcript goes before the new conversation is there.
    this.#app.selection.keepReadingPosition();
    // Set before the check for a double click, so that the last click decides what opens. After A,
    // B and A again, A is awaited: its conversation is selected when it is made, and B's is left
    // in the list.
    this.#app.set({ creatingConversationIn: id });
    // A double click means one conversation.
    if (this.#creatingIn.has(id)) return;
    this.#creatingIn.add(id);
    try {
      await this.#app.saver.flushUiState();
      const session = await this.#app.desktop.createSession(
        this.#newSession({ workspaceRoot: repository.workspaceRoot }),
      );
      // Brings the new session into the list before it is selected. A failed refresh is shown
      // there and doesn't stop the steps below.
      await this.#app.refreshBootstrap();
      this.#app.composer.nameNewConversation(id, session.id);
      // Its user may have gone to another one since.
      if (this.#app.get().creatingConversationIn === id) this.#app.selection.select(id, session.id);
      else this.#app.composer.takeTypedAhead();
    } catch (error) {
      this.#app.showError(error, 'Failed to create conversation.');
      this.#app.composer.keepForNone(id);
    } finally {
      this.#creatingIn.delete(id);
      if (this.#app.get().creatingConversationIn === id) this.#app.set({ creatingConversationIn: '' });
    }
  };

  /** Rejects when it failed; the list of worktrees shows why. */
  readonly openWorktreeConversation = async (worktree: string, workspaceName: string) => {
    const repository = selectedRepository(this.#app.get());
    if (!repository) throw new Error('Select a project before opening a worktree.');
    this.#app.set({ newWorktreeChoice: null });
    const workspaceRoot = await this.#workspaceIn(worktree, repository);
    const blank = findUntouchedBlank(repository, workspaceRoot);
    if (blank) {
      await this.#openBlank(repository, blank.id);
      return;
    }
    await this.#app.saver.flushUiState();
    const session = await this.#app.desktop.createSession(
      this.#newSession({ workspaceRoot, projectRoot: repository.workspaceRoot, workspaceName }),
    );
    // Asked for directly, not through refreshBootstrap, which would show the error and go on; here
    // a failure must reach the caller. The reply is also needed to find the project that owns the
    // session.
    const bootstrap = await this.#app.desktop.bootstrap();
    const owner = findRepositoryOfSession(bootstrap.repositories, session.id);
    if (!owner) {
      throw new Error(
        'The worktree was opened, but its conversation could not be found. Refresh the project list.',
      );
    }
    // Without a number it counts as the newest, and an older refresh still under way is dropped
    // when it arrives.
    this.#app.takeBootstrap(bootstrap);
    this.#app.selection.openSession(owner.id, session);
  };

  /** The project can be a folder inside its repository, and what lies around it is none of the agent's business. */
  async #workspaceIn(worktree: string, { workspaceRoot }: RepositoryGroup) {
    const worktrees = await this.#app.desktop.listGitWorktrees({ workspaceRoot });
    const own = worktrees.find(({ current }) => current);
    // If the project is /r/app inside the current worktree /r, asking for /r gives /r/app, while
    // /r-two is returned as it is.
    return own && isSameWorkspacePath(own.path, worktree) ? workspaceRoot : worktree;
  }

  /**
   * Opens a blank that exists already. The selection is compared with the one at the start, so a
   * choice made during the load wins; on failure the former loadingSessionId comes back unless
   * another load has replaced it, and the error goes on to the caller.
   */
  async #openBlank(repository: RepositoryGroup, id: string) {
    const { currentConversation, loadingSessionId, selectedConversationId } = this.#app.get();
    if (currentConversation?.id === id) {
      this.#app.selection.select(repository.id, id);
      return;
    }
    this.#app.set({ loadingSessionId: id });
    try {
      await this.#app.saver.flushUiState();
      const session = await this.#app.desktop.loadSession(id);
      // The user has chosen another one since.
      if (this.#app.get().selectedConversationId !== selectedConversationId) return;
      if (!session) throw new Error('The worktree conversation could not be loaded.');
      this.#app.selection.openSession(repository.id, session);
    } catch (error) {
      if (this.#app.get().loadingSessionId === id) this.#app.set({ loadingSessionId });
      throw error;
    }
  }

  /**
   * Title and mode come after place and so override it; model is left out when no preference is
   * set, and mode is undefined until appState is loaded.
   */
  #newSession(place: CreateSessionInput): CreateSessionInput {
    const { preferredModel, appState } = this.#app.get();
    return {
      ...place,
      title: NEW_CHAT_TITLE,
      ...(preferredModel && { model: preferredModel }),
      mode: appState?.config.defaultMode,
    };
  }

  // ------------------------------------------------------------ forks

  /** Copies the whole conversation. */
  readonly forkConversationFromSidebar = async ({ repository, session }: SessionTarget) => {
    const { id } = session;
    const { currentConversation } = this.#app.get();
    if (this.#app.runOf(id)) return;
    this.#app.set({ newWorktreeChoice: null, errorText: '' });
    try {
      await this.#app.saver.flushUiState();
      const source =
        currentConversation?.id === id ? currentConversation : await this.#app.desktop.loadSession(id);
      if (!source) throw new Error('Conversation could not be loaded.');
      // A fork is asked for by the index of a user message, so the whole conversation goes by its
      // last one: index 2 for user, assistant, user, assistant. Without one, -1 leads to the error
      // below.
      const index = source.messages.findLastIndex(({ role }) => role === 'user');
      if (index === -1) throw new Error('There is no user message to fork from.');
      await this.#fork(repository.id, id, index);
    } catch (error) {
      this.#app.conversations.showRefusal(error, 'Failed to fork conversation.', session);
    }
  };

  /** Copies the conversation up to the reply to this message. */
  readonly forkFromMessage = async (rowId: string) => {
    const state = this.#app.get();
    const conversation = state.currentConversation;
    const repository = selectedRepository(state);
    if (!conversation || !repository || isCurrentRunning(state)) return;
    const index = userIndexFromRowId(rowId, conversation.id);
    if (!isUserMessageAfterSummary(conversation.messages, index)) return;
    try {
      await this.#app.saver.flushUiState(true);
      await this.#fork(repository.id, conversation.id, index);
    } catch (error) {
      this.#app.showError(error, 'Failed to fork conversation.', conversation.id);
    }
  };

  readonly dismissForkBanner = () => {
    const { currentConversation } = this.#app.get();
    if (currentConversation) this.#app.changeRecord(currentConversation.id, { forkBanner: undefined });
  };

  /**
   * The record is written before the refresh and the selection, so the banner's mark is there when
   * the copy is selected. Failures of forkSession go to the two callers, which show them.
   */
  async #fork(repositoryId: string, sourceSessionId: string, uptoMessageIndex: number) {
    const fork: DesktopSession = await this.#app.desktop.forkSession({ sourceSessionId, uptoMessageIndex });
    this.#app.changeRecord(fork.id, { forkBanner: null });
    await this.#app.refreshBootstrap();
    this.#app.selection.select(repositoryId, fork.id);
  }

  // ------------------------------------------------------------ taking away

  /** Rejects when it failed, so that the question stays open. */
  readonly deleteConversation = async ({ session }: SessionTarget) => {
    const { id } = session;
    this.#app.set({ errorText: '' });
    try {
      this.#refuseWhileRunning([id], 'before you delete it');
      // False ends the deletion without an error, so the promise resolves though the conversation
      // is still there.
      if (!(await this.#app.closing.mayDelete(id))) return;
      await this.#app.saver.flushUiState();
      // Asked a second time, because mayDelete and the flush are both awaited and a turn may have
      // begun meanwhile.
      this.#refuseWhileRunning([id], 'before you delete it');
      await this.#app.saver.whileDeleting(id, () => this.#app.desktop.deleteSession(id));
    } catch (error) {
      this.#app.conversations.showRefusal(error, 'Failed to delete conversation.', session);
      throw error;
    }
    this.#app.submissions.forgetConversation(id);
    if (this.#app.get().currentConversation?.id === id) this.#app.showConversation(null);
    if (this.#app.get().selectedConversationId === id) this.#app.selection.reselectAfterRemoval([id]);
    this.#app.conversations.changeRepositories(repository =>
      repository.sessions.some(session => session.id === id)
        ? { ...repository, sessions: repository.sessions.filter(session => session.id !== id) }
        : repository,
    );
  };

  /** The menus don't offer it then, but a run can begin while the question is still open. */
  #refuseWhileRunning(ids: string[], when: string) {
    if (ids.some(id => this.#app.runOf(id))) {
      throw new Error(`A conversation is still running. Stop it ${when}.`);
    }
  }

  /** Archives or restores all conversations of a project; those without messages aren't worth archiving. */
  readonly setRepositoryArchived = async ({ sessions }: RepositoryGroup, archived: boolean) => {
    // Archiving passes over what is archived or empty: of one archived, one with 0 messages and
    // one with 5, the last remains. Restoring takes empty ones too.
    const targets = sessions.filter(
      session => session.archived !== archived && !(archived && session.messageCount === 0),
    );
    // One running conversation among the targets stops the archiving of the whole project,
    // silently; restoring doesn't ask for runs.
    if (targets.length === 0 || (archived && targets.some(({ id }) => this.#app.runOf(id)))) return;
    await this.#app.saver.flushUiState();
    const ids = targets.map(({ id }) => id);
    this.#app.set({ errorText: '' });
    const saves: Promise<void>[] = [];
    // The saves are started inside together but awaited outside, which is why their promises are
    // collected in saves.
    this.#app.together(() =>
      saves.push(...ids.map(id => this.#app.conversations.saveFlags(id, { archived }))),
    );
    // allSettled waits for the rest when one fails, so the refresh below isn't asked for while
    // saves are still under way.
    const results = await Promise.allSettled(saves);
    const failed = results.findIndex(({ status }) => status === 'rejected');
    if (failed === -1) {
      if (archived && ids.includes(this.#app.get().selectedConversationId)) {
        this.#app.selection.reselectAfterRemoval(ids);
      }
      return;
    }
    // Some may be stored and others not; the main process knows.
    await this.#app.refreshBootstrap();
    // The refresh renews the list, while the shown conversation carries an archived flag of its
    // own. If it can't be loaded, that flag stays as it is.
    const { currentConversation } = this.#app.get();
    if (currentConversation && ids.includes(currentConversation.id)) {
      const stored = await this.#app.desktop.loadSession(currentConversation.id).catch(() => null);
      if (stored) this.#app.changeConversation(stored.id, () => ({ archived: stored.archived }));
    }
    // The first failure stands for all. results, ids and targets share one order, so failed also
    // finds the session it belongs to.
    this.#app.conversations.showRefusal(
      (results[failed] as PromiseRejectedResult).reason,
      archived ? 'Failed to archive conversations.' : 'Failed to restore conversations.',
      targets[failed]!,
    );
  };

  /** Takes a project out of the sidebar; its conversations stay stored. Rejects when it failed. */
  readonly removeRepositoryFromSidebar = async (repository: RepositoryGroup) => {
    const { id } = repository;
    const ids = repository.sessions.map(session => session.id);
    this.#app.set({ errorText: '' });
    try {
      this.#refuseWhileRunning(ids, 'before you remove its project');
      await this.#app.saver.flushUiState();
      await this.#app.desktop.removeRepository(id);
    } catch (error) {
      this.#app.showError(error, 'Failed to remove repository.');
      throw error;
    }
    const { currentConversation, selectedRepositoryId, selectedConversationId } = this.#app.get();
    if (currentConversation && ids.includes(currentConversation.id)) this.#app.showConversation(null);
    if (selectedRepositoryId === id || ids.includes(selectedConversationId)) {
      this.#app.selection.reselectAfterRemoval(ids, [id]);
    }
    const withoutIt = (group: RepositoryGroup) => (group.id === id ? null : group);
    this.#app.conversations.changeRepositories(withoutIt);
    // keepChange gets the same function with a promise that is already resolved, since
    // removeRepository has finished by now.
    this.#app.conversations.keepChange(withoutIt, Promise.resolve());
    const expanded = [...this.#app.get().expandedRepositoryIds].filter(expandedId => expandedId !== id);
    this.#app.set({ expandedRepositoryIds: new Set(expanded) });
  };
}

/**
 * Finds the first conversation in that folder that can be reused, or undefined. In the project's
 * own folder a local conversation counts whatever its path says; elsewhere, such as in a worktree,
 * the paths must match.
 */
function findUntouchedBlank({ sessions, ...project }: RepositoryGroup, workspaceRoot: string) {
  // A project that was opened through a link has another spelling than its conversations.
  const isProject = isSameWorkspacePath(project.workspaceRoot, workspaceRoot);
  return sessions.find(
    session =>
      !session.archived &&
      isUntouchedBlankSummary(session) &&
      ((isProject && session.workspaceKind === 'local') ||
        isSameWorkspacePath(session.workspaceRoot, workspaceRoot)),
  );
}

/** Windows names one folder in several ways. */
function isSameWorkspacePath(left: string, right: string): boolean {
  // Backslashes, slashes at the end and composed or decomposed accents are evened out.
  // 'C:\Work\App\' becomes 'C:/Work/App' and then equals 'c:/work/app', because case is dropped
  // below.
  const normalized = (path: string) => path.replaceAll('\\', '/').replace(/\/+$/, '').normalize('NFC');
  const leftPath = normalized(left);
  const rightPath = normalized(right);
  // Paths with a drive letter or a leading double slash compare without case; '/home/App' and
  // '/home/app' stay two folders. Looking at the left one is enough, since a path of the other
  // kind can't be equal to it.
  if (!/^([a-z]:\/|\/\/)/i.test(leftPath)) return leftPath === rightPath;
  return leftPath.toLowerCase() === rightPath.toLowerCase();
}
