// The git requests of folders that exist, answered by the application's own code.
import {
  commitGitChanges,
  initializeGitRepository,
  updateGitIndex,
} from '../../src/core/workspace/git/gitActions.ts';
import { discardGitChanges } from '../../src/core/workspace/git/discardGitChanges.ts';
import { getGitFileDiff } from '../../src/core/workspace/git/gitFileDiff.ts';
import { syncGitBranch } from '../../src/core/workspace/git/pushAndPull.ts';
import type { Platform } from '../../src/platform/platform.ts';

/**
 * Connects each git channel to the function that does the work, and sends its result back. The
 * named fields become arguments, whose order here has to follow that of the functions.
 */
export function answerForRepositories(channels: Platform['channels']) {
  channels.handle(
    'desktop:get-git-file-diff',
    (_from, { workspaceRoot, relativePath, scope, previousPath }) =>
      getGitFileDiff(workspaceRoot, relativePath, scope, previousPath),
  );
  channels.handle('desktop:initialize-git-repository', (_from, { workspaceRoot }) =>
    initializeGitRepository(workspaceRoot),
  );
  // What remains after the three named fields is passed on as one options object, so a new option
  // needs no change here.
  channels.handle('desktop:update-git-index', (_from, { workspaceRoot, action, relativePaths, ...options }) =>
    updateGitIndex(workspaceRoot, action, relativePaths, options),
  );
  channels.handle('desktop:discard-git-changes', (_from, { workspaceRoot, relativePaths, ...options }) =>
    discardGitChanges(workspaceRoot, relativePaths, options),
  );
  // Everything but the folder describes the commit.
  channels.handle('desktop:commit-git-changes', (_from, { workspaceRoot, ...commit }) =>
    commitGitChanges(workspaceRoot, commit),
  );
  // The undefined holds the third place, so that the branch lands in the fourth.
  channels.handle('desktop:sync-git-branch', (_from, { workspaceRoot, action, branch }) =>
    syncGitBranch(workspaceRoot, action, undefined, branch),
  );
}
