import type { CanonicalMessage } from './messages.ts';
import type { ChatMode, ContextUsage, DesktopSession, SentMessage } from './conversation.ts';
import type { QuestionAnswers } from './prompts.ts';
import type {
  FileEditLine,
  FileEditPreview,
  FileEditProgress,
  ToolActivity,
  ToolResultEnvelope,
} from './toolCalls.ts';

/** How far a sign-in to an MCP server has come. */
export type McpAuthPhase = 'opening' | 'waiting' | 'connected' | 'canceled' | 'failed';

/** Why the service refuses a turn; kept as received, so any field may be missing. */
export type LimitPayload = {
  /** "manual_models_paid_only", "subscription_expired", "paid_limit" or another. */
  kind?: string;
  title?: string;
  message?: string;
  note?: string;
  plans?: { id: string; name: string; priceUsd?: number }[];
};

/**
 * What happens in a run, pushed to the page in order. A page that opens while it goes on hears the earlier events too:
 * `toldAt` is when they happened, in milliseconds, and `submission` what an earlier page has sent to begin the run.
 */
export type ChatEvent = { sessionId: string; toldAt?: number } & (
  | {
      type: 'run_started';
      requestId: string;
      continuation?: true;
      submission?: SentMessage;
      /** Stored with the conversation, in place of what was stored before. */
      model?: string;
      mode?: ChatMode;
    }
  /** `interrupted`: because the application ends, not because the turn was over or the user wanted it. */
  | { type: 'run_stopped'; requestId: string; interrupted?: true }
  | {
      type: 'user_message';
      message: CanonicalMessage;
      messageIndex: number;
      replaceFromMessageIndex?: number;
    }
  | { type: 'token'; delta: string }
  | { type: 'reasoning'; delta: string; done: boolean }
  | { type: 'retry_reset' }
  | { type: 'history_append'; message: CanonicalMessage }
  | { type: 'history_replace'; messages: CanonicalMessage[]; reason: 'backend' | 'summary' | 'reset' }
  | { type: 'status'; message: string; id?: 'summary' | 'mcp'; persist?: true; loading?: boolean }
  | {
      type: 'tool_request';
      /** Names the call for good: some models use the ids of their calls again. */
      callKey: string;
      toolId: string;
      toolCallId: string;
      tool: string;
      args: any;
      assistantText?: string;
      assistantTextStreamed?: boolean;
    }
  | {
      type: 'tool_result';
      callKey: string;
      toolId: string;
      toolCallId: string;
      tool: string;
      args: any;
      result?: ToolResultEnvelope;
      error?: string;
    }
  | { type: 'tool_activity'; activity: ToolActivity }
  | { type: 'file_edit_progress'; progress: FileEditProgress }
  | {
      type: 'file_edit';
      callKey: string;
      toolId: string;
      tool: string;
      preview: FileEditPreview;
      lines: FileEditLine[];
    }
  | { type: 'context_usage'; requestId: string; usage: ContextUsage }
  /** The messages of the running turn are about to go: the page stores what it shows of them. */
  | { type: 'summary_coming' }
  /** Of a summary that the user has asked for; `failure` is for a window that hasn't. */
  | { type: 'summarizing'; isUnderWay: boolean; failure?: string }
  | {
      type: 'summary';
      message?: CanonicalMessage;
      session: DesktopSession;
      reason?: string;
      model?: string;
      loading: boolean;
    }
  | { type: 'limit'; payload: LimitPayload; rollback: boolean }
  | { type: 'error'; message: string; retryable?: boolean; statusCode?: number; rollback: boolean }
  | { type: 'assistant_message'; message: CanonicalMessage; usage?: unknown; model?: string }
  | { type: 'complete'; requestId?: string; session: DesktopSession; usage?: unknown; model?: string }
  | { type: 'session_meta'; meta: Record<string, unknown>; expectedTitle?: string }
  | { type: 'mcp_auth_progress'; approvalId: string; phase: McpAuthPhase }
  | { type: 'question_closed'; approvalId: string }
  | { type: 'prompt_answered'; approvalId: string; answer: { approved: boolean } | QuestionAnswers }
  | { type: 'plan_decided'; planId: string; approved: boolean }
);

interface EventUse {
  /**
   * What a window hears that opens during the turn: every such event, only the latest one until another follows, or
   * nothing, because the conversation tells it when it is loaded. "first" is the event that the others follow.
   */
  retold: 'first' | 'every' | 'latest' | 'never';
  /** Rows of the running turn are made from it, in a conversation and in a side chat. */
  drawn: boolean;
  /** It tells of a prompt. The window keeps those of side chats with all others. */
  ofPrompt: boolean;
}

/** Where each event goes besides the open window and the dashboard. */
export const EVENT_USES = {
  run_started: { retold: 'first', drawn: true, ofPrompt: false },
  run_stopped: { retold: 'never', drawn: false, ofPrompt: false },
  user_message: { retold: 'every', drawn: false, ofPrompt: false },
  token: { retold: 'every', drawn: true, ofPrompt: false },
  reasoning: { retold: 'every', drawn: true, ofPrompt: false },
  retry_reset: { retold: 'every', drawn: true, ofPrompt: false },
  history_append: { retold: 'never', drawn: false, ofPrompt: false },
  history_replace: { retold: 'never', drawn: false, ofPrompt: false },
  status: { retold: 'every', drawn: true, ofPrompt: false },
  tool_request: { retold: 'every', drawn: true, ofPrompt: false },
  tool_result: { retold: 'every', drawn: true, ofPrompt: false },
  tool_activity: { retold: 'every', drawn: true, ofPrompt: false },
  file_edit_progress: { retold: 'latest', drawn: true, ofPrompt: false },
  file_edit: { retold: 'every', drawn: true, ofPrompt: false },
  context_usage: { retold: 'every', drawn: false, ofPrompt: false },
  summary_coming: { retold: 'never', drawn: false, ofPrompt: false },
  summarizing: { retold: 'never', drawn: false, ofPrompt: false },
  summary: { retold: 'never', drawn: false, ofPrompt: false },
  limit: { retold: 'every', drawn: false, ofPrompt: false },
  error: { retold: 'every', drawn: false, ofPrompt: false },
  assistant_message: { retold: 'every', drawn: true, ofPrompt: false },
  complete: { retold: 'every', drawn: false, ofPrompt: false },
  session_meta: { retold: 'never', drawn: false, ofPrompt: false },
  mcp_auth_progress: { retold: 'never', drawn: false, ofPrompt: true },
  question_closed: { retold: 'never', drawn: false, ofPrompt: true },
  prompt_answered: { retold: 'never', drawn: false, ofPrompt: false },
  plan_decided: { retold: 'never', drawn: false, ofPrompt: false },
} as const satisfies Record<ChatEvent['type'], EventUse>;

type EventUses = typeof EVENT_USES;
type DrawnType = {
  [Type in keyof EventUses]: EventUses[Type]['drawn'] extends true ? Type : never;
}[keyof EventUses];

export type DrawnEvent = Extract<ChatEvent, { type: DrawnType }>;

export const isDrawn = (event: ChatEvent): event is DrawnEvent => EVENT_USES[event.type].drawn;
