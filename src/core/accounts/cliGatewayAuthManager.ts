import { getGatewayIdForModelValue } from '../../protocol/modelValues.ts';
import type { GatewayAuth } from '../service/chatRequest.ts';
import { gatewayCredential, type StoredCredential } from '../storage/storedCredential.ts';
import { refreshCodexSession, runCodexBrowserLogin, type CodexSignInOptions } from './codexSignIn.ts';
import type { StoredGatewaySession } from './codexTokens.ts';
import { OpenAiRefusalError } from './openAiTokens.ts';

const REFRESH_SKEW_MS = 60_000;
const CODEX_TOKEN_VARIABLES = [
  'ORVANTEEL_CODEX_TOKEN',
  'ORVANTEEL_CODEX_API_KEY',
  'ORVANTEEL_GATEWAY_CODEX_API_KEY',
];

/** All gateway sign-ins by slot. A slot is named like its gateway; further Codex accounts have "codex:<id>". */
export type GatewaySessions = Record<string, StoredGatewaySession>;

export type GatewayConnectionStatus = { connected: false } | { connected: true; accountLabel: string };

/** Signs requests in to the gateways that models run through, and keeps those sign-ins fresh. */
export class CliGatewayAuthManager {
  protected readonly credential: StoredCredential<GatewaySessions>;
  readonly #openBrowser: (url: string) => Promise<void>;
  readonly #accessTokenRequests = new Map<string, Promise<StoredGatewaySession | undefined>>();

  constructor(
    openBrowser: (url: string) => Promise<void>,
    credential: StoredCredential<GatewaySessions> = gatewayCredential(),
  ) {
    this.#openBrowser = openBrowser;
    this.credential = credential;
  }

  /** Only with `interactive` may it send the user to the browser. */
  async ensureGatewayAuthForModel(
    model: string | undefined,
    options: { gatewayId?: string; interactive?: boolean } = {},
  ): Promise<GatewayAuth | undefined> {
    const gatewayId = (options.gatewayId || getGatewayIdForModelValue(model))?.trim();
    if (!gatewayId) return undefined;
    const auth = await this.getGatewayAuth(gatewayId);
    if (auth || !options.interactive || gatewayId !== 'codex') return auth;
    return this.loginWithChatGpt(gatewayId);
  }

  async getGatewayAuth(gatewayId: string): Promise<GatewayAuth | undefined> {
    return getEnvAuth(gatewayId) ?? this.getStoredAuth(gatewayId);
  }

  async getStoredAuth(slot: string): Promise<GatewayAuth | undefined> {
    const session = await this.#getOrReuseSession(slot);
    return session?.accessToken ? toGatewayAuth(session) : undefined;
  }

  async loginWithChatGpt(gatewayId: string, options: Partial<CodexSignInOptions> = {}): Promise<GatewayAuth> {
    if (gatewayId !== 'codex') throw new Error(`Browser sign-in is not available for ${gatewayId}.`);
    // The user shouldn't go through a sign-in that can't be kept.
    await this.credential.prepareForSignIn();
    await this.readSessionsStrict();
    const session = await runCodexBrowserLogin({ openBrowser: this.#openBrowser, ...options });
    await this.saveCodexLogin(session);
    return toGatewayAuth(session);
  }

  async saveCodexLogin(session: StoredGatewaySession, slot = 'codex'): Promise<void> {
    const sessions = await this.readSessionsStrict();
    await this.credential.save({ ...sessions, [slot]: session });
  }

  /** Fails, and leaves the gateway connected, when the stored sign-in can't be removed. */
  async logout(gatewayId: string): Promise<void> {
    const { [gatewayId]: removed, ...others } = await this.readSessionsStrict();
    if (removed) await this.persistSessions(others);
  }

  async getGatewayConnectionStatus(gatewayId: string): Promise<GatewayConnectionStatus> {
    const auth = await this.getGatewayAuth(gatewayId);
    return auth ? { connected: true, accountLabel: auth.accountLabel } : { connected: false };
  }

  /** Fails when something is stored that can't be read; whatever is then written would replace it. */
  protected async readSessionsStrict(): Promise<GatewaySessions> {
    return (await this.credential.readStrict()) ?? {};
  }

  /** Fails when what is on disk would undo the change. */
  protected async persistSessions(sessions: GatewaySessions): Promise<void> {
    if (Object.keys(sessions).length > 0) await this.credential.replace(sessions);
    else await this.credential.clear();
  }

  /** Refresh tokens work once, so everybody who needs the session at the same time shares one check. */
  #getOrReuseSession(slot: string): Promise<StoredGatewaySession | undefined> {
    const key = slot.trim();
    const running = this.#accessTokenRequests.get(key);
    if (running) return running;
    const request = this.#getValidSession(key).finally(() => this.#accessTokenRequests.delete(key));
    this.#accessTokenRequests.set(key, request);
    return request;
  }

  async #getValidSession(slot: string): Promise<StoredGatewaySession | undefined> {
    const sessions = (await this.credential.read()) ?? {};
    const session = sessions[slot];
    if (!session?.accessToken) return undefined;
    if (session.authMode !== 'chatgpt' || session.gatewayId !== 'codex') return session;
    if (Date.parse(session.accessTokenExpiresAt) > Date.now() + REFRESH_SKEW_MS) return session;
    if (!session.refreshToken) return this.#dropSession(sessions, slot);
    let renewed: StoredGatewaySession;
    try {
      renewed = await refreshCodexSession(session);
    } catch (error) {
      // Without an answer the sign-in may still be good; the next use tries again.
      if (!(error instanceof OpenAiRefusalError)) return undefined;
      console.warn('[Auth] Failed to refresh OpenAI Codex connection. Please connect again.');
      return this.#dropSession(sessions, slot);
    }
    await this.credential.save({ ...sessions, [slot]: renewed });
    return renewed;
  }

  /** Gone for this process at least, also when that can't be stored. */
  async #dropSession(sessions: GatewaySessions, slot: string): Promise<undefined> {
    const { [slot]: _dropped, ...others } = sessions;
    if (Object.keys(others).length > 0) await this.credential.save(others);
    else await this.credential.clear().catch(() => this.credential.save({}));
  }
}

export function getEnvAuth(gatewayId: string): GatewayAuth | undefined {
  const isCodex = gatewayId.trim().toLowerCase() === 'codex';
  const variables = isCodex
    ? CODEX_TOKEN_VARIABLES
    : [`ORVANTEEL_GATEWAY_${gatewayId.trim().toUpperCase()}_API_KEY`];
  const accessToken = variables.map(variable => process.env[variable]?.trim()).find(Boolean);
  if (!accessToken) return undefined;
  const accountLabel = isCodex ? 'Codex env token' : `${gatewayId} env`;
  return { gatewayId, authMode: 'apiKey', accessToken, accountLabel };
}

function toGatewayAuth(session: StoredGatewaySession): GatewayAuth {
  const { gatewayId, authMode, accessToken, accountId, accountLabel } = session;
  const auth = { gatewayId, authMode, accessToken, accountLabel };
  return authMode === 'chatgpt' && accountId ? { ...auth, accountId } : auth;
}
