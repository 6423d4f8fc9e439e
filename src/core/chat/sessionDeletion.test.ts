/*
 * Deletes conversations on a real folder and looks at what remains on the disk and in the state of
 * the host. One test deletes while a reply is streaming, with the service's stream and its abort
 * replaced so that the stream ends exactly when it is aborted. The other deletes a conversation
 * whose stored file is broken.
 */
import { access, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { chatHostForTest } from '../../../testing/chatHost.ts';
import { BackendClient } from '../service/backendClient.ts';
import { ChatEngine } from './chatEngine.ts';
import { deleteSession } from './sessionDeletion.ts';

async function deletionForTest() {
  const chat = await chatHostForTest();
  const engine = new ChatEngine(chat.host);
  const sideChats = { endSideChatsOf: vi.fn(async () => {}) };
  const session = await chat.storedSession();
  const store = await chat.host.sessions.storeForSession(session.id);
  const folder = store!.getSessionDirectory(session.id);
  return {
    ...chat,
    engine,
    sideChats,
    session,
    folder,
    // Turns the rejection for a missing folder into false, so a test can simply compare.
    isOnDisk: () =>
      access(folder).then(
        () => true,
        () => false,
      ),
    delete: () => deleteSession({ host: chat.host, engine, sideChats }, session.id),
  };
}

test('a running conversation is stopped first, and nothing brings it back', async () => {
  const chat = await deletionForTest();
  const { host, engine, session } = chat;
  // Replaced at once by the resolver of the promise below; the mocked abort calls it, and the
  // stream waits for it.
  let onAborted = () => {};
  const aborted = new Promise<void>(resolve => (onAborted = resolve));
  const stream = vi.spyOn(BackendClient.prototype, 'streamChat');
  const streaming = new Promise<void>(resolve => {
    stream.mockImplementation(async (_request, callbacks) => {
      resolve();
      await aborted;
      // The last that the service had to say.
      await callbacks?.onHistoryAppend?.({ role: 'assistant', text: 'Late' });
      callbacks?.onStreamEnd?.();
    });
  });
  const abort = vi.spyOn(BackendClient.prototype, 'abort').mockImplementation(() => onAborted());
  onTestFinished(() => [stream, abort].forEach(spy => spy.mockRestore()));
  engine.startDetachedChatRun({ sessionId: session.id, requestId: 'r', text: 'Hello' }, false);
  await streaming;

  // Not awaited yet, so the next start is tried while the deletion is under way and the old run
  // still counts as active.
  const deleted = chat.delete();
  expect(() =>
    engine.startDetachedChatRun({ sessionId: session.id, requestId: 's', text: 'Again' }, false),
  ).toThrow('This thread already has an active run.');
  await deleted;
  expect(chat.events.at(-1)?.type).toBe('run_stopped');
  expect(chat.sideChats.endSideChatsOf).toHaveBeenCalledWith(session.id);
  expect(await chat.isOnDisk()).toBe(false);
  expect(host.state.isBusy(session.id)).toBe(false);
  expect(host.state.shellNotifications.size).toBe(0);
  // Deleting what is already gone must not throw.
  await chat.delete();
});

test('a conversation that cannot be read can be deleted', async () => {
  const chat = await deletionForTest();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // JSON that breaks off after a key, so parsing it fails.
  await writeFile(join(chat.folder, 'desktop.json'), '{"storageVersion":');
  await chat.delete();
  expect(await chat.isOnDisk()).toBe(false);
});
