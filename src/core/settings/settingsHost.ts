/*
 * Takes settings messages from windows and answers each from a table of handlers. A message goes
 * from handle through #respond to its entry in #answers; the response is sent, and then #tellNews
 * may gather slower facts and push them as a refresh. The two readers in #readers link these
 * halves: each holds what it is still owed and an abort signal for the gathering under way. A
 * change outdates both before it runs, and #expectNews has to record what it led to before
 * #tellNews is called, which does nothing for a reader without news. Running MCP servers are
 * shared by all of this through #mcpManagers.
 */
import { dirname, resolve } from 'node:path';
import type { ModelDescriptor } from '../../protocol/settings/backend.ts';
import type { ThirdPartyDiscovery } from '../../protocol/settings/settings.ts';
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
} from '../../protocol/settings/settingsRequests.ts';
import { isObject, trimmedText } from '../../protocol/values/values.ts';
import { CodexSignInCancelledError } from '../accounts/codexSignIn.ts';
import type { DesktopCodexAccounts } from '../accounts/desktopCodexAccounts.ts';
import type { ManualSkill } from '../library/manualSkills.ts';
import { listManualSkills } from '../library/manualSkills.ts';
import type { PushTarget } from '../pushTarget.ts';
import { clearBackendCache, outdateBackendCache } from '../service/backendCache.ts';
import type { BackendClient } from '../service/backendClient.ts';
import { getLoginBootstrap } from '../service/backendState.ts';
import {
  filterModelsBySettings,
  resolveDesktopNewSessionModel,
} from '../../protocol/settings/modelValues.ts';
import { CodexSignIns } from './codexSignIns.ts';
import { loadConfig } from '../storage/settings/config.ts';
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
import { getDefaultSettings, normalizePartial } from '../../protocol/settings/settingsDocument.ts';
import {
  applyProjectSettings,
  getEffectiveSettings,
  getGlobalSettings,
  readProjectSettings,
  saveGlobalSettings,
  saveProjectSettings,
} from '../storage/settings/settingsFiles.ts';
import { withTimeout } from '../withTimeout.ts';
import { ProjectManagers } from './projectManagers.ts';
import { buildSettingsPayload, type PayloadOptions } from './settingsPayload.ts';
import { workspaceKeyOf, Workspaces, type WorkspaceSources } from './workspaces.ts';

/** After these, what the readers are being told may be out of date. */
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
/**
 * Bounds the repetition in #readSettings: the third result is returned even if a change outdated
 * it as well.
 */
const MAX_SETTINGS_READ_ATTEMPTS = 3;
/** For the state of everything after an account has been connected or disconnected, which it is by then. */
const PAYLOAD_PATIENCE_MS = 2000;
/** The chat reads the list of models with requests like this; every other read is the Settings screen's. */
const DESKTOP_CHAT_MODELS_REQUEST_PREFIX = 'desktop-chat-models:';

/**
 * Workspaces gets this same object, while #loadPayload spreads it. A spread copies own properties
 * only, so methods that sit on a prototype of the object itself would be missing there.
 */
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
  /** Not awaited: what has waited for somebody goes on. */
  afterAccountChange(): void;
  /** In the user's own browser; fails when none could be opened. */
  openExternal(url: string): Promise<void>;
  /** Answers why the file could not be opened; empty when it was. */
  openPath(path: string): Promise<string>;
  /** Moves it to the system's trash. */
  trash(path: string): Promise<void>;
  /**
   * Handed to ProjectManagers for running servers, and to handleMcpSave for changing their file.
   */
  mcp: McpServices;
  plugins: PluginServices;
  library: Library;
  /** Why the environment of the user's shell is missing. */
  shellProblem?: string;
}

/** The latest read of the Settings screen, or of the chat's models, and what its reader is still to be told. */
class SettingsReader {
  readonly window: PushTarget;
  readonly requestId?: string;
  /**
   * Kept as the page sent it and resolved again for each refresh, because without a folder the
   * answer depends on where the user is by then.
   */
  readonly requestedRoot: unknown;
  /** Missing when the reader knows everything. */
  news?: { mcpStatus: boolean };
  /**
   * There from the start, so that outdate works on a reader that has not gathered yet.
   */
  #gathering = new AbortController();

  constructor({ window, requestId, message }: Request) {
    this.window = window;
    this.requestId = requestId;
    this.requestedRoot = message.workspaceRoot;
  }

  /** From now on anew. The signal fires when what is gathered is out of date. */
  gather(): AbortSignal {
    // Stopping the former gathering first means a reader has at most one whose signal has not
    // fired.
    this.outdate();
    this.#gathering = new AbortController();
    return this.#gathering.signal;
  }

  outdate() {
    // Touches only the gathering. The news stays owed, and the next #tellNews begins again for it;
    // repeated calls do no harm.
    this.#gathering.abort();
  }
}

/**
 * One message on its way through the host. The fields in message are unchecked input, so each
 * handler tests those it uses. Only #readSettings sets the reader.
 */
interface Request {
  type: string;
  message: Record<string, unknown>;
  requestId?: string;
  window: PushTarget;
  /** Is told its news once the request is answered. */
  reader?: SettingsReader;
}

/**
 * Answers the settings screens, and the main process's own questions about settings. Requests overlap freely. Each read
 * is answered at once with what is known on this machine, and its reader is told the rest later. A change or another read
 * meanwhile outdates what is being gathered for that.
 */
export class DesktopSettingsHost {
  readonly #needs: SettingsHostNeeds;
  readonly #workspaces: Workspaces;
  /**
   * An arrow function keeps its this when passed to other modules. It looks up #workspaces when
   * called, so it may be defined before the constructor has filled that field.
   */
  readonly #getProjectRoot = (workspaceRoot: string) => this.#workspaces.getProjectRoot(workspaceRoot);
  readonly #codexSignIns: CodexSignIns;
  readonly #library: LibraryRequests;
  readonly #openExternal: (url: string) => Promise<void>;
  readonly #mcpManagers: ProjectManagers;
  /**
   * One place for each kind, shared by all windows: a read from a second window takes over from
   * the first.
   */
  readonly #readers: { settings?: SettingsReader; models?: SettingsReader } = {};
  /**
   * Present while a sign-in to an MCP server is under way, and thus also the lock against a second
   * one.
   */
  #mcpSignIn: AbortController | undefined;

  constructor(needs: SettingsHostNeeds) {
    this.#needs = needs;
    this.#workspaces = new Workspaces(needs);
    // Has to be set before CodexSignIns is built below, which takes the function's value at that
    // moment.
    this.#openExternal = url => needs.openExternal(url);
    this.#mcpManagers = new ProjectManagers(needs.mcp, needs.plugins);
    this.#codexSignIns = new CodexSignIns(needs.gatewayAuthManager, this.#openExternal);
    this.#library = new LibraryRequests(needs.library, path => needs.trash(path));
  }

  /** Answers false for messages that are not about settings; those are left to the caller. */
  async handle(message: unknown, window: PushTarget): Promise<boolean> {
    // Anything that is not an object becomes an empty one, gets an empty type and is left to the
    // caller like a foreign message.
    const fields = isObject(message) ? message : {};
    const type = typeof fields.type === 'string' ? fields.type : '';
    if (!type.startsWith('settings:')) return false;
    const isChange = REFRESH_INVALIDATING_REQUESTS.has(type);
    // Done before the change is carried out, so that a refresh begun earlier cannot report the
    // state before it as news.
    if (isChange) this.#outdateNews();
    const request: Request = {
      type,
      message: fields,
      requestId: typeof fields.requestId === 'string' ? fields.requestId : undefined,
      window,
    };
    // Failures come back as a response too, so the line that sends is reached either way.
    const response = await this.#respond(request);
    window.send('desktop:host-message', response);
    // After a change it is the Settings screen that may be owed something, whoever sent the
    // request; after a read it is that read's reader. Other requests have no reader and the call
    // ends at once. It is not awaited, so handle resolves with the answer and not with the
    // refresh.
    void this.#tellNews(isChange ? this.#readers.settings : request.reader);
    return true;
  }

  #outdateNews() {
    this.#readers.settings?.outdate();
    this.#readers.models?.outdate();
  }

  /** Shows the settings as they are by now, whoever has changed them. */
  async tellChange(): Promise<void> {
    const reader = this.#readers.settings;
    if (!reader || reader.window.destroyed) return;
    const workspaceRoot = await this.#workspaces.getWorkspaceRoot(reader.requestedRoot);
    const globalSettings = await getGlobalSettings();
    const projectSettings = await readProjectSettings(workspaceRoot);
    const effectiveSettings = await applyProjectSettings(globalSettings, projectSettings, workspaceRoot);
    const projectMcpServers = await getProjectMcpServers(workspaceRoot, this.#getProjectRoot);
    // A newer read may have come in during the awaits. It has its own answer, and the old request
    // id would mean nothing to its screen.
    if (reader !== this.#readers.settings) return;
    const { requestId } = reader;
    const data = { globalSettings, effectiveSettings, projectMcpServers };
    const change: SettingsChange = { type: 'settings:changed', requestId, data };
    reader.window.send('desktop:host-message', change);
  }

  /** Those of the service's models that the settings of this workspace enable. */
  async getEnabledChatModels<Model>(models: Model[], workspaceRoot?: string): Promise<Model[]> {
    // Fails for a folder that the workspaces do not know, even when the list of models is empty.
    const root = await this.#workspaces.getWorkspaceRoot(workspaceRoot);
    return filterModelsBySettings(models, await getEffectiveSettings(root));
  }

  /**
   * The list is first cut down to what the workspace enables, and the choice is made from the
   * rest. With a and b offered and only b enabled, a preferred a gives b.
   */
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
    // Both lists are read side by side. If the commands fail they come out empty, with a warning,
    // and the skills are still shown.
    const [commands, skills] = await Promise.all([
      this.#needs.library.listScopedCommands(root).catch(error => {
        console.warn('[Desktop] Failed to list commands:', error);
        return [];
      }),
      this.listManualSkills(root),
    ]);
    // Copies field by field, so nothing else of a command or skill reaches the page. An empty
    // description is left out, because spreading an empty string or undefined adds nothing.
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
    // Unreadable settings cost only the skills of third parties; the user's own and those of
    // plugins are still listed.
    const discovery = await getEffectiveSettings(workspaceRoot).then(
      settings => settings.rulesSkillsCommands.thirdPartyDiscovery,
      error => {
        console.warn('[Desktop] Failed to load skill discovery settings:', error);
        // Stands after the defaults so that it overrides them: with the user's choice unknown,
        // nothing foreign is searched for.
        return { ...getDefaultSettings().rulesSkillsCommands.thirdPartyDiscovery, enabled: false };
      },
    );
    // Wrapped in functions so that the library's methods are called on the library and keep their
    // this.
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
    // Malformed input is turned down here, before a workspace is looked up or a plugin touched.
    const request = parsePluginConnectionRequest(id, server, action, token);
    const workspaceRoot = await this.#workspaces.getWorkspaceRoot();
    if (!workspaceRoot) throw new Error('Open a workspace to check the connection.');
    const { plugins } = this.#needs;
    return changePluginConnection({ plugins, openExternal: this.#openExternal }, request, workspaceRoot);
  }

  async #respond(request: Request): Promise<SettingsResponse> {
    const answer = { type: 'settings:response', requestId: request.requestId } as const;
    try {
      // The await has to stay inside the try. Without it a rejected handler would slip past the
      // catch, and data would be a promise.
      return { ...answer, ok: true, data: await this.#answer(request) };
    } catch (error) {
      // Whatever was thrown, the page gets text: an Error gives its message, any other value is
      // turned into a string.
      const message = error instanceof Error ? error.message : String(error);
      return { ...answer, ok: false, data: null, error: message };
    }
  }

  async #answer(request: Request): Promise<unknown> {
    const { type } = request;
    // The type is text from the page, and the cast below checks nothing at run time. Only entries
    // of the table itself count, not what an object inherits.
    if (!Object.hasOwn(this.#answers, type)) throw new Error(`Unsupported settings message: ${type}`);
    return this.#answers[type as SettingsRequestType](request);
  }

  /**
   * The mapped type demands a handler for each request type, with the matching answer, so a new
   * type does not compile until it has one. The functions reach the other fields only when called,
   * after the constructor is done.
   */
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
      // Uses the settings in force for this folder, so a project can decide for itself what is
      // searched.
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
      // Comes after changeAccount, which has dropped the cached profile; earlier it could show the
      // previous user.
      return { authProfile: await this.#fetchFromService(fetchAuthProfile) };
    },
    'settings:signOut': async () => {
      await this.signOut();
      // Known without asking the service, since signOut rejects when the sign-out fails.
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
      // Awaited first, so that the state loaded next is that after the disconnection.
      await this.#needs.gatewayAuthManager.logout(readGatewayId(request.message));
      return this.#loadPayloadInTime(request);
    },
    'settings:gatewaySignInCancel': ({ message }) => ({
      cancelled: this.#codexSignIns.cancel(trimmedText(message.gatewayId)),
    }),
    'settings:gatewaySignInOpen': async ({ message }) => ({
      opened: await this.#codexSignIns.reopenPage(trimmedText(message.gatewayId)),
    }),

    'settings:mcpStatus': async request => {
      desktopCredentials().askAgain();
      // Started but not awaited, so the next two steps run while the servers are still being
      // asked. The request itself is answered only once this is done.
      const answer = this.#readMcpServers(await this.#rootOf(request.message));
      // One server that doesn't answer must not keep back how the others are doing.
      this.#expectNews(request, true);
      // Called here because handle does not do it for this type: it is not among the invalidating
      // requests and sets no reader.
      void this.#tellNews(this.#readers.settings);
      return answer;
    },
    'settings:mcpSave': async ({ message }) => {
      // Looked up before the save, so a folder that is refused leaves the file untouched.
      const root = await this.#rootOf(message);
      await handleMcpSave(this.#needs.mcp, message);
      // Takes up again what handle stopped, without waiting for the server just saved. If the
      // screen is owed nothing, nothing happens.
      void this.#tellNews(this.#readers.settings);
      const isNew = message.action === 'upsert';
      // Only a server that was added or changed is named in the question; after any other action
      // the list is empty.
      return this.#readMcpServers(root, { servers: isNew ? [trimmedText(message.name)] : [] });
    },
    'settings:mcpApprove': async ({ message }) => {
      const root = await this.#rootOf(message);
      if (!root) throw new Error('Project settings require an open workspace.');
      const { id, approved } = message;
      const source = await readProjectServers(root);
      // Only the value true approves. A missing field, 1 or the text 'true' all count as
      // withdrawal.
      const name = await decideProjectServer(source, await this.#getProjectRoot(root), id, approved === true);
      void this.#tellNews(this.#readers.settings);
      // Once it is withdrawn, the user's own server of that name is in force again.
      return this.#readMcpServers(root, { servers: [name] });
    },
    'settings:mcpSignIn': ({ message }) => this.#signInToMcpServer(message),
    'settings:mcpSignInCancel': () => {
      // Does not wait for the end: the request that began the sign-in answers cancelled by itself.
      // With none under way this does nothing.
      this.#mcpSignIn?.abort();
      return {};
    },
    'settings:mcpOpenFile': () => this.#openMcpFile(),
  };

  /**
   * Turns the folder named by the page into a known workspace, and rejects for one that is not.
   * The result may be undefined when nothing is open, so handlers that need a folder check for
   * that.
   */
  #rootOf({ workspaceRoot }: Record<string, unknown>) {
    return this.#workspaces.getWorkspaceRoot(workspaceRoot);
  }

  async #openDashboard(): Promise<{ opened: true }> {
    // Fails before any browser is involved when no dashboard address is known.
    await this.#openExternal(await findDashboardPage(this.#needs.authManager));
    return { opened: true };
  }

  // ------------------------------------------------------------ reads and saves, and what readers are told later

  async #readSettings(request: Request): Promise<SettingsPayload> {
    const isForChat = request.requestId?.startsWith(DESKTOP_CHAT_MODELS_REQUEST_PREFIX);
    const kind = isForChat ? 'models' : 'settings';
    // The former reader of this kind has been replaced, so its gathering would be told to nobody.
    this.#readers[kind]?.outdate();
    // Entered before the first await, so that a change arriving during the read finds this reader
    // and can outdate it.
    const reader = (this.#readers[kind] = new SettingsReader(request));
    // The user may come from the browser, where a plan was bought.
    if (kind === 'settings') outdateBackendCache('authProfile');
    let payload: SettingsPayload;
    let gathering: AbortSignal;
    let reads = 0;
    // Repeats when something changed while the files were read. If a save lands during the first
    // read and none during the second, the second result is returned.
    do {
      gathering = reader.gather();
      payload = await this.#loadPayload(await this.#rootOf(request.message), { cacheOnly: true });
      reads += 1;
    } while (gathering.aborted && reads < MAX_SETTINGS_READ_ATTEMPTS);
    // Set only when the payload is final. It replaces what a change may have recorded during the
    // read, as the refresh that follows covers that too.
    reader.news = { mcpStatus: true };
    // handle looks here after sending the answer, so the refresh cannot overtake it.
    request.reader = reader;
    return payload;
  }

  async #saveGlobal(request: Request) {
    const { message } = request;
    const globalSettings = await saveGlobalSettings(message.settings);
    // Shows which parts the request names. A save of { general: ... } leaves mcp undefined and
    // asks no server; one of { mcp: ... } makes their status wanted again.
    const chosen = normalizePartial(message.settings);
    const workspaceRoot = await this.#rootOf(message);
    const projectSettings = await readProjectSettings(workspaceRoot);
    // Built on the settings that the save returned, so the global file need not be read a second
    // time.
    const effectiveSettings = await applyProjectSettings(globalSettings, projectSettings, workspaceRoot);
    this.#expectNews(request, chosen.mcp !== undefined);
    return { workspaceRoot, globalSettings, effectiveSettings };
  }

  async #saveProject(request: Request) {
    const { message } = request;
    const workspaceRoot = await this.#rootOf(message);
    if (!workspaceRoot) throw new Error('Project settings require an open workspace.');
    const projectSettings = await saveProjectSettings(workspaceRoot, message.settings);
    // Read after the save, so the answer already contains it.
    const effectiveSettings = await getEffectiveSettings(workspaceRoot);
    this.#expectNews(request, normalizePartial(message.settings).mcp !== undefined);
    return { workspaceRoot, projectSettings, effectiveSettings };
  }

  /** The Settings screen is to be told what the request has led to, if it shows that project. */
  #expectNews({ message }: Request, mcpStatus: boolean) {
    const reader = this.#readers.settings;
    // Compares the folders as requested, not as resolved: two requests without a folder match,
    // while one without and one with a folder do not.
    if (!reader || workspaceKeyOf(reader.requestedRoot) !== workspaceKeyOf(message.workspaceRoot)) return;
    // A status once wanted stays wanted until it is told, even if a later change does not need it.
    // The object is new each time, and #tellNews relies on that to notice a change made while it
    // was gathering.
    reader.news = { mcpStatus: mcpStatus || reader.news?.mcpStatus === true };
  }

  /** Tells how things stand outside this machine, unless that is out of date before it is known. Never fails. */
  async #tellNews(reader: SettingsReader | undefined) {
    const isScreen = reader === this.#readers.settings;
    // Ends here for a reader that is owed nothing or has been replaced by a newer one.
    if (!reader?.news || (!isScreen && reader !== this.#readers.models)) return;
    const { news, window, requestId, requestedRoot } = reader;
    // Stops an earlier gathering for the same reader, so two calls in a row lead to one complete
    // refresh.
    const gathering = reader.gather();
    const tell = async (data: SettingsRemoteRefresh['data']) => {
      // Without a requested folder, the user may have gone to another project meanwhile.
      const currentRoot = await this.#workspaces.getWorkspaceRoot(requestedRoot);
      // Checked after the await, since a change, a closed window or a switch of project may have
      // come in between. False means that nothing was sent.
      if (gathering.aborted || window.destroyed || currentRoot !== data.workspaceRoot) return false;
      const refresh: SettingsRemoteRefresh = { type: 'settings:remoteRefresh', requestId, data };
      window.send('desktop:host-message', refresh);
      return true;
    };
    const warn = (error: unknown) => console.warn('[Desktop Settings] Background refresh failed:', error);
    // The chat reads its models whenever the user goes to another project.
    const asksServers = isScreen && news.mcpStatus && !window.destroyed;
    try {
      // The servers can take long, so onKnown passes on the rest as soon as it is there. That
      // early message is not awaited, and a failure of it is only logged.
      const payload = await this.#loadPayload(await this.#workspaces.getWorkspaceRoot(requestedRoot), {
        skipsMcpStatus: !asksServers,
        unwanted: gathering,
        ...(asksServers && { onKnown: known => void tell(remotePartOf(known)).catch(warn) }),
      });
      const data: SettingsRemoteRefresh['data'] = remotePartOf(payload);
      // Nobody asked the servers in this case, so no status is claimed. For the chat the flag is
      // true and the field stays, although its servers are skipped.
      if (!news.mcpStatus) delete data.mcpStatus;
      // Another change may have been made meanwhile.
      if ((await tell(data)) && news === reader.news) reader.news = undefined;
    } catch (error) {
      warn(error);
    }
    // Somebody has begun a newer gathering or will do so, and may need the servers that are
    // starting. They are left alone.
    if (gathering.aborted) return;
    // Fires the signal for this finished gathering, so an early message that is still on its way
    // is no longer sent.
    reader.outdate();
    // Only a refresh that was to ask the servers ends the wait for them; one for the chat must not
    // take them from the screen.
    if (isScreen && news.mcpStatus) this.#mcpManagers.endWait();
  }

  /** What can't be had at once is told later: the page would take a long wait for a failure. */
  async #loadPayloadInTime(request: Request): Promise<SettingsPayload> {
    const workspaceRoot = await this.#rootOf(request.message);
    const answered = new AbortController();
    // Runs on beside the timer. Its signal is the means to call it off once the request has been
    // answered.
    const payload = this.#loadPayload(workspaceRoot, { unwanted: answered.signal });
    try {
      // When the 2000 ms are over, the missing part is recorded as news for the screen and the
      // answer is made from the cache. handle then starts the refresh after sending it.
      return await withTimeout(payload, PAYLOAD_PATIENCE_MS, () => {
        this.#expectNews(request, true);
        return this.#loadPayload(workspaceRoot, { cacheOnly: true });
      });
    } finally {
      // Also needed after a failure or a timeout, when the slow load is of no more use.
      answered.abort();
      // If the screen is still owed news, its refresh is going to need the same servers, so they
      // are kept.
      if (!this.#readers.settings?.news) this.#mcpManagers.endWait();
    }
  }

  #loadPayload(workspaceRoot: string | undefined, options?: PayloadOptions): Promise<SettingsPayload> {
    // Added after the needs, so that every payload works with the managers of this host and not
    // with new ones.
    const mcp = { mcpManagers: this.#mcpManagers, getProjectRoot: this.#getProjectRoot };
    return buildSettingsPayload({ ...this.#needs, ...mcp }, workspaceRoot, options);
  }

  // ------------------------------------------------------------ accounts

  async #fetchFromService<T>(fetch: (client: BackendClient, backendUrl: string) => Promise<T>): Promise<T> {
    const { backendUrl } = await loadConfig();
    // The token is fetched for each call, so right after a sign-in this already asks as the new
    // user.
    return fetch(await openServiceClient(this.#needs.authManager, backendUrl), backendUrl);
  }

  /** What was begun as this user must not go on as the next one. */
  async signOut(): Promise<void> {
    // Comes before the logout. If the runs cannot be ended, this rejects and the user stays signed
    // in.
    await this.#needs.endRuns();
    await this.changeAccount(() => this.#needs.authManager.logout());
  }

  /** Signs in or out, wherever that was asked for, and forgets what belonged to the account before. */
  async changeAccount(change: () => Promise<unknown>): Promise<void> {
    // A rejection here stops everything: nothing has been outdated or changed yet.
    await this.#needs.beforeAccountChange();
    this.#outdateNews();
    try {
      await change();
      // Reached only after the change succeeded. When the user gives up, the cached profile and
      // plans still fit the account and are kept.
      await clearBackendCache(['authProfile', 'plans']);
    } finally {
      // What was gathered while the user was in the browser still shows the account before.
      this.#outdateNews();
      // Belongs in the finally because the gathering was stopped before the change. A failed
      // sign-in would otherwise leave the screen without the rest of its news.
      void this.#tellNews(this.#readers.settings);
    }
    // Skipped when the change fails, as the error leaves the method before it.
    this.#needs.afterAccountChange();
  }

  async #connectGateway(request: Request): Promise<SettingsRequests['settings:gatewayConnect']['answer']> {
    const { message, window } = request;
    const { gatewayAuthManager } = this.#needs;
    const gatewayId = readGatewayId(message);
    // Only this gateway signs in here. For others it is just checked that credentials are there,
    // and the full state is answered.
    if (gatewayId !== 'codex') {
      const auth = await gatewayAuthManager.getGatewayAuth(gatewayId);
      if (!auth) throw new Error('OpenAI Codex sign-in was not completed.');
      return this.#loadPayloadInTime(request);
    }
    try {
      // Takes as long as the user needs in the browser. A second window that connects meanwhile
      // joins the same sign-in.
      await this.#codexSignIns.signIn(window);
    } catch (error) {
      // Cancelling is an answer and not an error, for each window that was waiting.
      if (error instanceof CodexSignInCancelledError) return { gatewayId, cancelled: true };
      throw error;
    }
    // Nothing after this may make a completed sign-in look like a failed one.
    let gatewayStatus: GatewayStatus = { gatewayId, connected: true };
    try {
      // Overwrites the plain connected: true from above with the real status, such as the
      // account's label. If it cannot be read, the plain one is answered.
      gatewayStatus = { gatewayId, ...(await gatewayAuthManager.getGatewayConnectionStatus(gatewayId)) };
    } catch (error) {
      console.warn('[Desktop Settings] Could not read the new Codex status:', error);
    }
    // handle did this before the sign-in, but a refresh may have begun while the user was in the
    // browser, with the gateway still unconnected.
    this.#outdateNews();
    // Connecting a gateway changes nothing about the MCP servers, so their status is not asked for
    // anew.
    this.#expectNews(request, false);
    return { gatewayId, gatewayStatus };
  }

  // ------------------------------------------------------------ MCP servers

  async tryMcpServers(workspaceRoot: string, names: string[]): Promise<void> {
    // Read once at the start and passed on with each question about a plugin's server.
    const { serverEnabled } = (await getEffectiveSettings(workspaceRoot)).mcp;
    const tryServerOfPlugin = (pluginServer: string) =>
      this.#mcpManagers.ask(workspaceRoot, { pluginServer, serverEnabled }, manager =>
        manager.getStatus(workspaceRoot),
      );
    // The names are not sorted beforehand: each is tried both as a configured server and as one of
    // a plugin. The first failure rejects the whole call.
    await Promise.all([
      this.#readMcpServers(workspaceRoot, { servers: names }),
      ...names.map(tryServerOfPlugin),
    ]);
  }

  /** A plugin has been disabled, or changed otherwise. */
  onPluginChanged(): void {
    this.#mcpManagers.endRemovedServers();
  }

  async #readMcpServers(
    workspaceRoot: string | undefined,
    question?: Pick<McpOverviewInput, 'servers' | 'signIn'>,
  ) {
    // Loaded for each question, so an edited configuration counts from the next one on.
    const config = await loadConfig();
    const getProjectRoot = this.#getProjectRoot;
    return getMcpStatusAndServers(this.#mcpManagers, { config, workspaceRoot, getProjectRoot, ...question });
  }

  async #signInToMcpServer(
    message: Record<string, unknown>,
  ): Promise<SettingsRequests['settings:mcpSignIn']['answer']> {
    if (this.#mcpSignIn) throw new Error('Another MCP sign-in is in progress.');
    // No await lies between the check above and this assignment, so two requests cannot both get
    // past it.
    const { signal } = (this.#mcpSignIn = new AbortController());
    try {
      const workspaceRoot = await this.#rootOf(message);
      if (!workspaceRoot) throw new Error('Open a workspace before signing in.');
      const name = trimmedText(message.name);
      const url = trimmedText(message.url);
      if (!name || !url) throw new Error('Select an HTTPS MCP server.');
      const openBrowser = this.#openExternal;
      const signIn = { name, url, signal, openBrowser };
      // The await matters: returning the bare promise would run the finally at once, giving up the
      // lock during the sign-in and leaving the catch without its errors.
      return await this.#readMcpServers(workspaceRoot, { servers: [name], signIn });
    } catch (error) {
      // The signal is asked first because an abort may surface as any kind of error. One that the
      // sign-in itself marks as cancelled counts the same.
      if (signal.aborted || isMcpAuthCancelled(error)) return { cancelled: true };
      throw error;
    } finally {
      // Also runs after the checks above have failed, so a request without a name does not block
      // the next.
      this.#mcpSignIn = undefined;
    }
  }

  async #openMcpFile() {
    const path = resolve(getMcpConfigPath(await loadConfig()));
    // The file has to exist before it is opened. The answer tells the page whether it was made
    // just now.
    const created = await ensureMcpConfigFile(path);
    const failure = await this.#needs.openPath(path);
    // openPath reports a failure as text and does not throw, so it is turned into an error here.
    if (failure) throw new Error(failure);
    return { created };
  }
}

/** The answer to the read has told the rest already. */
function remotePartOf<Payload extends SettingsRemoteRefresh['data'] & Partial<SettingsPayload>>(
  payload: Payload,
) {
  // The named fields are taken out only to be left behind. Any field added to the payload later
  // goes into the refresh unless it is listed here.
  const { globalSettings, projectSettings, effectiveSettings, dashboardUrl, shellProblem, ...data } = payload;
  return data;
}

function readGatewayId({ gatewayId }: Record<string, unknown>) {
  const id = trimmedText(gatewayId);
  // A missing id and one of blanks alone are refused alike.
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
