import type {
  BackendStateUpdate,
  DesktopBootstrap,
  ModelDescriptor,
  RepositoryGroup,
} from '../../protocol/settings/backend.ts';
import { normalizeMode } from '../../protocol/conversation/conversation.ts';
import type { PushTarget } from '../pushTarget.ts';
import { loadConfig } from '../storage/settings/config.ts';
import type { DesktopSessionStore } from '../storage/conversations/desktopSessionStore.ts';
import type { DesktopRepositoryStore } from '../storage/conversations/repositories.ts';
import { getBackendState, getKnownBackendState } from './backendState.ts';

interface BootstrapSources {
  accounts: {
    getLatestAccessToken(backendUrl: string): Promise<string | undefined>;
    /** Answers soon, and without asking the service. */
    isSignedIn(backendUrl: string): Promise<boolean>;
  };
  sessions: Pick<DesktopSessionStore, 'listSessionSummaries'>;
  repositories: Pick<DesktopRepositoryStore, 'list' | 'noteActiveSession'>;
  /** Those of the models that the settings of this workspace enable. */
  getEnabledChatModels(models: ModelDescriptor[], workspaceRoot?: string): Promise<ModelDescriptor[]>;
  /** Tells the user. */
  report(message: string): void;
}

/** Puts together what the window shows first, and the state of the service that follows it. */
export class BootstrapBuilder {
  readonly #sources: BootstrapSources;
  /** The projects whose conversations could not be read the last time. */
  readonly #unreadable = new Set<string>();

  constructor(sources: BootstrapSources) {
    this.#sources = sources;
  }

  /** With `cacheOnly` nothing waits for the service: the window stays empty until it has the answer. */
  async buildBootstrap({ cacheOnly = false } = {}): Promise<DesktopBootstrap> {
    const { accounts, getEnabledChatModels } = this.#sources;
    const { backendUrl, defaultModel, defaultMode, autoApprove } = await loadConfig();
    const loadState = async () => {
      if (cacheOnly) return getKnownBackendState(backendUrl, await accounts.isSignedIn(backendUrl));
      return getBackendState(backendUrl, await accounts.getLatestAccessToken(backendUrl));
    };
    const [{ auth, backend }, { repositories, activeSessionId, activeWorkspace }] = await Promise.all([
      loadState(),
      this.#loadRepositories(),
    ]);
    return {
      startedAt: performance.timeOrigin,
      config: { backendUrl, defaultModel, defaultMode: normalizeMode(defaultMode), autoApprove },
      auth,
      backend: { ...backend, models: await getEnabledChatModels(backend.models, activeWorkspace) },
      repositories,
      activeSessionId,
    };
  }

  /** Asks the service how things stand and tells the page, unless the account has changed meanwhile. Never fails. */
  async refreshBackendState(page: PushTarget): Promise<void> {
    try {
      const { backendUrl, accessToken } = await this.#currentAccount();
      const state = await getBackendState(backendUrl, accessToken);
      const now = await this.#currentAccount();
      if (page.destroyed || now.backendUrl !== backendUrl || now.accessToken !== accessToken) return;
      page.send('desktop:backend-state', { backendUrl, ...state } satisfies BackendStateUpdate);
    } catch (error) {
      console.warn('[Desktop] Background backend refresh failed:', error);
    }
  }

  async #currentAccount() {
    const { backendUrl } = await loadConfig();
    return { backendUrl, accessToken: await this.#sources.accounts.getLatestAccessToken(backendUrl) };
  }

  /** The projects and the active conversation; when that is gone, the first one there is takes its place for good. */
  async #loadRepositories() {
    const list = await this.#sources.repositories.list();
    const repositories = await this.#withSessions(list.repositories);
    const sessions = repositories.flatMap(repository => repository.sessions);
    const active = sessions.find(session => session.id === list.activeSessionId) ?? sessions.at(0);
    const areAllRead = !repositories.some(({ workspaceRoot }) => this.#unreadable.has(workspaceRoot));
    const isGone = active?.id !== list.activeSessionId && areAllRead;
    if (isGone) await this.#sources.repositories.noteActiveSession(active?.id);
    return {
      repositories,
      activeSessionId: active?.id,
      activeWorkspace: active?.workspaceRoot ?? repositories.at(0)?.workspaceRoot,
    };
  }

  #withSessions(repositories: Omit<RepositoryGroup, 'sessions'>[]): Promise<RepositoryGroup[]> {
    return Promise.all(
      repositories.map(async repository => ({
        ...repository,
        sessions: await this.#listSessions(repository),
      })),
    );
  }

  /** None when they can't be read, which must not cost the user the other projects. */
  async #listSessions({ name, workspaceRoot }: Omit<RepositoryGroup, 'sessions'>) {
    try {
      const sessions = await this.#sources.sessions.listSessionSummaries(workspaceRoot);
      this.#unreadable.delete(workspaceRoot);
      return sessions;
    } catch (error) {
      console.warn(`[Desktop] Failed to list the conversations of ${workspaceRoot}:`, error);
      if (!this.#unreadable.has(workspaceRoot)) {
        this.#sources.report(
          `The conversations of ${name} can't be read (${(error as Error).message}). Check that folder and its permissions, then start Orvanteel again.`,
        );
      }
      this.#unreadable.add(workspaceRoot);
      return [];
    }
  }
}
