import type { RunMcpManagerOptions } from '../src/core/mcp/mcpManager.ts';

/** For the MCP servers of a run in this folder, in which nobody can be asked. */
export function runMcpOptions(folder: string): RunMcpManagerOptions {
  return {
    workspaceTrusted: true,
    serverEnabled: {},
    runId: 'run',
    workspaceRoot: folder,
    projectRoot: folder,
    canAskUser: () => false,
    approvalForms: { version: '1', choose: async () => undefined },
    hasBrowser: true,
    orvanteelGoogleApp: true,
  };
}
