/*
 * Draws one project of the sidebar: its own row and, while it is expanded, the list of its
 * conversations. For reordering, the name is the handle and the whole row is the target: a row
 * under the pointer asks `dragOver` whether the project may land there, and later reports that it
 * was left or dropped on. The block remembers nothing of a drag; its owner does, and hands the
 * outcome back as `dragged` and `dropMark`. Alt with an arrow key moves the project without a
 * mouse.
 */
import type { DragEvent, MouseEvent, ReactNode } from 'react';
import { ChevronRight, Ellipsis, Folder, FolderOpen, SquarePen } from 'lucide-react';
import type { RepositoryGroup } from '../../../protocol/settings/backend.ts';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { ProjectName } from '../ProjectName.tsx';
import { nameWithPlace } from '../projectPlaces.ts';
import type { SidebarMenuTarget } from './SidebarMenus.tsx';
import type { SidebarView } from './sidebarRows.ts';

export interface RepositoryBlockActions {
  selectRepository(repository: RepositoryGroup): void;
  toggleRepository(repository: RepositoryGroup): void;
  createSession(repository: RepositoryGroup): void;
  openMenu(event: MouseEvent<HTMLElement>, target: SidebarMenuTarget): void;
  showMore(repository: RepositoryGroup): void;
  /** To the place of the project above (-1) or below (1). */
  move(repository: RepositoryGroup, by: 1 | -1): void;
  /**
   * The later calls name only the project under the pointer, so the owner must remember this one
   * until `endDrag`. That comes after a drop as well as after a drag that was given up.
   */
  startDrag(repository: RepositoryGroup): void;
  /** Whether a project is being dragged that can be dropped here. */
  dragOver(repository: RepositoryGroup, after: boolean): boolean;
  dragLeave(repository: RepositoryGroup): void;
  /**
   * `after` is true when the pointer is in the lower half of the row, as it is for `dragOver`.
   */
  drop(repository: RepositoryGroup, after: boolean): void;
  endDrag(): void;
}

interface RepositoryBlockProps {
  repository: RepositoryGroup;
  /** Tells it from others of the same name. */
  place?: string;
  /**
   * Only 'active' offers a new conversation, which makes two action buttons instead of one;
   * 'archived' changes the words for an empty list.
   */
  view: SidebarView;
  expanded: boolean;
  selected: boolean;
  /** What is searched for stands in its own name. */
  found: boolean;
  /** Its menu is open. */
  menuOpen: boolean;
  dragged: boolean;
  /** Where the dragged project would go. */
  dropMark?: 'before' | 'after';
  /** So many more conversations can be shown. */
  more: number;
  /**
   * `endDrag` is handed to the button as it is, so it is called without its object and mustn't
   * rely on `this`.
   */
  actions: RepositoryBlockActions;
  /** The conversations, when it is expanded. */
  children: ReactNode;
}

/** A project with its conversations. It can be dragged to another place. */
export function RepositoryBlock(props: RepositoryBlockProps) {
  const { repository, place, view, expanded, selected, menuOpen, dragged, dropMark, more } = props;
  const { actions, children } = props;
  // Used in the labels and the tooltip, so that projects of the same name can be told apart there,
  // too.
  const name = nameWithPlace(repository.name, place);
  // Holds only for an empty array as the sole child. With something else beside it in the JSX,
  // React passes an array of both, which is not empty, and the hint stays away.
  const isEmpty = Array.isArray(children) && children.length === 0;
  return (
    <section className="project-block" aria-label={name}>
      <div
        className="sidebar-row project-row"
        data-selected={selected || undefined}
        data-found={props.found || undefined}
        data-expanded={expanded || undefined}
        data-menu-open={menuOpen || undefined}
        data-dragged={dragged || undefined}
        data-drop={dropMark}
        style={{ '--action-count': view === 'active' ? 2 : 1 }}
        onContextMenu={event => actions.openMenu(event, { kind: 'repository', repository })}
        onDragOver={event => {
          // Returning without `preventDefault` leaves the browser's refusal in place, so no drop
          // event comes for this row.
          if (!actions.dragOver(repository, isLowerHalf(event))) return;
          event.preventDefault();
          // Must agree with the `effectAllowed` that is set when the drag starts, or the browser
          // refuses the drop.
          event.dataTransfer.dropEffect = 'move';
        }}
        onDragLeave={event => {
          // The event also comes when the pointer goes from the row onto a button within it;
          // `relatedTarget` is what it enters. Without this check the row would count as left
          // while the pointer is still over it. Leaving the window gives null, which counts as
          // outside.
          const isInside =
            event.relatedTarget instanceof Node && event.currentTarget.contains(event.relatedTarget);
          if (!isInside) actions.dragLeave(repository);
        }}
        onDrop={event => {
          // Keeps the browser from doing something of its own with the dropped text. The half is
          // measured again here, so the drop goes by where the pointer was let go.
          event.preventDefault();
          actions.drop(repository, isLowerHalf(event));
        }}
      >
        <IconButton
          tabIndex={-1}
          className="project-toggle"
          name={`${expanded ? 'Collapse' : 'Expand'} ${name}`}
          onClick={() => actions.toggleRepository(repository)}
        >
          <Icon of={expanded ? FolderOpen : Folder} />
          <Icon of={ChevronRight} />
        </IconButton>
        <button
          type="button"
          tabIndex={-1}
          className="sidebar-row-main"
          aria-current={selected || undefined}
          title={`${name} · Drag to reorder`}
          aria-keyshortcuts="Alt+ArrowUp Alt+ArrowDown"
          draggable
          onKeyDown={event => {
            // Other keys pass untouched, so Enter and Space still press the button.
            if (!event.altKey || (event.key !== 'ArrowUp' && event.key !== 'ArrowDown')) return;
            event.preventDefault();
            actions.move(repository, event.key === 'ArrowUp' ? -1 : 1);
          }}
          onClick={() => actions.selectRepository(repository)}
          onDragStart={event => {
            event.dataTransfer.effectAllowed = 'move';
            // Some browsers start no drag without data. The drop handler above doesn't read the id
            // back; it relies on what `startDrag` was told.
            event.dataTransfer.setData('text/plain', repository.id);
            actions.startDrag(repository);
          }}
          onDragEnd={actions.endDrag}
        >
          <span className="sidebar-row-title">
            <ProjectName name={repository.name} place={place} />
          </span>
        </button>
        <span className="sidebar-row-actions">
          {view === 'active' && (
            <IconButton
              tabIndex={-1}
              name={`New conversation in ${name}`}
              tooltip="New conversation"
              onClick={() => actions.createSession(repository)}
            >
              <Icon of={SquarePen} size={14} />
            </IconButton>
          )}
          <IconButton
            tabIndex={-1}
            name={`Actions for ${name}`}
            tooltip="Repository actions"
            aria-haspopup="menu"
            aria-expanded={menuOpen}
            onClick={event => actions.openMenu(event, { kind: 'repository', repository })}
          >
            <Icon of={Ellipsis} size={14} />
          </IconButton>
        </span>
      </div>
      {expanded && (
        <ul>
          {children}
          {more > 0 && (
            <li>
              <button
                type="button"
                tabIndex={-1}
                className="sidebar-more"
                onClick={() => actions.showMore(repository)}
              >
                {`Show ${more} more`}
              </button>
            </li>
          )}
          {isEmpty && (
            <li className="sidebar-empty">
              {view === 'archived' ? 'No archived conversations' : 'No conversations'}
            </li>
          )}
        </ul>
      )}
    </section>
  );
}

/**
 * Call it while the event is being handled: `currentTarget` is then the row that has the handler,
 * whichever child lies under the pointer, and it is cleared afterwards.
 */
function isLowerHalf({ clientY, currentTarget }: DragEvent): boolean {
  const { top, height } = currentTarget.getBoundingClientRect();
  // The middle itself counts as lower: with top 100 and height 28 the limit is 114, so 114 means
  // after and 113 before.
  return clientY >= top + height / 2;
}
