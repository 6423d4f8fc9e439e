import { compare } from '../bench.ts';
import { launchApp, type RunningApp } from '../driver.ts';
import { openProject, sendMessage } from '../openProject.ts';
import type { Message } from '../service/contract.ts';
import { startStandInService } from '../service/standInService.ts';

let running: ReturnType<typeof start> | undefined;

compare({
  name: "from Enter to the service's first byte, at 5,000 messages",
  yardstickName: 'at 10',
  aim: 1.3,
  rounds: 15,
  ours: () => send('Long one'),
  yardstick: () => send('Short one'),
});

async function start() {
  const service = await startStandInService();
  const app = await launchApp({ backendUrl: service.url });
  process.once('beforeExit', async () => {
    await app.close();
    await service.close();
  });
  await openProject(app, 'project');
  for (const [name, messageCount] of [
    ['Long one', 5000],
    ['Short one', 10],
  ] as const) {
    service.turn(turn => {
      turn.token('Done.');
      turn.event('history_replace', { messages: Array.from({ length: messageCount }, messageAt) });
      turn.reply();
    });
    await sendMessage(app, name);
    await idle(app);
    await app.click('button', 'New Agent');
    await app.waitFor('heading', 'What should we work on in project?');
  }
  await app.evaluate(() => {
    addEventListener('keydown', event => event.key === 'Enter' && (document.title = String(Date.now())), true);
  });
  return { app, service };
}

/** Milliseconds, without those that it takes to write the request as text. */
async function send(conversation: string) {
  const { app, service } = await (running ??= start());
  await app.within('navigation').click('button', new RegExp(`^${conversation}`));
  await app.waitFor('log', 'Conversation');
  await idle(app);
  const count = service.requests.filter(({ path }) => path === '/api/chat/stream').length + 1;
  service.turn(turn => turn.reply('Yes.'));
  await sendMessage(app, 'Does it still work?');
  const { beganAt, body } = await service.request('/api/chat/stream', count);
  const enteredAt = Number(await app.evaluate(() => document.title));
  await idle(app);
  const writtenFrom = performance.now();
  JSON.stringify(body);
  return beganAt - enteredAt - (performance.now() - writtenFrom);
}

async function idle(app: RunningApp) {
  await app.waitForGone('button', 'Stop response');
  // What the end of a turn leaves to be saved isn't part of the next one.
  await new Promise(resolve => setTimeout(resolve, 1000));
}

/** A question and its answer, over and over. */
function messageAt(_: unknown, index: number): Message {
  return index % 2 === 0
    ? { role: 'user', text: `Where is number ${index} read, and why does it fail on Windows?` }
    : { role: 'assistant', text: 'It is read at the start, before the path is made absolute. '.repeat(5) };
}
