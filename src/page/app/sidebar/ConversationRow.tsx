/*
 * Draws one conversation of the sidebar as a list item: a large button that selects it, and
 * smaller ones beside it to pin it, archive it or open its menu. The row keeps no state of its
 * own; what it shows comes from the props or is derived from the session's summary. Presses go out
 * through `actions` with the repository and the session together. A right click on the row asks
 * for the same menu as the ellipsis button.
 */
import { memo, type MouseEvent } from 'react';
import { Archive, ArchiveRestore, Ellipsis, FolderGit2, PencilLine, Pin } from 'lucide-react';
import type { RepositoryGroup } from '../../../protocol/settings/backend.ts';
import type { DesktopSessionSummary } from '../../../protocol/conversation/conversation.ts';
import {
  conversationDisplayTitle,
  isNeverSubmittedSummary,
} from '../../../protocol/conversation/sidebarEntries.ts';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import { RevealedName } from '../../kit/text/RevealedName.tsx';
import type { SessionTarget } from '../../state/store/conversationList.ts';
import type { SidebarMenuTarget } from './SidebarMenus.tsx';
import { isDraftSummary } from './sidebarRows.ts';

export interface ConversationRowActions {
  selectSession(target: SessionTarget): void;
  /**
   * Takes the state that is wanted, not a toggle: the row passes the opposite of what the summary
   * says now. `setArchived` works the same way.
   */
  setPinned(target: SessionTarget, pinned: boolean): void;
  setArchived(target: SessionTarget, archived: boolean): void;
  openMenu(event: MouseEvent<HTMLElement>, target: SidebarMenuTarget): void;
}

interface ConversationRowProps {
  repository: RepositoryGroup;
  projectName: string;
  session: DesktopSessionSummary;
  inPinnedSection: boolean;
  active: boolean;
  /**
   * Only disables the button that archives or restores; the spinner and the word "Running" follow
   * `working`.
   */
  running: boolean;
  /** Or in a side chat. */
  working: boolean;
  /**
   * Shares one spinner with `working`, so only the description tells the two apart.
   */
  loading: boolean;
  /** Its menu is open. */
  menuOpen: boolean;
  /** How long ago the user last wrote in it. */
  time: string;
  /**
   * `memo` compares the props by identity, so this should be the same object from render to
   * render; a new one draws every row again.
   */
  actions: ConversationRowActions;
}

/** A conversation to open, with buttons that appear under the mouse or for the keyboard. */
export const ConversationRow = memo(function ConversationRow(props: ConversationRowProps) {
  const { repository, projectName, session, inPinnedSection, active, running, working, loading } = props;
  const { menuOpen, time, actions } = props;
  const { pinned, archived, unread } = session;
  const target = { repository, session };
  const title = conversationDisplayTitle(session);
  // Goes into the tooltip only. Title "Fix login", project "shop" and workspace "wt-2" give "Fix
  // login — shop · Worktree wt-2". Without a workspace name a space is left at the end, which
  // `trimEnd` removes there.
  const place = session.workspaceKind === 'worktree' ? ` · Worktree ${session.workspaceName ?? ''}` : '';
  // An archived conversation keeps the button in any case, or it couldn't be restored from here.
  // One that was never submitted and isn't archived has none, and `--action-count` falls from 3 to
  // 2 with it.
  const canArchive = archived || !isNeverSubmittedSummary(session);
  // The button's `aria-label` replaces its content for screen readers, so the dot, the spinner and
  // the time have to be said here. Unread and loading with the time "5m" becomes "Unread, Loading,
  // 5m"; the filter drops what is false and an empty time.
  const state = [unread && 'Unread', working && 'Running', loading && 'Loading', time].filter(Boolean);
  return (
    <li
      className="sidebar-row conversation-row"
      data-session-id={session.id}
      data-active={active || undefined}
      data-unread={unread || undefined}
      data-menu-open={menuOpen || undefined}
      style={{ '--action-count': canArchive ? 3 : 2 }}
      onContextMenu={event => actions.openMenu(event, { kind: 'session', ...target })}
    >
      <button
        type="button"
        tabIndex={-1}
        className="sidebar-row-main"
        aria-label={title}
        aria-description={state.join(', ')}
        aria-current={active ? 'page' : undefined}
        title={`${title} — ${projectName}${place}`.trimEnd()}
        onClick={() => actions.selectSession(target)}
      >
        <span className="conversation-icon">
          <ConversationIcon session={session} inPinnedSection={inPinnedSection} />
          {unread && <span className="unread-dot" />}
        </span>
        <span className="sidebar-row-title" dir="auto">
          <RevealedName name={title} />
        </span>
        {(working || loading) && <Spinner />}
        <time>{time}</time>
      </button>
      <span className="sidebar-row-actions">
        <IconButton
          tabIndex={-1}
          name={pinned ? 'Unpin conversation' : 'Pin conversation'}
          tooltip={pinned ? 'Unpin' : 'Pin'}
          onClick={() => actions.setPinned(target, !pinned)}
        >
          <Icon of={Pin} size={14} filled={pinned} />
        </IconButton>
        {canArchive && (
          <IconButton
            tabIndex={-1}
            name={archived ? 'Restore conversation' : 'Archive conversation'}
            tooltip={archived ? 'Restore' : 'Archive'}
            disabled={running}
            onClick={() => actions.setArchived(target, !archived)}
          >
            <Icon of={archived ? ArchiveRestore : Archive} size={14} />
          </IconButton>
        )}
        <IconButton
          tabIndex={-1}
          name="Conversation actions"
          aria-haspopup="menu"
          aria-expanded={menuOpen}
          onClick={event => actions.openMenu(event, { kind: 'session', ...target })}
        >
          <Icon of={Ellipsis} size={14} />
        </IconButton>
      </span>
    </li>
  );
});

/**
 * The first case that applies wins: a draft in a worktree shows the pencil, and a pinned worktree
 * conversation shows the folder, not the pin.
 */
function ConversationIcon({
  session,
  inPinnedSection,
}: Pick<ConversationRowProps, 'session' | 'inPinnedSection'>) {
  if (isDraftSummary(session)) {
    return (
      <span role="img" aria-label="Draft" title="Draft">
        <Icon of={PencilLine} size={14} />
      </span>
    );
  }
  if (session.workspaceKind === 'worktree') return <Icon of={FolderGit2} size={14} />;
  // Outside the pinned section this is false, which React draws as nothing.
  return inPinnedSection && <Icon of={Pin} size={14} />;
}
