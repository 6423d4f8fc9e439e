import { holdsQuitting } from '../../storage/credentials/tokenRenewals.ts';

const RENEWAL_WINDOW_MS = 60_000;

/** Each request of a renewal. The request that needed the grant may be given up long before. */
export const RENEWAL_LIMIT_MS = 30_000;

export const RENEWAL_NOT_SAVED = 'The refreshed sign-in could not be saved. Reconnect this plugin.';

const renewals = new Map<string, Promise<void>>();

/** Renews the grant of that id, unless that is under way: the service may accept a refresh token only once.
 *  Read the newest copy of the grant afterwards; another caller may have renewed it. */
export function refreshOnce(id: string, renew: () => Promise<void>): Promise<void> {
  let renewal = renewals.get(id);
  if (!renewal) {
    renewal = holdsQuitting(renew()).finally(() => renewals.delete(id));
    renewals.set(id, renewal);
  }
  return renewal;
}

/** The grant can't be renewed: only a new sign-in helps. */
export class RefreshRefused extends Error {
  override name = 'RefreshRefused';
  constructor() {
    super('Sign in again to reconnect.');
  }
}

/** The user is signed in, but not with the permissions that the request needs. */
export class ScopeRefused extends Error {
  override name = 'ScopeRefused';
  constructor() {
    super('Sign in again to allow this.');
  }
}

/** A refused refresh token is no ordinary failure; all other answers are left to the caller. */
export function checkRefreshResponse(response: Response, refreshing: boolean): void {
  if (refreshing && [400, 401, 403].includes(response.status)) throw new RefreshRefused();
}

/** Whether a token that ends then is used up before a request has arrived. */
export function isDue(expires: number): boolean {
  return expires <= Date.now() + RENEWAL_WINDOW_MS;
}

/** When a token ends that has just been issued for so many seconds; undefined when that isn't known. */
export function expiryAfter(seconds: unknown): number | undefined {
  const count = typeof seconds === 'string' && seconds ? Number(seconds) : seconds;
  return typeof count === 'number' && Number.isFinite(count) && count >= 0
    ? Date.now() + count * 1000
    : undefined;
}
