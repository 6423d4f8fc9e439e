import type { RepositoryGroup } from '../../../protocol/settings/backend.ts';
import type { DesktopSessionSummary } from '../../../protocol/conversation/conversation.ts';
import type { SessionTarget } from '../../state/store/conversationList.ts';

/** What can be done from the sidebar. Whatever they answer is left alone, but for the three promises. */
export interface SidebarCallbacks {
  onOpenPlugins(): unknown;
  onToggleRepository(repositoryId: string): unknown;
  onSelectRepository(repository: RepositoryGroup): unknown;
  onSelectSession(repository: RepositoryGroup, session: DesktopSessionSummary): unknown;
  onCreateSession(repository: RepositoryGroup): unknown;
  onRefresh(): unknown;
  onAddRepository(): unknown;
  onSetAllRepositoriesExpanded(expanded: boolean): unknown;
  onMarkAllSessionsRead(): unknown;
  onSetSessionPinned(target: SessionTarget, pinned: boolean): unknown;
  onSetSessionArchived(target: SessionTarget, archived: boolean): unknown;
  onSetSessionUnread(target: SessionTarget, unread: boolean): unknown;
  /** A rejection keeps the dialog open, so that the user can try again; so with the other two. */
  onRenameSession(target: SessionTarget, title: string): Promise<unknown>;
  onRemote(target: SessionTarget): unknown;
  onForkSession(target: SessionTarget): unknown;
  onDeleteSession(target: SessionTarget): Promise<unknown>;
  onSetRepositoryArchived(repository: RepositoryGroup, archived: boolean): unknown;
  onRevealRepository(repository: RepositoryGroup): unknown;
  onCopyRepositoryPath(repository: RepositoryGroup): unknown;
  onRemoveRepository(repository: RepositoryGroup): Promise<unknown>;
}
