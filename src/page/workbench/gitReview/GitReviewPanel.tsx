/*
 * Shows a workspace's Git changes as a filterable tree beside a column of diffs, and asks before
 * it discards. The data lives in a GitReview that panels of the same folder share: presses call
 * its methods, and its new state comes back through a store subscription and is passed down.
 * Loading, failure and a folder without Git are settled first, so the main view can rely on a
 * snapshot. Filter and closed folders belong to the single panel. Opening or closing a file goes
 * through the scrolling hook before the GitReview is told, because scrolling needs the old layout.
 */
import {
  useCallback,
  useDeferredValue,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
  type PointerEvent,
} from 'react';
import { GitBranch, Search } from 'lucide-react';
import {
  isUntracked,
  partlyStagedEntries,
  type GitChangesSnapshot,
  type GitOperation,
} from '../../../protocol/workspace/git.ts';
import { Button } from '../../kit/controls/Button.tsx';
import { ConfirmDialog } from '../../kit/overlays/ConfirmDialog.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { PanelNote } from '../../kit/controls/PanelNote.tsx';
import { remember } from '../../kit/storage/remember.ts';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import { TextField } from '../../kit/controls/TextField.tsx';
import { useFocusAfterRemoval } from '../../keyboard/useFocusAfterRemoval.ts';
import { useLatest } from '../../kit/react/useLatest.ts';
import { WindowedRows } from '../../kit/scrolling/WindowedRows.tsx';
import { ChangeTree } from './ChangeTree.tsx';
import { CommitBox } from './CommitBox.tsx';
import { ErrorLine } from './ErrorLine.tsx';
import { GitReview, type Discard, type GitReviewHost, type GitReviewState } from './GitReview.ts';
import { reviewedFiles, type ReviewedFile } from './reviewedFiles.ts';
import { ReviewFile, type FileActions } from './ReviewFile.tsx';
import { ReviewToolbar } from './ReviewToolbar.tsx';
import { useAwaitedMessage } from './useAwaitedMessage.ts';
import './GitReviewPanel.css';

/**
 * Holds 'true' or 'false' as text. Anything but 'false', a missing entry included, shows the file
 * list.
 */
const FILES_VISIBLE_KEY = 'orvanteel.changesFilesVisible';
const HEADER_HEIGHT = 37;
/**
 * What the deferred tree list starts with, so the first render draws the tree without rows and the
 * real list follows in a later one.
 */
const NO_FILES: ReviewedFile[] = [];

/**
 * The props are themselves the host: the same object goes to the GitReview and to the toolbar, so
 * what GitReviewHost asks for must be passed to the panel.
 */
interface GitReviewPanelProps extends GitReviewHost {
  /** Absolute; empty when there is no workspace. */
  workspaceRoot: string;
  workspaceName: string;
  /** Another number whenever the workspace may have changed. */
  refreshToken: number;
  /** Opens the file, a path within the workspace, in an editor. */
  onOpenFile(relativePath: string): void;
  /** The user goes on in the commit's message. */
  messageRequest?: { askedAt: number };
}

/** The uncommitted work of a workspace: to read it, to commit it, or to throw it away. */
export function GitReviewPanel(props: GitReviewPanelProps) {
  if (!props.workspaceRoot) return <p className="review-empty">Select a repository to view changes.</p>;
  // What is known of one workspace must never be acted upon in another.
  return <WorkspaceReview key={props.workspaceRoot} {...props} />;
}

/**
 * One for each folder, however many panels show it: two would each keep the commit message. After the last panel it stays
 * as long as something is still running, written or unread.
 */
const reviews = new Map<string, { review: GitReview; panelCount: number }>();

function WorkspaceReview(props: GitReviewPanelProps) {
  const { workspaceRoot, workspaceName, refreshToken } = props;
  // Registers the review while rendering, so a second panel, or a repeated run of this
  // initializer, finds the same one. The panel is not counted here, because a render may be thrown
  // away without any cleanup; the effect below counts.
  const [review] = useState(() => {
    const shared = reviews.get(workspaceRoot) ?? {
      review: new GitReview(workspaceRoot, props, {
        desktop: orvanteelDesktop,
        window: orvanteelWindow,
        localStorage,
        texts: orvanteelTexts,
      }),
      panelCount: 0,
    };
    reviews.set(workspaceRoot, shared);
    return shared.review;
  });
  // Both methods are handed over without their object, so they must work unbound. The result of
  // get must stay the same reference until something changes, or React would render without end.
  const state = useSyncExternalStore(review.subscribe, review.get);
  const { snapshot, busy } = state;
  // Without a dependency list this runs after each render and hands over the newest callbacks. As
  // a layout effect it comes before the load below, which therefore starts with the current host.
  useLayoutEffect(() => review.setHost(props));
  useEffect(() => void review.load(), [review, refreshToken]);
  useEffect(() => {
    // The entry may be gone when effects run again after their cleanup, as in React's strict mode.
    // It is put back with this panel's own review, so that later panels join it.
    const shared = reviews.get(workspaceRoot) ?? { review, panelCount: 0 };
    reviews.set(workspaceRoot, shared);
    shared.panelCount++;
    return () => {
      shared.panelCount--;
      // Of two panels, the first to close lowers the count to 1 and the entry stays. The second
      // brings it to 0, and the entry goes unless the review is still needed; then the next panel
      // for this folder takes it up again.
      if (shared.panelCount === 0 && !review.isNeeded) reviews.delete(workspaceRoot);
    };
  }, [review, workspaceRoot]);

  // True once there is an outcome. At first there is neither snapshot nor error, so the spinner
  // shows; a failed load without a snapshot counts as read and leads to the error; trying again
  // sets 'loading' and brings the spinner back.
  const isRead = snapshot !== null || (!busy.has('loading') && state.error !== '');
  // Must stay above the early returns, since React needs the same hooks in the same order at each
  // render.
  useAwaitedMessage(props.messageRequest, review, isRead);
  if (!isRead) {
    return <PanelNote icon={<Spinner label="Loading changes" />} />;
  }
  if (!snapshot) {
    return (
      <PanelNote icon={<Icon of={GitBranch} size={24} />} title="The changes can’t be read">
        <ErrorLine text={state.error} />
        <Button onClick={() => void review.load({ isForced: true })}>Try again</Button>
      </PanelNote>
    );
  }
  // A snapshot that brings an error of its own shows that text and offers no initializing; the
  // button is for a folder that is merely not a repository.
  if (!snapshot.isRepository) {
    return (
      <PanelNote icon={<Icon of={GitBranch} size={24} />} title="Track changes with Git">
        <p>{snapshot.error ?? `${workspaceName || 'This workspace'} is not a Git repository.`}</p>
        {!snapshot.error && (
          <Button primary pending={busy.has('initializing')} onClick={() => void review.initialize()}>
            Initialize repository
          </Button>
        )}
        <ErrorLine text={state.error} />
      </PanelNote>
    );
  }
  return <Review {...props} review={review} state={state} snapshot={snapshot} />;
}

interface ReviewProps extends GitReviewPanelProps {
  review: GitReview;
  state: GitReviewState;
  snapshot: GitChangesSnapshot;
}

function Review(props: ReviewProps) {
  const { review, state, snapshot, onOpenFile } = props;
  const { scope, selectedKey, fileDiff, busy, discarding } = state;
  const [filter, setFilter] = useState('');
  // Kept here and not in the tree, which is unmounted while the list is hidden or a filter matches
  // nothing. The closed folders are still closed when it returns.
  const [closedFolders, setClosedFolders] = useState<ReadonlySet<string>>(() => new Set());
  const [areFilesVisible, setFilesVisible] = useState(
    () => localStorage.getItem(FILES_VISIBLE_KEY) !== 'false',
  );
  const files = useMemo(() => reviewedFiles(snapshot.entries, scope, snapshot.operation), [snapshot, scope]);
  // “ SRC/ ” becomes “src/” and finds “lib/Src/a.ts”. A filter of blanks alone becomes empty and
  // lets all files through.
  const wanted = filter.trim().toLowerCase();
  const found = useMemo(
    () => (wanted ? files.filter(({ path }) => path.toLowerCase().includes(wanted)) : files),
    [files, wanted],
  );
  // The column comes first: it has what is read, and where the user has clicked.
  const filesOfTree = useDeferredValue(found, NO_FILES);
  // False in the first render and true in the deferred one after it, so the rows appear before
  // their buttons are built.
  const haveFilesButtons = useDeferredValue(true, false);
  const emptyText =
    files.length === 0 ? `No ${scope} changes.` : found.length === 0 ? 'No matching files.' : '';
  // Looked up among the filtered files: a selected file that the filter hides is not open in the
  // column, though its key stays selected in the review. Rows are compared with this by identity,
  // which works because both come from the same array.
  const selected = found.find(({ key }) => key === selectedKey);
  // Resolved to one's own side, a merge changes no file and still has to be committed.
  const isMerge = snapshot.operation === 'merge';
  const isCommitting = busy.has('committing');
  // While a commit runs, what is chosen waits for it or is refused.
  const isBusyWithFiles = !isCommitting && busy.has('discarding');
  const { columnRef, reveal, showTopOf } = useReveal(fileDiff);
  const panelRef = useRef<HTMLDivElement>(null);
  // While a dialog asks, it has the focus.
  useFocusAfterRemoval(
    panelRef,
    discarding?.entries ?? files,
    "[data-open] .review-file-toggle, .git-review:not(:has([data-open])) [aria-label='Filter files']",
    // A commit takes its time.
    { isLate: true },
  );

  // Read through a ref at the time of the press, so a new callback from the parent does not make
  // new actions for all the rows.
  const openFile = useLatest(onOpenFile);
  const select = useCallback(
    (key: string | null) => {
      // Asks the review for its present state instead of using the rendered one. The callback so
      // stays the same when the selection changes, and still compares with the newest.
      const { selectedKey, fileDiff } = review.get();
      if (key === null) showTopOf(selectedKey);
      else reveal(key, { isRead: key === selectedKey && fileDiff !== null });
      // Has to come last: showTopOf measures the file while its diff is still open, and reveal
      // must have noted the key before the new diff arrives.
      review.select(key);
    },
    [review, reveal, showTopOf],
  );
  const actions = useMemo<FileActions>(
    () => ({
      onSelect: select,
      onOpen: path => openFile.current(path),
      // Deletes nothing yet. It fills `discarding`, which opens the dialog, and confirming there
      // runs the discard.
      onDiscard: ({ entry }) => review.askToDiscard([entry]),
      onUpdateIndex: ({ path, indexAction }) => review.updateIndex(indexAction, [path]),
    }),
    [review, select, openFile],
  );

  // One element with two possible places, never both at once: in the file column when that is
  // visible and no commit runs, otherwise below the diffs.
  const commitNotice = state.commitNotice && (
    <p role="status" className="review-notice">
      {state.commitNotice}
    </p>
  );
  const toggleFiles = () => {
    setFilesVisible(!areFilesVisible);
    // Uses the same old value as the line before, so what is stored agrees with the new state:
    // hiding a visible list stores 'false'.
    remember(localStorage, FILES_VISIBLE_KEY, String(!areFilesVisible));
  };

  return (
    <div ref={panelRef} className="git-review">
      <ReviewToolbar
        review={review}
        state={state}
        host={props}
        files={files}
        areFilesVisible={areFilesVisible}
        onToggleFiles={toggleFiles}
      />
      {snapshot.operation && (
        <p role="status" className="review-operation">
          {operationText(snapshot.operation, snapshot.hasMoreSteps)}
        </p>
      )}
      <div
        className="review-panes"
        onPointerDown={keepPlaces}
        onPointerOver={keepPlaces}
        onPointerLeave={keepPlaces}
      >
        {/* The Tab key comes to the commit message before it goes through all files. */}
        {areFilesVisible && (
          <aside className="review-files" aria-label="Changed files">
            {files.length > 0 || isMerge || isCommitting ? (
              <CommitBox
                review={review}
                state={state}
                fileCount={files.length}
                unsavedPaths={props.unsavedPaths}
              />
            ) : (
              // Somebody else may have committed everything just before.
              <ErrorLine text={state.commitError} />
            )}
            {!isCommitting && commitNotice}
            <FilesSummary
              review={review}
              files={files}
              isStaged={scope === 'staged'}
              disabled={isBusyWithFiles}
            />
            <TextField
              icon={<Icon of={Search} size={14} />}
              placeholder="Filter files…"
              aria-label="Filter files"
              value={filter}
              onChange={event => setFilter(event.target.value)}
            />
            {emptyText ? (
              <p className="review-empty">{emptyText}</p>
            ) : (
              <ChangeTree
                files={filesOfTree}
                selectedKey={selectedKey}
                closedFolders={closedFolders}
                onCloseFolders={setClosedFolders}
                disabled={isBusyWithFiles}
                actions={actions}
              />
            )}
          </aside>
        )}
        <div className="review-changes">
          <div className="review-column" ref={columnRef}>
            {emptyText && <p className="review-empty">{emptyText}</p>}
            <WindowedRows
              rows={found}
              keyOf={({ key }) => key}
              heightOf={() => HEADER_HEIGHT}
              kept={selected}
            >
              {file => (
                <ReviewFile
                  file={file}
                  isSelected={file === selected}
                  diff={file === selected ? fileDiff : null}
                  disabled={isBusyWithFiles}
                  hasButtons={haveFilesButtons}
                  actions={actions}
                />
              )}
            </WindowedRows>
          </div>
          <ErrorLine text={state.error} />
          {/* What is said while a commit runs answers a press in the lists, and must not move them. */}
          {(isCommitting || !areFilesVisible) && (
            <>
              <ErrorLine text={state.commitError} />
              {commitNotice}
            </>
          )}
        </div>
      </div>
      {discarding && (
        <ConfirmDialog
          danger
          title={
            discarding.entries.length === 1
              ? 'Discard changes?'
              : `Discard changes to ${discarding.entries.length} files?`
          }
          description={[
            `${discardText(discarding)} This cannot be undone.`,
            ...discardNotes(discarding, snapshot.hasMoreSteps),
            state.error,
          ]
            .filter(Boolean)
            .join('\n\n')}
          confirmLabel="Discard"
          pending={busy.has('discarding')}
          onCancel={review.cancelDiscard}
          onConfirm={() => void review.discard()}
        />
      )}
    </div>
  );
}

/** With a press on one file, a note above the list may go, and the next press would reach another file than the user sees:
 *  until the pointer has left the lists, the box above them gets no lower. */
function keepPlaces({ type, target, currentTarget }: PointerEvent<HTMLElement>) {
  const box = currentTarget.querySelector<HTMLElement>('.commit-box');
  if (!box) return;
  // The diffs count as lists too: everything within the panes but outside the commit box. Moving
  // into the box or leaving the panes releases the height.
  const isInLists = type !== 'pointerleave' && !box.contains(target as Node);
  if (!isInLists) box.style.minHeight = '';
  else if (type === 'pointerdown') box.style.minHeight = `${box.offsetHeight}px`;
}

interface FilesSummaryProps {
  review: GitReview;
  /**
   * All files of the scope, not those the filter leaves. The count and the button for all files
   * therefore cover hidden ones too.
   */
  files: readonly ReviewedFile[];
  isStaged: boolean;
  disabled: boolean;
}

function FilesSummary({ review, files, isStaged, disabled }: FilesSummaryProps) {
  // Staging a conflict says that it is resolved, and unstaging it forgets the other side.
  const conflictCount = files.filter(({ isConflict }) => isConflict).length;
  const repository = files.find(({ entry }) => isUntracked(entry) && entry.relativePath.endsWith('/'));
  // Outside the staged scope, of five files with one conflict and one that has nothing unstaged,
  // three paths are staged. With none left the button is absent, so no empty list is sent from
  // here.
  const changing = files.filter(
    ({ entry, isConflict }) => !isConflict && (isStaged ? entry.staged : entry.unstaged),
  );
  return (
    <div className="review-summary">
      <span>
        {files.length} {files.length === 1 ? 'file' : 'files'} changed
      </span>
      {changing.length > 0 && (
        <button
          type="button"
          disabled={disabled}
          onClick={() =>
            review.updateIndex(
              isStaged ? 'unstage' : 'stage',
              changing.map(({ path }) => path),
            )
          }
        >
          {isStaged ? 'Unstage all files' : 'Stage all files'}
        </button>
      )}
      {!isStaged && repository && (
        <p>
          “{repository.path}” is a repository of its own. When it is staged, a commit holds it as an empty
          folder.
        </p>
      )}
      {conflictCount > 0 && (
        <p>
          {conflictCount === 1
            ? '1 file has conflicts and stays'
            : `${conflictCount} files have conflicts and stay`}{' '}
          out until you mark {conflictCount === 1 ? 'it' : 'each'} as resolved.
        </p>
      )}
    </div>
  );
}

/** Brings the file that the user has chosen to the top of the column. */
function useReveal(fileDiff: GitReviewState['fileDiff']) {
  const columnRef = useRef<HTMLDivElement>(null);
  /** Until its changes are there, the column may be too short to have it at the top. */
  const waiting = useRef<string | null>(null);
  // Finds nothing for a row that is not in the document, and callers then leave the scroll
  // position alone. The key is escaped because a quote or backslash in it would break the
  // selector.
  const sectionOf = (key: string) => columnRef.current?.querySelector(`[data-key="${CSS.escape(key)}"]`);
  const scrollTo = useCallback((key: string) => {
    sectionOf(key)?.scrollIntoView({ behavior: 'smooth', block: 'start' });
  }, []);
  /** Before it closes: whoever has read far down stays with the file. */
  const showTopOf = useCallback((key: string | null) => {
    const section = key !== null && sectionOf(key);
    if (!section) return;
    // How many pixels of the file lie above the column's upper edge. With the column at 100 and
    // the file at −400 that is 500, and a scrollTop of 1200 becomes 700. A negative value means
    // the top is in view, and nothing moves.
    const hidden = columnRef.current!.getBoundingClientRect().top - section.getBoundingClientRect().top;
    if (hidden > 0) columnRef.current!.scrollTop -= hidden;
  }, []);
  const reveal = useCallback(
    (key: string, { isRead }: { isRead: boolean }) => {
      // A file already read needs the one scroll below. For another, the key is kept for a second
      // scroll when its diff comes.
      waiting.current = isRead ? null : key;
      // The caller changes the selection just after this, so the scroll waits for the next frame,
      // when the row can have been rendered.
      requestAnimationFrame(() => scrollTo(key));
    },
    [scrollTo],
  );
  useEffect(() => {
    if (!fileDiff || !waiting.current) return;
    scrollTo(waiting.current);
    // Cleared after one use, so a later diff of the same file, as after a refresh, does not pull
    // the column back.
    waiting.current = null;
  }, [fileDiff, scrollTo]);
  useEffect(() => {
    const column = columnRef.current!;
    const stopWaiting = () => {
      waiting.current = null;
    };
    // Whoever turns the wheel before the diff arrives has chosen a place, and the pending scroll
    // is dropped. Attaching once is enough, because the column is rendered for as long as Review
    // is mounted.
    column.addEventListener('wheel', stopWaiting, { passive: true });
    return () => column.removeEventListener('wheel', stopWaiting);
  }, []);
  return { columnRef, reveal, showTopOf };
}

function operationText(operation: GitOperation, hasMoreSteps = false): string {
  const command = operation.replace('paused ', '');
  // Ends in “with” so that each sentence below can add its own object, “it” or “the others”.
  const goesOn = `“git ${command} --continue” in a terminal goes on with`;
  if (command === 'am') return `Patches are being applied. ${goesOn} it.`;
  if (hasMoreSteps)
    return `A ${command} of several commits is under way. After the next commit, ${goesOn} the others.`;
  // Tests the full operation, not the shortened command: one that starts with “paused ” is not in
  // the list and gets the advice to continue in a terminal. A plain 'merge' gives “A merge is
  // under way. The next commit finishes it.”
  const isFinishedByCommit = ['merge', 'cherry-pick', 'revert'].includes(operation);
  return `A ${command} is under way. ${isFinishedByCommit ? 'The next commit finishes it.' : `${goesOn} it.`}`;
}

function discardText({ entries, scope }: Discard): string {
  const untrackedCount = entries.filter(isUntracked).length;
  const [first] = entries;
  const changes = scope === 'unstaged' ? 'All unstaged changes' : 'All uncommitted changes';
  if (entries.length === 1) {
    return untrackedCount
      ? `“${first!.relativePath}” is untracked and will be permanently deleted.`
      : `${changes} to “${first!.relativePath}” will be permanently discarded.`;
  }
  // For five entries with two untracked in the unstaged scope: “All unstaged changes to 5 files
  // will be permanently discarded, including 2 untracked files that will be deleted.”
  const untracked = untrackedCount
    ? `, including ${untrackedCount} untracked ${untrackedCount === 1 ? 'file' : 'files'} that will be deleted`
    : '';
  return `${changes} to ${entries.length} files will be permanently discarded${untracked}.`;
}

/** What else there is to know before. */
function discardNotes(discard: Discard, hasMoreSteps = false): string[] {
  const { entries, scope, repositories, ending } = discard;
  const notes: string[] = [];
  // In the unstaged scope the staged part survives, so the warning would be wrong there.
  if (scope !== 'unstaged' && partlyStagedEntries(entries).length > 0) {
    notes.push('This takes what is staged and what isn’t. Under “Unstaged”, what is staged stays.');
  }
  if (ending) {
    const name = ending === 'am' ? 'applying of patches' : ending;
    const isBranchMoved = ending === 'rebase' || ending === 'am';
    // Whether more steps remain matters only where the branch does not go back. A cherry-pick with
    // more to come reads “This also ends the cherry-pick that is under way, and leaves out the
    // commits that would follow.”
    const effect = isBranchMoved
      ? ': the branch goes back to what it was before'
      : hasMoreSteps
        ? ', and leaves out the commits that would follow'
        : '';
    notes.push(`This also ends the ${name} that is under way${effect}.`);
  }
  if (repositories.length === 1) notes.push(`“${repositories[0]}” is a repository of its own and stays.`);
  if (repositories.length > 1) {
    notes.push(
      `${repositories.length} folders are repositories of their own and stay: ${repositories.join(', ')}`,
    );
  }
  return notes;
}
