import type { BackgroundTaskSummary } from '../../protocol/backgroundTasks.ts';
import type { OpenReferenceSourceInput } from '../../protocol/desktopApi.ts';
import type { SideChatListEntry } from '../../protocol/sideChats.ts';
import type { AppStore } from './appStore.ts';
import { workspaceName, workspaceRoot } from './selectors.ts';
import { externalLinkPath, workspaceRelativeLinkPath } from './workspacePaths.ts';

const LONGEST_QUERY = 120;

type ReferenceSourceName = OpenReferenceSourceInput extends infer Input
  ? Input extends unknown
    ? Omit<Input, 'sessionId'>
    : never
  : never;

/** The panel beside the chat, and what the rest of the window asks it to show. */
export class Workbench {
  readonly #app: AppStore;

  constructor(app: AppStore) {
    this.#app = app;
  }

  readonly setRightPaneVisible = (visible: boolean) => {
    this.#app.view.setRightPaneOpen(visible);
    const { currentConversation: conversation } = this.#app.get();
    this.#app.changeConversation(conversation?.id ?? null, ({ workbench }) => ({
      workbench: {
        visible,
        activeTabId: workbench?.activeTabId ?? '',
        explorerVisible: workbench?.explorerVisible !== false,
        tabs: workbench?.tabs ?? [],
      },
    }));
  };

  readonly openFileInWorkbench = (path: string, { line }: { line?: number } = {}) => {
    const root = workspaceRoot(this.#app.get());
    const relativePath = workspaceRelativeLinkPath(path, root);
    const externalPath = externalLinkPath(relativePath, root);
    if (externalPath) this.#openFile({ relativePath: '', externalPath, line });
    else if (relativePath && root) this.#openFile({ relativePath, line });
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
      if (!source.ok) this.#app.set({ errorText: source.error });
      else if (!this.#app.references.isCurrentConversationId(sessionId)) return;
      else if ('relativePath' in source) this.openFileInWorkbench(source.relativePath);
      else this.#openFile({ relativePath: '', externalPath: source.externalPath });
    } catch (error) {
      this.#app.showError(error, 'Failed to open the file.');
    }
  };

  /** What is selected in the page becomes the query, unless it is too much for one. */
  readonly searchInFiles = (selectedText: string) => {
    const text = selectedText.trim();
    const query = text.length <= LONGEST_QUERY && !/[\r\n]/.test(text) ? text : '';
    this.setRightPaneVisible(true);
    this.#app.set({ searchRequest: { ...this.#request(), query } });
  };

  readonly openChanges = () => {
    this.setRightPaneVisible(true);
    this.#app.set({ changesRequest: this.#request() });
  };

  readonly openTaskOutput = ({ taskId, command, description }: BackgroundTaskSummary) => {
    const task = { taskId, command, ...(description && { description }) };
    this.#app.set({ outputRequest: { ...this.#request(), ...task } });
    this.setRightPaneVisible(true);
  };

  readonly openSideChat = (chat: SideChatListEntry) => {
    const parent = this.#app.get().currentConversation?.id;
    if (!parent) return;
    this.setRightPaneVisible(true);
    this.#app.set({ sideChatOpenRequest: { parent, chat: { ...chat } } });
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
      const { sideChatOpenRequest: shown } = this.#app.get();
      if (shown?.parent === chat.parent && shown.chat.id === chat.id)
        this.#app.set({ sideChatOpenRequest: null });
    } catch (error) {
      this.#app.showError(error, 'Could not delete the side chat.');
    }
    this.#app.set({ sideChatToDelete: null });
  };

  // ------------------------------------------------------------

  #openFile(file: { relativePath: string; externalPath?: string; line?: number }) {
    const state = this.#app.get();
    this.setRightPaneVisible(true);
    this.#app.set({
      openRequest: {
        ...this.#request(),
        workspaceRoot: workspaceRoot(state),
        workspaceName: workspaceName(state),
        ...file,
      },
    });
  }

  #request() {
    return { sessionId: this.#app.get().currentConversation?.id ?? '', nonce: Date.now() };
  }
}
