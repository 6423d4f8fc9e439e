/*
 * Starts a writing process again and again over one folder, kills it at a random moment, and then
 * reads the conversation with a store of its own. The writer prints a message's text only after
 * its write has resolved, so the printed texts are a lower bound of what must be on the disk.
 * Folder and list of acknowledged texts live through the rounds, so each round also checks that
 * recovery from earlier kills has kept what came before.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as delay } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { folderForTest } from '../../../../testing/folderForTest.ts';
import { programForTest } from '../../../../testing/programForTest.ts';
import { isLossMessage } from '../../../protocol/conversation/messages.ts';
import { INTERRUPTED_CALL_ERROR } from '../../../protocol/conversation/toolCalls.ts';
import { ProjectSessionFileStore } from './projectSessionFileStore.ts';

const ROUNDS = 15;

/** Writes turns until it is killed, and prints the text of each message once its write is acknowledged. */
const WRITER = `
  import { writeSync } from 'node:fs';
  import { ProjectSessionFileStore } from './projectSessionFileStore.ts';
  const [root, round] = process.argv.slice(2);
  const store = new ProjectSessionFileStore(root);
  let count = 0;
  const detail = 'x'.repeat(2000);
  const next = role => ({ role, text: round + '.' + count++, meta: { detail } });
  const acknowledge = (...messages) => writeSync(1, messages.map(({ text }) => text + '\\n').join(''));
  for (let turn = 0; ; turn++) {
    const question = next('user');
    await store.writeSession({ id: 'c', turn, detail });
    await store.startSessionHistoryTurn('c', question, question.text);
    acknowledge(question);

    // An exchange counts once it is complete; half of one gets a result that says so.
    const id = question.text;
    const call = { ...next('assistant'), toolCalls: [{ id, type: 'function', function: { name: 'f', arguments: '' } }] };
    const result = { ...next('tool'), toolCallId: id };
    await store.appendSessionHistoryMessage('c', call);
    await store.appendSessionHistoryMessage('c', result);
    acknowledge(call, result);

    const answer = next('assistant');
    await store.appendSessionHistoryMessage('c', answer);
    acknowledge(answer);
    // Rewrites the log.
    const { messages } = await store.readSessionHistory('c');
    if (turn % 2) await store.replaceSessionHistory('c', messages, 'sync');
    await store.finishSessionHistoryTurn('c', 'completed');
  }
`;

test('no acknowledged message is lost, doubled or moved when the process is killed', async () => {
  const folder = await folderForTest();
  const writer = await programForTest(import.meta.dirname, WRITER);

  const acknowledged: string[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    // The round goes into each text, as in "3.0", because the count starts at 0 in every process
    // and texts have to be unique over all rounds.
    const child = spawn(process.execPath, [writer, folder, `${round}`], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    let output = '';
    child.stdout.on('data', data => (output += data));
    const closed = once(child, 'close');
    // Killing waits for the first output, so a round has something to check; a writer that ends
    // early must not leave the test hanging.
    await Promise.race([once(child.stdout, 'data'), closed]);
    await delay(Math.random() * 150);
    child.kill('SIGKILL');
    // "close" comes after the output stream has ended, so nothing printed is overlooked.
    await closed;
    // It ends by itself only when a write fails, such as the first turn after a crash.
    expect(child.signalCode).toBe('SIGKILL');

    acknowledged.push(...output.split('\n').filter(Boolean));
    const store = new ProjectSessionFileStore(folder);
    // With the record, also what would be taken for damage.
    const { history } = (await store.readSession('c'))!;
    expect(history.filter(isLossMessage)).toEqual([]);
    // Recovery adds such results for calls that were cut off; the writer never printed them.
    const stored = history.map(({ text }) => text!).filter(text => !text.includes(INTERRUPTED_CALL_ERROR));
    const known = new Set(acknowledged);
    // A message may be stored without having been acknowledged, so only known texts are compared,
    // in their order.
    expect(stored.filter(text => known.has(text))).toEqual(acknowledged);
    expect(new Set(stored).size).toBe(stored.length);
  }
  // One text per round would not reach beyond the first write of a turn.
  expect(acknowledged.length).toBeGreaterThan(ROUNDS);
});
