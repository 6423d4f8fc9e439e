import { randomBytes } from 'node:crypto';
import { parseJsonObject } from '../../../protocol/values/values.ts';
import { hashText } from '../../storage/identity.ts';

// The credential of a server that is signed in by OAuth is a grant string: a line that names its kind, then one JSON
// object with the tokens and all that is needed to renew them. A renewed grant is a new string with the same id.

/** Of all Google products. */
export const grantPrefix = 'google-sheets-v1\n';
export const byoGrantPrefix = 'byo-oauth-v1\n';
export const publicGrantPrefix = 'public-oauth-v1\n';
/** Still read, never written. */
export const legacyPublicGrantPrefix = 'slack-user-v1\n';
export const dcrGrantPrefix = 'registered-oauth-v1\n';

export function newGrantId(): string {
  return randomBytes(16).toString('base64url');
}

/** What the grant holds; undefined for a credential of another kind. */
export function parseGrant(credential: string, ...prefixes: string[]): Record<string, any> | undefined {
  const prefix = prefixes.find(text => credential.startsWith(text));
  return prefix ? parseJsonObject(credential.slice(prefix.length)) : undefined;
}

/** The first renewal writes down an id. Until then it is the hash of the string as it was first issued. */
export function googleGrantId(credential: string): string | undefined {
  const grant = parseGrant(credential, grantPrefix);
  return grant && (textId(grant) ?? hashText(credential));
}

export function byoGrantId(credential: string): string | undefined {
  return textId(parseGrant(credential, byoGrantPrefix));
}

export function publicGrantId(credential: string): string | undefined {
  return textId(parseGrant(credential, dcrGrantPrefix, publicGrantPrefix, legacyPublicGrantPrefix));
}

/** Of whatever kind it is. */
export function grantIdOf(credential: string): string | undefined {
  return googleGrantId(credential) ?? byoGrantId(credential) ?? publicGrantId(credential);
}

/** Also for a grant and what has become of it by renewals. */
export function isSameSignIn(credential: string, other: string | undefined): boolean {
  if (credential === other || other === undefined) return credential === other;
  const id = grantIdOf(credential);
  return id !== undefined && id === grantIdOf(other);
}

export function refreshTokenOf(credential: string): unknown {
  const prefixes = [grantPrefix, byoGrantPrefix, publicGrantPrefix, legacyPublicGrantPrefix, dcrGrantPrefix];
  return parseGrant(credential, ...prefixes)?.refresh;
}

export function isPublicCredential(credential: string): boolean {
  return credential.startsWith(publicGrantPrefix) || credential.startsWith(legacyPublicGrantPrefix);
}

function textId(grant: Record<string, any> | undefined): string | undefined {
  return typeof grant?.id === 'string' && grant.id ? grant.id : undefined;
}

/**
 * The newest string of each grant, by its id. Whoever holds an older one finds here what others have renewed meanwhile:
 * the older one's refresh token may no longer be accepted.
 */
export const latestGrants = {
  google: new Map<string, string>(),
  byo: new Map<string, string>(),
  /** Those of registered clients too. */
  public: new Map<string, string>(),
};

const forgottenGoogle = new Set<string>();

/** Nobody who still holds this grant can use or renew it any more. */
export function forgetGoogleGrant(credential: string): void {
  const id = googleGrantId(credential);
  if (!id) return;
  forgottenGoogle.add(id);
  latestGrants.google.delete(id);
}

export function isForgottenGoogleGrant(id: string): boolean {
  return forgottenGoogle.has(id);
}
