/*
 * Plays one scripted conversation twice, first with the call ids the service gives by itself, then
 * with ids that begin again in every turn, and expects the same transcripts from both.
 * `playSession` queues each turn on the service before the message that sets it off, so scripts
 * and messages have to stay in step. It reads the transcript live, after a page reload and after a
 * restart on the same home folder.
 */
import { expect, test } from 'vitest';
import { appForTest } from '../appForTest.ts';
import type { RunningApp } from '../driver.ts';
import { folderForTest } from '../folderForTest.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';
import type { Turn } from '../service/turn.ts';

/**
 * White space is squeezed before the times are cut out, so that "3 minutes ago" is found even when
 * the layout breaks it across two lines. The other pattern takes out stamps of eight digits, a
 * dash, six digits and a dash.
 */
const transcript = async (app: RunningApp) => {
  const text = await app.text('log', 'Conversation');
  // Only when it was said differs each time.
  return text.replace(/\s+/g, ' ').replace(/\d{8}-\d{6}-|just now|\d+ min(ute)?s? ago/g, '');
};

/** The same session each time. Answers its transcript as it was at the end, after a reload and after a restart. */
async function playSession(numberCalls: (turn: Turn) => void) {
  const home = await folderForTest();
  const service = await serviceForTest();
  let app = await appForTest({ home, backendUrl: service.url });
  await openProject(app, 'harbour', { 'a.txt': 'a', 'b.txt': 'b', 'c.txt': 'c' });
  const script = (act: (turn: Turn) => Promise<unknown>) =>
    service.turn(async turn => {
      // Runs before `act`, so a changed `nextCallId` is in place when the turn makes its first
      // call.
      numberCalls(turn);
      await act(turn);
    });

  // Reads the variable `app` at each poll, and therefore goes on working after the restart has put
  // another application there.
  const says = (text: string) => expect.poll(() => transcript(app)).toContain(text);

  script(async turn => {
    await turn.tool('run_terminal_cmd', { command: 'echo all passed' });
    await turn.tool('write_file', { file_path: 'new.txt', contents: 'fresh' });
    turn.reply('Tested.');
  });
  await sendMessage(app, 'Test it');
  await app.click('button', 'Run');
  await says('Tested.');

  script(async turn => {
    const command = 'sleep 1; echo refused; exit 3';
    await turn.tool('run_terminal_cmd', { command, is_background: true, notify: { on: 'exit' } });
    turn.reply('Pushing.');
  });
  // It goes on by itself once the command has ended.
  script(async turn => {
    await turn.tool('read_file', { target_file: 'gone.txt' });
    turn.reply('It was refused.');
  });
  await sendMessage(app, 'Push it');
  await app.click('button', 'Run');
  await says('It was refused.');

  // The service loses the first result, and the turn goes on with a new stream.
  script(turn => turn.tool('delete_file', { target_file: 'a.txt' }));
  script(async turn => {
    await turn.tool('delete_file', { target_file: 'b.txt' });
    await turn.tool('write_file', { file_path: 'new.txt', contents: 'fresher' });
    turn.reply('Cleaned up.');
  });
  service.answer('/api/tool-result', { status: 404, body: { error: 'Tool request not found' } });
  await sendMessage(app, 'Clean up');
  await app.click('button', 'Run');
  // The second "Run" has to wait for this card, or the click could still meet the button for
  // a.txt.
  await expect.poll(() => transcript(app)).toContain('b.txt');
  await app.click('button', 'Run');
  await says('Cleaned up.');

  for (const name of ['Sail', 'Row']) {
    script(turn => turn.tool('CreatePlan', { name, overview: name, plan: `# ${name}` }));
    await sendMessage(app, `Plan to ${name}`);
    await says(`Overview ${name}`);
    await app.waitFor('button', 'Send message');
  }
  script(async turn => turn.reply('Rowing.'));
  await app.evaluate(() => {
    // Both plans offer "Implement" at this point. The last button belongs to Row, so Sail keeps
    // its own, as the pattern in the test expects.
    const buttons = [...document.querySelectorAll('main button')] as HTMLElement[];
    buttons.findLast(({ innerText }) => innerText === 'Implement')!.click();
  });
  await says('Rowing.');
  await app.waitFor('button', 'Send message');

  const shown = [await transcript(app)];
  await app.evaluate(() => location.reload());
  await says('Rowing.');
  shown.push(await transcript(app));
  await app.close();
  app = await appForTest({ home, backendUrl: service.url });
  await says('Rowing.');
  return [...shown, await transcript(app)];
}

test('a conversation looks the same when the model uses the ids of its calls again', async () => {
  const [live, ...later] = await playSession(() => {});
  // Checked first, because transcripts that are equally wrong would pass the comparisons below.
  expect(live).toMatch(
    /all passed[^]*exit 3 Failed Pushing[^]*(File deletion.*){2}Overview Sail Keep planning Implement.*Plan approved/,
  );
  expect(later).toEqual([live, live]);
  const again = await playSession(turn => {
    // Counted per turn: a turn gets call_1, call_2 and so on, and the next one starts at call_1
    // again.
    let count = 0;
    turn.nextCallId = () => `call_${++count}`;
  });
  expect(again).toEqual([live, live, live]);
});
