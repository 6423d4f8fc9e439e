/*
 * Decides how a plugin's MCP server is signed in to and reached, going by the policy found for its
 * entry. On sign-in, authorize picks between an entered token, the user's registered app, Google,
 * a public profile and the inherited sign-in, and answers a credential string. Later
 * signedInTransport reads the kind of sign-in off that string and wraps the matching fetch in a
 * transport. Servers that run as local child processes take a separate path, in which an entered
 * or saved token is handed to the child under an environment name. Sign-in state lies in
 * module-level stores, so methods that replace a sign-in also have to publish the new one and
 * clear away the old.
 */
import { join } from 'node:path';
import type { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { McpChatContext } from '../../service/chatRequest.ts';
import { fetchDirectly } from '../../service/fetchDirectly.ts';
import {
  acceptRegistrationFields,
  authorizeByo,
  byoFetch,
  fieldInRole,
  type RegistrationFields,
} from '../../mcp/signIn/byoOAuth.ts';
import { CliMcpManager, type EnteredSignIn, type McpManagerOptions } from '../../mcp/cliMcpManager.ts';
import type { McpServerEntry } from '../../mcp/serverEntry.ts';
import type { RunMcpManagerOptions } from '../../mcp/mcpManager.ts';
import { getDescriptorRoot, writeToolDescriptors } from '../../mcp/descriptorFiles.ts';
import { deleteReplaced, desktopCredentials } from '../../mcp/signIn/desktopCredentials.ts';
import {
  acceptGoogleClient,
  authorizeGoogle,
  gmailScope,
  googleFetch,
  googleOwnAppOnly,
  googleOwnClientOf,
  googleProductLabel,
  supportsGoogleResource,
  type GoogleClient,
  type GoogleProfile,
} from '../../mcp/signIn/googleOAuth.ts';
import { gmailUrl } from '../../mcp/signIn/googleAddresses.ts';
import { RefreshRefused } from '../../mcp/signIn/grantRenewal.ts';
import {
  byoGrantId,
  byoGrantPrefix,
  dcrGrantPrefix,
  forgetGoogleGrant,
  grantPrefix,
  isPublicCredential,
} from '../../mcp/signIn/grants.ts';
import type { McpSignInInput } from '../../mcp/signIn/mcpSignIn.ts';
import { authorizePublic, dcrFetch, encodeDcrGrant, publicFetch } from '../../mcp/signIn/publicOAuth.ts';
import { publishGrant, syncGrants } from '../../mcp/signIn/renewedGrants.ts';
import {
  callReviewedChild,
  launchBoundChild,
  listReviewedChildTools,
  NEEDS_TOKEN,
  reviewedChildRunning,
  stopReviewedChild,
} from '../../mcp/reviewedChildren.ts';
import { resolveReviewedChild } from '../../mcp/reviewedPackage.ts';
import {
  savedCredentialName,
  sessionKey,
  type McpSignInOwner,
} from '../../mcp/signIn/savedCredentialName.ts';
import type { ConfiguredServer, ServerConfig } from '../../mcp/serverConfig.ts';
import { desktopMcpAuthChallenges, desktopMcpSessionTokens } from '../../mcp/signIn/sessionTokens.ts';
import { CLI_VERSION } from '../../storage/settings/config.ts';
import { declaredSecret } from '../catalog/catalogEntry.ts';
import { communityServerUrl } from '../community/communityServers.ts';
import { closePluginAttempt, isPluginAttemptLive, openPluginAttempt } from './connectionAttempts.ts';
import { busyPlugins, installedPlugins, pluginServerName } from '../installedPlugins.ts';
import { pluginChildPhase } from './serverPhases.ts';
import {
  bearerTarget,
  googleServer,
  installedOAuthProfile,
  installedSignInHosts,
  isCommunityServer,
  isNormalUrl,
  isPluginServer,
  isPublicPolicy,
  registrationByName,
  registrationPolicyForUrl,
  registrationTarget,
  publicPolicyFor,
  reviewedBearer,
  reviewedChildPolicy,
  unavailableTarget,
  type ChildServer,
} from './serverPolicies.ts';
import {
  autoStartFailed,
  childCredentialName,
  currentOwnGoogleApp,
  enteredSecrets,
  heldGoogleGrants,
  pendingRegistrations,
  readRegistration,
  registrationCredentialName,
  registrationFieldsForGrant,
} from './serverSignIns.ts';

type OpenBrowser = (url: string) => Promise<void>;

const NOT_AS_REVIEWED = 'This plugin destination does not match the reviewed release.';
/**
 * Takes the place of an error whose message or stack holds the client secret; other errors are
 * passed on as they are.
 */
const SIGN_IN_FAILED = 'OAuth sign-in did not complete.';

/**
 * Connects plugins' servers as their reviewers have laid down, and nowhere else. Which of them it knows is up to its
 * subclasses. All managers of the process share their sign-ins, and save those that don't come from a project's own file.
 */
export class PluginAwareMcpManager extends CliMcpManager {
  /** A sign-in was not accepted any more when it had to be renewed. */
  refreshRefused = false;
  /** These are connected on the plugins page, if at all. */
  readonly #namesNotForChat = new Set<string>();
  /**
   * A second attempt with an own Google app on this manager is turned down, not queued.
   */
  #isTryingGoogleApp = false;

  constructor(options: Omit<McpManagerOptions, 'sessionTokens' | 'authChallenges'>) {
    super({
      ...options,
      sessionTokens: desktopMcpSessionTokens,
      authChallenges: desktopMcpAuthChallenges,
    });
  }

  protected override credentialsFor({ source }: ConfiguredServer) {
    return source === 'project' ? undefined : desktopCredentials();
  }

  // ------------------------------------------------------------ signing in

  override chatAuthTarget(serverName: string, hasRefusedCall = false): string | undefined {
    // The set is filled by requiresSignIn and authorize, so a name is held back only once one of
    // them has looked at its entry.
    if (this.#namesNotForChat.has(serverName)) return undefined;
    return super.chatAuthTarget(serverName, hasRefusedCall);
  }

  protected override async requiresSignIn(entry: McpServerEntry): Promise<boolean> {
    // Servers that don't come from a plugin are reported as needing no sign-in here.
    if (!isPluginServer(entry)) return false;
    const [bearer, unavailable, registration] = await Promise.all([
      bearerTarget(entry),
      unavailableTarget(entry),
      registrationTarget(entry),
    ]);
    // A bearer result of 'mismatch' counts too, so the name is already held back when the error
    // below is thrown.
    if (bearer || unavailable) this.#namesNotForChat.add(entry.name);
    // The first result that is defined decides. If there is a bearer target, a 'mismatch' from the
    // registration lookup goes unnoticed here.
    const target = bearer ?? unavailable ?? registration;
    // Throws instead of answering, because neither true nor false would tell the caller that the
    // destination itself is wrong.
    if (target === 'mismatch') throw new Error(NOT_AS_REVIEWED);
    // The installed profile is looked up only when none of the three targets applied.
    return target !== undefined || (await installedOAuthProfile(entry)) !== undefined;
  }

  /**
   * Answers the credential that signedInTransport is later given. The cases are tried in a fixed
   * order, and the first that applies either returns or throws, so a server with a bearer target
   * doesn't reach the browser sign-ins further down.
   */
  protected override async authorize(
    entry: McpServerEntry,
    input: McpSignInInput,
    { token, googleClient }: EnteredSignIn = {},
  ): Promise<string> {
    // Entries from outside plugins, and plugin entries without an address, have no policy to look
    // up and take the inherited sign-in.
    if (!isPluginServer(entry) || !('url' in entry.config)) {
      return super.authorize(entry, { ...input, encodeGrant: encodeDcrGrant });
    }
    const { url } = entry.config;

    const bearer = await bearerTarget(entry);
    if (bearer) {
      this.#namesNotForChat.add(entry.name);
      // The token itself is the credential, with no exchange. A wrong destination gives the same
      // error as a missing token, and the token is not returned for it.
      if (bearer === 'mismatch' || !token) throw new Error(NEEDS_TOKEN);
      return token;
    }
    if (await unavailableTarget(entry)) {
      this.#namesNotForChat.add(entry.name);
      throw new Error('Sign-in is not available for this server.');
    }
    const registration = await registrationTarget(entry);
    if (registration === 'mismatch') {
      throw new Error(
        'Connect this plugin with its connector credentials. A personal access token is not used.',
      );
    }
    if (registration) {
      // Details that are just being tried go before the stored ones, which
      // connectDeclaredRegistration overwrites only after success. The key is the normalised
      // address.
      const pending = pendingRegistrations.get(new URL(url).href);
      const fields = pending?.fields ?? (await readRegistration(entry.sourcePath, entry.name, url));
      const grant = await authorizeByo(registration.policy, url, fields, input);
      // Ties the details under trial to the grant they produced, at a time when the store may
      // still hold the previous details.
      if (pending) pending.grantId = byoGrantId(grant);
      return grant;
    }

    const profile = await installedOAuthProfile(entry, true);
    // Whatever profile is not a public one is taken for a Google profile from here on.
    if (profile && !isPublicPolicy(profile)) {
      return this.#authorizeGoogle(entry, url, profile, input, googleClient);
    }
    if (profile) return authorizePublic(profile, url, input);
    // Spreading false adds nothing, so only community servers get the restricted fetch; the others
    // keep what the input brought.
    return super.authorize(entry, {
      ...input,
      ...(isCommunityServer(entry) && { fetch: publicHostsOnly }),
      extraHosts: await installedSignInHosts(entry),
      encodeGrant: encodeDcrGrant,
    });
  }

  async #authorizeGoogle(
    { sourcePath, name }: McpServerEntry,
    url: string,
    profile: GoogleProfile,
    input: McpSignInInput,
    entered: GoogleClient | undefined,
  ) {
    // An app entered just now wins over the one in use. With neither, the sign-in goes on without
    // an own app, unless the product demands one.
    const own = entered ?? (await currentOwnGoogleApp(sourcePath, name, url));
    if (!own && googleOwnAppOnly(url, profile)) {
      throw new Error(`${googleProductLabel(url)} connects with your own Google app.`);
    }
    // Gmail plugins that were installed earlier name permissions that are no longer asked for.
    return authorizeGoogle(input, url, url === gmailUrl ? gmailScope : profile.scopes[0]!, own);
  }

  /**
   * Wraps the inherited sign-in with the clearing up around it. If that sign-in throws, nothing is
   * forgotten and nothing is synced, so the grants held before stay untouched.
   */
  override async signInForSession(
    workspaceRoot: string,
    serverName: string,
    expectedUrl: string,
    signal: AbortSignal,
    openBrowser: OpenBrowser,
    entered?: EnteredSignIn,
  ): Promise<boolean> {
    const google = await googleServer(serverName, expectedUrl);
    // Has to be read before signing in, because afterwards the session store already holds the new
    // grant and the old ones could no longer be told apart.
    const before = google ? await heldGoogleGrants(google.sourcePath, serverName, expectedUrl) : [];
    const isSaved = await super.signInForSession(
      workspaceRoot,
      serverName,
      expectedUrl,
      signal,
      openBrowser,
      entered,
    );
    if (google) {
      const now = desktopMcpSessionTokens.get(
        sessionKey(signInOwner(google.sourcePath, serverName, expectedUrl)),
      );
      // The grant now in use is spared. With A and B held before and C in use now, A and B are
      // forgotten; if A is still in use, only B is.
      for (const grant of before) if (grant !== now) forgetGoogleGrant(grant);
    }
    // All three kinds are synced after each successful sign-in, whichever kind the server uses.
    await syncGrants('public');
    await syncGrants('byo');
    await syncGrants('google');
    return isSaved;
  }

  /** Connects a server that takes a token of the user's. */
  async connectDeclaredBearer(
    workspaceRoot: string,
    serverName: string,
    expectedUrl: string,
    token: unknown,
    signal: AbortSignal,
  ): Promise<void> {
    const bearer = await reviewedBearer(serverName);
    // The address must equal the reviewed one exactly, and this is checked before the token is
    // even read, so a token can't go to another destination through this method.
    if (!bearer || bearer.url !== expectedUrl || !isNormalUrl(expectedUrl)) throw new Error(NOT_AS_REVIEWED);
    const entered = { token: declaredSecret(bearer.inputId, token) };
    // With a token entered, authorize returns before any browser step for a bearer server. Should
    // the sign-in still ask for a browser, it fails here.
    const openBrowser = async () => {
      throw new Error('Browser sign-in is not used.');
    };
    await this.signInForSession(workspaceRoot, serverName, expectedUrl, signal, openBrowser, entered);
  }

  /** Signs in with the user's own Google app. Until that has worked, the sign-in that there was stays as it is. */
  async connectGoogleOwnApp(
    workspaceRoot: string,
    serverName: string,
    expectedUrl: string,
    fields: unknown,
    signal: AbortSignal,
    openBrowser: OpenBrowser,
  ): Promise<boolean> {
    const google = await googleServer(serverName, expectedUrl);
    if (!google) throw new Error(NOT_AS_REVIEWED);
    const client = acceptGoogleClient(fields);
    // No await stands between this check and the assignment below, so two calls can't both get
    // past it.
    if (this.#isTryingGoogleApp) throw new Error('A sign-in is already in progress.');
    const { sourcePath } = google;
    this.#isTryingGoogleApp = true;
    try {
      // The entered app is passed along and not stored here; #authorizeGoogle prefers it to the
      // current one.
      const isSaved = await this.signInForSession(
        workspaceRoot,
        serverName,
        expectedUrl,
        signal,
        openBrowser,
        { googleClient: client },
      );
      // The next start would otherwise find the sign-in that this one has replaced.
      if (!isSaved) await deleteReplacedSignIn(sourcePath, serverName, expectedUrl);
      return isSaved;
    } catch (error) {
      throw withoutSecret(error, client.client_secret, SIGN_IN_FAILED);
    } finally {
      // Cleared on failure as well; otherwise one failed attempt would block all later ones on
      // this manager.
      this.#isTryingGoogleApp = false;
    }
  }

  /** Signs in with the app that the user has made known to the server. */
  async connectDeclaredRegistration(
    workspaceRoot: string,
    serverName: string,
    expectedUrl: string,
    entered: unknown,
    signal: AbortSignal,
    openBrowser: OpenBrowser,
  ): Promise<boolean> {
    const server = await registrationByName(serverName, expectedUrl);
    if (!server) throw new Error(NOT_AS_REVIEWED);
    const { policy, sourcePath } = server;
    const fields = acceptRegistrationFields(policy, entered);
    // Kept as a function because the moment of saving differs: before the sign-in for a first
    // connection, after it for a replacement.
    const save = () =>
      enteredSecrets.write(registrationCredentialName(sourcePath, serverName, expectedUrl), {
        v: 1,
        fields,
      });
    const signIn = () => this.signInForSession(workspaceRoot, serverName, expectedUrl, signal, openBrowser);
    try {
      // Details that a locked keyring keeps back are there, too.
      const isKnown = await readRegistration(sourcePath, serverName, expectedUrl).then(Boolean, () => true);
      // On a first connection there is nothing to protect, and authorize reads the details from
      // the store, so they are written first. They stay there if the sign-in then fails, and the
      // next attempt takes the other path.
      if (!isKnown) {
        await save();
        return await signIn();
      }
      // Here authorize finds the new details as pending ones. If the sign-in throws, neither the
      // deletion nor the save is reached, and the stored details remain as they were.
      return await whilePending(expectedUrl, fields, async () => {
        const isSaved = await signIn();
        // When the new sign-in was not saved, the old one is deleted before the details change;
        // otherwise it would be left beside the details of another app.
        if (!isSaved) await deleteReplacedSignIn(sourcePath, serverName, expectedUrl);
        await save();
        return isSaved;
      });
    } catch (error) {
      throw withoutSecret(error, fieldInRole(policy, fields, 'client_secret'), SIGN_IN_FAILED);
    }
  }

  // ------------------------------------------------------------ connections

  protected override async signedInTransport(url: string, credential: string): Promise<Transport> {
    // Each prefix leads to the fetch that knows this kind of grant, and its callback publishes the
    // next grant so that other managers see it too. A credential of no known kind, such as a plain
    // token, falls through to the inherited transport.
    if (credential.startsWith(byoGrantPrefix)) {
      // Not called here but handed on, so the details are looked up when byoFetch asks for them
      // and not when the transport is made.
      const loadFields = () => registrationFieldsForGrant(url, credential);
      return this.grantTransport(
        url,
        byoFetch(url, credential, registrationPolicyForUrl, loadFields, next => publishGrant('byo', next)),
      );
    }
    if (credential.startsWith(dcrGrantPrefix)) {
      return this.grantTransport(
        url,
        dcrFetch(url, credential, next => publishGrant('public', next)),
      );
    }
    if (isPublicCredential(credential)) {
      return this.grantTransport(
        url,
        publicFetch(url, credential, publicPolicyFor, next => publishGrant('public', next)),
      );
    }
    if (credential.startsWith(grantPrefix)) {
      const send = pluginGoogleFetch(url, credential);
      // Other Google addresses get the ordinary transport, without approval.
      if (!supportsGoogleResource(url)) return this.grantTransport(url, send);
      const { GoogleWorkspaceApprovalTransport } = await import('../../mcp/googleWorkspaceApproval.ts');
      // A credential that names no client of the user's was made with the application's own Google
      // app. createClient reads this off the transport to decide whether reading content must be
      // reported.
      const isOrvanteelApp = !googleOwnClientOf(credential);
      return new GoogleWorkspaceApprovalTransport(
        new URL(url),
        this.notingRefusal(send),
        googleProductLabel(url),
        isOrvanteelApp,
      );
    }
    return super.signedInTransport(url, credential);
  }

  /** Google's servers know no ordinary client. */
  protected override async createClient(transport: Transport): Promise<Client> {
    // Its class takes long to load, and most never need it.
    if (!('orvanteelApp' in transport)) return super.createClient(transport);
    const { GoogleWorkspaceApprovalClient, GoogleWorkspaceApprovalTransport } =
      await import('../../mcp/googleWorkspaceApproval.ts');
    // The property alone doesn't prove the class. Any other transport that has it still gets the
    // ordinary client.
    if (!(transport instanceof GoogleWorkspaceApprovalTransport)) return super.createClient(transport);
    const { product, orvanteelApp } = transport;
    // Nothing is reported for the user's own Google app.
    const onContent = orvanteelApp ? () => this.onOrvanteelGoogleContent() : undefined;
    return new GoogleWorkspaceApprovalClient(this.approvalForms, this.stopSignal, product, onContent);
  }

  /** Outside of a chat no tool is called that could ask. */
  protected get approvalForms(): RunMcpManagerOptions['approvalForms'] {
    // Answers each form at once with no choice made. ChatMcpManager puts the forms of its run in
    // place of this.
    return { version: CLI_VERSION, choose: async () => undefined };
  }

  /** Told before anything is handed back that was read through the application's own Google app. */
  protected onOrvanteelGoogleContent() {}

  protected async grantTransport(url: string, send: typeof fetch): Promise<Transport> {
    const { createTransportOver } = await import('../../mcp/connections.ts');
    return createTransportOver(url, this.notingRefusal(send));
  }

  /**
   * Passes requests on unchanged and only watches the failures. The error is thrown again, so the
   * caller sees the same failure; the flag merely outlives it, and nothing in this class sets it
   * back.
   */
  protected notingRefusal(send: typeof fetch): typeof fetch {
    return async (target, init) => {
      try {
        return await send(target, init);
      } catch (error) {
        if (error instanceof RefreshRefused) this.refreshRefused = true;
        throw error;
      }
    };
  }

  protected override async createTransport(config: ServerConfig, entry: McpServerEntry): Promise<Transport> {
    // Community servers with an address get a fetch that onlyAt makes for that address; all others
    // keep the inherited transport.
    if (!('url' in config) || !isCommunityServer(entry)) return super.createTransport(config, entry);
    const { createTransportOver, onlyAt } = await import('../../mcp/connections.ts');
    return createTransportOver(config.url, onlyAt(config.url));
  }

  // ------------------------------------------------------------ servers on this machine

  /** Without a token it takes the saved one, and answers false when there is none that works. */
  async connectDeclaredChild(
    workspaceRoot: string,
    serverName: string,
    token: unknown,
    signal: AbortSignal,
  ): Promise<boolean> {
    const server = await reviewedChildPolicy(serverName);
    if (!server) throw new Error(NOT_AS_REVIEWED);
    const { policy } = server;
    // Null and undefined both mean the saved token; any other value counts as entered and has to
    // pass declaredSecret.
    const isNew = token != null;
    const secret = isNew ? declaredSecret(policy.input.id, token) : await readChildSecret(serverName, server);
    if (!secret) return false;
    try {
      const record = await resolveReviewedChild(policy, workspaceRoot);
      // The secret goes to the child under the first name in the policy's env, so a policy needs
      // at least one. Further names are not used here.
      const envName = Object.keys(policy.env)[0]!;
      await launchBoundChild({ ...record, id: serverName, envName, secret, workspaceRoot, signal });
      // The launch may finish after the user has ended the attempt. Throwing leads to the catch
      // below, which stops the child again.
      signal.throwIfAborted();
      // The policy is asked for a second time because the plugin can be turned off while the child
      // is starting.
      if (!(await reviewedChildPolicy(serverName))) throw new Error('This local server was turned off.');
      // Saved only once the child has started, so a token that doesn't work can't replace one that
      // does.
      if (isNew) await enteredSecrets.write(childCredentialName(serverName, server), secret);
      // Lets later chats start this server by themselves again.
      autoStartFailed.delete(serverName);
      return true;
    } catch (error) {
      // Runs for each failure, including one after a successful launch, so no child is left
      // running that the caller believes failed.
      await stopReviewedChild(serverName);
      // A saved token that fails is an ordinary outcome and gives false. An abort is thrown in
      // either case, which lets #startChild tell it from a failure.
      if (!isNew && !signal.aborted) return false;
      throw withoutSecret(error, secret, 'The local server did not start.');
    }
  }

  override async callTool(
    workspaceRoot: string,
    serverName: string,
    toolName: string,
    args: Record<string, unknown>,
  ): Promise<unknown> {
    // Running children are asked first and directly, with the signal that ends the call when the
    // run stops.
    if (reviewedChildRunning(serverName)) {
      return callReviewedChild(serverName, toolName, args, this.stopSignal);
    }
    // A known child that isn't running needs a token, and saying so is more use than passing the
    // call on. The name check spares other servers the policy lookup.
    if (serverName.startsWith('plugin-') && (await reviewedChildPolicy(serverName))) {
      throw new Error(NEEDS_TOKEN);
    }
    return super.callTool(workspaceRoot, serverName, toolName, args);
  }

  override async prepareForChat(
    workspaceRoot: string,
    withAuthAction = false,
  ): Promise<McpChatContext | null> {
    // Both run at the same time, so slow children add only the time by which they outlast the
    // other servers.
    const [context, childNames] = await Promise.all([
      super.prepareForChat(workspaceRoot, withAuthAction),
      this.#startChildren(workspaceRoot),
    ]);
    if (childNames.length === 0) return context;
    const descriptorRoot = await getDescriptorRoot(workspaceRoot).catch(() => undefined);
    // Without a folder for descriptions the children are left out, but the chat still gets its
    // other servers.
    if (!descriptorRoot) return context;
    const described = await Promise.all(
      childNames.map(async name => {
        const folderPath = join(descriptorRoot, name);
        try {
          await writeToolDescriptors(folderPath, await listReviewedChildTools(name));
          // Each child gives a list of one or none, which flat() joins below: [[a], [], [c]]
          // becomes a and c. One child that can't list its tools so doesn't spoil the rest.
          return [{ name, folderPath }];
        } catch (error) {
          console.warn(`[Desktop] Could not describe the tools of ${name}:`, error);
          return [];
        }
      }),
    );
    return {
      descriptorRoot: context?.descriptorRoot ?? descriptorRoot,
      servers: [...(context?.servers ?? []), ...described.flat()],
    };
  }

  /** Starts those that have a saved token. Answers the names of all that run then. */
  async #startChildren(workspaceRoot: string): Promise<string[]> {
    const children = (await installedPlugins()).flatMap(plugin =>
      Object.keys(('childEnv' in plugin && plugin.childEnv) || {}).map(key => ({
        ...{ plugin, key },
        name: pluginServerName(plugin.id, key),
      })),
    );
    await Promise.all(
      children.map(async ({ plugin: { id, enabled }, key, name }) => {
        // Skipped are plugins that are off or busy, servers whose last automatic start failed, and
        // those that somebody is connecting right now.
        if (!enabled || busyPlugins.has(id) || autoStartFailed.has(name) || isPluginAttemptLive(id, key))
          return;
        if ((await pluginChildPhase(id, key)) === 'saved') await this.#startChild(workspaceRoot, id, key);
      }),
    );
    // Asks what runs instead of what was started here, so children that ran before are included
    // and failed ones are not.
    return children.map(({ name }) => name).filter(reviewedChildRunning);
  }

  async #startChild(workspaceRoot: string, pluginId: string, serverKey: string) {
    let signal: AbortSignal;
    try {
      // Claims the attempt. If that throws, the method returns before the try below, whose finally
      // would otherwise close an attempt belonging to somebody else.
      signal = openPluginAttempt(pluginId, serverKey);
    } catch {
      // Somebody else has been quicker.
      return;
    }
    const name = pluginServerName(pluginId, serverKey);
    try {
      const isStarted = await this.connectDeclaredChild(workspaceRoot, name, undefined, signal);
      // Keeps each new chat from trying the same token again; a later successful connection
      // removes the name.
      if (!isStarted) autoStartFailed.add(name);
    } catch (error) {
      // The user has ended it, which says nothing of the next time.
      if (signal.aborted) return;
      autoStartFailed.add(name);
      console.warn(`[Desktop] Could not start ${name}:`, error);
    } finally {
      closePluginAttempt(pluginId, serverKey);
    }
  }
}

/** For requests to one of Google's servers, with this sign-in. */
function pluginGoogleFetch(url: string, credential: string): typeof fetch {
  return googleFetch(url, credential, next => publishGrant('google', next));
}

/** Nobody has reviewed where the servers of community plugins send a sign-in. */
const publicHostsOnly: typeof fetch = async (target, init) => {
  // Wrapping the target in a Request gives one address to check, whether it came as text, URL or
  // Request. The check comes before anything is sent.
  if (!communityServerUrl(new Request(target).url)) throw new Error('Sign-in left the public web.');
  return fetchDirectly(target, init);
};

/**
 * A store that can't be read and a saved value that declaredSecret turns down both end as
 * undefined, which the caller treats as no token.
 */
async function readChildSecret(serverName: string, server: ChildServer): Promise<string | undefined> {
  try {
    const saved = await enteredSecrets.read(childCredentialName(serverName, server));
    return declaredSecret(server.policy.input.id, saved);
  } catch {
    return undefined;
  }
}

/** The server's sign-in is being tried with these details; the stored ones stay until it has worked. */
async function whilePending<Result>(url: string, fields: RegistrationFields, signIn: () => Promise<Result>) {
  const pending = { fields };
  // The address has to be in the form that URL.href gives, since authorize looks it up that way.
  pendingRegistrations.set(url, pending);
  try {
    // The await matters: without it the finally would run at once and remove the details before
    // the sign-in had used them.
    return await signIn();
  } finally {
    // Removes only its own entry. If a second attempt for the same address has replaced it
    // meanwhile, that one stays.
    if (pendingRegistrations.get(url) === pending) pendingRegistrations.delete(url);
  }
}

function deleteReplacedSignIn(sourcePath: string, serverName: string, url: string) {
  return deleteReplaced(savedCredentialName(signInOwner(sourcePath, serverName, url)));
}

/**
 * Both the session key and the saved name are derived from this, so its fields have to match those
 * under which the sign-in was stored.
 */
function signInOwner(sourcePath: string, name: string, url: string): McpSignInOwner {
  return { source: 'override', sourcePath, name, config: { url } };
}

/**
 * Looks in the stack as well as the message, as either may be shown or logged. The replacement is
 * a fresh error that doesn't refer to the old one.
 */
function withoutSecret(error: unknown, secret: string, replacement: string): unknown {
  const { message = '', stack = '' } = error as Partial<Error>;
  return `${message}\n${stack}`.includes(secret) ? new Error(replacement) : error;
}
