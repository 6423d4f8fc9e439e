import type { OrvanteelDesktop, OrvanteelWindow } from '../../../protocol/bridge/desktopApi.ts';
import {
  commitMessageKey,
  isConflict,
  keyOfEntry,
  nestedRepositories,
  operationEndedBy,
  stagedEntries,
  type GitActionResult,
  type GitChangeEntry,
  type GitChangesSnapshot,
  type GitDiffScope,
  type GitFileDiff,
  type GitIndexAction,
  type GitOperation,
  type GitSyncAction,
} from '../../../protocol/workspace/git.ts';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { LatestRequest } from '../../kit/requests/LatestRequest.ts';
import { remember } from '../../kit/storage/remember.ts';
import { nameInWords } from '../../kit/text/revealHidden.ts';
import { shareUnchanged } from '../../state/data/shareUnchanged.ts';
import { Store } from '../../state/store/store.ts';
import { readRecentBranches, rememberRecentBranch } from './branches.ts';
import { isInScope } from './reviewedFiles.ts';

type Activity =
  'loading' | 'initializing' | 'switching' | 'indexing' | 'discarding' | 'committing' | 'syncing';

/** What the user is asked about before changes are thrown away. */
export interface Discard {
  entries: GitChangeEntry[];
  scope: GitDiffScope;
  /** Folders that stay, though they were among the chosen ones. */
  repositories: string[];
  /** What ends with it. */
  ending?: GitOperation;
}

export interface GitReviewState {
  /** Null until the repository has been read. */
  snapshot: GitChangesSnapshot | null;
  scope: GitDiffScope;
  /** Of the entry whose changes are shown. */
  selectedKey: string | null;
  /** Its changes, null while they are read. */
  fileDiff: GitFileDiff | null;
  recentBranches: readonly string[];
  /** What is going on. */
  busy: ReadonlySet<Activity>;
  /** What went wrong last, except with a commit. */
  error: string;
  commitMessage: string;
  commitError: string;
  commitNotice: string;
  discarding: Discard | null;
}

/** Whoever shows the review. */
export interface GitReviewHost {
  agentRunning: boolean;
  hasUnsavedEditorChanges: boolean;
  /** Of files of which an editor, in any conversation, holds another text. */
  unsavedPaths: readonly string[];
  /** Told of all paths whose files may be other ones now. */
  onFilesDiscarded(relativePaths: string[]): void;
  /** The review waits for it after each switch of the branch and each pull. */
  onWorkingTreeChanged(): Promise<void> | void;
  onRepositoryInitialized(): void;
}

export interface GitReviewServices {
  desktop: Pick<
    OrvanteelDesktop,
    | 'getGitChanges'
    | 'getGitFileDiff'
    | 'initializeGitRepository'
    | 'switchGitBranch'
    | 'updateGitIndex'
    | 'discardGitChanges'
    | 'commitGitChanges'
    | 'syncGitBranch'
  >;
  window: Pick<OrvanteelWindow, 'stopGitWork'>;
  localStorage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
  /** For what the user has written. */
  texts: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;
}

/** Why files couldn't be staged or unstaged. */
interface Refusal {
  paths: string[];
  reason: string;
  /** It is about a conflict that has to be saved first, and holds until then, however much else is written. */
  untilSaved?: true;
}

const NOTICE_MS = 6000;
const STOP_COMMIT_FIRST = 'Stop the commit to take files out of it.';
/** The main process takes no more of them at once. */
const MOST_PATHS = 10_000;

/** Why neither the branch nor the files may change below the user's hands now; empty when they may. */
export function blockReason({
  agentRunning,
  hasUnsavedEditorChanges,
}: Pick<GitReviewHost, 'agentRunning' | 'hasUnsavedEditorChanges'>): string {
  if (agentRunning) return 'Wait for the agent to finish before pulling or changing branches.';
  if (hasUnsavedEditorChanges) {
    return 'Save or discard open editor changes before pulling or changing branches.';
  }
  return '';
}

/**
 * The uncommitted work in a workspace, and what the user does with it. Readings and actions run side by side: a snapshot
 * counts only if nothing has changed the repository since it was asked for.
 */
export class GitReview extends Store<GitReviewState> {
  readonly #workspaceRoot: string;
  readonly #services: GitReviewServices;
  #host: GitReviewHost;
  #isLoading = false;
  #isLoadWanted = false;
  /** Actions that have ended so far, well or not. */
  #actionCount = 0;
  /** Pressed while others were under way. Git changes its index for one at a time. */
  readonly #indexQueue: { action: GitIndexAction; paths: Set<string> }[] = [];
  /** Ends with the last of them, and resolves with whether all went well. */
  #indexWork: Promise<boolean> = Promise.resolve(true);
  /** Each stays to be read while other files are staged, until one of its own is tried again. */
  #refusals: Refusal[] = [];
  /** Stopped while it was still waiting for them. */
  #isCommitCalledOff = false;
  /** Chosen while a commit was running. Git reads the index again after the hooks, so they wait for its end. */
  readonly #stagedNext = new Set<string>();
  #isClosedByHand = false;
  /** The error is about a reading, so the next one may take it away. */
  #isReadingError = false;
  /** What the repository was like when an action failed; empty until that has been read. */
  #failedIn = '';
  readonly #diffRequests = new LatestRequest();
  /** Scope and path that the shown diff was asked for with. */
  #diffKey = '';
  #noticeTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(workspaceRoot: string, host: GitReviewHost, services: GitReviewServices) {
    super({
      snapshot: null,
      scope: 'uncommitted',
      selectedKey: null,
      fileDiff: null,
      recentBranches: [],
      busy: new Set(),
      error: '',
      commitMessage: services.texts.getItem(commitMessageKey(workspaceRoot)) ?? '',
      commitError: '',
      commitNotice: '',
      discarding: null,
    });
    this.#workspaceRoot = workspaceRoot;
    this.#host = host;
    this.#services = services;
  }

  setHost(host: GitReviewHost) {
    this.#host = host;
  }

  /** Something would be lost if it were forgotten now. */
  get isNeeded(): boolean {
    const { busy, commitMessage, error, commitError } = this.get();
    const isActing = [...busy].some(activity => activity !== 'loading');
    return isActing || commitMessage !== '' || commitError !== '' || (error !== '' && !this.#isReadingError);
  }

  // ------------------------------------------------------------ reading

  /** One at a time. Whoever asks meanwhile, or changes the repository, gets another one afterwards. */
  async load({ isForced = false } = {}) {
    if (isForced) this.#clearError();
    if (isForced || !this.get().snapshot) this.#setBusy('loading', true);
    this.#isLoadWanted = true;
    if (this.#isLoading) return;
    this.#isLoading = true;
    while (this.#isLoadWanted) {
      this.#isLoadWanted = false;
      await this.#loadOnce();
    }
    this.#isLoading = false;
    this.#setBusy('loading', false);
  }

  async #loadOnce() {
    const actionCount = this.#actionCount;
    const isOutdated = () => actionCount !== this.#actionCount;
    if (this.#isReadingError) this.#showRefusals();
    try {
      const snapshot = await this.#services.desktop.getGitChanges({ workspaceRoot: this.#workspaceRoot });
      // It may be from before the action: what was just staged would look as if it weren't.
      if (isOutdated()) this.#isLoadWanted = true;
      else this.#apply(snapshot);
    } catch (error) {
      if (isOutdated()) this.#isLoadWanted = true;
      else this.#failReading(invokeErrorMessage(error, 'Failed to read Git changes.'));
    }
  }

  #apply(snapshot: GitChangesSnapshot) {
    const before = this.get().snapshot;
    const root = this.#repositoryRootOf(snapshot);
    const isOther = !before || root !== this.#repositoryRootOf(before);
    this.#forgetOutdatedErrors(snapshot);
    this.set({
      snapshot,
      ...(isOther && { recentBranches: readRecentBranches(this.#services.localStorage, root) }),
    });
    const saved = this.#refusals.filter(each => each.untilSaved && !this.#findUnsavedConflict(each.paths));
    if (saved.length > 0) this.#forgetRefusals(saved.flatMap(({ paths }) => paths));
    this.#keepSelection();
    void this.#loadDiff();
  }

  /** What a remote, a hook or git refused is no longer true once somebody has committed, pulled or resolved something. */
  #forgetOutdatedErrors(snapshot: GitChangesSnapshot) {
    const { error, commitError } = this.get();
    if (!commitError && (!error || this.#isReadingError)) return;
    const state = stateOf(snapshot);
    if (this.#failedIn && this.#failedIn !== state) {
      this.#refusals = [];
      this.set({ commitError: '', ...(!this.#isReadingError && { error: '' }) });
    }
    this.#failedIn = state;
  }

  #repositoryRootOf(snapshot: GitChangesSnapshot | null) {
    return snapshot?.repositoryRoot ?? this.#workspaceRoot;
  }

  #keepSelection() {
    const { snapshot, scope, selectedKey } = this.get();
    if (selectedKey === null && this.#isClosedByHand) return;
    const listed = snapshot?.entries.filter(entry => isInScope(entry, scope)) ?? [];
    if (listed.some(entry => keyOfEntry(entry) === selectedKey)) return;
    // A file that was taken out of the index has another key until it is staged.
    const path = selectedKey?.replace(/^\//, '');
    const next = listed.find(entry => entry.relativePath === path) ?? listed[0];
    this.set({ selectedKey: next ? keyOfEntry(next) : null });
  }

  async #loadDiff() {
    const { snapshot, scope, selectedKey } = this.get();
    const entry = snapshot?.entries.find(each => keyOfEntry(each) === selectedKey);
    if (!entry) {
      this.#diffRequests.cancel();
      this.#diffKey = '';
      this.set({ fileDiff: null });
      return;
    }
    const isLatest = this.#diffRequests.begin();
    // While the agent works, files change all the time. What somebody is reading stays until there is something newer.
    const key = `${scope}:${selectedKey}`;
    if (key !== this.#diffKey) this.set({ fileDiff: null });
    this.#diffKey = key;
    if (this.#isReadingError) this.#showRefusals();
    try {
      const diff = await this.#services.desktop.getGitFileDiff({
        workspaceRoot: this.#workspaceRoot,
        relativePath: entry.relativePath,
        previousPath: entry.previousPath,
        // Together with its other entry, it would count as deleted.
        scope: entry.isTakenOut ? 'unstaged' : scope,
      });
      if (isLatest()) this.set({ fileDiff: shareUnchanged(this.get().fileDiff, diff) });
    } catch (error) {
      if (!isLatest()) return;
      this.set({ fileDiff: null });
      this.#failReading(invokeErrorMessage(error, 'Failed to read the file diff.'));
    }
  }

  // ------------------------------------------------------------ looking around

  readonly setScope = (scope: GitDiffScope) => {
    if (scope === this.get().scope) return;
    this.#isClosedByHand = false;
    this.set({ scope, selectedKey: null });
    this.#keepSelection();
    // Without a file nothing is read, so what went wrong still holds.
    if (this.get().selectedKey !== null) this.#clearError();
    void this.#loadDiff();
  };

  /** Null closes the file that is shown. */
  readonly select = (selectedKey: string | null) => {
    this.#isClosedByHand = selectedKey === null;
    if (selectedKey === this.get().selectedKey) return;
    this.set({ selectedKey });
    if (selectedKey !== null) this.#clearError();
    void this.#loadDiff();
  };

  // ------------------------------------------------------------ actions

  readonly initialize = () =>
    this.#act('initializing', 'Failed to initialize Git repository.', async () => {
      await this.#change(desktop => desktop.initializeGitRepository({ workspaceRoot: this.#workspaceRoot }));
      this.#host.onRepositoryInitialized();
    });

  readonly switchBranch = async (branch: string) => {
    if (branch === this.get().snapshot?.currentBranch || blockReason(this.#host)) return;
    await this.#act('switching', `Failed to switch to ${branch}.`, async () => {
      await this.#change(desktop => desktop.switchGitBranch({ workspaceRoot: this.#workspaceRoot, branch }));
      await this.#host.onWorkingTreeChanged();
      const root = this.#repositoryRootOf(this.get().snapshot);
      this.set({ recentBranches: rememberRecentBranch(this.#services.localStorage, root, branch) });
    });
  };

  readonly updateIndex = (action: GitIndexAction, paths: string[]) => {
    if (paths.length === 0) return;
    const unsaved = action === 'stage' && this.#findUnsavedConflict(paths);
    if (unsaved) {
      // The marks of the conflict may still stand on the disk. Saving leads to a reading, which takes the sentence away.
      this.#forgetRefusals(paths);
      const reason = `Save “${unsaved}” before you mark it as resolved.`;
      return this.#refuse({ paths: [unsaved], reason, untilSaved: true });
    }
    const { busy } = this.get();
    if (busy.has('committing')) {
      if (action === 'unstage') return this.set({ commitError: STOP_COMMIT_FIRST });
      for (const path of paths) this.#stagedNext.add(path);
      return this.#showNotice('Staged after this commit.');
    }
    this.#forgetRefusals(paths);
    const last = this.#indexQueue.at(-1);
    if (last?.action === action) for (const path of paths) last.paths.add(path);
    else this.#indexQueue.push({ action, paths: new Set(paths) });
    if (!busy.has('indexing')) this.#indexWork = this.#workOffIndexQueue();
  };

  async #workOffIndexQueue(): Promise<boolean> {
    this.#setBusy('indexing', true);
    let areAllDone = true;
    for (let next; (next = this.#indexQueue.shift());) {
      const { action } = next;
      const paths = [...next.paths];
      try {
        await this.#changeFiles(
          paths,
          (desktop, relativePaths, rest) => desktop.updateGitIndex({ ...rest, relativePaths, action }),
          { goesOn: true },
        );
      } catch (error) {
        areAllDone = false;
        this.#refuse({ paths, reason: invokeErrorMessage(error, `Failed to ${action} files.`) });
      }
    }
    this.#setBusy('indexing', false);
    return areAllDone;
  }

  #refuse(refusal: Refusal) {
    this.#noteFailure();
    this.#showRefusals([...this.#refusals, refusal]);
  }

  #forgetRefusals(paths: string[]) {
    const tried = new Set(paths);
    this.#showRefusals(this.#refusals.filter(refusal => !refusal.paths.some(path => tried.has(path))));
  }

  /** In place of any other error. */
  #showRefusals(refusals = this.#refusals) {
    this.#isReadingError = false;
    this.#refusals = refusals;
    this.set({ error: [...new Set(refusals.map(({ reason }) => reason))].join('\n') });
  }

  #findUnsavedConflict(paths: string[]): string | undefined {
    const conflicts = this.get().snapshot?.entries.filter(isConflict) ?? [];
    return pathsOf(conflicts).find(path => paths.includes(path) && this.#host.unsavedPaths.includes(path));
  }

  readonly askToDiscard = (chosen: GitChangeEntry[]) => {
    if (this.get().busy.has('committing')) return this.set({ commitError: STOP_COMMIT_FIRST });
    // From now on it is about this discard, and is shown with the question.
    this.#clearError();
    const { snapshot, scope } = this.get();
    const folderByPath = nestedRepositories(snapshot?.entries ?? []);
    const entries = chosen.filter(entry => !folderByPath.has(entry.relativePath));
    const repositories = [
      ...new Set(chosen.flatMap(({ relativePath }) => folderByPath.get(relativePath) ?? [])),
    ];
    if (entries.length === 0) {
      const error = `“${repositories[0]}” is a repository of its own and stays. You can delete its folder in the file tree.`;
      return this.set({ error });
    }
    const ending = snapshot ? operationEndedBy(entries, snapshot, scope) : undefined;
    this.set({ discarding: { entries, scope, repositories, ending } });
  };
  readonly cancelDiscard = () => this.set({ discarding: null });

  readonly discard = async () => {
    const { discarding } = this.get();
    if (!discarding) return;
    const { entries, scope, ending } = discarding;
    const paths = pathsOf(entries);
    const failure =
      paths.length === 1
        ? `Failed to discard changes to ${paths[0]}.`
        : 'Failed to discard the selected changes.';
    await this.#act('discarding', failure, async () => {
      await this.#indexWork;
      // Of the two entries that a file can have, the one is no longer the same once the other is discarded.
      await this.#changeFiles([...new Set(paths)], (desktop, part, rest) => {
        const together = new Set(part);
        const chosen = entries.filter(({ relativePath }) => together.has(relativePath));
        return desktop.discardGitChanges({
          ...rest,
          relativePaths: pathsOf(chosen.filter(entry => !entry.isTakenOut)),
          takenOutPaths: pathsOf(chosen.filter(entry => entry.isTakenOut)),
          scope,
          ...(!rest.hasMore && ending && { ending }),
        });
      });
      this.#host.onFilesDiscarded([...paths, ...entries.flatMap(({ previousPath }) => previousPath ?? [])]);
      this.set({ discarding: null });
      if (ending) await this.#host.onWorkingTreeChanged();
    });
  };

  /** Kept until it is committed, also when the window closes first. */
  readonly setCommitMessage = (commitMessage: string) => {
    remember(this.#services.texts, commitMessageKey(this.#workspaceRoot), commitMessage || null);
    this.set({ commitMessage });
  };

  readonly commit = async () => {
    const { commitMessage: message, busy } = this.get();
    const branch = this.#shownBranch;
    if (!message.trim() || busy.has('committing')) return;
    this.#setBusy('committing', true);
    this.set({ commitError: '' });
    this.#showNotice('');
    let [notice, commitError] = ['', ''];
    try {
      const { operation } = this.get().snapshot ?? {};
      // What is being staged belongs to the commit, and makes it one of these files only. Resolved to one's own side, a merge has
      // nothing staged, and other changes are no part of it.
      const stageAll = !busy.has('indexing') && !this.#hasStagedEntry() && operation !== 'merge';
      const listedPaths = (this.get().snapshot?.entries ?? []).flatMap(entry =>
        entry.previousPath ? [entry.relativePath, entry.previousPath] : entry.relativePath,
      );
      this.#isCommitCalledOff = false;
      if (busy.has('indexing') && !(await this.#indexWork)) return;
      if (this.#isCommitCalledOff) {
        commitError = 'The commit was stopped.';
        return;
      }
      const result = await this.#change(
        desktop =>
          desktop.commitGitChanges({
            workspaceRoot: this.#workspaceRoot,
            message,
            branch,
            stageAll,
            ...(stageAll && { listedPaths }),
          }),
        answer => answer.changes,
      );
      if (result.ok) {
        this.setCommitMessage('');
        notice = commitNotice(result);
      } else {
        this.#noteFailure(result.changes);
        commitError = result.error || 'Failed to commit.';
      }
    } catch (error) {
      this.#noteFailure();
      commitError = invokeErrorMessage(error, 'Failed to commit.');
    } finally {
      this.#setBusy('committing', false);
      this.set({ commitError });
      this.#showNotice(notice);
      const stagedNext = [...this.#stagedNext];
      this.#stagedNext.clear();
      // Of a commit that was refused, they would be a part the next time.
      if (notice) this.updateIndex('stage', stagedNext);
    }
  };

  readonly sync = async (action: GitSyncAction, branch = this.#shownBranch) => {
    if (action === 'pull' && blockReason(this.#host)) return;
    const failure = `Failed to ${action}.`;
    await this.#act('syncing', failure, async () => {
      const result = await this.#change(
        desktop => desktop.syncGitBranch({ workspaceRoot: this.#workspaceRoot, action, branch }),
        answer => answer.changes,
      );
      if (!result.ok) throw new SyncError(result.error || failure, result.changes);
      if (action === 'pull') await this.#host.onWorkingTreeChanged();
    });
  };

  /** What it does is told by the commit or the sync itself, which may have come too far. */
  readonly stop = (work: 'commit' | 'sync') => {
    if (work === 'commit' && this.get().busy.has('indexing')) this.#isCommitCalledOff = true;
    this.#services.window.stopGitWork({ workspaceRoot: this.#workspaceRoot, work }).catch(error => {
      this.set({ error: invokeErrorMessage(error, `The ${work} could not be stopped.`) });
    });
  };

  /** Resolves with whether it went well; false also when the same is going on already. */
  async #act(activity: Activity, failure: string, work: () => Promise<void>): Promise<boolean> {
    if (this.get().busy.has(activity)) return false;
    this.#setBusy(activity, true);
    this.#clearError();
    try {
      await work();
      return true;
    } catch (error) {
      this.#isReadingError = false;
      this.#noteFailure(error instanceof SyncError ? error.changes : undefined);
      this.set({ error: invokeErrorMessage(error, failure) });
      return false;
    } finally {
      this.#setBusy(activity, false);
    }
  }

  /** Sends a request that changes the repository, and shows the state that it answers. */
  async #change<Answer>(
    request: (desktop: GitReviewServices['desktop']) => Promise<Answer>,
    snapshotOf = (answer: Answer) => answer as GitChangesSnapshot | undefined,
  ): Promise<Answer> {
    const actionCount = this.#actionCount;
    let answer: Answer;
    try {
      answer = await request(this.#services.desktop);
    } catch (error) {
      this.#actionCount++;
      // A part of it may be done.
      void this.load();
      throw error;
    }
    this.#actionCount++;
    const snapshot = snapshotOf(answer);
    if (snapshot && this.#actionCount === actionCount + 1) this.#apply(snapshot);
    // Another action has ended meanwhile, and this one may not know of it.
    else void this.load();
    return answer;
  }

  async #changeFiles(
    paths: string[],
    request: (
      desktop: GitReviewServices['desktop'],
      part: string[],
      rest: { workspaceRoot: string; hasMore: boolean },
    ) => Promise<GitChangesSnapshot>,
    /** A part that fails doesn’t keep the others back, and is told of at the end. */
    { goesOn = false } = {},
  ) {
    const failures: unknown[] = [];
    await this.#change(async desktop => {
      for (let start = 0; ; start += MOST_PATHS) {
        const end = start + MOST_PATHS;
        const hasMore = end < paths.length;
        const rest = { workspaceRoot: this.#workspaceRoot, hasMore };
        try {
          const changes = await request(desktop, paths.slice(start, end), rest);
          if (!hasMore) return changes;
        } catch (error) {
          if (!goesOn || !hasMore) throw error;
          failures.push(error);
        }
      }
    });
    if (failures.length > 0) throw failures[0];
  }

  /** Empty for a detached HEAD. */
  get #shownBranch() {
    return this.get().snapshot?.currentBranch ?? '';
  }

  #hasStagedEntry() {
    return stagedEntries(this.get().snapshot?.entries ?? []).length > 0;
  }

  // ------------------------------------------------------------ telling

  #noteFailure(changes?: GitChangesSnapshot) {
    this.#failedIn = changes ? stateOf(changes) : '';
  }

  /** Until the next reading. */
  #failReading(error: string) {
    this.#isReadingError = true;
    this.set({ error });
  }

  #clearError() {
    this.#isReadingError = false;
    this.#refusals = [];
    this.set({ error: '' });
  }

  /** For some seconds; what is about a running commit holds until that ends. */
  #showNotice(commitNotice: string) {
    clearTimeout(this.#noticeTimer);
    this.set({ commitNotice });
    if (!commitNotice || this.get().busy.has('committing')) return;
    this.#noticeTimer = setTimeout(() => this.set({ commitNotice: '' }), NOTICE_MS);
  }

  #setBusy(activity: Activity, isBusy: boolean) {
    if (this.get().busy.has(activity) === isBusy) return;
    const busy = new Set(this.get().busy);
    if (isBusy) busy.add(activity);
    else busy.delete(activity);
    this.set({ busy });
  }
}

function commitNotice({ hash, subject, missingOn, changedSince }: GitActionResult): string {
  const lines = [subject ? `${hash} · ${subject}` : 'Committed.'];
  if (missingOn)
    lines.push(`It isn’t on “${nameInWords(missingOn)}”: another branch was checked out meanwhile.`);
  const files = changedSince === 1 ? '1 file' : `${changedSince} files`;
  if (changedSince) lines.push(`What has changed in ${files} meanwhile isn’t in the commit.`);
  return lines.join('\n');
}

const pathsOf = (entries: GitChangeEntry[]) => entries.map(({ relativePath }) => relativePath);

class SyncError extends Error {
  readonly changes: GitChangesSnapshot | undefined;

  constructor(message: string, changes: GitChangesSnapshot | undefined) {
    super(message);
    this.changes = changes;
  }
}

/** Changes with commits, branches and conflicts, but not with each edit. */
function stateOf(snapshot: GitChangesSnapshot): string {
  const { currentBranch, upstreamBranch, ahead, behind, operation, branches, entries } = snapshot;
  const lastCommit = branches.find(({ current }) => current)?.updatedAt;
  const hasConflicts = entries.some(isConflict);
  return JSON.stringify([
    currentBranch,
    upstreamBranch,
    ahead,
    behind,
    operation,
    lastCommit,
    hasConflicts,
    entries.length > 0,
  ]);
}
