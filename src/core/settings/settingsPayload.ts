import type { GatewayStatus, SettingsPayload } from '../../protocol/settingsRequests.ts';
import { filterModelsBySettings } from '../../protocol/modelValues.ts';
import type { DesktopCodexAccounts } from '../accounts/desktopCodexAccounts.ts';
import { getBootstrapWithCache } from '../service/backendCache.ts';
import { loadConfig } from '../storage/config.ts';
import { getMcpStatusAndServers } from './mcpServers.ts';
import { normalizeGatewayDescriptors, normalizeModelOptions } from './modelOptions.ts';
import type { McpServices } from '../mcp/mcpManager.ts';
import { fetchAuthProfile, fetchPlans, openServiceClient, type SignIn } from './serviceAccount.ts';
import { applyProjectSettings, getGlobalSettings, readProjectSettings } from '../storage/settingsFiles.ts';

export interface PayloadSources {
  authManager: SignIn;
  gatewayAuthManager: Pick<DesktopCodexAccounts, 'getGatewayConnectionStatus'>;
  mcp: McpServices;
  getProjectRoot(workspaceRoot: string): Promise<string>;
}

/** Everything that the settings screens show. With `cacheOnly` it comes from this machine's files, and at once. */
export async function buildSettingsPayload(
  { authManager, gatewayAuthManager, mcp, getProjectRoot }: PayloadSources,
  workspaceRoot: string | undefined,
  cacheOnly: boolean,
): Promise<SettingsPayload> {
  const config = await loadConfig();
  const { backendUrl } = config;
  const globalSettings = await getGlobalSettings(config);
  const projectSettings = await readProjectSettings(workspaceRoot);
  const effectiveSettings = await applyProjectSettings(globalSettings, projectSettings, workspaceRoot);

  const client = await openServiceClient(authManager, backendUrl, cacheOnly);
  const bootstrap = await getBootstrapWithCache(client, backendUrl, { cacheOnly });
  const allModels = normalizeModelOptions(bootstrap?.models);
  const gateways = normalizeGatewayDescriptors(bootstrap?.gateways);
  const dashboardUrl: unknown = bootstrap?.auth?.dashboardUrl;

  const loadAccount = async () => {
    const authProfile = await fetchAuthProfile(client, backendUrl, { cacheOnly });
    const plans = authProfile.signedIn ? await fetchPlans(client, backendUrl, { cacheOnly }) : [];
    return { authProfile, plans };
  };
  const loadGatewayStatus = async ({ id }: { id: string }): Promise<GatewayStatus> => ({
    gatewayId: id,
    ...(await gatewayAuthManager.getGatewayConnectionStatus(id)),
  });
  const [{ authProfile, plans }, gatewayStatuses, { status: mcpStatus, mcpServers }] = await Promise.all([
    loadAccount(),
    cacheOnly ? [] : Promise.all(gateways.map(loadGatewayStatus)),
    getMcpStatusAndServers(mcp, {
      config,
      workspaceRoot,
      getProjectRoot,
      serverEnabled: effectiveSettings.mcp.serverEnabled,
      localOnly: cacheOnly,
    }),
  ]);
  return {
    ...(workspaceRoot && { workspaceRoot }),
    globalSettings,
    projectSettings,
    effectiveSettings,
    allModels,
    models: filterModelsBySettings(allModels, effectiveSettings),
    gateways,
    gatewayStatuses,
    mcpStatus,
    mcpServers,
    authProfile,
    plans,
    ...(typeof dashboardUrl === 'string' && { dashboardUrl }),
  };
}
