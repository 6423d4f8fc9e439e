import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import type { ApprovalRequest, Question, QuestionAnswers } from '../../../protocol/conversation/prompts.ts';
import type { FileEditRecord } from '../../../protocol/conversation/toolCalls.ts';
import type { RunMcpManager } from '../../mcp/mcpManager.ts';
import type { ShellNotificationSession } from '../shell/shellNotifications.ts';
import type { TodoList } from './todoList.ts';

export interface ToolExecutionOptions {
  autoApprove: boolean;
  confirmMcp: boolean;
  sessionId: string;
  /** Left out when nobody could be told of the end of a background command. */
  notifications?: ShellNotificationSession;
  /** The same for all requests of a run. */
  todoList: TodoList;
  /** What the conversation holds so far. */
  readMessages(): Promise<CanonicalMessage[]>;
  mcpManager?: RunMcpManager;
  /** Fires when nobody waits for the tool any more: the run was stopped, or the tool has taken too long. */
  stopSignal?: AbortSignal;
  onConfirm(request: ApprovalRequest): Promise<boolean>;
  onAskQuestion(args: { title: string; questions: Question[] }): Promise<QuestionAnswers>;
  /** Answers a sentence for the model. */
  onMcpAuthentication(serverName: string, signInUrl: string): Promise<string>;
  onFileEdit(record: FileEditRecord): void;
}

/** One request, as the tools get it. */
export interface ToolCall {
  args: any;
  toolId: string;
  workspaceRoot: string;
  options: Partial<ToolExecutionOptions>;
  /** Fails with the given text when the user refuses. */
  confirm(request: ApprovalRequest, refusal: string): Promise<void>;
}
