import type { WorkspaceRequests } from '../../protocol/bridge/desktopApi.ts';
import { commitMessageKey } from '../../protocol/workspace/git.ts';
import { pathOf, trimmedText } from '../../protocol/values/values.ts';
import { rememberDesktopDirty, requestDesktopOvsearchRebuild } from '../../core/tools/search/dirtyPaths.ts';
import { reporter, whileNoRunIsActive } from '../../core/chat/conversations/managedWorktrees.ts';
import { discardGitChanges } from '../../core/workspace/git/discardGitChanges.ts';
import {
  commitGitChanges,
  initializeGitRepository,
  switchGitBranch,
  updateGitIndex,
} from '../../core/workspace/git/gitActions.ts';
import { getGitChanges } from '../../core/workspace/git/gitChanges.ts';
import { getGitFileDiff } from '../../core/workspace/git/gitFileDiff.ts';
import { listGitWorktrees } from '../../core/workspace/git/gitWorktrees.ts';
import { syncGitBranch } from '../../core/workspace/git/pushAndPull.ts';
import {
  listWorkspaceEntries,
  readWorkspaceFile,
  resolveWorkspacePath,
  writeWorkspaceFile,
} from '../../core/workspace/files/workspaceFiles.ts';
import { searchWorkspaceText } from '../../core/workspace/search/workspaceTextSearch.ts';
import type { SystemShell } from '../../platform/platform.ts';
import type { Services } from '../services.ts';
import { FileOperations } from '../fileOperations.ts';
import { trackChanges, type HandlersOf } from './requests.ts';

const MAX_SELECTED_FILES = 10_000;

export function workspaceRequests(
  { changesUnderWay, chat, fileSearch, texts, workspaceWatcher }: Services,
  system: SystemShell,
): HandlersOf<WorkspaceRequests> {
  const change = trackChanges(changesUnderWay);
  const entries = new FileOperations(
    path => system.trash(path),
    (workspaceRoot, relativePaths) => {
      for (const path of relativePaths) rememberDesktopDirty(workspaceRoot, path);
      fileSearch.invalidate(workspaceRoot);
    },
  );

  const manyFilesChanged = (workspaceRoot: string) => {
    requestDesktopOvsearchRebuild(workspaceRoot);
    fileSearch.invalidate(workspaceRoot);
  };
  const stoppable = new Map<string, AbortController>();
  const whileStoppable = async <Result>(
    work: 'commit' | 'sync',
    workspaceRoot: string,
    start: (signal: AbortSignal) => Promise<Result>,
  ) => {
    const key = `${work} ${workspaceRoot}`;
    const controller = new AbortController();
    stoppable.set(key, controller);
    try {
      return await start(controller.signal);
    } finally {
      if (stoppable.get(key) === controller) stoppable.delete(key);
    }
  };

  return {
    writeWorkspaceFile: change(async input => {
      if (typeof input.content !== 'string') throw new Error('File content must be text.');
      const workspaceRoot = rootOf(input);
      const file = await writeWorkspaceFile(workspaceRoot, input.relativePath, input.content, input.replaces);
      rememberDesktopDirty(workspaceRoot, file.relativePath);
      return file;
    }),
    createWorkspaceEntry: change(input => entries.create(rootOf(input), input.relativePath, input.kind)),
    renameWorkspaceEntry: change(input => entries.rename(rootOf(input), input.relativePath, input.nextName)),
    deleteWorkspaceEntry: change(input => entries.delete(rootOf(input), input.relativePath)),
    listWorkspace: input => listWorkspaceEntries(rootOf(input), input.relativePath),
    readWorkspaceFile: input =>
      readWorkspaceFile(rootOf(input), input.relativePath, { isEdited: input.isEdited === true }),
    openPath: async input => {
      const target = resolveWorkspacePath(rootOf(input), input.relativePath || '.');
      const error = await (input.reveal === true ? system.reveal(target) : system.openPath(target));
      return error ? { ok: false, error } : { ok: true };
    },

    watchWorkspace: input => workspaceWatcher.watch(rootOf(input)),
    unwatchWorkspace: ({ watchId }) => {
      workspaceWatcher.unwatch(watchId);
      return { ok: true };
    },

    searchWorkspaceText: ({ workspaceRoot, query }) => {
      if (!pathOf(workspaceRoot)) throw new Error('Open a project to search its files.');
      return searchWorkspaceText(workspaceRoot, typeof query === 'string' ? query.slice(0, 500) : '');
    },
    searchWorkspaceFiles: input => {
      const workspaceRoot = pathOf(input.workspaceRoot);
      if (!workspaceRoot) return [];
      if (!workspaceWatcher.isWatched(workspaceRoot)) fileSearch.invalidateOld(workspaceRoot);
      return fileSearch.search({ ...input, workspaceRoot });
    },
    findMentions: ({ workspaceRoot, query, isPatient }) => {
      const root = pathOf(workspaceRoot);
      if (!root || typeof query !== 'string') return { paths: [], isOld: false };
      if (!workspaceWatcher.isWatched(root)) fileSearch.invalidateOld(root);
      return fileSearch.findMentions({ workspaceRoot: root, query, isPatient: isPatient === true });
    },
    listWorkspaceFilePaths: workspaceRoot => {
      const root = pathOf(workspaceRoot);
      if (!root) return [];
      // On the welcome screen, for one, nobody would have told of new files.
      if (!workspaceWatcher.isWatched(root)) fileSearch.invalidate(root);
      return fileSearch.listPaths(root);
    },

    listGitWorktrees: input => listGitWorktrees(rootOf(input), pathOf(input.projectRoot) || undefined),
    getGitChanges: input => getGitChanges(rootOf(input)),
    getGitFileDiff: input => {
      const scope = ['staged', 'unstaged'].includes(input.scope) ? input.scope : 'uncommitted';
      const previousPath = typeof input.previousPath === 'string' ? input.previousPath : undefined;
      return getGitFileDiff(rootOf(input), input.relativePath, scope, previousPath);
    },
    stopGitWork: input => {
      stoppable.get(`${input.work} ${rootOf(input)}`)?.abort();
    },
    initializeGitRepository: change(input => initializeGitRepository(rootOf(input))),
    switchGitBranch: change(input => {
      const branch = trimmedText(input.branch);
      if (!branch || branch.length > 255) throw new Error('Select a valid branch.');
      const workspaceRoot = rootOf(input);
      return whileNoRunIsActive(chat.state, 'switching branches', async () => {
        const changes = await switchGitBranch(workspaceRoot, branch, reporter(chat));
        manyFilesChanged(workspaceRoot);
        return changes;
      });
    }),
    updateGitIndex: change(input => {
      if (input.action !== 'stage' && input.action !== 'unstage') {
        throw new Error('Invalid Git index action.');
      }
      return updateGitIndex(rootOf(input), input.action, selectedFilesOf(input.relativePaths), {
        hasMore: input.hasMore === true,
      });
    }),
    discardGitChanges: change(async input => {
      const workspaceRoot = rootOf(input);
      const relativePaths = selectedFilesOf(input.relativePaths);
      const takenOutPaths = selectedFilesOf(input.takenOutPaths ?? []);
      try {
        return await discardGitChanges(workspaceRoot, relativePaths, {
          takenOutPaths,
          scope: input.scope === 'unstaged' ? 'unstaged' : 'uncommitted',
          ending: input.ending,
          hasMore: input.hasMore === true,
        });
      } finally {
        // It may have failed halfway.
        for (const path of [...relativePaths, ...takenOutPaths]) rememberDesktopDirty(workspaceRoot, path);
        // A rebase that ends brings back the files of its branch.
        if (input.ending) manyFilesChanged(workspaceRoot);
      }
    }),
    commitGitChanges: change(async input => {
      const workspaceRoot = rootOf(input);
      const message = typeof input.message === 'string' ? input.message : '';
      const listedPaths = input.listedPaths === undefined ? undefined : pathsOf(input.listedPaths);
      const commit = { message, branch: branchOf(input), stageAll: Boolean(input.stageAll), listedPaths };
      const result = await whileStoppable('commit', workspaceRoot, signal =>
        commitGitChanges(workspaceRoot, commit, signal),
      );
      // Hooks may have changed files, also of a commit that failed.
      requestDesktopOvsearchRebuild(workspaceRoot);
      // A page that has gone meanwhile can't do it, and the next one would offer the same message again.
      if (result.ok) {
        await texts.forget(commitMessageKey(workspaceRoot), message).catch(error => {
          console.error('The message of a commit is still kept:', error);
        });
      }
      return result;
    }),
    syncGitBranch: change(async input => {
      if (!['push', 'pull', 'fetch', 'publish'].includes(input.action)) {
        throw new Error('Unknown sync action.');
      }
      const workspaceRoot = rootOf(input);
      const result = await whileStoppable('sync', workspaceRoot, signal =>
        syncGitBranch(workspaceRoot, input.action, signal, branchOf(input)),
      );
      if (input.action === 'pull') manyFilesChanged(workspaceRoot);
      return result;
    }),
  };
}

/** An empty root would stand for the folder that the application was started in. */
function rootOf({ workspaceRoot }: { workspaceRoot?: unknown }): string {
  if (typeof workspaceRoot !== 'string' || !workspaceRoot.trim())
    throw new Error('Workspace root is required.');
  return workspaceRoot;
}

function branchOf({ branch }: { branch?: unknown }): string | undefined {
  return typeof branch === 'string' ? branch : undefined;
}

function selectedFilesOf(paths: unknown): string[] {
  return pathsOf(paths, MAX_SELECTED_FILES);
}

function pathsOf(paths: unknown, most = Infinity): string[] {
  if (!Array.isArray(paths) || paths.length > most) throw new Error('Invalid file selection.');
  return paths.filter(path => typeof path === 'string');
}
