import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../testing/scratchHome.ts';
import {
  clearBackendCache,
  getAuthProfileWithCache,
  getBootstrapInTime,
  getBootstrapWithCache,
  getPlansWithCache,
  outdateBackendCache,
} from './backendCache.ts';

const url = 'http://service';
let folder: string;

beforeEach(async () => {
  folder = join(await scratchHome(), '.orvanteel/desktop');
});

const stored = async () => JSON.parse(await readFile(join(folder, 'cache.json'), 'utf8'));
const answering = (...answers: ({ models: any[] } | null)[]) => ({
  getBootstrap: vi.fn(async () => answers.shift() ?? null),
});

test('a document is read again after five minutes, and stays when the service gives none', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const client = answering({ models: [1] }, null, { models: [2] });
  const read = (address = url, options = {}) => getBootstrapWithCache(client, address, options);

  expect(await read(`${url}//`)).toEqual({ models: [1] });
  vi.advanceTimersByTime(300_000);
  expect(await read()).toEqual({ models: [1] });
  expect(client.getBootstrap).toHaveBeenCalledTimes(1);

  vi.advanceTimersByTime(1);
  expect(await read(url, { cacheOnly: true })).toEqual({ models: [1] });
  expect(client.getBootstrap).toHaveBeenCalledTimes(1);
  expect(await read()).toEqual({ models: [1] });
  expect(client.getBootstrap).toHaveBeenCalledTimes(2);
  expect(await read()).toEqual({ models: [2] });

  expect(await read('http://other', { cacheOnly: true })).toBeNull();
  vi.advanceTimersByTime(300_001);
  expect(await read(url, { allowExpiredOnFailure: false })).toBeNull();
});

test('what may have changed is asked for once more, and stands until the service answers', async () => {
  const answers = [{ user: { planName: 'Free' } }, null, { user: { planName: 'Pro' } }];
  const client = { getAuthProfile: vi.fn(async () => answers.shift() ?? null) };
  const plan = async (options = {}) => (await getAuthProfileWithCache(client, url, options))?.user?.planName;
  expect(await plan()).toBe('Free');
  outdateBackendCache('authProfile');
  expect(await plan({ cacheOnly: true })).toBe('Free');
  expect([await plan(), await plan(), await plan()]).toEqual(['Free', 'Pro', 'Pro']);
  expect(client.getAuthProfile).toHaveBeenCalledTimes(3);
});

test('what cannot be stored is remembered', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  await mkdir(join(folder, 'cache.json'), { recursive: true });
  const client = answering({ models: [1] });
  for (const cacheOnly of [false, true, false])
    expect(await getBootstrapWithCache(client, url, { cacheOnly })).toEqual({ models: [1] });
  expect(client.getBootstrap).toHaveBeenCalledTimes(1);
});

test('what is cleared has gone, also while nothing can be stored', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const getAuthProfile = async () => ({ user: { name: 'Previous' } });
  await getAuthProfileWithCache({ getAuthProfile }, url);
  expect(await readdir(folder)).toEqual(['cache.json']);
  // From here on no write succeeds, as JSON knows no such number.
  await getPlansWithCache({ getPlans: async () => ({ plans: 1n }) as never }, url);
  await clearBackendCache(['authProfile']);
  expect(await getAuthProfileWithCache({ getAuthProfile }, url, { cacheOnly: true })).toBeNull();
  expect(await readdir(folder)).toEqual([]);
});

test('models that are no list are none, also when they were stored before', async () => {
  const client = answering({ models: { a: 1 } as never });
  for (const cacheOnly of [false, true])
    expect((await getBootstrapWithCache(client, url, { cacheOnly }))?.models).toBeUndefined();
});

test('a service that never answers is waited for only so long', async () => {
  const silent = { getBootstrap: () => new Promise<null>(() => {}) };
  expect(await getBootstrapInTime(silent, 'http://silent', 10)).toBeNull();
  await getBootstrapWithCache(answering({ models: [1] }), 'http://other');
  expect(await getBootstrapInTime(silent, 'http://other', 10)).toEqual({ models: [1] });
});

test('readers at the same time share one request, and their documents do not overwrite each other', async () => {
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, 'cache.json'), '{"later":1}');
  const client = { ...answering({ models: [] }), getPlans: vi.fn(async () => ({ plans: [] })) };
  await Promise.all([
    getBootstrapWithCache(client, url),
    getPlansWithCache(client, url),
    getBootstrapWithCache(client, `${url}/`),
  ]);
  expect(client.getBootstrap).toHaveBeenCalledTimes(1);
  expect(await stored()).toMatchObject({
    later: 1,
    bootstrap: { backendUrl: url, data: { models: [] } },
    plans: { data: { plans: [] } },
  });
});

test('what was asked for before the account changed is neither answered nor kept', async () => {
  let answer!: (profile: { user: Record<string, unknown> }) => void;
  const askOld = vi.fn(() => new Promise<{ user: Record<string, unknown> }>(resolve => (answer = resolve)));
  const old = getAuthProfileWithCache({ getAuthProfile: askOld }, url);
  await vi.waitFor(() => expect(askOld).toHaveBeenCalled());
  // This one still reads the file.
  const later = getAuthProfileWithCache({ getAuthProfile: async () => ({ user: {} }) }, url);
  await clearBackendCache(['authProfile', 'plans']);
  answer({ user: { name: 'Previous' } });
  expect(await Promise.all([old, later])).toEqual([null, null]);

  const getAuthProfile = async () => ({ user: { name: 'New' } });
  expect(await getAuthProfileWithCache({ getAuthProfile }, url)).toEqual({ user: { name: 'New' } });
  expect((await stored()).authProfile.data).toEqual({ user: { name: 'New' } });
});

test('a damaged file costs only what it held', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  await mkdir(folder, { recursive: true });
  for (const text of ['{"bootstrap":', '[]', `{"bootstrap":{"backendUrl":"${url}","fetchedAt":9e15}}`]) {
    await writeFile(join(folder, 'cache.json'), text);
    expect(await getBootstrapWithCache(answering({ models: [3] }), url)).toEqual({ models: [3] });
    expect(await getBootstrapWithCache(answering(), url)).toEqual({ models: [3] });
  }
  expect(warn).toHaveBeenCalledWith('[Desktop] Failed to read backend cache:', expect.anything());
});

test('a document that cannot be stored is answered all the same', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => warn.mockRestore());
  await mkdir(join(folder, 'cache.json/in the way'), { recursive: true });
  expect(await getBootstrapWithCache(answering({ models: [4] }), url)).toEqual({ models: [4] });
  expect(warn).toHaveBeenCalledWith('[Desktop] Failed to write backend cache:', expect.anything());
});
