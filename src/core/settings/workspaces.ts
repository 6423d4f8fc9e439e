import { realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import { trimmedText } from '../../protocol/values.ts';
import type { DesktopSessionStore } from '../storage/desktopSessionStore.ts';
import { sameWorkspacePath } from '../storage/identity.ts';
import type { DesktopRepositoryStore } from '../storage/repositories.ts';

export interface WorkspaceSources {
  sessionStore: Pick<DesktopSessionStore, 'storeForSession' | 'listSessionSummaries'>;
  repositoryStore: Pick<DesktopRepositoryStore, 'list'>;
  listGitWorktrees(folder: string): Promise<{ path: string }[]>;
}

/** Which folders the page may name: the user's projects, their worktrees, and where their conversations work. */
export class Workspaces {
  readonly #sources: WorkspaceSources;
  /** Real paths of folders outside the list of projects that have turned out to belong to one. */
  readonly #verifiedWorktreeRoots = new Set<string>();

  constructor(sources: WorkspaceSources) {
    this.#sources = sources;
  }

  /** Without a requested folder, that of the active conversation, or the first project; undefined when there is none. */
  async getWorkspaceRoot(requestedRoot?: unknown): Promise<string | undefined> {
    const { repositories, activeSessionId } = await this.#sources.repositoryStore.list();
    const projectRoots = repositories.map(({ workspaceRoot }) => workspaceRoot);
    if (trimmedText(requestedRoot)) {
      const root = resolve(trimmedText(requestedRoot));
      if (await this.#isRegistered(root, projectRoots)) return root;
      throw new Error('Selected workspace is not available.');
    }
    const root = (activeSessionId && (await this.#rootOfSession(activeSessionId))) || projectRoots.at(0);
    return root && resolve(root);
  }

  async #rootOfSession(sessionId: string) {
    try {
      // The record alone: the whole history would take long to read.
      const store = await this.#sources.sessionStore.storeForSession(sessionId);
      return trimmedText((await store?.readPersistedSession(sessionId))?.workspaceRoot);
    } catch (error) {
      console.warn('[Desktop Settings] Failed to read the active conversation:', error);
      return '';
    }
  }

  async #isRegistered(root: string, projectRoots: string[]) {
    if (projectRoots.some(projectRoot => sameWorkspacePath(projectRoot, root))) return true;
    const realRoot = await realpath(root).catch(() => root);
    if (this.#verifiedWorktreeRoots.has(realRoot)) return true;
    const isRoot = (path: string) => sameWorkspacePath(path, root) || sameWorkspacePath(path, realRoot);
    for (const projectRoot of projectRoots) {
      const worktrees = await this.#sources.listGitWorktrees(projectRoot).catch(() => []);
      if (worktrees.some(({ path }) => isRoot(path))) return this.#remember(realRoot);
    }
    for (const projectRoot of projectRoots) {
      const sessions = await this.#sources.sessionStore.listSessionSummaries(projectRoot).catch(() => []);
      if (sessions.some(({ workspaceRoot }) => isRoot(workspaceRoot))) return this.#remember(realRoot);
    }
    return false;
  }

  #remember(realRoot: string) {
    this.#verifiedWorktreeRoots.add(realRoot);
    return true;
  }
}

/** What a request names, before anybody has looked whether it is there; empty when it names none. */
export function workspaceKeyOf(requestedRoot: unknown): string {
  const root = trimmedText(requestedRoot);
  return root && resolve(root);
}
