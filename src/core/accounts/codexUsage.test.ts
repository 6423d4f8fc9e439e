/*
 * Runs `CodexUsageReader` against a local test service and checks the readings as well as the
 * number of requests behind them. `Date` alone is faked, so a test can age a reading by hand while
 * network and timers keep running for real. Clock and environment are restored after each test.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { serviceForTest } from '../../../testing/service/forTests.ts';
import type { StandInService } from '../../../testing/service/standInService.ts';
import type { GatewayAuth } from '../service/chatRequest.ts';
import { CodexUsageReader } from './codexUsage.ts';

const path = '/backend-api/wham/usage';
const auth: GatewayAuth = {
  gatewayId: 'codex',
  authMode: 'chatgpt',
  accessToken: 'token',
  accountId: 'account-1',
  accountLabel: 'Robin',
};

let service: StandInService;

beforeEach(async () => {
  service = await serviceForTest();
  // The address ends in a slash here, and the requests still have to arrive at exactly `path`.
  vi.stubEnv('ORVANTEEL_CHATGPT_ORIGIN', `${service.url}/`);
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => {
    vi.unstubAllEnvs();
    vi.useRealTimers();
  });
});

/**
 * The primary window's percentage is a text, so that window is dropped and readings show the
 * secondary one alone. Its length of 0 becomes null.
 */
const usageOf = (used_percent: unknown, account_id = 'account-1') => ({
  body: {
    account_id,
    rate_limit: {
      primary_window: { used_percent: 'many' },
      secondary_window: { used_percent, limit_window_seconds: 0, reset_at: 1_800_000_000 },
    },
  },
});

test('asks once a minute, or when forced, and never twice at the same time', async () => {
  const reader = new CodexUsageReader({ authFor: async () => auth });
  service.answer(path, usageOf(12.5));
  // The forced read joins the request that is already under way, so both calls get the same
  // object.
  const [reading, same] = await Promise.all([reader.read('a'), reader.read('a', true)]);
  expect(reading).toEqual({
    checked: Date.now(),
    windows: [{ used: 12.5, seconds: null, reset: 1_800_000_000 }],
  });
  expect(same).toBe(reading);
  const { headers } = await service.request(path);
  expect([headers.authorization, headers['chatgpt-account-id']]).toEqual(['Bearer token', 'account-1']);

  vi.advanceTimersByTime(59_000);
  expect(await reader.read('a')).toBe(reading);
  service.answer(path, usageOf(13));
  expect((await reader.read('a', true)).windows[0].used).toBe(13);
  // Exactly 60 seconds after the forced reading, which no longer counts as fresh: the age has to
  // be below the limit. This makes the third request.
  vi.advanceTimersByTime(60_000);
  service.answer(path, usageOf(14));
  expect((await reader.read('a')).windows[0].used).toBe(14);
  expect(service.requests).toHaveLength(3);
});

test.each([
  { status: 500 },
  { status: 302, headers: { Location: '/dashboard' } },
  { body: '<html>' },
  usageOf(99, 'account-2'),
])('after a success, %j gives the last windows again', async answer => {
  const reader = new CodexUsageReader({ authFor: async () => auth });
  service.answer(path, usageOf(12));
  const reading = await reader.read('a');
  vi.advanceTimersByTime(1_000);
  service.answer(path, answer);
  // Forced, because a reading one second old would otherwise come from the cache and the bad
  // answer would go unnoticed.
  expect(await reader.read('a', true)).toEqual({ ...reading, unavailable: true });
  // The failure was not cached, so the earlier success comes back without the mark.
  expect(await reader.read('a')).toEqual(reading);
});

test.each([undefined, { ...auth, authMode: 'apiKey' as const }])(
  'an account that signs in with %j has no usage',
  async other => {
    const reader = new CodexUsageReader({ authFor: async () => other });
    // A `checked` of 0 means that there has been no successful reading. The sign-in is looked at
    // before any request is sent.
    expect(await reader.read('a')).toEqual({ checked: 0, windows: [], unavailable: true });
    expect(service.requests).toEqual([]);
  },
);

test('a reset that no date can tell is left out', async () => {
  const reader = new CodexUsageReader({ authFor: async () => auth });
  // 1e15 seconds are 1e18 milliseconds, far past the 8.64e15 a date can hold. The percentage is
  // kept all the same.
  service.answer(path, { body: { rate_limit: { primary_window: { used_percent: 1, reset_at: 1e15 } } } });
  expect((await reader.read('a')).windows).toEqual([{ used: 1, seconds: null, reset: null }]);
});
