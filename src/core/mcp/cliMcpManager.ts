import { dirname, join, resolve } from 'node:path';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { compareNames } from '../../protocol/values/nameOrder.ts';
import type { Off } from '../../protocol/values/off.ts';
import type { McpServerStatus } from '../../protocol/settings/settingsRequests.ts';
import { STOPPED_CALL_ERROR } from '../../protocol/conversation/toolCalls.ts';
import { objectsIn, trimmedText } from '../../protocol/values/values.ts';
import type { McpChatContext } from '../service/chatRequest.ts';
import { untilAborted } from '../service/requests.ts';
import { unreadableSignIn, unsavedSignIn, type SavedSignIns } from './signIn/desktopCredentials.ts';
import { withTimeout } from '../withTimeout.ts';
import {
  connectionCanceled,
  hasTimedOut,
  isMethodNotFoundError,
  isSessionRefusal,
  isSignInRefusal,
  SwitchedOffError,
  untilCanceled,
  withOutput,
} from './connectionFailures.ts';
import type { McpRequest } from './connections.ts';
import {
  getDescriptorRoot,
  writeServerDescriptors,
  writeSignInTool,
  type ListedItem,
} from './descriptorFiles.ts';
import { HiddenSecrets } from './hiddenSecrets.ts';
import { readMcpServerConfigs } from './mcpConfigFile.ts';
import type { ApprovalForm, McpManager, StatusQuestion } from './mcpManager.ts';
import { ScopeRefused } from './signIn/grantRenewal.ts';
import type { GoogleClient } from './signIn/googleOAuth.ts';
import { isSameSignIn } from './signIn/grants.ts';
import type { McpSignInInput } from './signIn/mcpSignIn.ts';
import { askToApprove, onWithdrawnServer, withoutUnapproved } from './projectApprovals.ts';
import { savedCredentialName, sessionKey } from './signIn/savedCredentialName.ts';
import {
  isSameConfig,
  mergeSources,
  projectMcpFile,
  sanitizeFolderName,
  userMcpFile,
  type ConfiguredServer,
  type McpConfigSource,
  type ServerConfig,
} from './serverConfig.ts';
import { sharedSignInsOf } from './signIn/sessionTokens.ts';
import {
  challengeKey,
  closeEntry,
  closeQuietly,
  hasFolder,
  hasHeaders,
  isSameServer,
  isUrlServer,
  loseConnection,
  mayHoldSignIn,
  silenceOf,
  type McpServerEntry,
  type UrlServerEntry,
} from './serverEntry.ts';

export interface McpManagerOptions {
  /** Names that no configured server may take. */
  reservedServerNames?: string[];
  /** Shared by the managers of the process, like `sessionTokens`. */
  authChallenges?: Set<string>;
  sessionTokens?: Map<string, string>;
  configPathOverride?: string;
  /** The project's own file is read, too; what it configures starts only once the user has approved it. */
  workspaceTrusted?: boolean;
  /** Approvals are given for the whole project, with all its worktrees. The workspace itself when left out. */
  projectRoot?: string;
  serverEnabled?: Record<string, boolean>;
}

/** What the user has entered for one sign-in to a plugin's server. */
export interface EnteredSignIn {
  token?: string;
  googleClient?: GoogleClient;
}

/** The client itself gives up only on the first answer, and would wait without end for what follows it. */
const LONGEST_GREETING_MS = 120_000;

const loadConnections = () => import('./connections.ts');

/**
 * Connects the MCP servers that files configure, each when it is first needed. The files are read again for every
 * operation, and a server that they haven't changed keeps its connection.
 */
export class CliMcpManager implements McpManager {
  readonly #servers = new Map<string, McpServerEntry>();
  readonly #reservedFolders: Set<string>;
  readonly #sessionTokens: Map<string, string> | undefined;
  readonly #authChallenges: Set<string>;
  readonly #options: McpManagerOptions;
  #serverEnabled: Record<string, boolean>;
  /** What each file held when it could last be read. */
  readonly #lastRead = new Map<string, Record<string, unknown>>();
  #loading: Promise<unknown> = Promise.resolve();
  /** Of servers that nobody waits for. */
  readonly #closings = new Set<Promise<void>>();
  readonly #stopHearing: Off;
  #isDisposed = false;

  readonly silentServers: string[] = [];
  readonly unansweredServers: string[] = [];

  constructor(options: McpManagerOptions = {}) {
    this.#options = options;
    this.#reservedFolders = new Set(
      options.reservedServerNames?.map(name => sanitizeFolderName(name).toLowerCase()),
    );
    this.#sessionTokens = options.sessionTokens;
    this.#authChallenges = options.authChallenges ?? new Set();
    this.#serverEnabled = { ...options.serverEnabled };
    if (this.#sessionTokens) sharedSignInsOf(this.#sessionTokens).holders.add(this);
    this.#stopHearing = onWithdrawnServer((name, config) => {
      const entry = this.#servers.get(name);
      if (entry?.source === 'project' && isSameConfig(entry.config, config)) this.#switchOff(entry);
    });
  }

  // ------------------------------------------------------------ what a subclass may change

  /** Keeps the sign-ins of this server; without a store they last until the application quits. */
  protected credentialsFor(_entry: ConfiguredServer): SavedSignIns | undefined {
    return undefined;
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    this.#stopHearing();
    if (this.#sessionTokens) sharedSignInsOf(this.#sessionTokens).holders.delete(this);
    const entries = [...this.#servers.values()];
    this.#servers.clear();
    await Promise.all([...this.#closings, ...entries.map(closeEntry)]);
  }

  /** Where the chat may offer to sign in to the server, when it waits for that or has just refused a call. */
  chatAuthTarget(serverName: string, hasRefusedCall = false): string | undefined {
    const entry = this.#servers.get(serverName);
    if (!entry || !this.#canSignIn(entry)) return undefined;
    const { narrowCredential } = entry;
    const isNarrow = hasRefusedCall && narrowCredential && !this.#isSignedInAnew(entry, narrowCredential);
    return isNarrow || this.#needsAuthentication(entry) ? entry.config.url : undefined;
  }

  /** Connects every enabled server; null when there is none. */
  async prepareForChat(workspaceRoot: string, withAuthAction = false): Promise<McpChatContext | null> {
    await this.#askForProjectServers(workspaceRoot);
    await this.#loadConfig(workspaceRoot);
    const waitedFor = this.#enabledServers();
    await Promise.allSettled(waitedFor.map(entry => this.#connectUnlessSilent(workspaceRoot, entry)));
    // The user may have switched some off meanwhile.
    const enabled = waitedFor.filter(({ closing }) => !(closing.signal.reason instanceof SwitchedOffError));
    if (enabled.length === 0) return null;
    for (const entry of enabled) {
      const silence = silenceOf(entry);
      if (!silence.tooLong.aborted || entry.status === 'connected') continue;
      this.silentServers.push(entry.name);
      if (!silence.isTold) this.unansweredServers.push(entry.name);
      silence.isTold = true;
    }
    const descriptorRoot = await getDescriptorRoot(workspaceRoot);
    if (withAuthAction) {
      for (const { name, folderName } of enabled) {
        if (!this.chatAuthTarget(name) || !hasFolder(folderName)) continue;
        // Its name may be too long for a folder, and the other servers work all the same.
        await writeSignInTool(join(descriptorRoot, folderName)).catch(error =>
          console.warn(`[MCP] Nobody can sign in to ${name} from this chat:`, error),
        );
      }
    }
    const servers = enabled
      .filter(({ folderName }) => hasFolder(folderName))
      .map(({ name, folderName }) => ({ name, folderPath: join(descriptorRoot, folderName) }));
    return { descriptorRoot, servers };
  }

  /** True when the sign-in is saved; false when it lasts until the application quits. */
  async signInForSession(
    workspaceRoot: string,
    serverName: string,
    expectedUrl: string,
    signal: AbortSignal,
    openBrowser: (url: string) => Promise<void>,
    entered?: EnteredSignIn,
  ): Promise<boolean> {
    // The keyring may be asking for its password.
    await untilAborted(this.#loadConfig(workspaceRoot), signal);
    const entry = this.#servers.get(serverName);
    if (!entry || !this.#canSignIn(entry) || entry.config.url !== expectedUrl) {
      throw new Error('Select an enabled HTTPS MCP server without static headers.');
    }
    this.credentialsFor(entry)?.askAgain();
    const input = { resource: new URL(expectedUrl), signal, openBrowser };
    const credential = await this.authorize(entry, input, entered);
    // The user has been away for a while.
    await this.#loadConfig(workspaceRoot);
    signal.throwIfAborted();
    this.#requireUnchanged(entry);
    return this.#finishSignIn(workspaceRoot, entry, credential, signal);
  }

  /** The server's result, unchanged. */
  async callTool(
    workspaceRoot: string,
    serverName: string,
    toolName: string,
    args: Record<string, unknown>,
  ): Promise<unknown> {
    const entry = await this.#getEnabledConnectedEntry(workspaceRoot, serverName);
    const { usedCredential } = entry;
    try {
      const result = await this.#onNewSessionIfLost(workspaceRoot, entry, () =>
        this.#request(entry, { method: 'tools/call', params: { name: toolName, arguments: args } }),
      );
      // Where nobody can sign in, only a call shows that the server accepts them again.
      if (isUrlServer(entry) && !mayHoldSignIn(entry)) this.#authChallenges.delete(challengeKey(entry));
      return result;
    } catch (error) {
      const isRefused = isSignInRefusal(error);
      // What was refused is no longer the user's sign-in, and nothing was run.
      if (isRefused && this.#isSignedInAnew(entry, usedCredential)) {
        return this.callTool(workspaceRoot, serverName, toolName, args);
      }
      if (!isUrlServer(entry) || !isRefused) throw error;
      if (error instanceof ScopeRefused && usedCredential) entry.narrowCredential = usedCredential;
      else this.#authChallenges.add(challengeKey(entry));
      throw new Error(
        `Authentication required for MCP server "${serverName}". Check its credentials in MCP settings.`,
        { cause: error },
      );
    }
  }

  /** Of every enabled server, unless one is named. The chat does without those that don't answer. */
  async listResources(workspaceRoot: string, serverName?: string): Promise<unknown[]> {
    await this.#loadConfig(workspaceRoot);
    const answering = this.#enabledServers().filter(
      entry => entry.status === 'connected' || !silenceOf(entry).tooLong.aborted,
    );
    const names = serverName ? [serverName] : answering.map(({ name }) => name);
    const resources: unknown[] = [];
    for (const server of names) {
      const entry = await this.#getEnabledConnectedEntry(workspaceRoot, server);
      const listed = await this.#onNewSessionIfLost(workspaceRoot, entry, () =>
        this.#list(entry, 'resources'),
      );
      for (const { uri = '', ...described } of listed) {
        const texts = ['name', 'description', 'mimeType'].filter(key => typeof described[key] === 'string');
        resources.push({
          server,
          uri: String(uri),
          ...Object.fromEntries(texts.map(key => [key, described[key]])),
        });
      }
    }
    return resources;
  }

  async readResource(workspaceRoot: string, serverName: string, uri: string): Promise<unknown> {
    const entry = await this.#getEnabledConnectedEntry(workspaceRoot, serverName);
    return this.#onNewSessionIfLost(workspaceRoot, entry, () =>
      this.#request(entry, { method: 'resources/read', params: { uri } }),
    );
  }

  /** Has the user sign in; answers the credential. */
  protected async authorize(
    _entry: McpServerEntry,
    input: McpSignInInput,
    _entered?: EnteredSignIn,
  ): Promise<string> {
    return (await import('./signIn/mcpSignIn.ts')).signInToMcp(input);
  }

  /** True for a server that must not even be asked without a credential. */
  protected requiresSignIn(_entry: McpServerEntry): boolean | Promise<boolean> {
    return false;
  }

  protected async signedInTransport(url: string, credential: string): Promise<Transport> {
    return (await loadConnections()).createBearerTransport(url, credential);
  }

  protected async createClient(_transport: Transport): Promise<Client> {
    return (await loadConnections()).createMcpClient();
  }

  protected async readConfigSources(workspaceRoot: string): Promise<McpConfigSource[]> {
    const { projectRoot = workspaceRoot } = this.#options;
    const configPathOverride = trimmedText(this.#options.configPathOverride);
    const sources = await Promise.all([
      this.#readSource('user', userMcpFile()),
      this.#readProjectSource(workspaceRoot).then(
        project => project && withoutUnapproved(project, projectRoot),
      ),
      configPathOverride ? this.#readSource('override', resolve(configPathOverride)) : undefined,
    ]);
    return sources.filter(source => source !== undefined);
  }

  protected async createTransport(config: ServerConfig, entry: McpServerEntry): Promise<Transport> {
    // What a project names lies there, too.
    const folder = entry.source === 'project' ? dirname(dirname(entry.sourcePath)) : undefined;
    return (await loadConnections()).createServerTransport(config, folder);
  }

  /** Asks whether a project's own servers may start; undefined when nobody could decide. */
  protected async approveProjectServers(
    _form: ApprovalForm,
    _withdrawn: AbortSignal,
  ): Promise<boolean | undefined> {
    return undefined;
  }

  /** Ends questions, and requests to servers, when it fires. */
  protected get stopSignal(): AbortSignal | undefined {
    return undefined;
  }

  // ------------------------------------------------------------ the configuration

  /** One that is switched off ends at once. */
  setServerEnabled(serverEnabled: Record<string, boolean>): void {
    this.#serverEnabled = { ...serverEnabled };
    for (const entry of this.#servers.values()) if (!this.isEnabled(entry.name)) this.#switchOff(entry);
  }

  isEnabled(serverName: string): boolean {
    return !Object.hasOwn(this.#serverEnabled, serverName) || this.#serverEnabled[serverName] !== false;
  }

  /** Brings the servers in line with the files. One load follows the other, or two would start the same server. */
  #loadConfig(workspaceRoot: string): Promise<void> {
    const load = this.#loading.then(() => this.#load(workspaceRoot));
    this.#loading = load.catch(() => {});
    return load;
  }

  async #load(workspaceRoot: string) {
    this.#requireInUse();
    const shared = this.#sessionTokens && sharedSignInsOf(this.#sessionTokens);
    const forgetCount = shared?.forgetCount ?? 0;
    const merged = mergeSources(await this.readConfigSources(workspaceRoot), folderName =>
      this.#reservedFolders.has(folderName.toLowerCase()),
    );
    this.#requireInUse();
    for (const [name, entry] of this.#servers)
      if (!merged.has(name)) this.#closeInBackground(this.#remove(entry));
    for (const server of merged.values()) {
      const existing = this.#servers.get(server.name);
      if (existing && isSameServer(existing, server)) continue;
      if (existing) this.#closeInBackground(closeEntry(existing));
      const entry: McpServerEntry = {
        ...server,
        status: 'idle',
        needsAuthentication: false,
        tools: [],
        resources: [],
        closing: new AbortController(),
      };
      const credential = await this.#restoreSignIn(entry);
      this.#requireInUse();
      if (shared?.isForgottenSince(forgetCount, server.sourcePath, server.name)) {
        if (this.#servers.get(server.name) === existing) this.#servers.delete(server.name);
        continue;
      }
      // A keyring may take long to answer, and the user may have signed in anew meanwhile.
      if (credential && !this.#credentialOf(entry)) this.#setCredential(entry, credential);
      this.#servers.set(server.name, entry);
    }
  }

  async #readSource(source: McpConfigSource['source'], sourcePath: string): Promise<McpConfigSource> {
    try {
      this.#lastRead.set(sourcePath, await readMcpServerConfigs(sourcePath));
    } catch (error) {
      // Another program may be in the middle of writing it, which must not end the servers that run.
      console.warn('[CLI] Failed to read MCP config:', error);
    }
    return { source, sourcePath, config: this.#lastRead.get(sourcePath) ?? {} };
  }

  async #readProjectSource(workspaceRoot: string): Promise<McpConfigSource | undefined> {
    const path = this.#options.workspaceTrusted ? await projectMcpFile(workspaceRoot) : undefined;
    return path ? this.#readSource('project', path) : undefined;
  }

  async #askForProjectServers(workspaceRoot: string) {
    const { projectRoot = workspaceRoot } = this.#options;
    const project = await this.#readProjectSource(workspaceRoot);
    if (!project) return;
    const mayStart = (name: string) =>
      this.isEnabled(name) && !this.#reservedFolders.has(sanitizeFolderName(name).toLowerCase());
    await askToApprove(project, projectRoot, mayStart, (form, withdrawn) =>
      this.approveProjectServers(form, withdrawn),
    );
  }

  #enabledServers(): McpServerEntry[] {
    return [...this.#servers.values()].filter(({ name }) => this.isEnabled(name));
  }

  #requireInUse() {
    if (this.#isDisposed) throw connectionCanceled();
  }

  #closeInBackground(closing: Promise<void>) {
    this.#closings.add(closing);
    void closing.finally(() => this.#closings.delete(closing));
  }

  #switchOff(entry: McpServerEntry) {
    entry.closing.abort(new SwitchedOffError(entry.name));
    this.#closeInBackground(this.#remove(entry));
  }

  #remove(entry: McpServerEntry): Promise<void> {
    if (this.#servers.get(entry.name) === entry) this.#servers.delete(entry.name);
    return closeEntry(entry);
  }

  // ------------------------------------------------------------ connections

  async #getEnabledConnectedEntry(workspaceRoot: string, serverName: string): Promise<McpServerEntry> {
    await this.#loadConfig(workspaceRoot);
    const entry = this.#servers.get(serverName);
    if (!entry) throw new Error(`MCP server "${serverName}" is not configured.`);
    const requireEnabled = () => {
      if (!this.isEnabled(serverName)) throw new Error(`MCP server "${serverName}" is disabled.`);
    };
    requireEnabled();
    await this.#connectUnlessSilent(workspaceRoot, entry).catch(error => {
      requireEnabled();
      throw error;
    });
    return entry;
  }

  /** Chats leave one that has been silent for too long to `getStatus`, and wait for it again once it has answered. */
  async #connectUnlessSilent(workspaceRoot: string, entry: McpServerEntry) {
    const { tooLong } = silenceOf(entry);
    // Another chat may have waited in vain for one that serves this one.
    const isSilent = () => tooLong.aborted && entry.status !== 'connected';
    if (!isSilent()) {
      const connected = untilAborted(this.#ensureConnected(workspaceRoot, entry), tooLong);
      await untilAborted(connected, this.stopSignal).catch(error => {
        if (this.stopSignal?.aborted) throw new Error(STOPPED_CALL_ERROR, { cause: error });
        if (!isSilent()) throw error;
      });
    }
    if (isSilent()) {
      throw new Error(`The MCP server "${entry.name}" does not answer. Do without it, or try again later.`);
    }
  }

  /** One attempt at a time, which all who need the server share. */
  #ensureConnected(workspaceRoot: string, entry: McpServerEntry): Promise<void> {
    if (entry.status === 'connected') {
      if (!this.#isSignedInAnew(entry)) return Promise.resolve();
      const { client, transport } = entry;
      loseConnection(entry, client!);
      this.#closeInBackground(closeQuietly(client!, transport));
    }
    entry.connecting ??= this.#tryToConnect(workspaceRoot, entry).finally(
      () => (entry.connecting = undefined),
    );
    return entry.connecting;
  }

  async #tryToConnect(workspaceRoot: string, entry: McpServerEntry) {
    const { signal } = entry.closing;
    const silence = silenceOf(entry);
    silence.beginAttempt();
    try {
      // A program that is asked to end in the middle of its start may need a while for that.
      await untilCanceled(this.#connect(workspaceRoot, entry), signal);
      silence.endAttempt('answered');
    } catch (error) {
      const isStopped = signal.aborted || this.stopSignal?.aborted;
      silence.endAttempt(isStopped ? 'stopped' : hasTimedOut(error) ? 'timed out' : 'answered');
      entry.status = 'error';
      entry.needsAuthentication = isUrlServer(entry) && isSignInRefusal(error);
      entry.lastError = (error as Error).message || 'Failed to connect to MCP server';
      throw error;
    }
  }

  /** The error of a failure holds nothing that must stay between the user and the server. */
  async #connect(workspaceRoot: string, entry: McpServerEntry) {
    const credential = (entry.usedCredential = this.#credentialOf(entry));
    const secrets = new HiddenSecrets(entry.config, credential);
    const errorOutput = secrets.collectOutput();
    try {
      const { StdioTransport, signInRequired } = await loadConnections();
      if (!credential && (await this.requiresSignIn(entry))) throw signInRequired();
      const transport =
        credential && isUrlServer(entry)
          ? await this.signedInTransport(entry.config.url, credential)
          : await this.createTransport(entry.config, entry);
      if (transport instanceof StdioTransport) transport.onErrorOutput = errorOutput.add;
      const client = await this.createClient(transport);
      entry.openingTransport = transport;
      try {
        this.#requireStillWanted(entry);
        await withTimeout(client.connect(transport), LONGEST_GREETING_MS, async () => {
          throw new DOMException('The server took too long to connect.', 'TimeoutError');
        });
        this.#requireStillWanted(entry);
        entry.client = client;
        entry.transport = transport;
        client.onclose = () => loseConnection(entry, client);
        await this.#refreshServerDescriptors(workspaceRoot, entry);
        this.#requireStillWanted(entry);
        // Its program may have ended meanwhile.
        if (entry.client !== client) throw new Error('Connection closed');
      } catch (error) {
        const isServing = entry.client === client;
        entry.client = entry.transport = undefined;
        const closed = closeQuietly(client, transport);
        // A silent program has long said what it had to say.
        if (!hasTimedOut(error)) await closed;
        this.#requireStillWanted(entry);
        // Only now has everything been read that the program had to say. Of a server that runs it explains nothing.
        throw isServing ? error : withOutput(secrets.clean(error), errorOutput.end());
      } finally {
        entry.openingTransport = undefined;
      }
      entry.status = 'connected';
      entry.needsAuthentication = false;
      entry.lastError = undefined;
    } catch (error) {
      throw secrets.clean(error);
    }
  }

  #requireStillWanted(entry: McpServerEntry) {
    if (this.#isDisposed || entry.closing.signal.aborted) throw connectionCanceled();
  }

  /** A server that was started anew refuses the old session, and has done nothing yet. */
  async #onNewSessionIfLost<Answer>(
    workspaceRoot: string,
    entry: McpServerEntry,
    send: () => Promise<Answer>,
  ): Promise<Answer> {
    const { client } = entry;
    try {
      return await send();
    } catch (error) {
      if (!isSessionRefusal(error) || entry.client === client) throw error;
      await this.#connectUnlessSilent(workspaceRoot, entry);
      return send();
    }
  }

  async #request(entry: McpServerEntry, request: McpRequest): Promise<Record<string, unknown>> {
    const { client, transport } = entry;
    if (!client) throw new Error('Connection closed');
    try {
      return await (await loadConnections()).request(client, request, this.stopSignal);
    } catch (error) {
      // The server no longer knows the session; the next operation begins another one.
      const isSessionLost = transport?.sessionId !== undefined && isSessionRefusal(error);
      if (isSessionLost) {
        loseConnection(entry, client);
        void closeQuietly(client, transport);
      }
      const { reason } = entry.closing.signal;
      if (reason instanceof SwitchedOffError) throw reason;
      throw new HiddenSecrets(entry.config, this.#credentialOf(entry)).clean(error);
    }
  }

  /** Its first page; nothing from a server that has no such thing. */
  async #list(entry: McpServerEntry, kind: 'tools' | 'resources'): Promise<ListedItem[]> {
    try {
      const { [kind]: items } = await this.#request(entry, { method: `${kind}/list` });
      return objectsIn(items);
    } catch (error) {
      // Some servers have nothing but resources.
      const isOptional = kind === 'resources' || !entry.client?.getServerCapabilities()?.tools;
      if (isOptional && isMethodNotFoundError(error)) return [];
      throw error;
    }
  }

  async #refreshServerDescriptors(workspaceRoot: string, entry: McpServerEntry) {
    const hasResources = entry.client?.getServerCapabilities()?.resources !== undefined;
    [entry.tools, entry.resources] = await Promise.all([
      this.#list(entry, 'tools'),
      hasResources ? this.#list(entry, 'resources') : [],
    ]);
    if (!hasFolder(entry.folderName)) return;
    await writeServerDescriptors(join(await getDescriptorRoot(workspaceRoot), entry.folderName), entry);
  }

  async getStatus(
    workspaceRoot: string,
    { servers, keepsFailures = false, onKnown }: StatusQuestion = {},
  ): Promise<McpServerStatus[]> {
    await this.#loadConfig(workspaceRoot);
    const describeAll = () =>
      [...this.#servers.values()]
        .sort((a, b) => compareNames(a.name, b.name))
        .map(entry => this.#describe(entry));
    const hasFailed = (entry: McpServerEntry) =>
      entry.status === 'error' && !entry.connecting && !this.#isSignedInAnew(entry);
    const asked = this.#enabledServers()
      .filter(entry => !servers || servers.includes(entry.name))
      .filter(entry => !keepsFailures || !hasFailed(entry));
    // How the others are doing is known, however long these take.
    if (asked.length < this.#servers.size) onKnown?.(describeAll());
    await Promise.all(
      asked.map(async entry => {
        await this.#ensureConnected(workspaceRoot, entry).catch(() => {});
        onKnown?.(describeAll());
      }),
    );
    return describeAll();
  }

  #describe(entry: McpServerEntry): McpServerStatus {
    const { name, config, source, tools, resources, lastError } = entry;
    const enabled = this.isEnabled(name);
    return {
      name,
      status: enabled ? entry.status : 'disabled',
      enabled,
      needsAuthentication: this.#needsAuthentication(entry),
      signedInForSession: this.#sessionTokens
        ? isUrlServer(entry) && source !== 'project' && this.#sessionTokens.has(sessionKey(entry))
        : entry.sessionToken !== undefined,
      ...(entry.signInProblem !== undefined && { signInProblem: entry.signInProblem }),
      canSignInForSession: this.#canSignIn(entry),
      source,
      summary: 'url' in config ? config.url : [config.command, ...config.args].filter(Boolean).join(' '),
      ...(lastError !== undefined && { lastError }),
      toolCount: tools.length,
      resourceCount: resources.length,
    };
  }

  // ------------------------------------------------------------ sign-ins

  async signOutForSession(workspaceRoot: string, serverName: string): Promise<void> {
    await this.#loadConfig(workspaceRoot);
    const entry = this.#servers.get(serverName);
    if (!entry || !isUrlServer(entry) || !this.#credentialOf(entry)) {
      throw new Error('No active CLI sign-in for this server.');
    }
    await this.credentialsFor(entry)?.delete(savedCredentialName(entry));
    this.#sessionTokens?.delete(sessionKey(entry));
    this.#authChallenges.add(sessionKey(entry));
    entry.sessionToken = undefined;
    await this.#remove(entry);
  }

  async dropSignIn(sourcePath: string, serverName: string): Promise<void> {
    const entry = this.#servers.get(serverName);
    if (entry?.sourcePath !== sourcePath) return;
    entry.sessionToken = undefined;
    this.#closeInBackground(this.#remove(entry));
  }

  /** The old connection serves until the new one stands. */
  async #finishSignIn(workspaceRoot: string, entry: UrlServerEntry, credential: string, signal: AbortSignal) {
    const key = sessionKey(entry);
    const previous = this.#sessionTokens?.get(key);
    const candidate: McpServerEntry = {
      ...entry,
      ...{ sessionToken: credential, status: 'idle', needsAuthentication: false, lastError: undefined },
      signInProblem: undefined,
      ...{ client: undefined, transport: undefined, connecting: undefined, openingTransport: undefined },
      closing: new AbortController(),
    };
    const connected = this.#ensureConnected(workspaceRoot, candidate);
    try {
      await untilCanceled(connected, signal);
      this.#requireUnchanged(entry);
    } catch (error) {
      await closeEntry(candidate);
      throw error;
    }
    if (this.#sessionTokens) candidate.sessionToken = undefined;
    this.#setCredential(candidate, credential);
    this.#servers.set(entry.name, candidate);
    const wasChallenged = this.#authChallenges.delete(key);
    await closeEntry(entry);
    if (signal.aborted) {
      // The sign-in that there was may be saved nowhere.
      if (previous) this.#sessionTokens?.set(key, previous);
      else this.#sessionTokens?.delete(key);
      if (wasChallenged) this.#authChallenges.add(key);
      await this.#remove(candidate);
      throw connectionCanceled();
    }
    const store = this.credentialsFor(entry);
    if (!store) return false;
    const name = savedCredentialName(entry);
    try {
      await store.write(name, credential);
      return true;
    } catch {
      // The store has noted why.
      candidate.signInProblem = unsavedSignIn(name);
      return false;
    }
  }

  #requireUnchanged(entry: McpServerEntry) {
    this.#requireInUse();
    if (this.#servers.get(entry.name) === entry && this.isEnabled(entry.name)) return;
    throw new Error('MCP configuration changed during sign-in.');
  }

  #canSignIn(entry: McpServerEntry): entry is UrlServerEntry {
    return this.isEnabled(entry.name) && mayHoldSignIn(entry);
  }

  #needsAuthentication(entry: McpServerEntry): boolean {
    if (entry.status === 'error' && entry.needsAuthentication && !this.#isSignedInAnew(entry)) return true;
    return isUrlServer(entry) && this.#authChallenges.has(challengeKey(entry));
  }

  #isSignedInAnew(entry: McpServerEntry, usedCredential = entry.usedCredential): boolean {
    const credential = this.#credentialOf(entry);
    return credential !== undefined && !isSameSignIn(credential, usedCredential);
  }

  async #restoreSignIn(entry: McpServerEntry): Promise<string | undefined> {
    const store = this.credentialsFor(entry);
    if (!store || !mayHoldSignIn(entry)) return undefined;
    const name = savedCredentialName(entry);
    const shared = this.#sessionTokens?.get(sessionKey(entry));
    if (shared) {
      if (!(await store.has(name))) entry.signInProblem = unsavedSignIn(name);
      return shared;
    }
    try {
      const saved = await store.read(name);
      return typeof saved === 'string' ? saved : undefined;
    } catch (error) {
      entry.signInProblem = unreadableSignIn(error);
      return undefined;
    }
  }

  #credentialOf(entry: McpServerEntry): string | undefined {
    if (entry.sessionToken) return entry.sessionToken;
    if (!isUrlServer(entry) || hasHeaders(entry)) return undefined;
    return this.#sessionTokens?.get(sessionKey(entry));
  }

  #setCredential(entry: McpServerEntry, credential: string) {
    if (this.#sessionTokens && isUrlServer(entry)) this.#sessionTokens.set(sessionKey(entry), credential);
    else entry.sessionToken = credential;
  }
}
