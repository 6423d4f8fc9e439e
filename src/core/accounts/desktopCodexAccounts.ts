import type { CodexAccountEntry } from '../../protocol/settings/codexAccounts.ts';
import type { GatewayAuth } from '../service/chatRequest.ts';
import { hashText } from '../storage/identity.ts';
import type { StoredCredential } from '../storage/credentials/storedCredential.ts';
import { holdsQuitting } from '../storage/credentials/tokenRenewals.ts';
import { refreshCodexSession, runCodexBrowserLogin, type CodexSignInOptions } from './codexSignIn.ts';
import { readTokenClaims, type StoredGatewaySession } from './codexTokens.ts';
import { openAiSettings } from './openAiSettings.ts';
import { TokenRefusalError } from './tokenAnswer.ts';

const REFRESH_SKEW_MS = 60_000;
const DEFAULT_SLOT = 'codex';
const CODEX_TOKEN_VARIABLES = [
  'ORVANTEEL_CODEX_TOKEN',
  'ORVANTEEL_CODEX_API_KEY',
  'ORVANTEEL_GATEWAY_CODEX_API_KEY',
];

/** All gateway sign-ins by slot. A slot is named like its gateway; further Codex accounts have "codex:<id>". */
export type GatewaySessions = Record<string, StoredGatewaySession>;

type GatewayConnectionStatus = { connected: false } | { connected: true; accountLabel: string };

interface StoredAccount {
  id: string;
  slot: string;
  session: StoredGatewaySession;
}

/** The account is still connected, but OpenAI could not be asked for a new access token. */
class CodexRenewalError extends Error {
  readonly retryable = true;

  constructor(cause: unknown) {
    super('Your Codex sign-in could not be renewed because OpenAI did not answer. Try again in a moment.', {
      cause,
    });
  }
}

/**
 * Signs requests in to the gateways that models run through. Of the gateway Codex there can be several accounts side by
 * side, one of them the default. A token from the environment stands in for all of them; the stored ones are then neither
 * shown nor changed.
 */
export class DesktopCodexAccounts {
  readonly #credential: StoredCredential<GatewaySessions>;
  readonly #onDropped: () => void;
  /** By the access token that is replaced. A refresh token works once, so everybody waits for the same renewal. */
  readonly #renewals = new Map<string, Promise<StoredGatewaySession | undefined>>();
  #changes: Promise<unknown> = Promise.resolve();

  /** `onDropped` hears that an account has gone because OpenAI doesn't know it any more. */
  constructor(credential: StoredCredential<GatewaySessions>, onDropped = () => {}) {
    this.#credential = credential;
    this.#onDropped = onDropped;
  }

  /** The default account comes first. Waits for all changes under way. */
  async accounts(): Promise<CodexAccountEntry[]> {
    if (getEnvAuth('codex')) return [{ id: 'env', label: 'Codex environment token', primary: true }];
    await this.#changes;
    const { accounts } = await this.#entries();
    return accounts.map(({ id, session }, index) => ({
      id,
      label: session.accountLabel || session.email || 'Codex account',
      primary: index === 0,
    }));
  }

  /** Removing the default account makes the next one the default. */
  change(id: string, action: 'default' | 'remove'): Promise<void> {
    this.#credential.askAgain();
    return this.#exclusive(async () => {
      const { sessions, accounts } = await this.#entries();
      const chosen = accounts.find(account => account.id === id);
      if (!chosen || getEnvAuth('codex')) throw new Error('This account is not available.');
      delete sessions[chosen.slot];
      const [next] = accounts.filter(account => account !== chosen);
      if (action === 'default') {
        if (next?.slot === DEFAULT_SLOT) sessions[`codex:${next.id}`] = next.session;
        sessions[DEFAULT_SLOT] = chosen.session;
      } else if (chosen.slot === DEFAULT_SLOT && next) {
        delete sessions[next.slot];
        sessions[DEFAULT_SLOT] = next.session;
      }
      await this.#replaceSessions(sessions);
    });
  }

  /** Signs in as this account, or as the default one; undefined when it is not connected (any more). Fails when OpenAI
   *  can't be asked whether it is. */
  async authFor(id?: string): Promise<GatewayAuth | undefined> {
    const envAuth = getEnvAuth('codex');
    if (envAuth) return !id || id === 'env' ? envAuth : undefined;
    const { current } = await this.#exclusive(async () => {
      const { sessions, accounts } = await this.#entries();
      const account = id ? accounts.find(account => account.id === id) : accounts[0];
      // Begun in turn, so that nobody renews what has just been renewed; but others need not wait for OpenAI.
      return {
        current: account?.session.accessToken ? this.#currentSession(account.slot, sessions) : undefined,
      };
    });
    const session = await current;
    return session && toGatewayAuth(session);
  }

  async getGatewayAuth(gatewayId: string): Promise<GatewayAuth | undefined> {
    if (gatewayId === 'codex') return this.authFor();
    const envAuth = getEnvAuth(gatewayId);
    if (envAuth) return envAuth;
    const session = (await this.#credential.read())?.[gatewayId];
    return session?.accessToken ? toGatewayAuth(session) : undefined;
  }

  async getGatewayConnectionStatus(gatewayId: string): Promise<GatewayConnectionStatus> {
    let auth: GatewayAuth | undefined;
    try {
      auth = await this.getGatewayAuth(gatewayId);
    } catch {
      // One that can't be renewed now is still connected. When none can be read, this fails as well.
      const [account] = await this.accounts();
      return account ? { connected: true, accountLabel: account.label } : { connected: false };
    }
    return auth ? { connected: true, accountLabel: auth.accountLabel } : { connected: false };
  }

  /** Connects a Codex account through the user's browser. Signing in again with a connected one renews it where it is. */
  async loginWithChatGpt(options: CodexSignInOptions): Promise<GatewayAuth> {
    this.#credential.askAgain();
    // The user shouldn't go through a sign-in that can't be kept.
    await this.#credential.prepareForSignIn();
    await this.#readSessions();
    const session = await runCodexBrowserLogin(options);
    await this.#exclusive(async () => {
      const { sessions, accounts } = await this.#entries();
      const id = connectionId(session);
      const known = accounts.find(account => account.id === id);
      const slot = known?.slot ?? (accounts.length ? `codex:${id}` : DEFAULT_SLOT);
      await this.#credential.save({ ...sessions, [slot]: session });
    });
    return toGatewayAuth(session);
  }

  /** Of the Codex accounts, the default one leaves. Fails when the stored sign-in can't be removed. */
  async logout(gatewayId: string): Promise<void> {
    if (gatewayId === 'codex') {
      const [first] = await this.accounts();
      if (first) await this.change(first.id, 'remove');
      return;
    }
    await this.#exclusive(async () => {
      const { [gatewayId]: removed, ...others } = await this.#readSessions();
      if (removed) await this.#replaceSessions(others);
    });
  }

  /** Runs the work after all earlier work, whether that succeeded or not. It must not wait for the network: the window
   *  needs the accounts. */
  #exclusive<T>(work: () => Promise<T>): Promise<T> {
    const result = this.#changes.then(work);
    this.#changes = result.catch(() => {});
    return result;
  }

  async #entries(): Promise<{ sessions: GatewaySessions; accounts: StoredAccount[] }> {
    const sessions = await this.#readSessions();
    const accounts = Object.entries(sessions)
      .filter(([slot, session]) => /^codex(:|$)/.test(slot) && session?.authMode === 'chatgpt')
      .map(([slot, session]) => ({ slot, session, id: connectionId(session) }))
      .sort((a, b) => Number(b.slot === DEFAULT_SLOT) - Number(a.slot === DEFAULT_SLOT));
    return { sessions, accounts };
  }

  /** Fails when something is stored that can't be read; whatever is then written would replace it. */
  async #readSessions(): Promise<GatewaySessions> {
    return (await this.#credential.readStrict()) ?? {};
  }

  /** Fails when what is on disk would undo the change. */
  async #replaceSessions(sessions: GatewaySessions): Promise<void> {
    if (Object.keys(sessions).length > 0) await this.#credential.replace(sessions);
    else await this.#credential.clear();
  }

  /** The account's session with a token that is good for a while; undefined when OpenAI refuses to renew it. */
  async #currentSession(slot: string, sessions: GatewaySessions): Promise<StoredGatewaySession | undefined> {
    const session = sessions[slot];
    if (Date.parse(session.accessTokenExpiresAt) > Date.now() + REFRESH_SKEW_MS) return session;
    const { accessToken } = session;
    let renewal = this.#renewals.get(accessToken);
    if (!renewal) {
      renewal = holdsQuitting(this.#renew(session, sessions)).finally(() =>
        this.#renewals.delete(accessToken),
      );
      this.#renewals.set(accessToken, renewal);
    }
    return renewal;
  }

  async #renew(session: StoredGatewaySession, known: GatewaySessions) {
    // Without one nobody can be asked, and the error says so.
    void openAiSettings.clientId;
    let renewed: StoredGatewaySession | undefined;
    try {
      if (session.refreshToken) renewed = await refreshCodexSession(session);
    } catch (error) {
      // Without an answer the sign-in may still be good; the next use tries again.
      if (!(error instanceof TokenRefusalError)) throw new CodexRenewalError(error);
      console.warn('[Auth] Failed to refresh OpenAI Codex connection. Please connect again.');
    }
    await this.#exclusive(async () => {
      const sessions = await this.#readSessions().catch(() => known);
      // The user may have made another account the default, disconnected this one or signed in to it again.
      const slot = Object.keys(sessions).find(slot => sessions[slot]?.accessToken === session.accessToken);
      if (!slot) return;
      if (renewed) await this.#credential.save({ ...sessions, [slot]: renewed });
      else await this.#dropSession(sessions, slot);
    });
    if (!renewed) this.#onDropped();
    return renewed;
  }

  /** Gone for this process at least, also when that can't be stored. */
  async #dropSession(sessions: GatewaySessions, slot: string): Promise<void> {
    const { [slot]: _dropped, ...others } = sessions;
    if (Object.keys(others).length > 0) await this.#credential.save(others);
    else await this.#credential.clear().catch(() => this.#credential.save({}));
  }
}

function getEnvAuth(gatewayId: string): GatewayAuth | undefined {
  const variables =
    gatewayId === 'codex' ? CODEX_TOKEN_VARIABLES : [`ORVANTEEL_GATEWAY_${gatewayId.toUpperCase()}_API_KEY`];
  const accessToken = variables.map(variable => process.env[variable]?.trim()).find(Boolean);
  if (!accessToken) return undefined;
  const accountLabel = gatewayId === 'codex' ? 'Codex env token' : `${gatewayId} env`;
  return { gatewayId, authMode: 'apiKey', accessToken, accountLabel };
}

function toGatewayAuth(session: StoredGatewaySession): GatewayAuth {
  const { gatewayId, authMode, accessToken, accountId, accountLabel } = session;
  const auth = { gatewayId, authMode, accessToken, accountLabel };
  return authMode === 'chatgpt' && accountId ? { ...auth, accountId } : auth;
}

/** The account's id in the whole application; it stays the same however often the user signs in. */
function connectionId({ accountId, idToken, email }: StoredGatewaySession) {
  const subject = readTokenClaims(idToken)?.sub;
  const user = typeof subject === 'string' ? subject : email?.toLowerCase() || (accountId ? '' : idToken);
  return hashText(JSON.stringify([accountId || null, user]));
}
