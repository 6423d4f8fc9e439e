import { join, normalize, sep } from 'node:path';
import type { ToolRequest } from '../../../protocol/conversation/toolCalls.ts';
import { publishUnavailable } from '../../mcp/descriptorFiles.ts';
import {
  googleOwnClientOf,
  googleProductLabel,
  isGoogleApiHost,
  supportsGoogleResource,
} from '../../mcp/signIn/googleOAuth.ts';
import { normalizeServerConfig, sanitizeFolderName, type McpConfigSource } from '../../mcp/serverConfig.ts';
import type { McpChatContext } from '../../service/chatRequest.ts';
import { heldGoogleGrants } from './serverSignIns.ts';

const SERVER_TOOLS = ['CallMcpTool', 'FetchMcpResource', 'ListMcpResources'];
const FILE_TOOLS = ['read_file', 'list_dir', 'grep', 'glob_file_search'];
const PATH_ARGUMENTS = ['target_file', 'path', 'paths', 'target_directory'];

/**
 * The servers that a chat must do without because they are signed in to with the application's own Google app, whose
 * content the chat's model must not get. Wherever the agent looks for them, it finds the reason.
 */
export class LeftOutGoogleServers {
  /** What their products are called, by the servers' names. */
  products = new Map<string, string>();
  /** Where the reason lies, by the folder where the server's tools would. */
  #placeholders = new Map<string, string>();

  refusalOf(serverName: string): string | undefined {
    const product = this.products.get(serverName);
    return product && orvanteelGoogleRefusal(product);
  }

  refuse({ tool, args }: ToolRequest): string | undefined {
    return SERVER_TOOLS.includes(tool) ? this.refusalOf(String(Object(args).server ?? '')) : undefined;
  }

  redirect(request: ToolRequest): ToolRequest {
    if (this.#placeholders.size === 0 || !FILE_TOOLS.includes(request.tool)) return request;
    const args = { ...request.args };
    for (const name of PATH_ARGUMENTS) if (name in args) args[name] = this.#redirectPath(args[name]);
    return { ...request, args };
  }

  /** Writes the reasons down, and answers them in the place of the servers. */
  async describe(descriptorRoot: string): Promise<McpChatContext['servers']> {
    const servers = await Promise.all(
      [...this.products].map(async ([name, product]) => ({
        name,
        folderPath: await publishUnavailable(descriptorRoot, name, orvanteelGoogleRefusal(product)),
      })),
    );
    this.#placeholders = new Map(
      servers.map(({ name, folderPath }) => [join(descriptorRoot, sanitizeFolderName(name)), folderPath]),
    );
    return servers;
  }

  #redirectPath(value: unknown): unknown {
    if (Array.isArray(value)) return value.map(item => this.#redirectPath(item));
    if (typeof value !== 'string') return value;
    const path = normalize(value);
    for (const [folder, placeholder] of this.#placeholders) {
      if (path === folder || path.startsWith(folder + sep)) return placeholder + path.slice(folder.length);
    }
    return value;
  }
}

export function orvanteelGoogleRefusal(product: string): string {
  return (
    `${product} is connected with Orvanteel's Google app, which can't be used in chats on a personal ChatGPT plan, ` +
    `because OpenAI may train on them. To use it here, connect ${product} with your own Google app in Plugins. ` +
    "Or use a model that doesn't run on your ChatGPT plan. Nothing was sent to Google. " +
    'Tell the user this and do not retry this turn.'
  );
}

/**
 * The sources without the servers that would hand over content through the application's own Google app. `leftOut` are
 * those which the user would miss, with the names of their products.
 */
export async function withoutOrvanteelGoogle(
  sources: McpConfigSource[],
  isEnabled: (serverName: string) => boolean,
): Promise<{ sources: McpConfigSource[]; leftOut: Map<string, string> }> {
  const leftOut = new Map<string, string>();
  const mayStay = async ({ source, sourcePath }: McpConfigSource, name: string, entry: unknown) => {
    const config = normalizeServerConfig(entry);
    if (!config || !('url' in config) || !isGoogleApiHost(config.url)) return true;
    if (source !== 'override' || !supportsGoogleResource(config.url)) return false;
    const [grant] = await heldGoogleGrants(sourcePath, name, config.url);
    if (grant === undefined) return false;
    if (googleOwnClientOf(grant)) return true;
    if (isEnabled(name)) leftOut.set(name, googleProductLabel(config.url));
    return false;
  };
  const filtered = await Promise.all(
    sources.map(async source => {
      const servers = await Promise.all(
        Object.entries(source.config).map(async server => ({
          server,
          stays: await mayStay(source, ...server),
        })),
      );
      const config = Object.fromEntries(servers.filter(({ stays }) => stays).map(({ server }) => server));
      return { ...source, config };
    }),
  );
  return { sources: filtered, leftOut };
}
