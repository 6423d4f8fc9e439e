import type { DesktopBootstrap, RepositoryGroup } from './backend.ts';
import type { ChatEvent } from './chatEvent.ts';
import type { ChatMode, DesktopSession } from './conversation.ts';
import type { InlineImage, MessageReference, TabMention } from './messages.ts';
import type { Off } from './off.ts';

export interface StartChatInput {
  sessionId: string;
  /** Comes back in the events of this run. */
  requestId: string;
  text: string;
  model?: string;
  mode?: ChatMode;
  images?: InlineImage[];
  /** Files and folders attached to the message; when left out, those stored with the conversation. */
  tabs?: TabMention[];
  references?: MessageReference[];
  /** ISO 8601. */
  submittedAt?: string;
  /** The page's name for this turn, kept with the message. */
  turnId?: string;
  /** The position of the user message that this one takes the place of. */
  replaceFromMessageIndex?: number;
}

export type RetryChatInput = Pick<
  StartChatInput,
  'sessionId' | 'requestId' | 'model' | 'mode' | 'submittedAt'
>;

export interface CreateSessionInput {
  /** The folder to work in: the project's own, or one of its git worktrees. */
  workspaceRoot: string;
  /** The project it belongs to, when that is another folder. */
  projectRoot?: string;
  /** Shown for a worktree. */
  workspaceName?: string;
  title?: string;
  model?: string;
  mode?: ChatMode;
}

export interface CreateWorktreeSessionInput extends Pick<CreateSessionInput, 'title' | 'model' | 'mode'> {
  projectRoot: string;
  /** The local branch that the new worktree starts from. */
  baseBranch: string;
}

/** What the page changes of a conversation by itself. */
export type SessionUiStatePatch = Partial<
  Pick<
    DesktopSession,
    | 'chat'
    | 'tabs'
    | 'workbench'
    | 'model'
    | 'mode'
    | 'images'
    | 'composerDraftText'
    | 'composerDraftReferences'
    | 'messageQueue'
    | 'contextUsage'
    | 'hasSummary'
    | 'editBatches'
    | 'lastSubmittedAt'
    | 'pinned'
    | 'archived'
    | 'unread'
    | 'empty'
  >
>;

/** The page's way to the main process: the global `orvanteelDesktop`. */
export interface OrvanteelDesktop {
  readonly platform: string;
  bootstrap(): Promise<DesktopBootstrap>;
  /** Asks for a folder; null when the user cancelled. */
  pickRepository(): Promise<RepositoryGroup | null>;
  createSession(input: CreateSessionInput): Promise<DesktopSession>;
  startChat(input: StartChatInput): Promise<{ ok: true }>;
  cancelRun(sessionId: string): Promise<{ ok: boolean }>;
  onChatEvent(fn: (event: ChatEvent) => void): Off;
}
