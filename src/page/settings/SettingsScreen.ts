import type { Off } from '../../protocol/values/off.ts';
import type { PermissionMode, SharedSettings } from '../../protocol/settings/settings.ts';
import { normalizeSettings } from '../../protocol/settings/settingsDocument.ts';
import type {
  GatewayStatus,
  SettingsChange,
  SettingsPayload,
  SettingsRequest,
  SettingsRequests,
  SettingsRequestType,
} from '../../protocol/settings/settingsRequests.ts';
import { isObject, pathOf, trimmedText } from '../../protocol/values/values.ts';
import { invokeErrorMessage } from '../kit/requests/invokeErrorMessage.ts';
import { LatestRequest } from '../kit/requests/LatestRequest.ts';
import { SIGNED_IN_BY_TOKEN } from '../state/app/account.ts';
import { isPayloadForWorkspace } from '../state/data/modelValues.ts';
import { holdQueues } from '../state/messages/messageQueue.ts';
import type { PageWindow } from '../state/store/pageWindow.ts';
import { TIMED_OUT, type SettingsClient } from '../state/store/SettingsClient.ts';
import { Store } from '../state/store/store.ts';
import { useStore } from '../state/store/useStore.ts';
import { noteAccountChange } from './codex/codexUsage.ts';
import { LibraryItems } from './library/LibraryItems.ts';
import { McpServers } from './mcp/McpServers.ts';
import {
  SETTINGS_TAB_IDS,
  type AskSettings,
  type GatewayActivity,
  type SettingsOwner,
  type SettingsScreenState,
} from './settingsState.ts';
import { switchModel } from './modelSwitch.ts';
import { documentOf, settingsForSave, takeStored, type SentSettings } from './settingsChanges.ts';
import { normalizeGatewayStatuses, normalizeLists, withNewStatus } from './settingsLists.ts';

type Permission = 'terminalPermissionMode' | 'mcpPermissionMode' | 'fileDeletePermissionMode';

const SAVE_DELAY_MS = 280;
/** These wait for a browser, or for every MCP server, some of which are downloaded first. */
const PATIENT_REQUESTS: ReadonlySet<SettingsRequestType> = new Set<SettingsRequestType>([
  'settings:gatewayConnect',
  'settings:gatewayDisconnect',
  'settings:mcpSignIn',
  'settings:mcpApprove',
  'settings:mcpSave',
  'settings:mcpStatus',
]);
const PATIENT_TIMEOUT_MS = 240_000;

interface Page {
  readonly settings: SettingsClient;
  readonly window: PageWindow;
  /** What the window tells beside the settings. */
  set(change: { errorText: string }): void;
}

/** The shown settings are another project's, or there are none yet. */
export const isStale = ({ shownRoot, workspaceRoot }: SettingsScreenState) => shownRoot !== workspaceRoot;

/**
 * The settings as the page shows and changes them. Changes hold at once in the draft and are saved by themselves a moment
 * later. Requests overlap and their answers may come in any order, so each one tells whether it still counts.
 */
export class SettingsScreen extends Store<SettingsScreenState> implements SettingsOwner {
  /** The user's MCP servers. */
  readonly mcp = new McpServers(this);
  readonly #page: Page;
  readonly #libraryByRoot = new Map<string, LibraryItems>();
  #latestRead = '';
  /** Rises with every project that is shown. */
  #workspaceNumber = 0;
  /** Rises with everything after which settings that were read before are out of date. */
  #changeNumber = 0;
  #saveNumber = 0;
  #lastAnsweredSave = 0;
  #waitingSave: ReturnType<typeof setTimeout> | undefined;
  #savesUnderWay = 0;
  /** The latest save has failed, so the draft holds what is stored nowhere. */
  #hasUnsaved = false;
  /** Of the settings that are shown, as far as the answer hasn't shown that they are stored. */
  #sent: SentSettings = new Map();
  /** Paths of permissions that the next save brings, also when they seem to be stored. */
  readonly #chosen = new Set<string>();
  /** The user's own choice of models, as it is stored; the shown one may be the project's. */
  #ownModels: SharedSettings['models'];
  /** By model, what the user has chosen here since the settings were read. */
  readonly #modelSwitches = new Map<string, boolean>();
  readonly #gatewayChange = new LatestRequest();

  constructor(page: Page, workspaceRoot: string) {
    const document = normalizeSettings(null);
    super(
      {
        ...normalizeLists({}),
        activeTab: 'general',
        workspaceRoot,
        loadedWorkspaceRoot: '',
        loading: false,
        error: null,
        draft: document,
        stored: document,
        changingAccount: false,
        accountNote: '',
        gatewayActivity: null,
        gatewayFeedback: '',
        mcpActivities: [],
        mcpFailure: '',
      },
      page.window,
    );
    this.#page = page;
    this.#ownModels = document.models;
  }

  /** Keeps the settings up to date until it is told to stop. */
  start(): Off {
    const stops = [
      this.#page.window.onMessage(message => this.#onMessage(message)),
      // Whoever changes a setting and quits at once wants it changed.
      this.#page.window.onPageHide(() => this.#saveNow()),
    ];
    return () => {
      for (const stop of stops) stop();
      clearTimeout(this.#waitingSave);
    };
  }

  /** Asks the main process about the project whose settings are shown. */
  readonly request: AskSettings = (type, payload) => this.#ask(type, payload).answer;

  showWorkspace(workspaceRoot: string) {
    if (workspaceRoot === this.get().workspaceRoot) {
      // Each reading starts the MCP servers, which takes more than a look at the settings is worth.
      if (!this.#latestRead) void this.load();
      return;
    }
    this.#workspaceNumber++;
    this.#hasUnsaved = false;
    clearTimeout(this.#waitingSave);
    this.#waitingSave = undefined;
    this.set({ workspaceRoot });
    void this.load();
  }

  /** The rules, skills and commands of the shown project. What is typed there outlives its tab until it is saved. */
  libraryItems(): LibraryItems {
    const root = this.get().loadedWorkspaceRoot;
    let items = this.#libraryByRoot.get(root);
    if (!items) {
      const typed = { key: `orvanteel.libraryText:${root}`, storage: this.#page.window.texts };
      items = new LibraryItems(this.request, root ? 'all' : 'user', typed);
      this.#libraryByRoot.set(root, items);
    }
    return items;
  }

  /** Changes the draft; the change is saved by itself. With `atOnce`, the agent's next step goes by it. */
  readonly edit = (change: (draft: SharedSettings) => SharedSettings, { atOnce = false } = {}) => {
    this.set({ draft: normalizeSettings(change(this.get().draft)) });
    this.#changeNumber++;
    this.#saveSoon();
    if (atOnce) this.#saveNow();
  };

  /** Whatever somebody else has written meanwhile, what the user has chosen here holds from now on. */
  readonly setPermission = (permission: Permission, mode: PermissionMode) => {
    this.#chosen.add(JSON.stringify(['general', permission]));
    this.edit(draft => ({ ...draft, general: { ...draft.general, [permission]: mode } }), { atOnce: true });
  };

  readonly switchModel = (value: string, enabled: boolean) => {
    this.#modelSwitches.set(value, enabled);
    this.edit(draft => {
      const { enabledModelIds, modelOverrides } = draft.models;
      // As it will be stored, or it would seem unsaved for good. A project's list stays as it is.
      const models =
        enabledModelIds.length > 0
          ? { enabledModelIds, modelOverrides: { ...modelOverrides, [value]: { enabled } } }
          : switchModel(draft.models, this.get().models, value, enabled);
      return { ...draft, models };
    });
  };

  // ------------------------------------------------------------ reading

  /** Without `keepsContent`, nothing can be changed until the answer is there. */
  readonly load = async ({ keepsContent = false } = {}) => {
    const clearError = () => {
      // Why a change is not stored stays to be read.
      if (!this.#hasUnsaved || this.get().error?.canRetry) this.set({ error: null });
    };
    clearError();
    if (!keepsContent) this.set({ loading: true });
    const takeAnswer = this.#expectPayload();
    const { id, answer } = this.#ask('settings:get', {});
    this.#latestRead = id;
    try {
      const payload = await answer;
      if (id !== this.#latestRead) return;
      // How these are doing isn't known yet; until it is told, what was known holds.
      const { gatewayStatuses, mcpStatus } = this.get();
      takeAnswer(isStale(this.get()) ? payload : { ...payload, gatewayStatuses, mcpStatus });
      clearError();
    } catch (error) {
      if (id !== this.#latestRead) return;
      this.set({ error: { text: invokeErrorMessage(error), canRetry: true } });
    }
    this.set({ loading: false });
  };

  /** For requests that are answered with the whole settings; call it before the request is sent. */
  #expectPayload() {
    const change = this.#changeNumber;
    const workspace = this.#workspaceNumber;
    return (payload: SettingsPayload) => {
      if (workspace !== this.#workspaceNumber) {
        this.set({ gatewayStatuses: normalizeGatewayStatuses(payload.gatewayStatuses) });
        return;
      }
      const hasChanged =
        change !== this.#changeNumber ||
        this.#waitingSave !== undefined ||
        this.#savesUnderWay > 0 ||
        this.#hasUnsaved;
      // What the user has changed since must not be undone by settings that were read before.
      if (hasChanged && !isStale(this.get())) this.set(normalizeLists(payload));
      else this.#takePayload(payload);
    };
  }

  #takePayload(payload: SettingsPayload) {
    const document = normalizeSettings(payload.effectiveSettings);
    this.#sent = new Map();
    this.#ownModels = normalizeSettings(payload.globalSettings).models;
    this.#modelSwitches.clear();
    this.#chosen.clear();
    this.set({
      ...normalizeLists(payload),
      draft: document,
      stored: document,
      ...projectAppearanceIn(payload),
      shellProblem: payload.shellProblem,
      loadedWorkspaceRoot: pathOf(payload.workspaceRoot),
      shownRoot: this.get().workspaceRoot,
    });
  }

  #onMessage(message: unknown) {
    if (!isObject(message)) return;
    const { type, requestId, data, tab, gatewayId } = message;
    const { workspaceRoot, gatewayActivity } = this.get();
    if (type === 'settings:navigate') {
      const activeTab = SETTINGS_TAB_IDS.find(id => id === tab);
      if (activeTab) this.set({ activeTab });
    }
    if (type === 'settings:remoteRefresh' && requestId === this.#latestRead && isObject(data)) {
      if (workspaceRoot && !isPayloadForWorkspace(data, workspaceRoot)) return;
      const { mcpStatus, mcpServers, projectMcpServers, mcpProblem } = this.get();
      // It comes without the MCP servers while some of them are still starting.
      const known = 'mcpServers' in data ? {} : { mcpServers, projectMcpServers, mcpProblem };
      const lists = normalizeLists({ mcpStatus, ...known, ...data });
      this.set({ ...lists, mcpStatus: withNewStatus(mcpStatus, lists.mcpStatus) });
    }
    if (type === 'settings:changed' && requestId === this.#latestRead && !isStale(this.get())) {
      const change = data as SettingsChange['data'];
      this.#takeStored(change);
      this.set({ projectMcpServers: normalizeLists(change).projectMcpServers });
    }
    if (type === 'settings:gatewaySignInStatus') {
      if (gatewayActivity?.action !== 'connect' || gatewayActivity.gatewayId !== gatewayId) return;
      const signIn = {
        browserOpened: message.browserOpened === true,
        browserError: trimmedText(message.browserError),
        cancellable: message.cancellable === true,
      };
      this.set({ gatewayActivity: { ...gatewayActivity, signIn } });
    }
  }

  #ask<Type extends SettingsRequestType>(type: Type, payload: SettingsRequests[Type]['input']) {
    const { workspaceRoot } = this.get();
    const message = { ...payload, type, ...(workspaceRoot && { workspaceRoot }) } as SettingsRequest<Type>;
    return this.#page.settings.ask<Type>(
      message,
      PATIENT_REQUESTS.has(type) ? { timeoutMs: PATIENT_TIMEOUT_MS } : {},
    );
  }

  // ------------------------------------------------------------ saving

  #saveSoon() {
    // What is waiting may have been taken back by now.
    clearTimeout(this.#waitingSave);
    this.#waitingSave = undefined;
    if (this.get().loading || isStale(this.get()) || !this.#unsaved()) return;
    this.#waitingSave = setTimeout(() => this.#saveNow(), SAVE_DELAY_MS);
  }

  #unsaved() {
    const { draft, stored } = this.get();
    return settingsForSave(draft, stored, this.#sent, this.#chosen);
  }

  #saveNow() {
    if (this.#waitingSave === undefined) return;
    clearTimeout(this.#waitingSave);
    this.#waitingSave = undefined;
    const changes = this.#unsaved();
    if (changes) void this.#save(changes);
  }

  async #save(changes: SentSettings) {
    const workspace = this.#workspaceNumber;
    const save = ++this.#saveNumber;
    const isOvertaken = () => workspace !== this.#workspaceNumber || save < this.#lastAnsweredSave;
    const chosen = [...this.#chosen];
    this.#chosen.clear();
    this.#sent = new Map([...this.#sent, ...changes]);
    this.#savesUnderWay++;
    this.set({ error: null });
    try {
      const answer = await this.request('settings:saveGlobal', { settings: this.#forStorage(changes) });
      this.#changeNumber++;
      if (isOvertaken()) return;
      this.#lastAnsweredSave = save;
      this.#hasUnsaved = false;
      this.#takeStored(answer);
      // With nothing else on its way, what is stored as it was sent may next be changed by somebody else.
      if (this.#savesUnderWay === 1)
        this.#sent = settingsForSave(this.get().draft, this.get().stored, new Map()) ?? new Map();
    } catch (error) {
      if (isOvertaken()) return;
      this.#hasUnsaved = true;
      this.#takeBackPermissions(chosen);
      this.set({ error: { text: invokeErrorMessage(error), canRetry: false } });
    } finally {
      this.#savesUnderWay--;
    }
  }

  /** What is shown of them is what holds, so a choice that could not be saved has to be made again. */
  #takeBackPermissions(paths: string[]) {
    const { draft, stored } = this.get();
    const general = { ...draft.general };
    for (const path of paths) {
      const permission: Permission = JSON.parse(path)[1];
      general[permission] = stored.general[permission];
    }
    this.#sent = new Map([...this.#sent].filter(([path]) => !paths.includes(path)));
    this.set({ draft: { ...draft, general } });
  }

  #takeStored({
    globalSettings,
    effectiveSettings,
  }: Pick<SettingsPayload, 'globalSettings' | 'effectiveSettings'>) {
    this.#ownModels = normalizeSettings(globalSettings).models;
    const { draft, stored: before } = this.get();
    const stored = normalizeSettings(effectiveSettings);
    const next = takeStored(draft, before, stored, this.#sent, this.#chosen);
    this.set({ stored, draft: next, ...projectAppearanceIn({ globalSettings, effectiveSettings }) });
  }

  /** A project may have a list of models of its own, which must not become that of all others. */
  #forStorage(changes: SentSettings): object {
    const settings = documentOf(changes);
    if (!('models' in settings)) return settings;
    const { models, draft } = this.get();
    const isListed = draft.models.enabledModelIds.length > 0;
    const own = [...this.#modelSwitches].reduce(
      (choice, [value, enabled]) => switchModel(choice, models, value, enabled, { isListed }),
      this.#ownModels,
    );
    return { ...settings, models: own };
  }

  // ------------------------------------------------------------ account

  /** Who is signed in, as the window knows it: that can be changed elsewhere too, or only after a request has given up. */
  showAccount(signedIn: boolean, email: string) {
    const { account, shownRoot } = this.get();
    if (shownRoot === undefined || (account.signedIn === signedIn && (account.email ?? '') === email)) return;
    void this.load({ keepsContent: true });
  }

  readonly signIn = () => this.#changeAccount('settings:signIn');

  readonly signOut = async () => {
    holdQueues(this.#page.window);
    if (!(await this.#changeAccount('settings:signOut'))) return;
    // Only the saved sign-in can be taken away.
    const answer = await this.#askInPassing('settings:getAuthProfile', {});
    if (answer?.authProfile.signedIn) this.set({ accountNote: SIGNED_IN_BY_TOKEN });
  };

  readonly openBilling = () => this.#askInPassing('settings:openBilling', {});
  readonly openExternal = (url: string) => this.#askInPassing('settings:openExternal', { url });

  async #changeAccount(type: 'settings:signIn' | 'settings:signOut') {
    this.set({ changingAccount: true, accountNote: '' });
    // It may be about the account that was signed in until now.
    this.#page.set({ errorText: '' });
    try {
      await this.request(type, {});
      await this.load({ keepsContent: true });
      return true;
    } catch (error) {
      const text = invokeErrorMessage(error);
      // The user may still be in the browser; the window then tells how it ends.
      if (text !== TIMED_OUT) this.set({ error: { text, canRetry: false } });
      return false;
    } finally {
      this.set({ changingAccount: false });
    }
  }

  /** For what shows elsewhere whether it has worked. */
  async #askInPassing<Type extends SettingsRequestType>(type: Type, input: SettingsRequests[Type]['input']) {
    try {
      return await this.request(type, input);
    } catch (error) {
      console.warn(`[Settings] ${type} failed:`, error);
      return undefined;
    }
  }

  // ------------------------------------------------------------ gateways

  readonly connectGateway = (gatewayId: string) =>
    this.#changeGateway(gatewayId, 'connect', async () => {
      const takePayload = this.#expectPayload();
      const answer = await this.request('settings:gatewayConnect', { gatewayId });
      if ('cancelled' in answer) return 'Sign-in cancelled.';
      if ('gatewayStatus' in answer) this.takeGatewayStatus(answer.gatewayStatus);
      else takePayload(answer);
      return '';
    });

  readonly disconnectGateway = (gatewayId: string) =>
    this.#changeGateway(gatewayId, 'disconnect', async () => {
      const takePayload = this.#expectPayload();
      takePayload(await this.request('settings:gatewayDisconnect', { gatewayId }));
      return 'The local OpenAI Codex session was removed from this machine.';
    });

  readonly cancelGatewaySignIn = (gatewayId: string) =>
    this.#tellFailure(this.request('settings:gatewaySignInCancel', { gatewayId }));

  readonly reopenGatewaySignIn = (gatewayId: string) =>
    this.#tellFailure(this.request('settings:gatewaySignInOpen', { gatewayId }));

  async #changeGateway(gatewayId: string, action: GatewayActivity['action'], change: () => Promise<string>) {
    const isLatest = this.#gatewayChange.begin();
    this.set({ gatewayActivity: { gatewayId, action, signIn: null }, gatewayFeedback: '' });
    const gatewayFeedback = await change().catch(invokeErrorMessage);
    // Also when the settings are closed by now: the overview shows the accounts, too.
    noteAccountChange();
    if (isLatest()) this.set({ gatewayFeedback, gatewayActivity: null });
  }

  /** Until the next news of all gateways. */
  takeGatewayStatus(status: GatewayStatus) {
    const others = this.get().gatewayStatuses.filter(({ gatewayId }) => gatewayId !== status.gatewayId);
    this.set({ gatewayStatuses: [...others, ...normalizeGatewayStatuses([status])] });
  }

  async #tellFailure(request: Promise<unknown>) {
    try {
      await request;
    } catch (error) {
      this.set({ gatewayFeedback: invokeErrorMessage(error) });
    }
  }
}

function projectAppearanceIn({
  globalSettings,
  effectiveSettings,
}: Pick<SettingsPayload, 'globalSettings' | 'effectiveSettings'>) {
  const { general: own } = normalizeSettings(globalSettings);
  const { textSize, chatTheme } = normalizeSettings(effectiveSettings).general;
  return {
    projectTextSize: textSize === own.textSize ? undefined : textSize,
    projectChatTheme: chatTheme === own.chatTheme ? undefined : chatTheme,
  };
}

export interface SettingsTabProps {
  screen: SettingsScreen;
}

export function useSettings<Value>(
  screen: SettingsScreen,
  select: (state: SettingsScreenState) => Value,
): Value {
  return useStore(screen, select);
}
