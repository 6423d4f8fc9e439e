import { useState } from 'react';
import { say } from '../../kit/text/say.ts';
import { useFocusOfHidden } from '../../keyboard/hiddenPanes.ts';
import { AccountBox } from '../account/AccountBox.tsx';
import { Sidebar } from '../sidebar/Sidebar.tsx';
import type { SidebarCallbacks } from '../sidebar/sidebarCallbacks.ts';
import { isStarting } from './centreContent.ts';
import type { AppStore } from '../../state/app/appStore.ts';
import {
  repositoriesOf,
  runningConversations,
  workingConversations,
  selectedConversation,
  selectedRepository,
  sessionsWithUnsavedFiles,
} from '../../state/data/selectors.ts';
import { useApp, useAppStore } from '../../state/app/useApp.ts';

interface SidebarColumnProps {
  shown: boolean;
  /** Another pane lies over it and has the keyboard. */
  covered: boolean;
}

export function SidebarColumn({ shown, covered }: SidebarColumnProps) {
  const app = useAppStore();
  const [callbacks] = useState(() => sidebarCallbacks(app));
  const auth = useApp(state => state.appState?.auth);
  const { account, panels } = app;
  return (
    <aside
      // The one that shows it again; over the plugins, the one that closes them.
      ref={useFocusOfHidden(shown, '.thread-header button')}
      className="sidebar"
      aria-label="Sidebar"
      inert={!shown || covered}
      aria-hidden={!shown || undefined}
    >
      <Sidebar
        {...callbacks}
        repositories={useApp(repositoriesOf)}
        selectedRepoId={useApp(state => selectedRepository(state)?.id ?? '')}
        activeSessionId={useApp(state => (state.pluginsOpen ? undefined : selectedConversation(state)?.id))}
        expandedRepoIds={useApp(state => state.expandedRepositoryIds)}
        runningSessions={useApp(runningConversations)}
        workingSessions={useApp(workingConversations)}
        loadingSessionId={useApp(state => state.loadingSessionId)}
        unsavedSessionIds={useApp(sessionsWithUnsavedFiles)}
        bootstrapping={useApp(state => state.bootstrapping)}
        pluginsOpen={useApp(state => state.pluginsOpen)}
      />
      <AccountBox
        signedIn={useApp(isStarting) ? null : (auth?.signedIn ?? false)}
        signingIn={useApp(state => state.signingIn)}
        user={auth?.user}
        onOpenSettings={panels.openSettings}
        onOpenBilling={() => void account.openDashboardPage('/billing')}
        onOpenDocumentation={useApp(account.hasDocumentation) ? account.openDocumentation : undefined}
        onOpenWhatsNew={useApp(account.hasWhatsNew) ? account.openWhatsNew : undefined}
        onSignIn={account.signInFromPage}
        onSignOut={account.signOutFromPage}
      />
    </aside>
  );
}

function sidebarCallbacks({
  selection,
  conversations,
  actions,
  panels,
  refreshBootstrap,
}: AppStore): SidebarCallbacks {
  return {
    onOpenPlugins: () => panels.openPluginsPage(),
    onToggleRepository: selection.toggleRepository,
    onSelectRepository: selection.selectRepository,
    onSelectSession: selection.selectSession,
    onCreateSession: actions.createConversation,
    onRefresh: () => void refreshBootstrap(),
    onAddRepository: selection.addRepository,
    onSetAllRepositoriesExpanded: selection.setAllRepositoriesExpanded,
    onMarkAllSessionsRead: conversations.markAllRead,
    async onSetSessionPinned(target, pinned) {
      if (await conversations.setSessionPinned(target, pinned)) say(pinned ? 'Pinned.' : 'Unpinned.');
    },
    onSetSessionArchived: conversations.archiveConversation,
    onSetSessionUnread: conversations.setSessionUnread,
    onRenameSession: conversations.renameConversation,
    onRemote: ({ repository, session }) => {
      selection.selectSession(repository, session);
      void panels.openRemoteControl(session);
    },
    onForkSession: actions.forkConversationFromSidebar,
    onDeleteSession: actions.deleteConversation,
    onSetRepositoryArchived: actions.setRepositoryArchived,
    onRevealRepository: conversations.revealRepository,
    onCopyRepositoryPath: conversations.copyRepositoryPath,
    onRemoveRepository: actions.removeRepositoryFromSidebar,
  };
}
