/*
 * Joins the page's parts into one store and feeds them with what the window and the desktop
 * report. The constructor fills the starting state, makes the parts, subscribes them and asks for
 * the first bootstrap. Run events that come before it are parked, and told once takeBootstrap has
 * set appState. Bootstraps are numbered, so that a late reply can't replace a newer one. Opening a
 * conversation goes through showConversation, which settles the side pane, the queue and the
 * composer along with it.
 */
import type { BackendStateUpdate, DesktopBootstrap } from '../../../protocol/settings/backend.ts';
import type { OrvanteelDesktop, OrvanteelHost } from '../../../protocol/bridge/desktopApi.ts';
import type { Off } from '../../../protocol/values/off.ts';
import { isObject } from '../../../protocol/values/values.ts';
import { sideKeyOf } from '../../kit/storage/sideKeyOf.ts';
import { applySettingsToAppState, isCurrentModelsReply, isPayloadForWorkspace } from '../data/modelValues.ts';
import { initialState, type Conversation } from '../data/appState.ts';
import { Account } from './account.ts';
import { BrowserTabs } from '../workbench/browserTabs.ts';
import { ChatEvents } from '../runs/chatEvents.ts';
import { ClosingWithCare } from '../workbench/closing.ts';
import { ComposerDraft } from '../messages/composerDraft.ts';
import { ConversationActions } from './conversationActions.ts';
import { ConversationList } from '../store/conversationList.ts';
import { LeftComposer } from './leftComposer.ts';
import { MessageEdits } from '../messages/messageEdits.ts';
import { MessageQueue } from '../messages/messageQueue.ts';
import { NewWorktrees } from '../runs/newWorktrees.ts';
import { OpenFiles } from '../workbench/openFiles.ts';
import type { PageWindow } from '../store/pageWindow.ts';
import { Panels } from './panels.ts';
import { Preferences, readStoredState } from '../messages/preferences.ts';
import { Prompts } from '../runs/prompts.ts';
import { PageState } from '../store/pageState.ts';
import { References } from '../workbench/references.ts';
import { Runs } from '../runs/runs.ts';
import { Selection } from '../runs/selection.ts';
import { allUnsavedFiles, findRepositoryOfSession, workspaceRoot } from '../data/selectors.ts';
import { SettingsClient } from '../store/SettingsClient.ts';
import { endsInterrupted } from '../data/shownRows.ts';
import { shareUnchanged } from '../data/shareUnchanged.ts';
import { Submissions } from '../messages/submissions.ts';
import { Summaries } from '../runs/summaries.ts';
import { UiStateSaver } from '../store/uiStateSaver.ts';
import { readUnsavedText, UnsavedText } from '../workbench/unsavedText.ts';
import { Workbench } from '../workbench/workbench.ts';

/**
 * The state of the whole window, and everything that can be done to it. Each subject has a part of its own; functions
 * that components hand on are fields there, so that they can be passed around alone and stay the same.
 */
export class AppStore extends PageState {
  readonly settings: SettingsClient;
  readonly saver: UiStateSaver;
  readonly preferences: Preferences;
  readonly conversations: ConversationList;
  readonly submissions: Submissions;
  readonly selection: Selection;
  readonly composer: ComposerDraft;
  readonly leftComposer: LeftComposer;
  readonly edits: MessageEdits;
  readonly runs: Runs;
  readonly newWorktrees: NewWorktrees;
  readonly summaries: Summaries;
  readonly queue: MessageQueue;
  readonly prompts: Prompts;
  readonly references: References;
  readonly actions: ConversationActions;
  readonly panels: Panels;
  readonly workbench: Workbench;
  readonly files: OpenFiles;
  readonly unsavedText: UnsavedText;
  readonly browserTabs: BrowserTabs;
  readonly closing: ClosingWithCare;
  readonly account: Account;
  readonly events: ChatEvents;
  readonly #stops: Off[];
  /**
   * Calls parked by #onceKnown while appState is missing, in order of arrival. takeBootstrap
   * empties it.
   */
  readonly #early: (() => void)[] = [];
  // Lists may arrive in another order than they were asked for; an older one would hide what is new.
  bootstrapRequests = 0;
  #newestBootstrap = 0;

  constructor(desktop: OrvanteelDesktop, host: OrvanteelHost, window: PageWindow) {
    super(
      {
        ...initialState,
        ...readStoredState(window),
        conversations: readUnsavedText(window.texts),
        systemPrefersDark: window.prefersDark(),
      },
      desktop,
      window,
    );
    // The parts get the store while it is still being built, so a part's constructor can use
    // nothing that is assigned further down; methods that run later can.
    this.settings = new SettingsClient(host, window);
    this.preferences = new Preferences(this);
    this.conversations = new ConversationList(this);
    this.submissions = new Submissions(this);
    this.selection = new Selection(this);
    this.saver = new UiStateSaver(this);
    this.composer = new ComposerDraft(this);
    this.leftComposer = new LeftComposer(this);
    this.edits = new MessageEdits(this);
    this.runs = new Runs(this);
    this.newWorktrees = new NewWorktrees(this);
    this.summaries = new Summaries(this);
    this.queue = new MessageQueue(this);
    this.prompts = new Prompts(this);
    this.references = new References(this);
    this.actions = new ConversationActions(this);
    this.panels = new Panels(this);
    this.workbench = new Workbench(this);
    this.files = new OpenFiles(this);
    this.unsavedText = new UnsavedText(this);
    this.browserTabs = new BrowserTabs(this);
    this.closing = new ClosingWithCare(this);
    this.account = new Account(this);
    this.events = new ChatEvents(this);

    // Not wrapped in #onceKnown: a backend update that comes before appState is dropped by its
    // handler, not parked.
    this.#stops = [
      window.onPrefersDark(systemPrefersDark => this.set({ systemPrefersDark })),
      window.onMessage(message => this.#onWindowMessage(message)),
      desktop.onBackendStateUpdate(update => this.#onBackendStateUpdate(update)),
      desktop.onAuthNotice(notice => this.#onAuthNotice(notice)),
      desktop.onTerminalEvent(this.workbench.onTerminalEvent),
      desktop.onBrowserCommand(command => void this.browserTabs.onCommand(command)),
      window.onLeaving(this.closing.leave),
      window.onBeforeLeave(() => allUnsavedFiles(this.get()).length === 0),
    ];
    // Runs up to its first await and then returns here, so the listeners below are in place before
    // the reply is handled. Errors are shown inside, hence nothing awaits it.
    void this.refreshBootstrap();
    this.#stops.push(
      desktop.onChatEvent(this.#onceKnown(this.events.handleChatEvent)),
      desktop.onApprovalRequest(this.#onceKnown(this.prompts.showApprovalRequest)),
      desktop.onQuestionRequest(this.#onceKnown(this.prompts.showQuestionRequest)),
      desktop.onSideUpdate(
        this.#onceKnown(update => {
          this.prompts.onSideUpdate(update);
          void this.closing.onSideUpdate(update);
          // Edits are looked up under the key that sideKeyOf makes from id and child, so those of
          // a deleted side go with it.
          const key = sideKeyOf(update.id, update.child);
          if (update.deleted) this.edits.forget(({ sessionId }) => sessionId === key);
        }),
      ),
      desktop.onMenuAction(this.panels.runMenuAction),
    );
    // Sends events and prompts, so whoever listens to these has to be there before.
    desktop.restoreRuns().catch(error => console.warn('[Desktop] Failed to restore runs:', error));
  }

  /**
   * Listeners go first, so that their events no longer reach a part that has been disposed.
   */
  dispose() {
    for (const stop of this.#stops) stop();
    this.selection.dispose();
    this.files.dispose();
    this.saver.dispose();
    this.settings.dispose();
  }

  /**
   * Null means that none is shown. Replacing one by another also settles the side pane, pauses a
   * queue that mustn't go on by itself and hands over the draft.
   */
  showConversation(opened: Conversation | null) {
    const { currentConversation, loadingSessionId } = this.get();
    // Two nulls also match here, since undefined equals undefined. With the same id, the steps
    // below are skipped.
    if (opened?.id === currentConversation?.id) {
      this.setConversation(opened);
      return;
    }
    const wished = opened && this.workbench.takeWish(opened);
    const conversation = wished ?? opened;
    // While the next one is on its way, the panel beside the chat stays as it is.
    if (!wished && (conversation || !loadingSessionId)) {
      // Compared with true, so that a conversation without a workbench of its own gives false.
      this.view.setRightPaneWanted(conversation?.workbench?.visible === true);
    }
    // Pausing comes before setConversation, so that the queue is already held when the
    // conversation becomes current.
    if (conversation && (wasRefused(conversation) || this.#isCutOff(conversation))) {
      this.queue.pause(conversation.id);
    }
    this.set({ composerImages: conversation?.images ?? [] });
    this.setConversation(conversation);
    if (conversation) this.composer.takeUnsent(conversation);
  }

  /** Its last turn ended with the application. What waits behind it may build on what that turn was to do. */
  #isCutOff({ id, interrupted, chat }: Conversation): boolean {
    return !this.runOf(id) && (interrupted || endsInterrupted(chat, id) !== undefined);
  }

  // ------------------------------------------------------------ what the main process knows

  readonly refreshBootstrap = async ({ keepsError = false } = {}) => {
    this.set({ bootstrapping: true, ...(!keepsError && { errorText: '' }) });
    try {
      await this.saver.flushUiState();
      // Numbered after the flush, directly before the question, so the numbers follow the order in
      // which the main process is asked.
      const request = ++this.bootstrapRequests;
      const bootstrap = await this.desktop.bootstrap();
      this.takeBootstrap(bootstrap, request);
    } catch (error) {
      // Not thrown on, so a caller that awaits a refresh goes on even when it failed.
      this.showError(error, 'Failed to load desktop state.');
    } finally {
      this.set({ bootstrapping: false });
    }
  };

  /**
   * A reply brings the number it was asked under; a bootstrap without one gets a fresh number and
   * so counts as the newest. With 1 and 2 under way and 2 answered first, #newestBootstrap is 2,
   * and the reply to 1 is dropped as 1 < 2.
   */
  takeBootstrap(bootstrap: DesktopBootstrap, request?: number) {
    const number = request ?? ++this.bootstrapRequests;
    if (number < this.#newestBootstrap) return;
    this.#newestBootstrap = number;
    const repositories = this.conversations.withChanges(bootstrap.repositories, request);
    const appState = this.submissions.applyOverrides({ ...bootstrap, repositories });
    const { opensActiveSession, activeSessionId = '' } = bootstrap;
    // Falsy when the bootstrap doesn't ask to open its session or no project holds it; the spread
    // below then adds nothing, and the selection stays.
    const repository = opensActiveSession && findRepositoryOfSession(appState.repositories, activeSessionId);
    this.set({
      appState: shareUnchanged(this.get().appState, appState),
      ...(repository && { selectedRepositoryId: repository.id, selectedConversationId: activeSessionId }),
    });
    // After set, so that the listeners find appState in place. splice empties the list before the
    // first call, so nothing is told twice.
    for (const tell of this.#early.splice(0)) tell();
  }

  /** What running turns tell before the conversations are known waits for them: its rows name their folders. */
  #onceKnown<Event>(listener: (event: Event) => void): (event: Event) => void {
    // appState is looked at when an event comes, not once at subscription, so that events go
    // straight through as soon as it is there.
    return event => {
      if (this.get().appState) listener(event);
      else this.#early.push(() => listener(event));
    };
  }

  #onBackendStateUpdate({ backendUrl, auth, backend }: BackendStateUpdate) {
    const { appState } = this.get();
    if (!appState || appState.config.backendUrl !== backendUrl) return;
    // The update lists all models; the page keeps to those that the settings enable.
    const models = appState.backend.models;
    this.set({ appState: shareUnchanged(appState, { ...appState, auth, backend: { ...backend, models } }) });
  }

  #onAuthNotice(notice: string) {
    const { errorText } = this.get();
    // With errorText 'A', the notice 'B' gives 'A B'; 'B' once more changes nothing, as it is
    // already contained.
    if (!errorText.includes(notice)) this.set({ errorText: [errorText, notice].filter(Boolean).join(' ') });
  }

  /** The settings screens and the main process talk in window messages; here the page learns from their answers. */
  #onWindowMessage(message: unknown) {
    if (!isObject(message)) return;
    const { type, requestId, ok, data } = message;
    const isAnswer = type === 'settings:response' && ok === true;
    // A remote refresh passes without ok; an answer must carry ok === true. Both must still match
    // the request and the workspace below.
    if (!isAnswer && type !== 'settings:remoteRefresh') return;
    const state = this.get();
    if (!isObject(data) || !isCurrentModelsReply(requestId, this.selection.settingsRequestId)) return;
    if (!isPayloadForWorkspace(data, workspaceRoot(state))) return;
    // The effective value wins, also when it is false; the global one steps in for null or
    // undefined.
    const chosen = (name: string) =>
      data.effectiveSettings?.general?.[name] ?? data.globalSettings?.general?.[name];
    // Before the check for appState, so that theme and text size apply even while the
    // conversations aren't loaded.
    this.preferences.applyAppearance(chosen('chatTheme'), chosen('textSize'));
    if (!state.appState) return;
    this.set({ appState: applySettingsToAppState(state.appState, data) });
  }
}

/** What waits in the queue would meet the same refusal. */
function wasRefused({ turnFailure, chat }: Conversation): boolean {
  return Boolean(turnFailure) || chat.at(-1)?.type === 'limit_card';
}
