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
      assistantTextStreamed: boolean;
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
