/*
 * Keeps the chosen project and conversation in the page state and loads what depends on them:
 * transcript, files, slash commands, side chats and project settings. Choosing mainly writes ids,
 * through `select`; the reactions set up in the constructor watch the ids that the selectors
 * derive from them and start the loads. Transcript and lists each have a LatestRequest of their
 * own, asked again after waiting, so that a slow answer for an earlier choice can't replace a
 * later one. A conversation that has just come from the main process skips the load, as
 * `openSession` shows it before it is selected.
 */
import type { RepositoryGroup } from '../../../protocol/settings/backend.ts';
import type { DesktopSession, DesktopSessionSummary } from '../../../protocol/conversation/conversation.ts';
import type { Off } from '../../../protocol/values/off.ts';
import { isUntouchedBlankSummary } from '../../../protocol/conversation/sidebarEntries.ts';
import type { TranscriptRow } from '../../rows/types.ts';
import { withMember, type Conversation } from '../data/appState.ts';
import type { PageState } from '../store/pageState.ts';
import type { ComposerDraft } from '../messages/composerDraft.ts';
import type { ConversationList } from '../store/conversationList.ts';
import type { Preferences } from '../messages/preferences.ts';
import type { UiStateSaver } from '../store/uiStateSaver.ts';
import type { SettingsClient } from '../store/SettingsClient.ts';
import { LatestRequest } from '../../kit/requests/LatestRequest.ts';
import { rememberReadingPosition } from '../../kit/scrolling/readingPosition.ts';
import {
  isConversationHidden,
  repositoriesOf,
  selectedConversation,
  selectedRepository,
  workspaceRoot,
} from '../data/selectors.ts';
import { recoverRows } from '../data/shownRows.ts';

/** Of so many conversations the page keeps the transcript. That of any other is read again. */
const KEPT_TRANSCRIPTS = 5;

interface Page extends PageState {
  readonly composer: ComposerDraft;
  readonly conversations: ConversationList;
  readonly preferences: Preferences;
  readonly saver: UiStateSaver;
  readonly settings: SettingsClient;
  readonly events: { joinRun(conversation: Conversation): Conversation };
}

/** Which project and conversation are open, and all that is loaded because they are. */
export class Selection {
  readonly #app: Page;
  readonly #stopListening: Off;
  /**
   * Set once the first project has been handled, so that `#onRepositorySelected` opens a second
   * project beside it at most once, and not again after the user has collapsed them all.
   */
  #hasExpandedFirst = false;
  /** Those that were shown last, the latest first. */
  #shownIds: string[] = [];
  /** The conversations that say so. */
  readonly #failedToLoad = new Set<string>();
  /**
   * `openSession` cancels this one too, or a load still under way would replace the conversation
   * it has just shown.
   */
  readonly #loading = new LatestRequest();
  /**
   * One for each kind of list: a new question about side chats must not make an answer about files
   * count as outdated.
   */
  readonly #listingEntries = new LatestRequest();
  readonly #listingPaths = new LatestRequest();
  /** The workspace's version when its files were listed last. */
  #listedVersion = 0;
  readonly #listingCatalog = new LatestRequest();
  readonly #listingSideChats = new LatestRequest();
  /**
   * Counts up within the request id, so that two questions about the same project differ: the
   * first for `p` ends in `p:1`, the next in `p:2`.
   */
  #settingsRequests = 0;
  /** Of the latest question about the project's models. */
  settingsRequestId = '';

  constructor(app: Page) {
    this.#app = app;
    // The derived ids are watched beside the stored ones, since they differ when a selector falls
    // back on something else. `#keepSelection` then stores what it fell back on.
    app.react(
      state => [
        selectedRepository(state)?.id,
        selectedConversation(state)?.id,
        state.selectedRepositoryId,
        state.selectedConversationId,
      ],
      () => this.#keepSelection(),
    );
    app.react(
      state => [isConversationHidden(state)],
      () => this.#readWhatCame(),
    );
    app.react(
      state => [selectedRepository(state)?.id],
      () => this.#onRepositorySelected(),
    );
    // `#load` handles a failed read itself, so the composer gets its turn after a failure as well
    // as after a success.
    app.react(
      state => [selectedConversation(state)?.id],
      () => void this.#load(selectedConversation(app.get())?.id).then(() => app.composer.takeTypedAhead()),
    );
    // The root is watched as well as the project: another root within the same project also means
    // other files.
    app.react(
      state => [selectedRepository(state)?.id, workspaceRoot(state)],
      () => void this.#loadWorkspace(),
    );
    // This follows the conversation that is shown, not the one that is selected. While a
    // transcript loads none is shown, so the slash catalog is emptied meanwhile and filled once
    // the conversation is there.
    app.react(
      state => [state.currentConversation?.id],
      () => {
        this.#forgetOldTranscripts();
        void this.refreshSlashCatalog();
        void this.#loadSideChats();
      },
    );
    this.#stopListening = app.desktop.onSideChatsChanged(id => {
      // Changes in other conversations can be passed over, as their side chats are read anew when
      // they are shown.
      if (id === app.get().currentConversation?.id) void this.#loadSideChats();
    });
  }

  dispose() {
    this.#stopListening();
  }

  // ------------------------------------------------------------ choosing

  readonly toggleRepository = (id: string) => {
    const { expandedRepositoryIds } = this.#app.get();
    this.#app.set({
      expandedRepositoryIds: withMember(expandedRepositoryIds, id, !expandedRepositoryIds.has(id)),
    });
  };

  readonly setAllRepositoriesExpanded = (expanded: boolean) => {
    const ids = expanded ? repositoriesOf(this.#app.get()).map(({ id }) => id) : [];
    this.#app.set({ expandedRepositoryIds: new Set(ids) });
  };

  /**
   * Prefers the conversation that is selected already, then the first that isn't an untouched
   * blank, then whatever is first; archived ones don't count. With a blank, an archived one and
   * `Boats`, and none of them selected, `Boats` opens. If nothing is left, the project is selected
   * with an empty conversation id.
   */
  readonly selectRepository = (repository: RepositoryGroup) => {
    const { id, sessions } = repository;
    const open = sessions.filter(({ archived }) => !archived);
    const conversation =
      open.find(session => session.id === this.#app.get().selectedConversationId) ??
      open.find(session => !isUntouchedBlankSummary(session)) ??
      open[0];
    if (conversation) return this.selectSession(repository, conversation);
    this.#app.uncoverConversation();
    this.select(id, '');
  };

  readonly selectSession = (repository: RepositoryGroup, session: DesktopSessionSummary) => {
    this.#app.uncoverConversation();
    this.#selectAndRead(repository, session);
  };

  /**
   * Leaves `uncoverConversation` to the caller: `selectSession` answers a click and calls it
   * first, while `reselectAfterRemoval` moves on by itself and doesn't.
   */
  #selectAndRead(repository: RepositoryGroup, session: DesktopSessionSummary) {
    this.select(repository.id, session.id);
    if (session.unread)
      void this.#app.conversations.setConversationFlags({ repository, session }, { unread: false });
  }

  /** Back from another page, the user sees how the reply has ended meanwhile. */
  #readWhatCame() {
    const state = this.#app.get();
    const repository = selectedRepository(state);
    const session = selectedConversation(state);
    // The reaction also runs when the conversation becomes hidden, hence the first condition: a
    // reply counts as read only while it can be seen.
    if (!isConversationHidden(state) && repository && session?.unread)
      void this.#app.conversations.setConversationFlags({ repository, session }, { unread: false });
  }

  /**
   * Writes both ids at once, so that no reaction sees the new project with the old conversation.
   * An empty conversation id stands for none. A pending new conversation or worktree choice is
   * dropped, as it belonged to the earlier selection.
   */
  select(repositoryId: string, conversationId: string) {
    // Has to be read before the state is set; afterwards the two ids would be equal every time.
    const isAgain = conversationId !== '' && this.#app.get().selectedConversationId === conversationId;
    this.#app.set({
      selectedRepositoryId: repositoryId,
      selectedConversationId: conversationId,
      creatingConversationIn: '',
      newWorktreeChoice: null,
    });
    this.expandRepository(repositoryId);
    // After a failure, clicking it once more tries again.
    const { currentConversation, loadingSessionId } = this.#app.get();
    // Choosing the same id changes nothing that the reactions watch, so the load is started here.
    // It isn't needed while one is under way or when the transcript is there, which is also the
    // case when `openSession` comes through here.
    if (isAgain && !currentConversation && !loadingSessionId) {
      this.#app.set({ errorText: '' });
      void this.#load(conversationId).then(() => this.#app.composer.takeTypedAhead());
    }
  }

  expandRepository(id: string) {
    if (id) this.#app.set({ expandedRepositoryIds: withMember(this.#app.get().expandedRepositoryIds, id) });
  }

  /** Moves to what is left once these conversations, or whole repositories, have gone. */
  reselectAfterRemoval(removedIds: string[], excludedRepositoryIds: string[] = []) {
    // Whoever has asked for a new one since gets that in a moment, and writes for it already.
    if (this.#app.get().creatingConversationIn) return;
    const repositories = repositoriesOf(this.#app.get()).filter(
      ({ id }) => !excludedRepositoryIds.includes(id),
    );
    // The state may still list what has gone, so the removed ids are skipped here too. Once `a` is
    // removed from a project that had only `a`, and the next one holds an archived `b` and a `c`,
    // the choice falls on `c`.
    for (const repository of repositories) {
      const left = repository.sessions.find(session => !session.archived && !removedIds.includes(session.id));
      if (left) return this.#selectAndRead(repository, left);
    }
    // No conversation is left anywhere: the first remaining project stays selected without one, or
    // nothing at all if there is no project either.
    this.select(repositories[0]?.id ?? '', '');
    this.#app.showConversation(null);
  }

  readonly addRepository = async () => {
    this.#app.uncoverConversation();
    // Checked and set before the first wait, so a second click while the picker is open doesn't
    // open another.
    if (this.#app.get().addingRepository) return;
    this.#app.set({ addingRepository: true });
    try {
      await this.#app.saver.flushUiState();
      const model = this.#app.get().preferredModel;
      const picked = await (model
        ? this.#app.desktop.pickRepository({ model })
        : this.#app.desktop.pickRepository());
      if (!picked) return;
      // The project list must know the new project before it is selected; for an unknown id a
      // selector may fall back on another, which `#keepSelection` would then store.
      await this.#app.refreshBootstrap();
      this.select(picked.repository.id, picked.session.id);
    } catch (error) {
      this.#app.showError(error, 'Failed to add repository.');
    } finally {
      this.#app.set({ addingRepository: false });
    }
  };

  readonly selectNewWorktree = (baseBranch: string) => {
    const repository = selectedRepository(this.#app.get());
    if (repository && baseBranch)
      this.#app.set({ newWorktreeChoice: { repositoryId: repository.id, baseBranch } });
  };

  readonly changeNewWorktreeBaseBranch = (baseBranch: string) => {
    const { newWorktreeChoice } = this.#app.get();
    if (newWorktreeChoice && newWorktreeChoice.repositoryId === selectedRepository(this.#app.get())?.id) {
      this.#app.set({ newWorktreeChoice: { ...newWorktreeChoice, baseBranch } });
    }
  };

  // ------------------------------------------------------------ the shown conversation

  /** Where the user is in the transcript that is about to go. */
  keepReadingPosition() {
    const { currentConversation, readingPositions } = this.#app.get();
    // Callers run this before `showConversation` replaces the transcript, because the position is
    // taken from the view. If there is none to take, the one remembered earlier stays.
    const position = currentConversation && this.#app.view.captureReadingPosition();
    if (position) {
      this.#app.set({
        readingPositions: rememberReadingPosition(readingPositions, currentConversation.id, position),
      });
    }
  }

  /** Shows a conversation that the main process has just answered with, and selects it. */
  openSession(repositoryId: string, session: DesktopSession): Conversation {
    this.#loading.cancel();
    if (this.#app.get().currentConversation?.id !== session.id) this.keepReadingPosition();
    const conversation = this.#adopt(session);
    // Shown first and selected afterwards: the reaction to the new id then finds the conversation
    // in place, and `#load` returns without reading it again.
    this.#app.showConversation(conversation);
    this.#app.set({ loadingSessionId: '' });
    this.select(repositoryId, session.id);
    return conversation;
  }

  /** The conversation with the transcript that this page knows, which may be ahead of the stored one. */
  #adopt(session: DesktopSession): Conversation {
    const conversation = this.#app.saver.withUnsaved(session);
    this.#app.saver.noteLoaded(session);
    this.#app.preferences.rememberModelMode(conversation);
    // The rows come from the first source that has them: those the page holds, then a run that has
    // begun, and only then the stored conversation. Recovering from storage first could lose what
    // hasn't been written yet.
    const chat = this.#app.recordOf(session.id).committedRows;
    if (chat) return { ...conversation, chat };
    if (this.#app.runOf(session.id)?.begun) return this.#app.events.joinRun(conversation);
    const rows = recoverRows(conversation, this.#app.workspaceNameOf(session.id));
    // The user may have signed in after an earlier window had asked for it.
    const isOver = ({ type }: TranscriptRow) =>
      type === 'auth_card' && this.#app.get().appState?.auth.signedIn;
    // Filters only if there is such a card. Signed in, an `ask` followed by an `auth_card` leaves
    // the `ask`; signed out, both stay.
    return { ...conversation, chat: rows.some(isOver) ? rows.filter(row => !isOver(row)) : rows };
  }

  #forgetOldTranscripts() {
    const { currentConversation, conversations } = this.#app.get();
    // What could not be stored is only here.
    if (!currentConversation || this.#app.saver.hasFailed) return;
    const { id } = currentConversation;
    // Moves the id to the front without doubling it. If `a` to `e` were shown and `f` opens, the
    // list becomes `f`, `a`, `b`, `c`, `d`, and `e` may lose its rows.
    this.#shownIds = [id, ...this.#shownIds.filter(other => other !== id)].slice(0, KEPT_TRANSCRIPTS);
    // Goes through all records, not just the id that has dropped out: one that was spared because
    // its run went on can be cleared at a later switch.
    for (const [other, { committedRows, run }] of conversations) {
      if (!committedRows || run.kind !== 'idle' || this.#shownIds.includes(other)) continue;
      this.#app.changeRecord(other, { committedRows: undefined });
    }
  }

  async #load(id: string | undefined) {
    // Begins even when there is nothing to load, so that an earlier load can't bring its
    // conversation back after the user has chosen none.
    const isLatest = this.#loading.begin();
    if (!id) {
      this.#app.showConversation(null);
      this.#app.set({ loadingSessionId: '' });
      return;
    }
    if (this.#app.get().currentConversation?.id === id) {
      // A load that was overtaken returns without clearing its own mark, so it is cleared here.
      this.#app.set({ loadingSessionId: '' });
      return;
    }
    // `delete` tells whether an earlier load had failed here. Only then is the error removed; one
    // from a run stays.
    if (this.#failedToLoad.delete(id)) this.#app.changeRecord(id, { errorText: undefined });
    this.keepReadingPosition();
    // Started while the conversation is still in the state, but awaited only after the page has
    // switched to loading, so that the switch doesn't wait for the writing.
    const flushed = this.#app.saver.flushConversation(id);
    this.#app.set({ loadingSessionId: id });
    this.#app.showConversation(null);
    await flushed;
    if (!isLatest()) return;
    let conversation: Conversation | null = null;
    try {
      const session = await this.#app.desktop.loadSession(id);
      if (!isLatest()) return;
      if (session) conversation = this.#adopt(session);
    } catch (error) {
      // A failure of a load that was overtaken is neither shown nor remembered.
      if (!isLatest()) return;
      this.#failedToLoad.add(id);
      this.#app.showError(error, 'Failed to load thread.', id);
    }
    // Also reached after a failure, with null. No conversation and no loading id is just what
    // `select` looks for when a further click is to try again.
    this.#app.showConversation(conversation);
    this.#app.set({ loadingSessionId: '' });
  }

  // ------------------------------------------------------------ what belongs to the selection

  /** Something has changed in the workspace since its files were listed. */
  get mayLackFiles() {
    return this.#app.get().workspaceVersion !== this.#listedVersion;
  }

  readonly refreshWorkspaceFilePaths = async () => {
    const isLatest = this.#listingPaths.begin();
    const root = workspaceRoot(this.#app.get());
    // Noted before the listing is asked for. If the version goes from 4 to 5 meanwhile, 4 stays
    // noted and `mayLackFiles` remains true.
    this.#listedVersion = this.#app.get().workspaceVersion;
    const paths = root ? await this.#app.desktop.listWorkspaceFilePaths(root).catch(() => []) : [];
    if (!isLatest()) return;
    // Everything that shows file names would else be drawn anew.
    const known = this.#app.get().workspaceFilePaths;
    // The order counts too: the same paths in another order are stored as a new list.
    const isKnown = paths.length === known.length && paths.every((path, index) => path === known[index]);
    if (!isKnown) this.#app.set({ workspaceFilePaths: paths });
  };

  readonly refreshSlashCatalog = async () => {
    const isLatest = this.#listingCatalog.begin();
    const id = this.#app.get().currentConversation?.id;
    const nothing = { commands: [], skills: [] };
    const catalog = id ? await this.#app.desktop.listSlashCatalog(id).catch(() => nothing) : nothing;
    if (isLatest()) this.#app.set({ slashCatalog: catalog });
  };

  async #loadSideChats() {
    const isLatest = this.#listingSideChats.begin();
    const parent = this.#app.get().currentConversation?.id;
    // A failure leaves the list as it was.
    const entries = parent && (await this.#app.desktop.listSideChats(parent).catch(() => null));
    // The parent is stored with the entries, since an older list stays in the state while another
    // conversation is shown.
    if (parent && entries && isLatest()) {
      this.#app.set({ sideChatList: { parent, entries } });
    }
  }

  async #loadWorkspace() {
    const isLatest = this.#listingEntries.begin();
    const state = this.#app.get();
    const root = workspaceRoot(state);
    const repository = selectedRepository(state);
    // Emptied before the early return, so that without a project or root the id of an earlier
    // question no longer stands as the latest.
    this.settingsRequestId = '';
    this.#app.set({ workspaceEntries: [], workspaceFilePaths: [] });
    // Runs without a root as well: that makes a path listing still under way outdated, and leaves
    // the list empty.
    void this.refreshWorkspaceFilePaths();
    if (!repository || !root) return;
    this.settingsRequestId = `desktop-chat-models:${repository.id}:${++this.#settingsRequests}`;
    const { answer } = this.#app.settings.ask({
      type: 'settings:get',
      requestId: this.settingsRequestId,
      workspaceRoot: root,
    });
    // What it says is taken from the window messages, as that of every other read.
    answer.catch(error => console.warn("[Desktop] Could not read the project's settings:", error));
    const entries = await this.#app.desktop
      .listWorkspace({ workspaceRoot: root, relativePath: '' })
      .catch(() => []);
    if (isLatest()) this.#app.set({ workspaceEntries: entries });
  }

  /** Whatever stands in for something that has gone becomes the user's choice. */
  #keepSelection() {
    const state = this.#app.get();
    // Before the app state has arrived, the stored ids can't be checked against anything and are
    // left alone.
    if (!state.appState) return;
    // If `a` is stored but the selector gives `b`, `b` is stored. If the selector gives nothing,
    // the stored id stays. The reaction that this sets off finds both equal and changes nothing
    // more.
    this.#app.set({
      selectedRepositoryId: selectedRepository(state)?.id ?? state.selectedRepositoryId,
      selectedConversationId: selectedConversation(state)?.id ?? state.selectedConversationId,
    });
  }

  #onRepositorySelected() {
    const state = this.#app.get();
    const selected = selectedRepository(state);
    if (!selected) return;
    if (state.newWorktreeChoice && state.newWorktreeChoice.repositoryId !== selected.id) {
      this.#app.set({ newWorktreeChoice: null });
    }
    // On the first selection with nothing expanded, the first other project that has conversations
    // is opened too. With `p` selected, `q` empty and `r` holding two, `r` and `p` end up
    // expanded.
    if (!this.#hasExpandedFirst && state.expandedRepositoryIds.size === 0) {
      const other = repositoriesOf(state).find(
        ({ id, sessions }) => id !== selected.id && sessions.length > 0,
      );
      if (other) this.expandRepository(other.id);
    }
    this.#hasExpandedFirst = true;
    this.expandRepository(selected.id);
  }
}
