import { resolve } from 'node:path';
import { pathOf } from '../../protocol/values/values.ts';
import type { DesktopSessionStore } from '../storage/conversations/desktopSessionStore.ts';
import { findRealPath } from '../storage/files/realPath.ts';
import { sameWorkspacePath } from '../storage/identity.ts';
import type { DesktopRepositoryStore } from '../storage/conversations/repositories.ts';

export interface WorkspaceSources {
  sessionStore: Pick<DesktopSessionStore, 'storeForSession' | 'listSessionSummaries'>;
  repositoryStore: Pick<DesktopRepositoryStore, 'list'>;
  listGitWorktrees(folder: string): Promise<{ path: string }[]>;
}

/** Which folders the page may name: the user's projects, their worktrees, and where their conversations work. */
export class Workspaces {
  readonly #sources: WorkspaceSources;
  /** By real path: the projects of folders that are none themselves, but have turned out to belong to one. */
  readonly #projectRootByFolder = new Map<string, string>();

  constructor(sources: WorkspaceSources) {
    this.#sources = sources;
  }

  /** Without a requested folder, that of the active conversation, or the first project; undefined when there is none. */
  async getWorkspaceRoot(requestedRoot?: unknown): Promise<string | undefined> {
    const { repositories, activeSessionId } = await this.#sources.repositoryStore.list();
    const projectRoots = repositories.map(({ workspaceRoot }) => workspaceRoot);
    if (pathOf(requestedRoot)) {
      const root = resolve(pathOf(requestedRoot));
      if (await this.#findProject(root, projectRoots)) return root;
      throw new Error('Selected workspace is not available.');
    }
    const root = (activeSessionId && (await this.#rootOfSession(activeSessionId))) || projectRoots.at(0);
    return root && resolve(root);
  }

  /** The project that the folder belongs to; the folder itself if there is none. */
  async getProjectRoot(workspaceRoot: string): Promise<string> {
    const { repositories } = await this.#sources.repositoryStore.list();
    const projectRoots = repositories.map(repository => repository.workspaceRoot);
    return (await this.#findProject(workspaceRoot, projectRoots)) ?? workspaceRoot;
  }

  async #rootOfSession(sessionId: string) {
    try {
      // The record alone: the whole history would take long to read.
      const store = await this.#sources.sessionStore.storeForSession(sessionId);
      return pathOf((await store?.readPersistedSession(sessionId))?.workspaceRoot);
    } catch (error) {
      console.warn('[Desktop Settings] Failed to read the active conversation:', error);
      return '';
    }
  }

  async #findProject(root: string, projectRoots: string[]): Promise<string | undefined> {
    const listed = projectRoots.find(projectRoot => sameWorkspacePath(projectRoot, root));
    if (listed !== undefined) return listed;
    const realRoot = await findRealPath(root);
    for (const projectRoot of projectRoots)
      if ((await findRealPath(projectRoot)) === realRoot) return projectRoot;
    const known = this.#projectRootByFolder.get(realRoot);
    if (known !== undefined) return known;
    const isRoot = (path: string) => sameWorkspacePath(path, root) || sameWorkspacePath(path, realRoot);
    const remember = (projectRoot: string) => {
      this.#projectRootByFolder.set(realRoot, projectRoot);
      return projectRoot;
    };
    for (const projectRoot of projectRoots) {
      const worktrees = await this.#sources.listGitWorktrees(projectRoot).catch(() => []);
      if (worktrees.some(({ path }) => isRoot(path))) return remember(projectRoot);
    }
    for (const projectRoot of projectRoots) {
      const sessions = await this.#sources.sessionStore.listSessionSummaries(projectRoot).catch(() => []);
      if (sessions.some(({ workspaceRoot }) => isRoot(workspaceRoot))) return remember(projectRoot);
    }
    return undefined;
  }
}

/** What a request names, before anybody has looked whether it is there; empty when it names none. */
export function workspaceKeyOf(requestedRoot: unknown): string {
  const root = pathOf(requestedRoot);
  return root && resolve(root);
}
