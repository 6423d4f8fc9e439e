import { ChevronDown, ChevronRight, RotateCw, SquareTerminal } from 'lucide-react';
import type { CodexAccountEntry, CodexUsageWindow } from '../../../protocol/settings/codexAccounts.ts';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import {
  MenuGroupLabel,
  MenuItem,
  MenuRadioItem,
  MenuSeparator,
  PopupMenu,
} from '../../kit/overlays/PopupMenu.tsx';
import { formatDateTime } from '../../kit/text/relativeTime.ts';
import { useContextMenu } from '../../kit/overlays/useContextMenu.ts';
import { useFocusAfterAction } from '../../keyboard/useFocusAfterAction.ts';
import { useNow } from '../../kit/react/useNow.ts';
import { codexUsage, refreshCodexUsage, useCodexUsage, useCodexUsageState } from './codexUsage.ts';
import { useCodexAccounts } from './useCodexAccounts.ts';
import {
  codexUsageAlert,
  codexUsageCheckedText,
  formatLimitReset,
  splitAccountLabel,
  usageLevel,
  usagePercent,
  usageWindowName,
} from './usageTexts.ts';
import './CodexAccountPicker.css';

interface CodexAccountPickerProps {
  sessionId: string;
  /** The accounts are read again whenever it changes. */
  revision?: unknown;
  onManage: () => void;
}

/** The overview's row for the account that a conversation uses, with its limits. */
export function CodexAccountPicker({ sessionId, revision, onManage }: CodexAccountPickerProps) {
  const { accounts, selected, error, busy, change, forgetFailedChange } = useCodexAccounts(
    sessionId,
    revision,
  );
  const detailsRef = useFocusAfterAction<HTMLDivElement>(busy);
  const isExpanded = useCodexUsageState(state => state.isRowExpanded);
  const account = accounts.find(({ id }) => id === selected);
  const hasUsage = account !== undefined && account.id !== 'env';
  const { reading, loading } = useCodexUsage(hasUsage ? account.id : '', isExpanded);
  if (accounts.length === 0 && !error && !selected) return null;

  const alert = isExpanded ? undefined : codexUsageAlert(reading);
  const manage = (
    <button type="button" className="codex-manage" title="Manage Codex accounts" onClick={onManage}>
      Manage
    </button>
  );
  return (
    <>
      <button
        type="button"
        className="overview-row"
        title={isExpanded ? 'Hide Codex account' : 'Show Codex account and usage'}
        aria-expanded={isExpanded}
        onClick={() => {
          codexUsage.set({ isRowExpanded: !isExpanded });
          forgetFailedChange();
        }}
      >
        <Icon of={SquareTerminal} />
        <span className="overview-text">Codex</span>
        <small className="codex-plan">
          {account ? splitAccountLabel(account.label).plan : 'Not connected'}
        </small>
        {alert && (
          <span className="codex-alert" data-level={alert.level}>
            {alert.text}
          </span>
        )}
        <span className="turning-chevron">
          <Icon of={ChevronRight} size={14} />
        </span>
      </button>
      {isExpanded && (
        <div ref={detailsRef} className="codex-details">
          <AccountName
            accounts={accounts}
            account={account}
            busy={busy}
            onSelect={id => void change('select', id)}
            onManage={onManage}
          />
          {hasUsage ? (
            <>
              {reading?.windows.map((window, index) => (
                <CodexLimitMeter key={index} window={window} />
              ))}
              <div className="codex-foot">
                <CheckLine reading={reading} loading={loading} />
                <IconButton
                  name="Check usage again"
                  tooltip="Check again"
                  pending={loading}
                  onClick={() => void refreshCodexUsage(account.id, true)}
                >
                  <Icon of={RotateCw} size={14} />
                </IconButton>
                {manage}
              </div>
            </>
          ) : (
            <div className="codex-foot">
              <span>
                {account
                  ? 'Usage isn’t available for this account.'
                  : 'This conversation has no Codex account.'}
              </span>
              {manage}
            </div>
          )}
          {error && (
            <p role="alert" className="overview-error">
              {error}
            </p>
          )}
        </div>
      )}
    </>
  );
}

function CheckLine({ reading, loading }: Omit<ReturnType<typeof useCodexUsage>, 'refresh'>) {
  const now = useNow(60_000);
  const title = reading?.checked ? formatDateTime(new Date(reading.checked).toISOString()) : undefined;
  return <span title={title}>{loading ? 'Checking…' : codexUsageCheckedText(reading, now)}</span>;
}

interface AccountNameProps {
  accounts: CodexAccountEntry[];
  account: CodexAccountEntry | undefined;
  busy: boolean;
  onSelect: (id: string) => void;
  onManage: () => void;
}

/** A button with a menu, where there is a choice. */
function AccountName({ accounts, account, busy, onSelect, onManage }: AccountNameProps) {
  const menu = useContextMenu();
  const name = account && splitAccountLabel(account.label).name;
  if (accounts.length === 0) return null;
  if (account && accounts.length === 1) {
    return (
      <span className="codex-account" title={account.label}>
        {name}
      </span>
    );
  }
  return (
    <>
      <button
        type="button"
        className="codex-account"
        title="Switch the account this conversation uses"
        aria-haspopup="menu"
        aria-expanded={menu.state !== null}
        disabled={busy}
        onClick={event => menu.open(event, undefined, 'element')}
      >
        <span>{name ?? 'Choose an account'}</span>
        <Icon of={ChevronDown} size={14} />
      </button>
      {menu.state && (
        <PopupMenu {...menu.state} label="Codex account" width={320} onDismiss={menu.close}>
          <MenuGroupLabel>Use for this conversation</MenuGroupLabel>
          {accounts.map(({ id, label, primary }) => {
            const { name, plan } = splitAccountLabel(label);
            return (
              <MenuRadioItem
                key={id}
                selected={id === account?.id}
                title={label}
                label={[name, plan, primary && 'Default'].filter(Boolean).join(' · ')}
                onClick={() => {
                  menu.close();
                  if (id !== account?.id) onSelect(id);
                }}
              />
            );
          })}
          <MenuSeparator />
          <MenuItem
            label="Manage accounts…"
            onClick={() => {
              menu.close();
              onManage();
            }}
          />
        </PopupMenu>
      )}
    </>
  );
}

function CodexLimitMeter({ window }: { window: CodexUsageWindow }) {
  const percent = usagePercent(window);
  const name = usageWindowName(window.seconds);
  const { reset } = window;
  return (
    <div
      className="codex-meter"
      title={reset ? `Resets ${formatDateTime(new Date(reset * 1000).toISOString())}` : undefined}
    >
      <div>
        <span>{name}</span>
        {reset && <small>{formatLimitReset(reset)}</small>}
        <span>{percent}%</span>
      </div>
      <div
        role="meter"
        aria-label={`${name} limit used`}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={percent}
        data-level={usageLevel(percent)}
      >
        <div style={{ width: `${percent}%` }} />
      </div>
    </div>
  );
}
