import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { RefreshCw, Settings, UserRound } from 'lucide-react';
import { Button } from '../kit/controls/Button.tsx';
import { Icon } from '../kit/controls/Icon.tsx';
import { hasGoneOn } from '../keyboard/lastInput.ts';
import { PanelNote } from '../kit/controls/PanelNote.tsx';
import { Spinner } from '../kit/controls/Spinner.tsx';
import type { ChatTheme } from '../state/data/appState.ts';
import { useAppStore } from '../state/app/useApp.ts';
import { SettingsNote } from './SettingsCard.tsx';
import { isStale, SettingsScreen, useSettings, type SettingsTabProps } from './SettingsScreen.ts';
import { settingsTabs } from './settingsTabs.tsx';
import './SettingsView.css';

export interface SettingsViewProps {
  open: boolean;
  /** The project whose settings apply; empty without one. */
  workspaceRoot: string;
  theme: ChatTheme;
  signedIn: boolean;
  /** Of who is signed in; empty when it isn't known. */
  email: string;
}

/** The list of tabs with who is signed in, and the chosen tab beside it. */
export function SettingsView({ open, workspaceRoot, theme, signedIn, email }: SettingsViewProps) {
  const app = useAppStore();
  const [screen] = useState(() => new SettingsScreen(app, workspaceRoot));
  const [openedAt] = useState(() => performance.now());
  useEffect(() => screen.start(), [screen]);
  useEffect(() => {
    if (open) screen.showWorkspace(workspaceRoot);
  }, [screen, open, workspaceRoot]);
  useEffect(() => {
    if (open) screen.showAccount(signedIn, email);
    // Whoever signs in next is asked for anew, also the same person: the plan may be another one.
    else if (!signedIn) screen.set({ account: { signedIn } });
  }, [screen, open, signedIn, email]);
  useEffect(() => {
    const { dataset } = document.documentElement;
    if (theme === 'light') dataset.settingsTheme = 'light';
    else delete dataset.settingsTheme;
  }, [theme]);

  const hasLoaded = useSettings(screen, state => state.shownRoot !== undefined);
  const error = useSettings(screen, state => state.error);
  const textSize = useSettings(screen, state => state.draft.general.textSize);
  if (!hasLoaded) {
    return (
      <PanelNote
        className="settings-waiting"
        role="status"
        title={error ? 'Your settings could not be loaded' : undefined}
      >
        {error ? (
          <>
            <p>{error.text}</p>
            <Button onClick={() => void screen.load()}>Retry</Button>
          </>
        ) : (
          <>
            <Spinner />
            <p>Loading settings...</p>
          </>
        )}
      </PanelNote>
    );
  }
  return (
    <div className="settings-view" data-size={textSize}>
      <aside className="settings-sidebar">
        <h2>
          <Icon of={Settings} />
          <span>Settings</span>
        </h2>
        <AccountCard screen={screen} />
        <TabList screen={screen} openedAt={openedAt} />
      </aside>
      <ActiveTab screen={screen} />
    </div>
  );
}

function AccountCard({ screen }: SettingsTabProps) {
  const { signedIn, name, email, planName } = useSettings(screen, state => state.account);
  return (
    <div className="settings-account">
      <span className="settings-avatar">
        <Icon of={UserRound} />
      </span>
      <div>
        <strong title={name}>{name || (signedIn ? 'Orvanteel user' : 'Guest user')}</strong>
        <span title={email}>{email || (signedIn ? 'Signed in' : 'Not signed in')}</span>
        <span>{planName || (signedIn && !email ? '' : 'Free Plan')}</span>
      </div>
    </div>
  );
}

function TabList({ screen, openedAt }: SettingsTabProps & { openedAt: number }) {
  const activeTab = useSettings(screen, state => state.activeTab);
  const activeRef = useRef<HTMLButtonElement>(null);
  // Until the settings were there, only the button that closes them could take the focus.
  useLayoutEffect(() => {
    if (!hasGoneOn(openedAt)) activeRef.current!.focus();
  }, [openedAt]);
  return (
    <nav aria-label="Settings sections">
      {settingsTabs.map(({ id, label, icon }) => (
        <button
          key={id}
          ref={id === activeTab ? activeRef : undefined}
          type="button"
          className="settings-tab"
          // In a narrow window only the sign is seen.
          aria-label={label}
          title={label}
          aria-current={id === activeTab ? 'page' : undefined}
          onClick={() => screen.set({ activeTab: id })}
        >
          <Icon of={icon} />
          <span>{label}</span>
        </button>
      ))}
    </nav>
  );
}

function ActiveTab({ screen }: SettingsTabProps) {
  const activeTab = useSettings(screen, state => state.activeTab);
  const shownRoot = useSettings(screen, state => state.shownRoot);
  const isBusy = useSettings(screen, state => state.loading || isStale(state));
  const error = useSettings(screen, state => state.error);
  const { label, Content } = settingsTabs.find(({ id }) => id === activeTab)!;
  return (
    // Each tab is shown from its top. After a press on plain text the keys scroll it; in a dialog only what has the focus does.
    <section key={activeTab} className="settings-content" aria-label={label} tabIndex={-1}>
      <header>
        <h2>{label}</h2>
        {activeTab === 'library' && <WorkspaceLines screen={screen} />}
      </header>
      {error && (
        <SettingsNote kind="error">
          <span>{error.text}</span>
          {error.canRetry && (
            <Button onClick={() => void screen.load({ keepsContent: true })}>
              <Icon of={RefreshCw} size={14} />
              Retry
            </Button>
          )}
        </SettingsNote>
      )}
      {/* Another project's settings may not be changed by mistake, and what was begun there ends there. */}
      <div key={`${activeTab} ${shownRoot}`} className="settings-panel" inert={isBusy} aria-busy={isBusy}>
        <Content screen={screen} />
      </div>
    </section>
  );
}

function WorkspaceLines({ screen }: SettingsTabProps) {
  const wanted = useSettings(screen, state => state.workspaceRoot);
  const loaded = useSettings(screen, state => state.loadedWorkspaceRoot);
  const stale = useSettings(screen, isStale);
  if (!wanted && !loaded) {
    return <p>No workspace folder is open. Project library actions are disabled.</p>;
  }
  return (
    <>
      <p>Workspace: {wanted || loaded}</p>
      {stale && loaded && loaded !== wanted && (
        <p>Showing settings from {loaded} until this workspace loads.</p>
      )}
    </>
  );
}
