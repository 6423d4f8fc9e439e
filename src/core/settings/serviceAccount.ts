import type { AuthProfile, PublicPlan } from '../../protocol/backend.ts';
import type { DesktopAuthManager } from '../accounts/desktopAuthManager.ts';
import { normalizeAuthProfile, normalizePublicPlans } from '../service/accountProfile.ts';
import {
  getAuthProfileWithCache,
  getBootstrapInTime,
  getPlansWithCache,
  type CachedReadOptions,
} from '../service/backendCache.ts';
import { BackendClient } from '../service/backendClient.ts';
import { dashboardUrlOf } from '../service/baseUrl.ts';
import { loadConfig } from '../storage/config.ts';

const DASHBOARD_PATIENCE_MS = 2000;

export type SignIn = Pick<
  DesktopAuthManager,
  'readSession' | 'getLatestAccessToken' | 'getStoredAccessToken' | 'loginInteractive' | 'logout'
>;

/** The service as the signed-in user sees it. `cacheOnly` takes the token as it is stored, and asks nobody. */
export async function openServiceClient(signIn: SignIn, backendUrl: string, cacheOnly = false) {
  const accessToken = cacheOnly
    ? await signIn.getStoredAccessToken(backendUrl)
    : await signIn.getLatestAccessToken(backendUrl);
  return new BackendClient(backendUrl, accessToken);
}

export async function fetchAuthProfile(
  client: BackendClient,
  backendUrl: string,
  options?: CachedReadOptions,
): Promise<AuthProfile> {
  if (!client.authToken) return { signedIn: false };
  return normalizeAuthProfile(await getAuthProfileWithCache(client, backendUrl, options));
}

export async function fetchPlans(
  client: BackendClient,
  backendUrl: string,
  options?: CachedReadOptions,
): Promise<PublicPlan[]> {
  return client.authToken ? normalizePublicPlans(await getPlansWithCache(client, backendUrl, options)) : [];
}

/** The page where the user manages the account and pays. */
export async function findDashboardPage(signIn: SignIn): Promise<string> {
  const { backendUrl } = await loadConfig();
  const session = await signIn.readSession();
  const client = new BackendClient(backendUrl);
  const bootstrap = await getBootstrapInTime(client, backendUrl, DASHBOARD_PATIENCE_MS);
  const dashboardUrl = dashboardUrlOf(bootstrap) ?? dashboardUrlOf({ auth: session ?? undefined });
  if (!dashboardUrl) throw new Error('Dashboard URL is not configured.');
  return new URL('/dashboard', dashboardUrl).href;
}
