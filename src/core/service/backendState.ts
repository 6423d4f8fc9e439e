import type { BackendBootstrap, BackendState, BackendUser } from '../../protocol/settings/backend.ts';
import { missingServiceNotice } from '../storage/settings/config.ts';
import { getAuthProfileWithCache, getBootstrapWithCache } from './backendCache.ts';
import { BackendClient } from './backendClient.ts';
import { untilAborted } from './requests.ts';

const LOGIN_BOOTSTRAP_TIMEOUT_MS = 6_000;

/** The service as this access token sees it. */
export function getBackendState(backendUrl: string, accessToken: string | undefined): Promise<BackendState> {
  return readBackendState(new BackendClient(backendUrl, accessToken), Boolean(accessToken), false);
}

/** What was known last, without asking anybody. */
export function getKnownBackendState(backendUrl: string, signedIn: boolean): Promise<BackendState> {
  return readBackendState(new BackendClient(backendUrl), signedIn, true);
}

async function readBackendState(
  client: BackendClient,
  signedIn: boolean,
  cacheOnly: boolean,
): Promise<BackendState> {
  const { backendUrl } = client;
  const [answersHealthy, bootstrap, profile] = await Promise.all([
    cacheOnly ? null : client.checkHealth(),
    getBootstrapWithCache(client, backendUrl, { cacheOnly }),
    signedIn ? getAuthProfileWithCache(client, backendUrl, { cacheOnly }) : null,
  ]);
  const user = profile?.user as BackendUser | undefined;
  return {
    auth: { signedIn, ...(user && { user }) },
    backend: {
      healthy: answersHealthy ?? bootstrap !== null,
      bootstrap,
      models: bootstrap?.models ?? [],
    },
  };
}

/** The service's description with the address of its dashboard, without which nobody can sign in. */
export async function getLoginBootstrap(backendUrl: string): Promise<BackendBootstrap> {
  const problem = missingServiceNotice(backendUrl);
  if (problem) throw new Error(problem);
  const client = new BackendClient(backendUrl);
  const source = { getBootstrap: () => client.fetchBootstrap() };
  const load = getBootstrapWithCache(source, backendUrl, { allowExpiredOnFailure: false });
  // A load that comes too late goes on, and fills the cache for the next attempt.
  const limit = AbortSignal.timeout(LOGIN_BOOTSTRAP_TIMEOUT_MS);
  const bootstrap = await untilAborted(load, limit).catch(error => {
    throw limit.aborted ? new Error('Could not reach the sign-in service. Please try again.') : error;
  });
  if (!bootstrap) {
    throw new Error('Could not load sign-in configuration. Check your connection and try again.');
  }
  if (!bootstrap.auth?.dashboardUrl) {
    throw new Error('Sign-in is unavailable: the backend did not provide a dashboard URL.');
  }
  return bootstrap;
}
