import type { ChatMode } from '../../protocol/conversation/conversation.ts';
import type { CanonicalMessage } from '../../protocol/conversation/messages.ts';

/** Signs a request in to the gateway that its model runs through. */
export interface GatewayAuth {
  gatewayId: string;
  authMode: 'chatgpt' | 'apiKey';
  accessToken: string;
  accountId?: string;
  accountLabel: string;
}

export interface UserInfo {
  osVersion: string;
  shell?: string;
  workspacePath: string;
  isGitRepo: boolean;
}

/** Where the files lie that describe the tools of the connected MCP servers. */
export interface McpChatContext {
  descriptorRoot: string;
  servers: { name: string; folderPath: string }[];
}

export interface ChatContext {
  workspaceRoot: string;
  mode: ChatMode;
  clientSessionId: string;
  projectId: string;
  requestedModel: string;
  source: 'desktop';
  clientSupportedTools: string[];
  userInfo: UserInfo;
  mcp?: McpChatContext;
  rules?: unknown[];
  skills?: { name: string; description?: string; fullPath: string }[];
  promptCacheKey?: string;
  threadId: string;
}

/** What a turn or a summary is asked for with; sent exactly as it is. */
export interface ChatRequest {
  messages: CanonicalMessage[];
  context: ChatContext;
  model: string;
  gatewayAuth?: GatewayAuth;
}

export interface TitleRequest {
  messages: { role: string; text: string }[];
  context: {
    workspaceRoot: string;
    clientSessionId: string;
    source: 'desktop';
    usageNote: 'background_title_generation';
  };
}
