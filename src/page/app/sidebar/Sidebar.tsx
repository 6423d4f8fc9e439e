/*
 * Draws the sidebar: the projects with their conversations, the pinned conversations above them,
 * and the menus and dialogs opened from there. The data comes in as props and changes to it go out
 * through callbacks; the state held here is about the display, such as the view, the search text,
 * the rows shown per project and the drag under way. The projects are put in the user's order,
 * narrowed by one shared filter into pinned rows and blocks, and cut into pages only when drawn.
 * Rows and blocks answer through one lasting set of actions that reads the newest props and state
 * from a ref.
 */
import { useMemo, useRef, useState, type MouseEvent } from 'react';
import {
  Archive,
  Blocks,
  Folder,
  FolderPlus,
  Plus,
  Search,
  SlidersHorizontal,
  SquarePen,
} from 'lucide-react';
import type { RepositoryGroup } from '../../../protocol/settings/backend.ts';
import type { DesktopSessionSummary } from '../../../protocol/conversation/conversation.ts';
import { isUntouchedBlankSummary, recencyOf } from '../../../protocol/conversation/sidebarEntries.ts';
import { shortRelativeTime } from '../../kit/text/relativeTime.ts';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import { SearchField } from '../../kit/controls/SearchField.tsx';
import { noteOpened } from '../../keyboard/lastInput.ts';
import { useLatest } from '../../kit/react/useLatest.ts';
import { useNow } from '../../kit/react/useNow.ts';
import { nameWithPlace, projectPlaces } from '../projectPlaces.ts';
import { ConversationRow, type ConversationRowActions } from './ConversationRow.tsx';
import { RepositoryBlock, type RepositoryBlockActions } from './RepositoryBlock.tsx';
import type { SidebarCallbacks } from './sidebarCallbacks.ts';
import { SidebarDialog, type SidebarDialogState } from './SidebarDialog.tsx';
import { OrganizeMenu, SidebarContextMenu, type SidebarMenuState } from './SidebarMenus.tsx';
import {
  isBlockShown,
  pageOfRows,
  pinnedRows,
  rowsOfRepository,
  SIDEBAR_PAGE_SIZE,
  type SidebarView,
} from './sidebarRows.ts';
import { useProjectOrder } from './useProjectOrder.ts';
import { useRowKeys } from './useRowKeys.ts';
import './Sidebar.css';

interface SidebarProps extends SidebarCallbacks {
  repositories: RepositoryGroup[];
  /**
   * May match none of the repositories; a new agent then goes to the first one.
   */
  selectedRepoId: string;
  /** None while the plugins page is open. */
  activeSessionId?: string;
  /**
   * A project that isn't in here gets no conversation rows at all, rather than hidden ones.
   */
  expandedRepoIds: ReadonlySet<string>;
  runningSessions: ReadonlySet<string>;
  /** The same with those in whose side chats the agent works. */
  workingSessions: ReadonlySet<string>;
  /**
   * Counts as open for the filter, like the active conversation and those with unsaved text.
   */
  loadingSessionId?: string;
  /** Files with unsaved text are open in these. */
  unsavedSessionIds: readonly string[];
  /** The list is being loaded anew. */
  bootstrapping: boolean;
  pluginsOpen: boolean;
}

/**
 * A project being dragged. The target is absent at the start, and again once the block it was on
 * has been left.
 */
interface Drag {
  id: string;
  /** Where it would go now. */
  target?: { id: string; after: boolean };
}

const MINUTE_MS = 60_000;

/** The user's projects and conversations, with all that can be done to them. */
export function Sidebar(props: SidebarProps) {
  const { repositories, selectedRepoId, activeSessionId, expandedRepoIds, runningSessions } = props;
  const { loadingSessionId, unsavedSessionIds, bootstrapping, pluginsOpen } = props;
  const [view, setView] = useState<SidebarView>('active');
  const [searchOpen, setSearchOpen] = useState(false);
  const [searchText, setSearchText] = useState('');
  // By project ID, with entries only where more rows were asked for; the others fall back on one
  // page. Collapsing a project or changing the search or view doesn't reset them.
  const [visibleCounts, setVisibleCounts] = useState<Readonly<Record<string, number>>>({});
  const [drag, setDrag] = useState<Drag | null>(null);
  const [menu, setMenu] = useState<SidebarMenuState | null>(null);
  // The button doubles as the flag for the open menu, which is placed by it.
  const [organizeTrigger, setOrganizeTrigger] = useState<HTMLElement | null>(null);
  // Apart from the menu's state, because the menu closes before the dialog it has asked for opens.
  const [dialog, setDialog] = useState<SidebarDialogState | null>(null);
  const searchButtonRef = useRef<HTMLButtonElement>(null);
  const rowKeys = useRowKeys();
  const now = useNow(MINUTE_MS);
  const { projects, moveProject } = useProjectOrder(repositories);

  // Names are put in lower case before they are compared with this, so it must be, too: " API "
  // becomes "api" and finds a project called "My-Api". An empty query finds every project, as each
  // string includes the empty one.
  const query = searchText.trim().toLowerCase();
  // Memoized because the lists below are worked out again whenever this object is another one.
  // That includes a new array of unsaved IDs, even with the same contents. Either of the first two
  // open IDs may be undefined.
  const filter = useMemo(
    () => ({ view, query, openIds: [activeSessionId, loadingSessionId, ...unsavedSessionIds] }),
    [view, query, activeSessionId, loadingSessionId, unsavedSessionIds],
  );
  const pinned = useMemo(() => pinnedRows(projects, filter), [projects, filter]);
  // Whether a block is shown depends on how many rows it has left, so the rows come before the
  // filter. They are whole lists here; as paging waits until they are drawn, showing more doesn't
  // compute them again.
  const blocks = useMemo(
    () =>
      projects
        .map(repository => ({ repository, rows: rowsOfRepository(repository, filter) }))
        .filter(({ repository, rows }) => isBlockShown(repository, rows.length, filter)),
    [projects, filter],
  );
  // Taken from all projects, so that a name doesn't change when the search or the view hides
  // another project.
  const places = useMemo(() => projectPlaces(repositories), [repositories]);
  const nameOf = ({ id, name }: RepositoryGroup) => nameWithPlace(name, places.get(id));
  // From every project, whatever is listed, so that the archived count and the check for unread
  // ones don't depend on the view or the query.
  const sessions = useMemo(() => repositories.flatMap(repository => repository.sessions), [repositories]);
  const archivedCount = sessions.filter(({ archived }) => archived).length;

  // The same functions for good, so that the rows aren't drawn again for them.
  const latest = useLatest({ ...props, drag, blocks });
  // Anything read in here that changes must come from latest.current or a state updater; taken
  // straight from the component, it would stay as it was when the object was made.
  const rowActions = useMemo((): ConversationRowActions & RepositoryBlockActions => {
    // Does nothing when no drag is left, so it may run again after a drop.
    const endDrag = () => setDrag(null);
    return {
      selectSession: ({ repository, session }) => latest.current.onSelectSession(repository, session),
      setPinned: (target, isPinned) => latest.current.onSetSessionPinned(target, isPinned),
      setArchived: (target, archived) => latest.current.onSetSessionArchived(target, archived),
      // A right click has no trigger, so it moves an open menu to the new place instead of closing
      // it.
      openMenu: (event, target) => {
        // Keeps the browser's own context menu from opening, too.
        event.preventDefault();
        // Worked out before the updater, which may run after the handler, when React has already
        // cleared the event's currentTarget.
        const place = menuPlace(event);
        // The button of an open menu closes it.
        setMenu(open => (place.trigger && open?.trigger === place.trigger ? null : { target, ...place }));
      },
      selectRepository: repository => latest.current.onSelectRepository(repository),
      toggleRepository: repository => latest.current.onToggleRepository(repository.id),
      createSession: repository => latest.current.onCreateSession(repository),
      // Adds a page to what is shown, and a project without an entry already shows one: were a
      // page 5 rows, the first press would lead to 10 and the next to 15.
      showMore: ({ id }) =>
        setVisibleCounts(counts => ({
          ...counts,
          [id]: (counts[id] ?? SIDEBAR_PAGE_SIZE) + SIDEBAR_PAGE_SIZE,
        })),
      // Steps through the blocks drawn, not the full order, so a project hidden by the search or
      // the view is passed over. With a, b and c shown, moving b by 1 finds c and puts b after it;
      // by -1 it finds a and puts b before it. Beyond either end there is no target, and nothing
      // moves.
      move: ({ id }, by) => {
        const shown = latest.current.blocks.map(({ repository }) => repository.id);
        const target = shown[shown.indexOf(id) + by];
        if (target) moveProject(id, target, by > 0);
      },
      startDrag: ({ id }) => setDrag({ id }),
      // Returns whether the project can be dropped here: not when no project is being dragged, nor
      // on the dragged one itself.
      dragOver: ({ id }, after) => {
        const { drag: current } = latest.current;
        if (!current || current.id === id) return false;
        // The browser keeps firing dragover even while the mouse rests. State is set only when the
        // block or its half changes, so that the sidebar isn't drawn again for each event.
        const isSame = current.target?.id === id && current.target.after === after;
        if (!isSame) setDrag({ ...current, target: { id, after } });
        return true;
      },
      // Takes away the mark only if it is still on the block being left; if another block has
      // become the target meanwhile, that one stays.
      dragLeave: ({ id }) => setDrag(current => (current?.target?.id === id ? { id: current.id } : current)),
      // Goes by the place the drop reports, not by the target kept for the mark. The drag ends
      // even if nothing moves, as when a project is dropped on itself.
      drop: ({ id }, after) => {
        const { drag: current } = latest.current;
        if (current && current.id !== id) moveProject(current.id, id, after);
        endDrag();
      },
      endDrag,
    };
  }, [latest, moveProject]);

  const closeSearch = () => {
    setSearchOpen(false);
    setSearchText('');
  };
  // Leaves the archive first. The conversation goes to the selected project, or to the first if
  // that one isn't listed; with no projects at all, adding one is offered instead.
  const createAgent = () => {
    setView('active');
    const selected = repositories.find(({ id }) => id === selectedRepoId) ?? repositories[0];
    if (selected) props.onCreateSession(selected);
    else props.onAddRepository();
  };

  // Draws the rows of both the pinned section and the blocks. It reads menuId, which is declared
  // after it, so it mustn't be called before the JSX below.
  const conversationRow = (
    repository: RepositoryGroup,
    session: DesktopSessionSummary,
    inPinnedSection = false,
  ) => (
    <ConversationRow
      key={session.id}
      repository={repository}
      projectName={nameOf(repository)}
      session={session}
      inPinnedSection={inPinnedSection}
      active={session.id === activeSessionId}
      running={runningSessions.has(session.id)}
      working={props.workingSessions.has(session.id)}
      loading={session.id === loadingSessionId}
      menuOpen={session.id === menuId}
      // An empty one is used again, however old it is.
      time={isUntouchedBlankSummary(session) ? 'now' : shortRelativeTime(recencyOf(session), now)}
      actions={rowActions}
    />
  );
  // Rows and blocks both compare their own ID with this one value; it is null while no context
  // menu is open.
  const menuId =
    menu && (menu.target.kind === 'session' ? menu.target.session.id : menu.target.repository.id);
  // The buttons with tabIndex -1 are left out of the Tab order but can still be focused by code,
  // as the search button is after Escape.
  return (
    <nav className="sidebar-content" aria-label="Projects and conversations" {...rowKeys}>
      <div className="sidebar-actions">
        <button type="button" tabIndex={-1} className="sidebar-action" onClick={createAgent}>
          <Icon of={SquarePen} />
          New Agent
        </button>
        <button
          ref={searchButtonRef}
          type="button"
          tabIndex={-1}
          className="sidebar-action"
          aria-expanded={searchOpen}
          // Its text is kept while the field is closed, and goes on choosing what is listed.
          aria-current={query !== '' || undefined}
          onClick={() => (searchOpen ? closeSearch() : setSearchOpen(true))}
        >
          <Icon of={Search} />
          Search
        </button>
        <button
          type="button"
          tabIndex={-1}
          className="sidebar-action"
          onClick={() => props.onAddRepository()}
        >
          <Icon of={FolderPlus} />
          Open Folder
        </button>
        <button
          type="button"
          tabIndex={-1}
          className="sidebar-action"
          aria-current={pluginsOpen ? 'page' : undefined}
          onClick={() => {
            // Not closeSearch, which would drop the query along with the field.
            setSearchOpen(false);
            props.onOpenPlugins();
          }}
        >
          <Icon of={Blocks} />
          Plugins
        </button>
      </div>
      {searchOpen && (
        <SearchField
          className="sidebar-search"
          placeholder="Search conversations"
          aria-label="Search conversations"
          autoFocus
          ref={noteOpened}
          value={searchText}
          onSearch={setSearchText}
          onKeyDown={event => {
            if (event.key !== 'Escape') return;
            event.preventDefault();
            // The key has done its work here, so handlers further up mustn't act on it as well.
            event.stopPropagation();
            closeSearch();
            // The focused field is about to go away; without this the focus would be lost with it.
            searchButtonRef.current?.focus();
          }}
        />
      )}

      <div className="sidebar-list">
        {pinned.length > 0 && (
          <section aria-label="Pinned">
            <h2 className="sidebar-heading">Pinned</h2>
            <ul>{pinned.map(({ repository, session }) => conversationRow(repository, session, true))}</ul>
          </section>
        )}
        <div className="sidebar-heading">
          <h2>Projects</h2>
          <IconButton
            tabIndex={-1}
            name="Organize sidebar"
            tooltip={view === 'archived' ? 'Organize sidebar (it shows what is archived)' : undefined}
            data-marked={view === 'archived' || undefined}
            aria-haspopup="menu"
            aria-expanded={organizeTrigger !== null}
            onClick={({ currentTarget }) => setOrganizeTrigger(organizeTrigger ? null : currentTarget)}
          >
            <Icon of={view === 'archived' ? Archive : SlidersHorizontal} size={14} />
          </IconButton>
          <IconButton tabIndex={-1} name="Add repository" onClick={() => props.onAddRepository()}>
            <Icon of={Plus} size={14} />
          </IconButton>
        </div>
        {bootstrapping && repositories.length === 0 && (
          <p className="sidebar-note is-late" role="status">
            <Spinner />
            Loading repositories
          </p>
        )}
        {view === 'archived' && archivedCount === 0 && (
          <p className="sidebar-note">
            <Icon of={Archive} />
            No archived conversations.
          </p>
        )}
        {blocks.map(({ repository, rows }) => {
          const { id } = repository;
          const expanded = expandedRepoIds.has(id);
          // Needed for collapsed projects as well, since their blocks are also told whether there
          // is more.
          const { shown, more } = pageOfRows(rows, visibleCounts[id] ?? SIDEBAR_PAGE_SIZE, filter);
          // Undefined for every block but the one beside which the dragged project would land.
          const dropMark = drag?.target?.id === id ? (drag.target.after ? 'after' : 'before') : undefined;
          return (
            <RepositoryBlock
              key={id}
              repository={repository}
              place={places.get(id)}
              view={view}
              expanded={expanded}
              selected={id === selectedRepoId}
              found={repository.name.toLowerCase().includes(query)}
              menuOpen={id === menuId}
              dragged={id === drag?.id}
              dropMark={dropMark}
              more={more}
              actions={rowActions}
            >
              {expanded && shown.map(session => conversationRow(repository, session))}
            </RepositoryBlock>
          );
        })}
        {searchText.trim() && repositories.length > 0 && blocks.length === 0 && pinned.length === 0 && (
          <p className="sidebar-note" role="status">
            No matching conversations
          </p>
        )}
        {view === 'active' && !bootstrapping && repositories.length === 0 && (
          <p className="sidebar-note">
            <Icon of={Folder} />
            Add a repository to get started.
          </p>
        )}
      </div>

      {organizeTrigger && (
        <OrganizeMenu
          trigger={organizeTrigger}
          view={view}
          bootstrapping={bootstrapping}
          hasRepositories={repositories.length > 0}
          allCollapsed={!repositories.some(({ id }) => expandedRepoIds.has(id))}
          hasUnread={sessions.some(({ unread, archived }) => unread && !archived)}
          hasArchived={archivedCount > 0}
          callbacks={props}
          onViewChange={setView}
          onClose={() => setOrganizeTrigger(null)}
        />
      )}
      {menu && (
        <SidebarContextMenu
          {...menu}
          view={view}
          runningSessions={runningSessions}
          callbacks={props}
          onDialog={setDialog}
          onClose={() => setMenu(null)}
        />
      )}
      {dialog && (
        <SidebarDialog
          dialog={dialog}
          projectName={nameOf(dialog.repository)}
          callbacks={props}
          onClose={() => setDialog(null)}
        />
      )}
    </nav>
  );
}

/** Where the mouse is, or beside the button that was pressed. */
function menuPlace(event: MouseEvent<HTMLElement>): Omit<SidebarMenuState, 'target'> {
  // Only a right click goes by the mouse. It leaves the trigger out, so that the menu isn't
  // treated as the toggle of a button.
  if (event.type === 'contextmenu') return { position: { x: event.clientX, y: event.clientY } };
  // Relative to the viewport, like clientX and clientY, so both ways give the same kind of point.
  const { right, bottom } = event.currentTarget.getBoundingClientRect();
  // A button whose right edge is at 200 and bottom at 40 puts the menu at x 196, y 46.
  return { position: { x: right - 4, y: bottom + 6 }, trigger: event.currentTarget };
}
