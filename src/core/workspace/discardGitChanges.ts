import { lstat, readdir, rm } from 'node:fs/promises';
import type { GitChangeEntry, GitChangesSnapshot } from '../../protocol/git.ts';
import { isMissingFileError } from '../storage/atomicWrites.ts';
import { hasCommit, REMOVE_FROM_INDEX, throwIfFailed } from './gitActions.ts';
import { getGitChanges, isUntracked } from './gitChanges.ts';
import { findWorkspacePrefix, joinGitPath, NO_REPOSITORY } from './gitRepository.ts';
import { runGitOnManyPaths } from './runGit.ts';
import { resolveWorkspacePath } from './workspaceFiles.ts';

/** Puts the selected entries back to the last commit, and deletes what that doesn't have. Nothing else is lost. */
export async function discardGitChanges(
  workspaceRoot: string,
  relativePaths: string[],
): Promise<GitChangesSnapshot> {
  const changes = await getGitChanges(workspaceRoot);
  if (!changes.isRepository) throw new Error(NO_REPOSITORY);
  const requested = new Set(relativePaths);
  const selected = changes.entries.filter(entry => requested.has(entry.relativePath));
  if (selected.length === 0) return changes;

  const root = changes.repositoryRoot!;
  const prefix = await findWorkspacePrefix(workspaceRoot);
  const runOnPaths = async (args: string[], paths: string[]) => {
    const gitPaths = paths.map(path => joinGitPath(prefix, path));
    throwIfFailed(
      await runGitOnManyPaths(root, args, gitPaths, 'change'),
      'Failed to discard the selected changes.',
    );
  };
  const tracked = selected.filter(entry => !isUntracked(entry));
  let toDelete = selected.filter(isUntracked);
  if (tracked.length > 0 && (await hasCommit(root))) {
    const restored = await choosePathsToRestore(workspaceRoot, tracked, changes.entries, requested);
    await runOnPaths(['restore', '--source=HEAD', '--staged', '--worktree'], [...restored]);
    // Where an untracked file had taken the place of a restored one, git has removed it already.
    const replaced = new Set([...restored].flatMap(path => [path, ...parentsOf(path)]));
    toDelete = toDelete.filter(
      ({ relativePath }) =>
        !replaced.has(withoutSlash(relativePath)) &&
        !parentsOf(relativePath).some(path => restored.has(path)),
    );
  } else if (tracked.length > 0) {
    const paths = tracked.map(entry => entry.relativePath);
    await runOnPaths(REMOVE_FROM_INDEX, paths);
    // Of the others, nothing is left but perhaps a folder in their place.
    toDelete = [...toDelete, ...tracked.filter(entry => entry.workTreeStatus !== 'D')];
  }
  for (const entry of toDelete) await deleteEntry(workspaceRoot, entry);
  return getGitChanges(workspaceRoot);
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
