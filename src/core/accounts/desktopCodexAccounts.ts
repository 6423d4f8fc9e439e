import type { CodexAccountEntry } from '../../protocol/codexAccounts.ts';
import type { GatewayAuth } from '../service/chatRequest.ts';
import { hashText } from '../storage/identity.ts';
import { gatewayCredential, type StoredCredential } from '../storage/storedCredential.ts';
import { CliGatewayAuthManager, getEnvAuth, type GatewaySessions } from './cliGatewayAuthManager.ts';
import { readTokenClaims, type StoredGatewaySession } from './codexTokens.ts';

const DEFAULT_SLOT = 'codex';

interface StoredAccount {
  id: string;
  slot: string;
  session: StoredGatewaySession;
}

/**
 * Several Codex accounts side by side, one of them the default. A token from the environment stands in for all of
 * them; the stored ones are then neither shown nor changed.
 */
export class DesktopCodexAccounts extends CliGatewayAuthManager {
  #writes: Promise<unknown> = Promise.resolve();

  constructor(
    openBrowser: (url: string) => Promise<void>,
    credential: StoredCredential<GatewaySessions> = gatewayCredential({ host: 'desktop' }),
  ) {
    super(openBrowser, credential);
  }

  /**
   * The default account comes first. Waits for all changes under way, so never call it from within
   * `exclusive`: that would wait for itself.
   */
  async accounts(): Promise<CodexAccountEntry[]> {
    if (getEnvAuth('codex')) return [{ id: 'env', label: 'Codex environment token', primary: true }];
    await this.#writes;
    const { accounts } = await this.#entries();
    return accounts.map(({ id, session }, index) => ({
      id,
      label: session.accountLabel || session.email || 'Codex account',
      primary: index === 0,
    }));
  }

  /** Removing the default account makes the next one the default. */
  change(id: string, action: 'default' | 'remove'): Promise<void> {
    return this.exclusive(async () => {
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
      await this.persistSessions(sessions);
    });
  }

  /** Signs in as this account, or as the default one; undefined when it is not connected (any more). */
  authFor(id?: string): Promise<GatewayAuth | undefined> {
    return this.exclusive(async () => {
      const envAuth = getEnvAuth('codex');
      if (envAuth) return !id || id === 'env' ? envAuth : undefined;
      const { accounts } = await this.#entries();
      const account = id ? accounts.find(account => account.id === id) : accounts[0];
      return account && this.getStoredAuth(account.slot);
    });
  }

  override async getGatewayAuth(gatewayId: string): Promise<GatewayAuth | undefined> {
    return gatewayId === 'codex' ? this.authFor() : super.getGatewayAuth(gatewayId);
  }

  /** Signing in again with a connected account renews it where it is. */
  override saveCodexLogin(session: StoredGatewaySession): Promise<void> {
    return this.exclusive(async () => {
      const { accounts } = await this.#entries();
      const id = connectionId(session);
      const known = accounts.find(account => account.id === id);
      await super.saveCodexLogin(session, known?.slot ?? (accounts.length ? `codex:${id}` : DEFAULT_SLOT));
    });
  }

  /** Of the Codex accounts, the default one leaves. */
  override async logout(gatewayId: string): Promise<void> {
    if (gatewayId !== 'codex') return this.exclusive(() => super.logout(gatewayId));
    const [first] = await this.accounts();
    if (first) await this.change(first.id, 'remove');
  }

  /**
   * Runs the work after all earlier work, whether that succeeded or not. Every refresh is in here too: its
   * session is stored after an answer from the network and would otherwise undo changes made meanwhile.
   */
  exclusive<T>(work: () => Promise<T>): Promise<T> {
    const result = this.#writes.then(work);
    this.#writes = result.catch(() => {});
    return result;
  }

  async #entries(): Promise<{ sessions: GatewaySessions; accounts: StoredAccount[] }> {
    const sessions = await this.readSessionsStrict();
    const accounts = Object.entries(sessions)
      .filter(([slot, session]) => /^codex(:|$)/.test(slot) && session?.authMode === 'chatgpt')
      .map(([slot, session]) => ({ slot, session, id: connectionId(session) }))
      .sort((a, b) => Number(b.slot === DEFAULT_SLOT) - Number(a.slot === DEFAULT_SLOT));
    return { sessions, accounts };
  }
}

/** The account's id in the whole application; it stays the same however often the user signs in. */
function connectionId({ accountId, idToken, email }: StoredGatewaySession) {
  const subject = readTokenClaims(idToken)?.sub;
  const user = typeof subject === 'string' ? subject : email?.toLowerCase() || (accountId ? '' : idToken);
  return hashText(JSON.stringify([accountId || null, user]));
}
