/*
 * Checks how the sidebar's list holds up when answers from the desktop come late or fail. Each
 * test opens a page on a fake desktop, changes conversations through the store and then reads
 * their summaries or the error text. Changes show before they are stored, so the tests hold back
 * or refuse an answer to see what remains.
 */
import { expect, test } from 'vitest';
import { openPage, settled } from '../../../../testing/pageStore.ts';
import type { AppStore } from '../app/appStore.ts';
import type { SessionTarget } from './conversationList.ts';
import { repositoriesOf } from '../data/selectors.ts';

const done = { title: 'Done', lastSubmittedAt: '2026-01-01T00:00:00Z' };

type Action = (app: AppStore, target: SessionTarget) => Promise<unknown>;

test.each<[string, Action, object | undefined]>([
  ['pinned', (app, target) => app.conversations.setSessionPinned(target, true), { pinned: true }],
  ['archived', (app, target) => app.conversations.archiveConversation(target, true), { archived: true }],
  [
    'archived with its project',
    (app, { repository }) => app.actions.setRepositoryArchived(repository, true),
    { archived: true },
  ],
  ['read', app => app.conversations.markAllRead(), { unread: false }],
  [
    'gone with its project',
    (app, { repository }) => app.actions.removeRepositoryFromSidebar(repository),
    undefined,
  ],
])('a list from before does not undo that a conversation is %s', async (_, act, expected) => {
  const { app, desktop } = await openPage([
    { id: 'a', ...done },
    // It has messages, so that it is worth archiving.
    { id: 'b', ...done, unread: true, messages: [{ role: 'user', text: 'Hi' }] },
  ]);
  const summary = () => app.conversations.findSessionSummary('b');
  const read = desktop.requests.bootstrap!;
  // Copied before the action, so that nothing the action stores can reach this list.
  const older = structuredClone(read());
  let answer = (_: unknown) => {};
  // Leaves the request open until `answer` is called, so that the action falls between asking for
  // the list and getting it.
  desktop.requests.bootstrap = () => new Promise(resolve => (answer = resolve));
  void app.refreshBootstrap();
  await settled();
  await act(app, { repository: repositoriesOf(app.get())[0]!, session: summary()! });
  answer(older);
  await settled();
  // Undefined is expected where the project was removed: the old list still holds `b`, and the
  // kept change has to take it out again.
  expect(summary()?.id).toBe(expected && 'b');
  if (expected) expect(summary()).toMatchObject(expected);

  // One from after that tells how things are, whoever has changed them.
  Object.assign(desktop.sessions.get('b')!, { pinned: false, archived: false, unread: true });
  // A change is kept until a list with a higher request number comes. If the held one was number
  // 2, the stored change carries 2 and outlives it; number 3 drops the change, and the desktop's
  // values count.
  desktop.requests.bootstrap = read;
  await app.refreshBootstrap();
  expect(summary()).toMatchObject({ pinned: false, archived: false, unread: true });
});

test('a flag that cannot be stored is taken back, and no other that has changed meanwhile', async () => {
  let refuse = (_reason: Error) => {};
  // Only the pin waits to be refused. The unread flag is saved at once, as its patch has no
  // `pinned`.
  const saveSessionUiState = ({ patch }: { patch: object }) =>
    'pinned' in patch ? new Promise((_, reject) => (refuse = reject)) : undefined;
  const { app } = await openPage(
    [
      { id: 'a', ...done },
      { id: 'b', ...done },
    ],
    { saveSessionUiState },
  );
  const summary = () => app.conversations.findSessionSummary('b')!;
  const target = { repository: repositoriesOf(app.get())[0]!, session: summary() };
  void app.conversations.setSessionPinned(target, true);
  await settled();
  expect(summary().pinned).toBe(true);
  // Set while the pin is still pending. Taking the pin back must restore only the names in its own
  // patch; restoring the whole earlier summary would lose this flag.
  app.conversations.markUnread('b');
  refuse(new Error('The disk is full.'));
  await settled();
  expect(summary()).toMatchObject({ pinned: false, unread: true });
});

test('when not all conversations of a project can be archived, one reads which is meant', async () => {
  const saveSessionUiState = ({ sessionId }: { sessionId: string }) => {
    if (sessionId === 'b') throw new Error('The agent still works in this conversation.');
  };
  const messages = [{ role: 'user' as const, text: 'Hi' }];
  const { app } = await openPage(
    [
      { id: 'a', ...done, messages },
      { id: 'b', ...done, title: 'Tides', messages },
    ],
    { saveSessionUiState },
  );
  await app.actions.setRepositoryArchived(repositoriesOf(app.get())[0]!, true);
  // The title stands before the reason because `b` isn't the conversation on show; without it the
  // message would seem to be about another one.
  expect(app.get().errorText).toBe('“Tides”: The agent still works in this conversation.');
});
