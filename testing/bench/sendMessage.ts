/*
 * Checks that the time until a message reaches the service hardly grows with the length of the
 * conversation. Two conversations are created in one application, then each round sends a message
 * in the long one and in the short one. The result is the median of the ratios.
 */
import { limit, median } from '../bench.ts';
import type { RunningApp } from '../driver.ts';
import { openProject, sendMessage } from '../openProject.ts';
import type { Message } from '../service/contract.ts';
import type { StandInService } from '../service/standInService.ts';
import { timeToFirstByte, untilIdle } from '../timeToFirstByte.ts';
import { withService } from './withApp.ts';

const ROUNDS = 9;

limit({
  name: "from Enter to the service's first byte, at 5,000 messages against 10",
  unit: 'times as long',
  aim: 1.3,
  rounds: 1,
  ours: () =>
    withService(async (app, service) => {
      await createConversations(app, service);
      const ratios: number[] = [];
      for (let round = 0; round <= ROUNDS; round++) {
        const long = await send(app, service, 'Long one');
        const short = await send(app, service, 'Short one');
        // A long one of 130 ms against a short one of 100 ms gives 1.3, which is just the aim. The
        // first round isn't counted.
        if (round > 0) ratios.push(long / short);
      }
      return median(ratios);
    }),
});

async function createConversations(app: RunningApp, service: StandInService) {
  await openProject(app, 'project');
  for (const [name, length] of [
    ['Long one', 5000],
    ['Short one', 10],
  ] as const) {
    // A single turn replaces the history with as many messages as wanted, so they needn't be sent
    // one by one.
    service.turn(turn => {
      turn.token('Done.');
      turn.event('history_replace', { messages: Array.from({ length }, messageAt) });
      turn.reply();
    });
    await sendMessage(app, name);
    // The turn has to be over before the next conversation is begun.
    await untilIdle(app);
    await app.click('button', 'New Agent');
    await app.waitFor('heading', 'What should we work on in project?');
  }
}

async function send(app: RunningApp, service: StandInService, conversation: string) {
  await app.within('navigation').click('button', new RegExp(`^${conversation}`));
  await app.waitFor('log', 'Conversation');
  return timeToFirstByte(app, service);
}

/** A question and its answer, over and over. */
function messageAt(_: unknown, index: number): Message {
  // Even numbers ask and odd ones answer, so both lengths, being even, end with an answer.
  return index % 2 === 0
    ? { role: 'user', text: `Where is number ${index} read, and why does it fail on Windows?` }
    : { role: 'assistant', text: 'It is read at the start, before the path is made absolute. '.repeat(5) };
}
