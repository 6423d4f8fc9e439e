import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { GitActionResult, GitChangesSnapshot, GitSyncAction } from '../../../protocol/workspace/git.ts';
import { withoutLineEnd } from '../../tools/consent/lookingGit.ts';
import { inFileOrder } from '../../storage/files/fileOrder.ts';
import { runGit, wordsOf, type GitRunResult } from '../runGit.ts';
import { NO_PASSWORD } from '../syncingGit.ts';
import { tryFiltersOf } from './filteredFiles.ts';
import { changesAfterwards, findSwitch, readHead } from './gitActions.ts';
import { findCurrentBranch } from './gitChanges.ts';
import { findSubmodules, findSubmodulesToKeep, updateSubmodules } from './gitIndex.ts';
import { findRepositoryRoot } from './gitRepository.ts';
import { findInTheWay } from './sparseCheckout.ts';

export async function syncGitBranch(
  workspaceRoot: string,
  action: GitSyncAction,
  signal?: AbortSignal,
  /** That it is about, empty for a detached HEAD. */
  branch?: string,
): Promise<GitActionResult> {
  const root = await findRepositoryRoot(workspaceRoot);
  const switched = action !== 'fetch' && (await findSwitch(root, branch));
  if (switched) return { ok: false, error: switched, ...(await changesAfterwards(workspaceRoot)) };
  const result = await startSync(root, action, branch, signal);
  const after = await changesAfterwards(workspaceRoot);
  if (result.code === 0) return { ok: true, ...after };
  const isShown = branch === undefined || after.changes?.currentBranch === branch;
  const error = syncError(action, result, isShown ? after.changes : undefined, signal);
  return { ok: false, error, ...after };
}

function startSync(
  root: string,
  action: GitSyncAction,
  branch?: string,
  signal?: AbortSignal,
): Promise<GitRunResult> {
  if (action === 'pull') return pull(root, branch, signal);
  if (action === 'publish') return publish(root, branch, signal);
  if (action === 'push') return push(root, branch, signal);
  return fetch(root, signal);
}

/** Also forgets the branches that are gone there. Where the settings have more fetched than those, that would delete the user's
 *  own tags, branches and stashes, so git does only what they say. */
async function fetch(root: string, signal?: AbortSignal): Promise<GitRunResult> {
  const names = String.raw`^(remote\..*\.fetch|(fetch|remote\..*)\.prunetags)$`;
  let settings = '';
  // Git would do it in submodules, too, and in theirs.
  const folders = [root];
  for (const folder of folders) {
    settings += (await runGit(folder, ['config', '--get-regexp', names])).stdout;
    // Where git can't read what there is, it fetches nothing either.
    const paths = await findSubmodules(folder).catch(() => []);
    const submodules = [...paths].map(path => join(folder, path));
    // An empty folder would stand for the repository around it.
    folders.push(...submodules.filter(submodule => existsSync(join(submodule, '.git'))));
  }
  // What begins with "^" is left out.
  const isHarmless = (setting: string) => /:refs\/remotes\/| \^| (false|no|off|0)$/.test(setting);
  const prunes = settings !== '' && settings.trimEnd().split('\n').every(isHarmless);
  return runGit(root, ['fetch', ...(prunes ? ['--prune'] : [])], 'sync', { signal });
}

function syncError(
  action: GitSyncAction,
  result: GitRunResult,
  changes: GitChangesSnapshot | undefined,
  signal?: AbortSignal,
): string {
  if (signal?.aborted) return `The ${action} was stopped.`;
  const words = wordsOf(result) || `Failed to ${action}.`;
  if (NO_PASSWORD.test(words)) {
    return `${words}\nGit has no password stored for it. Sign in once with “git fetch” in a terminal, or set up a credential helper.`;
  }
  if (action === 'pull' && changes?.ahead && changes.behind) {
    const { currentBranch, upstreamBranch } = changes;
    return `“${currentBranch}” and “${upstreamBranch}” both have commits that the other lacks. Join them with “git merge ${upstreamBranch}” or “git rebase ${upstreamBranch}” in a terminal, then push.`;
  }
  return words;
}

/**
 * Git's own pull lets the new files of others replace ignored ones of the same name; merging can refuse that. The update of
 * the files can't be stopped, only the work with the network before it and a hook after it.
 */
async function pull(root: string, branch?: string, signal?: AbortSignal): Promise<GitRunResult> {
  const upstream = await runGit(root, ['rev-parse', '--verify', '--quiet', '@{upstream}']);
  // Git explains what is missing.
  if (upstream.code !== 0) return runGit(root, ['pull', '--ff-only'], 'sync', { signal });
  const fetched = await runGit(root, ['fetch'], 'sync', { signal });
  if (fetched.code !== 0) return fetched;
  // An agent's edit that is under way would else undo what has just come.
  return inFileOrder(root, async () => {
    if (signal?.aborted) return { ...fetched, code: 1 };
    const recurses = await runGit(root, ['config', '--type=bool', '--get', 'submodule.recurse']);
    if (recurses.stdout.trim() !== 'true') return fastForward(root, branch, signal);
    const changed = await runGit(root, ['diff-files', '--name-only', '--ignore-submodules=dirty', '-z']);
    const own = await findSubmodulesToKeep(root, changed.stdout.split('\0'));
    const merged = await fastForward(root, branch, signal);
    if (merged.code !== 0) return merged;
    // As git's own pull does then. Else the next commit of everything would take them back.
    const others = [...(await findSubmodules(root))].filter(path => !own.has(path));
    return updateSubmodules(root, ['--recursive'], others, 'sync');
  });
}

async function fastForward(root: string, branch?: string, signal?: AbortSignal): Promise<GitRunResult> {
  const target = (await runGit(root, ['rev-parse', '--verify', '--quiet', '@{upstream}'])).stdout.trim();
  // Else nothing comes.
  const isBehind = (await runGit(root, ['merge-base', '--is-ancestor', 'HEAD', target])).code === 0;
  const obstacle = isBehind && (await findInTheWay(root, target));
  if (obstacle) return { stdout: '', stderr: obstacle, code: 1, missing: false };
  const tried = isBehind && (await tryFiltersOf(root, target, signal));
  if (tried && (tried.code !== 0 || signal?.aborted)) return { ...tried, code: 1 };
  // Last, since all of that takes a while.
  const switched = await findSwitch(root, branch);
  if (switched) return { stdout: '', stderr: switched, code: 1, missing: false };
  const isThere = async () => (await readHead(root)) === target;
  const hook = new AbortController();
  let hasEnded = false;
  const stopOnceThere = async () => {
    // Git moves the branch when all files are written, and runs the hook then.
    while (!hasEnded && !(await isThere())) await sleep(100);
    hook.abort();
  };
  const stop = () => void stopOnceThere();
  signal?.addEventListener('abort', stop);
  if (signal?.aborted) stop();
  const args = ['merge', '--ff-only', '--no-overwrite-ignore', '@{upstream}'];
  const merged = await runGit(root, args, 'change', { signal: hook.signal });
  hasEnded = true;
  signal?.removeEventListener('abort', stop);
  return hook.signal.aborted && (await isThere()) ? { ...merged, code: 0 } : merged;
}

/** As git does by itself, but it names the branch, since another may be checked out any moment. Where the settings have more or
 *  others sent, or git refuses and explains why, nothing is named. */
async function push(root: string, branch?: string, signal?: AbortSignal): Promise<GitRunResult> {
  const names = String.raw`^(push\.default|remote\..*\.(push|mirror))$`;
  const settings = (await runGit(root, ['config', '--get-regexp', names])).stdout.split('\n').filter(Boolean);
  const way = settings.every(setting => setting.startsWith('push.default '))
    ? (settings.at(-1)?.split(' ')[1] ?? 'simple')
    : '';
  const ref = `refs/heads/${branch}`;
  const format = '--format=%(push:remotename)%00%(upstream:remotename)%00%(upstream:remoteref)';
  const places = withoutLineEnd((await runGit(root, ['for-each-ref', format, ref])).stdout).split('\0');
  const [remote, upstreamRemote, upstream] = places;
  const isFork = upstream !== '' && remote !== upstreamRemote;
  const target =
    way === 'current' || (way === 'simple' && (isFork || upstream === ref))
      ? ref
      : way === 'upstream' && !isFork && upstream;
  const named = branch && remote && target ? [remote, `${ref}:${target}`] : [];
  return runGit(root, ['push', ...named], 'sync', { signal });
}

/** To where a plain push would go. */
async function publish(root: string, shownBranch?: string, signal?: AbortSignal): Promise<GitRunResult> {
  const refuse = (stderr: string): GitRunResult => ({ stdout: '', stderr, code: 1, missing: false });
  // Another may be checked out any moment.
  const branch = shownBranch ?? (await findCurrentBranch(root));
  if (!branch) return refuse('Detached HEAD has no branch to publish.');
  const ref = `refs/heads/${branch}`;
  if (!(await readHead(root, ref))) return refuse(`“${branch}” has no commit to publish yet.`);
  const settings = [`branch.${branch}.pushRemote`, 'remote.pushDefault', `branch.${branch}.remote`];
  const values = await Promise.all(settings.map(name => runGit(root, ['config', '--get', name])));
  const remotes = (await runGit(root, ['remote'])).stdout.split('\n').filter(Boolean);
  const chosen = values.map(value => value.stdout.trim()).find(Boolean);
  const remote = chosen ?? (remotes.length === 1 ? remotes[0]! : 'origin');
  if (!chosen && !remotes.includes(remote)) {
    return refuse(
      'There is no remote “origin” to publish to. Add it with “git remote add origin <address>” in a terminal.',
    );
  }
  return runGit(root, ['push', '--set-upstream', remote, ref], 'sync', { signal });
}
