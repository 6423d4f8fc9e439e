import type { AuthProfile, ModelDescriptor, PublicPlan } from './backend.ts';
import type { PartialSettings, SharedSettings } from './settings.ts';

// What the settings screens and the main process tell each other as host messages.

/** What each request takes, beside the fields of `SettingsRequest`, and what it is answered with. */
export interface SettingsRequests {
  'settings:get': { input: object; answer: SettingsPayload };
  'settings:saveGlobal': {
    input: { settings: object };
    answer: Pick<SettingsPayload, 'workspaceRoot' | 'globalSettings' | 'effectiveSettings'>;
  };
  'settings:saveProject': {
    input: { settings: object };
    answer: Pick<SettingsPayload, 'workspaceRoot' | 'projectSettings' | 'effectiveSettings'>;
  };

  'settings:listScopedItems': {
    input: { scope?: LibraryScope | 'all'; kind?: LibraryKind };
    answer: { items: ScopedItem[] };
  };
  'settings:createScopedItem': { input: ScopedItemInput; answer: { item: ScopedItem } };
  'settings:updateScopedItem': { input: ScopedItemInput & { path: string }; answer: { item: ScopedItem } };
  'settings:deleteScopedItem': {
    input: Pick<ScopedItemInput, 'kind' | 'scope'> & { path: string };
    answer: { ok: true };
  };
  'settings:importExternalSkill': {
    input: { path: string; targetScope: LibraryScope; name?: string };
    answer: { imported: { path: string; name: string } };
  };
  'settings:discoverExternalSkills': { input: object; answer: { items: ExternalSkill[] } };

  'settings:getAuthProfile': { input: object; answer: { authProfile: AuthProfile } };
  'settings:getPlans': { input: object; answer: { plans: PublicPlan[] } };
  'settings:signIn': { input: object; answer: { authProfile: AuthProfile } };
  'settings:signOut': { input: object; answer: { authProfile: AuthProfile } };
  'settings:openBilling': { input: object; answer: { opened: true } };
  'settings:openDashboard': { input: object; answer: { opened: true } };
  'settings:openExternal': { input: { url: string }; answer: { opened: true } };

  'settings:gatewayConnect': {
    input: { gatewayId: string };
    /** The whole payload for other gateways than Codex. */
    answer:
      | { gatewayId: string; cancelled: true }
      | { gatewayId: string; gatewayStatus: GatewayStatus }
      | SettingsPayload;
  };
  'settings:gatewayDisconnect': { input: { gatewayId: string }; answer: SettingsPayload };
  'settings:gatewaySignInCancel': { input: { gatewayId: string }; answer: { cancelled: boolean } };
  'settings:gatewaySignInOpen': { input: { gatewayId: string }; answer: { opened: boolean } };

  'settings:mcpStatus': { input: object; answer: McpOverview };
  'settings:mcpSave': {
    input:
      | { action: 'upsert'; name: string; server: McpServerConfig }
      | { action: 'delete'; name: string }
      | { action: 'signOut'; name: string; url: string };
    answer: McpOverview;
  };
  /** Lets a server of the project's own start, or takes that back. */
  'settings:mcpApprove': { input: { id: string; approved: boolean }; answer: McpOverview };
  'settings:mcpSignIn': { input: { name: string; url: string }; answer: McpOverview | { cancelled: true } };
  'settings:mcpSignInCancel': { input: object; answer: object };
  'settings:mcpOpenFile': { input: object; answer: { created: boolean } };
}

export type SettingsRequestType = keyof SettingsRequests;

export type SettingsRequest<Type extends SettingsRequestType = SettingsRequestType> = {
  type: Type;
  requestId?: string;
  /** Without one, the workspace of the active conversation counts. */
  workspaceRoot?: string;
} & SettingsRequests[Type]['input'];

interface ScopedItemInput {
  kind: LibraryKind;
  scope: LibraryScope;
  name: string;
  enabled: boolean;
  content: string;
}

/** The servers in the user's file and in the project's, and how each one is doing. */
export interface McpOverview {
  status: McpServerStatus[];
  mcpServers: Record<string, McpServerConfig>;
  projectMcpServers: ProjectMcpServer[];
}

export type SettingsResponse = { type: 'settings:response'; requestId?: string } & (
  { ok: true; data: unknown } | { ok: false; data: null; error: string }
);

/** Follows the answer to "settings:get", which tells only what was known without asking anybody. */
export interface SettingsRemoteRefresh {
  type: 'settings:remoteRefresh';
  /** Of the read that it brings up to date. */
  requestId?: string;
  /**
   * How the MCP servers are doing is missing where that is as told before. One that is still starting is "idle", and another
   * refresh follows.
   */
  data: Omit<RemoteSettings, 'mcpStatus' | 'mcpServers' | 'projectMcpServers'> & Partial<RemoteSettings>;
}

/** Somebody has changed the settings: this window, another program, or the user by hand. */
export interface SettingsChange {
  type: 'settings:changed';
  /** Of the read whose answer is out of date. */
  requestId?: string;
  data: Pick<SettingsPayload, 'globalSettings' | 'effectiveSettings' | 'projectMcpServers'>;
}

export interface GatewaySignInNotice {
  type: 'settings:gatewaySignInStatus';
  gatewayId: string;
  browserOpened: boolean;
  browserError?: string;
  cancellable: true;
}

export interface SettingsPayload extends RemoteSettings {
  globalSettings: SharedSettings;
  /** Null when the project has no file of its own that can be read. */
  projectSettings: PartialSettings | null;
  effectiveSettings: SharedSettings;
  dashboardUrl?: string;
  /** Why the environment of the user's shell is missing, and their tools perhaps with it. */
  shellProblem?: string;
}

/** What depends on the service, the gateways and the MCP servers. */
export interface RemoteSettings {
  workspaceRoot?: string;
  allModels: ModelOption[];
  /** Those of them that the settings enable. */
  models: ModelOption[];
  gateways: GatewayDescriptor[];
  gatewayStatuses: GatewayStatus[];
  mcpStatus: McpServerStatus[];
  /** As the user's own file has them. */
  mcpServers: Record<string, McpServerConfig>;
  /** Those that come with the project. */
  projectMcpServers: ProjectMcpServer[];
  /** Why the user's file can't be read. */
  mcpProblem?: string;
  authProfile: AuthProfile;
  plans: PublicPlan[];
}

/** A model that the service offers, with only the fields that are as they should be. */
export interface ModelOption extends ModelDescriptor {
  supportsImages?: boolean;
  maxImages?: number;
  maxContextTokens?: number;
  reasoning?: boolean;
  defaultEnabled?: boolean;
  gatewayId?: string;
  catalogSource?: 'gateway' | 'platform';
  provider?: string;
  providerModelId?: string;
  requiresGatewayAuth?: boolean;
}

export interface GatewayDescriptor {
  id: string;
  label: string;
  catalogSource: 'gateway' | 'platform';
  authStrategy: 'apiKey' | 'chatgpt' | 'backend';
  description?: string;
}

export interface GatewayStatus {
  gatewayId: string;
  connected: boolean;
  accountLabel?: string;
}

export interface McpServerConfig {
  command?: string;
  args?: string[];
  url?: string;
  env?: Record<string, string>;
  headers?: Record<string, string>;
}

/** It starts only once the user has approved it, exactly as it stands there. */
export interface ProjectMcpServer {
  id: string;
  name: string;
  /** The URL, or the command line with the variables that it sets. */
  summary: string;
  approved: boolean;
}

export interface McpServerStatus {
  name: string;
  status: 'idle' | 'connected' | 'error' | 'disabled';
  enabled: boolean;
  needsAuthentication: boolean;
  signedInForSession: boolean;
  /** A sentence, when the saved sign-in can't be read or a new one is not saved. */
  signInProblem?: string;
  canSignInForSession: boolean;
  source: 'user' | 'project' | 'override';
  /** The URL, or the command line. */
  summary: string;
  lastError?: string;
  toolCount: number;
  resourceCount: number;
}

export type LibraryKind = 'rules' | 'skills' | 'commands';
export type LibraryScope = 'user' | 'project';

/** A rule, skill or command of the user's or the project's own. */
export interface ScopedItem {
  id: string;
  name: string;
  description?: string;
  enabled: boolean;
  kind: LibraryKind;
  scope: LibraryScope;
  path: string;
  content: string;
}

/** A skill in the folder of another agent tool. */
export interface ExternalSkill {
  id: string;
  name: string;
  path: string;
  source: 'agents' | 'cursor' | 'codex' | 'claude';
  scope: LibraryScope;
  summary?: string;
  content: string;
}

/** What the composer offers after a "/". */
export interface SlashCatalog {
  commands: { name: string; slug: string; scope: LibraryScope; description?: string }[];
  skills: {
    id: string;
    name: string;
    slug: string;
    description?: string;
    source: string;
    scope: LibraryScope;
    directory: string;
    bytes: number;
  }[];
}

/**
 * Where the connection of a plugin's server stands: "connected" needs no sign-in, "auth" waits for one, "register"
 * wants the details of the user's own app first, "reconnect" has a sign-in that is no longer accepted, and "saved" is a
 * local server that has its token but doesn't run.
 */
export type PluginConnectionState =
  'auth' | 'disabled' | 'signedIn' | 'connected' | 'register' | 'reconnect' | 'unavailable' | 'saved';
