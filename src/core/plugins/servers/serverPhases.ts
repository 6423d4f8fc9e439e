import type { PluginConnectForm } from '../../../protocol/settings/plugins.ts';
import { acceptRegistrationFields } from '../../mcp/signIn/byoOAuth.ts';
import { clientIdSuffix } from '../../mcp/signIn/googleAddresses.ts';
import { desktopCredentials, unreadableSignIn, unsavedSignIn } from '../../mcp/signIn/desktopCredentials.ts';
import {
  googleOwnClientOf,
  googleProductLabel,
  supportsGoogleResource,
} from '../../mcp/signIn/googleOAuth.ts';
import { reviewedChildRunning } from '../../mcp/reviewedChildren.ts';
import { savedCredentialName, sessionKey } from '../../mcp/signIn/savedCredentialName.ts';
import { desktopMcpSessionTokens } from '../../mcp/signIn/sessionTokens.ts';
import {
  installedEntries,
  installedPlugins,
  pluginServerName,
  pluginServersFile,
} from '../installedPlugins.ts';
import { googleServer, registrationByName, reviewedChildPolicy } from './serverPolicies.ts';
import {
  childCredentialName,
  currentOwnGoogleApp,
  enteredSecrets,
  heldGoogleGrants,
  readRegistration,
  registrationCredentialName,
} from './serverSignIns.ts';

// Where the connection to a plugin's server stands, as far as that can be told without asking the server.

/** "none" for a server that doesn't run on this machine, "saved" for one that has a token and doesn't run. */
export async function pluginChildPhase(
  pluginId: string,
  serverKey: string,
): Promise<'none' | 'disabled' | 'running' | 'saved' | 'auth'> {
  const plugin = (await installedPlugins()).find(
    entry => entry.id === pluginId && 'childEnv' in entry && Object.hasOwn(entry.childEnv ?? {}, serverKey),
  );
  if (!plugin) return 'none';
  if (!plugin.enabled) return 'disabled';
  const serverName = pluginServerName(pluginId, serverKey);
  if (reviewedChildRunning(serverName)) return 'running';
  const reviewed = await reviewedChildPolicy(serverName);
  if (!reviewed) return 'auth';
  const name = childCredentialName(serverName, reviewed);
  const token = await enteredSecrets.read(name).catch(() => null);
  return token ? 'saved' : 'auth';
}

/** Whether the server wants the details of an app of the user's own, and has them. */
export async function pluginRegistrationPhase(
  serverName: string,
  url: string,
): Promise<'none' | 'missing' | 'saved'> {
  const server = await registrationByName(serverName, url);
  if (!server) return 'none';
  try {
    acceptRegistrationFields(server.policy, await readRegistration(server.sourcePath, serverName, url));
    return 'saved';
  } catch {
    // None, what an older release of the plugin asked for, or what a locked keyring keeps back.
    return 'missing';
  }
}

/** "optional": the application's Google app may be used. */
export async function pluginGoogleAppPhase(
  serverName: string,
  url: string,
): Promise<'none' | 'saved' | 'missing' | 'optional'> {
  const server = await googleServer(serverName, url);
  if (!server) return 'none';
  if (await currentOwnGoogleApp(server.sourcePath, serverName, url)) return 'saved';
  return server.ownOnly ? 'missing' : 'optional';
}

/** The server takes a token instead of a sign-in in the browser. Its name alone decides. */
export async function pluginBearerBlocksOAuth(serverName: string, url: string): Promise<boolean> {
  if (!URL.canParse(url)) return false;
  return (await installedEntries()).some(
    plugin =>
      'bearer' in plugin &&
      Object.keys(plugin.bearer ?? {}).some(key => pluginServerName(plugin.id, key) === serverName),
  );
}

/** Whether the user is signed in to the server with a Google app of their own. */
export async function usesOwnGoogleApp(pluginId: string, serverKey: string): Promise<boolean> {
  const plugin = (await installedEntries()).find(({ id }) => id === pluginId);
  const url = plugin && Object.hasOwn(plugin.servers, serverKey) ? plugin.servers[serverKey]! : '';
  if (!plugin || !supportsGoogleResource(url)) return false;
  const serverName = pluginServerName(pluginId, serverKey);
  const [grant] = await heldGoogleGrants(pluginServersFile(plugin), serverName, url);
  return grant !== undefined && googleOwnClientOf(grant) !== undefined;
}

/** A sentence, when the saved sign-in can't be read or the present one is not saved, as for other MCP servers. */
export async function pluginSignInProblem(pluginId: string, serverKey: string): Promise<string | undefined> {
  const plugin = (await installedPlugins()).find(({ id }) => id === pluginId);
  if (!plugin?.enabled) return undefined;
  const serverName = pluginServerName(pluginId, serverKey);
  const child = await reviewedChildPolicy(serverName);
  if (child) return signInProblem([childCredentialName(serverName, child)], reviewedChildRunning(serverName));
  const url = Object.hasOwn(plugin.servers, serverKey) ? plugin.servers[serverKey]! : '';
  if (!URL.canParse(url)) return undefined;
  const sourcePath = pluginServersFile(plugin);
  const owner = { source: 'override', sourcePath, name: serverName, config: { url } } as const;
  return signInProblem(
    [savedCredentialName(owner), registrationCredentialName(sourcePath, serverName, url)],
    desktopMcpSessionTokens.has(sessionKey(owner)),
  );
}

/** The first name is the sign-in's own; the others stand for what it is made with. */
async function signInProblem(names: string[], isSignedIn: boolean): Promise<string | undefined> {
  const store = desktopCredentials();
  if (isSignedIn) return (await store.has(names[0]!)) ? undefined : unsavedSignIn(names[0]!);
  try {
    for (const name of names) await store.read(name);
    return undefined;
  } catch (error) {
    return unreadableSignIn(error);
  }
}

/** What the agent is told of a server that can't be signed in to from a chat. */
export async function pluginNeedsItsPage(serverName: string, url: string): Promise<string | undefined> {
  if (await pluginBearerBlocksOAuth(serverName, url)) {
    return 'This plugin uses a token. Connect it from Plugins. Browser sign-in is not used.';
  }
  const phases = [
    await pluginGoogleAppPhase(serverName, url),
    await pluginRegistrationPhase(serverName, url),
  ];
  return phases.includes('missing')
    ? 'This plugin needs the details of your own app first. Connect it from Plugins.'
    : undefined;
}

/** Asks for a Google app of the user's own. */
export function googleAppForm(url: string, ownOnly: boolean): PluginConnectForm {
  return {
    google: { product: googleProductLabel(url), ownOnly },
    inputs: [
      {
        ...{ id: 'clientId', sensitive: false, required: true, title: 'Client ID' },
        ...{ help: `Ends in ${clientIdSuffix}.`, stage: 'register' },
      },
      {
        ...{ id: 'clientSecret', sensitive: true, required: true, title: 'Client secret' },
        ...{ help: 'Shown next to the client ID in Google Cloud.', stage: 'register' },
      },
    ],
  };
}
