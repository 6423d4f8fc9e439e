/*
 * Gathers config, settings, account, models, gateways and MCP servers into the one object behind
 * the settings screens. Config, settings, client and bootstrap are awaited one after another,
 * because the later parts build on them. Then two branches run side by side, one for MCP and one
 * for the rest. They share two variables from which interim payloads are put together for a caller
 * that passes onKnown, and the returned payload merges the final results of both.
 */
import type {
  GatewayStatus,
  McpOverview,
  SettingsPayload,
} from '../../protocol/settings/settingsRequests.ts';
import { filterModelsBySettings } from '../../protocol/settings/modelValues.ts';
import type { DesktopCodexAccounts } from '../accounts/desktopCodexAccounts.ts';
import { getBootstrapWithCache } from '../service/backendCache.ts';
import { BackendClient } from '../service/backendClient.ts';
import { loadConfig } from '../storage/settings/config.ts';
import { getMcpStatusAndServers } from './mcpServers.ts';
import { normalizeGatewayDescriptors, normalizeModelOptions } from './modelOptions.ts';
import type { ProjectManagers } from './projectManagers.ts';
import { openServiceClient, readAuthProfile, readPlans, type SignIn } from './serviceAccount.ts';
import {
  applyProjectSettings,
  getGlobalSettings,
  readProjectSettings,
} from '../storage/settings/settingsFiles.ts';

export interface PayloadSources {
  authManager: SignIn;
  gatewayAuthManager: Pick<DesktopCodexAccounts, 'getGatewayConnectionStatus'>;
  mcpManagers: ProjectManagers;
  getProjectRoot(workspaceRoot: string): Promise<string>;
  shellProblem?: string;
}

type McpPart = Pick<SettingsPayload, 'mcpStatus' | 'mcpServers' | 'projectMcpServers' | 'mcpProblem'>;
/**
 * The MCP fields are optional here, since the other branch may finish before the first MCP
 * overview arrives.
 */
type KnownPayload = Omit<SettingsPayload, keyof McpPart> & Partial<McpPart>;

export interface PayloadOptions {
  /** Everything comes from this machine's files, and at once. */
  cacheOnly?: boolean;
  /** Nobody wants to know how the MCP servers are doing, so none is started. */
  skipsMcpStatus?: boolean;
  /** Fires when nobody waits for the payload any more. */
  unwanted?: AbortSignal;
  /** Told what is known by then while MCP servers are starting. */
  onKnown?: (payload: KnownPayload) => void;
}

/** Everything that the settings screens show. */
export async function buildSettingsPayload(
  { authManager, gatewayAuthManager, mcpManagers, getProjectRoot, shellProblem }: PayloadSources,
  workspaceRoot: string | undefined,
  { cacheOnly = false, skipsMcpStatus = false, unwanted, onKnown }: PayloadOptions = {},
): Promise<SettingsPayload> {
  const config = await loadConfig();
  const { backendUrl } = config;
  const globalSettings = await getGlobalSettings();
  const projectSettings = await readProjectSettings(workspaceRoot);
  const effectiveSettings = await applyProjectSettings(globalSettings, projectSettings, workspaceRoot);

  // With cacheOnly the client is built without going through the sign-in, so its token can't tell
  // whether the user is signed in, and authManager is asked instead.
  const client = cacheOnly ? new BackendClient(backendUrl) : await openServiceClient(authManager, backendUrl);
  const signedIn = cacheOnly ? await authManager.isSignedIn(backendUrl) : Boolean(client.authToken);
  const bootstrap = await getBootstrapWithCache(client, backendUrl, { cacheOnly });
  const allModels = normalizeModelOptions(bootstrap?.models);
  const gateways = normalizeGatewayDescriptors(bootstrap?.gateways);
  // Kept as unknown so that the typeof check below has to prove it a string before it enters the
  // payload.
  const dashboardUrl: unknown = bootstrap?.auth?.dashboardUrl;

  const loadAccount = async () => {
    if (!signedIn) return { authProfile: { signedIn }, plans: [] };
    const authProfile = await readAuthProfile(client, backendUrl, { cacheOnly });
    return { authProfile, plans: await readPlans(client, backendUrl, { cacheOnly }) };
  };
  const loadGatewayStatus = async ({ id }: { id: string }): Promise<GatewayStatus> => {
    // Caught per gateway, because a single rejection would otherwise fail the surrounding
    // Promise.all and with it the whole payload.
    const status = gatewayAuthManager.getGatewayConnectionStatus(id).catch(error => {
      // Everything else that the screens show can be had all the same.
      console.warn(`[Desktop Settings] Could not read the accounts of ${id}:`, error);
      return { connected: false };
    });
    return { gatewayId: id, ...(await status) };
  };
  let known: KnownPayload | undefined;
  let knownMcp: McpPart | undefined;
  // Stays silent until the non-MCP part is there. If two overviews arrive before that, the first
  // call carries the second of them, and a third overview then causes a second call.
  const tellKnown = () => {
    if (known) onKnown?.({ ...known, ...knownMcp });
  };
  const loadAllButMcp = async () => {
    const [{ authProfile, plans }, gatewayStatuses] = await Promise.all([
      loadAccount(),
      cacheOnly ? [] : Promise.all(gateways.map(loadGatewayStatus)),
    ]);
    // A falsy value spreads to nothing, so the optional keys are absent rather than undefined.
    known = {
      ...(workspaceRoot && { workspaceRoot }),
      globalSettings,
      projectSettings,
      effectiveSettings,
      allModels,
      models: filterModelsBySettings(allModels, effectiveSettings),
      gateways,
      gatewayStatuses,
      authProfile,
      plans,
      ...(typeof dashboardUrl === 'string' && { dashboardUrl }),
      ...(shellProblem && { shellProblem }),
    };
    tellKnown();
    return known;
  };
  const asMcpPart = ({ status: mcpStatus, ...servers }: McpOverview): McpPart => ({ mcpStatus, ...servers });
  // Never rejects when the servers can't be read: the error becomes mcpProblem beside empty lists.
  // The final overview reaches the caller through the return value, not through tellKnown.
  const loadMcp = (): Promise<McpPart> =>
    getMcpStatusAndServers(mcpManagers, {
      config,
      workspaceRoot,
      getProjectRoot,
      localOnly: cacheOnly || skipsMcpStatus,
      unwanted,
      ...(onKnown && {
        // Replaces the previous overview as a whole, so each one has to be complete in itself.
        onKnown: overview => {
          knownMcp = asMcpPart(overview);
          tellKnown();
        },
      }),
    }).then(asMcpPart, (error: Error) =>
      // Users write that file by hand, and a slip there must not keep them from all other settings.
      ({ mcpStatus: [], mcpServers: {}, projectMcpServers: [], mcpProblem: error.message }),
    );
  // Started together so that slow MCP servers don't hold up the account and gateways. A failure in
  // the first branch still rejects the whole call.
  const [payload, mcpPart] = await Promise.all([loadAllButMcp(), loadMcp()]);
  return { ...payload, ...mcpPart };
}
