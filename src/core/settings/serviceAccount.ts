/*
 * Reads account facts from the service for a signed-in user: the profile, the plans and the
 * dashboard address. openServiceClient puts the current token into a client; the fetch functions
 * look at that token and answer a fixed value without one, while the read functions go to the
 * cache whatever the token and normalize what comes back.
 */
import type { AuthProfile, PublicPlan } from '../../protocol/settings/backend.ts';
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
import { loadConfig } from '../storage/settings/config.ts';

const DASHBOARD_PATIENCE_MS = 2000;

export type SignIn = Pick<
  DesktopAuthManager,
  'readSession' | 'askAgain' | 'getLatestAccessToken' | 'isSignedIn' | 'loginInteractive' | 'logout'
>;

/** The service as the signed-in user sees it. */
export async function openServiceClient(signIn: SignIn, backendUrl: string) {
  return new BackendClient(backendUrl, await signIn.getLatestAccessToken(backendUrl));
}

export async function fetchAuthProfile(client: BackendClient, backendUrl: string): Promise<AuthProfile> {
  // An undefined or empty token means signed out, so neither the cache nor the service is asked.
  return client.authToken ? readAuthProfile(client, backendUrl) : { signedIn: false };
}

/** Of somebody who is signed in, also when nothing more can be had than that. */
export async function readAuthProfile(
  client: BackendClient,
  backendUrl: string,
  options?: CachedReadOptions,
): Promise<AuthProfile> {
  const profile = normalizeAuthProfile(await getAuthProfileWithCache(client, backendUrl, options));
  // Written after the spread, so that it wins over the normalized profile: a null document still
  // gives signedIn: true.
  return { ...profile, signedIn: true };
}

export async function fetchPlans(client: BackendClient, backendUrl: string): Promise<PublicPlan[]> {
  return client.authToken ? readPlans(client, backendUrl) : [];
}

export async function readPlans(
  client: BackendClient,
  backendUrl: string,
  options?: CachedReadOptions,
): Promise<PublicPlan[]> {
  return normalizePublicPlans(await getPlansWithCache(client, backendUrl, options));
}

/** The page where the user manages the account and pays. */
export async function findDashboardPage(signIn: SignIn): Promise<string> {
  const { backendUrl } = await loadConfig();
  const session = await signIn.readSession();
  const client = new BackendClient(backendUrl);
  const bootstrap = await getBootstrapInTime(client, backendUrl, DASHBOARD_PATIENCE_MS);
  // The service's own word comes first; the stored session serves when the bootstrap is late or
  // names no address.
  const dashboardUrl = dashboardUrlOf(bootstrap) ?? dashboardUrlOf({ auth: session ?? undefined });
  if (!dashboardUrl) throw new Error('Dashboard URL is not configured.');
  return new URL('/dashboard', dashboardUrl).href;
}
