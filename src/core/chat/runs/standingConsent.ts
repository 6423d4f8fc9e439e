import type { PartialSettings, SharedSettings } from '../../../protocol/settings.ts';
import type { ApprovalRequest } from '../../../protocol/prompts.ts';
import type { ApprovalBroker } from './approvalBroker.ts';
import type { ChatHost } from '../chatHost.ts';
import { emitChat } from '../sessionWrites.ts';

const PERMISSION_OF = {
  delete_file: 'fileDeletePermissionMode',
  run_terminal_cmd: 'terminalPermissionMode',
  mcp_tool: 'mcpPermissionMode',
  mcp_resource: 'mcpPermissionMode',
} as const satisfies Record<ApprovalRequest['kind'], keyof SharedSettings['general']>;

/** Whether the user has allowed it once and for all. */
export function isAllowed({ kind }: ApprovalRequest, { general }: SharedSettings | PartialSettings): boolean {
  return general?.[PERMISSION_OF[kind]] === 'always';
}

/** Nobody needs to answer any more what the user has just allowed in the window. What becomes of the files of settings
 *  otherwise answers no question that somebody has before them. */
export function grantWhatIsAllowed(
  host: Pick<ChatHost, 'state' | 'remote' | 'push'>,
  approvals: Pick<ApprovalBroker, 'openApprovals' | 'answerApproval'>,
  chosen: PartialSettings,
): void {
  for (const { sessionId, approvalId, request } of approvals.openApprovals()) {
    if (!isAllowed(request, chosen) || !approvals.answerApproval(approvalId, true)) continue;
    emitChat(host, { type: 'prompt_answered', sessionId, approvalId, answer: { approved: true } });
  }
}
