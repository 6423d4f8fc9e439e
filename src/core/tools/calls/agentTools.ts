import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import type {
  FileEditPreview,
  FileEditRecord,
  ToolRequest,
  ToolResultEnvelope,
} from '../../../protocol/conversation/toolCalls.ts';
import { foldersOfRunningCommands } from '../shell/backgroundShellManager.ts';
import { buildFileEditPreview } from '../files/diffPreview.ts';
import { rememberDesktopDirty } from '../search/dirtyPaths.ts';
import { forgetFiles } from '../files/seenFiles.ts';
import {
  appendShellNotifications,
  ShellNotifications,
  shellTaskIds,
  type ShellNotificationEvent,
  type ShellNotificationSession,
} from '../shell/shellNotifications.ts';
import type { ToolExecutionOptions } from './toolCall.ts';
import { CLI_SUPPORTED_TOOLS, executeToolRequest } from './toolExecutor.ts';

export interface AgentTools {
  /** The names of the tools that this machine runs, for the service. */
  readonly supportedTools: readonly string[];
  /** Never fails: what goes wrong is the envelope's error. */
  executeToolRequest(
    request: ToolRequest,
    workspaceRoot: string,
    options: ToolExecutionOptions,
  ): Promise<ToolResultEnvelope>;
  rememberDesktopDirty(workspaceRoot: string, path: string): void;
  buildFileEditPreview(record: FileEditRecord): FileEditPreview;
  createShellNotifications(
    mayDeliver: () => boolean,
    deliver: (events: ShellNotificationEvent[], isCurrent: () => boolean) => Promise<void>,
    onError: (error: unknown) => void,
  ): ShellNotificationSession;
  appendShellNotifications(
    messages: CanonicalMessage[],
    events: ShellNotificationEvent[],
  ): CanonicalMessage[];
  /** Of those that the agents' commands were started in, where one still runs. */
  foldersOfRunningCommands(sessionIds: string[]): Promise<string[]>;
  /** Ids of the background commands that were started in these messages. */
  shellTaskIds(messages: CanonicalMessage[]): Set<string>;
  /** The agent may no longer know what it was shown of files. */
  forgetFiles(sessionId: string): void;
}

/** The tools as the chat engine uses them. */
export const agentTools: AgentTools = {
  supportedTools: CLI_SUPPORTED_TOOLS,
  executeToolRequest,
  rememberDesktopDirty,
  buildFileEditPreview,
  createShellNotifications: (mayDeliver, deliver, onError) =>
    new ShellNotifications(mayDeliver, deliver, onError),
  appendShellNotifications,
  foldersOfRunningCommands,
  shellTaskIds,
  forgetFiles,
};
