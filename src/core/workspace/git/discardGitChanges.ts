import { lstat, readdir, rename, rmdir, unlink } from 'node:fs/promises';
import { dirname } from 'node:path';
import {
  isConflict,
  isUntracked,
  nestedRepositories,
  type GitChangeEntry,
  type GitChangesSnapshot,
  type GitDiffScope,
  type GitOperation,
} from '../../../protocol/workspace/git.ts';
import { isMissingFileError } from '../../storage/files/fileErrors.ts';
import { inFileOrder } from '../../storage/files/fileOrder.ts';
import { tryFilters } from './filteredFiles.ts';
import { getGitChanges } from './gitChanges.ts';
import {
  findSubmodules,
  findSubmodulesToKeep,
  findUnwatched,
  IndexRecords,
  listOfPaths,
  updateSubmodules,
} from './gitIndex.ts';
import { findWorkspacePrefix, joinGitPath, NO_REPOSITORY, parentsOf, withoutSlash } from './gitRepository.ts';
import { runGit, throwIfFailed, type GitPurpose } from '../runGit.ts';
import { resolveWorkspacePath } from '../files/workspaceFiles.ts';

const FAILURE = 'Failed to discard the selected changes.';

interface DiscardOptions {
  /** Of the selected files that were only taken out of the index. */
  takenOutPaths?: string[];
  /** With "unstaged", what is staged stays, and the files go back to that. */
  scope?: GitDiffScope;
  /** What the user has agreed to end with it. */
  ending?: GitOperation;
  /** The rest of the selection follows, so nobody needs the counts of lines yet. */
  hasMore?: boolean;
}

/**
 * Puts the selected entries back to the last commit, and deletes what that doesn't have. Nothing else is lost, and never a
 * repository inside this one.
 */
export function discardGitChanges(
  workspaceRoot: string,
  relativePaths: string[],
  options: DiscardOptions = {},
): Promise<GitChangesSnapshot> {
  // An agent's edit that is under way would else bring back what is discarded.
  return inFileOrder(workspaceRoot, () => discard(workspaceRoot, relativePaths, options));
}

async function discard(
  workspaceRoot: string,
  relativePaths: string[],
  { takenOutPaths = [], scope, ending, hasMore = false }: DiscardOptions,
): Promise<GitChangesSnapshot> {
  const changes = await getGitChanges(workspaceRoot, { hasCounts: false });
  if (!changes.isRepository) throw new Error(NO_REPOSITORY);
  // With its end, git brings back what it had set aside for it, and nobody has agreed to lose that.
  if (ending && ending !== changes.operation)
    throw new Error(`The ${ending} has ended or gone on since, so nothing was discarded now.`);
  const [requested, takenOut] = [new Set(relativePaths), new Set(takenOutPaths)];
  const nested = nestedRepositories(changes.entries);
  const chosen = changes.entries.filter(
    entry =>
      (entry.isTakenOut ? takenOut : requested).has(entry.relativePath) &&
      !nested.has(entry.relativePath) &&
      (scope !== 'unstaged' || entry.unstaged),
  );
  // Either git couldn't end it with them, or somebody has resolved the conflicts elsewhere since the question.
  if (chosen.length === 0 && ending)
    throw new Error(
      `The changes are gone already, but not the ${ending}. Finish it or end it in a terminal.`,
    );
  if (chosen.length === 0) return getGitChanges(workspaceRoot, { hasCounts: !hasMore });
  const selected = [...new Set([...chosen, ...findDeletedByMove(chosen, changes.entries)])];

  const root = changes.repositoryRoot!;
  const prefix = await findWorkspacePrefix(workspaceRoot);
  const toGitPath = (path: string) => joinGitPath(prefix, path);
  const tracked = selected.filter(entry => !isUntracked(entry));
  const keepingIndex = new Set(scope === 'unstaged' ? chosen.flatMap(pathsWithStagedVersion) : []);
  const unwatched = await findUnwatched(root);
  const respelled = await findRespelled(workspaceRoot, selected);
  const { restored, onlyInIndex } = await choosePathsToRestore(
    workspaceRoot,
    selected,
    changes.entries,
    keepingIndex,
    path => unwatched.has(toGitPath(path)),
    respelled,
  );
  const renamed = [...respelled].filter(([path]) => restored.has(path));
  const fromCommit = [...restored].filter(path => !keepingIndex.has(path)).map(toGitPath);
  const inIndex = [...fromCommit, ...onlyInIndex.map(toGitPath)];
  if (ending) await checkNothingElseEnds(root, ending, new Set(fromCommit), new Set(inIndex));

  const records = (await IndexRecords.ofTree(root)).only(inIndex);
  const isNew = (path: string) => records.isInTree(toGitPath(path)) === false;
  const existing = [...restored].filter(path => !isNew(path));
  const inIndexOnly = new Set([...keepingIndex].map(toGitPath));
  const versionOf = (path: string) => `${inIndexOnly.has(path) ? '' : 'HEAD'}:${path}`;
  throwIfFailed(await tryFilters(root, existing.map(toGitPath), versionOf), FAILURE);
  await records.putIntoIndex(FAILURE);
  for (const [path, present] of renamed)
    await rename(resolveWorkspacePath(workspaceRoot, present), resolveWorkspacePath(workspaceRoot, path));
  await checkOut(root, existing.map(toGitPath));

  // What is gone already may have a link in place of its folder, and a file of the same name behind it. That the others have
  // deleted a file that git has moved says nothing of the disk.
  const isRenamed = new Set(renamed.map(([, present]) => present));
  const added = tracked
    .filter(entry => isNew(entry.relativePath) && (entry.workTreeStatus !== 'D' || entry.indexStatus === 'U'))
    .map(entry => entry.relativePath)
    .filter(path => restored.has(path) && !isRenamed.has(path));
  const untracked = selected
    .filter(entry => isUntracked(entry) && !restored.has(entry.relativePath))
    .map(entry => entry.relativePath);
  await Promise.all([...added, ...untracked].map(path => deleteFile(workspaceRoot, path)));
  for (const folder of new Set(added.map(path => dirname(path)))) await deleteEmpty(workspaceRoot, folder);
  if (ending) {
    // Of several picked commits, those before this one are done, perhaps with conflicts that were resolved by hand.
    const end = ending === 'cherry-pick' || ending === 'revert' ? '--quit' : '--abort';
    // Git would also discard what was edited in submodules, if the settings say so.
    const args = ['-c', 'submodule.recurse=false', ending, end];
    throwIfFailed(await runGit(root, args, 'change'), `Failed to end the ${ending}.`);
  }
  // Last, as some may have to stay: the index no longer has the work of the others, and the next commit would lose it.
  await checkOutSubmodules(workspaceRoot, root, prefix, existing);
  return getGitChanges(workspaceRoot, { hasCounts: !hasMore });
}

/**
 * The others have renamed a file, and git has moved one's own version to the new name, where the last commit has nothing.
 * Without the old name, discarding the conflict would leave neither.
 */
function findDeletedByMove(selected: GitChangeEntry[], entries: GitChangeEntry[]): GitChangeEntry[] {
  const deletions = entries.filter(entry => entry.indexStatus === 'D');
  const deletionByPath = new Map(deletions.map(entry => [entry.relativePath, entry]));
  return selected.filter(isConflict).flatMap(({ previousPath, ...conflict }) => {
    if (!previousPath) return [];
    // Git may list it only as the old name of another new file.
    const unlisted = { ...conflict, relativePath: previousPath, indexStatus: 'D', workTreeStatus: ' ' };
    return deletionByPath.get(previousPath) ?? unlisted;
  });
}

/** Not for a file of which git only knows that it will be added. */
function pathsWithStagedVersion(entry: GitChangeEntry): string[] {
  const { relativePath, previousPath, workTreeStatus, staged } = entry;
  if (workTreeStatus === 'R') return previousPath ? [previousPath] : [];
  return staged && !isConflict(entry) && workTreeStatus !== 'A' ? [relativePath] : [];
}

/** Ending it puts back all that it has changed, also outside the workspace. */
async function checkNothingElseEnds(
  root: string,
  ending: GitOperation,
  discarded: Set<string>,
  discardedInIndex: Set<string>,
) {
  const args = ['status', '--porcelain=v1', '-z', '--no-renames', '--untracked-files=no'];
  const status = await runGit(root, args);
  throwIfFailed(status, FAILURE);
  // These put back the files as well.
  const isWhole = ending === 'rebase' || ending === 'am';
  const gone = isWhole ? discarded : discardedInIndex;
  const other = status.stdout
    .split('\0')
    .find(record => record && !gone.has(record.slice(3)) && (isWhole || record[0] !== ' '));
  if (!other) return;
  throw new Error(
    `Nothing was discarded: the ${ending} under way has to end with it, and “${other.slice(3)}” has changes, too. ` +
      'Discard or commit them first.',
  );
}

/** Makes the files what the index holds. */
async function checkOut(root: string, gitPaths: string[]) {
  if (gitPaths.length === 0) return;
  const args = ['checkout-index', '--force', '--index', '-z', '--stdin'];
  throwIfFailed(await runGit(root, args, 'change', { input: listOfPaths(gitPaths) }), FAILURE);
}

/** Checking out leaves the files of a submodule alone. What was edited in there stays, or git refuses. */
async function checkOutSubmodules(workspaceRoot: string, root: string, prefix: string, restored: string[]) {
  const all = restored.length > 0 ? await findSubmodules(root) : new Set<string>();
  const submodules = restored.filter(path => all.has(joinGitPath(prefix, path)));
  if (submodules.length === 0) return;
  const gitPaths = submodules.map(path => joinGitPath(prefix, path));
  const kept = await findSubmodulesToKeep(root, gitPaths);
  const others = gitPaths.filter(path => !kept.has(path));
  const update = async (options: string[], purpose: GitPurpose) =>
    throwIfFailed(await updateSubmodules(root, options, others, purpose), FAILURE);
  await update(['--no-fetch'], 'change').catch(() => update([], 'sync'));
  const { entries } = await getGitChanges(workspaceRoot, { hasCounts: false });
  const edited = entries.find(entry => submodules.includes(entry.relativePath) && entry.unstaged);
  if (!edited) return;
  const rest = kept.has(joinGitPath(prefix, edited.relativePath))
    ? 'its last commits are on no branch and would be lost. Make one for them with “git switch -c <name>” there.'
    : 'still has changes. Discard them there.';
  throw new Error(`“${edited.relativePath}” is a repository of its own and ${rest}`);
}

/**
 * Most disks of Macs and Windows find a file by another spelling of its name, too. So one that was renamed from "README" to
 * "Readme" lies in the place of both. Answers the present spelling by the former one.
 */
async function findRespelled(
  workspaceRoot: string,
  selected: GitChangeEntry[],
): Promise<Map<string, string>> {
  const fold = (path: string) => path.normalize().toLowerCase();
  const presentByFolded = new Map(
    selected
      .filter(entry => /[AR]/.test(entry.indexStatus) || (isConflict(entry) && entry.previousPath))
      .map(({ relativePath }) => [fold(relativePath), relativePath]),
  );
  const former = selected.flatMap(
    entry => entry.previousPath ?? (entry.indexStatus === 'D' ? entry.relativePath : []),
  );
  const statusOf = (path: string) => lstat(resolveWorkspacePath(workspaceRoot, path)).catch(ignoreMissing);
  const respelled = new Map<string, string>();
  for (const path of former) {
    const present = presentByFolded.get(fold(path));
    if (present === undefined || present === path) continue;
    const [found, same] = await Promise.all([path, present].map(statusOf));
    if (found && found.ino === same?.ino && found.dev === same.dev) respelled.set(path, present);
  }
  return respelled;
}

/**
 * Restoring a path also removes what has taken its place since: a folder where a file was, or the other way round,
 * and a new file with the name that another one had before it was renamed. A file that was only taken out of git lies there
 * still, perhaps with all that was written to it since; then just the index goes back.
 */
async function choosePathsToRestore(
  workspaceRoot: string,
  selected: GitChangeEntry[],
  entries: GitChangeEntry[],
  keepingIndex: Set<string>,
  isUnwatched: (path: string) => boolean,
  respelled: Map<string, string>,
): Promise<{ restored: Set<string>; onlyInIndex: string[] }> {
  const tracked = selected.filter(entry => !isUntracked(entry));
  const chosen = new Set(selected);
  const others = entries.filter(entry => !chosen.has(entry)).map(entry => entry.relativePath);
  const other = new Map(others.map(each => [withoutSlash(each), each]));
  const otherByParent = new Map(others.flatMap(path => parentsOf(path).map(parent => [parent, path])));
  // What is deleted in the index alone says nothing of the file.
  const isOnlyInIndex = (entry: GitChangeEntry) => entry.indexStatus === 'D' && entry.workTreeStatus === ' ';
  const files = new Set([
    ...selected.filter(entry => !isOnlyInIndex(entry)).map(entry => entry.relativePath),
    ...respelled.keys(),
  ]);
  /** What is not selected, but would be discarded too. */
  const findVictim = async (path: string, isGone: boolean) =>
    [path, ...parentsOf(path)].map(each => other.get(each)).find(Boolean) ??
    otherByParent.get(path) ??
    // Ignored files are in no list of git's.
    (isGone ? findUnselectedInPlaceOf(workspaceRoot, path, files) : undefined);

  const restored = new Set<string>();
  const onlyInIndex: string[] = [];
  for (const entry of tracked) {
    const { relativePath, indexStatus, workTreeStatus } = entry;
    if (isUnwatched(relativePath)) {
      // Nobody was shown what the file holds.
      onlyInIndex.push(relativePath);
      continue;
    }
    const victim = await findVictim(relativePath, /[DT]/.test(indexStatus + workTreeStatus));
    // Git lists a submodule that was taken out of the index as a folder.
    const isItself = victim === relativePath || (isOnlyInIndex(entry) && victim === `${relativePath}/`);
    if (isItself) {
      onlyInIndex.push(relativePath);
      continue;
    }
    if (victim) {
      const reason = victim.endsWith('/')
        ? 'a repository of its own. Move that one away first.'
        : 'not selected. Select both, or move that one away first.';
      throw new Error(
        `Nothing was discarded: restoring “${relativePath}” would also discard “${victim}”, which is ${reason}`,
      );
    }
    restored.add(relativePath);
  }
  for (const { relativePath, previousPath, indexStatus, workTreeStatus } of tracked) {
    const isRename = (indexStatus === 'R' && !keepingIndex.has(relativePath)) || workTreeStatus === 'R';
    if (!isRename || !previousPath) continue;
    const victim = await findVictim(previousPath, true);
    if (!victim) restored.add(previousPath);
    else if (victim === previousPath) onlyInIndex.push(previousPath);
  }
  return { restored, onlyInIndex };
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

/** A folder that has taken its place stays. */
async function deleteFile(workspaceRoot: string, relativePath: string) {
  const path = resolveWorkspacePath(workspaceRoot, relativePath);
  try {
    await unlink(path);
  } catch (error) {
    const isFolder = (await lstat(path).catch(ignoreMissing))?.isDirectory() === true;
    if (!isFolder) ignoreMissing(error);
  }
}

/** The folder and those that it lies in, as git does after their last tracked file. */
async function deleteEmpty(workspaceRoot: string, folder: string) {
  for (; folder !== '.'; folder = dirname(folder)) {
    try {
      await rmdir(resolveWorkspacePath(workspaceRoot, folder));
    } catch {
      return;
    }
  }
}

function ignoreMissing(error: unknown): undefined {
  const isInsideFile = (error as NodeJS.ErrnoException).code === 'ENOTDIR';
  if (!isInsideFile && !isMissingFileError(error)) throw error;
}
