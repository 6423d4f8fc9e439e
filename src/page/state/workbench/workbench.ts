import type { BackgroundTaskSummary } from '../../../protocol/workspace/backgroundTasks.ts';
import type { OpenReferenceSourceInput } from '../../../protocol/bridge/desktopApi.ts';
import type { SideChatListEntry } from '../../../protocol/conversation/sideChats.ts';
import type { TerminalEvent } from '../../../protocol/workspace/terminals.ts';
import {
  createDefaultWorkbenchState,
  type StoredWorkbenchTab,
} from '../../../protocol/workspace/workbench.ts';
import { EXTERNAL_FILE_REFUSALS } from '../../../protocol/workspace/workspaceFiles.ts';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { isPressedByKey } from '../../keyboard/isPressedByKey.ts';
import { LatestRequest } from '../../kit/requests/LatestRequest.ts';
import type { Conversation } from '../data/appState.ts';
import type { OpenFiles } from './openFiles.ts';
import type { PageState } from '../store/pageState.ts';
import type { References } from './references.ts';
import { parseNamedLine, type ResponseFileLink } from '../../../protocol/conversation/responseFileLink.ts';
import {
  currentWorkbench,
  effectiveTheme,
  fileList,
  workbenchId,
  workspaceName,
  workspaceRoot,
} from '../data/selectors.ts';
import { shareUnchanged } from '../data/shareUnchanged.ts';
import {
  activeTab,
  changesTab,
  changeTab,
  chooseTab,
  closeTab,
  externalFileTab,
  externalFileTabId,
  fileTab,
  fileTabId,
  hasUnsavedChanges,
  opensInPreview,
  openFilesTab,
  openFileTab,
  openTab,
  outputTab,
  restoredTab,
  restoredWorkbench,
  showFolder,
  sideChatTab,
  storedWorkbench,
  takeFileRead,
  tabsToRestore,
  terminalTab,
  unsavedFiles,
  type FileTab,
  type WorkbenchTab,
  type WorkbenchTabs,
  type Workspace,
} from '../data/workbenchTabs.ts';
import {
  externalLinkPath,
  pathFromDocument,
  withoutDetours,
  workspaceRelativeLinkPath,
} from '../data/workspacePaths.ts';

/** Missing is one that could not be loaded, too. */
type Presence = 'loading' | 'loaded' | 'missing';

type Change = (workbench: WorkbenchTabs) => WorkbenchTabs;

/** The one where the keyboard goes on; "last" is where the user was in that file, "new" the first of one that was just made.
 *  Without one it stays where it is. */
export type Line = number | 'last' | 'new';

const LONGEST_SELECTED_QUERY = 120;

/** Of a conversation whose tabs have not been restored yet. */
const UNRESTORED: WorkbenchTabs = { tabs: [], activeTabId: '', explorerVisible: true, isLeft: true };

type ReferenceSourceName = OpenReferenceSourceInput extends infer Input
  ? Input extends unknown
    ? Omit<Input, 'sessionId'>
    : never
  : never;

interface Page extends PageState {
  readonly references: References;
  readonly files: OpenFiles;
}

/** The panel beside the chat, and what the rest of the window asks it to show. */
export class Workbench {
  readonly #app: Page;
  #restored: Promise<void> = Promise.resolve();
  readonly #restoring = new LatestRequest();
  /** Whose panel it is. Without its conversation, which knows the tabs, it has others. */
  #shown: { id: string; conversation: Presence } = { id: '', conversation: 'missing' };
  /** The user may have opened some while the conversation could not be loaded. */
  #hasOthers = false;
  /** What has happened to the tabs before they were there. */
  #early: Change[] = [];
  /** The user has shown or hidden the panel of a conversation that was still on its way. */
  #wish: { id: string; visible: boolean } | null = null;
  /** When the user last wanted to see something in a panel, by `performance.now()`. */
  #askedAt = -Infinity;
  /** Files that are on their way to their tabs, by tab. */
  readonly #reading = new Map<string, Promise<FileTab>>();

  constructor(app: Page) {
    this.#app = app;
    app.react(
      state => [
        workbenchId(state),
        workspaceRoot(state),
        workspaceName(state),
        state.currentConversation !== null,
        state.loadingSessionId,
      ],
      () => {
        this.#restored = this.#restore();
      },
    );
  }

  /** Resolves when the tabs of the open conversation can be changed. */
  get restored(): Promise<void> {
    return this.#restored;
  }

  /**
   * Changes the tabs of the open conversation, unless told of another, and has them stored with it. While they are being
   * restored it happens to them as soon as they are there, so `change` may be called twice.
   */
  readonly change = (change: Change, id = workbenchId(this.#app.get())) => {
    const { workbench = UNRESTORED } = this.#app.recordOf(id);
    if (workbench.isLeft && id === this.#shown.id) this.#early.push(change);
    const changed = change(workbench);
    if (changed !== workbench) this.#set(id, this.#passFocus(workbench, changed));
  };

  /** Who writes in a tab that closes goes on in the one that comes in its place. */
  #passFocus(before: WorkbenchTabs, changed: WorkbenchTabs): WorkbenchTabs {
    const { activeTabId: id, lineToShow } = before;
    const isClosed = !changed.tabs.some(tab => tab.id === id);
    const isAsked = changed.lineToShow !== undefined && changed.lineToShow !== lineToShow;
    // The agent has closed what it had shown, and something else than their text came in its place.
    const { covered } = changed;
    const isStillCovered = covered !== before.covered && covered?.tabId !== changed.activeTabId;
    if (!isClosed || isAsked || isStillCovered) return changed;
    // A file that was asked for may not have got the focus yet.
    const isAwaited = lineToShow?.tabId === id && !this.#app.window.hasGoneOn(lineToShow.askedAt);
    if (!isAwaited && !this.#app.window.isWritingIn(id)) return changed;
    this.noteAsked();
    return { ...changed, lineToShow: { tabId: changed.activeTabId, askedAt: this.#askedAt } };
  }

  /** Tells in the panel what went wrong in it. */
  fail(error: unknown, fallback: string, id = workbenchId(this.#app.get())) {
    this.change(workbench => ({ ...workbench, error: invokeErrorMessage(error, fallback) }), id);
  }

  /** Who takes the focus along goes on in the tab, as in a file where they left it. */
  readonly chooseTab = (id: string, { takesFocus }: { takesFocus: boolean }) => {
    if (takesFocus) this.noteAsked();
    const lineToShow = { tabId: id, askedAt: performance.now() };
    this.change(workbench => ({ ...chooseTab(workbench, id), ...(takesFocus && { lineToShow }) }));
  };

  /** The user wants to see something in a panel, and may write there once it is in view. */
  readonly noteAsked = () => void (this.#askedAt = performance.now());

  /** Who writes in a tab that closes wants to go on in what comes in its place. */
  readonly noteClosing = (ids: string[]) => {
    if (ids.some(this.#app.window.isWritingIn)) this.noteAsked();
  };

  /** Nobody has asked for what is shown next. */
  readonly forgetAsked = () => void (this.#askedAt = -Infinity);

  /** Whether what comes into view in a panel takes the focus: its user has asked for that, or has written in the tab in
   *  whose place it comes. The answer is meant for one of them alone. */
  readonly takesFocus = (): boolean => {
    const isAsked = !this.#app.window.hasGoneOn(this.#askedAt);
    if (isAsked) this.forgetAsked();
    return isAsked;
  };

  /** For the user; the agent shows it without taking the keyboard. */
  readonly showPanel = () => {
    this.noteAsked();
    this.setRightPaneVisible(true);
  };

  readonly setRightPaneVisible = (visible: boolean) => {
    this.#app.view.setRightPaneOpen(visible);
    const state = this.#app.get();
    const { currentConversation: conversation } = state;
    if (conversation) this.#app.changeConversation(conversation.id, withPanel(visible));
    else this.#wish = { id: workbenchId(state), visible };
  };

  /** A conversation that has just come, with its panel as the user has wished it meanwhile; null without a wish. */
  takeWish(conversation: Conversation): Conversation | null {
    const wish = this.#wish;
    this.#wish = null;
    if (wish?.id !== conversation.id) return null;
    return { ...conversation, ...withPanel(wish.visible)(conversation) };
  }

  readonly openFileInWorkbench = (path: string, { line }: { line?: Line } = {}): void => {
    const state = this.#app.get();
    const root = workspaceRoot(state);
    const relativePath = workspaceRelativeLinkPath(path, root);
    const named = line === undefined && !fileList(state).includes(relativePath) && parseNamedLine(path);
    if (named) return this.openFileInWorkbench(named.path, named);
    const externalPath = externalLinkPath(relativePath, root);
    const place = placeInFile(line);
    if (externalPath) void this.#openExternalFile(externalPath, place.line, place.askedAt);
    else if (relativePath && root)
      void this.openWorkspaceFile(relativePath, place.line, undefined, place.askedAt);
  };

  /** Follows a link in a document of the project, or in one from elsewhere. */
  readonly openLinkInDocument = (tab: FileTab, { path, line }: ResponseFileLink) => {
    const target = pathFromDocument(tab.externalPath ?? tab.preview.relativePath, path);
    if (tab.externalPath) return this.openFileInWorkbench(target, { line });
    const place = placeInFile(line);
    // It may come in place of the document. Who has read there reads on in another one, but writes in no text without having
    // asked for it.
    const fallback = opensInPreview(target) ? undefined : 'last';
    void this.openWorkspaceFile(target, place.line ?? fallback, tab, place.askedAt);
  };

  /** Shows the text of a command or a skill. */
  readonly openReferenceSourceFile = async (reference: ReferenceSourceName) => {
    const sessionId = this.#app.get().currentConversation?.id;
    if (!sessionId) return;
    const { line, askedAt } = placeInFile();
    try {
      const source = await this.#app.desktop.openReferenceSource({
        sessionId,
        ...reference,
      } as OpenReferenceSourceInput);
      if (!source.ok) this.#app.set({ errorText: source.error });
      else if (!this.#app.references.isCurrentConversationId(sessionId)) return;
      else if ('relativePath' in source)
        await this.openWorkspaceFile(source.relativePath, line, undefined, askedAt);
      else await this.#openExternalFile(source.externalPath, line, askedAt);
    } catch (error) {
      this.#app.showError(error, 'Failed to open the file.');
    }
  };

  /** What is selected in the page becomes the query, unless it is too much for one. */
  readonly searchForSelectedText = (selectedText: string) => {
    const text = selectedText.trim();
    this.searchInFiles(text.length <= LONGEST_SELECTED_QUERY && !/[\r\n]/.test(text) ? text : '');
  };

  readonly searchInFiles = (query: string) => {
    const workspace = this.#workspace();
    const askedAt = performance.now();
    this.#open(workbench => ({
      ...openFilesTab(workbench, workspace),
      searchRequest: { mode: 'contents', query, askedAt },
    }));
  };

  /** In the text of the file in view; false when there is none. */
  readonly searchInFile = (): boolean => {
    const workbench = currentWorkbench(this.#app.get());
    const file = workbench && activeTab(workbench);
    if (file?.kind !== 'file' || file.preview.binary) return false;
    const lineToShow = { tabId: file.id, isSearch: true, askedAt: performance.now() } as const;
    this.change(current => ({ ...changeTab(current, 'file', file.id, { mode: 'source' }), lineToShow }));
    return true;
  };

  /** Whoever leaves no text for it goes on in its search. */
  readonly openFiles = () => {
    const workspace = this.#workspace();
    const isWriting = this.#app.window.isWritingOutsidePanel();
    const searchRequest = { mode: 'names', query: '', askedAt: performance.now() } as const;
    this.#open(workbench => ({
      ...openFilesTab(workbench, workspace),
      ...(!isWriting && { searchRequest }),
    }));
  };

  /** Whoever leaves no text for them goes on in the commit's message. */
  readonly openChanges = () => {
    const workspace = this.#workspace();
    const isWriting = this.#app.window.isWritingOutsidePanel();
    const messageRequest = isWriting ? undefined : { askedAt: performance.now() };
    this.#open(workbench =>
      workspace.workspaceRoot ? { ...openTab(workbench, changesTab(workspace)), messageRequest } : workbench,
    );
  };

  readonly openTaskOutput = (task: BackgroundTaskSummary) =>
    this.#open(workbench => openTab(workbench, outputTab(task)));

  /** Begins a new one when none is given. */
  readonly openSideChat = (chat?: Pick<SideChatListEntry, 'id' | 'title'>) => {
    const tab = sideChatTab(chat?.id, chat?.title);
    this.#open(workbench => openTab(workbench, tab));
  };

  readonly createTerminal = async () => {
    const state = this.#app.get();
    const sessionId = state.currentConversation?.id;
    if (!sessionId || this.#app.recordOf(sessionId).workbench?.isCreatingTerminal) return;
    this.noteAsked();
    this.change(
      workbench => ({ ...workbench, error: undefined, isCreatingTerminal: true, newTerminalId: undefined }),
      sessionId,
    );
    try {
      const colorScheme = effectiveTheme(state) === 'light' ? 'light' : 'dark';
      const { terminal } = await this.#app.desktop.createTerminal({
        sessionId,
        placement: 'workbench',
        colorScheme,
      });
      this.change(
        workbench => ({ ...openTab(workbench, terminalTab(terminal)), newTerminalId: terminal.id }),
        sessionId,
      );
    } catch (error) {
      this.fail(error, 'Failed to create a terminal.', sessionId);
    }
    this.change(workbench => ({ ...workbench, isCreatingTerminal: false }), sessionId);
  };

  readonly onTerminalEvent = (event: TerminalEvent) => {
    if (event.type === 'exit') this.change(workbench => closeTab(workbench, `terminal:${event.id}`));
  };

  // ------------------------------------------------------------ deleting a side chat

  readonly askToDeleteSideChat = ({ id, title }: SideChatListEntry) => {
    const parent = this.#app.get().currentConversation?.id;
    if (parent) this.#app.set({ sideChatToDelete: { parent, id, title } });
  };

  readonly deleteSideChat = async () => {
    const { sideChatToDelete: chat } = this.#app.get();
    if (!chat || chat.pending) return;
    this.#app.set({ sideChatToDelete: { ...chat, pending: true } });
    try {
      await this.#app.desktop.deleteSideChat(chat.parent, chat.id);
    } catch (error) {
      this.#app.showError(error, 'Could not delete the side chat.');
    }
    this.#app.set({ sideChatToDelete: null });
  };

  // ------------------------------------------------------------ opening

  /** Shows the panel and opens one more tab in it. */
  #open(change: Change) {
    this.showPanel();
    this.change(change);
  }

  /** In the open workspace, unless told of another. */
  readonly openWorkspaceFile = (
    relativePath: string,
    line?: Line,
    workspace = this.#workspace(),
    askedAt = performance.now(),
  ) => {
    const { workspaceRoot } = workspace;
    const { desktop } = this.#app;
    const id = fileTabId(workspaceRoot, relativePath);
    const isEdited = this.#app.files.wasEdited(id);
    const read = async () => {
      const preview = await desktop.readWorkspaceFile({ workspaceRoot, relativePath, isEdited });
      return { ...fileTab(workspace, relativePath, preview), ...(isEdited && { isEdited }) };
    };
    // Documents and replies name folders, too.
    const openFolder = async () => {
      const entries = await desktop.listWorkspace({ workspaceRoot, relativePath }).catch(() => null);
      return entries && ((workbench: WorkbenchTabs) => showFolder(workbench, workspace, relativePath));
    };
    return this.#openFile(
      id,
      read,
      openFileTab,
      `Failed to open ${relativePath}.`,
      { line, askedAt },
      openFolder,
    );
  };

  #openExternalFile(externalPath: string, line?: Line, askedAt = performance.now()) {
    const path = withoutDetours(externalPath);
    const sessionId = this.#app.get().currentConversation?.id ?? '';
    const workspace = this.#workspace();
    const { workspaceRoot } = workspace;
    const { desktop } = this.#app;
    const read = async () => {
      const preview = await desktop.readReferenceFile({ sessionId, path });
      const relativePath = workspaceRelativeLinkPath(preview.path, workspaceRoot);
      if (externalLinkPath(relativePath, workspaceRoot)) return externalFileTab(preview);
      // "~" or a link has led back into the workspace.
      return fileTab(
        workspace,
        relativePath,
        await desktop.readWorkspaceFile({ workspaceRoot, relativePath }),
      );
    };
    return this.#openFile(externalFileTabId(path), read, openTab, 'Failed to open the file.', {
      line,
      askedAt,
    });
  }

  async #openFile(
    tabId: string,
    read: () => Promise<FileTab>,
    open: (workbench: WorkbenchTabs, tab: FileTab) => WorkbenchTabs,
    failure: string,
    { line, askedAt }: { line?: Line; askedAt: number },
    openFolder?: () => Promise<Change | null>,
  ) {
    const id = workbenchId(this.#app.get());
    // The file itself takes the focus, and not what the panel has shown before.
    this.setRightPaneVisible(true);
    this.change(workbench => ({ ...workbench, error: undefined }));
    const isOpen = currentWorkbench(this.#app.get())?.tabs.some(tab => tab.id === tabId);
    const { window } = this.#app;
    // A line that a link names is selected, and words that nobody has seen there would replace it.
    if (typeof line === 'string') window.awaitPlace(askedAt);
    let isShown = false;
    try {
      if (!isOpen && !this.#reading.has(tabId)) this.#reading.set(tabId, read());
      const tab = isOpen ? undefined : await this.#reading.get(tabId)!;
      const openId = tab?.id ?? tabId;
      const known = this.#app.recordOf(id).workbench?.tabs.find(({ id }) => id === openId);
      // Outside the workspace, nobody has told of changes.
      const isOutside = known?.kind === 'file' && known.externalPath !== undefined;
      const refusal = isOutside ? await this.#app.files.showDiskText(id, known, tab?.preview) : '';
      // Meanwhile the user may have gone on to another conversation.
      if (id !== workbenchId(this.#app.get())) return;
      this.change(workbench => {
        // What is open already may have unsaved text.
        const shown = (workbench.tabs.find(({ id }) => id === openId) ?? tab) as FileTab | undefined;
        // It was closed while it was read anew.
        if (!shown) return workbench;
        isShown = true;
        const opened = open(workbench, shown);
        if (line === undefined) return opened;
        if (line === 'last') return { ...opened, lineToShow: { tabId: openId, askedAt } };
        const lineToShow = { tabId: openId, line: line === 'new' ? 1 : line, askedAt };
        return { ...changeTab(opened, 'file', openId, { mode: 'source' }), lineToShow };
      });
      // A link in a document leads there, too, but lets nobody read it anew.
      if (refusal && refusal !== EXTERNAL_FILE_REFUSALS.unlinked) this.fail('', failure);
    } catch (error) {
      const change = await openFolder?.();
      if (id !== workbenchId(this.#app.get())) return;
      if (change) this.change(change);
      else this.fail(error, failure);
    } finally {
      this.#reading.delete(tabId);
      if (!isShown) window.loseAwaited(askedAt);
    }
  }

  #workspace(): Workspace {
    const state = this.#app.get();
    return { workspaceRoot: workspaceRoot(state), workspaceName: workspaceName(state) };
  }

  // ------------------------------------------------------------ restoring

  async #restore(): Promise<void> {
    const state = this.#app.get();
    const { currentConversation: conversation, loadingSessionId, workspaceVersion } = state;
    const id = workbenchId(state);
    const presence = conversation ? 'loaded' : loadingSessionId ? 'loading' : 'missing';
    if (id !== this.#shown.id || presence !== this.#shown.conversation) this.#leaveFor(id, presence);
    // The tabs of a conversation know their workspaces themselves.
    else if (currentWorkbench(state)) return;
    const isLatest = this.#restoring.begin();
    if (presence === 'loading') return;
    const stored = conversation?.workbench;
    const left = this.#app.recordOf(id).workbench?.tabs ?? [];
    const unsaved = unsavedFiles(left);
    // A terminal may have begun just after the user had left. It runs, so it has to be seen.
    const isKept = (tab: WorkbenchTab) =>
      hasUnsavedChanges(tab) || (this.#hasOthers ? tab.kind !== 'files' : tab.kind === 'terminal');
    const tabs = tabsToRestore(stored, this.#workspace(), left.filter(isKept));
    let failure: unknown;
    const terminals = tabs.some(({ kind }) => kind === 'terminal')
      ? await this.#app.desktop.listTerminals({ sessionId: id, placement: 'workbench' }).catch(error => {
          failure = error;
          return [];
        })
      : [];
    const restored = await Promise.all(
      tabs.map(async tab => {
        const terminal =
          tab.kind === 'terminal' ? terminals.find(({ id }) => id === tab.terminalId) : undefined;
        const isEdited = left.some(each => each.id === tab.id && each.kind === 'file' && each.isEdited);
        const preview =
          tab.kind === 'file' ? await this.#app.files.readStored(id, { ...tab, isEdited }) : undefined;
        return restoredTab(tab, { preview, terminal });
      }),
    );
    const lost = tabs.filter((_, index) => !restored[index]);
    const unreachable = await this.#unreachable(id, lost, failure === undefined);
    if (!isLatest()) return this.#restored;
    const { tabs: before = [], replacedFiles } = this.#app.recordOf(id).workbench ?? {};
    const error = failure ? invokeErrorMessage(failure, 'Failed to restore workbench tabs.') : undefined;
    // Its file may have another name by now.
    const active = restored[tabs.findIndex(tab => tab.id === stored?.activeTabId)];
    const storedNow = stored && active ? { ...stored, activeTabId: active.id } : stored;
    let workbench: WorkbenchTabs = {
      ...restoredWorkbench(storedNow, restored, before),
      ...{ replacedFiles, unreachable, error },
    };
    for (const tab of unsaved) {
      const read = restored.find(each => each?.id === tab.id) as FileTab | undefined;
      // One outside the workspace may only be out of reach.
      if (read || !tab.externalPath) workbench = takeFileRead(workbench, tab, read?.preview);
    }
    const early = this.#early.splice(0);
    for (const change of early) workbench = change(workbench);
    // Whoever only looks at it finds all as it was once that can be reached again.
    if (unreachable.length > 0 && early.length === 0) this.#app.changeRecord(id, { workbench });
    else this.#set(id, workbench);
    this.#hasOthers = presence === 'missing';
    // The files may have been read before they were changed.
    if (this.#app.get().workspaceVersion !== workspaceVersion) void this.#app.files.reload();
  }

  /** Of the tabs that could not be restored, those that may be there another time. */
  async #unreachable(sessionId: string, tabs: StoredWorkbenchTab[], areTerminalsKnown: boolean) {
    const roots = new Set(
      tabs.flatMap(tab => (tab.kind === 'file' && !tab.externalPath ? tab.workspaceRoot : [])),
    );
    const { desktop } = this.#app;
    const missing = new Set<string>();
    const away = new Set<StoredWorkbenchTab>();
    await Promise.all([
      ...[...roots].map(workspaceRoot =>
        desktop
          .listWorkspace({ workspaceRoot, relativePath: '' })
          .catch(() => void missing.add(workspaceRoot)),
      ),
      ...tabs.map(async tab => {
        if (tab.kind !== 'file' || !tab.externalPath) return;
        const reading = desktop.readReferenceFile({ sessionId, path: tab.externalPath });
        const refusal = await reading.then(() => '', invokeErrorMessage);
        if (!Object.values(EXTERNAL_FILE_REFUSALS).includes(refusal)) away.add(tab);
      }),
    ]);
    return tabs.filter(tab => {
      if (tab.kind === 'terminal') return !areTerminalsKnown;
      return away.has(tab) || (tab.kind === 'file' && !tab.externalPath && missing.has(tab.workspaceRoot));
    });
  }

  #leaveFor(id: string, conversation: Presence) {
    const { id: lastId } = this.#shown;
    const { workbench } = this.#app.recordOf(lastId);
    if (workbench) this.#app.changeRecord(lastId, { workbench: { ...workbench, isLeft: true } });
    this.#shown = { id, conversation };
    if (id === lastId) return;
    this.#early = [];
    this.#hasOthers = false;
  }

  #set(id: string, workbench: WorkbenchTabs) {
    this.#app.changeRecord(id, { workbench });
    if (workbench.isLeft) return;
    this.#app.changeConversation(id, ({ workbench: stored }) => ({
      workbench: shareUnchanged(stored, storedWorkbench(workbench, stored?.visible === true)),
    }));
  }
}

/** Of what a link leads to. Whoever works by keyboard would find the file many stops away. Whoever has pressed the mouse
 *  writes on in their message: the next word would replace the line. */
const placeInFile = (line?: Line): { line?: Line; askedAt: number } =>
  isPressedByKey() ? { line: line ?? 'last', askedAt: performance.now() } : { line, askedAt: -Infinity };

const withPanel =
  (visible: boolean) =>
  ({ workbench, workspaceRoot }: Conversation): Pick<Conversation, 'workbench'> => ({
    workbench: { ...(workbench ?? createDefaultWorkbenchState(workspaceRoot)), visible },
  });
