import type { RunningApp } from './driver.ts';
import { sendMessage } from './openProject.ts';
import type { StandInService } from './service/standInService.ts';

/** Sends a message in the open conversation, and answers the milliseconds from Enter until the service hears of it. */
export async function timeToFirstByte(app: RunningApp, service: StandInService): Promise<number> {
  await untilIdle(app);
  await app.evaluate(() => {
    const note = ({ key }: KeyboardEvent) => {
      if (key !== 'Enter') return;
      document.title = String(Date.now());
      removeEventListener('keydown', note, true);
    };
    addEventListener('keydown', note, true);
  });
  const count = service.requests.filter(({ path }) => path === '/api/chat/stream').length + 1;
  service.turn(turn => turn.reply('Yes.'));
  await sendMessage(app, 'Does it still work?');
  const { beganAt } = await service.request('/api/chat/stream', count);
  const enteredAt = Number(await app.evaluate(() => document.title));
  await untilIdle(app);
  return beganAt - enteredAt;
}

export async function untilIdle(app: RunningApp) {
  await app.waitForGone('button', 'Stop response');
  // What the end of a turn leaves to be saved isn't part of the next one.
  await new Promise(resolve => setTimeout(resolve, 500));
}
