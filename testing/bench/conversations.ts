/*
 * Measures the conversation store in two ways: whether appending slows down as a history grows,
 * and how loading compares with plain reading and parsing. The conversations are made on first use
 * and then shared by the later rounds, each in a folder of its own below one temporary folder.
 * Making one falls into the first round, which the bench doesn't count.
 */
import { mkdtemp, readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ProjectSessionFileStore } from '../../src/core/storage/conversations/projectSessionFileStore.ts';
import type { CanonicalMessage } from '../../src/protocol/conversation/messages.ts';
import { compare } from '../bench.ts';

const folder = await mkdtemp(join(tmpdir(), 'conversations-'));
const conversationByLength = new Map<number, Promise<Conversation>>();

// Both sides append to the same two conversations in each round, so these grow: with the uncounted
// first round, by 302 messages. The short one is thus a few hundred long at the end, still far
// from 20,000.
compare({
  name: 'append a message to a history of 20,000',
  yardstickName: 'to one of 200',
  aim: 1.3,
  rounds: 301,
  ours: () => appendMessage(20_000),
  yardstick: () => appendMessage(200),
});

compare({
  name: 'load a conversation of 10,000 messages',
  yardstickName: 'reading and parsing its lines',
  aim: 2,
  rounds: 31,
  ours: async () => {
    const { store, id } = await conversationWith(10_000);
    await store.readSession(id);
  },
  // Reads the log that the store itself has written, so both sides work on the same messages. The
  // number of lines isn't checked.
  yardstick: async () => {
    const { store, id } = await conversationWith(10_000);
    const log = await readFile(join(store.getSessionDirectory(id), 'history.jsonl'), 'utf8');
    log
      .trimEnd()
      .split('\n')
      .map(line => JSON.parse(line));
  },
});

interface Conversation {
  store: ProjectSessionFileStore;
  id: string;
}

/**
 * Keeps the promise rather than its result, so that a call during the creation waits for the same
 * conversation instead of writing a second one into the same folder.
 */
function conversationWith(messageCount: number) {
  let conversation = conversationByLength.get(messageCount);
  if (!conversation) {
    conversation = createConversation(messageCount);
    conversationByLength.set(messageCount, conversation);
  }
  return conversation;
}

/** A conversation with a turn under way, and its transcript in the record as the page keeps it. */
async function createConversation(messageCount: number): Promise<Conversation> {
  const id = `conversation-${messageCount}`;
  const store = new ProjectSessionFileStore(join(folder, id));
  const messages = Array.from({ length: messageCount }, (_, index) => messageAt(index));
  await store.writeSession({ id, messageCount, chat: messages.map(({ text }) => ({ type: 'reply', text })) });
  await store.initializeForkSessionHistory(id, messages);
  await store.startSessionHistoryTurn(id, { role: 'user', text: 'Go on' });
  return { store, id };
}

/** What a run does for each message: it brings the record up to date and adds the message to the log. */
async function appendMessage(historyLength: number) {
  const { store, id } = await conversationWith(historyLength);
  await store.updateSessionRecord(id, record => ({
    ...record,
    updatedAt: Date.now(),
    messageCount: (record.messageCount as number) + 1,
  }));
  // Index 3 is the plain answer without a tool call, so each append adds the same text whatever
  // the length of the history.
  await store.appendSessionHistoryMessage(id, messageAt(3));
}

/** A question, a tool call, its result and the answer, over and over. */
function messageAt(index: number): CanonicalMessage {
  // The call and its result must carry the same id, so the index is rounded down to a multiple of
  // four: 5 and 6 both give `call-4`.
  const callId = `call-${index - (index % 4)}`;
  switch (index % 4) {
    case 0:
      return { role: 'user', text: `Where is number ${index} read, and why does it fail on Windows?` };
    case 1:
      return {
        role: 'assistant',
        text: 'Let me look.',
        toolCalls: [
          { id: callId, type: 'function', function: { name: 'read_file', arguments: '{"path":"src/a.ts"}' } },
        ],
      };
    case 2:
      return {
        role: 'tool',
        toolCallId: callId,
        toolName: 'read_file',
        text: "const a = 'one';\n".repeat(30),
      };
    default:
      return {
        role: 'assistant',
        text: 'It is read at the start, before the path is made absolute. '.repeat(5),
      };
  }
}
