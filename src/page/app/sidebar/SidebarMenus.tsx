/*
 * Draws the menu that organizes the whole sidebar and the context menu of a project or a
 * conversation. The context menu is one popup whose items depend on the kind of its target.
 * Choosing an item closes the menu first and then runs a callback, changes the view, or asks the
 * sidebar for a dialog where the user has to type or confirm something. No state is kept here:
 * labels, icons and disabled items follow from the props at each drawing.
 */
import {
  Archive,
  ArchiveRestore,
  CheckCheck,
  ChevronsDownUp,
  ChevronsUpDown,
  Copy,
  FolderOpen,
  FolderX,
  GitFork,
  MailCheck,
  Mail,
  Pencil,
  Pin,
  RefreshCw,
  MonitorSmartphone,
  SquarePen,
  Trash2,
} from 'lucide-react';
import type { RepositoryGroup } from '../../../protocol/settings/backend.ts';
import { isNeverSubmittedSummary } from '../../../protocol/conversation/sidebarEntries.ts';
import { Icon } from '../../kit/controls/Icon.tsx';
import type { Point } from '../../kit/overlays/placement.ts';
import { MenuItem, MenuSeparator, PopupMenu } from '../../kit/overlays/PopupMenu.tsx';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import type { SessionTarget } from '../../state/store/conversationList.ts';
import type { SidebarCallbacks } from './sidebarCallbacks.ts';
import type { SidebarDialogState } from './SidebarDialog.tsx';
import type { SidebarView } from './sidebarRows.ts';

/** What a context menu is about. */
export type SidebarMenuTarget =
  { kind: 'repository'; repository: RepositoryGroup } | ({ kind: 'session' } & SessionTarget);

interface OrganizeMenuProps {
  trigger: HTMLElement;
  view: SidebarView;
  bootstrapping: boolean;
  hasRepositories: boolean;
  /**
   * Also true when there are no projects, but then the item is disabled. It is passed on as the
   * new expanded state: if all are collapsed, true expands them, and a single expanded one makes
   * it false, which collapses all.
   */
  allCollapsed: boolean;
  /**
   * Archived conversations don't count, even if unread.
   */
  hasUnread: boolean;
  /**
   * Without any, the archive can't be entered. In the archived view the item stays enabled all the
   * same, as it leads back.
   */
  hasArchived: boolean;
  /**
   * Some of these are handed on as bare functions, so they mustn't rely on "this".
   */
  callbacks: SidebarCallbacks;
  onViewChange(view: SidebarView): void;
  onClose(): void;
}

export function OrganizeMenu(props: OrganizeMenuProps) {
  const { trigger, view, bootstrapping, allCollapsed, callbacks, onViewChange, onClose } = props;
  // Measured at each drawing. A button whose left edge is at 200 and bottom at 40 puts the menu at
  // x 188, y 46.
  const { left, bottom } = trigger.getBoundingClientRect();
  // Closes before acting, so that the menu goes even if the action throws. The action gets no
  // arguments, not even the click event, and its result is dropped.
  const closing = (action: () => unknown) => () => {
    onClose();
    action();
  };
  return (
    <PopupMenu
      label="Organize sidebar"
      position={{ x: left - 12, y: bottom + 6 }}
      trigger={trigger}
      toggle
      onDismiss={onClose}
    >
      <MenuItem
        icon={bootstrapping ? <Spinner /> : <Icon of={RefreshCw} />}
        label="Refresh"
        disabled={bootstrapping}
        onClick={closing(callbacks.onRefresh)}
      />
      <MenuItem
        icon={<Icon of={allCollapsed ? ChevronsUpDown : ChevronsDownUp} />}
        label={allCollapsed ? 'Expand all' : 'Collapse all'}
        disabled={!props.hasRepositories}
        onClick={closing(() => callbacks.onSetAllRepositoriesExpanded(allCollapsed))}
      />
      <MenuItem
        icon={<Icon of={CheckCheck} />}
        label="Mark all as read"
        disabled={!props.hasUnread}
        onClick={closing(callbacks.onMarkAllSessionsRead)}
      />
      <MenuSeparator />
      <MenuItem
        icon={<Icon of={Archive} />}
        label="Archived"
        checked={view === 'archived'}
        disabled={view === 'active' && !props.hasArchived}
        onClick={closing(() => onViewChange(view === 'active' ? 'archived' : 'active'))}
      />
    </PopupMenu>
  );
}

export interface SidebarMenuState {
  target: SidebarMenuTarget;
  /**
   * In viewport coordinates: the mouse after a right click, otherwise a point at the button.
   */
  position: Point;
  /** The button that has opened it, if any. */
  trigger?: HTMLElement;
}

interface SidebarContextMenuProps extends SidebarMenuState {
  view: SidebarView;
  runningSessions: ReadonlySet<string>;
  callbacks: SidebarCallbacks;
  /**
   * The sidebar keeps the dialog, so it can stay open after this menu is gone.
   */
  onDialog(dialog: SidebarDialogState): void;
  onClose(): void;
}

export function SidebarContextMenu(props: SidebarContextMenuProps) {
  const { target, position, trigger, onClose } = props;
  // Also narrows the type of the target, so that ConversationMenu gets one known to have a
  // session.
  const isRepository = target.kind === 'repository';
  return (
    <PopupMenu
      label={isRepository ? 'Repository actions' : 'Conversation actions'}
      position={position}
      trigger={trigger}
      toggle={trigger !== undefined}
      estimatedHeight={isRepository ? 258 : 282}
      onDismiss={onClose}
    >
      {isRepository ? (
        <RepositoryMenu {...props} repository={target.repository} />
      ) : (
        <ConversationMenu {...props} target={target} />
      )}
    </PopupMenu>
  );
}

/**
 * The target, position and trigger are left to the popup around the items; these need just the
 * repository.
 */
interface RepositoryMenuProps extends Omit<SidebarContextMenuProps, keyof SidebarMenuState> {
  repository: RepositoryGroup;
}

function RepositoryMenu(props: RepositoryMenuProps) {
  const { repository, view, runningSessions, callbacks, onDialog, onClose } = props;
  const { sessions } = repository;
  // A single running conversation, archived or not, is enough to block both archiving all and
  // removing the project. Restoring isn't held back by it.
  const hasRunning = sessions.some(({ id }) => runningSessions.has(id));
  // Hands the repository over, so that callbacks taking just that can be given as they are. The
  // other actions ignore it.
  const closing = (action: (repository: RepositoryGroup) => unknown) => () => {
    onClose();
    action(repository);
  };
  // Archiving all needs a conversation that isn't archived yet, and restoring all needs one that
  // is. With two of three archived either is possible, each in its own view. Without conversations
  // both are disabled, since every is true and some is false for an empty list.
  return (
    <>
      {view === 'active' && (
        <>
          <MenuItem
            icon={<Icon of={SquarePen} />}
            label="New conversation"
            onClick={closing(callbacks.onCreateSession)}
          />
          <MenuSeparator />
        </>
      )}
      <MenuItem
        icon={<Icon of={FolderOpen} />}
        label="Reveal in Finder"
        onClick={closing(callbacks.onRevealRepository)}
      />
      <MenuItem
        icon={<Icon of={Copy} />}
        label="Copy repository path"
        onClick={closing(callbacks.onCopyRepositoryPath)}
      />
      <MenuSeparator />
      {view === 'archived' ? (
        <MenuItem
          icon={<Icon of={ArchiveRestore} />}
          label="Restore all conversations"
          disabled={!sessions.some(({ archived }) => archived)}
          onClick={closing(() => callbacks.onSetRepositoryArchived(repository, false))}
        />
      ) : (
        <MenuItem
          icon={<Icon of={Archive} />}
          label="Archive all conversations"
          disabled={hasRunning || sessions.every(({ archived }) => archived)}
          onClick={closing(() => callbacks.onSetRepositoryArchived(repository, true))}
        />
      )}
      <MenuItem
        icon={<Icon of={FolderX} />}
        label="Remove repository"
        danger
        disabled={hasRunning}
        onClick={closing(() => onDialog({ kind: 'remove-repository', repository }))}
      />
    </>
  );
}

/**
 * The view isn't needed, as the items go by the conversation's own archived flag.
 */
interface ConversationMenuProps extends Omit<SidebarContextMenuProps, keyof SidebarMenuState | 'view'> {
  target: SessionTarget;
}

/**
 * While the agent runs, the conversation can't be forked, archived, restored or deleted; pinning,
 * renaming, remote control and the unread mark remain possible. Forking also needs at least one
 * message.
 */
function ConversationMenu({
  target: { repository, session },
  runningSessions,
  callbacks,
  onDialog,
  onClose,
}: ConversationMenuProps) {
  // Each flag chooses the label, and the callback gets its opposite: a pinned conversation offers
  // "Unpin" and passes false.
  const { pinned, unread, archived } = session;
  const isRunning = runningSessions.has(session.id);
  // Builds the target from these two fields alone. The dialog items spread it after their own
  // kind, so a kind of "session" carried along would overwrite "rename" or "delete".
  const closing = (action: (target: SessionTarget) => unknown) => () => {
    onClose();
    action({ repository, session });
  };
  // An archived conversation can be restored even if nothing was ever submitted in it; one that
  // isn't archived gets no Archive item in that case.
  return (
    <>
      <MenuItem
        icon={<Icon of={Pin} filled={pinned} />}
        label={pinned ? 'Unpin' : 'Pin'}
        onClick={closing(target => callbacks.onSetSessionPinned(target, !pinned))}
      />
      <MenuItem
        icon={<Icon of={MonitorSmartphone} />}
        label="Remote control…"
        onClick={closing(callbacks.onRemote)}
      />
      <MenuItem
        icon={<Icon of={Pencil} />}
        label="Rename"
        onClick={closing(target => onDialog({ kind: 'rename', ...target }))}
      />
      <MenuItem
        icon={<Icon of={GitFork} />}
        label="Fork"
        disabled={isRunning || session.messageCount === 0}
        onClick={closing(callbacks.onForkSession)}
      />
      <MenuItem
        icon={<Icon of={unread ? MailCheck : Mail} />}
        label={unread ? 'Mark as read' : 'Mark as unread'}
        onClick={closing(target => callbacks.onSetSessionUnread(target, !unread))}
      />
      <MenuSeparator />
      {(archived || !isNeverSubmittedSummary(session)) && (
        <MenuItem
          icon={<Icon of={archived ? ArchiveRestore : Archive} />}
          label={archived ? 'Restore' : 'Archive'}
          disabled={isRunning}
          onClick={closing(target => callbacks.onSetSessionArchived(target, !archived))}
        />
      )}
      <MenuItem
        icon={<Icon of={Trash2} />}
        label="Delete permanently"
        danger
        disabled={isRunning}
        onClick={closing(target => onDialog({ kind: 'delete', ...target }))}
      />
    </>
  );
}
