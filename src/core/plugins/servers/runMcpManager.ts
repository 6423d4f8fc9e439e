/*
 * Holds the MCP connections of one run and ends them with it. A single abort controller stands
 * behind this: its signal reaches the preparation, inherited tool calls and approval forms, and
 * cancel or dispose sets it off. If the options don't allow the application's own Google app,
 * reading the config sources also records which servers were left out. Preparation, the request
 * hooks and the calls then consult that record, so refusals depend on the sources having been
 * read.
 */
import { setMaxListeners } from 'node:events';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { ToolRequest } from '../../../protocol/conversation/toolCalls.ts';
import type { McpChatContext } from '../../service/chatRequest.ts';
import { untilAborted } from '../../service/requests.ts';
import { getDescriptorRoot } from '../../mcp/descriptorFiles.ts';
import { googleOwnClientOf, googleProductLabel } from '../../mcp/signIn/googleOAuth.ts';
import { grantPrefix } from '../../mcp/signIn/grants.ts';
import type { ApprovalForm, RunMcpManager, RunMcpManagerOptions } from '../../mcp/mcpManager.ts';
import type { McpConfigSource } from '../../mcp/serverConfig.ts';
import {
  LeftOutGoogleServers,
  orvanteelGoogleRefusal,
  withoutOrvanteelGoogle,
} from './leftOutGoogleServers.ts';
import { PluginAwareMcpManager } from './pluginAwareMcpManager.ts';
import { pluginServers } from './serverConnections.ts';

/** The MCP servers of one run: those of plugins, and the user's and the project's own. */
export class ChatMcpManager extends PluginAwareMcpManager implements RunMcpManager {
  readonly #options: RunMcpManagerOptions;
  readonly #stop = new AbortController();
  readonly authenticationSignal = this.#stop.signal;
  readonly #leftOut = new LeftOutGoogleServers();
  /**
   * Only ever turned on in this class, so it tells whether such content was read at any time in
   * the run.
   */
  orvanteelGoogleRead = false;

  constructor(options: RunMcpManagerOptions, reservedServerNames: string[] = []) {
    const { workspaceTrusted, projectRoot, serverEnabled, configPathOverride } = options;
    // Only these settings go to the base class; the approval forms and the Google permission are
    // read from the kept options when needed.
    super({ workspaceTrusted, projectRoot, serverEnabled, configPathOverride, reservedServerNames });
    this.#options = options;
    // Each server that is being asked something listens.
    setMaxListeners(0, this.#stop.signal);
  }

  /** A run that was stopped doesn't wait for slow servers. */
  override prepareForChat(workspaceRoot: string): Promise<McpChatContext | null> {
    return untilAborted(this.#prepare(workspaceRoot), this.#stop.signal);
  }

  async #prepare(workspaceRoot: string): Promise<McpChatContext | null> {
    // Must come before the check below, because readConfigSources replaces the left-out products
    // when the sources are read.
    const context = await super.prepareForChat(workspaceRoot, true);
    if (this.#leftOut.products.size === 0) return context;
    // The context is null when there is nothing to offer, yet left-out servers still have to be
    // described, so an empty one is built for them.
    const { descriptorRoot, servers } = context ?? {
      descriptorRoot: await getDescriptorRoot(workspaceRoot),
      servers: [],
    };
    return { descriptorRoot, servers: [...servers, ...(await this.#leftOut.describe(descriptorRoot))] };
  }

  googleRefusal(serverName: string): string | undefined {
    return this.#leftOut.refusalOf(serverName);
  }

  refuse(request: ToolRequest): string | undefined {
    return this.#leftOut.refuse(request);
  }

  redirect(request: ToolRequest): ToolRequest {
    return this.#leftOut.redirect(request);
  }

  override async callTool(
    workspaceRoot: string,
    serverName: string,
    toolName: string,
    args: Record<string, unknown>,
  ): Promise<unknown> {
    // Checked ahead of the inherited method, so a refusal comes before any connection is used.
    this.#refuseLeftOut(serverName);
    return super.callTool(workspaceRoot, serverName, toolName, args);
  }

  override async listResources(workspaceRoot: string, serverName?: string): Promise<unknown[]> {
    this.#refuseLeftOut(serverName);
    return super.listResources(workspaceRoot, serverName);
  }

  override async readResource(workspaceRoot: string, serverName: string, uri: string): Promise<unknown> {
    this.#refuseLeftOut(serverName);
    return super.readResource(workspaceRoot, serverName, uri);
  }

  /** Once more: it may have been left out while the user was asked to approve the request. */
  #refuseLeftOut(serverName = '') {
    const refusal = this.googleRefusal(serverName);
    if (refusal) throw new Error(refusal);
  }

  cancel(): void {
    // An abort signal keeps its first reason, so cancelling again, as dispose does after a cancel,
    // changes nothing.
    this.#stop.abort(new Error('Browser session ended.'));
  }

  override async dispose(): Promise<void> {
    // Cancelling first releases whatever still waits on the signal before the connections are
    // taken down.
    this.cancel();
    await super.dispose();
  }

  /**
   * The inherited callTool and createClient read this, which is how their work comes to end with
   * the run.
   */
  protected override get stopSignal(): AbortSignal {
    return this.#stop.signal;
  }

  /** A server of the user's own takes the place of a plugin's with the same name. */
  protected override async readConfigSources(workspaceRoot: string): Promise<McpConfigSource[]> {
    const [plugins, own] = await Promise.all([pluginServers(), super.readConfigSources(workspaceRoot)]);
    const sources = [...plugins, ...own];
    // With the application's Google app allowed, nothing is filtered and the record of left-out
    // servers is not touched.
    if (this.#options.orvanteelGoogleApp) return sources;
    const filtered = await withoutOrvanteelGoogle(sources, name => this.isEnabled(name));
    // Replaced as a whole on each reading, so refusals follow the latest sources and not an
    // earlier choice.
    this.#leftOut.products = filtered.leftOut;
    return filtered.sources;
  }

  protected override async signedInTransport(url: string, credential: string): Promise<Transport> {
    // Other kinds of sign-in have nothing to do with the Google permission and pass straight on.
    if (!credential.startsWith(grantPrefix)) return super.signedInTransport(url, credential);
    // The user may have signed in since the servers were chosen.
    if (!googleOwnClientOf(credential) && !this.#options.orvanteelGoogleApp)
      throw new Error(orvanteelGoogleRefusal(googleProductLabel(url)));
    return super.signedInTransport(url, credential);
  }

  protected override get approvalForms(): RunMcpManagerOptions['approvalForms'] {
    return this.#options.approvalForms;
  }

  protected override onOrvanteelGoogleContent() {
    this.orvanteelGoogleRead = true;
  }

  /**
   * Has three answers: true for Start, false for another choice or none, and undefined when the
   * user could not be asked or the question lapsed.
   */
  protected override async approveProjectServers(
    form: ApprovalForm,
    withdrawn: AbortSignal,
  ): Promise<boolean | undefined> {
    const { canAskUser, approvalForms } = this.#options;
    if (!canAskUser()) return undefined;
    // The form closes when the run stops or when the question itself is withdrawn, whichever comes
    // first.
    const signal = AbortSignal.any([this.#stop.signal, withdrawn]);
    const chosen = await approvalForms.choose(form, signal);
    // A choice that arrives after an abort doesn't count. With labels Start and Skip, 0 gives true
    // and 1 gives false; no choice becomes index -1, which has no label, and gives false.
    return signal.aborted ? undefined : form.labels[chosen ?? -1] === 'Start';
  }
}
