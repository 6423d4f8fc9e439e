/*
 * Writes and reads the JSON grant strings of reviewed servers. The two functions mirror each
 * other: writeGrant picks out the known fields and keeps to the length that readGrant accepts, and
 * readGrant throws on unknown keys, another resource or malformed values. Callers choose the
 * prefixes and which fields may be missing.
 */
import { parseGrant } from './grants.ts';
import { httpsUrl, isToken, METADATA_REJECTED, TOKENS_REJECTED } from './oauthServer.ts';

/** The sign-in of a server whose client the plugin's reviewed entry fixes. */
export interface ReviewedGrant {
  id: string;
  clientId: string;
  /** The only URL that it is used for. */
  resource: string;
  access: string;
  /** The oldest grants lack these three. */
  issuer?: string;
  authorizationEndpoint?: string;
  tokenEndpoint?: string;
  scope?: string;
  expires?: number;
  refresh?: string;
}

export const GRANT_MISMATCH = 'This sign-in does not match the reviewed server.';
export const LONGEST_GRANT = 16_384;
const endpointKeys = ['issuer', 'authorizationEndpoint', 'tokenEndpoint'] as const;

/**
 * Fields are picked by name because callers spread whole objects in, and readGrant would refuse a
 * grant with an extra key. Undefined ones vanish in the JSON.
 */
export function writeGrant(prefix: string, grant: ReviewedGrant): string {
  const { id, clientId, resource, access, issuer, authorizationEndpoint, tokenEndpoint } = grant;
  const { scope, expires, refresh } = grant;
  const credential =
    prefix +
    JSON.stringify({
      ...{ id, clientId, resource, access, issuer, authorizationEndpoint, tokenEndpoint },
      ...{ scope: scope || undefined, expires, refresh },
    });
  if (credential.length > LONGEST_GRANT) throw new Error(GRANT_MISMATCH);
  return credential;
}

/** Nothing of a stored grant is used before all of it has proved right for this server. */
export function readGrant(
  credential: string,
  resource: string,
  { prefixes, optional }: { prefixes: string[]; optional: (keyof ReviewedGrant)[] },
): ReviewedGrant {
  const grant = credential.length <= LONGEST_GRANT ? parseGrant(credential, ...prefixes) : undefined;
  // An endpoint is required unless the caller lists it as optional, as is done for legacy grants.
  const required = ['id', 'clientId', 'resource', 'access', ...endpointKeys].filter(
    key => !(optional as string[]).includes(key),
  );
  const known = [...required, ...optional];
  // This comes first, since the checks below read fields of a grant that must exist.
  demand(grant && Object.keys(grant).every(key => known.includes(key)) && grant.resource === resource);
  demand(isToken(grant.id) && isToken(grant.access), TOKENS_REJECTED);
  demand(/^[A-Za-z0-9_-]{16,128}$/.test(grant.id));
  demand(grant.refresh === undefined || isToken(grant.refresh), TOKENS_REJECTED);
  for (const key of endpointKeys) {
    // An endpoint that is present must be an HTTPS URL even where it is optional.
    demand(httpsUrl(grant[key]) || (grant[key] === undefined && !required.includes(key)), METADATA_REJECTED);
  }
  demand(grant.expires === undefined || Number.isFinite(grant.expires));
  return grant as ReviewedGrant;
}

function demand(condition: unknown, message = GRANT_MISMATCH): asserts condition {
  if (!condition) throw new Error(message);
}
