// What the main process answers of the gallery's workspaces. Each root has a state of its own, which the page changes.
import type { BackgroundTaskSummary } from '../../src/protocol/workspace/backgroundTasks.ts';
import type { GitChangeEntry, GitChangesSnapshot, GitWorktree } from '../../src/protocol/workspace/git.ts';
import type { RemoteState } from '../../src/protocol/bridge/remote.ts';
import { switchGitBranch } from '../../src/core/workspace/git/gitActions.ts';
import { getGitChanges } from '../../src/core/workspace/git/gitChanges.ts';
import type { Platform } from '../../src/platform/platform.ts';

/**
 * FULL and BUSY have made-up snapshots below, PLAIN is answered as a folder without a repository,
 * and other roots reach the real Git functions.
 */
const FULL = '/home/me/harbour';
const PLAIN = '/home/me/notes';
/** Has a long history of everything. */
const BUSY = '/home/me/harbour-worktrees/uploads/harbour';

/**
 * Each entry is spread last, so the detached one replaces the default `detached: false`. `current`
 * compares whole paths, so a root that is not in the list leaves no worktree current.
 */
const worktrees = (currentRoot: string): GitWorktree[] =>
  [
    { path: FULL, branch: 'main' },
    { path: BUSY, branch: 'uploads/resume-after-a-lost-connection-without-starting-over' },
    { path: '/home/me/harbour-worktrees/import/harbour', branch: 'nightly-import' },
    { path: '/home/me/harbour-worktrees/bisect', branch: '', detached: true },
  ].map(worktree => ({
    detached: false,
    head: '4f2a91c07be3d5568a1e0c2b7d94f6a3e8b1c05d',
    locked: false,
    current: worktree.path === currentRoot,
    ...worktree,
  }));

/**
 * A branch is marked current only if `currentBranch` equals one of these names exactly.
 * `entryCount` may be 0, which gives a repository without changes.
 */
function changes(currentBranch: string, entryCount: number): GitChangesSnapshot {
  const names = [
    'release/2.4',
    'nightly-import',
    'main',
    'feature/x',
    'my-FEATURE',
    'uploads/resume-after-a-lost-connection-without-starting-over',
    ...Array.from({ length: 12 }, (_, index) => `dependabot/npm/package-${index}`),
  ];
  // The index makes each path unique. The blank index status and the "M" agree with `staged:
  // false` and `unstaged: true`, so keep them in step.
  const entry = (index: number): GitChangeEntry => ({
    relativePath: `src/file-${index}.ts`,
    indexStatus: ' ',
    workTreeStatus: 'M',
    status: 'Modified',
    staged: false,
    unstaged: true,
    stagedStats: { additions: 0, deletions: 0 },
    unstagedStats: { additions: 12, deletions: 3 },
  });
  return {
    isRepository: true,
    currentBranch,
    defaultBranch: 'main',
    branches: names.map(name => ({ name, current: name === currentBranch })),
    entries: Array.from({ length: entryCount }, (_, index) => entry(index)),
  };
}

/**
 * Its keys also decide which roots switch branches here rather than in real Git.
 */
const snapshots = new Map([
  [FULL, changes('main', 0)],
  [BUSY, changes('uploads/resume-after-a-lost-connection-without-starting-over', 1234)],
]);

/**
 * Read once, when the module loads, so that all times derived from it keep their distances however
 * late they are asked for.
 */
const started = Date.now();
const ago = (seconds: number) => new Date(started - seconds * 1000).toISOString();
/**
 * Higher ids are older: task 2 starts 720 seconds before `started` and ends 620 before it, so it
 * ran for 100. `fields` comes last and can replace any of this.
 */
const task = (id: number, fields: Partial<BackgroundTaskSummary>): BackgroundTaskSummary => ({
  taskId: String(id),
  sessionId: 'busy',
  command: 'npm test -- upload',
  startedAt: ago(600 + id * 60),
  status: 'completed',
  endedAt: ago(500 + id * 60),
  exitCode: 0,
  outputFilePath: '',
  lastLine: '',
  ...fields,
});
/**
 * The undefined values must be spelled out: spread over the defaults of `task`, they clear its end
 * time and its exit code 0, which would otherwise stay on a running task.
 */
const running = { status: 'running', endedAt: undefined, exitCode: undefined } as const;
/**
 * These objects are shared and changed in place when a task is stopped, so later listings show the
 * new state.
 */
const tasks = [
  task(0, { ...running, description: 'Development server', lastLine: '  ➜  Local: http://localhost:5173/' }),
  task(1, { ...running, command: 'cargo watch --exec "test --all-features"', startedAt: ago(42) }),
  task(2, { description: 'Run the upload tests' }),
  task(3, { exitCode: 2 }),
  task(4, { description: 'Build the documentation', exitCode: 137 }),
  ...Array.from({ length: 5 }, (_, index) =>
    task(5 + index, { description: `Nightly import, part ${index}` }),
  ),
];

/**
 * Starts connected; once "off" has made it null, nothing here connects it again until the module
 * is loaded anew.
 */
let remote: RemoteState | null = { status: 'connected', link: 'https://dashboard.test/c/busy' };

export function answerForWorkspaces(channels: Platform['channels']) {
  channels.handle('desktop:get-git-changes', (_from, { workspaceRoot }) => {
    if (workspaceRoot === PLAIN) return { isRepository: false, branches: [], entries: [] };
    return snapshots.get(workspaceRoot) ?? getGitChanges(workspaceRoot);
  });
  channels.handle('desktop:list-git-worktrees', (_from, { workspaceRoot }) =>
    workspaceRoot === PLAIN ? [] : worktrees(workspaceRoot),
  );
  // The refusal of "feature/x" comes before the snapshot is replaced, so a failed switch leaves
  // the old state. A successful one starts with no entries: BUSY loses its 1234 changes.
  channels.handle('desktop:switch-git-branch', async (_from, { workspaceRoot, branch }) => {
    if (!snapshots.has(workspaceRoot)) return switchGitBranch(workspaceRoot, branch);
    await new Promise(resolve => setTimeout(resolve, 300));
    if (branch === 'feature/x') throw new Error('fatal: the branch is being rebased');
    snapshots.set(workspaceRoot, changes(branch, 0));
    return snapshots.get(workspaceRoot);
  });
  channels.handle('desktop:watch-workspace', () => ({ watchId: 'gallery' }));
  channels.handle('desktop:unwatch-workspace', () => ({ ok: true }));
  channels.handle('desktop:list-background-tasks', (_from, { sessionId }) =>
    sessionId === 'busy' ? tasks : [],
  );
  // An unknown id writes to a throwaway object and answers `ok: false`; the page is notified
  // either way. A known one changes before the notice goes out, so a page that lists again sees it
  // stopped.
  channels.handle('desktop:stop-background-task', ({ page }, { taskId }) => {
    const stopped = tasks.find(each => each.taskId === taskId);
    Object.assign(stopped ?? {}, { status: 'completed', endedAt: ago(0), exitCode: 130 });
    page.send('desktop:background-tasks-changed');
    return { ok: stopped !== undefined };
  });
  // The action is applied first, so the answer to "off" is already null.
  channels.handle('desktop:remote-control', (_from, id, action) => {
    if (action === 'off') remote = null;
    return id === 'busy' ? remote : null;
  });
  channels.handle('desktop:update-state', () => ({ status: 'ready', version: '2.4.1' }));
  // Installs nothing: it resolves without a value after half a second.
  channels.handle('desktop:install-update', () => new Promise(resolve => setTimeout(resolve, 500)));
  channels.handle('desktop:window-chrome', (_from, colours) => console.log('chrome', colours));
  channels.handle('desktop:window-menu', async ({ page }, { index }) => {
    console.log(`menu ${index}`);
    await new Promise(resolve => setTimeout(resolve, 300));
    // As if the user had chosen it in "Help".
    if (index === 4) page.send('desktop:menu-action', 'about');
  });
}
