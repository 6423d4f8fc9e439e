/*
 * Derives from a plugin's policies how each server is connected, which form the user fills in, and
 * which parts of the policies a row may show. The three exported functions take the same entry and
 * work independently, keyed by server. Field by field copies keep other policy details out of the
 * forms.
 */
import type {
  PluginConnectField,
  PluginConnectForm,
  PluginInputText,
  PluginServerConnection,
} from '../../../protocol/settings/plugins.ts';
import { registrationRedirectUri, type RegistrationPolicy } from '../../mcp/signIn/byoOAuth.ts';
import { googleOwnAppOnly, validGoogleProfile } from '../../mcp/signIn/googleOAuth.ts';
import type { CatalogEntry } from '../catalog/catalogEntry.ts';
import type { PluginEntry } from '../installedPlugins.ts';
import { googleAppForm } from './serverPhases.ts';

// How the servers of a plugin are connected, and what the user fills in for that.

type Policies = Pick<
  CatalogEntry,
  'servers' | 'oauth' | 'bearer' | 'registration' | 'unavailable' | 'childEnv'
>;

/**
 * The first match decides: a server with both an `unavailable` and a `bearer` policy is
 * "unavailable". One without any policy is "browser".
 */
export function connectionKinds(entry: PluginEntry): Record<string, PluginServerConnection> {
  const { servers, oauth, bearer, registration, unavailable, childEnv }: Policies = entry;
  // `hasOwn` keeps a server key such as "constructor" from matching what objects inherit.
  const has = (policies: object | undefined, key: string) =>
    policies !== undefined && Object.hasOwn(policies, key);
  const kindOf = (key: string): PluginServerConnection => {
    if (has(unavailable, key)) return 'unavailable';
    if (has(bearer, key)) return 'token';
    if (has(registration, key)) return 'client';
    return has(oauth, key) && 'registration' in oauth![key]! ? 'google' : 'browser';
  };
  // `childEnv` comes last, so its keys are "local" even if `servers` has them too.
  return {
    ...Object.fromEntries(Object.keys(servers).map(key => [key, kindOf(key)])),
    ...mapValues(childEnv, () => 'local' as const),
  };
}

/** By server key; those that the user only signs in to have none. */
export function connectForms(entry: PluginEntry): Record<string, PluginConnectForm> {
  const { servers, oauth = {}, bearer, registration, childEnv }: Policies = entry;
  // Token inputs carry no stage of their own, so they get "connect" here.
  const tokenForm = ({ input }: { input: Omit<PluginConnectField, 'stage'> }) => ({
    inputs: [presentedField({ ...input, stage: 'connect' })],
  });
  const googleForms = Object.entries(oauth).flatMap(([key, policy]) => {
    // Expects each key of `oauth` to be a key of `servers` too.
    const url = servers[key]!;
    return validGoogleProfile(url, policy) ? [[key, googleAppForm(url, googleOwnAppOnly(url, policy))]] : [];
  });
  return {
    ...mapValues(bearer, tokenForm),
    ...mapValues(childEnv, tokenForm),
    ...mapValues(registration, registrationForm),
    ...Object.fromEntries(googleForms),
  };
}

/** The policies without what only their servers need. */
export function presentedPolicies(entry: PluginEntry) {
  // An absent policy stays undefined here, where `mapValues` alone would turn it into an empty
  // record.
  const { bearer, registration, unavailable, childEnv }: Policies = entry;
  const inputText = ({ input: { title, help } }: { input: PluginInputText }) => ({ title, help });
  return {
    bearer: bearer && mapValues(bearer, inputText),
    registration: registration && mapValues(registration, registrationForm),
    unavailable: unavailable && mapValues(unavailable, ({ help }) => ({ help })),
    childEnv: childEnv && mapValues(childEnv, inputText),
  };
}

function registrationForm(policy: RegistrationPolicy) {
  return { redirect: registrationRedirectUri(policy), inputs: policy.inputs.map(presentedField) };
}

function presentedField({ id, sensitive, required, title, help, stage }: PluginConnectField) {
  return { id, sensitive, required, title, help, stage };
}

/**
 * The default lets callers pass a policy that the entry lacks; the result is then empty.
 */
function mapValues<Value, Result>(record: Record<string, Value> = {}, map: (value: Value) => Result) {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, map(value)]));
}
