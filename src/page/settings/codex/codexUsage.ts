import { useEffect } from 'react';
import type { CodexUsageReading } from '../../../protocol/settings/codexAccounts.ts';
import { withEntry, withMember } from '../../state/data/appState.ts';
import { Store } from '../../state/store/store.ts';
import { useStore } from '../../state/store/useStore.ts';

const codexUsageMaxAgeMs = 300_000;

interface CodexUsageState {
  /** The latest of each account, whichever conversation asked for it. */
  readings: ReadonlyMap<string, CodexUsageReading>;
  /** The accounts that are being read now. */
  underWay: ReadonlySet<string>;
  /** The overview's row stays open or closed from one conversation to the next. */
  isRowExpanded: boolean;
  /** Another number whenever an account may have come, gone or been chosen, wherever that was done. */
  accountChanges: number;
}

export const codexUsage = new Store<CodexUsageState>({
  readings: new Map(),
  underWay: new Set(),
  isRowExpanded: false,
  accountChanges: 0,
});

export const noteAccountChange = () =>
  codexUsage.set({ accountChanges: codexUsage.get().accountChanges + 1 });

export const useCodexUsageState = <Value>(select: (state: CodexUsageState) => Value) =>
  useStore(codexUsage, select);

/** How much of the account's limits is used; read anew only while that can be seen. Without an account there is none. */
export function useCodexUsage(accountId: string, isOpen: boolean) {
  useEffect(() => {
    if (!isOpen || !accountId) return;
    const reading = codexUsage.get().readings.get(accountId);
    const isFresh = reading && !reading.unavailable && Date.now() - reading.checked <= codexUsageMaxAgeMs;
    if (!isFresh) void refreshCodexUsage(accountId);
  }, [accountId, isOpen]);
  return {
    reading: useCodexUsageState(state => state.readings.get(accountId)),
    loading: useCodexUsageState(state => state.underWay.has(accountId)),
  };
}

/** With `force` the service is asked even when it was a moment ago. */
export async function refreshCodexUsage(accountId: string, force = false) {
  const { get, set } = codexUsage;
  if (get().underWay.has(accountId)) return;
  set({ underWay: withMember(get().underWay, accountId) });
  const reading = await orvanteelDesktop.codexUsage(accountId, force).catch(error => {
    console.warn('[Codex] Could not read the usage:', error);
    const { checked = 0, windows = [] } = get().readings.get(accountId) ?? {};
    return { checked, windows, unavailable: true as const };
  });
  set({
    readings: withEntry(get().readings, accountId, reading),
    underWay: withMember(get().underWay, accountId, false),
  });
}
