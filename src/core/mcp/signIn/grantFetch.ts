import { isRedirect } from '../../service/fetchDirectly.ts';
import { patiently } from '../../service/patientAgent.ts';
import { discardBody } from '../../service/requests.ts';
import { isDue, refreshOnce, RefreshRefused, RENEWAL_NOT_SAVED } from './grantRenewal.ts';
import { httpsUrl, METADATA_REJECTED } from './oauthServer.ts';
import { takeSavedGrant } from './renewedGrants.ts';

interface Grant {
  id: string;
  access: string;
  refresh?: string;
  expires?: number;
}

/** What a request needs to know of the grant's kind. */
export interface GrantKind<AGrant extends Grant> {
  latest: Map<string, string>;
  /** Fails for a grant that must not be used. */
  read(credential: string): AGrant;
  /** Answers the new grant string. */
  renew(grant: AGrant & { refresh: string }): Promise<string>;
  /** For tokens that don't say when they end. */
  renewsWhenRefused?: boolean;
}

export const LEFT_DESTINATION = 'The connection left the reviewed destination.';

/**
 * A `fetch` for this server alone, with the grant's access token. It renews the grant when that is due, and tells
 * `onUpdate` the new grant string. `open` is asked again for each request, because the user may have changed what the
 * sign-in rests on.
 */
export function grantFetch<AGrant extends Grant>(
  resource: string,
  credential: string,
  open: (request: Request) => GrantKind<AGrant> | Promise<GrantKind<AGrant>>,
  onUpdate?: (credential: string) => unknown,
): typeof fetch {
  const server = httpsUrl(resource)?.href;
  if (!server) throw new Error(METADATA_REJECTED);

  return async (target, init) => {
    const request = new Request(target, init);
    if (request.url !== server) throw new Error(LEFT_DESTINATION);
    const kind = await open(request);
    const { id } = kind.read(credential);
    if (!kind.latest.has(id)) kind.latest.set(id, credential);
    const readLatest = () => kind.read(kind.latest.get(id)!);
    const renew = (isStillNeeded: (grant: AGrant) => boolean) =>
      refreshOnce(id, async () => {
        await takeSavedGrant(id, kind.latest);
        const grant = readLatest();
        if (!isStillNeeded(grant)) return;
        const { refresh } = grant;
        if (!refresh) throw new RefreshRefused();
        const renewed = await kind.renew({ ...grant, refresh });
        kind.latest.set(id, renewed);
        try {
          await onUpdate?.(renewed);
        } catch (error) {
          throw new Error(RENEWAL_NOT_SAVED, { cause: error });
        }
      });

    let grant = readLatest();
    const hasEnded = ({ expires }: AGrant) => expires !== undefined && isDue(expires);
    if (hasEnded(grant)) {
      await renew(hasEnded);
      grant = readLatest();
    }
    const canRetry = kind.renewsWhenRefused && grant.expires === undefined && grant.refresh;
    const copy = canRetry ? request.clone() : undefined;
    const response = await send(request, grant.access, init?.signal);
    if (response.status !== 401 || !copy) return response;
    discardBody(response);
    // Of many refused requests, only the first finds the token that was refused.
    await renew(({ access }) => access === grant.access);
    return send(copy, readLatest().access, init?.signal);
  };
}

async function send(request: Request, accessToken: string, signal?: AbortSignal | null) {
  request.headers.set('Authorization', `Bearer ${accessToken}`);
  const response = await fetch(request, { ...patiently, redirect: 'manual', signal });
  if (isRedirect(response)) throw new Error(LEFT_DESTINATION);
  return response;
}
