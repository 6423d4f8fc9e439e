/*
 * Checks how saveSessionUiState stores what the page has changed: which fields pass, how sent rows
 * are joined to the stored transcript, and what archiving ends. Each test stores sessions in a
 * test host, saves patches and then reads the session back or looks at the calls of mocks.
 */
import { expect, test, vi } from 'vitest';
import { chatHostForTest } from '../../../../testing/chatHost.ts';
import { noShellNotifications } from '../../../../testing/chatNeighbours.ts';
import { sanitizeSessionUiStatePatch, saveSessionUiState } from './sessionUiState.ts';

test('wrong fields are left out, and the others are stored', async () => {
  const { host, storedSession, reload } = await chatHostForTest();
  const event = vi.fn();
  Object.assign(host, { remote: { ...host.remote, event } });
  const lastSubmittedAt = '2030-01-01T00:00:00.000Z';
  const messages = [{ role: 'user' as const, text: 'Hello' }];
  const contextUsage = { usedTokens: 5 } as never;
  const { id } = await storedSession({ lastSubmittedAt, messages, contextUsage });
  // The whole stored session is kept, so the comparison below also catches a change to a field
  // that should have stayed.
  const before = await reload(id);
  await saveSessionUiState(host, id, {
    title: 'Not mine',
    messages: [],
    id: 'other',
    yolo: true,
    chat: 'x',
    workbench: { tabs: 'x' },
    model: ' cedar ',
    mode: 'fly',
    composerDraftText: '',
    lastSubmittedAt: '2020-01-01',
    contextUsage: null,
    pinned: 'yes',
    unread: true,
  });
  // The model is trimmed, and null passes as a value because only undefined is dropped.
  expect(await reload(id)).toEqual({ ...before, model: 'cedar', contextUsage: null, unread: true });
  // The event takes its values from the saved entry, so it carries the stored mode and not the
  // refused "fly".
  expect(event.mock.calls).toEqual([
    [{ type: 'session_meta', sessionId: id, meta: { mode: 'agent', model: 'cedar' } }],
  ]);
  expect(sanitizeSessionUiStatePatch([])).toEqual({});
  await expect(saveSessionUiState(host, 'gone', { workbench: { tabs: [] } })).rejects.toThrow(
    'Session not found: gone',
  );
  // The workbench state is set only after the session was found, so an unknown id leaves no entry
  // behind.
  expect(host.state.sessionWorkbenchStates.has('gone')).toBe(false);
});

test("rows that stay needn't be sent again, unless others are stored than the page knows", async () => {
  const { host, storedSession, reload } = await chatHostForTest();
  const row = (text: string) => ({ id: text, type: 'notice', text });
  const { id } = await storedSession({ chat: ['a', 'b', 'c'].map(row) });
  // Of the three stored rows the first two stay and the sent one follows: a, b, then d in place of
  // c.
  await saveSessionUiState(host, id, { chat: [row('d')], unread: true }, { count: 2, of: 3 });
  const saved = { chat: ['a', 'b', 'd'].map(row), unread: true };
  expect(await reload(id)).toMatchObject(saved);
  // The page counts four rows where three are stored. The whole patch is refused, so unread stays
  // true as well.
  const late = saveSessionUiState(host, id, { chat: [row('e')], unread: false }, { count: 4, of: 4 });
  await expect(late).rejects.toThrow('Another transcript is stored');
  expect(await reload(id)).toMatchObject(saved);
});

test('archiving ends what goes on and removes the worktree, unless another conversation works there', async () => {
  const { host, home, storedSession } = await chatHostForTest();
  const remove = vi.fn(async () => true);
  const kill = vi.fn();
  // Archiving does not wait for this call, so its failure must not keep the rest from being done.
  const disable = vi.fn(async () => Promise.reject(new Error('Offline')));
  const workspaceRoot = `${home}/worktree`;
  const terminals = [
    { id: 'inside', cwd: workspaceRoot },
    { id: 'elsewhere', cwd: home },
  ];
  Object.assign(host, {
    remote: { ...host.remote, disable },
    workspace: {
      ...host.workspace,
      removeUnusedManagedGitWorktree: remove,
      terminals: { ...host.workspace.terminals, list: () => terminals, kill },
    },
  });
  const first = await storedSession({ workspaceRoot, workspaceKind: 'worktree' });
  const second = await storedSession({ workspaceRoot, workspaceKind: 'worktree' });
  const cancel = vi.fn();
  host.state.shellNotifications.set(first.id, { ...noShellNotifications, cancel });

  // The side run's entry names the first conversation as its owner, which is enough to refuse
  // archiving it.
  host.state.sideRuns.set(`${first.id}-side`, first.id);
  await expect(saveSessionUiState(host, first.id, { archived: true })).rejects.toThrow(
    'The agent still works in this conversation or in a side chat of it.',
  );
  host.state.sideRuns.clear();
  await saveSessionUiState(host, first.id, { archived: false });
  expect(disable).not.toHaveBeenCalled();
  await saveSessionUiState(host, first.id, { archived: true });
  // The worktree stays for now, because the second conversation, not yet archived, works in the
  // same folder.
  expect([disable, cancel, remove].map(({ mock }) => mock.calls.length)).toEqual([1, 1, 0]);
  await saveSessionUiState(host, second.id, { archived: true });
  expect(remove).toHaveBeenCalledOnce();
  // Only the terminal whose folder is the worktree is ended; the one in the home folder goes on.
  expect(kill.mock.calls).toEqual([['inside']]);
});
