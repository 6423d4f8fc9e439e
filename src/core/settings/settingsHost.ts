import { dirname, resolve } from 'node:path';
import type { ModelDescriptor } from '../../protocol/backend.ts';
import type { PartialSettings, ThirdPartyDiscovery } from '../../protocol/settings.ts';
import type {
  GatewayStatus,
  PluginConnectionState,
  SettingsChange,
  SettingsPayload,
  SettingsRemoteRefresh,
  SettingsRequests,
  SettingsRequestType,
  SettingsResponse,
  SlashCatalog,
} from '../../protocol/settingsRequests.ts';
import { isObject, trimmedText } from '../../protocol/values.ts';
import { CodexSignInCancelledError } from '../accounts/codexSignIn.ts';
import type { DesktopCodexAccounts } from '../accounts/desktopCodexAccounts.ts';
import type { ManualSkill } from '../library/manualSkills.ts';
import { listManualSkills } from '../library/manualSkills.ts';
import type { PushTarget } from '../pushTarget.ts';
import { clearBackendCache, outdateBackendCache } from '../service/backendCache.ts';
import type { BackendClient } from '../service/backendClient.ts';
import { getLoginBootstrap } from '../service/backendState.ts';
import { filterModelsBySettings, resolveDesktopNewSessionModel } from '../../protocol/modelValues.ts';
import { CodexSignIns } from './codexSignIns.ts';
import { loadConfig } from '../storage/config.ts';
import { LibraryRequests } from './libraryRequests.ts';
import { ensureMcpConfigFile, getMcpConfigPath } from '../mcp/mcpConfigFile.ts';
import {
  getMcpStatusAndServers,
  getProjectMcpServers,
  handleMcpSave,
  readProjectServers,
  type McpOverviewInput,
} from './mcpServers.ts';
import { decideProjectServer } from '../mcp/projectApprovals.ts';
import { desktopCredentials } from '../mcp/signIn/desktopCredentials.ts';
import { isMcpAuthCancelled, type McpServices } from '../mcp/mcpManager.ts';
import type { Library } from '../library/library.ts';
import type { PluginServices } from '../plugins/pluginServices.ts';
import { changePluginConnection, parsePluginConnectionRequest } from './pluginConnection.ts';
import {
  fetchAuthProfile,
  fetchPlans,
  findDashboardPage,
  openServiceClient,
  type SignIn,
} from './serviceAccount.ts';
import { getDefaultSettings, normalizePartial } from '../../protocol/settingsDocument.ts';
import {
  applyProjectSettings,
  getEffectiveSettings,
  getGlobalSettings,
  readProjectSettings,
  saveGlobalSettings,
  saveProjectSettings,
} from '../storage/settingsFiles.ts';
import { withTimeout } from '../withTimeout.ts';
import { buildSettingsPayload, type PayloadOptions } from './settingsPayload.ts';
import { workspaceKeyOf, Workspaces, type WorkspaceSources } from './workspaces.ts';

/** After these, what an earlier refresh has to tell may be out of date. */
const REFRESH_INVALIDATING_REQUESTS: ReadonlySet<string> = new Set<SettingsRequestType>([
  'settings:saveGlobal',
  'settings:saveProject',
  'settings:createScopedItem',
  'settings:updateScopedItem',
  'settings:deleteScopedItem',
  'settings:importExternalSkill',
  'settings:signIn',
  'settings:signOut',
  'settings:gatewayConnect',
  'settings:gatewayDisconnect',
  'settings:mcpSave',
  'settings:mcpApprove',
]);
const MAX_SETTINGS_READ_ATTEMPTS = 3;
/** An MCP server may take minutes to start, or never answer; a refresh then goes out without them first. */
const MCP_PATIENCE_MS = 1000;
/** For the state of everything after an account has been disconnected, which it is by then. */
const DISCONNECTED_PATIENCE_MS = 2000;
/** The chat reads the list of models with requests like this; every other read is the Settings screen's. */
const DESKTOP_CHAT_MODELS_REQUEST_PREFIX = 'desktop-chat-models:';

export interface SettingsHostNeeds extends WorkspaceSources {
  authManager: SignIn;
  gatewayAuthManager: Pick<
    DesktopCodexAccounts,
    'getGatewayAuth' | 'loginWithChatGpt' | 'getGatewayConnectionStatus' | 'logout'
  >;
  /** Stops whatever the agent is doing. */
  endRuns(): Promise<unknown>;
  /** Awaited before the user signs in to the service or out of it. */
  beforeAccountChange(): Promise<unknown>;
  /** The user has changed these settings in the window, and they are stored. */
  onSettingsChosen(chosen: PartialSettings): void;
  /** Not awaited: what has waited for somebody goes on. */
  afterAccountChange(): void;
  /** In the user's own browser; fails when none could be opened. */
  openExternal(url: string): Promise<void>;
  /** Answers why the file could not be opened; empty when it was. */
  openPath(path: string): Promise<string>;
  /** Moves it to the system's trash. */
  trash(path: string): Promise<void>;
  mcp: McpServices;
  plugins: PluginServices;
  library: Library;
  /** Why the environment of the user's shell is missing. */
  shellProblem?: string;
}

type ReadConsumer = 'settings' | 'chat-models';

/** What a refresh notes when it is asked for, to tell later whether anybody still wants it. */
interface RefreshStamp {
  mutation: number;
  reader?: { consumer: ReadConsumer; revision: number };
}

/** What the Settings screen is still to be told after its read. */
interface AwaitedRefresh {
  window: PushTarget;
  reader: SettingsReader;
  requestedRoot: unknown;
  /** How they are doing has been told before and is as it was, so none is started for it. */
  skipsMcpStatus: boolean;
}

/** The Settings screen's latest read. */
interface SettingsReader {
  window: PushTarget;
  requestId?: string;
  requestedRoot: unknown;
  revision: number;
  workspaceKey: string;
}

interface Request {
  type: string;
  message: Record<string, unknown>;
  requestId?: string;
  window: PushTarget;
  /** Runs once the request is answered; nobody waits for it. */
  afterwards?: () => Promise<void>;
}

/**
 * Answers the settings screens, and the main process's own questions about settings. Requests overlap freely. Each read
 * is answered at once with what is known on this machine and brought up to date later; counters of changes and of reads
 * keep a late refresh from showing what has been changed meanwhile.
 */
export class DesktopSettingsHost {
  readonly #needs: SettingsHostNeeds;
  readonly #workspaces: Workspaces;
  readonly #getProjectRoot = (workspaceRoot: string) => this.#workspaces.getProjectRoot(workspaceRoot);
  readonly #codexSignIns: CodexSignIns;
  readonly #library: LibraryRequests;
  readonly #openExternal: (url: string) => Promise<void>;
  #mutationRevision = 0;
  readonly #readRevisions = { settings: 0, 'chat-models': 0 };
  #settingsReader: SettingsReader | undefined;
  #awaitedRefresh: AwaitedRefresh | undefined;
  /** Fires when the Settings screen's refresh under way is overtaken. No other one starts MCP servers. */
  #refreshOvertaken = new AbortController();
  #mcpSignIn: AbortController | undefined;

  constructor(needs: SettingsHostNeeds) {
    this.#needs = needs;
    this.#workspaces = new Workspaces(needs);
    this.#openExternal = url => needs.openExternal(url);
    this.#codexSignIns = new CodexSignIns(needs.gatewayAuthManager, this.#openExternal);
    this.#library = new LibraryRequests(needs.library, path => needs.trash(path));
  }

  /** Answers false for messages that are not about settings; those are left to the caller. */
  async handle(message: unknown, window: PushTarget): Promise<boolean> {
    const fields = isObject(message) ? message : {};
    const type = typeof fields.type === 'string' ? fields.type : '';
    if (!type.startsWith('settings:')) return false;
    if (REFRESH_INVALIDATING_REQUESTS.has(type)) this.invalidateRemoteRefresh();
    const request: Request = {
      type,
      message: fields,
      requestId: typeof fields.requestId === 'string' ? fields.requestId : undefined,
      window,
    };
    const response = await this.#respond(request);
    window.send('desktop:host-message', response);
    if (request.afterwards) void request.afterwards();
    else if (REFRESH_INVALIDATING_REQUESTS.has(type)) void this.#resumeAwaitedRefresh();
    return true;
  }

  /** Drops the refreshes under way; for changes that don't come through `handle`. */
  invalidateRemoteRefresh(): void {
    this.#mutationRevision += 1;
    this.#overtakeRefresh();
  }

  #overtakeRefresh() {
    this.#refreshOvertaken.abort();
    this.#refreshOvertaken = new AbortController();
  }

  /** Shows the settings as they are by now, whoever has changed them. */
  async tellChange(): Promise<void> {
    const reader = this.#settingsReader;
    if (!reader || reader.window.destroyed) return;
    const workspaceRoot = await this.#workspaces.getWorkspaceRoot(reader.requestedRoot);
    const globalSettings = await getGlobalSettings();
    const projectSettings = await readProjectSettings(workspaceRoot);
    const effectiveSettings = await applyProjectSettings(globalSettings, projectSettings, workspaceRoot);
    const projectMcpServers = await getProjectMcpServers(workspaceRoot, this.#getProjectRoot);
    if (reader !== this.#settingsReader) return;
    const { requestId } = reader;
    const data = { globalSettings, effectiveSettings, projectMcpServers };
    const change: SettingsChange = { type: 'settings:changed', requestId, data };
    reader.window.send('desktop:host-message', change);
  }

  /** Those of the service's models that the settings of this workspace enable. */
  async getEnabledChatModels<Model>(models: Model[], workspaceRoot?: string): Promise<Model[]> {
    const root = await this.#workspaces.getWorkspaceRoot(workspaceRoot);
    return filterModelsBySettings(models, await getEffectiveSettings(root));
  }

  async resolveNewSessionModel(
    models: ModelDescriptor[],
    preferredModel: string | undefined,
    fallbackModel: string,
    workspaceRoot?: string,
  ): Promise<string> {
    const settings = await getEffectiveSettings(await this.#workspaces.getWorkspaceRoot(workspaceRoot));
    const enabled = filterModelsBySettings(models, settings);
    return resolveDesktopNewSessionModel(
      preferredModel,
      enabled,
      settings.general.defaultModel,
      fallbackModel,
    );
  }

  async listSlashCatalog(workspaceRoot: string): Promise<SlashCatalog> {
    const root = resolve(workspaceRoot);
    const [commands, skills] = await Promise.all([
      this.#needs.library.listScopedCommands(root).catch(error => {
        console.warn('[Desktop] Failed to list commands:', error);
        return [];
      }),
      this.listManualSkills(root),
    ]);
    return {
      commands: commands.map(({ name, slug, scope, description }) => ({
        name,
        slug,
        scope,
        ...(description && { description }),
      })),
      skills: skills.map(({ id, name, slug, description, source, scope, path, bytes }) => ({
        id,
        name,
        slug,
        ...(description && { description }),
        source,
        scope,
        directory: dirname(path),
        bytes,
      })),
    };
  }

  /** The skills that can be attached to a message, those of plugins last. */
  async listManualSkills(workspaceRoot: string): Promise<ManualSkill[]> {
    const { library, plugins } = this.#needs;
    const discovery = await getEffectiveSettings(workspaceRoot).then(
      settings => settings.rulesSkillsCommands.thirdPartyDiscovery,
      error => {
        console.warn('[Desktop] Failed to load skill discovery settings:', error);
        return { ...getDefaultSettings().rulesSkillsCommands.thirdPartyDiscovery, enabled: false };
      },
    );
    const sources = {
      listOwnSkills: (root: string) => library.listScopedItems(root, 'all', 'skills'),
      discoverExternalSkills: (root: string, settings: ThirdPartyDiscovery) =>
        library.discoverExternalSkills(root, settings),
    };
    const [skills, pluginSkills] = await Promise.all([
      listManualSkills(sources, workspaceRoot, discovery),
      plugins.pluginSkills(),
    ]);
    return [...skills, ...pluginSkills];
  }

  /** Fails with a sentence for the card of the plugin's server. */
  async pluginConnection(
    id: unknown,
    server: unknown,
    action: unknown,
    token?: unknown,
  ): Promise<PluginConnectionState> {
    const request = parsePluginConnectionRequest(id, server, action, token);
    const workspaceRoot = await this.#workspaces.getWorkspaceRoot();
    if (!workspaceRoot) throw new Error('Open a workspace to check the connection.');
    const { plugins } = this.#needs;
    return changePluginConnection({ plugins, openExternal: this.#openExternal }, request, workspaceRoot);
  }

  async #respond(request: Request): Promise<SettingsResponse> {
    const answer = { type: 'settings:response', requestId: request.requestId } as const;
    try {
      return { ...answer, ok: true, data: await this.#answer(request) };
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      return { ...answer, ok: false, data: null, error: message };
    }
  }

  async #answer(request: Request): Promise<unknown> {
    const { type } = request;
    if (!Object.hasOwn(this.#answers, type)) throw new Error(`Unsupported settings message: ${type}`);
    return this.#answers[type as SettingsRequestType](request);
  }

  readonly #answers: {
    [Type in SettingsRequestType]: (
      request: Request,
    ) => Promise<SettingsRequests[Type]['answer']> | SettingsRequests[Type]['answer'];
  } = {
    'settings:get': request => this.#readSettings(request),
    'settings:saveGlobal': request => this.#saveGlobal(request),
    'settings:saveProject': request => this.#saveProject(request),

    'settings:listScopedItems': async ({ message }) =>
      this.#library.list(message, await this.#rootOf(message)),
    'settings:createScopedItem': async ({ message }) =>
      this.#library.create(message, await this.#rootOf(message)),
    'settings:updateScopedItem': async ({ message }) =>
      this.#library.update(message, await this.#rootOf(message)),
    'settings:deleteScopedItem': async ({ message }) =>
      this.#library.delete(message, await this.#rootOf(message)),
    'settings:importExternalSkill': async ({ message }) =>
      this.#library.import(message, await this.#rootOf(message)),
    'settings:discoverExternalSkills': async ({ message }) => {
      const root = await this.#rootOf(message);
      const { thirdPartyDiscovery } = (await getEffectiveSettings(root)).rulesSkillsCommands;
      return { items: await this.#needs.library.discoverExternalSkills(root, thirdPartyDiscovery) };
    },

    'settings:getAuthProfile': async () => {
      this.#needs.authManager.askAgain();
      return { authProfile: await this.#fetchFromService(fetchAuthProfile) };
    },
    'settings:getPlans': async () => ({ plans: await this.#fetchFromService(fetchPlans) }),
    'settings:signIn': async () => {
      const { backendUrl } = await loadConfig();
      await this.changeAccount(() =>
        this.#needs.authManager.loginInteractive(backendUrl, () => getLoginBootstrap(backendUrl)),
      );
      return { authProfile: await this.#fetchFromService(fetchAuthProfile) };
    },
    'settings:signOut': async () => {
      await this.signOut();
      return { authProfile: { signedIn: false } };
    },
    'settings:openBilling': () => this.#openDashboard(),
    'settings:openDashboard': () => this.#openDashboard(),
    'settings:openExternal': async ({ message }) => {
      await this.#openExternal(readWebAddress(message.url));
      return { opened: true };
    },

    'settings:gatewayConnect': request => this.#connectGateway(request),
    'settings:gatewayDisconnect': async request => {
      await this.#needs.gatewayAuthManager.logout(readGatewayId(request.message));
      const workspaceRoot = await this.#rootOf(request.message);
      const answered = new AbortController();
      const payload = this.#loadPayload(workspaceRoot, { unwanted: answered.signal });
      try {
        // The page would take a long wait for a failure.
        return await withTimeout(payload, DISCONNECTED_PATIENCE_MS, () => {
          request.afterwards = () => this.#refreshSettingsReader(request, workspaceRoot);
          return this.#loadPayload(workspaceRoot, { cacheOnly: true });
        });
      } finally {
        answered.abort();
      }
    },
    'settings:gatewaySignInCancel': ({ message }) => ({
      cancelled: this.#codexSignIns.cancel(trimmedText(message.gatewayId)),
    }),
    'settings:gatewaySignInOpen': async ({ message }) => ({
      opened: await this.#codexSignIns.reopenPage(trimmedText(message.gatewayId)),
    }),

    'settings:mcpStatus': async ({ message }) => {
      desktopCredentials().askAgain();
      return this.#readMcpServers(await this.#rootOf(message), { isPatient: true });
    },
    'settings:mcpSave': async ({ message }) => {
      const root = await this.#rootOf(message);
      await handleMcpSave(this.#needs.mcp, message);
      return this.#readMcpServers(root);
    },
    'settings:mcpApprove': async ({ message }) => {
      const root = await this.#rootOf(message);
      if (!root) throw new Error('Project settings require an open workspace.');
      const { id, approved } = message;
      const source = await readProjectServers(root);
      await decideProjectServer(source, await this.#getProjectRoot(root), id, approved === true);
      return this.#readMcpServers(root);
    },
    'settings:mcpSignIn': ({ message }) => this.#signInToMcpServer(message),
    'settings:mcpSignInCancel': () => {
      this.#mcpSignIn?.abort();
      return {};
    },
    'settings:mcpOpenFile': () => this.#openMcpFile(),
  };

  #rootOf({ workspaceRoot }: Record<string, unknown>) {
    return this.#workspaces.getWorkspaceRoot(workspaceRoot);
  }

  async #openDashboard(): Promise<{ opened: true }> {
    await this.#openExternal(await findDashboardPage(this.#needs.authManager));
    return { opened: true };
  }

  // ------------------------------------------------------------ reads, saves and the refreshes after them

  async #readSettings(request: Request): Promise<SettingsPayload> {
    const { requestId, window, message } = request;
    const consumer = requestId?.startsWith(DESKTOP_CHAT_MODELS_REQUEST_PREFIX) ? 'chat-models' : 'settings';
    const revision = (this.#readRevisions[consumer] += 1);
    const stamp: RefreshStamp = { mutation: this.#mutationRevision, reader: { consumer, revision } };
    if (consumer === 'settings') {
      const { workspaceRoot: requestedRoot } = message;
      const workspaceKey = workspaceKeyOf(requestedRoot);
      this.#settingsReader = { window, requestId, requestedRoot, revision, workspaceKey };
      this.#overtakeRefresh();
      // The user may come from the browser, where a plan was bought.
      outdateBackendCache('authProfile');
    }
    const read = async () => this.#loadPayload(await this.#rootOf(message), { cacheOnly: true });
    let payload = await read();
    for (let reads = 1; reads < MAX_SETTINGS_READ_ATTEMPTS; reads += 1) {
      if (stamp.mutation === this.#mutationRevision) break;
      stamp.mutation = this.#mutationRevision;
      payload = await read();
    }
    request.afterwards = () => this.#backgroundRefresh(window, stamp, requestId, message.workspaceRoot);
    return payload;
  }

  async #saveGlobal(request: Request) {
    const { message } = request;
    const globalSettings = await saveGlobalSettings(message.settings);
    const chosen = normalizePartial(message.settings);
    this.#needs.onSettingsChosen(chosen);
    const workspaceRoot = await this.#rootOf(message);
    const projectSettings = await readProjectSettings(workspaceRoot);
    const effectiveSettings = await applyProjectSettings(globalSettings, projectSettings, workspaceRoot);
    request.afterwards = () => this.#refreshSettingsReader(request, workspaceRoot, !chosen.mcp);
    return { workspaceRoot, globalSettings, effectiveSettings };
  }

  async #saveProject(request: Request) {
    const { message } = request;
    const workspaceRoot = await this.#rootOf(message);
    if (!workspaceRoot) throw new Error('Project settings require an open workspace.');
    const projectSettings = await saveProjectSettings(workspaceRoot, message.settings);
    const effectiveSettings = await getEffectiveSettings(workspaceRoot);
    const leavesMcp = !normalizePartial(message.settings).mcp;
    request.afterwards = () => this.#refreshSettingsReader(request, workspaceRoot, leavesMcp);
    return { workspaceRoot, projectSettings, effectiveSettings };
  }

  /** The change has dropped the refresh that the Settings screen was waiting for, so it gets another. */
  async #refreshSettingsReader(
    { window, message }: Request,
    workspaceRoot: string | undefined,
    leavesMcp = false,
  ) {
    // As it is by now: the refresh of what was changed or read since the request arrived didn't know of its answer.
    const reader = this.#settingsReader;
    if (reader?.workspaceKey !== workspaceKeyOf(message.workspaceRoot)) await this.#resumeAwaitedRefresh();
    else
      await this.#backgroundRefresh(
        window,
        this.#stampFor(reader),
        reader.requestId,
        workspaceRoot,
        leavesMcp,
      );
  }

  /** A change drops the refresh under way, which then begins anew; the Settings screen would wait for ever. */
  async #resumeAwaitedRefresh() {
    const awaited = this.#awaitedRefresh;
    if (!awaited || awaited.reader !== this.#settingsReader) return;
    const { window, reader, requestedRoot, skipsMcpStatus } = awaited;
    const stamp = this.#stampFor(reader);
    await this.#backgroundRefresh(window, stamp, reader.requestId, requestedRoot, skipsMcpStatus);
  }

  /** Tells the page how things stand outside this machine, unless that has been overtaken. Never fails. */
  async #backgroundRefresh(
    window: PushTarget,
    stamp: RefreshStamp,
    requestId: string | undefined,
    requestedRoot: unknown,
    leavesMcp = false,
  ) {
    const reader = this.#settingsReader;
    const isForSettings = stamp.reader?.consumer === 'settings' && stamp.reader.revision === reader?.revision;
    const skipsMcpStatus = leavesMcp && this.#awaitedRefresh?.skipsMcpStatus !== false;
    const awaited = isForSettings ? { window, reader: reader!, requestedRoot, skipsMcpStatus } : undefined;
    if (awaited) {
      this.#awaitedRefresh = awaited;
      this.#overtakeRefresh();
    }
    const { signal: unwanted } = this.#refreshOvertaken;
    const isUnwanted = () =>
      window.destroyed ||
      this.#isRefreshStale(stamp) ||
      (awaited !== undefined && awaited !== this.#awaitedRefresh);
    if (isUnwanted()) return;
    const tell = async (data: SettingsRemoteRefresh['data']) => {
      // Without a requested folder, the user may have gone to another project meanwhile.
      const currentRoot = await this.#workspaces.getWorkspaceRoot(requestedRoot);
      if (isUnwanted() || currentRoot !== data.workspaceRoot) return false;
      const refresh: SettingsRemoteRefresh = { type: 'settings:remoteRefresh', requestId, data };
      window.send('desktop:host-message', refresh);
      return true;
    };
    const warn = (error: unknown) => console.warn('[Desktop Settings] Background refresh failed:', error);
    let patience: NodeJS.Timeout | undefined;
    try {
      const payload = await this.#loadPayload(await this.#workspaces.getWorkspaceRoot(requestedRoot), {
        // The chat reads its models whenever the user goes to another project.
        skipsMcpStatus: skipsMcpStatus || stamp.reader?.consumer === 'chat-models',
        unwanted,
        onKnown: known =>
          (patience = setTimeout(() => void tell(remotePartOf(known)).catch(warn), MCP_PATIENCE_MS)),
      });
      clearTimeout(patience);
      const news: SettingsRemoteRefresh['data'] = remotePartOf(payload);
      if (skipsMcpStatus) delete news.mcpStatus;
      if ((await tell(news)) && awaited) this.#awaitedRefresh = undefined;
    } catch (error) {
      clearTimeout(patience);
      warn(error);
    }
  }

  #isRefreshStale({ mutation, reader }: RefreshStamp) {
    if (mutation !== this.#mutationRevision) return true;
    return reader !== undefined && reader.revision !== this.#readRevisions[reader.consumer];
  }

  #stampFor(reader: SettingsReader | undefined): RefreshStamp {
    return {
      mutation: this.#mutationRevision,
      ...(reader && { reader: { consumer: 'settings', revision: reader.revision } }),
    };
  }

  #loadPayload(workspaceRoot: string | undefined, options?: PayloadOptions): Promise<SettingsPayload> {
    const sources = { ...this.#needs, getProjectRoot: this.#getProjectRoot };
    return buildSettingsPayload(sources, workspaceRoot, options);
  }

  // ------------------------------------------------------------ accounts

  async #fetchFromService<T>(fetch: (client: BackendClient, backendUrl: string) => Promise<T>): Promise<T> {
    const { backendUrl } = await loadConfig();
    return fetch(await openServiceClient(this.#needs.authManager, backendUrl), backendUrl);
  }

  /** What was begun as this user must not go on as the next one. */
  async signOut(): Promise<void> {
    await this.#needs.endRuns();
    await this.changeAccount(() => this.#needs.authManager.logout());
  }

  /** Signs in or out, wherever that was asked for, and forgets what belonged to the account before. */
  async changeAccount(change: () => Promise<unknown>): Promise<void> {
    await this.#needs.beforeAccountChange();
    this.invalidateRemoteRefresh();
    await change();
    await clearBackendCache(['authProfile', 'plans']);
    // A refresh that began while the user was in the browser still shows the account before.
    this.invalidateRemoteRefresh();
    this.#needs.afterAccountChange();
  }

  async #connectGateway(request: Request): Promise<SettingsRequests['settings:gatewayConnect']['answer']> {
    const { message, window } = request;
    const { gatewayAuthManager } = this.#needs;
    const gatewayId = readGatewayId(message);
    if (gatewayId !== 'codex') {
      const auth = await gatewayAuthManager.getGatewayAuth(gatewayId);
      if (!auth) throw new Error('OpenAI Codex sign-in was not completed.');
      return this.#loadPayload(await this.#rootOf(message));
    }
    try {
      await this.#codexSignIns.signIn(window);
    } catch (error) {
      if (error instanceof CodexSignInCancelledError) return { gatewayId, cancelled: true };
      throw error;
    }
    // Nothing after this may make a completed sign-in look like a failed one.
    let gatewayStatus: GatewayStatus = { gatewayId, connected: true };
    try {
      gatewayStatus = { gatewayId, ...(await gatewayAuthManager.getGatewayConnectionStatus(gatewayId)) };
    } catch (error) {
      console.warn('[Desktop Settings] Could not read the new Codex status:', error);
    }
    request.afterwards = async () => {
      this.invalidateRemoteRefresh();
      try {
        await this.#refreshSettingsReader(request, await this.#rootOf(message), true);
      } catch (error) {
        console.warn('[Desktop Settings] Refresh after Codex sign-in failed:', error);
      }
    };
    return { gatewayId, gatewayStatus };
  }

  // ------------------------------------------------------------ MCP servers

  async #readMcpServers(
    workspaceRoot: string | undefined,
    options?: Pick<McpOverviewInput, 'isPatient' | 'signIn'>,
  ) {
    const config = await loadConfig();
    const { serverEnabled } = (await getEffectiveSettings(workspaceRoot)).mcp;
    const getProjectRoot = this.#getProjectRoot;
    return getMcpStatusAndServers(this.#needs.mcp, {
      config,
      workspaceRoot,
      getProjectRoot,
      serverEnabled,
      ...options,
    });
  }

  async #signInToMcpServer(
    message: Record<string, unknown>,
  ): Promise<SettingsRequests['settings:mcpSignIn']['answer']> {
    if (this.#mcpSignIn) throw new Error('Another MCP sign-in is in progress.');
    const { signal } = (this.#mcpSignIn = new AbortController());
    try {
      const workspaceRoot = await this.#rootOf(message);
      if (!workspaceRoot) throw new Error('Open a workspace before signing in.');
      const name = trimmedText(message.name);
      const url = trimmedText(message.url);
      if (!name || !url) throw new Error('Select an HTTPS MCP server.');
      const openBrowser = this.#openExternal;
      return await this.#readMcpServers(workspaceRoot, { signIn: { name, url, signal, openBrowser } });
    } catch (error) {
      if (signal.aborted || isMcpAuthCancelled(error)) return { cancelled: true };
      throw error;
    } finally {
      this.#mcpSignIn = undefined;
    }
  }

  async #openMcpFile() {
    const path = resolve(getMcpConfigPath(await loadConfig()));
    const created = await ensureMcpConfigFile(path);
    const failure = await this.#needs.openPath(path);
    if (failure) throw new Error(failure);
    return { created };
  }
}

/** The answer to the read has told the rest already. */
function remotePartOf<Payload extends SettingsRemoteRefresh['data'] & Partial<SettingsPayload>>(
  payload: Payload,
) {
  const { globalSettings, projectSettings, effectiveSettings, dashboardUrl, shellProblem, ...data } = payload;
  return data;
}

function readGatewayId({ gatewayId }: Record<string, unknown>) {
  const id = trimmedText(gatewayId);
  if (!id) throw new Error('Gateway id is required.');
  return id;
}

function readWebAddress(value: unknown) {
  const text = trimmedText(value);
  if (!text) throw new Error('URL is required.');
  if (!URL.canParse(text)) throw new Error('Invalid URL.');
  const { protocol, href } = new URL(text);
  if (protocol !== 'https:') throw new Error('Only https URLs are allowed.');
  return href;
}
