import { useEffect, useMemo, useState, type ReactNode, type RefObject } from 'react';
import { X } from 'lucide-react';
import { IconButton } from '../../kit/controls/Button.tsx';
import { classNames } from '../../kit/react/classNames.ts';
import { Icon } from '../../kit/controls/Icon.tsx';
import { PanelNote } from '../../kit/controls/PanelNote.tsx';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import { useElementRef } from '../../kit/react/useElementRef.ts';
import { useFocusOfHidden } from '../../keyboard/hiddenPanes.ts';
import { RevealedName } from '../../kit/text/RevealedName.tsx';
import { useTextOverlays } from '../../kit/overlays/useTextOverlays.tsx';
import { PluginsPage } from '../../plugins/PluginsPage.tsx';
import { BackgroundTasksContext } from '../../chat/cards/backgroundTasks.ts';
import { useBackgroundTasks } from '../../chat/cards/useBackgroundTasks.ts';
import { WorkspaceOverview } from '../overview/WorkspaceOverview.tsx';
import { CodexAccountPicker } from '../../settings/codex/CodexAccountPicker.tsx';
import {
  codexSessionId,
  currentSideChats,
  hasUnsavedFiles,
  hasWorkspace,
  newWorktreeBaseBranch,
  selectedConversation,
  selectedRepository,
  workspaceRoot,
} from '../../state/data/selectors.ts';
import { settledRows } from '../../state/data/shownRows.ts';
import { HeldContext, useApp, useAppStore } from '../../state/app/useApp.ts';
import { centreContent, obstacleToSwitch, type CentreContent } from './centreContent.ts';
import { ConversationView } from './ConversationView.tsx';
import { ErrorBanner } from './ErrorBanner.tsx';
import { useLinkFavicons } from './linkFavicons.ts';
import { ThreadHeader } from './ThreadHeader.tsx';
import { useOverviewColumn } from './useOverviewColumn.ts';
import type { PaneLayout } from './usePaneLayout.ts';
import { useShellView } from './useShellView.ts';
import { useWorkspaceActions } from './useWorkspaceActions.ts';
import { Welcome } from './Welcome.tsx';
import './CentrePane.css';

/** Hardly any conversation takes so long to open. */
const HOLD_MS = 1000;

interface CentrePaneProps {
  layout: PaneLayout;
  /** The panel beside it fills its room. */
  hidden: boolean;
  /** One lies over it and has the keyboard. */
  covered: boolean;
  onToggleTerminal: () => void;
}

/** The middle of the window: a conversation with its header and overview, or the plugins. */
export function CentrePane({ layout, hidden, covered, onToggleTerminal }: CentrePaneProps) {
  const app = useAppStore();
  const paneRef = useElementRef();
  const transcriptRef = useElementRef();
  const sessionId = useApp(state => state.currentConversation?.id ?? '');
  const isSelected = useApp(state => selectedConversation(state)?.id === sessionId);
  const isPluginsOpen = useApp(state => state.pluginsOpen);
  const content = useHeldContent(useApp(centreContent), isPluginsOpen);
  const workspaceSelected = useApp(hasWorkspace);

  // Only then it is known which room the first conversation leaves.
  const hasStarted = useHasStarted();
  const overview = useOverviewColumn({
    centrePane: hasStarted ? paneRef.current : null,
    paneWidth: hasStarted ? layout.centreWidth : 0,
    sessionId,
    wanted: useApp(state => state.overviewWanted),
    setWanted: overviewWanted => app.set({ overviewWanted }),
    workspaceSelected,
  });
  const overviewRef = useFocusOfHidden(overview.shown, '[data-overview-toggle]');
  useShellView(useMemo(() => ({ showOverview: overview.show }), [overview.show]));
  const tasks = useBackgroundTasks(workspaceSelected && isSelected ? sessionId : '', overview.shown);
  useLinkFavicons(paneRef.current);
  const { onContextMenu, overlays } = useTextOverlays({
    centrePaneRef: paneRef,
    transcriptRef,
    content: useApp(settledRows),
    sessionId,
    onAddQuote: quote => app.references.addQuoteToComposer(quote, sessionId),
    onError: errorText => app.set({ errorText }),
  });

  return (
    <main
      ref={paneRef}
      className={classNames('center-pane', !isPluginsOpen && overview.reservesRoom && 'with-overview')}
      data-preview-session={sessionId}
      data-has-settled={overview.hasSettled || undefined}
      inert={hidden || covered}
      aria-hidden={hidden || undefined}
      onContextMenu={onContextMenu}
    >
      {isPluginsOpen ? (
        <Plugins />
      ) : (
        <>
          <HeldContext value={content.isHeld}>
            <ThreadHeader
              layout={layout}
              onToggleTerminal={onToggleTerminal}
              overview={
                workspaceSelected
                  ? {
                      shown: overview.shown,
                      runningCount: tasks.tasks.filter(({ status }) => status === 'running').length,
                      onToggle: overview.toggle,
                    }
                  : undefined
              }
            />
          </HeldContext>
          {/* The Tab key comes to it from the button that shows it, before it comes to what may lie below. */}
          {overview.mounted && (
            <aside
              ref={overviewRef}
              className={overview.columnClass}
              aria-label="Overview"
              inert={!overview.shown}
            >
              <Overview {...tasks} />
            </aside>
          )}
          <HeldContext value={content.isHeld}>
            <BackgroundTasksContext value={tasks.tasks}>
              <Content {...content} transcriptRef={transcriptRef} />
            </BackgroundTasksContext>
          </HeldContext>
        </>
      )}
      {overlays}
    </main>
  );
}

/** The first conversation is there, or it is clear that there is none. */
function useHasStarted() {
  const isWaiting = useApp(state => ['starting', 'opening'].includes(centreContent(state)));
  const [hasStarted, setHasStarted] = useState(false);
  if (!isWaiting && !hasStarted) setHasStarted(true);
  return hasStarted;
}

type ShownContent = CentreContent | 'plugins';

/** While another conversation opens, the one before stays in view for a moment, so that nothing flickers. It takes nothing any
 *  more: what is typed belongs to the one that was asked for. */
function useHeldContent(centre: CentreContent, isPluginsOpen: boolean) {
  // Behind the plugins nothing is in view that could stay.
  const wanted: ShownContent = isPluginsOpen ? 'plugins' : centre;
  const [{ kind, hasWaited }, setShown] = useState({ kind: wanted, hasWaited: false });
  const isHeld = wanted === 'opening' && (kind === 'chat' || kind === 'welcome');
  if (!isHeld && kind !== wanted) setShown({ kind: wanted, hasWaited: false });
  useEffect(() => {
    if (!isHeld) return;
    const timer = setTimeout(() => setShown({ kind: 'opening', hasWaited: true }), HOLD_MS);
    return () => clearTimeout(timer);
  }, [isHeld]);
  return { kind: isHeld ? kind : wanted, isHeld, hasWaited };
}

interface ContentProps {
  kind: ShownContent;
  hasWaited: boolean;
  transcriptRef: RefObject<HTMLElement | null>;
}

function Content({ kind, hasWaited, transcriptRef }: ContentProps) {
  const baseBranch = useApp(newWorktreeBaseBranch);
  const openingTitle = useApp(state => !state.creatingConversationIn && selectedConversation(state)?.title);
  switch (kind) {
    case 'starting':
    case 'plugins':
      return null;
    case 'creatingWorktree':
      return (
        <Waiting title="Creating worktree" icon={<Spinner />}>
          <p>
            Starting from <RevealedName name={baseBranch || 'the selected branch'} />…
          </p>
        </Waiting>
      );
    case 'opening':
      return (
        <Waiting title="Opening conversation" atOnce={hasWaited}>
          {openingTitle && <p>{openingTitle}</p>}
          <ErrorBanner />
        </Waiting>
      );
    case 'welcome':
      return <Welcome />;
    case 'chat':
      return <ConversationView transcriptRef={transcriptRef} />;
  }
}

interface WaitingProps {
  title: string;
  icon?: ReactNode;
  /** Otherwise it is seen only when it takes a while. */
  atOnce?: boolean;
  children: ReactNode;
}

function Waiting({ title, icon, atOnce, children }: WaitingProps) {
  return (
    <PanelNote
      className="centre-waiting"
      icon={icon}
      title={title}
      data-at-once={atOnce || undefined}
      role="status"
    >
      {children}
    </PanelNote>
  );
}

function Overview({ tasks, stop }: ReturnType<typeof useBackgroundTasks>) {
  const app = useAppStore();
  const actions = useWorkspaceActions();
  const codexId = useApp(codexSessionId);
  const busy = useApp(obstacleToSwitch);
  // Accounts come and go there, and a reply may have found that one has ended.
  const isSettingsOpen = useApp(state => state.settingsOpen);
  return (
    <WorkspaceOverview
      codexAccounts={
        codexId && (
          <CodexAccountPicker
            key={codexId}
            sessionId={codexId}
            revision={`${isSettingsOpen} ${busy}`}
            onManage={() => app.panels.openSettings('integrations')}
          />
        )
      }
      opening={useApp(state => state.loadingSessionId !== '')}
      {...actions}
      workspaceRoot={useApp(workspaceRoot)}
      projectRoot={useApp(state => selectedRepository(state)?.workspaceRoot)}
      busy={busy}
      dirty={useApp(hasUnsavedFiles)}
      remoteSessionId={useApp(state => state.currentConversation?.id)}
      sideChats={useApp(currentSideChats)}
      tasks={tasks}
      onStopTask={stop}
      onOpenTask={app.workbench.openTaskOutput}
      onOpenSideChat={app.workbench.openSideChat}
      onDeleteSideChat={app.workbench.askToDeleteSideChat}
    />
  );
}

function Plugins() {
  const app = useAppStore();
  return (
    <>
      <header className="header-bar thread-header">
        <h1>Plugins</h1>
        <IconButton name="Close plugins" onClick={() => app.set({ pluginsOpen: false })}>
          <Icon of={X} />
        </IconButton>
      </header>
      <PluginsPage
        key={useApp(state => state.pluginsOpenings)}
        request={useApp(state => state.pluginsRequest)}
      />
    </>
  );
}
