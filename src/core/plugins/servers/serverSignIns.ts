import { isObject } from '../../../protocol/values/values.ts';
import {
  acceptRegistrationFields,
  CLIENT_INCOMPLETE,
  type RegistrationFields,
} from '../../mcp/signIn/byoOAuth.ts';
import { desktopCredentials } from '../../mcp/signIn/desktopCredentials.ts';
import {
  googleOwnClientOf,
  supportsGoogleResource,
  type GoogleClient,
} from '../../mcp/signIn/googleOAuth.ts';
import { byoGrantId, forgetGoogleGrant, grantPrefix } from '../../mcp/signIn/grants.ts';
import { forgetSavedSession } from '../../mcp/signIn/renewedGrants.ts';
import { stopReviewedChild } from '../../mcp/reviewedChildren.ts';
import { mcpCredentialName, savedCredentialName, sessionKey } from '../../mcp/signIn/savedCredentialName.ts';
import type { McpConfigSource } from '../../mcp/serverConfig.ts';
import { desktopMcpSessionTokens } from '../../mcp/signIn/sessionTokens.ts';
import { pluginServerName, type PluginEntry } from '../installedPlugins.ts';
import { pluginManifestFile, registrationServers, type ChildServer } from './serverPolicies.ts';

// What is kept of the sign-ins to plugins' servers: tokens and grants under the names that all MCP servers' have, the
// details of the user's own apps, and the tokens of servers on this machine.

// ------------------------------------------------------------ what users enter

/** By credential name: what is being saved, or could not be. */
const unsavedSecrets = new Map<string, unknown>();

/** The details and tokens that users enter for plugins. Without a keyring they last until the application quits, as sign-ins do. */
export const enteredSecrets = {
  async read(name: string): Promise<unknown> {
    return unsavedSecrets.get(name) ?? desktopCredentials().read(name);
  },
  async write(name: string, secret: unknown): Promise<void> {
    unsavedSecrets.set(name, secret);
    try {
      await desktopCredentials().write(name, secret);
    } catch (error) {
      console.warn("[Desktop] Could not save what was entered for a plugin's server:", error);
      return;
    }
    if (unsavedSecrets.get(name) === secret) unsavedSecrets.delete(name);
  },
  async delete(name: string): Promise<void> {
    unsavedSecrets.delete(name);
    await desktopCredentials().delete(name);
  },
};

// ------------------------------------------------------------ the user's own apps

/** Details that a sign-in is being tried with, by the server's address. They are saved once it has succeeded. */
export const pendingRegistrations = new Map<string, { fields: RegistrationFields; grantId?: string }>();

export function registrationCredentialName(sourcePath: string, serverName: string, url: string): string {
  return mcpCredentialName(
    JSON.stringify(['byo-registration', sourcePath, serverName, URL.canParse(url) ? new URL(url).href : url]),
  );
}

/** As they were stored. */
export async function readRegistration(
  sourcePath: string,
  serverName: string,
  url: string,
): Promise<unknown> {
  const stored = await enteredSecrets.read(registrationCredentialName(sourcePath, serverName, url));
  return isObject(stored) && stored.v === 1 ? stored.fields : undefined;
}

async function registrationFieldsForUrl(url: string): Promise<RegistrationFields> {
  for (const { policy, sourcePath, name } of await registrationServers(url)) {
    const fields = await readRegistration(sourcePath, name, url);
    if (isObject(fields)) return acceptRegistrationFields(policy, fields);
  }
  throw new Error(CLIENT_INCOMPLETE);
}

/** A sign-in that is being tried renews with the details that it was made with. */
export async function registrationFieldsForGrant(
  url: string,
  credential: string,
): Promise<RegistrationFields> {
  const pending = pendingRegistrations.get(url);
  const isPending = pending?.grantId !== undefined && pending.grantId === byoGrantId(credential);
  return isPending ? pending.fields : registrationFieldsForUrl(url);
}

/** The one that the server works with and the saved one, as far as there are any. */
export async function heldGoogleGrants(
  sourcePath: string,
  serverName: string,
  url: string,
): Promise<string[]> {
  const owner = { source: 'override', sourcePath, name: serverName, config: { url } } as const;
  const saved = await desktopCredentials()
    .read(savedCredentialName(owner))
    .catch(() => null);
  return [desktopMcpSessionTokens.get(sessionKey(owner)), saved].filter(
    credential => typeof credential === 'string' && credential.startsWith(grantPrefix),
  ) as string[];
}

export async function currentOwnGoogleApp(
  sourcePath: string,
  serverName: string,
  url: string,
): Promise<GoogleClient | undefined> {
  const grants = await heldGoogleGrants(sourcePath, serverName, url);
  return grants.map(googleOwnClientOf).find(client => client !== undefined);
}

// ------------------------------------------------------------ servers on this machine

/** Names of those that didn't start with their saved token; they aren't tried again without the user. */
export const autoStartFailed = new Set<string>();

export function childCredentialName(serverName: string, { policy, sourcePath }: ChildServer): string {
  return mcpCredentialName(
    JSON.stringify(['child-env', sourcePath, serverName, policy.package, policy.version]),
  );
}

/** Ends the server and deletes its token. */
export async function clearChildSecret(plugin: PluginEntry, serverKey: string): Promise<void> {
  const serverName = pluginServerName(plugin.id, serverKey);
  await stopReviewedChild(serverName);
  autoStartFailed.delete(serverName);
  const policy = 'childEnv' in plugin ? plugin.childEnv?.[serverKey] : undefined;
  if (!policy) return;
  const server = { policy, sourcePath: pluginManifestFile(plugin) };
  await enteredSecrets.delete(childCredentialName(serverName, server));
}

// ------------------------------------------------------------ forgetting

/**
 * Deletes all that is saved of the sign-in to a server, and ends its connections. Unless the server is being removed,
 * it then waits for a new sign-in.
 */
export async function forgetServerSignIn(
  source: McpConfigSource['source'],
  sourcePath: string,
  serverName: string,
  config: { url: string },
  isRemoved: boolean,
): Promise<void> {
  const names = [
    savedCredentialName({ source, sourcePath, name: serverName, config }),
    registrationCredentialName(sourcePath, serverName, config.url),
  ];
  await forgetSavedSession(sourcePath, serverName, isRemoved, async () => {
    const deletions = await Promise.allSettled(names.map(name => enteredSecrets.delete(name)));
    for (const deletion of deletions) if (deletion.status === 'rejected') throw deletion.reason;
  });
}

/** Nobody who still holds the server's Google sign-in can use or renew it any more. */
export async function forgetGoogleSignIn(sourcePath: string, serverName: string, url: string): Promise<void> {
  if (!supportsGoogleResource(url)) return;
  for (const grant of await heldGoogleGrants(sourcePath, serverName, url)) forgetGoogleGrant(grant);
}
