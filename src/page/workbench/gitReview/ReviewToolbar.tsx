/*
 * Draws the bar from which a review is steered: its scope, the branch, syncing, the file list,
 * refreshing and discarding. It reads the snapshot, the scope and the marks of running work from
 * `state`, and passes what is chosen on to `review` or, for the file list, to the parent. The four
 * menus share one menu state, whose target tells which of them is open, so two are never drawn
 * together. The sync menu alone works from a copy of the snapshot taken at the click, and
 * `syncItems` turns that copy into its entries.
 */
import { useState } from 'react';
import {
  ArrowDown,
  ArrowUp,
  ArrowUpDown,
  CloudUpload,
  Ellipsis,
  GitBranch,
  PanelRight,
  RefreshCw,
  Square,
  Undo2,
} from 'lucide-react';
import type { GitChangesSnapshot, GitSyncAction } from '../../../protocol/workspace/git.ts';
import { BranchSearch } from '../../kit/controls/BranchSearch.tsx';
import { IconButton } from '../../kit/controls/Button.tsx';
import { DiffStats } from '../../kit/controls/DiffStats.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { PickerButton } from '../../kit/controls/PickerButton.tsx';
import { MenuItem, MenuRadioItem, PopupMenu } from '../../kit/overlays/PopupMenu.tsx';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import { RevealedName } from '../../kit/text/RevealedName.tsx';
import { totalStats } from '../../kit/controls/totalStats.ts';
import { useContextMenu } from '../../kit/overlays/useContextMenu.ts';
import { branchDetail, orderedBranches, syncLabel } from './branches.ts';
import { blockReason, type GitReview, type GitReviewHost, type GitReviewState } from './GitReview.ts';
import { reviewedFiles, SCOPE_LABELS, SCOPES, type ReviewedFile } from './reviewedFiles.ts';
import './ReviewToolbar.css';

/**
 * Handed to the branch search as its page size; the whole ordered list of branches is passed along
 * with it.
 */
const BRANCHES_SHOWN = 50;

/**
 * The toolbar owns no review data: besides the menu state, it keeps just the snapshot that the
 * sync menu was opened with.
 */
interface ReviewToolbarProps {
  review: GitReview;
  state: GitReviewState;
  /**
   * These two flags decide whether branches can be switched and whether pulling is offered, and
   * they give the pull entry its wording.
   */
  host: Pick<GitReviewHost, 'agentRunning' | 'hasUnsavedEditorChanges'>;
  /** Those of the scope. */
  files: readonly ReviewedFile[];
  /**
   * Kept by the parent; here it sets the pressed look and the name of the button, and
   * `onToggleFiles` asks for the change.
   */
  areFilesVisible: boolean;
  onToggleFiles(): void;
}

export function ReviewToolbar(props: ReviewToolbarProps) {
  const { review, state, host, files, areFilesVisible, onToggleFiles } = props;
  const { snapshot, scope, recentBranches, busy } = state;
  // One state for all four menus: the target names the open one, and each button compares itself
  // with it for `aria-expanded`.
  const menu = useContextMenu<'scope' | 'branch' | 'sync' | 'more'>();
  const opened = menu.state?.target;
  /** As its menu was opened: with another branch, the items would change under the mouse. */
  const [toSync, setToSync] = useState(snapshot);
  // An empty string means that nothing stands in the way. Any other text disables the branch
  // button and becomes its tooltip, so the user can read why.
  const blocked = blockReason(host);
  // Undefined while there is no snapshot as well as for a branch that tracks nothing. The sync
  // button therefore checks `isRepository` separately before it offers to publish.
  const upstream = snapshot?.upstreamBranch;
  // Counts the files of the chosen scope, so an empty scope has nothing to discard even if another
  // scope has changes. The button is marked with `aria-disabled`, which doesn't stop clicks, so
  // its handler has to check this again.
  const canDiscard = files.length > 0 && !busy.has('discarding');
  /** For what a menu's entry does: the menu is gone then. */
  const choose = (action: () => unknown) => () => {
    // The menu closes first, so it doesn't stay open while a slow action runs. What the action
    // returns is not waited for.
    menu.close();
    void action();
  };

  // While a sync runs, its button is disabled and a Stop button appears next to it; switching a
  // branch shows a spinner too, but has no Stop. In the branch menu the function made by `choose`
  // is called at once, because the branch is known only when the search reports it, whereas the
  // other menus pass that function on as their click handler.
  return (
    <div className="review-toolbar">
      <PickerButton
        title="Which changes to review"
        aria-expanded={opened === 'scope'}
        onClick={event => menu.open(event, 'scope', 'element')}
      >
        <span className="picker-label">{SCOPE_LABELS[scope]}</span>
      </PickerButton>
      <DiffStats stats={totalOf(files)} />
      <PickerButton
        className="review-branch"
        title={blocked || (upstream ? `Current branch · tracking ${upstream}` : 'Current branch')}
        aria-haspopup="dialog"
        aria-expanded={opened === 'branch'}
        disabled={blocked !== '' || busy.has('switching')}
        onClick={event => menu.open(event, 'branch', 'element')}
      >
        {busy.has('switching') ? <Spinner /> : <Icon of={GitBranch} size={14} />}
        <span className="picker-label">
          <RevealedName name={snapshot?.currentBranch ?? 'Detached HEAD'} />
        </span>
      </PickerButton>
      {snapshot?.isRepository && (
        <PickerButton
          className="review-sync"
          title={
            upstream
              ? `Push, pull or fetch · tracking ${upstream}`
              : 'Publish this branch · it has no upstream yet'
          }
          aria-expanded={opened === 'sync'}
          disabled={busy.has('syncing')}
          onClick={event => {
            // Has to be renewed at each click: the initial value dates from the first render, when
            // there may have been no snapshot, and the menu isn't drawn without one. The branch
            // name passed to `review.sync` comes from this copy too, so the action names the
            // branch that the entries were shown for.
            setToSync(snapshot);
            menu.open(event, 'sync', 'element');
          }}
        >
          {busy.has('syncing') ? <Spinner /> : <Icon of={upstream ? ArrowUpDown : CloudUpload} size={14} />}
          <span className="picker-label">{syncLabel(snapshot)}</span>
        </PickerButton>
      )}
      {busy.has('syncing') && (
        <IconButton name="Stop" className="review-stop" onClick={() => review.stop('sync')}>
          <Icon of={Square} />
        </IconButton>
      )}
      <div className="review-toolbar-end">
        <IconButton
          name={areFilesVisible ? 'Hide changed files' : 'Show changed files'}
          aria-pressed={areFilesVisible}
          onClick={onToggleFiles}
        >
          <Icon of={PanelRight} />
        </IconButton>
        <IconButton
          name="Refresh changes"
          pending={busy.has('loading')}
          onClick={() => void review.load({ isForced: true })}
        >
          <Icon of={RefreshCw} />
        </IconButton>
        <IconButton
          name="More actions"
          aria-haspopup="menu"
          aria-expanded={opened === 'more'}
          // Whoever has just discarded everything by keyboard is still here.
          aria-disabled={!canDiscard || undefined}
          onClick={event => canDiscard && menu.open(event, 'more', 'element')}
        >
          <Icon of={Ellipsis} />
        </IconButton>
      </div>

      {menu.state && opened === 'branch' && (
        <PopupMenu {...menu.state} role="dialog" width={360} label="Switch branch" onDismiss={menu.close}>
          <div className="branch-menu">
            <BranchSearch
              key={snapshot?.repositoryRoot}
              branches={snapshot ? orderedBranches(snapshot, recentBranches) : []}
              currentBranch={snapshot?.currentBranch}
              pageSize={BRANCHES_SHOWN}
              detailOf={branch => branchDetail(branch, snapshot?.defaultBranch, recentBranches)}
              onSelect={branch => choose(() => review.switchBranch(branch))()}
            />
          </div>
        </PopupMenu>
      )}
      {menu.state && opened === 'scope' && (
        <PopupMenu {...menu.state} label="Review scope" onDismiss={menu.close}>
          {SCOPES.map(each => (
            <MenuRadioItem
              key={each}
              selected={each === scope}
              label={
                <span className="review-scope">
                  {SCOPE_LABELS[each]}
                  <DiffStats stats={totalOf(reviewedFiles(snapshot?.entries ?? [], each))} compact />
                </span>
              }
              onClick={choose(() => review.setScope(each))}
            />
          ))}
        </PopupMenu>
      )}
      {menu.state && toSync && opened === 'sync' && (
        <PopupMenu {...menu.state} label="Branch actions" onDismiss={menu.close}>
          {syncItems(toSync, host).map(({ action, icon, label, disabled }) => (
            <MenuItem
              key={action}
              icon={<Icon of={icon} />}
              label={label}
              disabled={disabled || busy.has('syncing')}
              onClick={choose(() => review.sync(action, toSync.currentBranch ?? ''))}
            />
          ))}
        </PopupMenu>
      )}
      {menu.state && opened === 'more' && (
        <PopupMenu {...menu.state} label="Changes actions" onDismiss={menu.close}>
          <MenuItem
            danger
            icon={<Icon of={Undo2} />}
            label={`Discard all changes${files.length > 0 ? ` (${files.length})` : ''}`}
            onClick={choose(() => review.askToDiscard(files.map(({ entry }) => entry)))}
          />
        </PopupMenu>
      )}
    </div>
  );
}

/**
 * Used for the scope on display and, in the scope menu, for every scope, whose files are worked
 * out anew from the same entries.
 */
const totalOf = (files: readonly ReviewedFile[]) => totalStats(files.map(({ stats }) => stats));

/**
 * Builds the entries from the snapshot kept at the click, but from the current `host`, so pulling
 * can become disabled while the menu is open. Counts that are missing are taken as 0. The caller
 * also disables all entries while a sync runs.
 */
function syncItems(
  { ahead = 0, behind = 0, upstreamBranch: upstream }: GitChangesSnapshot,
  host: ReviewToolbarProps['host'],
): { action: GitSyncAction; icon: typeof ArrowUp; label: string; disabled?: boolean }[] {
  // Gives “Push” for 0, “Push 1 commit” for 1 and “Push 3 commits” for 3.
  const withCommits = (verb: string, count: number) =>
    count > 0 ? `${verb} ${count} ${count === 1 ? 'commit' : 'commits'}` : verb;
  // The first reason that applies wins: without an upstream the label is plain, a running agent
  // comes before unsaved files, and the number of commits shows only when neither is in the way.
  // With `behind` at 2 and nothing in the way it reads “Pull 2 commits”.
  const pullLabel = !upstream
    ? 'Pull'
    : host.agentRunning
      ? 'Pull (agent is running)'
      : host.hasUnsavedEditorChanges
        ? 'Pull (save open files first)'
        : withCommits('Pull', behind);
  // Push and publish exclude each other, so there are three entries either way and their actions
  // differ, as they must to serve as React keys. Fetch has no condition of its own and stays
  // available without an upstream or while pulling is blocked.
  return [
    upstream
      ? { action: 'push', icon: ArrowUp, label: withCommits('Push', ahead) }
      : { action: 'publish', icon: CloudUpload, label: 'Publish branch' },
    { action: 'pull', icon: ArrowDown, label: pullLabel, disabled: !upstream || blockReason(host) !== '' },
    { action: 'fetch', icon: RefreshCw, label: 'Fetch' },
  ];
}
