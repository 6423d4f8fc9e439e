import { useEffect, useLayoutEffect, useMemo, useRef, useState, type CSSProperties } from 'react';
import { flushSync } from 'react-dom';
import type { PaneAction } from '../../../protocol/workspace/paneShortcuts.ts';
import { classNames } from '../../kit/react/classNames.ts';
import { ConfirmDialog } from '../../kit/overlays/ConfirmDialog.tsx';
import { PanelErrorBoundary } from '../../kit/controls/PanelErrorBoundary.tsx';
import { Splitter } from '../../kit/controls/Splitter.tsx';
import { TooltipLayer } from '../../kit/overlays/TooltipLayer.tsx';
import { goInto } from '../../keyboard/goInto.ts';
import { useFocusOfHidden } from '../../keyboard/hiddenPanes.ts';
import { isWritingWithin } from '../../keyboard/lastPlaces.ts';
import { goToPrompt } from '../../keyboard/stayAtPrompt.ts';
import { focusComposer, useTypingToComposer } from '../../keyboard/typeToComposer.ts';
import { ExtensionSettingsModal } from '../../settings/ExtensionSettingsModal.tsx';
import type { AppShellState } from '../../state/data/appState.ts';
import {
  effectiveTheme,
  selectedConversation,
  workspaceName,
  workspaceRoot,
} from '../../state/data/selectors.ts';
import { useApp, useAppStore } from '../../state/app/useApp.ts';
import { emptyMistypedName, QuickOpen } from '../../workbench/files/QuickOpen.tsx';
import { TerminalDock } from '../../workbench/terminals/TerminalDock.tsx';
import { ClosingDialog } from '../../workbench/ClosingDialog.tsx';
import { OvertakenFileDialog } from '../../workbench/OvertakenFileDialog.tsx';
import { Workbench } from '../../workbench/Workbench.tsx';
import { CentrePane } from './CentrePane.tsx';
import { useHostMessageActions } from './hostMessages.ts';
import { SidebarColumn } from './SidebarColumn.tsx';
import { handleTranscriptClick } from './transcriptLinks.ts';
import { closeFocusedTab, focusTerminal, usePaneShortcuts } from './usePaneShortcuts.ts';
import { useOverlayPane } from './useOverlayPane.ts';
import { usePaneLayout, type PaneLayout } from './usePaneLayout.ts';
import { useShellView } from './useShellView.ts';
import './AppShell.css';

/** The whole window: its panes, and what opens above them. Each fails alone, and begins anew with another conversation. */
export function AppShell() {
  const app = useAppStore();
  const selectedId = useApp(state => selectedConversation(state)?.id);
  const layout = usePaneLayout({ sessionId: selectedId });
  const { rightShown, openPane, closePane, dismissOverlay, setRightWanted, bottomVisible, setBottomVisible } =
    layout;
  const content = useApp(shownContent);
  const isMaximized = useApp(state => state.rightMaximized) && rightShown;
  const shellRef = useRef<HTMLDivElement>(null);
  useShellView(
    useMemo(
      () => ({
        setRightPaneWanted: wanted => {
          // Drawn by itself, it would come after the conversation, whose text would then be laid out twice.
          flushSync(() => setRightWanted(wanted));
          endGlides(shellRef.current!);
        },
        setRightPaneOpen: open => (open ? openPane : closePane)('right'),
        dismissOverlay,
        focusComposer: () => {
          flushSync(dismissOverlay);
          focusComposer();
        },
        leaveOtherTexts: () => {
          if (!isWritingWithin('main.center-pane')) app.view.focusComposer();
        },
      }),
      [app, setRightWanted, openPane, closePane, dismissOverlay],
    ),
  );
  useLayoutEffect(() => endGlides(shellRef.current!), [selectedId]);
  const holding = useOverlayPane(layout);
  useHostMessageActions(app);
  useTypingToComposer(app.composer, dismissOverlay);
  useSettingsTab();
  useEffect(() => {
    if (!rightShown) app.set({ rightMaximized: false });
  }, [app, rightShown]);

  const toggleTerminal = () => {
    app.workbench.noteAsked();
    app.set({ bottomPanelMounted: true });
    // Behind a pane it can't be seen well, so that it is hardly meant to close.
    const isBehind = layout.overlay !== null && bottomVisible;
    if (!isBehind) setBottomVisible(visible => !visible);
    flushSync(dismissOverlay);
    if (isBehind) focusTerminal();
  };
  usePaneShortcuts((action: PaneAction) => {
    if (action === 'quickOpen') {
      if (!emptyMistypedName()) app.set({ quickOpenOpen: !app.get().quickOpenOpen });
    } else if (action === 'sidebar') layout.toggleSidebar();
    else if (action === 'workbench' && rightShown) app.workbench.setRightPaneVisible(false);
    else if (action === 'workbench' && document.activeElement?.matches("[data-pane-toggle='right']"))
      goInto('.right-pane', app.workbench.showPanel);
    else if (action === 'workbench') app.workbench.showPanel();
    else if (action === 'searchFiles') app.workbench.searchForSelectedText(getSelection()?.toString() ?? '');
    else if (action === 'closeTab') closeFocusedTab();
    else goToPrompt(toggleTerminal);
  });

  return (
    <div
      ref={shellRef}
      className={classNames(
        'app-shell',
        !layout.sidebarDocked && 'sidebar-hidden',
        isMaximized ? 'right-maximized' : !layout.rightDocked && 'right-hidden',
        layout.overlay && !(layout.overlay === 'right' && isMaximized) && `${layout.overlay}-overlay`,
        bottomVisible && 'bottom-open',
      )}
      style={shellSizes(layout)}
      onClickCapture={event => handleTranscriptClick(app, event)}
    >
      <PanelErrorBoundary label="The sidebar" className="sidebar" content={content}>
        <SidebarColumn shown={layout.sidebarShown} covered={holding === 'right'} />
      </PanelErrorBoundary>
      <Splitter
        className="splitter-sidebar"
        label="Resize sidebar"
        value={layout.sidebarWidth}
        onResize={layout.resizeSidebar}
        onResizeEnd={layout.persistSidebarWidth}
        covered={holding !== null}
      />
      <PanelErrorBoundary label="This conversation" className="center-pane" content={content}>
        <CentrePane
          layout={layout}
          hidden={isMaximized}
          covered={holding !== null}
          onToggleTerminal={toggleTerminal}
        />
      </PanelErrorBoundary>
      <Splitter
        className="splitter-right"
        label="Resize right panel"
        value={layout.rightWidth}
        onResize={layout.resizeRight}
        onResizeEnd={layout.persistRightWidth}
        covered={holding !== null}
      />
      <PanelErrorBoundary label="This panel" className="right-pane" content={content}>
        <RightPane layout={layout} covered={holding === 'sidebar'} />
      </PanelErrorBoundary>
      <PanelErrorBoundary label="The terminal panel" className="bottom-panel" content={content}>
        <BottomPanel layout={layout} covered={holding !== null} />
      </PanelErrorBoundary>
      <PanelErrorBoundary label="This dialog" className="failed-dialog" content={content}>
        <RemoteControlDialog />
        <SideChatDialog />
        <ClosingDialog />
        <OvertakenFileDialog />
        <FilesByName />
        <SettingsDialog />
        <TooltipLayer />
      </PanelErrorBoundary>
    </div>
  );
}

/** Panes glide only when the user opens or closes them. Those of another conversation are there with it. */
function endGlides(shell: HTMLElement) {
  for (const element of [shell, ...shell.children]) {
    for (const glide of element.getAnimations()) glide.finish();
  }
}

const shownContent = (state: AppShellState) =>
  [selectedConversation(state)?.id, state.currentConversation?.id, state.pluginsOpen].join(' ');

function shellSizes(layout: PaneLayout): CSSProperties {
  return {
    '--sidebar-w': `${layout.sidebarWidth}px`,
    '--right-pane-w': `${layout.rightWidth}px`,
    '--center-pane-w': `${layout.centreWidth}px`,
    '--pane-overlay-w': `${layout.overlayWidth}px`,
    '--bottom-panel-h': `${layout.bottomHeight}px`,
    '--overview-w': '280px',
    '--overview-inset': '12px',
  };
}

/** The settings show the tab that was asked for last, once they are there. */
function useSettingsTab() {
  const isOpen = useApp(state => state.settingsOpen);
  const request = useApp(state => state.settingsTabRequest);
  useEffect(() => {
    if (!isOpen || !request) return;
    const frame = requestAnimationFrame(() =>
      window.postMessage({ type: 'settings:navigate', tab: request.tab }, '*'),
    );
    return () => cancelAnimationFrame(frame);
  }, [isOpen, request]);
}

interface PaneProps {
  layout: PaneLayout;
  /** Another pane lies over it and has the keyboard. */
  covered: boolean;
}

function RightPane({ layout, covered }: PaneProps) {
  const { rightShown: shown } = layout;
  return (
    <aside
      ref={useFocusOfHidden(shown, "[data-pane-toggle='right']")}
      className="right-pane"
      aria-label="Right panel"
      inert={!shown || covered}
      aria-hidden={!shown || undefined}
    >
      <Workbench
        visible={shown}
        treeWidth={layout.fileTreeWidth}
        onTreeResize={layout.resizeFileTree}
        onTreeResizeEnd={layout.persistFileTreeWidth}
      />
    </aside>
  );
}

function BottomPanel({ layout, covered }: PaneProps) {
  const isMounted = useApp(state => state.bottomPanelMounted);
  const sessionId = useApp(state => state.currentConversation?.id) ?? '';
  const isCurrent = useApp(state => (selectedConversation(state)?.id ?? '') === sessionId);
  const name = useApp(workspaceName);
  const { bottomVisible: shown, setBottomVisible } = layout;
  const panelRef = useFocusOfHidden(shown, "[data-pane-toggle='bottom']");
  if (!isMounted) return null;
  return (
    <>
      <Splitter
        orientation="horizontal"
        className="splitter-bottom"
        label="Resize terminal panel"
        value={layout.bottomHeight}
        onResize={layout.resizeBottom}
        onResizeEnd={layout.persistBottomHeight}
        covered={covered}
      />
      <section
        ref={panelRef}
        className="bottom-panel"
        aria-label="Terminals"
        inert={!shown || covered}
        aria-hidden={!shown || undefined}
      >
        {isCurrent && (
          <TerminalDock
            key={sessionId}
            sessionId={sessionId}
            visible={shown}
            workspaceName={name}
            onHide={() => setBottomVisible(false)}
          />
        )}
      </section>
    </>
  );
}

function FilesByName() {
  const app = useAppStore();
  return (
    <QuickOpen
      open={useApp(state => state.quickOpenOpen)}
      workspaceRoot={useApp(workspaceRoot)}
      workspaceName={useApp(workspaceName)}
      onClose={() => app.set({ quickOpenOpen: false })}
      onOpenFile={path => void app.workbench.openWorkspaceFile(path, 'last')}
    />
  );
}

/** Once opened, the settings stay where they are and are only hidden. */
function SettingsDialog() {
  const app = useAppStore();
  const isOpen = useApp(state => state.settingsOpen && state.appState !== null);
  const root = useApp(workspaceRoot);
  // While they are closed they stay with their project: reading another one's settings starts all its MCP servers.
  const [shownRoot, setShownRoot] = useState<string>();
  if (isOpen && shownRoot !== root) setShownRoot(root);
  const theme = useApp(effectiveTheme);
  const signedIn = useApp(state => state.appState?.auth.signedIn ?? false);
  const email = useApp(state => state.appState?.auth.user?.email ?? '');
  return (
    shownRoot !== undefined && (
      <ExtensionSettingsModal
        open={isOpen}
        workspaceRoot={shownRoot}
        theme={theme}
        signedIn={signedIn}
        email={email}
        onClose={() => app.set({ settingsOpen: false })}
      />
    )
  );
}

function RemoteControlDialog() {
  const app = useAppStore();
  const prompt = useApp(state => state.remoteControlPrompt);
  return (
    prompt && (
      <ConfirmDialog
        title="Enable remote control?"
        description="Continue this session from your dashboard. You can also approve actions and answer questions there."
        confirmLabel="Enable remote control"
        pending={prompt.pending}
        onCancel={() => app.set({ remoteControlPrompt: null })}
        onConfirm={() => void app.panels.enableRemoteControl()}
      />
    )
  );
}

function SideChatDialog() {
  const app = useAppStore();
  const chat = useApp(state => state.sideChatToDelete);
  return (
    chat && (
      <ConfirmDialog
        danger
        title={`Delete “${chat.title}”?`}
        description="This side chat will be permanently deleted. The main conversation will be kept."
        confirmLabel="Delete"
        pending={chat.pending}
        onCancel={() => app.set({ sideChatToDelete: null })}
        onConfirm={() => void app.workbench.deleteSideChat()}
      />
    )
  );
}
