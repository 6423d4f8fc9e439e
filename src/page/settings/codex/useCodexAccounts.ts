/*
 * Reads the connected accounts and sends changes to them. The answer is local state, but the
 * reason to read again is shared: a notice from the desktop side and a successful change both
 * raise `accountChanges` in the usage store, and the effect that depends on it asks anew.
 */
import { useEffect, useState } from 'react';
import type { CodexAccountList } from '../../../protocol/settings/codexAccounts.ts';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { noteAccountChange, useCodexUsageState } from './codexUsage.ts';

/** The connected accounts, with the one that this conversation uses. They are read again whenever `revision` changes. */
export function useCodexAccounts(sessionId?: string, revision?: unknown) {
  const [list, setList] = useState<CodexAccountList | null>(null);
  const [hasFailed, setHasFailed] = useState(false);
  const [changeError, setChangeError] = useState('');
  const [busy, setBusy] = useState(false);
  const changes = useCodexUsageState(state => state.accountChanges);

  useEffect(() => orvanteelDesktop.onCodexAccountsChanged(noteAccountChange), []);
  useEffect(() => {
    // Each run of the effect has its own flag, so a late answer for an earlier conversation cannot
    // replace the newer one.
    let isWanted = true;
    orvanteelDesktop.codexAccounts(sessionId).then(
      answer => {
        if (!isWanted) return;
        setList(answer);
        setHasFailed(false);
      },
      error => {
        console.warn('[Codex] Could not read the accounts:', error);
        // The last list stays as it is, so known accounts remain visible beside the error.
        if (isWanted) setHasFailed(true);
      },
    );
    return () => {
      isWanted = false;
    };
  }, [sessionId, revision, changes]);

  const change = async (action: 'select' | 'default' | 'remove', id: string) => {
    setBusy(true);
    setChangeError('');
    try {
      await orvanteelDesktop.changeCodexAccount(action, id, sessionId);
      noteAccountChange();
    } catch (error) {
      setChangeError(invokeErrorMessage(error, 'Could not update the account.'));
    }
    setBusy(false);
  };

  // A failed change goes first, as it answers what the user has just done.
  const error = changeError || (hasFailed ? 'Could not read connected accounts.' : '');
  return {
    accounts: list?.accounts ?? [],
    selected: list?.selected,
    isRead: list !== null,
    error,
    busy,
    change,
    /** Why a change has failed is soon out of date. */
    forgetFailedChange: () => setChangeError(''),
  };
}
