/*
 * Checks a request about a plugin's server and carries it out, answering with the state of the
 * connection. Cancelling and signing out are settled early; the other actions run as an attempt
 * with an abort signal and a manager of its own, both released at the end. Within an attempt,
 * `connect` first looks at a server that runs as a child process, then at what the server's
 * address demands, and only then asks the server itself. A cancelled attempt answers 'auth', while
 * other errors are thrown again with a text for the user.
 */
import type { PluginConnectionAction } from '../../protocol/settings/plugins.ts';
import type { PluginConnectionState } from '../../protocol/settings/settingsRequests.ts';
import { isObject } from '../../protocol/values/values.ts';
import { CLIENT_INCOMPLETE } from '../mcp/signIn/byoOAuth.ts';
import { desktopCredentials } from '../mcp/signIn/desktopCredentials.ts';
import { isMcpAuthCancelled } from '../mcp/mcpManager.ts';
import { NEEDS_TOKEN } from '../mcp/reviewedChildren.ts';
import { pluginServerName } from '../plugins/installedPlugins.ts';
import type { PluginConnector, PluginServices } from '../plugins/pluginServices.ts';
import { untilAborted } from '../service/requests.ts';
import { getEffectiveSettings } from '../storage/settings/settingsFiles.ts';
import { pluginConnectionFailure } from './pluginConnectionFailure.ts';

const ACTIONS: readonly PluginConnectionAction[] = ['check', 'signIn', 'signOut', 'cancel', 'connect'];

interface PluginConnectionRequest {
  id: string;
  server: string;
  action: PluginConnectionAction;
  /** A text, or the values of several fields; the user may have entered nothing. */
  token: unknown;
}

interface ConnectionSources {
  plugins: PluginServices;
  openExternal(url: string): Promise<void>;
}

/** Nothing that the page sends is trusted. */
export function parsePluginConnectionRequest(
  id: unknown,
  server: unknown,
  action: unknown,
  token: unknown,
): PluginConnectionRequest {
  // Taking the entry from the list gives the action its type without a cast. `token` stays
  // unknown, and `connect` looks at it only where it is used.
  const known = ACTIONS.find(name => name === action);
  if (typeof id !== 'string' || typeof server !== 'string' || !known) {
    throw new Error('Unknown connection request.');
  }
  return { id, server, action: known, token };
}

/** Changes the connection to a plugin's server as asked, and answers where it stands then. */
export async function changePluginConnection(
  sources: ConnectionSources,
  request: PluginConnectionRequest,
  workspaceRoot: string,
): Promise<PluginConnectionState> {
  const { plugins } = sources;
  const { id, server, action } = request;
  // Comes before an attempt is opened, as it is there to end those already under way.
  if (action === 'cancel') {
    await plugins.cancelPluginAttempts(id, server);
    return 'auth';
  }
  if (action !== 'check') desktopCredentials().askAgain();
  const name = pluginServerName(id, server);
  const createManager = async () => {
    const { serverEnabled } = (await getEffectiveSettings(workspaceRoot)).mcp;
    return plugins.createConnectionManager(name, { serverEnabled });
  };
  if (action === 'signOut') {
    const manager = await createManager();
    try {
      // The `await` matters: without it the manager would be disposed of while the disconnecting
      // still uses it.
      return await plugins.disconnectPlugin(id, server, workspaceRoot, manager);
    } finally {
      await manager.dispose().catch(() => {});
    }
  }

  // Stands outside the `try`, so that a failure to open doesn't close an attempt that this call
  // never opened.
  const signal = plugins.openPluginAttempt(id, server);
  let manager: PluginConnector | undefined;
  try {
    manager = await createManager();
    return await connect(sources, request, { workspaceRoot, name, manager, signal });
  } catch (error) {
    // After an abort, whatever was interrupted may throw an error of any kind, so the signal is
    // asked as well as the error.
    if (signal.aborted || isMcpAuthCancelled(error)) return 'auth';
    throw new Error(pluginConnectionFailure(error), { cause: error });
  } finally {
    plugins.closePluginAttempt(id, server);
    // There is no manager if creating it failed. An error while disposing is swallowed, or it
    // would replace the answer or the real error.
    await manager?.dispose().catch(() => {});
  }
}

interface Attempt {
  workspaceRoot: string;
  /** The server's, among all MCP servers. */
  name: string;
  manager: PluginConnector;
  signal: AbortSignal;
}

async function connect(
  sources: ConnectionSources,
  { id, server, action, token }: PluginConnectionRequest,
  attempt: Attempt,
): Promise<PluginConnectionState> {
  const { plugins, openExternal } = sources;
  const { workspaceRoot, name, manager, signal } = attempt;

  // Whoever cancels, or removes the plugin, must not be held up: the keyring may be asking for its password.
  const childPhase = await untilAborted(plugins.pluginChildPhase(id, server), signal);
  if (childPhase !== 'none') {
    if (childPhase === 'disabled') return 'disabled';
    if (action === 'signIn') throw new Error(NEEDS_TOKEN);
    // 'saved' and 'auth' are passed on as they are; only 'running' has another name in the answer.
    if (action === 'check') return childPhase === 'running' ? 'signedIn' : childPhase;
    return (await manager.connectDeclaredChild(workspaceRoot, name, token, signal)) ? 'signedIn' : 'auth';
  }

  const url = await findServerUrl(plugins, name);
  // Without an address there is nothing to ask about, and the values are those of a server that
  // demands nothing special.
  const [takesToken, registration, googleApp] = url
    ? await untilAborted(
        Promise.all([
          plugins.pluginBearerBlocksOAuth(name, url),
          plugins.pluginRegistrationPhase(name, url),
          plugins.pluginGoogleAppPhase(name, url),
        ]),
        signal,
      )
    : [false, 'none', 'none'];
  // 'optional' and 'saved' don't count: a sign-in can go ahead with them.
  const lacksOwnApp = registration === 'missing' || googleApp === 'missing';
  if (action === 'signIn' && takesToken) throw new Error(NEEDS_TOKEN);
  if (action === 'signIn' && lacksOwnApp) return 'register';

  // The order decides: a token comes first, then a Google app, then a registration. A server that
  // wants none of them can't be connected this way, only signed in to.
  if (action === 'connect') {
    if (!url) return 'disabled';
    if (takesToken) {
      await manager.connectDeclaredBearer(workspaceRoot, name, url, token, signal);
    } else if (googleApp !== 'none' || registration !== 'none') {
      // The fields of an app come as an object; a text or nothing at all is refused before the
      // manager is called.
      if (!isObject(token)) throw new Error(CLIENT_INCOMPLETE);
      const input = [workspaceRoot, name, url, token, signal, openExternal] as const;
      if (googleApp !== 'none') await manager.connectGoogleOwnApp(...input);
      else await manager.connectDeclaredRegistration(...input);
    } else {
      throw new Error('This server does not use a token.');
    }
    return 'signedIn';
  }

  // The server may never answer.
  const [row] = await untilAborted(manager.getStatus(workspaceRoot), signal);
  if (!row || row.status === 'disabled') return 'disabled';
  // When the saved sign-in was refused, the row can't settle the matter: a 'connected' there would
  // hide that a new sign-in is needed. Both answers are skipped, and the code goes on to the
  // sign-in or to 'reconnect'.
  if (!manager.refreshRefused) {
    if (row.status === 'connected') return row.signedInForSession ? 'signedIn' : 'connected';
    if (!row.needsAuthentication || !row.canSignInForSession) return 'unavailable';
  }
  if (action === 'signIn') {
    // `summary` is passed as the address to sign in to, so for such a row it has to hold the
    // server's URL.
    await manager.signInForSession(workspaceRoot, name, row.summary, signal, openExternal);
    return 'signedIn';
  }
  if (manager.refreshRefused) return googleApp === 'missing' ? 'register' : 'reconnect';
  return lacksOwnApp ? 'register' : 'auth';
}

async function findServerUrl(plugins: PluginServices, name: string) {
  const sources = await plugins.pluginServers();
  // Looks for own keys only, so a name such as `constructor` isn't found by inheritance. The first
  // source with the name wins; the result is undefined if none has it or its entry has no `url`.
  return sources.find(({ config }) => Object.hasOwn(config, name))?.config[name]?.url;
}
