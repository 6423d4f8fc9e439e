/*
 * Runs summarizeSession on a chat host for tests, with the service's answer replaced by a
 * callback. The callback runs while the summary is still pending, so a test can change or delete
 * the conversation at that very moment. Afterwards the tests compare the error, the stored
 * conversation, the events and whether the host still counts as busy.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { chatHostForTest } from '../../../../testing/chatHost.ts';
import { serviceForTest } from '../../../../testing/service/forTests.ts';
import { SESSION_EXPIRED } from '../../../protocol/conversation/conversation.ts';
import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import { BackendClient } from '../../service/backendClient.ts';
import type { ChatRequest } from '../../service/chatRequest.ts';
import { summarizeSession } from './summarizeSession.ts';

type Answer = Awaited<ReturnType<BackendClient['summarizeChat']>>;

/**
 * The id is the one that the tool message below answers, so this call is complete and nothing of
 * it has to survive a summary.
 */
const toolCalls = [{ id: 'c', type: 'function' as const, function: { name: 'list_dir', arguments: '{}' } }];
/**
 * Two of the three count as said by either side, which is the least that can be summarized; the
 * tool's result does not count.
 */
const messages: CanonicalMessage[] = [
  { role: 'user', text: 'Hello' },
  { role: 'assistant', text: 'Hi', toolCalls },
  { role: 'tool', text: '{}', toolCallId: 'c' },
];

function summaryService(answer: () => Promise<Answer>) {
  // The client is created deep inside summarizeSession, so the method is replaced on the
  // prototype, where every instance finds it.
  const service = vi.spyOn(BackendClient.prototype, 'summarizeChat').mockImplementation(answer);
  onTestFinished(() => service.mockRestore());
  return service;
}

test('what the user changes while the summary is made stays', async () => {
  const { host, events, storedSession, reload } = await chatHostForTest();
  // Usage starts out set, so that null further down proves that the summary has cleared it.
  const { id } = await storedSession({ messages, contextUsage: { usedTokens: 9 } as never });
  summaryService(async () => {
    // The first summary is registered by now, so a second is refused. It throws before its try
    // block, and therefore neither removes the first one's entry nor sends an event.
    await expect(summarizeSession(host, id)).rejects.toThrow('Stop the active run before summarizing.');
    await host.sessions.updateSession(id, { title: 'Mine', composerDraftText: 'Next' });
    return { summary: ' They greet. ', model: 'small' };
  });
  const saved = await summarizeSession(host, id);
  const stored = await reload(id);
  expect(stored).toMatchObject({ title: 'Mine', composerDraftText: 'Next', contextUsage: null });
  // The tool's result is dropped, and the new system message stands in front of what was said.
  expect(stored?.messages.map(({ role }) => role)).toEqual(['system', 'user', 'assistant']);
  expect(stored?.messages[0].text).toContain('They greet.');
  expect(saved.messages).toEqual(stored?.messages);
  // The order matters: the summary is told after it is saved, and the end of summarizing comes
  // last, from the finally block.
  expect(events).toMatchObject([
    { type: 'summary', reason: 'manual', model: 'small', message: { role: 'system' }, loading: false },
    { type: 'status', id: 'summary', message: 'Chat context summarized.', persist: true, loading: false },
    { type: 'complete', session: { title: 'Mine' } },
    { type: 'summarizing', isUnderWay: false },
  ]);
  expect(host.state.isBusy(id)).toBe(false);
});

test('a summary does not bring a deleted conversation back', async () => {
  const { host, events, storedSession, reload } = await chatHostForTest();
  const { id } = await storedSession({ messages });
  summaryService(async () => {
    // The request began with a stored conversation. The save reads it again, finds none and throws
    // instead of writing.
    await host.sessions.clearSession(id);
    return { summary: 'Late' };
  });
  const failure = `Session not found: ${id}`;
  await expect(summarizeSession(host, id)).rejects.toThrow(failure);
  expect(await reload(id)).toBeNull();
  // One event in all: the failure comes before the summary or its completion could be told.
  expect(events).toEqual([{ type: 'summarizing', sessionId: id, isUnderWay: false, failure }]);
});

test('an expired session is called so, and the window can offer to sign in', async () => {
  const { host, storedSession } = await chatHostForTest();
  const { id } = await storedSession({ messages });
  const service = await serviceForTest();
  // Bound before summaryService replaces the method; taken afterwards, it would call the
  // replacement, and so itself, again.
  const ask = BackendClient.prototype.summarizeChat.bind(new BackendClient(service.url));
  summaryService(() => ask({} as ChatRequest));
  await expect(summarizeSession(host, id)).rejects.toThrow(SESSION_EXPIRED);
});

// The first row fails before the service is asked, so its null answer is not used. In the second,
// the answer is blank once trimmed.
test.each<[string, CanonicalMessage[], Answer, string]>([
  ['a question alone', messages.slice(0, 1), null, 'There is not enough conversation to summarize yet.'],
  ['an empty answer', messages, { summary: ' \n' }, 'Summary returned empty.'],
])('%s leaves the conversation as it is', async (_name, messages, answer, message) => {
  const { host, storedSession, reload } = await chatHostForTest();
  const { id } = await storedSession({ messages });
  const before = await reload(id);
  summaryService(async () => answer);
  await expect(summarizeSession(host, id)).rejects.toThrow(message);
  expect(await reload(id)).toEqual(before);
  expect(host.state.isBusy(id)).toBe(false);
});
