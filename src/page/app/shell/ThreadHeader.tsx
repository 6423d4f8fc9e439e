import { PanelLeft, PanelRight, SquareTerminal } from 'lucide-react';
import { isPlaceholderTitle } from '../../../protocol/conversation/sidebarEntries.ts';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { goInto } from '../../keyboard/goInto.ts';
import {
  ALT_SHORTCUT_PREFIX,
  CONTROL_SHORTCUT_PREFIX,
  PRIMARY_SHORTCUT_PREFIX,
} from '../../keyboard/shortcutLabels.ts';
import { OverviewToggle } from '../overview/OverviewToggle.tsx';
import type { AppShellState } from '../../state/data/appState.ts';
import { selectedConversation } from '../../state/data/selectors.ts';
import { useApp, useAppStore } from '../../state/app/useApp.ts';
import { centreContent } from './centreContent.ts';
import type { PaneLayout } from './usePaneLayout.ts';
import '../../kit/controls/HeaderBar.css';
import { RevealedName } from '../../kit/text/RevealedName.tsx';
import './ThreadHeader.css';

interface ThreadHeaderProps {
  layout: PaneLayout;
  onToggleTerminal: () => void;
  /** Absent without a workspace. */
  overview?: { shown: boolean; runningCount: number; onToggle: () => void };
}

export function ThreadHeader({ layout, onToggleTerminal, overview }: ThreadHeaderProps) {
  const app = useAppStore();
  const title = useApp(threadTitle);
  const hasConversation = useApp(state => selectedConversation(state) !== null);
  const showOrHide = (isShown: boolean) => (isShown ? 'Hide' : 'Show');
  const { sidebarShown, rightShown, bottomVisible } = layout;
  return (
    <header className="header-bar thread-header">
      <IconButton
        name={`${showOrHide(sidebarShown)} sidebar`}
        tooltip={`${showOrHide(sidebarShown)} sidebar (${PRIMARY_SHORTCUT_PREFIX}B)`}
        data-pane-toggle="sidebar"
        aria-expanded={sidebarShown}
        onClick={() => goInto('.sidebar-overlay > .sidebar', layout.toggleSidebar)}
      >
        <Icon of={PanelLeft} />
      </IconButton>
      <h1 dir="auto">
        <RevealedName name={title} />
      </h1>
      {overview && <OverviewToggle {...overview} />}
      <IconButton
        name={`${showOrHide(bottomVisible)} terminal panel`}
        tooltip={`${showOrHide(bottomVisible)} terminal panel (${CONTROL_SHORTCUT_PREFIX}\`)`}
        data-pane-toggle="bottom"
        aria-pressed={bottomVisible}
        disabled={!hasConversation}
        onClick={onToggleTerminal}
      >
        <Icon of={SquareTerminal} />
      </IconButton>
      {!rightShown && (
        <IconButton
          name="Show right panel"
          tooltip={`Show right panel (${ALT_SHORTCUT_PREFIX}B)`}
          data-pane-toggle="right"
          aria-expanded={false}
          onClick={() => goInto('.right-pane', app.workbench.showPanel)}
        >
          <Icon of={PanelRight} />
        </IconButton>
      )}
    </header>
  );
}

function threadTitle(state: AppShellState) {
  if (centreContent(state) === 'starting') return '';
  const { currentConversation: current } = state;
  const selected = selectedConversation(state);
  const title = (current ?? selected)?.title ?? '';
  const messageCount = current?.messages.length || selected?.messageCount || 0;
  return messageCount === 0 && isPlaceholderTitle(title) ? 'New chat' : title || 'New chat';
}
