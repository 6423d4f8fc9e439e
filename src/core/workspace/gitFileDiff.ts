/*
 * Finds the text to show for one workspace file, falling back step by step. The diff of the asked
 * scope comes first, then for uncommitted changes the staged and unstaged diffs joined. A file in
 * the index without either gets a fixed sentence, and any other its own content.
 */
import type { GitDiffScope, GitFileDiff } from '../../protocol/git.ts';
import {
  findRepositoryRoot,
  findWorkspacePrefix,
  joinGitPath,
  normalizeRelativePath,
} from './gitRepository.ts';
import { runGitOnPaths } from './runGit.ts';
import { readWorkspaceFile } from './workspaceFiles.ts';

/** More than anybody reads. */
const MAX_DIFF_OUTPUT = 8 * 1024 * 1024;
const DIFF_ARGS: Record<GitDiffScope, string[]> = {
  staged: ['diff', '--cached', '--no-color'],
  unstaged: ['diff', '--no-color'],
  uncommitted: ['diff', '--no-color', 'HEAD'],
};

export async function getGitFileDiff(
  workspaceRoot: string,
  path: string,
  scope: GitDiffScope = 'uncommitted',
): Promise<GitFileDiff> {
  const repositoryRoot = await findRepositoryRoot(workspaceRoot);
  const prefix = await findWorkspacePrefix(workspaceRoot);
  const relativePath = normalizeRelativePath(workspaceRoot, path);
  // Git runs at the repository's top, so with the prefix "app" the file "src/a.ts" is asked for as
  // "app/src/a.ts".
  const git = (args: string[]) =>
    runGitOnPaths(repositoryRoot, args, [joinGitPath(prefix, relativePath)], 'look', {
      maxOutput: MAX_DIFF_OUTPUT,
    });
  const readDiff = async (of: GitDiffScope) => {
    const { code, stdout } = await git(DIFF_ARGS[of]);
    // A file that was written anew without a change has a first line only.
    return { code, diff: /^diff --git .*\n$/.test(stdout) ? '' : stdout };
  };

  const result = await readDiff(scope);
  // Failure counts as an empty diff, which leads on to the fallbacks instead of throwing.
  let diff = result.code === 0 ? result.diff : '';
  if (!diff && scope === 'uncommitted') {
    // Before the first commit there is no HEAD to compare with.
    const parts = await Promise.all([readDiff('staged'), readDiff('unstaged')]);
    // Exit codes don't count here: a part stopped at MAX_DIFF_OUTPUT still contributes its
    // beginning.
    diff = parts
      .map(part => part.diff)
      .filter(Boolean)
      .join('\n');
  }
  if (diff) return { relativePath, diff, kind: 'diff', scope };
  // This fails for a path that the index doesn't hold.
  if ((await git(['ls-files', '--error-unmatch'])).code === 0) {
    return { relativePath, diff: 'No textual diff is available for this file.', kind: 'diff', scope };
  }
  const { binary, content, truncated } = await readWorkspaceFile(workspaceRoot, relativePath);
  return {
    relativePath,
    diff: binary ? 'Binary file — no text preview is available.' : content,
    kind: 'untracked',
    scope,
    truncated,
  };
}
