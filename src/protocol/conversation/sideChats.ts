import type { ChatEvent } from './chatEvent.ts';
import type { ContextUsage } from './conversation.ts';
import type { CanonicalMessage, InlineImage, MessageReference, TabMention } from './messages.ts';
import type { ApprovedPlan } from './plans.ts';

/** A question or a reply of a side chat, as the user reads it. */
export interface SideMessage {
  role: 'user' | 'assistant';
  text: string;
  /** The user stopped the reply. */
  stopped?: true;
  /** ISO 8601. */
  completedAt?: string;
}

/** How full the context window is, for the model that it was measured with. */
export interface SideMeter {
  requestedModel: string;
  usage: ContextUsage;
}

/** What changes with every update of a running side chat. */
interface SideTurnState {
  running: boolean;
  meter?: SideMeter;
  error?: string;
}

/** A side chat as the page shows it. While a question is being answered, its reply is the last message. */
export interface SideTurnView extends SideTurnState {
  messages: SideMessage[];
  /** The finished turns with all that was done in them. */
  transcript: CanonicalMessage[];
  /** What happened in the running turn. */
  events?: ChatEvent[];
  /** The last question failed and can be sent again. */
  retryQuestion?: string;
}

/** What is new since the update before. A page that missed one loads the whole view again. */
export interface SideTurnLiveUpdate {
  /** The number of messages. */
  count: number;
  /** The last message keeps this many characters, and goes on with `text`. */
  from: number;
  text: string;
  state: SideTurnState;
  events: ChatEvent[];
  /** The position of the first of `events` among all of the turn. */
  eventsFrom: number;
}

/** Without any of `begun`, `live` and `deleted`, the turn has ended. */
export interface SideChatUpdate {
  /** The conversation that the side chat belongs to. */
  id: string;
  child: string;
  /** The agent works there, and nothing of that is told yet. */
  begun?: true;
  live?: SideTurnLiveUpdate;
  deleted?: true;
}

export interface SideChatListEntry {
  id: string;
  title: string;
  /** Milliseconds since the epoch. */
  activity: number;
}

/** The question that is sent again with another text. */
export interface SideChatEdit {
  /** Its position among the messages. */
  index: number;
  /** Its text when the user began to edit it. */
  original: string;
}

export interface SideChatAttachments {
  tabs?: TabMention[];
  references?: MessageReference[];
  images?: InlineImage[];
  approvedPlan?: ApprovedPlan;
}

/** The name under which a side chat's run asks for approvals and answers. */
export function sideRunId(parentId: string, sideChatId: string): string {
  return sideChatId === 'side-chat' ? `${parentId}-side` : `${parentId}-${sideChatId}`;
}

/** Whether a run belongs to the conversation or to one of its side chats. */
export function isRunOf(conversationId: string, runId: string | undefined): boolean {
  return runId === conversationId || Boolean(runId?.startsWith(`${conversationId}-side`));
}
