import type { McpServerStatus } from '../../../protocol/settings/settingsRequests.ts';
import { hashText } from '../../storage/identity.ts';

/** A server as its sign-in knows it: with any other of these it is another server, which isn't signed in. */
export interface McpSignInOwner {
  name: string;
  source: McpServerStatus['source'];
  /** The file that configures it. */
  sourcePath: string;
  config: { url: string };
}

export function sessionKey({ source, sourcePath, name, config: { url } }: McpSignInOwner): string {
  return JSON.stringify([source, sourcePath, name, URL.canParse(url) ? new URL(url).href : url]);
}

/** The credential store's name for the server's saved sign-in. */
export function savedCredentialName(server: McpSignInOwner): string {
  return mcpCredentialName(sessionKey(server));
}

/** Whatever is stored for MCP servers has such a name, made of a text that says what it is and whose. */
export function mcpCredentialName(key: string): string {
  return `mcp-${hashText(key)}`;
}
