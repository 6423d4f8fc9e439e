import type { DesktopBootstrap } from '../../../protocol/settings/backend.ts';
import type { DesktopSession } from '../../../protocol/conversation/conversation.ts';
import type { InlineImage } from '../../../protocol/conversation/messages.ts';
import type { ApprovalPrompt } from '../../../protocol/conversation/prompts.ts';
import type { SlashCatalog } from '../../../protocol/settings/settingsRequests.ts';
import type { SideChatListEntry } from '../../../protocol/conversation/sideChats.ts';
import type { FilePreview, WorkspaceEntry } from '../../../protocol/workspace/workspaceFiles.ts';
import type {
  ComposerInsertRequest,
  ComposerRestoreRequest,
  ModelValue,
  QueuedMessage,
  TranscriptRow,
} from '../../rows/types.ts';
import type { ConversationRecord, EditDraft } from './conversationRecord.ts';
import type { PluginPageRequest } from './pluginCommands.ts';
import type { ReadingPosition } from '../../kit/scrolling/readingPosition.ts';

/** A loaded conversation. What the main process keeps for the page without looking into it has its types here. */
export type Conversation = Omit<DesktopSession, 'chat' | 'messageQueue'> & {
  chat: TranscriptRow[];
  messageQueue: QueuedMessage[];
};

/** What the main process has sent: its rows and queue are as this page has stored them. */
export function conversationOf(session: DesktopSession): Conversation {
  return session as unknown as Conversation;
}

export type ThemePreference = 'slate' | 'ocean' | 'light' | 'auto';
export type ChatTheme = Exclude<ThemePreference, 'auto'>;
export type TextSize = 'small' | 'medium' | 'large';

export interface Closing {
  /** Only tabs close, not what they belong to. */
  isForTabs?: boolean;
  unsavedFiles: UnsavedFile[];
  saving?: boolean;
  /** Why these files couldn't be saved. */
  error?: string;
}

export interface UnsavedFile {
  /** Of the panel that it is open in. */
  workbenchId: string;
  tabId: string;
  title: string;
  /** From its project on. */
  path: string;
}

/** A file that was changed on the disk while its user was writing in it, too. */
export interface OvertakenFile extends Omit<UnsavedFile, 'path'> {
  onDisk: FilePreview;
}

/** A change of a sent message that the user has begun. */
export interface MessageEdit {
  /** In a side chat, the key of that. */
  sessionId: string;
  /** The message's row. */
  messageId: string;
  turnId: string;
  /** At most one in each conversation has its editor open. */
  isOpen: boolean;
  /** What was written when the editor went out of view, or what couldn't be sent. */
  draft?: EditDraft;
  /** The main process keeps it too, among the messages that were not sent. */
  isUnsent?: true;
}

/**
 * All that the window shows. Every change makes a new record, in which whatever didn't change is the same object.
 */
export interface AppShellState {
  /** Null until the main process has answered for the first time. */
  appState: DesktopBootstrap | null;
  bootstrapping: boolean;
  /** What went wrong, unless it belongs to a conversation. */
  errorText: string;

  // ------------------------------------------------------------ selection
  selectedRepositoryId: string;
  selectedConversationId: string;
  expandedRepositoryIds: ReadonlySet<string>;
  loadingSessionId: string;
  /** The selected conversation, once it is loaded. */
  currentConversation: Conversation | null;
  addingRepository: boolean;
  /** The browser has the turn. */
  signingIn: boolean;
  creatingWorktree: boolean;
  /** The project whose new conversation is about to take the place of the shown one. */
  creatingConversationIn: string;
  /** The next message begins a conversation in a new worktree. */
  newWorktreeChoice: { repositoryId: string; baseBranch: string } | null;
  readingPositions: ReadonlyMap<string, ReadingPosition>;

  // ------------------------------------------------------------ what belongs to the selection
  /** The top folder's. */
  workspaceEntries: WorkspaceEntry[];
  workspaceFilePaths: string[];
  slashCatalog: SlashCatalog;
  sideChatList: { parent: string; entries: SideChatListEntry[] };

  // ------------------------------------------------------------ conversations
  /** By id, those in the background too. Runs of side chats have their rows here under ids of their own. */
  conversations: ReadonlyMap<string, ConversationRecord>;
  /** Where the agent works in a side chat, by the names of the runs: the ids of the conversations. */
  sideRuns: ReadonlyMap<string, string>;
  /** Open questions for consent, by approval id. */
  openApprovals: ReadonlyMap<string, ApprovalPrompt>;
  messageEdits: readonly MessageEdit[];

  // ------------------------------------------------------------ composer
  composerImages: InlineImage[];
  composerRestoreRequest: ComposerRestoreRequest | null;
  /** What the draft has got from elsewhere, until the composer has it too. */
  composerInsertRequests: ComposerInsertRequest[];
  /** The queued message that goes next, whatever its place. */
  queueSendNowPendingId: string;

  // ------------------------------------------------------------ panels and dialogs
  /** The panel beside the chat can be seen now. */
  rightPaneShown: boolean;
  rightMaximized: boolean;
  overviewWanted: boolean;
  bottomPanelMounted: boolean;
  pluginsOpen: boolean;
  pluginsRequest: PluginPageRequest | null;
  /** How often the plugins page has been opened. Each time it begins anew. */
  pluginsOpenings: number;
  settingsOpen: boolean;
  settingsTabRequest: { nonce: number; tab: string } | null;
  quickOpenOpen: boolean;
  /** Another number whenever the files of the workspace may have changed. */
  workspaceVersion: number;
  /** The same for whoever reads all changes of the repository, which takes longer: it is raised less often while many files
   *  are written. */
  changesVersion: number;
  /** What the user wants to close, though files in it aren't saved. */
  closing: Closing | null;
  /** Its user wants to save it, and decides which text stays. */
  overtakenFile: OvertakenFile | null;
  sideChatToDelete: { parent: string; id: string; title: string; pending?: boolean } | null;
  /** The conversation whose remote control waits for the user's word. */
  remoteControlPrompt: { id: string; title: string; pending?: boolean } | null;

  // ------------------------------------------------------------ preferences
  /** The model last chosen in any composer. */
  preferredModel: ModelValue;
  /** By a model's id, the value last chosen for it, with its options. */
  modelConfigsByBase: Readonly<Record<string, ModelValue>>;
  themePreference: ThemePreference;
  systemPrefersDark: boolean;
  textSize: TextSize;
}

export const initialState: AppShellState = {
  appState: null,
  bootstrapping: false,
  errorText: '',
  selectedRepositoryId: '',
  selectedConversationId: '',
  expandedRepositoryIds: new Set(),
  loadingSessionId: '',
  currentConversation: null,
  addingRepository: false,
  signingIn: false,
  creatingWorktree: false,
  creatingConversationIn: '',
  newWorktreeChoice: null,
  readingPositions: new Map(),
  workspaceEntries: [],
  workspaceFilePaths: [],
  slashCatalog: { commands: [], skills: [] },
  sideChatList: { parent: '', entries: [] },
  conversations: new Map(),
  sideRuns: new Map(),
  openApprovals: new Map(),
  messageEdits: [],
  composerImages: [],
  composerRestoreRequest: null,
  composerInsertRequests: [],
  queueSendNowPendingId: '',
  rightPaneShown: false,
  rightMaximized: false,
  overviewWanted: false,
  bottomPanelMounted: false,
  pluginsOpen: false,
  pluginsRequest: null,
  pluginsOpenings: 0,
  settingsOpen: false,
  settingsTabRequest: null,
  quickOpenOpen: false,
  workspaceVersion: 0,
  changesVersion: 0,
  closing: null,
  overtakenFile: null,
  sideChatToDelete: null,
  remoteControlPrompt: null,
  preferredModel: '',
  modelConfigsByBase: {},
  themePreference: 'auto',
  systemPrefersDark: true,
  textSize: 'medium',
};

// Changes to sets and maps, which give back the same object when there is nothing to change.

export function withMember<Member>(
  set: ReadonlySet<Member>,
  member: Member,
  isMember = true,
): ReadonlySet<Member> {
  if (set.has(member) === isMember) return set;
  const changed = new Set(set);
  if (isMember) changed.add(member);
  else changed.delete(member);
  return changed;
}

/** Without a value, the entry goes. */
export function withEntry<Key, Value>(
  map: ReadonlyMap<Key, Value>,
  key: Key,
  value: Value | undefined,
): ReadonlyMap<Key, Value> {
  if (map.get(key) === value && map.has(key) === (value !== undefined)) return map;
  const changed = new Map(map);
  if (value === undefined) changed.delete(key);
  else changed.set(key, value);
  return changed;
}
