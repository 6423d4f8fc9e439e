import { useEffect } from 'react';
import { Plus } from 'lucide-react';
import { Button } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { useFocusAfterAction } from '../../keyboard/useFocusAfterAction.ts';
import { useLatest } from '../../kit/react/useLatest.ts';
import { SettingsNote } from '../SettingsCard.tsx';
import { splitAccountLabel } from './usageTexts.ts';
import { useCodexAccounts } from './useCodexAccounts.ts';
import './CodexAccountList.css';

interface CodexAccountListProps {
  /** The browser has the turn. */
  adding: boolean;
  onAdd: () => void;
  /** Told once it is known, and whenever it changes. */
  onConnectedChange: (isConnected: boolean) => void;
}

/** All connected accounts. */
export function CodexAccountList({ adding, onAdd, onConnectedChange }: CodexAccountListProps) {
  const { accounts, isRead, error, busy, change } = useCodexAccounts();
  const listRef = useFocusAfterAction<HTMLDivElement>(busy);
  const isConnected = isRead ? accounts.length > 0 : undefined;
  const tellConnected = useLatest(onConnectedChange);
  useEffect(() => {
    if (isConnected !== undefined) tellConnected.current(isConnected);
  }, [isConnected, tellConnected]);
  return (
    <div ref={listRef} className="codex-accounts">
      {accounts.length > 0 && (
        <ul aria-label="Connected Codex accounts">
          {accounts.map(({ id, label, primary }) => {
            const { name, plan } = splitAccountLabel(label);
            return (
              <li key={id}>
                <span className="codex-identity">
                  <span className="codex-name" title={label}>
                    {name}
                  </span>
                  {plan && <span className="codex-list-plan">{plan}</span>}
                  {primary && <span className="settings-chip">Default</span>}
                </span>
                <span className="codex-actions">
                  {!primary && (
                    <Button disabled={busy} onClick={() => void change('default', id)}>
                      Make default
                    </Button>
                  )}
                  {id !== 'env' && (
                    <Button danger disabled={busy} onClick={() => void change('remove', id)}>
                      Disconnect
                    </Button>
                  )}
                </span>
              </li>
            );
          })}
        </ul>
      )}
      {accounts.length > 1 && (
        <p>New conversations use the default account. Switch a conversation’s account from its overview.</p>
      )}
      {error && <SettingsNote kind="error">{error}</SettingsNote>}
      <Button primary={accounts.length === 0} pending={adding && 'Connecting…'} onClick={onAdd}>
        <Icon of={Plus} size={14} />
        {accounts.length > 0 ? 'Add account' : 'Connect account'}
      </Button>
    </div>
  );
}
