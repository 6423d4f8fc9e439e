// A small application on the window layer, for what the real one has no use for in tests.
import { appendFileSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import type { Application } from '../../../src/platform/application.ts';
import { createPlatform } from '../../../src/platform/index.ts';

const platform = createPlatform();
const { app, channels } = platform;
const scripts = join(app.appDir, 'dist', 'scripts');
if (process.env.ORVANTEEL_DESKTOP_USER_DATA_DIR) {
  app.userDataDir = process.env.ORVANTEEL_DESKTOP_USER_DATA_DIR;
}
if (!(await app.lock())) {
  console.log('already running');
  app.quit();
}
app.onSecondInstance(() => {
  console.log('asked to come to the front');
  platform.windows()[0]?.focus();
});
app.onAllWindowsClosed(() => app.quit());
/**
 * Each quit request takes the first answer off this list, and with an empty list it gets none:
 * `['cancel', 'hold']` cancels the first, holds the second and leaves the third alone.
 */
let quitAnswers: ('cancel' | 'hold')[] = [];
app.onBeforeQuit(request => {
  console.log('before quit');
  const answer = quitAnswers.shift();
  if (answer) void request[answer]();
});
// As the updater does it.
const layer = app as Application;
layer.lastSteps.push(startsAgain => console.log(startsAgain ? 'starts again' : 'ends for good'));
channels.handle('restart', () => layer.quit({ startsAgain: true }));

channels.handle('echo', (_from, value) => value);
channels.handle('kinds', (_from, ...args) => args.map(arg => (arg === undefined ? 'undefined' : typeof arg)));
channels.handle('fail', () => {
  throw new TypeError('no such thing');
});
// The promise never settles, so the caller is left waiting.
channels.handle('never', () => new Promise(() => {}));
channels.handle('answer-quits', (_from, answers) => void (quitAnswers = answers));
channels.handle('push-around-answer', from => {
  // Once the answer is on its way, in the same turn of the event loop.
  setImmediate(() => from.page.send('pushed', 'after'));
  // Goes out before the handler has returned, while `after` waits for `setImmediate`.
  from.page.send('pushed', 'before');
  return 'answer';
});
// `ä` is one unit in a string but two bytes in UTF-8: a length of 1000 makes 2000 bytes there.
channels.handle('big', (_from, length) => 'ä'.repeat(length));
channels.handle('ask', async () => {
  const answer = await platform.dialogs.message({
    type: 'question',
    message: 'Still there?',
    buttons: ['Yes', 'No'],
    cancelId: 1,
  });
  console.log(`answer ${answer}`);
});
const started: unknown[] = [];
// Each call is noted before its first wait, so `started` keeps the order of arrival, while odd
// numbers take longer than even ones. After calls with 1 and 2, the second can end first and still
// answers `[1, 2]`. The answer is a copy, so later calls don't change it.
channels.handle('in-order', async (_from, n) => {
  started.push(typeof n === 'string' ? n.length : n);
  await setTimeout(n % 2 === 1 ? 5 : 0);
  return [...started];
});
// Takes its time, as a disk may: the process waits for it.
channels.handle('save', async (_from, text) => {
  await setTimeout(200);
  appendFileSync(join(app.userDataDir, 'saved.txt'), text);
});

// The handlers above are registered before this wait, and so before the window loads its page.
await app.whenReady();
const window = platform.openWindow({
  width: 1000,
  height: 800,
  minWidth: 600,
  minHeight: 500,
  title: 'Window layer test',
  backgroundColor: '#123456',
  bridge: readFileSync(join(scripts, 'bridge.js'), 'utf8'),
});
// The listeners come before `load`, so that what happens during loading is logged too.
window.page.onNavigateAway(url => console.log(`away ${url}`));
window.page.onWindowRequest(url => console.log(`window ${url}`));
window.page.onProcessGone(({ reason }) => console.log(`process gone: ${reason}`));
window.page.onConsole(({ level, message }) => console.log(`console ${level}: ${message}`));
// Without the `catch`, a page that fails to load would reject the module's top-level `await`.
await window.load({ file: join(app.appDir, 'page', 'index.html') }).catch(error => {
  console.log(`not loaded: ${error.message}`);
});
