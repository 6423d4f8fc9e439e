import { lstat, readdir, rm } from 'node:fs/promises';
import type { GitChangeEntry, GitChangesSnapshot } from '../../protocol/git.ts';
import { isMissingFileError } from '../storage/atomicWrites.ts';
import { inFileOrder } from '../storage/fileOrder.ts';
import { hasCommit, REMOVE_FROM_INDEX, throwIfFailed } from './gitActions.ts';
import { getGitChanges, isUntracked } from './gitChanges.ts';
import {
  findWorkspacePrefix,
  joinGitPath,
  NO_REPOSITORY,
  workspaceRelativeGitPath,
} from './gitRepository.ts';
import { runGitOnManyPaths, type GitPurpose } from './runGit.ts';
import { resolveWorkspacePath } from './workspaceFiles.ts';

/** Puts the selected entries back to the last commit, and deletes what that doesn't have. Nothing else is lost. */
export function discardGitChanges(
  workspaceRoot: string,
  relativePaths: string[],
): Promise<GitChangesSnapshot> {
  // An agent's edit that is under way would else bring back what is discarded.
  return inFileOrder(workspaceRoot, () => discard(workspaceRoot, relativePaths));
}

async function discard(workspaceRoot: string, relativePaths: string[]): Promise<GitChangesSnapshot> {
  const changes = await getGitChanges(workspaceRoot);
  if (!changes.isRepository) throw new Error(NO_REPOSITORY);
  const requested = new Set(relativePaths);
  const selected = changes.entries.filter(entry => requested.has(entry.relativePath));
  if (selected.length === 0) return changes;

  const root = changes.repositoryRoot!;
  const prefix = await findWorkspacePrefix(workspaceRoot);
  const runOnPaths = async (args: string[], paths: string[], purpose: GitPurpose = 'change') => {
    const gitPaths = paths.map(path => joinGitPath(prefix, path));
    const result = await runGitOnManyPaths(root, args, gitPaths, purpose);
    throwIfFailed(result, 'Failed to discard the selected changes.');
    return result.stdout;
  };
  const tracked = selected.filter(entry => !isUntracked(entry));
  let toDelete = selected.filter(isUntracked);
  let submodules: string[] = [];
  if (tracked.length > 0 && (await hasCommit(root))) {
    const paths = tracked.flatMap(({ relativePath, previousPath }) =>
      [relativePath, previousPath ?? []].flat(),
    );
    const committed = parseTree(
      await runOnPaths(['ls-tree', '-z', '--full-tree', 'HEAD'], paths, 'look'),
      prefix,
    );
    // Git can't restore a conflict about a file that the last commit doesn't have, and then restores no other either.
    const isNew = (entry: GitChangeEntry) => isConflict(entry) && !committed.has(entry.relativePath);
    const restorable = tracked.filter(entry => !isNew(entry));
    const restored = await choosePathsToRestore(workspaceRoot, restorable, changes.entries, requested);
    const newPaths = tracked.filter(isNew).map(entry => entry.relativePath);
    await runOnPaths(REMOVE_FROM_INDEX, newPaths);
    await runOnPaths(['restore', '--source=HEAD', '--staged', '--worktree'], [...restored]);
    // Where an untracked file had taken the place of a restored one, git has removed it already.
    const replaced = new Set([...restored].flatMap(path => [path, ...parentsOf(path)]));
    toDelete = [...toDelete, ...tracked.filter(entry => isNew(entry) && entry.workTreeStatus !== 'D')].filter(
      ({ relativePath }) =>
        !replaced.has(withoutSlash(relativePath)) &&
        !parentsOf(relativePath).some(path => restored.has(path)),
    );
    submodules = [...restored].filter(path => committed.get(path) === 'commit');
  } else if (tracked.length > 0) {
    const paths = tracked.map(entry => entry.relativePath);
    await runOnPaths(REMOVE_FROM_INDEX, paths);
    // Of the others, nothing is left but perhaps a folder in their place.
    toDelete = [...toDelete, ...tracked.filter(entry => entry.workTreeStatus !== 'D')];
  }
  for (const entry of toDelete) await deleteEntry(workspaceRoot, entry);
  if (submodules.length === 0) return getGitChanges(workspaceRoot);

  // Restoring leaves the files of a submodule alone. What was edited in there stays, or git refuses.
  const checkOut = ['submodule', '--quiet', 'update', '--checkout'];
  await runOnPaths([...checkOut, '--no-fetch'], submodules).catch(() =>
    runOnPaths(checkOut, submodules, 'sync'),
  );
  const remaining = await getGitChanges(workspaceRoot);
  const edited = remaining.entries.find(entry => submodules.includes(entry.relativePath));
  if (!edited) return remaining;
  throw new Error(
    `“${edited.relativePath}” is a repository of its own and still has changes. Discard them there.`,
  );
}

function isConflict({ indexStatus, workTreeStatus }: GitChangeEntry) {
  const letters = indexStatus + workTreeStatus;
  return letters.includes('U') || letters === 'AA' || letters === 'DD';
}

/** What the listed paths are in a commit: "blob" is a file, "commit" a submodule. */
function parseTree(listing: string, prefix: string): Map<string, string> {
  const kinds = new Map<string, string>();
  for (const [, kind, path] of listing.matchAll(/\d+ (blob|commit) \w+\t([^\0]+)\0/g)) {
    const relativePath = workspaceRelativeGitPath(path!, prefix);
    if (relativePath) kinds.set(relativePath, kind!);
  }
  return kinds;
}

/**
 * Restoring a path also removes what has taken its place since: a folder where a file was, or the other way round,
 * and a new file with the name that another one had before it was renamed.
 */
async function choosePathsToRestore(
  workspaceRoot: string,
  tracked: GitChangeEntry[],
  entries: GitChangeEntry[],
  selected: Set<string>,
): Promise<Set<string>> {
  const others = entries.map(entry => entry.relativePath).filter(path => !selected.has(path));
  const other = new Set(others.map(withoutSlash));
  const otherByParent = new Map(others.flatMap(path => parentsOf(path).map(parent => [parent, path])));
  /** What is not selected, but would be discarded too. */
  const findVictim = async (path: string, isGone: boolean) =>
    [path, ...parentsOf(path)].find(each => other.has(each)) ??
    otherByParent.get(path) ??
    // Ignored files are in no list of git's.
    (isGone ? findUnselectedInPlaceOf(workspaceRoot, path, selected) : undefined);

  const restored = new Set<string>();
  for (const { relativePath, indexStatus, workTreeStatus } of tracked) {
    const victim = await findVictim(relativePath, /[DT]/.test(indexStatus + workTreeStatus));
    if (victim) {
      throw new Error(
        `Nothing was discarded: restoring “${relativePath}” would also discard “${victim}”, which is not selected. ` +
          'Select both, or move that one away first.',
      );
    }
    restored.add(relativePath);
  }
  for (const { previousPath, indexStatus, workTreeStatus } of tracked) {
    const isRename = indexStatus === 'R' || workTreeStatus === 'R';
    if (isRename && previousPath && !(await findVictim(previousPath, true))) restored.add(previousPath);
  }
  // Git restores a folder as a whole, and then doesn't know the paths in it any more.
  return new Set([...restored].filter(path => !parentsOf(path).some(parent => restored.has(parent))));
}

/** The first thing on disk that isn't selected and stands where the path would be restored. */
async function findUnselectedInPlaceOf(
  workspaceRoot: string,
  path: string,
  selected: Set<string>,
): Promise<string | undefined> {
  for (const each of [...parentsOf(path), path]) {
    const status = await lstat(resolveWorkspacePath(workspaceRoot, each)).catch(ignoreMissing);
    if (!status) return undefined;
    if (!status.isDirectory()) return selected.has(each) ? undefined : each;
  }
  return findUnselectedFile(workspaceRoot, path, selected);
}

async function findUnselectedFile(
  workspaceRoot: string,
  folder: string,
  selected: Set<string>,
): Promise<string | undefined> {
  // A repository of its own is one entry.
  if (selected.has(`${folder}/`)) return undefined;
  for (const entry of await readdir(resolveWorkspacePath(workspaceRoot, folder), { withFileTypes: true })) {
    const path = `${folder}/${entry.name}`;
    if (!entry.isDirectory()) {
      if (!selected.has(path)) return path;
      continue;
    }
    const found = await findUnselectedFile(workspaceRoot, path, selected);
    if (found) return found;
  }
  return undefined;
}

async function deleteEntry(workspaceRoot: string, entry: GitChangeEntry) {
  const path = resolveWorkspacePath(workspaceRoot, entry.relativePath);
  // Only a repository inside this one is a folder; any other has come in the file's place just now.
  const recursive = entry.relativePath.endsWith('/') || !isUntracked(entry);
  // What was in conflict is a file, or a submodule that git leaves alone as well.
  if (isConflict(entry) && (await lstat(path).catch(ignoreMissing))?.isDirectory()) return;
  await rm(path, { force: true, recursive }).catch(ignoreMissing);
}

/** The folders that a path lies in, the outermost first. */
function parentsOf(path: string): string[] {
  const names = withoutSlash(path).split('/');
  return names.slice(1).map((_, index) => names.slice(0, index + 1).join('/'));
}

function withoutSlash(path: string): string {
  return path.replace(/\/$/, '');
}

function ignoreMissing(error: unknown): undefined {
  const isInsideFile = (error as NodeJS.ErrnoException).code === 'ENOTDIR';
  if (!isInsideFile && !isMissingFileError(error)) throw error;
}
