/*
 * Fetches the usage limits of a ChatGPT account and keeps the last good reading of each account
 * for a minute. A read is answered from that cache, from a request already under way, or by a new
 * request, in this order. Whatever goes wrong in the request is thrown and caught in one place,
 * which falls back to the last known windows. The answer's fields are checked one by one, as their
 * shape is not taken for granted.
 */
import type { CodexUsageReading, CodexUsageWindow } from '../../protocol/settings/codexAccounts.ts';
import { fetchDirectly } from '../service/fetchDirectly.ts';
import { readJson } from '../service/requests.ts';
import type { DesktopCodexAccounts } from './desktopCodexAccounts.ts';
import { openAiSettings } from './openAiSettings.ts';

const READING_LIFETIME_MS = 60_000;
const REQUEST_TIMEOUT_MS = 10_000;

/** Tells how much of an account's usage limits is used up. */
export class CodexUsageReader {
  readonly #accounts: Pick<DesktopCodexAccounts, 'authFor'>;
  /** The last successful reading of each account. */
  readonly #cache = new Map<string, CodexUsageReading>();
  /**
   * Holds at most one running request per account, which later callers share whether they force or
   * not.
   */
  readonly #pending = new Map<string, Promise<CodexUsageReading>>();

  constructor(accounts: Pick<DesktopCodexAccounts, 'authFor'>) {
    this.#accounts = accounts;
  }

  /** Never fails: without an answer it gives the last windows, marked as unavailable. */
  async read(id: string, force = false): Promise<CodexUsageReading> {
    const cached = this.#cache.get(id);
    // A reading 59,999 ms old is still returned, one of 60,000 ms is not. `force` skips this check
    // but not the one for a running request.
    if (!force && cached && Date.now() - cached.checked < READING_LIFETIME_MS) return cached;
    let pending = this.#pending.get(id);
    if (!pending) {
      // `finally` runs its callback later, so the entry is set before it can be deleted. Without
      // the deletion, the finished promise would answer each later read that gets past the cache.
      pending = this.#readAnew(id).finally(() => this.#pending.delete(id));
      this.#pending.set(id, pending);
    }
    return pending;
  }

  async #readAnew(id: string): Promise<CodexUsageReading> {
    try {
      const reading = await this.#fetch(id);
      this.#cache.set(id, reading);
      return reading;
    } catch {
      // The failure itself isn't stored, and the old `checked` time is kept, so an outdated
      // reading is tried again at the next read.
      const { checked, windows } = this.#cache.get(id) ?? { checked: 0, windows: [] };
      return { checked, windows, unavailable: true };
    }
  }

  async #fetch(id: string): Promise<CodexUsageReading> {
    const auth = await this.#accounts.authFor(id);
    // Also throws when there is no sign-in at all, since `authMode` is undefined then.
    if (auth?.authMode !== 'chatgpt') throw new Error('Only ChatGPT accounts have usage limits.');
    const response = await fetchDirectly(`${openAiSettings.chatGptOrigin}/backend-api/wham/usage`, {
      headers: {
        Authorization: `Bearer ${auth.accessToken}`,
        ...(auth.accountId && { 'ChatGPT-Account-Id': auth.accountId }),
      },
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    });
    if (!response.ok) throw new Error(`The usage could not be read (${response.status}).`);
    const answer = (await readJson(response)) as { account_id?: unknown; rate_limit?: unknown };
    // Compared if both sides name an account; an answer that names none is accepted.
    if (auth.accountId && answer.account_id && answer.account_id !== auth.accountId) {
      throw new Error('The usage is that of another account.');
    }
    return { checked: Date.now(), windows: usageWindows(answer.rate_limit) };
  }
}

function usageWindows(rateLimit: unknown): CodexUsageWindow[] {
  // `Object` turns null and undefined into an empty object, so a missing `rate_limit` ends in an
  // empty list instead of an error.
  const { primary_window, secondary_window } = Object(rateLimit);
  return [primary_window, secondary_window]
    .filter(window => Number.isFinite(window?.used_percent))
    .map(window => ({
      used: window.used_percent,
      seconds: positiveOrNull(window.limit_window_seconds),
      reset: momentOrNull(window.reset_at),
    }));
}

/** Beyond what a date can tell, the page could not show it. */
function momentOrNull(seconds: unknown) {
  const moment = positiveOrNull(seconds);
  // The moment stays in seconds, and the multiplication serves the check alone: 1_800_000_000 is
  // kept, while 1e15 becomes null.
  return moment !== null && Number.isFinite(new Date(moment * 1000).getTime()) ? moment : null;
}

function positiveOrNull(value: unknown) {
  return typeof value === 'number' && value > 0 ? value : null;
}
