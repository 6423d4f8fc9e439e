import { join, sep } from 'node:path';
import type { RegistrationPolicy } from '../../mcp/signIn/byoOAuth.ts';
import type { ChildEnvPolicy } from '../../mcp/childEnvPolicy.ts';
import {
  googleOwnAppOnly,
  supportsGoogleResource,
  type GoogleProfile,
} from '../../mcp/signIn/googleOAuth.ts';
import type { PublicOAuthPolicy } from '../../mcp/signIn/publicOAuth.ts';
import { GRANT_MISMATCH } from '../../mcp/signIn/reviewedGrants.ts';
import type { ConfiguredServer } from '../../mcp/serverConfig.ts';
import type { CatalogEntry } from '../catalog/catalogEntry.ts';
import { currentEntries } from '../catalog/catalogState.ts';
import {
  busyPlugins,
  installedEntries,
  installedPlugins,
  installFolder,
  pluginServerName,
  pluginServersFile,
  pluginsFolder,
  type PluginEntry,
} from '../installedPlugins.ts';
import { communityIdPrefix } from '../listingTexts.ts';

// What the reviewers say of an installed plugin's server. All of it is read afresh each time, so that every decision
// follows what is installed now. No entry is read that holds an invalid policy.

/** A server as its manager knows it. */
type ServerEntry = Pick<ConfiguredServer, 'name' | 'source' | 'sourcePath' | 'config'>;
/** "mismatch": the server's address is not the reviewed one, so nothing may be sent there. */
type Target<Reviewed> = Reviewed | 'mismatch' | undefined;

interface RegistrationServer {
  policy: RegistrationPolicy;
  sourcePath: string;
}

/** It runs on this machine. */
export interface ChildServer {
  policy: ChildEnvPolicy;
  sourcePath: string;
}

export function isPluginServer({ source, sourcePath }: Pick<ServerEntry, 'source' | 'sourcePath'>): boolean {
  return source === 'override' && sourcePath.startsWith(pluginsFolder() + sep);
}

export function isCommunityServer(entry: Pick<ServerEntry, 'source' | 'sourcePath'>): boolean {
  return isPluginServer(entry) && entry.sourcePath.startsWith(join(pluginsFolder(), communityIdPrefix));
}

export async function bearerTarget(entry: ServerEntry): Promise<Target<{ url: string }>> {
  const found = await findPolicy(entry, plugin => plugin.bearer);
  return isReviewed(found) ? { url: found.url } : found;
}

export async function unavailableTarget(entry: ServerEntry): Promise<Target<{ help: string }>> {
  const found = await findPolicy(entry, plugin => plugin.unavailable);
  return isReviewed(found) ? { help: found.policy.help } : found;
}

export async function registrationTarget(entry: ServerEntry): Promise<Target<RegistrationServer>> {
  const found = await findPolicy(entry, plugin => plugin.registration);
  if (!isReviewed(found)) return found;
  return { policy: found.policy, sourcePath: entry.sourcePath };
}

/** The server that takes a token. */
export async function reviewedBearer(
  serverName: string,
): Promise<{ url: string; inputId: string } | undefined> {
  const server = (await reviewedServers()).find(
    ({ name, plugin, key }) => name === serverName && ownValue(plugin.bearer, key),
  );
  return server && { url: server.url, inputId: ownValue(server.plugin.bearer, server.key)!.input.id };
}

export async function registrationByName(
  serverName: string,
  expectedUrl: string,
): Promise<RegistrationServer | undefined> {
  if (!isNormalUrl(expectedUrl)) return undefined;
  return (await registrationServers(expectedUrl)).find(({ name }) => name === serverName);
}

/** All servers at that address whose users bring an app of their own. */
export async function registrationServers(url: string): Promise<(RegistrationServer & { name: string })[]> {
  return (await reviewedServers()).flatMap(({ plugin, key, name, url: reviewed }) => {
    const policy = ownValue(plugin.registration, key);
    return policy && reviewed === url ? [{ name, policy, sourcePath: pluginServersFile(plugin) }] : [];
  });
}

/** A grant knows its address only: what is reviewed for that must not be in doubt. */
export async function registrationPolicyForUrl(url: string): Promise<RegistrationPolicy> {
  return onlyOne((await registrationServers(url)).map(({ policy }) => policy));
}

export async function publicPolicyFor(url: string): Promise<PublicOAuthPolicy> {
  const servers = (await reviewedServers()).filter(server => server.url === url);
  const profiles = await Promise.all(servers.map(server => findOAuthProfile(server)));
  return onlyOne(profiles.filter(profile => profile !== undefined).filter(isPublicPolicy));
}

/** How users sign in to the server, where the reviewers have said so. With `signingIn` it is for a new sign-in. */
export async function installedOAuthProfile(
  entry: ServerEntry,
  signingIn = false,
): Promise<GoogleProfile | PublicOAuthPolicy | undefined> {
  const server = await findServer(entry);
  return server && findOAuthProfile(server, signingIn);
}

/** Further hosts that may take part in a sign-in to the server. */
export async function installedSignInHosts(entry: ServerEntry): Promise<string[] | undefined> {
  const server = await findServer(entry);
  if (!server) return undefined;
  const { plugin, key } = server;
  return ownValue(plugin.signInHosts, key) ?? ownValue((await findReviewed(server))?.signInHosts, key);
}

export async function googleServer(
  serverName: string,
  url: string,
): Promise<{ sourcePath: string; ownOnly: boolean } | undefined> {
  if (!supportsGoogleResource(url)) return undefined;
  for (const server of await reviewedServers()) {
    if (server.name !== serverName || server.url !== url) continue;
    const profile = await findOAuthProfile(server);
    if (profile && !isPublicPolicy(profile)) {
      return { sourcePath: pluginServersFile(server.plugin), ownOnly: googleOwnAppOnly(url, profile) };
    }
  }
  return undefined;
}

/** A server on this machine runs only while the catalogue still says of it what it said when it was installed. */
export async function reviewedChildPolicy(serverName: string): Promise<ChildServer | undefined> {
  for (const plugin of (await installedPlugins()).filter(isFromCatalog)) {
    const key = Object.keys(plugin.childEnv ?? {}).find(
      name => pluginServerName(plugin.id, name) === serverName,
    );
    if (key === undefined) continue;
    if (!plugin.enabled || busyPlugins.has(plugin.id)) return undefined;
    const reviewed = (await currentEntries()).find(({ id }) => id === plugin.id);
    const policy = ownValue(reviewed?.childEnv, key);
    const isUnchanged = JSON.stringify(policy) === JSON.stringify(plugin.childEnv![key]);
    return policy && isUnchanged ? { policy, sourcePath: pluginManifestFile(plugin) } : undefined;
  }
  return undefined;
}

/** What the secrets of its servers on this machine belong to. */
export function pluginManifestFile(plugin: Pick<PluginEntry, 'id' | 'revision'>): string {
  return join(installFolder(plugin), 'plugin.json');
}

/** Written as we would write it, so that it can be compared as text. */
export function isNormalUrl(url: unknown): url is string {
  return typeof url === 'string' && URL.canParse(url) && new URL(url).href === url;
}

interface ReviewedServer {
  plugin: CatalogEntry;
  key: string;
  name: string;
  url: string;
}

/** Of the default catalogue's plugins: others have no policies. */
async function reviewedServers(): Promise<ReviewedServer[]> {
  return (await installedEntries()).filter(isFromCatalog).flatMap(plugin =>
    Object.entries(plugin.servers).map(([key, url]) => ({
      ...{ plugin, key, url },
      name: pluginServerName(plugin.id, key),
    })),
  );
}

async function findServer({ name, source, sourcePath, config }: ServerEntry) {
  if (!isPluginServer({ source, sourcePath }) || !('url' in config)) return undefined;
  return (await reviewedServers()).find(
    server =>
      server.name === name && server.url === config.url && pluginServersFile(server.plugin) === sourcePath,
  );
}

async function findPolicy<Policy>(
  { name, source, sourcePath, config }: ServerEntry,
  policiesOf: (plugin: CatalogEntry) => Record<string, Policy> | undefined,
): Promise<Target<{ url: string; policy: Policy }>> {
  if (!isPluginServer({ source, sourcePath })) return undefined;
  for (const { plugin, key, name: reviewedName, url } of await reviewedServers()) {
    const policy = ownValue(policiesOf(plugin), key);
    if (!policy || reviewedName !== name || pluginServersFile(plugin) !== sourcePath) continue;
    return 'url' in config && config.url === url ? { url, policy } : 'mismatch';
  }
  return undefined;
}

function isReviewed<Found extends object>(found: Target<Found>): found is Found {
  return typeof found === 'object';
}

async function findOAuthProfile(server: ReviewedServer, signingIn = false) {
  const installed = ownValue(server.plugin.oauth, server.key);
  const mayBeOutdated = signingIn && installed && isPublicPolicy(installed) && !installed.hostedCallback;
  if (installed && !mayBeOutdated) return installed;
  const reviewed = ownValue((await findReviewed(server))?.oauth, server.key);
  if (!mayBeOutdated) return reviewed;
  // Some providers no longer redirect to this computer, as they did when the plugin was installed.
  const isSameClient =
    reviewed &&
    isPublicPolicy(reviewed) &&
    reviewed.hostedCallback &&
    clientOf(reviewed) === clientOf(installed);
  return isSameClient ? reviewed : installed;
}

export function isPublicPolicy(profile: GoogleProfile | PublicOAuthPolicy): profile is PublicOAuthPolicy {
  return 'clientId' in profile;
}

function clientOf({ clientId, scopes, sendResource, scopeDelimiter }: PublicOAuthPolicy) {
  return JSON.stringify([clientId, scopes, sendResource, scopeDelimiter]);
}

/** What the catalogue says today of the very plugin that is installed. */
async function findReviewed({ plugin, key, url }: ReviewedServer) {
  return (await currentEntries()).find(
    ({ id, revision, servers }) =>
      id === plugin.id && revision === plugin.revision && ownValue(servers, key) === url,
  );
}

function isFromCatalog<Plugin extends object>(
  plugin: Plugin,
): plugin is Exclude<Plugin, { community: unknown }> {
  return !('community' in plugin);
}

function onlyOne<Policy>(policies: Policy[]): Policy {
  if (policies.length !== 1) throw new Error(GRANT_MISMATCH);
  return policies[0]!;
}

/** "constructor" is a name that a server may have. */
function ownValue<Value>(record: Record<string, Value> | undefined, key: string): Value | undefined {
  return record && Object.hasOwn(record, key) ? record[key] : undefined;
}
