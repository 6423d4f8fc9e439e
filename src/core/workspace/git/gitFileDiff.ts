import {
  CONFLICT_WITHOUT_CHANGE,
  type GitDiffScope,
  type GitFileDiff,
} from '../../../protocol/workspace/git.ts';
import {
  findRepositoryRoot,
  findWorkspacePrefix,
  joinGitPath,
  normalizeRelativePath,
  parentsOf,
} from './gitRepository.ts';
import { UNREADABLE } from './gitIndex.ts';
import { runGitOnPaths } from '../runGit.ts';
import { readWorkspaceFile } from '../files/workspaceFiles.ts';

/** More than anybody reads. */
const MAX_DIFF_OUTPUT = 8 * 1024 * 1024;
const DIFF_ARGS: Record<GitDiffScope, string[]> = {
  staged: ['diff', '--cached', '--no-color'],
  unstaged: ['diff', '--no-color'],
  uncommitted: ['diff', '--no-color', 'HEAD'],
};

const CONFLICT = /^(diff --(cc|combined) |\* Unmerged path )/;

export async function getGitFileDiff(
  workspaceRoot: string,
  path: string,
  scope: GitDiffScope = 'uncommitted',
  /** Where a renamed file comes from. */
  previousPath?: string,
): Promise<GitFileDiff> {
  const repositoryRoot = await findRepositoryRoot(workspaceRoot);
  const prefix = await findWorkspacePrefix(workspaceRoot);
  const relativePath = normalizeRelativePath(workspaceRoot, path);
  const gitPathOf = (path: string) => joinGitPath(prefix, normalizeRelativePath(workspaceRoot, path));
  const git = (args: string[], ...others: string[]) =>
    runGitOnPaths(repositoryRoot, args, [path, ...others].map(gitPathOf), 'look', {
      maxOutput: MAX_DIFF_OUTPUT,
    });
  const readDiff = async (of: GitDiffScope, ...options: string[]) => {
    const { code, stdout } = await git([...DIFF_ARGS[of], ...options]);
    // A file that was written anew without a change has a first line only.
    return { code, diff: /^diff --git .*\n$/.test(stdout) ? '' : stdout };
  };

  // Asked for a name that is a folder now, or was one, git may answer with another file of it.
  const hasFolder = (file: string, folder: string) => parentsOf(file).includes(folder);
  if (previousPath && !hasFolder(path, previousPath) && !hasFolder(previousPath, path)) {
    // Git has seen already that it is the same file, which may have changed much since.
    const options = ['--find-renames=1%', '--diff-filter=R'];
    const { code, stdout } = await git([...DIFF_ARGS[scope], ...options], previousPath);
    if (code === 0 && stdout) {
      const diff = /^(index|old mode) /m.test(stdout) ? stdout : 'Only the name has changed.';
      return { relativePath, diff, kind: 'diff', scope };
    }
  }
  let result = await readDiff(scope);
  if (CONFLICT.test(result.diff)) {
    // Between all sides of a conflict, git has a form of its own, or none. What it comes to can be read.
    result = await readDiff('uncommitted');
    const isSame = !result.diff || CONFLICT.test(result.diff);
    if (isSame) return { relativePath, diff: CONFLICT_WITHOUT_CHANGE, kind: 'diff', scope };
  }
  let diff = result.code === 0 ? result.diff : '';
  if (!diff && scope === 'uncommitted') {
    // Before the first commit there is no HEAD to compare with.
    const parts = await Promise.all([readDiff('staged'), readDiff('unstaged')]);
    diff = parts
      .map(part => part.diff)
      .filter(Boolean)
      .join('\n');
    if (CONFLICT.test(diff)) diff = CONFLICT_WITHOUT_CHANGE;
  }
  if (diff && /\r$|^\\/m.test(diff)) {
    const withoutEnds = await readDiff(scope, '--ignore-cr-at-eol');
    if (withoutEnds.code === 0 && !withoutEnds.diff) diff = 'Only the ends of lines have changed.';
  }
  if (diff) return { relativePath, diff, kind: 'diff', scope };
  if ((await git(['ls-files', '--error-unmatch'])).code === 0) {
    return { relativePath, diff: 'No textual diff is available for this file.', kind: 'diff', scope };
  }
  // Only of a repository git lists the folder, and not its files.
  if (path.endsWith('/')) {
    const diff = 'This folder is a repository of its own. Its files aren’t listed here.';
    return { relativePath, diff, kind: 'diff', scope };
  }
  const file = await readWorkspaceFile(workspaceRoot, relativePath).catch((error: Error) => error);
  if (file instanceof Error) {
    if (!relativePath.includes(UNREADABLE)) throw file;
    const diff = 'The name of this file isn’t valid UTF-8, so its changes can’t be shown.';
    return { relativePath, diff, kind: 'diff', scope };
  }
  const { binary, content, truncated } = file;
  return {
    relativePath,
    diff: binary ? 'Binary file — no text preview is available.' : content,
    kind: 'untracked',
    scope,
    truncated,
  };
}
