import { normalizeToolName } from '../../protocol/toolCalls.ts';
import type {
  AgentTools,
  ChatHost,
  ChatPlugins,
  PromptLibraries,
  RunMcpManager,
  ShellNotificationSession,
} from './chatHost.ts';

// Truthful answers for parts of the application that a build lacks: there is none of it.

export const noShellNotifications: ShellNotificationSession = {
  prepare: () => () => undefined,
  acknowledge() {},
  cancel() {},
  hold() {},
  release() {},
  flush() {},
};

export const noAgentTools: AgentTools = {
  supportedTools: [],
  executeToolRequest: async ({ toolId, tool }) => ({
    toolId,
    error: `Unknown or unsupported tool: ${normalizeToolName(tool)}`,
  }),
  tryDesktopOvsearchGrep: async () => null,
  rememberDesktopDirty: () => {},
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
  shellTaskIds: () => new Set(),
};

export const noPlugins: ChatPlugins = {
  pluginAgentSkills: async () => [],
  pluginNeedsItsPage: async () => undefined,
  pluginCard: async () => undefined,
};

export const noPromptLibraries: PromptLibraries = {
  loadPromptLibraries: async () => ({ rules: [], skills: [] }),
  listScopedCommands: async () => [],
  findScopedCommandBySlug: async () => null,
  listScopedItems: async () => [],
  listManualSkills: async () => [],
};

export const noRemote: ChatHost['remote'] = { event() {}, turnStarted() {}, disable: async () => {} };

export const noWorkspaceServices: ChatHost['workspace'] = {
  resolveWorkspacePath(_workspaceRoot, path) {
    throw new Error(`Cannot look up ${path}: this build can't read workspaces.`);
  },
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
  terminals: { list: () => [], kill() {}, killForSession() {} },
};

export const noBrowser: ChatHost['browser'] = { cancel() {} };

/** The manager of a run without any MCP server. */
export function createEmptyMcpManager(): RunMcpManager {
  const stop = new AbortController();
  const cancel = () => stop.abort(new Error('Browser session ended.'));
  const refuse = (serverName: string) => {
    throw new Error(`MCP server "${serverName}" is not configured.`);
  };
  return {
    authenticationSignal: stop.signal,
    orvanteelGoogleRead: false,
    prepareForChat: async () => null,
    googleRefusal: () => undefined,
    refuse: () => undefined,
    redirect: request => request,
    signInForSession: async () => {
      throw new Error('Select an enabled HTTPS MCP server without static headers.');
    },
    chatAuthTarget: () => undefined,
    callTool: async (_workspaceRoot, serverName) => refuse(serverName),
    listResources: async (_workspaceRoot, serverName) => (serverName ? refuse(serverName) : []),
    readResource: async (_workspaceRoot, serverName) => refuse(serverName),
    cancel,
    dispose: async () => cancel(),
  };
}
