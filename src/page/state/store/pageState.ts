import type { DesktopBootstrap } from '../../../protocol/settings/backend.ts';
import type { OrvanteelDesktop } from '../../../protocol/bridge/desktopApi.ts';
import type { Off } from '../../../protocol/values/off.ts';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import type { ReadingPosition } from '../../kit/scrolling/readingPosition.ts';
import type { TranscriptRow } from '../../rows/types.ts';
import { withEntry, type AppShellState, type Conversation } from '../data/appState.ts';
import {
  activeRun,
  EMPTY_RECORD,
  type ActiveRun,
  type ConversationRecord,
  type RunChanges,
} from '../data/conversationRecord.ts';
import type { PageWindow } from './pageWindow.ts';
import {
  findRepositoryOfSession,
  nameOfWorkspace,
  repositoriesOf,
  workspaceName,
} from '../data/selectors.ts';
import { hasAlready, Store, type Drawing } from './store.ts';

/** What only the mounted page can tell or do. */
export interface ShellView {
  /** Null while there is no transcript. */
  captureReadingPosition(): ReadingPosition | null;
  /** As the conversation that opens has left it. */
  setRightPaneWanted(wanted: boolean): void;
  /** The user's wish, so also where there is no room for it beside the chat. */
  setRightPaneOpen(open: boolean): void;
  /** Also where there is no room for it beside the chat. */
  showOverview(): void;
  /** Closes the side pane that lies over the centre. */
  dismissOverlay(): void;
  /** Also right after what lay over it was told to go. */
  focusComposer(): void;
  /** The same, unless its user writes in the conversation: they will find that text again where they have left it. */
  leaveOtherTexts(): void;
}

const NO_VIEW: ShellView = {
  captureReadingPosition: () => null,
  setRightPaneWanted: () => {},
  setRightPaneOpen: () => {},
  showOverview: () => {},
  dismissOverlay: () => {},
  focusComposer: () => {},
  leaveOtherTexts: () => {},
};

/**
 * The state of the window with the changes that all its parts make, and what they reach the outside with. What a part
 * needs of others stands in an interface at its head, so that files import each other in one direction.
 */
export abstract class PageState extends Store<AppShellState> {
  readonly desktop: OrvanteelDesktop;
  readonly window: PageWindow;
  readonly view: ShellView = { ...NO_VIEW };

  constructor(state: AppShellState, desktop: OrvanteelDesktop, window: PageWindow) {
    super(state, window);
    this.desktop = desktop;
    this.window = window;
  }

  /** Reads the list of conversations anew. When runs end, what the user is being told stays. */
  abstract readonly refreshBootstrap: (options?: { keepsError?: boolean }) => Promise<void>;
  /** Unless told otherwise, it is newer than all that were asked for up to now. */
  abstract takeBootstrap(bootstrap: DesktopBootstrap): void;
  /** Makes it the shown conversation. */
  abstract showConversation(conversation: Conversation | null): void;

  /** What stands in the conversation's place or lies over it makes room. */
  uncoverConversation() {
    this.set({ pluginsOpen: false, rightMaximized: false });
    this.view.dismissOverlay();
  }

  /** Called by the parts of the page as they are mounted. */
  connectView(part: Partial<ShellView>): Off {
    const names = Object.keys(part) as (keyof ShellView)[];
    Object.assign(this.view, part);
    return () => {
      for (const name of names) {
        if (this.view[name] === part[name]) Object.assign(this.view, { [name]: NO_VIEW[name] });
      }
    };
  }

  /** With an id it stands only in that conversation, and goes with the next success there. */
  showError(error: unknown, fallback: string, conversationId?: string) {
    const errorText = invokeErrorMessage(error, fallback);
    if (conversationId) this.changeRecord(conversationId, { errorText });
    else this.set({ errorText });
  }

  signOut() {
    const { appState } = this.get();
    if (appState) this.set({ appState: { ...appState, auth: { signedIn: false } } });
  }

  // ------------------------------------------------------------ the shown conversation

  /** Does nothing when another one is shown. */
  changeConversation(id: string | null, change: (conversation: Conversation) => Partial<Conversation>) {
    const current = this.get().currentConversation;
    if (current?.id !== id) return;
    const changes = change(current);
    if (!hasAlready(current, changes)) this.setConversation({ ...current, ...changes });
  }

  protected setConversation(conversation: Conversation | null) {
    if (conversation) this.changeRecord(conversation.id, { committedRows: conversation.chat });
    this.set({ currentConversation: conversation });
  }

  // ------------------------------------------------------------ what is known of conversations

  recordOf(id: string): ConversationRecord {
    return this.get().conversations.get(id) ?? EMPTY_RECORD;
  }

  changeRecord(id: string, changes: Partial<ConversationRecord>, drawing?: Drawing) {
    const record = this.recordOf(id);
    if (hasAlready(record, changes)) return;
    const conversations = withEntry(this.get().conversations, id, { ...record, ...changes });
    this.set({ conversations }, drawing);
  }

  forgetRecord(id: string) {
    const { conversations, messageEdits } = this.get();
    this.set({
      conversations: withEntry(conversations, id, undefined),
      messageEdits: messageEdits.filter(({ sessionId }) => sessionId !== id),
    });
  }

  /** Undefined while nothing runs there. */
  runOf(id: string): ActiveRun | undefined {
    return activeRun(this.recordOf(id));
  }

  /** Does nothing while nothing runs there. */
  changeRun(id: string, changes: RunChanges) {
    const run = this.runOf(id);
    if (run) this.changeRecord(id, { run: { ...run, ...changes } as ActiveRun });
  }

  changeLiveRows(id: string, change: (rows: TranscriptRow[]) => TranscriptRow[], drawing?: Drawing) {
    const liveRows = change(this.recordOf(id).liveRows);
    this.changeRecord(id, { liveRows: liveRows.length > 0 ? liveRows : EMPTY_RECORD.liveRows }, drawing);
  }

  /** The transcript of finished turns, wherever the page keeps it. */
  setCommittedRows(id: string, committedRows: TranscriptRow[]) {
    this.changeRecord(id, { committedRows });
    this.changeConversation(id, () => ({ chat: committedRows }));
  }

  /** The name of the folder that a conversation works in, as the user knows it. */
  workspaceNameOf(id: string): string {
    const state = this.get();
    if (state.currentConversation?.id === id) return workspaceName(state);
    const repository = findRepositoryOfSession(repositoriesOf(state), id);
    const entry = repository?.sessions.find(session => session.id === id);
    return nameOfWorkspace(repository, entry, entry?.workspaceRoot ?? '');
  }
}
