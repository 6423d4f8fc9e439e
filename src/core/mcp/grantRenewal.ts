const renewals = new Map<string, Promise<void>>();

/** Renews the grant of that id, unless that is under way: the service may accept a refresh token only once.
 *  Read the newest copy of the grant afterwards; another caller may have renewed it. */
export function refreshOnce(id: string, renew: () => Promise<void>): Promise<void> {
  let renewal = renewals.get(id);
  if (!renewal) {
    renewal = renew().finally(() => renewals.delete(id));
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

/** A refused refresh token is no ordinary failure; all other answers are left to the caller. */
export function checkRefreshResponse(response: Response, refreshing: boolean): void {
  if (refreshing && [400, 401, 403].includes(response.status)) throw new RefreshRefused();
}
