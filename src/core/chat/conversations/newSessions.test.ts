/*
 * Makes conversations through forkSession, createSession and createWorktreeSession on a test host
 * and compares what they return, what is stored and what remains after a failure. The fork tests
 * store a source, fork it at a message index and check which messages, transcript rows, quotes and
 * output files the copy has. The worktree tests replace the Git functions of the host, so a plain
 * folder serves as the worktree. Steps within a test build on each other, above all in the last
 * one, where the list of removals and the flush count run on from attempt to attempt.
 */
import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { chatHostForTest } from '../../../../testing/chatHost.ts';
import { noShellNotifications } from '../../../../testing/chatNeighbours.ts';
import type {
  CanonicalMessage,
  MessageReference,
  MessageRole,
} from '../../../protocol/conversation/messages.ts';
import { buildTerminalToolResult } from '../../storage/conversations/toolOutputs.ts';
import { createSession, createWorktreeSession, forkSession } from './newSessions.ts';

/**
 * The turn id ties a message to the rows of the transcript. Without one, the spread adds no
 * localMeta at all.
 */
const said = (role: MessageRole, text: string, turnId?: string): CanonicalMessage => ({
  role,
  text,
  ...(turnId && { localMeta: { turnId } }),
});
const textsOf = (messages: { text?: string }[] = []) => messages.map(({ text }) => text);

test('a fork begins like its source, and ends before the next question', async () => {
  const { host, storedSession, reload } = await chatHostForTest();
  const source = await storedSession({
    codexConnection: 'account',
    composerDraftText: 'Draft',
    messages: [said('user', 'A'), said('assistant', 'a'), said('user', 'B'), said('assistant', 'b')],
  });
  // The next user message after index 0 is at index 2, so the fork takes the slice from 0 to 2,
  // which is "A" and "a".
  const fork = await forkSession(host, source.id, 0);
  expect(textsOf(fork.messages)).toEqual(['A', 'a']);
  expect(await reload(fork.id)).toMatchObject({
    title: 'Boats (fork)',
    codexConnection: 'account',
    composerDraftText: '',
    messages: fork.messages,
  });
  expect((await host.repositories.list()).activeSessionId).toBe(fork.id);
  // No user message follows index 2, so the slice has no end and all four messages are kept.
  expect(textsOf((await forkSession(host, source.id, 2)).messages)).toEqual(['A', 'a', 'B', 'b']);

  // 0.5 and NaN are no integers, and -1 and 4 lie outside the four messages, so each finds no fork
  // point.
  for (const index of [-1, 0.5, 4, NaN]) {
    await expect(forkSession(host, source.id, index)).rejects.toThrow('Fork point was not found.');
  }
  await expect(forkSession(host, source.id, 1)).rejects.toThrow('only be forked from a user message');
});

test('what a fork quotes of its source is its own', async () => {
  const { host, storedSession } = await chatHostForTest();
  const source = await storedSession();
  // The quoted text is itself the source's id. It must stay as it is while the sessionId beside it
  // changes, so replacing the id throughout the message would fail here.
  const quote = (sessionId: string) => ({ kind: 'quote', quote: { text: source.id, sessionId } });
  const references = [quote(source.id), quote('other')] as unknown as MessageReference[];
  await host.sessions.saveSession({
    ...source,
    messages: [{ ...said('user', 'A'), localMeta: { references } }],
  });
  const fork = await forkSession(host, source.id, 0);
  expect(fork.messages[0]!.localMeta?.references).toEqual([quote(fork.id), quote('other')]);
});

test('a fork of a running conversation leaves out the tool call that is still going on, but not what was said', async () => {
  const { host, storedSession, reload } = await chatHostForTest();
  let source = await storedSession();
  // The turn is started and not ended, which makes the source a running conversation.
  source = await host.sessions.startSessionTurn({ ...source, messages: [said('user', 'Look')] });
  const toolCalls = [{ id: 'c', type: 'function' as const, function: { name: 'list_dir', arguments: '{}' } }];
  const call: CanonicalMessage = { role: 'assistant', text: 'Let me', toolCalls };
  await host.sessions.appendCanonicalHistoryMessage(
    { ...source, messages: [...source.messages, call] },
    call,
  );
  const fork = await forkSession(host, source.id, 0);
  // The call has no result yet, so it is dropped from the assistant's message while the text
  // beside it stays.
  expect(fork.messages).toEqual([said('user', 'Look'), said('assistant', 'Let me')]);
  // The fork has no run of its own, so it must not load as one that was cut off.
  expect(await reload(fork.id)).toMatchObject({ messages: fork.messages, interrupted: false });
});

test('a fork has what its last reply had said until it failed', async () => {
  const { host, storedSession } = await chatHostForTest();
  const messages = [said('user', 'A'), said('assistant', 'a'), said('user', 'B')];
  const source = await storedSession({ messages, brokenReply: 'Half' });
  // Index 2 is the last turn, so the broken reply is added as an assistant message. From index 0
  // the copy ends before "B", and the broken reply belongs to a later turn.
  expect(textsOf((await forkSession(host, source.id, 2)).messages)).toEqual(['A', 'a', 'B', 'Half']);
  expect(textsOf((await forkSession(host, source.id, 0)).messages)).toEqual(['A', 'a']);
});

test('a fork keeps the long outputs that its history tells of when its source is deleted', async () => {
  const { host, storedSession, workspaceRoot } = await chatHostForTest();
  const source = await storedSession();
  const save = async (sessionId: string, stdout: string) => {
    // The tool id is the same for both saves, so the second one comes from the same call of the
    // same conversation, with other output.
    const owner = { workspaceRoot, sessionId, toolId: 'call' };
    const command = { command: 'make', exitCode: 0, stdout: stdout.repeat(20_000), stderr: '' };
    return (await buildTerminalToolResult({ ...owner, ...command })).full_output_path as string;
  };
  const path = await save(source.id, 'a');
  // The path stands in JSON, before a full stop, and as the beginning of a longer path. The first
  // two must come to name the fork's file; the third names another file and must stay.
  const answer = said('assistant', `${JSON.stringify({ path })} See ${path}. Not ${path}.old`);
  await host.sessions.saveSession({ ...source, messages: [said('user', 'A'), answer] });
  const fork = await forkSession(host, source.id, 0);
  // A model may number its calls anew.
  await save(source.id, 'b');
  // From here on the source's outputs can't help: the fork has to read a copy made when it was
  // forked.
  await host.sessions.clearSession(source.id);

  const text = fork.messages[1]!.text!;
  // The JSON ends at the first space, as JSON.stringify puts none between its tokens.
  const own = JSON.parse(text.slice(0, text.indexOf(' '))).path;
  expect(text).toContain(`See ${own}. Not ${path}.old`);
  // Still the first output, although the source saved "b" for the same call after the fork.
  expect(await readFile(own, 'utf8')).toBe('a'.repeat(20_000));
  // The copy belongs to the fork and goes with it.
  await host.sessions.clearSession(fork.id);
  await expect(readFile(own)).rejects.toThrow('ENOENT');
});

test('a fork of a summarized conversation shows what came before the summary', async () => {
  const { host, storedSession, reload, workspaceRoot } = await chatHostForTest();
  // Two rows for each turn, six in all. Just the question carries the turn id; the answer belongs
  // to the question before it.
  const rows = ['old', 'a', 'b'].flatMap(turnId => [
    { type: 'ask', id: `row-${turnId}`, turnId },
    { type: 'answer', text: turnId },
  ]);
  // The "old" turn survives only as rows, since the summary has taken the place of its messages.
  // "Lost" is the reverse, a message whose turn id no row has.
  const source = await storedSession({
    chat: rows,
    messages: [
      { ...said('system', 'Summary'), meta: { kind: 'conversation_summary' } },
      said('user', 'A', 'a'),
      said('assistant', 'a'),
      said('user', 'Lost', 'unknown'),
      said('user', 'B', 'b'),
    ],
  });
  const fork = await reload((await forkSession(host, source.id, 1)).id);
  expect(textsOf(fork?.messages)).toEqual(['Summary', 'A', 'a']);
  // The transcript reaches back before the summary and stops ahead of turn "b", where the messages
  // stop too.
  expect(fork?.chat.map(({ type, turnId, text }) => [type, turnId ?? text])).toEqual([
    ['ask', 'old'],
    ['answer', 'old'],
    ['ask', 'a'],
    ['answer', 'a'],
  ]);
  // Index 4 is the last user message, so all six rows are kept.
  expect((await forkSession(host, source.id, 4)).chat).toHaveLength(rows.length);

  // The transcript is cut before the new conversation is created, so a turn that can't be matched
  // leaves no half-made fork in the list.
  const before = await host.sessions.listSessionSummaries(workspaceRoot);
  await expect(forkSession(host, source.id, 3)).rejects.toThrow(
    'The selected turn could not be matched to the saved transcript.',
  );
  expect(await host.sessions.listSessionSummaries(workspaceRoot)).toEqual(before);
});

test('a conversation is made in a worktree only when that belongs to the project', async () => {
  const { host, home, workspaceRoot, reload } = await chatHostForTest();
  const worktree = join(home, 'worktree');
  await mkdir(worktree);
  const input = { workspaceRoot: worktree, projectRoot: workspaceRoot, workspaceName: 'side', model: 'm' };
  await expect(createSession(host, input)).rejects.toThrow(
    'The selected worktree does not belong to this project.',
  );
  // The worktree is checked before the project is registered, so a refusal leaves no project
  // behind.
  expect((await host.repositories.list()).repositories).toEqual([]);

  vi.spyOn(host.workspace, 'listGitWorktrees').mockResolvedValueOnce([{ path: worktree }]);
  const { id } = await createSession(host, input);
  expect(await reload(id)).toMatchObject({
    title: 'New chat',
    model: 'm',
    workspaceKind: 'worktree',
    workspaceName: 'side',
    empty: true,
  });
  const { repositories, activeSessionId } = await host.repositories.list();
  // The project is registered under its own root and not under the worktree's.
  expect(repositories.map(repository => repository.workspaceRoot)).toEqual([workspaceRoot]);
  expect(activeSessionId).toBe(id);
  await expect(createSession(host, { workspaceRoot: '' })).rejects.toThrow('Workspace root is required.');
});

test('a new worktree goes again when its conversation could not be made, but not from under one', async () => {
  const removed: string[] = [];
  const { host, home, workspaceRoot } = await chatHostForTest();
  const worktree = join(home, 'worktree');
  await mkdir(worktree);
  // The spy counts how often whileNoRunIsActive releases the waiting notifications, once for each
  // attempt that got to run.
  host.state.shellNotifications.set('any', { ...noShellNotifications, flush: vi.fn() });
  Object.assign(host, {
    workspace: {
      ...host.workspace,
      listGitWorktrees: async () => [{ path: worktree }],
      createGeneratedGitWorktree: async () => {
        // The change must already be marked as pending while Git works, because that keeps runs
        // from starting meanwhile.
        expect(host.state.workspaceMutationPending).toBe(true);
        return { workspaceRoot: worktree, workspaceName: 'abc1234', branch: 'orvanteel/abc1234' };
      },
      // push returns the new length, so this notes the folder and reports it as removed. The
      // folder itself stays on disk for the next attempt.
      removeUnusedManagedGitWorktree: async (_project: string, folder: string) => removed.push(folder) > 0,
    },
  });
  const create = () => createWorktreeSession(host, { projectRoot: workspaceRoot, baseBranch: 'main' });

  // Saving fails, so no conversation uses the worktree and cleanup removes it.
  vi.spyOn(host.sessions, 'saveSession').mockRejectedValueOnce(new Error('Disk full'));
  await expect(create()).rejects.toThrow('Disk full');
  expect(removed).toEqual([worktree]);

  // This fails after the conversation was saved. That one now works in the worktree, so the list
  // of removals does not grow.
  vi.spyOn(host.repositories, 'setActiveSession').mockRejectedValueOnce(new Error('Disk full'));
  await expect(create()).rejects.toThrow('Disk full');
  expect(removed).toEqual([worktree]);

  const quitting = vi.spyOn(host, 'isQuitting').mockReturnValue(true);
  // The conversation left by the attempt before has to go first, or cleanup would spare the
  // worktree for its sake.
  await host.sessions.clearSession((await host.sessions.listSessionSummaries(workspaceRoot))[0].id);
  await expect(create()).rejects.toThrow('The application is being closed.');
  // Quitting is noticed after the worktree was made, so it is removed a second time.
  expect(removed).toEqual([worktree, worktree]);
  quitting.mockRestore();

  expect(host.state.workspaceMutationPending).toBe(false);
  // Three attempts ran and failed, and each one cleared the pending change and flushed.
  expect(host.state.shellNotifications.get('any')?.flush).toHaveBeenCalledTimes(3);
  // A run in any conversation is enough to refuse, before a worktree is made.
  host.state.activeRunTasks.set('other', Promise.resolve());
  await expect(create()).rejects.toThrow('Wait for active operations to finish before creating a worktree.');
});
