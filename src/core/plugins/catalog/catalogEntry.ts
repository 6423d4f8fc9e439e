import { hasControlCharacter, hasSubstitution } from '../../../protocol/values/enteredText.ts';
import { isFilledText, isObject } from '../../../protocol/values/values.ts';
import {
  validRegistrationPolicy,
  validUnavailablePolicy,
  type RegistrationPolicy,
} from '../../mcp/signIn/byoOAuth.ts';
import { validChildEnvPolicy, type ChildEnvPolicy } from '../../mcp/childEnvPolicy.ts';
import { validGoogleProfile, type GoogleProfile } from '../../mcp/signIn/googleOAuth.ts';
import { hasExactKeys, isBoundedText } from '../../mcp/signIn/policyValues.ts';
import { validPublicOAuthPolicy, type PublicOAuthPolicy } from '../../mcp/signIn/publicOAuth.ts';
import { gitHubOrigin } from '../download/isolatedGit.ts';
import { communityIdPrefix } from '../listingTexts.ts';

const MAX_TOKEN_LENGTH = 4096;

/** What the reviewers of the default catalogue say of a plugin. Fields that aren't named here stay with it. */
export interface CatalogEntry {
  id: string;
  name: string;
  publisher: string;
  version: string;
  description: string;
  channel: string;
  category?: string;
  longDescription?: string;
  links?: Partial<Record<'website' | 'docs' | 'privacy' | 'terms', string>>;
  icon?: string;
  /** The commit of the plugin's repository, or for a package in the catalogue itself the same as `tree`. */
  revision: string;
  /** The id that git gives to the package's folder. */
  tree: string;
  /** The address of its repository, or "catalog:" and a folder of the catalogue. */
  source: string;
  skills: string[];
  /** Their addresses by their keys. All other records of servers have the same keys, except for `childEnv`. */
  servers: Record<string, string>;
  oauth?: Record<string, GoogleProfile | PublicOAuthPolicy>;
  bearer?: Record<string, BearerPolicy>;
  registration?: Record<string, RegistrationPolicy>;
  unavailable?: Record<string, { help: string }>;
  /** Further hosts that a server's sign-in in the browser may use. */
  signInHosts?: Record<string, string[]>;
  /** Servers that run on this computer. */
  childEnv?: Record<string, ChildEnvPolicy>;
}

/** For a server that takes a token of the user's. */
interface BearerPolicy {
  header: 'Authorization';
  value: string;
  input: { id: string; type: 'string'; sensitive: true; required: true; title: string; help: string };
}

export function validEntry(value: unknown): value is CatalogEntry {
  if (!isObject(value)) return false;
  const { id, category, longDescription, links, icon, skills } = value;
  return (
    isEntrySlug(id) &&
    !id.startsWith(communityIdPrefix) &&
    value.community === undefined &&
    ['name', 'publisher', 'version', 'description', 'channel'].every(key => isFilledText(value[key])) &&
    (category === undefined || isDisplayText(category, 40)) &&
    (longDescription === undefined || isDisplayText(longDescription, 600)) &&
    (links === undefined || areLinks(links)) &&
    (icon === undefined || matches(icon, /^assets\/[a-z0-9][a-z0-9._-]*\.(svg|png)$/)) &&
    isObjectId(value.revision) &&
    isObjectId(value.tree) &&
    isSource(value.source) &&
    Array.isArray(skills) &&
    skills.every(isEntrySlug) &&
    areServers(value)
  );
}

/** Also names a server or a skill; unlike other slugs it may have parts with dots between them. */
export function isEntrySlug(value: unknown): value is string {
  return matches(value, /^[a-z0-9][a-z0-9_-]*(\.[a-z0-9_-]+)*$/);
}

/** Of a commit or a folder. */
export function isObjectId(value: unknown): value is string {
  return matches(value, /^[0-9a-f]{40}$/);
}

/** The token that the user has entered for a server, as a text or in a field with the id of the policy's input. */
export function declaredSecret(inputId: string, token: unknown): string {
  const text = hasExactKeys(token, [inputId]) ? token[inputId] : token;
  const isAccepted =
    isFilledText(text) &&
    text.length <= MAX_TOKEN_LENGTH &&
    !hasControlCharacter(text) &&
    !hasSubstitution(text);
  if (!isAccepted) throw new Error('Enter the token for this server.');
  return text;
}

function areServers(entry: Record<string, any>): boolean {
  const { servers, oauth = {}, childEnv } = entry;
  if (!isObject(servers) || !isObject(oauth)) return false;
  const isServer = ([key, url]: [string, unknown]) =>
    isEntrySlug(key) && typeof url === 'string' && URL.canParse(url) && new URL(url).protocol === 'https:';
  if (!Object.entries(servers).every(isServer)) return false;

  const known = new Set(Object.keys(servers));
  // A server is signed in to in one way only: whoever has a policy is not left for the next record.
  const free = new Set(known);
  const holds = (policies: unknown, isValid: (policy: unknown, url: string) => boolean) =>
    policies === undefined ||
    (isFilledObject(policies) &&
      Object.entries(policies).every(([key, policy]) => free.delete(key) && isValid(policy, servers[key])));
  return (
    (Object.keys(oauth).length === 0 ||
      holds(oauth, (policy, url) => validGoogleProfile(url, policy) || validPublicOAuthPolicy(policy))) &&
    holds(entry.bearer, validBearer) &&
    holds(entry.registration, validRegistrationPolicy) &&
    holds(entry.unavailable, validUnavailablePolicy) &&
    holds(entry.signInHosts, areSignInHosts) &&
    (childEnv === undefined ||
      (isFilledObject(childEnv) &&
        Object.entries(childEnv).every(
          ([key, policy]) => isEntrySlug(key) && !known.has(key) && validChildEnvPolicy(policy),
        )))
  );
}

function validBearer(value: unknown, url: string): value is BearerPolicy {
  if (!isExactHttpsUrl(url) || !hasExactKeys(value, ['header', 'value', 'input'])) return false;
  const { header, value: text, input } = value;
  return (
    hasExactKeys(input, ['type', 'sensitive', 'required', 'id', 'title', 'help']) &&
    header === 'Authorization' &&
    text === `Bearer \${input:${input.id}}` &&
    input.type === 'string' &&
    input.sensitive === true &&
    input.required === true &&
    isEntrySlug(input.id) &&
    isBoundedText(input.title, 80) &&
    isBoundedText(input.help, 400)
  );
}

function areSignInHosts(value: unknown): boolean {
  return (
    Array.isArray(value) &&
    value.length >= 1 &&
    value.length <= 4 &&
    new Set(value).size === value.length &&
    value.every(isHostName)
  );
}

function isHostName(value: unknown): boolean {
  if (typeof value !== 'string' || value.length > 253) return false;
  const labels = value.split('.');
  return (
    labels.length >= 2 &&
    !/^[\d.]+$/.test(value) &&
    labels.every(label => /^(?!-)[a-z0-9-]{1,63}(?<!-)$/.test(label))
  );
}

function isSource(value: unknown): boolean {
  if (matches(value, /^catalog:plugins\/[a-z0-9][a-z0-9_-]*$/)) return true;
  const origin = `${gitHubOrigin()}/`;
  return (
    typeof value === 'string' &&
    value.startsWith(origin) &&
    /^[\w.-]+\/[\w.-]+$/.test(value.slice(origin.length))
  );
}

function areLinks(value: unknown): boolean {
  const known = ['website', 'docs', 'privacy', 'terms'];
  return (
    isObject(value) &&
    Object.entries(value).every(([key, url]) => known.includes(key) && isExactHttpsUrl(url))
  );
}

function isExactHttpsUrl(value: unknown): boolean {
  if (typeof value !== 'string' || !URL.canParse(value)) return false;
  const { protocol, username, password, href } = new URL(value);
  return protocol === 'https:' && !username && !password && href === value;
}

function isDisplayText(value: unknown, longest: number): boolean {
  return (
    isFilledText(value) &&
    value.length <= longest &&
    value === value.trim() &&
    !value.includes('${') &&
    !/[\0-\x1f]/.test(value)
  );
}

function isFilledObject(value: unknown): value is Record<string, unknown> {
  return isObject(value) && Object.keys(value).length > 0;
}

function matches(value: unknown, pattern: RegExp): value is string {
  return typeof value === 'string' && pattern.test(value);
}
