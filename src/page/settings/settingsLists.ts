import type { AuthProfile, PublicPlan } from '../../protocol/settings/backend.ts';
import type {
  GatewayDescriptor,
  GatewayStatus,
  McpServerConfig,
  McpServerStatus,
  ModelOption,
  ProjectMcpServer,
} from '../../protocol/settings/settingsRequests.ts';
import { isObject, objectsIn, trimmedText } from '../../protocol/values/values.ts';

/** What the settings show besides the document itself. */
export interface SettingsLists {
  models: ModelOption[];
  gateways: GatewayDescriptor[];
  gatewayStatuses: GatewayStatus[];
  mcpStatus: McpServerStatus[];
  /** By name, as the user's own file has them. */
  mcpServers: Record<string, McpServerConfig>;
  /** Those that come with the project. */
  projectMcpServers: ProjectMcpServer[];
  /** Why the user's file can't be read; else empty. */
  mcpProblem: string;
  account: AuthProfile;
  plans: PublicPlan[];
}

export function normalizeLists(payload: Record<string, any>): SettingsLists {
  return {
    models: normalizeSettingsModels(payload.allModels),
    gateways: normalizeGateways(payload.gateways),
    gatewayStatuses: normalizeGatewayStatuses(payload.gatewayStatuses),
    mcpStatus: Array.isArray(payload.mcpStatus) ? payload.mcpStatus : [],
    mcpServers: isObject(payload.mcpServers) ? payload.mcpServers : {},
    projectMcpServers: Array.isArray(payload.projectMcpServers) ? payload.projectMcpServers : [],
    mcpProblem: trimmedText(payload.mcpProblem),
    account: isObject(payload.authProfile) ? (payload.authProfile as AuthProfile) : { signedIn: false },
    plans: Array.isArray(payload.plans) ? payload.plans : [],
  };
}

/** A server that is still starting keeps what was shown of it. */
export function withNewStatus(shown: McpServerStatus[], told: McpServerStatus[]): McpServerStatus[] {
  const isSame = (one: McpServerStatus, other: McpServerStatus) =>
    (['name', 'source', 'summary', 'enabled'] as const).every(key => one[key] === other[key]);
  return told.flatMap(each =>
    each.status === 'idle' && !each.needsAuthentication ? shown.filter(known => isSame(known, each)) : [each],
  );
}

/** Without "auto", which is always offered. */
function normalizeSettingsModels(value: unknown): ModelOption[] {
  const seen = new Set(['']);
  return objectsIn(value).flatMap(model => {
    const id = trimmedText(model.value);
    // Of two with the same value, one switch would turn both.
    if (id.toLowerCase() === 'auto' || seen.has(id)) return [];
    seen.add(id);
    return {
      ...model,
      value: id,
      label: trimmedText(model.label) || id,
      reasoning: model.reasoning === true,
      defaultEnabled: model.defaultEnabled !== false,
    };
  });
}

/** Without those that the service signs in to itself. */
function normalizeGateways(value: unknown): GatewayDescriptor[] {
  return objectsIn(value).flatMap(({ id, label, authStrategy, catalogSource, description }) => {
    if (!trimmedText(id) || (authStrategy !== 'apiKey' && authStrategy !== 'chatgpt')) return [];
    return {
      id: trimmedText(id),
      label: trimmedText(label) || trimmedText(id),
      authStrategy,
      catalogSource: catalogSource === 'gateway' ? 'gateway' : 'platform',
      description: trimmedText(description),
    };
  });
}

export function normalizeGatewayStatuses(value: unknown): GatewayStatus[] {
  return objectsIn(value).flatMap(({ gatewayId, connected, accountLabel }) =>
    trimmedText(gatewayId)
      ? {
          gatewayId: trimmedText(gatewayId),
          connected: connected === true,
          accountLabel: trimmedText(accountLabel),
        }
      : [],
  );
}
