import { limit } from '../bench.ts';
import { launchApp, type RunningApp } from '../driver.ts';
import { openProject, sendMessage } from '../openProject.ts';
import type { Message } from '../service/contract.ts';
import { startStandInService, type StandInService } from '../service/standInService.ts';

const ROUNDS = 9;

limit({
  name: "from Enter to the service's first byte, at 5,000 messages against 10",
  unit: 'times as long',
  aim: 1.3,
  rounds: 1,
  ours: async () => {
    const service = await startStandInService();
    const app = await launchApp({ backendUrl: service.url });
    try {
      await createConversations(app, service);
      const ratios: number[] = [];
      for (let round = 0; round <= ROUNDS; round++) {
        const long = await send(app, service, 'Long one');
        const short = await send(app, service, 'Short one');
        if (round > 0) ratios.push(long / short);
      }
      return ratios.sort((a, b) => a - b)[Math.floor(ROUNDS / 2)]!;
    } finally {
      await app.close();
      await service.close();
    }
  },
});

async function createConversations(app: RunningApp, service: StandInService) {
  await openProject(app, 'project');
  for (const [name, length] of [
    ['Long one', 5000],
    ['Short one', 10],
  ] as const) {
    service.turn(turn => {
      turn.token('Done.');
      turn.event('history_replace', { messages: Array.from({ length }, messageAt) });
      turn.reply();
    });
    await sendMessage(app, name);
    await untilIdle(app);
    await app.click('button', 'New Agent');
    await app.waitFor('heading', 'What should we work on in project?');
  }
  await app.evaluate(() => {
    const note = ({ key }: KeyboardEvent) => {
      if (key === 'Enter') document.title = String(Date.now());
    };
    addEventListener('keydown', note, true);
  });
}

/** Milliseconds, without those that it takes to write the request itself. */
async function send(app: RunningApp, service: StandInService, conversation: string) {
  await app.within('navigation').click('button', new RegExp(`^${conversation}`));
  await app.waitFor('log', 'Conversation');
  await untilIdle(app);
  const count = service.requests.filter(({ path }) => path === '/api/chat/stream').length + 1;
  service.turn(turn => turn.reply('Yes.'));
  await sendMessage(app, 'Does it still work?');
  const { beganAt, body } = await service.request('/api/chat/stream', count);
  const enteredAt = Number(await app.evaluate(() => document.title));
  await untilIdle(app);
  const start = performance.now();
  JSON.stringify(body);
  return beganAt - enteredAt - (performance.now() - start);
}

async function untilIdle(app: RunningApp) {
  await app.waitForGone('button', 'Stop response');
  // What the end of a turn leaves to be saved isn't part of the next one.
  await new Promise(resolve => setTimeout(resolve, 500));
}

/** A question and its answer, over and over. */
function messageAt(_: unknown, index: number): Message {
  return index % 2 === 0
    ? { role: 'user', text: `Where is number ${index} read, and why does it fail on Windows?` }
    : { role: 'assistant', text: 'It is read at the start, before the path is made absolute. '.repeat(5) };
}
