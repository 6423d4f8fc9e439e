import type { ChatHost, ChatPlugins, PromptLibraries, RunMcpManager } from './chatHost.ts';

// Truthful answers for parts of the application that a build lacks: there is none of it.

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

export const noBrowser: ChatHost['browser'] = { cancel() {} };

/** The manager of a run without any MCP server. */
export function createEmptyMcpManager(): RunMcpManager {
  // A signal aborts once and keeps its first reason, so `dispose` after `cancel` changes nothing.
  const stop = new AbortController();
  const cancel = () => stop.abort(new Error('Browser session ended.'));
  // Throws, unlike the manager's own `refuse` below, which returns undefined.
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
    // Asking for the resources of all servers is valid and finds none; naming a server is an
    // error.
    listResources: async (_workspaceRoot, serverName) => (serverName ? refuse(serverName) : []),
    readResource: async (_workspaceRoot, serverName) => refuse(serverName),
    cancel,
    dispose: async () => cancel(),
  };
}
