/*
 * Exercises `CodexRequests` with mocked account and usage calls and a real session store. One
 * helper builds the instance and hands back the mocks, so each test can check the answer as well
 * as the calls that were let through or held back. The tests cover the question before
 * disconnecting, the choice of an account for a conversation, and the guard in front of usage
 * readings.
 */
import { expect, test, vi } from 'vitest';
import { scratchHome } from '../../../testing/scratchHome.ts';
import { DesktopSessionStore } from '../storage/conversations/desktopSessionStore.ts';
import { CodexRequests } from './codexRequests.ts';

const ada = { id: 'a', label: 'ada@example.com • Plus', primary: true };
const ben = { id: 'b', label: 'ben@example.com • Team', primary: false };

function requestsWith(accounts: (typeof ada)[], sessions = new DesktopSessionStore()) {
  const change = vi.fn(async () => {});
  const read = vi.fn(async () => ({ checked: 0, windows: [] }));
  // Read anew at each `isReplying` call, so a test can begin or end a reply after the instance has
  // been built.
  const replying = new Set<string>();
  const requests = new CodexRequests({
    accounts: { accounts: async () => accounts, change },
    usage: { read },
    sessions,
    isReplying: id => replying.has(id),
  });
  return { requests, change, read, replying };
}

const signInAgain = 'You’ll need to sign in again to use this account.';
const chooseAnother = 'Conversations that use it will ask you to choose another account.';

test.each([
  [[ada, ben], ada, `${signInAgain} ${chooseAnother} ben@example.com becomes the default.`],
  [[ada, ben], ben, `${signInAgain} ${chooseAnother}`],
  [[ada], ada, `${signInAgain} Codex models won’t be available until you connect an account again.`],
])('of %j, disconnecting %j asks first', async (accounts, account, detail) => {
  const { requests, change } = requestsWith(accounts);
  // The answer is a button's index: 0 is Cancel, and the 1 given further down is Disconnect.
  const ask = vi.fn(async () => 0);
  expect(await requests.change('remove', account.id, undefined, ask)).toEqual({ cancelled: true });
  const name = account.label.split(' ')[0];
  expect(ask).toHaveBeenCalledWith(expect.objectContaining({ message: `Disconnect ${name}?`, detail }));
  expect(change).not.toHaveBeenCalled();

  ask.mockResolvedValue(1);
  expect(await requests.change('remove', account.id, undefined, ask)).toBeUndefined();
  expect(change).toHaveBeenCalledWith(account.id, 'remove');
});

test('a conversation changes its account between replies only', async () => {
  const home = await scratchHome();
  const sessions = new DesktopSessionStore();
  const session = await sessions.createSession({ workspaceRoot: home });
  // A fixed time in the past: the check further down then shows that selecting an account leaves
  // `updatedAt` alone.
  await sessions.saveSession({ ...session, updatedAt: '2024-01-01T00:00:00.000Z' });
  const { requests, replying } = requestsWith([ada, ben], sessions);
  const select = (id: string, sessionId: unknown = session.id) =>
    requests.change('select', id, sessionId, async () => 0);
  const selected = async () => (await requests.list(session.id)).selected;

  // The first account counts as selected without a conversation, and also for a conversation that
  // has not chosen one yet.
  expect(await requests.list()).toEqual({ accounts: [ada, ben], selected: 'a' });
  expect(await selected()).toBe('a');
  await select('b');
  replying.add(session.id);
  await expect(select('a')).rejects.toThrow('Wait for the reply before switching accounts.');
  replying.clear();
  await expect(select('gone')).rejects.toThrow('Account unavailable.');
  expect(await selected()).toBe('b');
  expect((await sessions.loadSession(session.id))?.updatedAt).toBe('2024-01-01T00:00:00.000Z');

  // An empty session id is turned down as an invalid request, while an unknown one gets as far as
  // the store and is reported as not found.
  await expect(select('a', '')).rejects.toThrow('Invalid account selection.');
  await expect(select('a', 'gone')).rejects.toThrow('Session not found: gone');
  await expect(requests.list('gone')).rejects.toThrow('Session not found: gone');
});

test('usage is read for connected accounts only', async () => {
  const { requests, read } = requestsWith([ada]);
  await expect(requests.readUsage('b')).rejects.toThrow('Account unavailable.');
  await requests.readUsage('a', 'yes');
  // The text 'yes' arrives as false, since nothing but `true` itself forces a reading. The refused
  // 'b' never got this far.
  expect(read.mock.calls).toEqual([['a', false]]);
});
