/*
 * Checks that deleteSession ends what a conversation has going on before it removes what is stored
 * of it. deletionForTest joins a chat host, a real ChatEngine and a mocked owner of side chats
 * around one stored session. Two tests hold a run or a write open, start the deletion, let the
 * held work finish and then look for the session's folder. The others look at tool outputs and at
 * a session file that cannot be parsed.
 */
import { access, mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { chatHostForTest } from '../../../../testing/chatHost.ts';
import { sideRunId } from '../../../protocol/conversation/sideChats.ts';
import { BackendClient } from '../../service/backendClient.ts';
import { buildTerminalToolResult } from '../../storage/conversations/toolOutputs.ts';
import { ChatEngine } from '../runs/chatEngine.ts';
import { deleteSession } from './sessionDeletion.ts';

async function deletionForTest() {
  const chat = await chatHostForTest();
  const engine = new ChatEngine(chat.host);
  const sideChats = { endSideChatsOf: vi.fn(async () => {}) };
  const session = await chat.storedSession();
  const store = await chat.host.sessions.storeForSession(session.id);
  // Asked for before anything is deleted, so that isOnDisk still has a path to look at afterwards.
  const folder = store!.getSessionDirectory(session.id);
  return {
    ...chat,
    engine,
    sideChats,
    session,
    folder,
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
  let onAborted = () => {};
  // The mocked stream waits for this promise, and only the mocked abort resolves it. If the
  // deletion did not cancel the run, the test would hang.
  const aborted = new Promise<void>(resolve => (onAborted = resolve));
  const stream = vi.spyOn(BackendClient.prototype, 'streamChat');
  // Resolves once the engine has called streamChat, so the deletion meets a run that is really
  // under way.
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
  // The spies sit on the prototype, which all clients in this file share, so they must go even if
  // the test fails.
  onTestFinished(() => [stream, abort].forEach(spy => spy.mockRestore()));
  engine.startDetachedChatRun({ sessionId: session.id, requestId: 'r', text: 'Hello' }, false);
  await streaming;

  // Not awaited yet: the second run has to be asked for while the deletion is still going on.
  const deleted = chat.delete();
  expect(() =>
    engine.startDetachedChatRun({ sessionId: session.id, requestId: 's', text: 'Again' }, false),
  ).toThrow('This thread already has an active run.');
  await deleted;
  expect(chat.events.at(-1)?.type).toBe('run_stopped');
  expect(chat.sideChats.endSideChatsOf).toHaveBeenCalledWith(session.id);
  expect(await chat.isOnDisk()).toBe(false);
  expect(host.state.isBusy(session.id)).toBe(false);
  // The deletion forgets these twice, the second time after the run has ended, because a run can
  // add one until then.
  expect(host.state.shellNotifications.size).toBe(0);
  // Deleting what is already gone must succeed too.
  await chat.delete();
});

test('a change that still waits to be written does not bring it back', async () => {
  const chat = await deletionForTest();
  const { sessions } = chat.host;
  let write = () => {};
  // This write takes the session's queue first. The deletion clears the session in the same queue,
  // so the late save comes before it and is removed with the rest.
  const isWritten = sessions.serializeSessionTurnStartWrite(chat.session.id, async () => {
    await new Promise<void>(resolve => (write = resolve));
    await sessions.saveSession({ ...chat.session, title: 'Late' });
  });
  const deleted = chat.delete();
  // So late that a deletion that didn't wait would be over.
  await vi.waitFor(() => expect(chat.host.state.deletingSessions.size).toBe(1));
  await sleep(50);
  // By now the queued callback has replaced the empty function with the promise's resolve. An
  // earlier call could do nothing and leave the write waiting.
  write();
  await Promise.all([isWritten, deleted]);
  expect(await chat.isOnDisk()).toBe(false);
});

test.each(['local', 'worktree'] as const)(
  'the outputs of tools go with their conversation, also those of its side chats: %s',
  async workspaceKind => {
    const chat = await deletionForTest();
    const workspaceRoot = workspaceKind === 'local' ? chat.workspaceRoot : join(chat.home, 'worktree');
    await mkdir(workspaceRoot, { recursive: true });
    // The deletion loads the session from the store, so the changed workspace has to be saved
    // there.
    await chat.host.sessions.saveSession({ ...chat.session, workspaceKind, workspaceRoot });
    const other = await chat.storedSession();
    const save = async (sessionId: string) => {
      // This makes 70,000 characters, enough for the result to name a file with the full output.
      const stdout = 'secret '.repeat(10_000);
      const terminal = { command: 'make', exitCode: 0, stdout, stderr: '' };
      const result = await buildTerminalToolResult({ ...terminal, workspaceRoot, sessionId, toolId: 'call' });
      return result.full_output_path as string;
    };
    // The first output belongs to another conversation and must outlast the deletion. The other
    // two belong to the deleted one and to its side chat.
    const [kept, ...own] = await Promise.all(
      [other.id, chat.session.id, sideRunId(chat.session.id, 'side-chat')].map(save),
    );
    await chat.delete();
    await access(kept);
    for (const path of own) await expect(access(path)).rejects.toThrow('ENOENT');
  },
);

test('a conversation that cannot be read can be deleted', async () => {
  const chat = await deletionForTest();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The JSON breaks off after the colon, so loading fails. The deletion then warns, goes on
  // without the session and skips the worktree cleanup.
  await writeFile(join(chat.folder, 'desktop.json'), '{"storageVersion":');
  await chat.delete();
  expect(await chat.isOnDisk()).toBe(false);
});
