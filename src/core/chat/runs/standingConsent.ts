import type { SharedSettings } from '../../../protocol/settings/settings.ts';
import type { ApprovalRequest } from '../../../protocol/conversation/prompts.ts';

const PERMISSION_OF = {
  delete_file: 'fileDeletePermissionMode',
  run_terminal_cmd: 'terminalPermissionMode',
  mcp_tool: 'mcpPermissionMode',
  mcp_resource: 'mcpPermissionMode',
} as const satisfies Record<ApprovalRequest['kind'], keyof SharedSettings['general']>;

/** Whether the user has allowed it once and for all. That answers no question which is already open: it may have been
 *  left unanswered on purpose, in a conversation that nobody has in view. */
export function isAllowed({ kind }: ApprovalRequest, { general }: SharedSettings): boolean {
  return general[PERMISSION_OF[kind]] === 'always';
}
