import { expect, test } from 'vitest';
import { openPage, settled } from '../../../../testing/pageStore.ts';
import type { MessageReference } from '../../../protocol/conversation/messages.ts';
import { selectedRepository, shownError } from '../data/selectors.ts';

const refusal = (text: string) => {
  throw new Error(text);
};

test('a message sent into a new worktree takes its conversation there, or comes back', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }], {
    createWorktreeSession: () => refusal('Wait for active operations to finish before creating a worktree.'),
  });
  const createWorktree = desktop.requests.createWorktreeSession!;
  app.selection.selectNewWorktree('main');
  app.composer.onDraftChange('port it', [], 'a');
  app.runs.sendFromComposer('port it');
  await settled();
  expect(app.get()).toMatchObject({
    creatingWorktree: false,
    errorText: '',
    currentConversation: { id: 'a', composerDraftText: 'port it' },
  });
  expect(shownError(app.get())).toBe('Wait for active operations to finish before creating a worktree.');

  desktop.requests.createWorktreeSession = input =>
    desktop.add({ id: 'w', workspaceRoot: '/worktrees/w', workspaceKind: 'worktree', ...input });
  app.runs.sendFromComposer('port it');
  await settled();
  expect(createWorktree).not.toBe(desktop.requests.createWorktreeSession);
  expect(desktop.sent('startChat')).toMatchObject([{ sessionId: 'w', text: 'port it' }]);
  expect(selectedRepository(app.get())!.sessions).toMatchObject([{ id: 'w', title: 'port it' }]);
  expect([...desktop.sessions.keys()]).toEqual(['w']);
});

test('a message that waits for its worktree outlives the application, and is sent once', async () => {
  const { app, desktop } = await openPage([{ id: 'a', title: 'Boats' }, { id: 'b' }]);
  const create = desktop.requests.createWorktreeSession!;
  let finish = (_: unknown) => {};
  desktop.requests.createWorktreeSession = () => new Promise(resolve => (finish = resolve));
  const open = (id: string) => {
    app.selection.selectSession(selectedRepository(app.get())!, app.conversations.findSessionSummary(id)!);
    return settled();
  };
  app.composer.onDraftChange('port it', [], 'a');
  await settled();
  app.selection.selectNewWorktree('main');
  app.runs.sendFromComposer('port it');
  await settled();
  // What another start of the application finds.
  const restarted = await openPage([structuredClone(desktop.sessions.get('a')!)]);
  expect(restarted.app.get().currentConversation?.composerDraftText).toBe('port it');

  await open('b');
  await open('a');
  expect(app.get().currentConversation?.composerDraftText).toBe('');
  finish(create({ baseBranch: 'main' }));
  await settled();
  const [sent] = desktop.sent('startChat');
  expect(sent.text).toBe('port it');
  expect(desktop.sessions.get('a')).toMatchObject({ composerDraftText: '', unsentMessages: [] });
  // Until the main process has taken it.
  expect(desktop.sessions.get(sent.sessionId)!.unsentMessages).toMatchObject([{ id: sent.id }]);
});

test.each([
  ['a running terminal', { listTerminals: () => [{ id: 't' }] }, {}],
  ['a side chat', { listSideChats: () => [{ id: 'side' }] }, {}],
  ['an open page', {}, { workbench: { tabs: [{ id: 'p', kind: 'browser', title: 'Docs', url: '' }] } }],
])('a conversation without messages stays for the sake of %s', async (_, requests, fields) => {
  const { app, desktop } = await openPage([{ id: 'a', ...(fields as object) }], requests);
  app.selection.selectNewWorktree('main');
  app.runs.sendFromComposer('port it');
  await settled();
  expect(desktop.sent('startChat')).toHaveLength(1);
  expect(desktop.sent('deleteSession')).toEqual([]);
});

test('a message that cannot be moved into its new worktree leaves none behind', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }], { rebindSkillReferences: () => refusal('No.') });
  const references: MessageReference[] = [{ kind: 'command', slug: 'review' }];
  for (const _ of [1, 2]) {
    app.selection.selectNewWorktree('main');
    app.runs.sendFromComposer('port it', { references });
    await settled();
  }
  expect([...desktop.sessions.keys()]).toEqual(['a']);
  expect(desktop.sessions.get('a')).toMatchObject({ composerDraftText: 'port it', unsentMessages: [] });
});

test('a message that can no longer be sent once its worktree is made waits in the composer there', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }]);
  app.selection.selectNewWorktree('main');
  desktop.requests.createWorktreeSession = input => {
    app.signOut();
    return desktop.add({ id: 'w', ...input });
  };
  desktop.requests.bootstrap = () => refusal('Not now.');
  app.runs.sendFromComposer('port it');
  await settled();
  expect(app.get().currentConversation).toMatchObject({ id: 'w', composerDraftText: 'port it' });
  expect(desktop.sessions.get('w')?.composerDraftText).toBe('port it');
});
