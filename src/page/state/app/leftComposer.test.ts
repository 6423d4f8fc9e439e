/*
 * Checks that pictures and messages finished after the user left a conversation reach the right
 * draft. Both tests open two conversations, move between them and then look at what the desktop
 * was sent and what the page holds. settled() is awaited before the checks, because LeftComposer
 * works through its steps asynchronously, one after another.
 */
import { expect, test } from 'vitest';
import { openPage, settled } from '../../../../testing/pageStore.ts';
import type { AppStore } from './appStore.ts';
import { selectedRepository } from '../data/selectors.ts';

const image = { data: 'data:image/png;base64,AA==', mimeType: 'image/png' };
const other = { data: 'data:image/png;base64,BB==', mimeType: 'image/png' };
const started = { title: 'Boats', lastSubmittedAt: '2026-02-01T00:00:00.000Z' };

function open(app: AppStore, id: string) {
  app.selection.selectSession(selectedRepository(app.get())!, app.conversations.findSessionSummary(id)!);
  return settled();
}

test('what a message still waited for when its conversation was left follows it, and then it is sent', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }, { id: 'b', ...started }]);
  await open(app, 'a');
  app.composer.onDraftChange('look', [], 'a');
  await open(app, 'b');
  app.composer.onDraftChange('another', [], 'b');
  // Two different pictures, so that the expected images also show their order; the message is
  // handed over last and must carry both.
  app.composer.onAddImage(image, 'a');
  app.composer.onAddImage(other, 'a');
  app.leftComposer.send('look', [], 'a');
  await settled();
  expect(desktop.sent('startChat')).toMatchObject([{ sessionId: 'a', text: 'look', images: [image, other] }]);
  expect(desktop.sessions.get('a')).toMatchObject({ composerDraftText: '', images: [] });
  expect(app.get().composerImages).toEqual([]);
  expect(app.get().currentConversation).toMatchObject({ id: 'b', composerDraftText: 'another' });

  // It runs now, so the next one waits there.
  await desktop.bridge.saveSessionUiState({ sessionId: 'a', patch: { composerDraftText: 'more' } });
  // The stored draft was made to read 'more' first, as send does nothing when its text differs
  // from the draft.
  app.leftComposer.send('more', [], 'a');
  await settled();
  expect(desktop.sessions.get('a')!.messageQueue).toMatchObject([{ text: 'more' }]);
});

test('a picture that is ready late belongs to the draft that it was added to, wherever the user is', async () => {
  const { app, desktop } = await openPage([{ id: 'a' }, { id: 'b', ...started }]);
  await open(app, 'b');
  const { loadSession } = desktop.requests;
  let finish!: () => void;
  const isRead = new Promise<void>(resolve => (finish = resolve));
  // Holds the load until finish is called, which keeps conversation a on its way while the second
  // picture comes.
  desktop.requests.loadSession = id => isRead.then(() => loadSession!(id));
  app.composer.onAddImage(image, 'a');
  await open(app, 'a');
  const loads = desktop.sent('loadSession').length;
  app.composer.onAddImage(other, 'a');
  await settled();
  finish();
  await settled();
  expect(app.get().composerImages).toEqual([image, other]);
  // A long conversation isn't read once more while it is on its way.
  expect(desktop.sent('loadSession')).toHaveLength(loads);
  app.composer.onDraftChange('changed since', [], 'a');
  // 'look' no longer matches the draft, so this must send nothing; the next attempt matches and
  // takes both pictures with it.
  app.leftComposer.send('look', [], 'a');
  await settled();
  expect(desktop.sent('startChat')).toEqual([]);
  app.leftComposer.send('changed since', [], 'a');
  await settled();
  expect(desktop.sent('startChat')).toMatchObject([{ images: [image, other] }]);
  expect(app.get().composerRestoreRequest).toMatchObject({ text: '' });
});
