import { signInTool } from '../../mcp/descriptorFiles.ts';
import type { RunMcpManager } from '../../mcp/mcpManager.ts';
import { buildMcpToolResult } from '../../storage/conversations/toolOutputs.ts';
import { sanitizeMcpResult } from './mcpImages.ts';
import type { ToolCall } from './toolCall.ts';

/** The tool "CallMcpTool". */
export async function callMcpTool({ args, toolId, workspaceRoot, options, confirm }: ToolCall) {
  const { mcpManager, onMcpAuthentication, sessionId } = options;
  const server = textOf(args?.server);
  const toolName = textOf(args?.toolName);
  const given = args?.arguments;
  const toolArguments = typeof given === 'object' && given ? given : undefined;
  const signIn = async (hasRefusedCall = false) => {
    const url = onMcpAuthentication && mcpManager?.chatAuthTarget(server, hasRefusedCall);
    return url ? onMcpAuthentication(server, url) : undefined;
  };

  const outcome = await signIn();
  const isSignIn = Boolean(onMcpAuthentication && mcpManager) && toolName === signInTool.name;
  if (isSignIn) {
    if (outcome !== undefined) return outcome;
    // The user has signed in from another chat, and this project's descriptors may not know the tools yet.
    await mcpManager?.prepareForChat(workspaceRoot);
    return 'No authentication request is pending. Use the current server descriptors.';
  }
  if (outcome !== undefined) throw new Error(`Requested tool was not run. ${outcome}`);

  await confirm(
    {
      kind: 'mcp_tool',
      title: `Call MCP tool ${toolName || 'tool'}`,
      body: server.trim() ? `Server ${server.trim()}` : 'MCP tool call',
      details: toolArguments && JSON.stringify(toolArguments, null, 2),
    },
    'User rejected MCP tool call',
  );
  const manager = required(mcpManager);
  let result: unknown;
  try {
    result = await manager.callTool(workspaceRoot, server, toolName, toolArguments ?? {});
  } catch (error) {
    // Only the call may have shown that the server wants a sign-in.
    const outcome = await signIn(true);
    if (outcome === undefined) throw error;
    throw new Error(`Requested tool did not complete. ${outcome}`);
  }
  return buildMcpToolResult({
    result: (await sanitizeMcpResult(result, workspaceRoot, server, toolName)) ?? { success: true },
    server,
    toolName,
    workspaceRoot,
    sessionId,
    toolId,
  });
}

/** The tool "ListMcpResources". */
export async function listMcpResources({ args, toolId, workspaceRoot, options }: ToolCall) {
  const server = typeof args?.server === 'string' ? args.server : undefined;
  const resources = await required(options.mcpManager).listResources(workspaceRoot, server);
  return buildMcpToolResult({
    result: { resources },
    server: server ?? 'all',
    toolName: 'ListMcpResources',
    workspaceRoot,
    sessionId: options.sessionId,
    toolId,
  });
}

/** The tool "FetchMcpResource". */
export async function fetchMcpResource({ args, toolId, workspaceRoot, options, confirm }: ToolCall) {
  const server = textOf(args?.server);
  const uri = textOf(args?.uri);
  await confirm(
    {
      kind: 'mcp_resource',
      title: 'Fetch MCP resource',
      body: uri.trim(),
      details: server.trim() ? `Server ${server.trim()}` : undefined,
    },
    'User rejected MCP resource fetch',
  );
  const toolName = 'FetchMcpResource';
  const resource = await required(options.mcpManager).readResource(workspaceRoot, server, uri);
  return buildMcpToolResult({
    result: await sanitizeMcpResult(resource, workspaceRoot, server, toolName),
    server,
    toolName,
    workspaceRoot,
    sessionId: options.sessionId,
    toolId,
  });
}

function required(manager: RunMcpManager | undefined): RunMcpManager {
  if (!manager) throw new Error('MCP manager is not available in this execution context');
  return manager;
}

function textOf(value: unknown) {
  return value == null ? '' : String(value);
}
