import type { RepositoryGroup } from '../../../protocol/settings/backend.ts';
import type { DesktopSessionSummary } from '../../../protocol/conversation/conversation.ts';
import {
  conversationDisplayTitle,
  isNeverSubmittedSummary,
  isUntouchedBlankSummary,
  sortSidebarEntries,
} from '../../../protocol/conversation/sidebarEntries.ts';
import type { SessionTarget } from '../../state/store/conversationList.ts';

// Which conversations the sidebar lists, and in which order.

export type SidebarView = 'active' | 'archived';

/** So many conversations of a project are shown at first, and so many more with each press. */
export const SIDEBAR_PAGE_SIZE = 7;

export interface SidebarFilter {
  view: SidebarView;
  /** Trimmed and in lower case; empty for no search. */
  query: string;
  /** The conversations that the user is in, on the way to, or has unsaved files in: new ones are listed only while they are
   *  among these. */
  openIds: readonly (string | null | undefined)[];
}

export function isDraftSummary(session: DesktopSessionSummary): boolean {
  return isNeverSubmittedSummary(session) && session.draft === true;
}

/** All that the project's block has to list, without pages. */
export function rowsOfRepository(
  repository: RepositoryGroup,
  filter: SidebarFilter,
): DesktopSessionSummary[] {
  const rows = repository.sessions.filter(session => {
    if (!isFound(repository, session, filter)) return false;
    return filter.view === 'archived' ? session.archived : !session.archived && !session.pinned;
  });
  return sortSidebarEntries(rows, { pinnedFirst: false });
}

export function pinnedRows(repositories: RepositoryGroup[], filter: SidebarFilter): SessionTarget[] {
  if (filter.view === 'archived') return [];
  return repositories.flatMap(repository => {
    const pinned = repository.sessions.filter(
      session => session.pinned && !session.archived && isFound(repository, session, filter),
    );
    return sortSidebarEntries(pinned, { pinnedFirst: false }).map(session => ({ repository, session }));
  });
}

/** A project with nothing to show stays in the list unless the user looks for something else. */
export function isBlockShown({ name }: RepositoryGroup, rowCount: number, { view, query }: SidebarFilter) {
  return rowCount > 0 || (view === 'active' && name.toLowerCase().includes(query));
}

/** A search has no pages. */
export function pageOfRows<Row>(rows: Row[], visibleCount: number, { query }: SidebarFilter) {
  const shown = query ? rows : rows.slice(0, visibleCount);
  return { shown, more: Math.min(SIDEBAR_PAGE_SIZE, rows.length - shown.length) };
}

function isFound(
  repository: RepositoryGroup,
  session: DesktopSessionSummary,
  { view, query, openIds }: SidebarFilter,
) {
  if (view === 'active' && isUntouchedBlankSummary(session) && !openIds.includes(session.id)) return false;
  return (
    repository.name.toLowerCase().includes(query) ||
    conversationDisplayTitle(session).toLowerCase().includes(query)
  );
}
