/*
 * Answers requests about connected Codex accounts: which there are and which is in use, how much
 * of one is used up, and whether to disconnect it, make it the default or select it for a
 * conversation. The class keeps nothing but its collaborators, so the account list is fetched anew
 * whenever a request needs it. A selection is stored in the conversation's own record, from which
 * `list` reads it back.
 */
import type { CodexAccountList, CodexUsageReading } from '../../protocol/settings/codexAccounts.ts';
import { isFilledText } from '../../protocol/values/values.ts';
import type { DesktopSessionStore } from '../storage/conversations/desktopSessionStore.ts';
import type { CodexUsageReader } from './codexUsage.ts';
import type { DesktopCodexAccounts } from './desktopCodexAccounts.ts';

/** A message box; the window layer takes it as it is. */
interface DisconnectQuestion {
  type: 'warning';
  message: string;
  detail: string;
  buttons: string[];
  /**
   * An index into `buttons`, as is `cancelId`. Both point at Cancel, so that accepting the default
   * or dismissing the box disconnects nothing.
   */
  defaultId: number;
  cancelId: number;
}

interface CodexRequestsNeeds {
  accounts: Pick<DesktopCodexAccounts, 'accounts' | 'change'>;
  usage: Pick<CodexUsageReader, 'read'>;
  sessions: Pick<DesktopSessionStore, 'storeForSession' | 'serializeSessionTurnStartWrite' | 'updateSession'>;
  /** Whether a reply is under way in the conversation, or about to be. */
  isReplying(sessionId: string): boolean;
}

/** What the window asks about Codex accounts. */
export class CodexRequests {
  readonly #needs: CodexRequestsNeeds;

  constructor(needs: CodexRequestsNeeds) {
    this.#needs = needs;
  }

  async list(sessionId?: unknown): Promise<CodexAccountList> {
    const selected = isFilledText(sessionId) ? await this.#selectedBy(sessionId) : undefined;
    const accounts = await this.#needs.accounts.accounts();
    // A conversation without a choice falls back to the first account, and to undefined if none is
    // connected. A stored choice is returned as it is, even when its account is no longer in the
    // list.
    return { accounts, selected: selected || accounts[0]?.id };
  }

  async readUsage(id: string, force?: unknown): Promise<CodexUsageReading> {
    // Looked up first, so that the usage reader is not asked about an id that isn't connected.
    if (!(await this.#find(id))) throw new Error('Account unavailable.');
    return this.#needs.usage.read(id, force === true);
  }

  /** `ask` shows the message box to whoever wants to disconnect, and answers the button's index. */
  async change(
    action: unknown,
    id: string,
    sessionId: unknown,
    ask: (question: DisconnectQuestion) => Promise<number>,
  ): Promise<{ cancelled: true } | undefined> {
    if (action === 'remove') {
      const question = await this.#disconnectQuestion(id);
      // Any index but that of Disconnect, which is 1 here, counts as a cancellation, and the
      // account is left untouched.
      if ((await ask(question)) !== question.buttons.indexOf('Disconnect')) return { cancelled: true };
      await this.#needs.accounts.change(id, 'remove');
    } else if (action === 'default') {
      await this.#needs.accounts.change(id, 'default');
    } else if (action === 'select' && isFilledText(sessionId)) {
      await this.#select(id, sessionId);
    } else {
      // Selecting without a usable session id ends here too, because a selection belongs to a
      // conversation.
      throw new Error('Invalid account selection.');
    }
    return undefined;
  }

  async #disconnectQuestion(id: string): Promise<DisconnectQuestion> {
    const accounts = await this.#needs.accounts.accounts();
    const account = accounts.find(account => account.id === id);
    if (!account) throw new Error('This account is not available.');
    // Both come from the same array, so comparing the objects is enough. The first other account
    // is the one the text names as the next default.
    const next = accounts.find(other => other !== account);
    const sentences = ['You’ll need to sign in again to use this account.'];
    if (next) sentences.push('Conversations that use it will ask you to choose another account.');
    else sentences.push('Codex models won’t be available until you connect an account again.');
    // With ada as the primary account and ben beside her, this is added when ada goes, but not
    // when ben does.
    if (next && account.primary) sentences.push(`${nameOf(next)} becomes the default.`);
    return {
      type: 'warning',
      message: `Disconnect ${nameOf(account)}?`,
      detail: sentences.join(' '),
      buttons: ['Cancel', 'Disconnect'],
      defaultId: 0,
      cancelId: 0,
    };
  }

  #select(id: string, sessionId: string) {
    const { sessions, isReplying } = this.#needs;
    // Lookup, reply check and update share one callback of the session's serialized write. With
    // the check made outside, its result could be out of date by the time of the update.
    return sessions.serializeSessionTurnStartWrite(sessionId, async () => {
      const account = await this.#find(id);
      // Asked last: a reply may have begun while the accounts were read.
      if (isReplying(sessionId)) throw new Error('Wait for the reply before switching accounts.');
      if (!account) throw new Error('Account unavailable.');
      await sessions.updateSession(sessionId, { codexConnection: id });
    });
  }

  async #selectedBy(sessionId: string) {
    const store = await this.#needs.sessions.storeForSession(sessionId);
    const record = await store?.readPersistedSession(sessionId);
    // A session without a store and a store without the record end in the same error.
    if (!record) throw new Error(`Session not found: ${sessionId}`);
    return record.codexConnection as string | undefined;
  }

  async #find(id: string) {
    return (await this.#needs.accounts.accounts()).find(account => account.id === id);
  }
}

/** The label without the plan. */
function nameOf({ label }: { label: string }) {
  return label.split(' • ')[0];
}
