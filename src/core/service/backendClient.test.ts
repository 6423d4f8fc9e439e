import { expect, test, vi } from 'vitest';
import { serviceForTest } from '../../../testing/service/forTests.ts';
import { BackendClient, type AuthRecoveryResult } from './backendClient.ts';
import type { TitleRequest } from './chatRequest.ts';

test('requests rejected together share one renewal, and later ones do without', async () => {
  const service = await serviceForTest();
  let renew!: (result: AuthRecoveryResult) => void;
  const renewed = new Promise<AuthRecoveryResult>(resolve => (renew = resolve));
  const recoverAuth = vi.fn(() => renewed);
  const client = new BackendClient(`${service.url}/`, 'old', { recoverAuth });
  const profiles = [client.getAuthProfile(), client.getAuthProfile()];
  await service.request('/api/v1/auth/me', 2);
  await vi.waitFor(() => expect(recoverAuth).toHaveBeenCalled());
  renew({ token: service.accessToken });
  expect(await Promise.all(profiles)).toEqual([service.profile, service.profile]);

  expect(await client.getPlans()).toEqual({ plans: service.plans });
  expect(recoverAuth.mock.calls).toEqual([['old']]);
});

test('the service is followed within its own address only, with the same request', async () => {
  const [service, other] = [await serviceForTest(), await serviceForTest()];
  const client = new BackendClient(service.url, service.accessToken);
  const ask = () =>
    client.generateTitle({
      messages: [{ role: 'user', text: 'Boats' }],
      context: {},
    } as unknown as TitleRequest);
  service.answer('/api/chat/title', { status: 301, headers: { Location: '/api/chat/title?again' } });
  expect(await ask()).toMatchObject({ title: expect.any(String) });

  const Location = `${other.url}/api/chat/title`;
  service.answer('/api/chat/title', { status: 308, headers: { Location } });
  await expect(ask()).rejects.toThrow(`Set ORVANTEEL_BACKEND_URL to that address.`);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  service.answer('/api/health', { status: 302, headers: { Location: `${other.url}/api/health` } });
  expect(await client.checkHealth()).toBe(false);
  expect(other.requests).toEqual([]);
});

test('an answer to a token that has been replaced meanwhile is sent again without a renewal', async () => {
  const service = await serviceForTest();
  const recoverAuth = vi.fn();
  const client = new BackendClient(service.url, 'old', { recoverAuth });
  const profile = client.getAuthProfile();
  client.setAuthToken(service.accessToken);
  expect(await profile).toEqual(service.profile);
  expect(recoverAuth).not.toHaveBeenCalled();
});

test('a renewal overtaken by another sign-in neither replaces it nor passes for it', async () => {
  const service = await serviceForTest();
  const client = new BackendClient(service.url, 'old');
  const { response, authFailure } = await client.authorizedFetch(`${service.url}/api/v1/plans`, undefined, {
    recover: async () => {
      client.setAuthToken('of another account');
      return { token: service.accessToken };
    },
  });
  expect([response.status, authFailure, client.authToken]).toEqual([
    401,
    'sign_in_required',
    'of another account',
  ]);
});

test('a request given up while the sign-in is renewed fails at once; the renewal still counts', async () => {
  const service = await serviceForTest();
  let renew!: (result: AuthRecoveryResult) => void;
  const renewed = new Promise<AuthRecoveryResult>(resolve => (renew = resolve));
  const client = new BackendClient(service.url, 'old', { recoverAuth: () => renewed });
  const givenUp = new AbortController();
  const request = client.authorizedFetch(`${service.url}/api/v1/plans`, {}, { signal: givenUp.signal });
  const other = client.getPlans();
  await service.request('/api/v1/plans', 2);
  // The answers are on their way; the renewal begins with the first.
  setTimeout(() => givenUp.abort(), 50);
  await expect(request).rejects.toMatchObject({ name: 'AbortError', message: 'Request aborted' });
  renew({ token: service.accessToken });
  expect(await other).toEqual({ plans: service.plans });
});

test('a refused title says why; what merely informs comes back empty', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const service = await serviceForTest();
  const client = new BackendClient(service.url, service.accessToken);
  service.answer('/api/', { status: 403, body: { error: 'Not in your plan' } }, 4);
  const context = {
    workspaceRoot: '/w',
    clientSessionId: 'c',
    source: 'desktop',
    usageNote: 'background_title_generation',
  } as const;
  await expect(client.generateTitle({ messages: [], context })).rejects.toThrow(
    /^Access denied: Not in your plan$/,
  );
  expect([await client.getBootstrap(), await client.getPlans(), await client.checkHealth()]).toEqual([
    null,
    null,
    false,
  ]);

  service.answer('/api/v1/plans', { body: { plans: null } });
  expect(await client.getPlans()).toEqual({ plans: [] });
  expect(await client.checkHealth()).toBe(true);
  expect((await service.request('/api/health', 2)).headers.authorization).toBeUndefined();
});

test('a bootstrap document without end is no document', async () => {
  const service = await serviceForTest();
  service.answer('/api/bootstrap', { body: { models: ['x'.repeat(5_000_000)] } });
  const client = new BackendClient(service.url);
  expect(await client.getBootstrap()).toBeNull();
  expect(await client.getBootstrap()).toMatchObject({ models: expect.any(Array) });
});
