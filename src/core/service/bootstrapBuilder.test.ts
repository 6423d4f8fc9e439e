import { access, mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../testing/scratchHome.ts';
import { serviceForTest } from '../../../testing/service/forTests.ts';
import type { StandInService } from '../../../testing/service/standInService.ts';
import type { ModelDescriptor } from '../../protocol/settings/backend.ts';
import { DesktopSessionStore } from '../storage/conversations/desktopSessionStore.ts';
import { resolveWorkspaceIdentity } from '../storage/identity.ts';
import { DesktopRepositoryStore, repositoryId } from '../storage/conversations/repositories.ts';
import type { BootstrapBuilder } from './bootstrapBuilder.ts';

let home: string;
let service: StandInService;
let builder: BootstrapBuilder;
let accessToken: string | undefined;
const sessions = new DesktopSessionStore();
const repositories = new DesktopRepositoryStore();
const enabledFor = vi.fn();
const report = vi.fn();

beforeEach(async () => {
  home = await scratchHome();
  service = await serviceForTest();
  accessToken = service.accessToken;
  vi.stubEnv('ORVANTEEL_BACKEND_URL', service.url);
  // The address of the service is read when the process starts.
  vi.resetModules();
  const { BootstrapBuilder } = await import('./bootstrapBuilder.ts');
  builder = new BootstrapBuilder({
    accounts: {
      getLatestAccessToken: async () => accessToken,
      isSignedIn: async () => Boolean(accessToken),
    },
    sessions,
    repositories,
    getEnabledChatModels: async (models, workspaceRoot) => {
      enabledFor(workspaceRoot);
      return models.filter(model => model.value !== 'hidden');
    },
    report,
  });
});

async function cacheBootstrap(models: Partial<ModelDescriptor>[]) {
  await mkdir(join(home, '.orvanteel/desktop'), { recursive: true });
  const entry = { backendUrl: service.url, fetchedAt: Date.now() - 3_600_000, data: { models } };
  await writeFile(join(home, '.orvanteel/desktop/cache.json'), JSON.stringify({ bootstrap: entry }));
}

const loadSignInBootstrap = async () => (await import('./backendState.ts')).getLoginBootstrap(service.url);
const pageForTest = () => ({ destroyed: false, send: vi.fn() });

test('the window gets what was known last while the service is silent', async () => {
  service.answer('/', 'no answer', Infinity);
  const nothing = await builder.buildBootstrap({ cacheOnly: true });
  expect(nothing.backend).toEqual({ healthy: false, bootstrap: null, models: [] });

  await cacheBootstrap([{ value: 'cedar' }, { value: 'hidden' }]);
  const { auth, backend, config } = await builder.buildBootstrap({ cacheOnly: true });
  expect(backend).toMatchObject({ healthy: true, models: [{ value: 'cedar' }] });
  expect(backend.bootstrap?.models).toHaveLength(2);
  expect(auth).toEqual({ signedIn: true });
  expect(config).toMatchObject({ backendUrl: service.url, defaultMode: 'agent' });
  expect(service.requests).toEqual([]);
});

test('a conversation that is gone gives its place as the active one to the first there is', async () => {
  const [empty, busy] = [join(home, 'empty'), join(home, 'busy')];
  await Promise.all([mkdir(empty), mkdir(busy)]);
  await repositories.upsert(busy);
  await repositories.upsert(empty);
  const session = await sessions.createSession({ workspaceRoot: busy, title: 'Plans' });
  await sessions.saveSession(session);
  await repositories.setActiveSession('gone');

  const bootstrap = await builder.buildBootstrap({ cacheOnly: true });
  expect(bootstrap.activeSessionId).toBe(session.id);
  expect(enabledFor).toHaveBeenLastCalledWith(session.workspaceRoot);
  expect(bootstrap.repositories.map(({ name, sessions }) => [name, sessions.length])).toEqual(
    expect.arrayContaining([
      ['busy', 1],
      ['empty', 0],
    ]),
  );
  expect((await repositories.list()).activeSessionId).toBe(session.id);

  await sessions.clearSession(session.id);
  expect((await builder.buildBootstrap({ cacheOnly: true })).activeSessionId).toBeUndefined();
  expect(await repositories.list()).not.toHaveProperty('activeSessionId');
});

test('a project whose conversations cannot be read hides no other one, and the user hears of it once', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  const [locked, open] = [join(home, 'locked'), join(home, 'open')];
  for (const folder of [locked, open]) {
    await mkdir(folder);
    await repositories.upsert(folder);
  }
  const session = await sessions.createSession({ workspaceRoot: open, title: 'Plans' });
  await sessions.saveSession(session);
  await repositories.setActiveSession('among the locked ones');
  const { storageRoot } = await resolveWorkspaceIdentity(locked);
  const listed = async () => {
    const { repositories } = await builder.buildBootstrap({ cacheOnly: true });
    return Object.fromEntries(repositories.map(({ name, sessions }) => [name, sessions.length]));
  };
  expect(await listed()).toEqual({ locked: 0, open: 1 });
  // Where a disk is full, no folder could be made just to look into it.
  await expect(access(storageRoot)).rejects.toThrow('ENOENT');

  await repositories.setActiveSession('among the locked ones');
  await mkdir(storageRoot);
  await writeFile(join(storageRoot, 'sessions'), 'No folder, which not even root can list');
  for (let time = 0; time < 2; time++) expect(await listed()).toEqual({ locked: 0, open: 1 });
  expect(report.mock.calls).toEqual([[expect.stringContaining("conversations of locked can't be read")]]);
  expect((await repositories.list()).activeSessionId).toBe('among the locked ones');
  expect(await sessions.listProjects()).toMatchObject([{ workspaceRoot: open }]);

  await repositories.remove(repositoryId(locked));
  expect(await listed()).toEqual({ open: 1 });
  expect((await repositories.list()).activeSessionId).toBe(session.id);
});

test('the page is told how the service really is, unless the account has changed meanwhile', async () => {
  const page = pageForTest();
  await builder.refreshBackendState(page);
  expect(page.send).toHaveBeenCalledExactlyOnceWith('desktop:backend-state', {
    backendUrl: service.url,
    auth: { signedIn: true, user: service.profile.user },
    backend: { healthy: true, bootstrap: service.bootstrap, models: service.bootstrap.models },
  });

  const refresh = builder.refreshBackendState(page);
  await service.request('/api/health', 2);
  accessToken = undefined;
  await refresh;
  expect(page.send).toHaveBeenCalledTimes(1);
});

test('signing in says what keeps it from starting', async () => {
  const answer = (reply: Parameters<StandInService['answer']>[1]) => service.answer('/api/bootstrap', reply);
  answer({ status: 308, headers: { Location: 'https://moved.example/api/bootstrap' } });
  await expect(loadSignInBootstrap()).rejects.toThrow('sends its visitors on to https://moved.example.');
  answer({ status: 500 });
  await expect(loadSignInBootstrap()).rejects.toThrow(
    'Could not load sign-in configuration. Check your connection and try again.',
  );
  answer({ body: { models: [] } });
  const withoutDashboard = 'Sign-in is unavailable: the backend did not provide a dashboard URL.';
  await expect(loadSignInBootstrap()).rejects.toThrow(withoutDashboard);
});

test('signing in does not wait for a silent service for ever', async () => {
  service.answer('/api/bootstrap', 'no answer');
  const limit = new AbortController();
  const timeout = vi.spyOn(AbortSignal, 'timeout').mockReturnValueOnce(limit.signal);
  onTestFinished(() => timeout.mockRestore());
  const load = loadSignInBootstrap();
  const outcome = expect(load).rejects.toThrow('Could not reach the sign-in service. Please try again.');
  await service.request('/api/bootstrap');
  limit.abort();
  await outcome;
});
