/*
 * Runs a `SettingsClient` against a fake host that records what is posted and a fake window whose
 * listener the test calls by hand. Answers can thus come in a chosen order or after the timeout,
 * and are matched by request id alone.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { SettingsClient } from './SettingsClient.ts';

afterEach(() => vi.useRealTimers());

function connect() {
  const posted: any[] = [];
  let tell: (message: unknown) => void = () => {};
  const client = new SettingsClient({ postMessage: (message: unknown) => posted.push(message) } as any, {
    onMessage(fn) {
      tell = fn;
      return () => {};
    },
  });
  // `place` counts the requests in the order they were asked, from 0; the id that the client made
  // up is read back from the posted message.
  const reply = (place: number, fields: object) =>
    tell({ type: 'settings:response', requestId: posted[place].requestId, ...fields });
  return { client, reply };
}

test('each answer finds its own request, in whatever order they come', async () => {
  const { client, reply } = connect();
  const profile = client.ask({ type: 'settings:getAuthProfile' }).answer;
  const servers = client.ask({ type: 'settings:mcpOpenFile' }).answer;
  const plans = client.ask({ type: 'settings:getPlans' }).answer;
  reply(1, { ok: true, data: { created: true } });
  // An empty error text counts as none, so the fallback wording is expected.
  reply(2, { ok: false, data: null, error: '' });
  reply(0, { ok: false, data: null, error: 'ENOSPC: no space left on device, write' });
  await expect(servers).resolves.toEqual({ created: true });
  await expect(plans).rejects.toThrow('Request failed.');
  await expect(profile).rejects.toThrow('The disk is full.');
});

test("an answer that comes too late is nobody's", async () => {
  vi.useFakeTimers();
  const { client, reply } = connect();
  const { answer } = client.ask({ type: 'settings:getPlans' });
  // Exactly the default timeout: the timer fires, rejects and forgets the id, so the reply below
  // finds no request.
  vi.advanceTimersByTime(20_000);
  reply(0, { ok: true, data: { plans: [] } });
  await expect(answer).rejects.toThrow('Request timed out.');
});
