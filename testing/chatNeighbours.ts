import type { McpManager, McpServices, RunMcpManager } from '../src/core/mcp/mcpManager.ts';
import type { AgentTools } from '../src/core/tools/calls/agentTools.ts';
import type { ChatHost } from '../src/core/chat/chatHost.ts';
import type { ShellNotificationSession } from '../src/core/tools/shell/shellNotifications.ts';
import { normalizeToolName } from '../src/protocol/conversation/toolCalls.ts';

// What stands beside the chat engine, for tests that have no use for it.

export const noShellNotifications: ShellNotificationSession = {
  // Called twice over: `prepare` returns a function, and that one returns nothing to add.
  prepare: () => () => undefined,
  acknowledge() {},
  cancel() {},
  hold() {},
  release() {},
  flush() {},
};

export const noAgentTools: AgentTools = {
  supportedTools: [],
  // An unknown tool is answered with an error under its own id, not with an exception, so the
  // engine can hand the result on like any other.
  executeToolRequest: async ({ toolId, tool }) => ({
    toolId,
    error: `Unknown or unsupported tool: ${normalizeToolName(tool)}`,
  }),
  rememberDesktopDirty: () => {},
  // Without files there is nothing to compare, so the counts are null, not 0, and the diff is
  // marked as unavailable.
  buildFileEditPreview: ({ filePath, appliedAt }) => ({
    filePath,
    action: 'edited',
    title: 'Edited file',
    added: null,
    removed: null,
    rows: [],
    truncated: true,
    diffUnavailable: true,
    appliedAt,
  }),
  createShellNotifications: () => noShellNotifications,
  appendShellNotifications: messages => messages,
  foldersOfRunningCommands: async () => [],
  shellTaskIds: () => new Set(),
  forgetFiles: () => {},
};

/** Refuses at once whatever the user would be asked. */
export const noApprovals: ChatHost['approvals'] = {
  requestApproval: async () => false,
  // A question can't be refused with false like an approval; it comes back with no answers.
  requestQuestion: async () => ({ answers: {} }),
  answerQuestion: () => false,
  open: () => [],
  resend() {},
  rejectSession() {},
  rejectAll() {},
};

export const noRemote: ChatHost['remote'] = { event() {}, turnStarted() {}, disable() {} };

export const noWorkspaceServices: ChatHost['workspace'] = {
  // Throws at once, while the failing async functions below reject their promise. Callers meet
  // both kinds.
  resolveWorkspacePath(_workspaceRoot, path) {
    throw new Error(`Cannot look up ${path}: this build can't read workspaces.`);
  },
  // Nothing is ignored, whatever the path.
  createIgnoreMatcher: async () => ({ isIgnored: () => false }),
  listDir: async () => [],
  readFilePreview: async path => {
    throw new Error(`Cannot open ${path}: this build can't read workspaces.`);
  },
  listGitWorktrees: async () => [],
  createGeneratedGitWorktree: async () => {
    throw new Error('Failed to create worktree.');
  },
  removeUnusedManagedGitWorktree: async () => false,
  restoreManagedGitWorktree: async () => {},
  terminals: { list: () => [], isAtWork: () => false, kill() {}, killForSession() {} },
};

const noServers: McpManager = {
  setServerEnabled() {},
  getStatus: async () => [],
  // Signing in fails even here, since there is no server to sign in to.
  signInForSession: async () => {
    throw new Error('Select an enabled HTTPS MCP server without static headers.');
  },
  dispose: async () => {},
};

export const noMcp: McpServices = {
  createManager: () => noServers,
  forgetSession: async () => {},
};

/** The manager of a run without any MCP server. */
export function createEmptyMcpManager(): RunMcpManager {
  // One controller for each manager, so cancelling one run leaves the signals of others alone.
  const stop = new AbortController();
  const refuse = (serverName: string) => {
    throw new Error(`MCP server "${serverName}" is not configured.`);
  };
  return {
    ...noServers,
    authenticationSignal: stop.signal,
    orvanteelGoogleRead: false,
    silentServers: [],
    unansweredServers: [],
    prepareForChat: async () => null,
    googleRefusal: () => undefined,
    // Not the local function of the same name: this one lets everything pass, while that one
    // throws.
    refuse: () => undefined,
    redirect: request => request,
    chatAuthTarget: () => undefined,
    // Being async, it turns the exception into a rejected promise.
    callTool: async (_workspaceRoot, serverName) => refuse(serverName),
    // Without a server name the question is about all servers, and none is no error. A named one
    // can't exist here.
    listResources: async (_workspaceRoot, serverName) => (serverName ? refuse(serverName) : []),
    readResource: async (_workspaceRoot, serverName) => refuse(serverName),
    // Aborts `authenticationSignal`, which is how whoever waits on it learns the reason.
    cancel: () => stop.abort(new Error('Browser session ended.')),
  };
}
