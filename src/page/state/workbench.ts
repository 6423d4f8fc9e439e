/*
 * Keeps the tabs of the panel for each conversation in two places: a record with everything,
 * passing things such as errors included, and the part that is stored with the conversation.
 * Opening something shows the panel at once, waits until the tabs are restored, and then changes
 * them, provided that the same conversation is still open. Changes of tabs go through `change`,
 * which hands a new workbench to `#set`; that writes the record and, unless the conversation was
 * left, the stored part. A change of conversation or workspace starts `#restore`, and only the
 * latest of its runs may write its result.
 */
import type { BackgroundTaskSummary } from '../../protocol/backgroundTasks.ts';
import type { OpenReferenceSourceInput } from '../../protocol/desktopApi.ts';
import type { SideChatListEntry } from '../../protocol/sideChats.ts';
import type { TerminalEvent } from '../../protocol/terminals.ts';
import { invokeErrorMessage } from '../kit/invokeErrorMessage.ts';
import { LatestRequest } from '../kit/LatestRequest.ts';
import type { OpenFiles } from './openFiles.ts';
import type { PageState } from './pageState.ts';
import type { References } from './references.ts';
import { currentWorkbench, effectiveTheme, workbenchId, workspaceName, workspaceRoot } from './selectors.ts';
import { shareUnchanged } from './shareUnchanged.ts';
import {
  changesTab,
  changeTab,
  chooseTab,
  closeTab,
  externalFileTab,
  externalFileTabId,
  fileTab,
  fileTabId,
  openFilesTab,
  openFileTab,
  openTab,
  outputTab,
  restoredTab,
  restoredWorkbench,
  sideChatTab,
  storedWorkbench,
  takeFileRead,
  tabsToRestore,
  terminalTab,
  unsavedFiles,
  type FileTab,
  type WorkbenchTabs,
  type Workspace,
} from './workbenchTabs.ts';
import { externalLinkPath, workspaceRelativeLinkPath } from './workspacePaths.ts';

/** The one where the keyboard goes on; "last" is where the user was in that file. Without one it stays where it is. */
type Line = number | 'last';

/**
 * In characters, after trimming: a selection of 120 still becomes the query, one of 121 opens an
 * empty search.
 */
const LONGEST_SELECTED_QUERY = 120;

/**
 * The conditional type takes the members of the union one by one. A plain `Omit` on the union
 * would keep only the keys that all of them share.
 */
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
  /** Whatever opens a tab waits for this, or the restored tabs would take its place. */
  #restored: Promise<void> = Promise.resolve();
  readonly #restoring = new LatestRequest();
  /**
   * The conversation whose tabs `#restore` turned to last; it tells leaving one from a mere change
   * of workspace.
   */
  #shownId = '';
  /** Files that are on their way to their tabs, by tab. */
  readonly #reading = new Map<string, Promise<FileTab>>();

  constructor(app: Page) {
    this.#app = app;
    app.react(
      state => [workbenchId(state), workspaceRoot(state), workspaceName(state)],
      () => {
        // The new promise takes the place of the old one, so whoever asks from now on waits for
        // this run.
        this.#restored = this.#restore();
      },
    );
  }

  /** Resolves when the tabs of the open conversation can be changed. */
  get restored(): Promise<void> {
    return this.#restored;
  }

  /** Changes the tabs of the open conversation, unless told of another, and has them stored with it. */
  readonly change = (
    change: (workbench: WorkbenchTabs) => WorkbenchTabs,
    id = workbenchId(this.#app.get()),
  ) => {
    const { workbench } = this.#app.recordOf(id);
    // Without a workbench in the record the change is dropped, which is why those who open
    // something wait for `restored` first.
    if (workbench) this.#set(id, change(workbench));
  };

  /** Tells in the panel what went wrong in it. */
  fail(error: unknown, fallback: string, id = workbenchId(this.#app.get())) {
    // Whoever fails after a wait passes the `id` that it began with, or the message would appear
    // in the conversation that is open by then.
    this.change(workbench => ({ ...workbench, error: invokeErrorMessage(error, fallback) }), id);
  }

  readonly chooseTab = (id: string) => {
    this.noteAsked();
    this.change(workbench => chooseTab(workbench, id));
  };

  /** The user wants to see something in a panel, and may write there once it is in view. */
  readonly noteAsked = () => this.#app.set({ panelAskedAt: performance.now() });

  /** For the user; the agent shows it without taking the keyboard. */
  readonly showPanel = () => {
    this.noteAsked();
    this.setRightPaneVisible(true);
  };

  readonly setRightPaneVisible = (visible: boolean) => {
    this.#app.view.setRightPaneOpen(visible);
    const { currentConversation: conversation } = this.#app.get();
    // A conversation that has stored nothing yet begins with no tabs and with the explorer shown;
    // only an explicit false hides it.
    this.#app.changeConversation(conversation?.id ?? null, ({ workbench }) => ({
      workbench: {
        visible,
        activeTabId: workbench?.activeTabId ?? '',
        explorerVisible: workbench?.explorerVisible !== false,
        tabs: workbench?.tabs ?? [],
      },
    }));
  };

  readonly openFileInWorkbench = (path: string, { line }: { line?: Line } = {}) => {
    const root = workspaceRoot(this.#app.get());
    const relativePath = workspaceRelativeLinkPath(path, root);
    const externalPath = externalLinkPath(relativePath, root);
    // With the root /project, /project/notes/x.txt is opened as notes/x.txt and /projects/x.txt as
    // an external file. /project itself gives neither path, so nothing opens and the panel stays
    // as it is.
    if (externalPath) void this.#openExternalFile(externalPath, line);
    else if (relativePath && root) void this.openWorkspaceFile(relativePath, line);
  };

  /** Shows the text of a command or a skill. */
  readonly openReferenceSourceFile = async (reference: ReferenceSourceName) => {
    const sessionId = this.#app.get().currentConversation?.id;
    if (!sessionId) return;
    try {
      const source = await this.#app.desktop.openReferenceSource({
        sessionId,
        ...reference,
      } as OpenReferenceSourceInput);
      // An error is told even if the user has gone on to another conversation, but the file is
      // opened only in the one that asked for it.
      if (!source.ok) this.#app.set({ errorText: source.error });
      else if (!this.#app.references.isCurrentConversationId(sessionId)) return;
      else if ('relativePath' in source) this.openFileInWorkbench(source.relativePath);
      else await this.#openExternalFile(source.externalPath);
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
    // The time makes a repeated search for the same words a new request.
    const askedAt = performance.now();
    void this.#open(workbench => ({
      ...openFilesTab(workbench, workspace),
      searchRequest: { mode: 'contents', query, askedAt },
    }));
  };

  readonly openFiles = () => {
    const workspace = this.#workspace();
    void this.#open(workbench => openFilesTab(workbench, workspace));
  };

  readonly openChanges = () => {
    const workspace = this.#workspace();
    // Without a workspace there are no changes to list; the panel is shown all the same, with its
    // tabs as they were.
    void this.#open(workbench =>
      workspace.workspaceRoot ? openTab(workbench, changesTab(workspace)) : workbench,
    );
  };

  readonly openTaskOutput = (task: BackgroundTaskSummary) =>
    void this.#open(workbench => openTab(workbench, outputTab(task)));

  /** Begins a new one when none is given. */
  readonly openSideChat = (chat?: Pick<SideChatListEntry, 'id' | 'title'>) =>
    void this.#open(workbench => openTab(workbench, sideChatTab(chat?.id, chat?.title)));

  readonly createTerminal = async () => {
    const state = this.#app.get();
    const sessionId = state.currentConversation?.id;
    // The mark in the record keeps a second click from starting another terminal while the first
    // is on its way.
    if (!sessionId || this.#app.recordOf(sessionId).workbench?.isCreatingTerminal) return;
    this.noteAsked();
    const note = (isCreatingTerminal: boolean) =>
      this.change(workbench => ({ ...workbench, isCreatingTerminal }), sessionId);
    this.change(workbench => ({ ...workbench, error: undefined }));
    note(true);
    try {
      const colorScheme = effectiveTheme(state) === 'light' ? 'light' : 'dark';
      const { terminal } = await this.#app.desktop.createTerminal({
        sessionId,
        placement: 'workbench',
        colorScheme,
      });
      // The terminal runs by now, so its tab goes to the conversation that asked, even if that was
      // left meanwhile. `#restore` picks it up from the record later.
      this.change(workbench => openTab(workbench, terminalTab(terminal)), sessionId);
    } catch (error) {
      this.fail(error, 'Failed to create a terminal.', sessionId);
    }
    note(false);
  };

  readonly onTerminalEvent = (event: TerminalEvent) => {
    // This reaches the open conversation only. For one that was left, `#restore` asks for the list
    // of terminals when the user comes back.
    if (event.type === 'exit') this.change(workbench => closeTab(workbench, `terminal:${event.id}`));
  };

  // ------------------------------------------------------------ deleting a side chat

  readonly askToDeleteSideChat = ({ id, title }: SideChatListEntry) => {
    const parent = this.#app.get().currentConversation?.id;
    if (parent) this.#app.set({ sideChatToDelete: { parent, id, title } });
  };

  readonly deleteSideChat = async () => {
    const { sideChatToDelete: chat } = this.#app.get();
    // While a deletion is under way, a second confirmation does nothing.
    if (!chat || chat.pending) return;
    this.#app.set({ sideChatToDelete: { ...chat, pending: true } });
    try {
      await this.#app.desktop.deleteSideChat(chat.parent, chat.id);
    } catch (error) {
      this.#app.showError(error, 'Could not delete the side chat.');
    }
    // The question goes away after a failure too; to try again, the user has to ask anew.
    this.#app.set({ sideChatToDelete: null });
  };

  // ------------------------------------------------------------ opening

  /** Shows the panel and, once its tabs are there, opens one more. */
  async #open(change: (workbench: WorkbenchTabs) => WorkbenchTabs) {
    const id = workbenchId(this.#app.get());
    this.showPanel();
    await this.#restored;
    // The change was meant for the conversation where it was asked for, so it is dropped if
    // another is open after the wait.
    if (id === workbenchId(this.#app.get())) this.change(change);
  }

  /** In the open workspace, unless told of another. */
  readonly openWorkspaceFile = (relativePath: string, line?: Line, workspace = this.#workspace()) => {
    const { workspaceRoot } = workspace;
    // A function, so that `#openFile` reads only when the file has no tab yet and isn't being read
    // already.
    const read = async () =>
      fileTab(
        workspace,
        relativePath,
        await this.#app.desktop.readWorkspaceFile({ workspaceRoot, relativePath }),
      );
    const id = fileTabId(workspaceRoot, relativePath);
    return this.#openFile(id, read, openFileTab, `Failed to open ${relativePath}.`, line);
  };

  #openExternalFile(path: string, line?: Line) {
    const sessionId = this.#app.get().currentConversation?.id ?? '';
    const read = async () =>
      externalFileTab(path, await this.#app.desktop.readReferenceFile({ sessionId, path }));
    return this.#openFile(externalFileTabId(path), read, openTab, 'Failed to open the file.', line);
  }

  /**
   * Shared by files inside and outside the workspace, which differ in how they are read and how
   * their tab is opened. The conversation and the time are noted before the first wait, since both
   * may be different after it.
   */
  async #openFile(
    tabId: string,
    read: () => Promise<FileTab>,
    open: (workbench: WorkbenchTabs, tab: FileTab) => WorkbenchTabs,
    failure: string,
    line: Line | undefined,
  ) {
    const id = workbenchId(this.#app.get());
    const askedAt = performance.now();
    this.showPanel();
    await this.#restored;
    this.change(workbench => ({ ...workbench, error: undefined }), id);
    // Looked up after the restoration, as the file may be among the restored tabs. A file with a
    // tab isn't read again; its tab is passed to `open` as it stands.
    const known = this.#app.recordOf(id).workbench?.tabs.find(tab => tab.id === tabId) as FileTab | undefined;
    try {
      // Two quick clicks on one file share a single read.
      if (!known && !this.#reading.has(tabId)) this.#reading.set(tabId, read());
      const tab = known ?? (await this.#reading.get(tabId)!);
      // Meanwhile the user may have gone on to another conversation.
      if (id !== workbenchId(this.#app.get())) return;
      this.change(workbench => {
        const opened = open(workbench, tab);
        if (line === undefined) return opened;
        if (line === 'last') return { ...opened, lineToShow: { tabId, askedAt } };
        const lineToShow = { tabId, line, askedAt };
        return { ...changeTab(opened, 'file', tabId, { mode: 'source' }), lineToShow };
      });
    } catch (error) {
      if (id === workbenchId(this.#app.get())) this.fail(error, failure);
    } finally {
      // Removed after a failure as well, or every later attempt would get the same failed promise.
      this.#reading.delete(tabId);
    }
  }

  #workspace(): Workspace {
    const state = this.#app.get();
    return { workspaceRoot: workspaceRoot(state), workspaceName: workspaceName(state) };
  }

  // ------------------------------------------------------------ restoring

  async #restore() {
    const state = this.#app.get();
    const { currentConversation: conversation, loadingSessionId } = state;
    const id = workbenchId(state);
    if (id !== this.#shownId) {
      const { workbench } = this.#app.recordOf(this.#shownId);
      // Written straight to the record: from here on, changes to that workbench no longer reach
      // what is stored with its conversation.
      if (workbench) this.#app.changeRecord(this.#shownId, { workbench: { ...workbench, isLeft: true } });
      this.#shownId = id;
    }
    // The tabs of a conversation know their workspaces themselves.
    else if (currentWorkbench(state)) return;
    // Begun before the return below, so that a run for the previous conversation is out of date
    // even while this one is still loading.
    const isLatest = this.#restoring.begin();
    if (!conversation && loadingSessionId) return;
    const stored = conversation?.workbench;
    // What an earlier visit has left in the record. Its unsaved files and its terminals are
    // restored along with the stored tabs.
    const left = this.#app.recordOf(id).workbench?.tabs ?? [];
    const unsaved = unsavedFiles(left);
    // A terminal may have begun just after the user had left. It runs, so it has to be seen.
    const terminalTabs = left.filter(({ kind }) => kind === 'terminal');
    const tabs = tabsToRestore(stored, this.#workspace(), [...terminalTabs, ...unsaved]);
    let failure: unknown;
    // The list is asked for only if there is a terminal among the tabs. If that fails, it counts
    // as empty, and the other tabs still come back.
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
        const preview = tab.kind === 'file' ? await this.#app.files.read(id, tab) : undefined;
        return restoredTab(tab, { preview, terminal });
      }),
    );
    // Another run may have begun during the reads, and its result must not be overwritten by this
    // older one.
    if (!isLatest()) return;
    // Read anew, since tabs may have been added to the record during the waits.
    const before = this.#app.recordOf(id).workbench?.tabs ?? [];
    this.#set(id, restoredWorkbench(stored, restored, before));
    // Told only now: `#set` has just replaced the workbench, and an earlier message would have
    // gone with it.
    if (failure) this.fail(failure, 'Failed to restore workbench tabs.');
    // Each unsaved file is compared with what was just read for it. This needs the restored
    // workbench in place, because `change` works on the record.
    this.change(
      workbench =>
        unsaved.reduce((checked, tab) => {
          const read = restored.find(each => each?.id === tab.id) as FileTab | undefined;
          // Why a file outside the workspace can't be read, nobody knows here.
          return read || !tab.externalPath ? takeFileRead(checked, tab, read?.preview) : checked;
        }, workbench),
      id,
    );
  }

  #set(id: string, workbench: WorkbenchTabs) {
    this.#app.changeRecord(id, { workbench });
    if (workbench.isLeft) return;
    // Whether the panel is visible is taken from what was stored before, so a change of tabs
    // neither opens nor closes it. Parts that are equal keep their identity, so that a change
    // which alters nothing stored doesn't look like one.
    this.#app.changeConversation(id, ({ workbench: stored }) => ({
      workbench: shareUnchanged(stored, storedWorkbench(workbench, stored?.visible === true)),
    }));
  }
}
