import type { AgentTools } from '../chat/chatHost.ts';
import { buildFileEditPreview } from './diffPreview.ts';
import { rememberDesktopDirty } from './dirtyPaths.ts';
import { tryDesktopOvsearchGrep } from './ovsearchGrep.ts';
import { appendShellNotifications, ShellNotificationSession, shellTaskIds } from './shellNotifications.ts';
import { CLI_SUPPORTED_TOOLS, executeToolRequest } from './toolExecutor.ts';

/** The tools as the chat engine uses them. */
export const agentTools: AgentTools = {
  supportedTools: CLI_SUPPORTED_TOOLS,
  executeToolRequest,
  tryDesktopOvsearchGrep,
  rememberDesktopDirty,
  buildFileEditPreview,
  createShellNotifications: (mayDeliver, deliver, onError) =>
    new ShellNotificationSession(mayDeliver, deliver, onError),
  appendShellNotifications,
  shellTaskIds,
};
