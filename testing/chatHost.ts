import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import { ChatRunState, type ChatHost } from '../src/core/chat/chatHost.ts';
import { library } from '../src/core/library/library.ts';
import { plugins } from '../src/core/plugins/plugins.ts';
import { BackendClient } from '../src/core/service/backendClient.ts';
import { DesktopSessionStore } from '../src/core/storage/conversations/desktopSessionStore.ts';
import { DesktopRepositoryStore } from '../src/core/storage/conversations/repositories.ts';
import type { ChatEvent } from '../src/protocol/conversation/chatEvent.ts';
import type { DesktopSession } from '../src/protocol/conversation/conversation.ts';
import {
  createEmptyMcpManager,
  noAgentTools,
  noApprovals,
  noRemote,
  noWorkspaceServices,
} from './chatNeighbours.ts';
import { scratchHome } from './scratchHome.ts';
import { serviceForTest } from './service/forTests.ts';

/** What the chat engine needs, with real files and without a service; nobody is asked over the network. */
export async function chatHostForTest(changes: Partial<ChatHost> = {}) {
  // Replaced on the prototype, so it holds for every client that is created, wherever that
  // happens, until the test ends.
  const bootstrap = vi.spyOn(BackendClient.prototype, 'getBootstrap').mockResolvedValue(null);
  onTestFinished(() => bootstrap.mockRestore());
  const { home, workspaceRoot } = await homeWithProject();
  const events: ChatEvent[] = [];
  const host = createChatHost({
    // Cloned, so that an event keeps the state it had when pushed even if the engine changes the
    // object later. A test that passes its own `push` replaces this one, and `events` stays empty.
    push: (_channel, event) => void events.push(structuredClone(event) as ChatEvent),
    ...changes,
  });
  return {
    home,
    workspaceRoot,
    host,
    events,
    // The given fields are laid over a newly created session and saved, so they win over the title
    // and whatever else creation set.
    async storedSession(fields: Partial<DesktopSession> = {}): Promise<DesktopSession> {
      const session = await host.sessions.createSession({ workspaceRoot, title: 'Boats' });
      return host.sessions.saveSession({ ...session, ...fields });
    },
    /** As after a restart. */
    reload: (sessionId: string) => new DesktopSessionStore().loadSession(sessionId),
  };
}

/** The same with a stand-in service. The test must see to it that the configuration names that. */
export async function chatHostWithService(changes: Partial<ChatHost> = {}) {
  const { workspaceRoot } = await homeWithProject();
  const service = await serviceForTest();
  vi.stubEnv('ORVANTEEL_BACKEND_URL', service.url);
  // The token is the service's own, unlike the fixed one of the default host. A refresh yields
  // nothing.
  const host = createChatHost({
    signIn: { getAccessToken: async () => service.accessToken, refreshAccessToken: async () => undefined },
    ...changes,
  });
  return { workspaceRoot, service, host };
}

async function homeWithProject() {
  const home = await scratchHome();
  const workspaceRoot = join(home, 'project');
  await mkdir(workspaceRoot);
  return { home, workspaceRoot };
}

/**
 * The changes come last and replace whole members: passing `settings` with one function drops the
 * other default one.
 */
function createChatHost(changes: Partial<ChatHost>): ChatHost {
  return {
    state: new ChatRunState(),
    sessions: new DesktopSessionStore(),
    repositories: new DesktopRepositoryStore(),
    signIn: { getAccessToken: async () => 'token', refreshAccessToken: async () => undefined },
    gatewayAccounts: {
      // No account is connected, so every lookup comes back empty.
      accounts: async () => [],
      authFor: async () => undefined,
      getGatewayAuth: async () => undefined,
    },
    approvals: noApprovals,
    remote: noRemote,
    tools: noAgentTools,
    libraries: { ...library, listManualSkills: async () => [] },
    plugins,
    browser: { cancel() {} },
    workspace: noWorkspaceServices,
    settings: {
      // An empty preferred model counts as none and gives way to the fallback.
      resolveNewSessionModel: async (_models, preferred, fallback) => preferred || fallback,
      tryMcpServers: async () => {},
    },
    appVersion: '1.0.0',
    createMcpManager: createEmptyMcpManager,
    openExternal: async () => {},
    push() {},
    windowKeptUp: async () => {},
    // The engine sees an open window and no quit under way unless a test says otherwise.
    isWindowOpen: () => true,
    isQuitting: () => false,
    ...changes,
  };
}
