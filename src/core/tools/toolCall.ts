import type { ApprovalRequest } from '../../protocol/prompts.ts';
import type { ToolExecutionOptions } from '../chat/chatHost.ts';

/** One request, as the tools get it. */
export interface ToolCall {
  args: any;
  toolId: string;
  workspaceRoot: string;
  options: Partial<ToolExecutionOptions>;
  /** Fails with the given text when the user refuses. */
  confirm(request: ApprovalRequest, refusal: string): Promise<void>;
}
