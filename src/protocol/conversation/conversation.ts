import type { CanonicalMessage, InlineImage, MessageReference, TabMention } from './messages.ts';
import type { ApprovedPlan } from './plans.ts';
import type { WorkbenchState } from '../workspace/workbench.ts';

/** How the agent may work, in the order in which the composer offers it. */
export const CHAT_MODES = ['agent', 'plan', 'ask'] as const;
export type ChatMode = (typeof CHAT_MODES)[number];

export const isChatMode = (value: unknown): value is ChatMode =>
  (CHAT_MODES as readonly unknown[]).includes(value);

export const normalizeMode = (value: unknown): ChatMode => (isChatMode(value) ? value : 'agent');

/** How full the model's context window is, and what the conversation has used so far. */
export interface ContextUsage {
  usedTokens: number;
  promptTokens?: number;
  completionTokens?: number;
  totalTokens?: number;
  sessionTotalTokens?: number;
  totalCostUsd?: number;
  textTokens?: number;
  imageTokens?: number;
  imageCount?: number;
  messageCount: number;
  maxTokens?: number;
  model: string | null;
  source: 'provider';
}

/** A row of the page's transcript. The main process stores rows without looking into them, but for pictures. */
export interface StoredTranscriptRow {
  type: string;
  [key: string]: unknown;
}

/** A message waiting to be sent; the page's own, stored as it is, but for pictures. */
interface StoredQueuedMessage {
  images?: InlineImage[];
  [key: string]: unknown;
}

/** A message of the user's, from the composer to the turn that answers it, and back should it never get there. */
export interface SentMessage {
  /** The same as that of the queued message it was. */
  id?: string;
  text: string;
  images: InlineImage[];
  /** Files and folders attached to it. */
  tabs: TabMention[];
  references: MessageReference[];
  /** The plan that it approves. */
  approvedPlan?: ApprovedPlan;
  model?: string;
  mode?: ChatMode;
  /** ISO 8601; later than that of the message before it. */
  submittedAt?: string;
  /** The page's name for the turn, kept with the message. */
  turnId?: string;
  /** That of the run which is to answer it; missing when none was asked for. */
  requestId?: string;
  /** The position of the user message that this one takes the place of. */
  replaceFromMessageIndex?: number;
}

/** Why a turn has failed that is part of the history. */
export interface TurnFailure {
  message: string;
  /** The service can be asked for the answer once more. */
  retryable: boolean;
  statusCode?: number;
}

export const NOT_SIGNED_IN = 'Not authenticated. Sign in first.';
export const SESSION_EXPIRED = 'Session expired. Sign in again to continue.';
export const OTHER_ACCOUNT =
  'This was begun with another account. Try again to go on with the one that is signed in now.';

/**
 * Nobody is signed in, or the service no longer knows who is asking. Of a refused request only the text arrives, and only
 * the application's own sentences count: whatever else has failed may speak of "401", too.
 */
export function isAuthFailure({ message, statusCode }: { message: string; statusCode?: number }): boolean {
  return statusCode === 401 || message === NOT_SIGNED_IN || message === SESSION_EXPIRED;
}

/** A conversation as the main process and the page exchange it. Times are ISO 8601 texts in UTC. */
export interface DesktopSession {
  id: string;
  /** The folder that the agent works in: the project folder or one of its git worktrees. */
  workspaceRoot: string;
  projectRoot: string;
  workspaceKind: 'local' | 'worktree';
  workspaceName?: string;
  title: string;
  model: string;
  codexConnection?: string;
  orvanteelGoogle?: boolean;
  mode: ChatMode;
  /** Tools run without confirmation in this conversation. */
  yolo: boolean;
  createdAt: string;
  updatedAt: string;
  lastSubmittedAt?: string;
  legacyRecencyAt?: string;
  messages: CanonicalMessage[];
  chat: StoredTranscriptRow[];
  /** Files and folders attached to the draft; the tabs of the panel are those of `workbench`. */
  tabs: TabMention[];
  workbench?: WorkbenchState;
  images: InlineImage[];
  composerDraftText: string;
  composerDraftReferences: MessageReference[];
  messageQueue: StoredQueuedMessage[];
  /** Sent, but never part of the history. They go back to the user when the conversation is shown. */
  unsentMessages?: SentMessage[];
  /** That of the last turn, until another begins or the user has seen enough of it. */
  turnFailure?: TurnFailure | null;
  /** What a reply had said until it failed or the application ended. What follows, unless it is another try, takes it into the history. */
  brokenReply?: string;
  contextUsage: ContextUsage | null;
  /** The model has made a summary of the history's beginning, which stands in its place. */
  hasSummary?: boolean;
  /** Nothing fills it any more; old conversations keep theirs. */
  editBatches: unknown[];
  pinned?: boolean;
  archived: boolean;
  unread: boolean;
  empty?: boolean;
  /** False only for a new conversation that has not been saved yet. */
  persisted: boolean;
  /** The stored history ends inside a turn that never finished. */
  interrupted: boolean;
}

/** One entry of the sidebar. It has nothing to do with summaries of the history. */
export interface DesktopSessionSummary {
  id: string;
  title: string;
  workspaceRoot: string;
  projectRoot: string;
  workspaceKind: 'local' | 'worktree';
  workspaceName?: string;
  model: string;
  mode: ChatMode;
  yolo: boolean;
  pinned: boolean;
  archived: boolean;
  unread: boolean;
  empty: boolean;
  createdAt: string;
  updatedAt: string;
  lastSubmittedAt?: string;
  legacyRecencyAt?: string;
  messageCount: number;
  draft?: true;
  draftPreview?: string;
}

/** Also names those fields that are undefined, so that whoever makes an entry forgets none. */
export type WholeSessionSummary = {
  [Field in keyof Required<DesktopSessionSummary>]: DesktopSessionSummary[Field];
};
