import { appendFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { sharedApp } from '../appForTest.ts';
import type { RunningApp } from '../driver.ts';
import { pressTime } from '../driver/surface.ts';
import { repositoryWith } from '../gitRepository.ts';
import { openFolder, openProject, projectFolder, sendMessage } from '../openProject.ts';
import { giveTimeForSecondPress } from '../secondPress.ts';
import { serviceForTest } from '../service/forTests.ts';
import { startSite } from '../site.ts';

const twice = { count: 2 };

/** In the sidebar, the open one with a star. */
const conversations = (app: RunningApp) =>
  app.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('.conversation-row .sidebar-row-main')].map(
      row => row.querySelector('.sidebar-row-title')!.textContent + (row.ariaCurrent ? '*' : ''),
    ),
  );

/** Where the first of these lies, whatever is over it, with an unsteady hand: the browser counts anew then. */
async function pressTwice(app: RunningApp, selector: string, moveWindow?: () => Promise<unknown>) {
  const place = await app.evaluate(selector => {
    const { x, y, width, height } = document.querySelector(selector)!.getBoundingClientRect();
    return { x: x + width / 2, y: y + height / 2, button: 'left' };
  }, selector);
  const start = Date.now();
  for (const count of [1, 2]) {
    const press = { ...place, clickCount: 1, timestamp: pressTime(start, count) };
    for (const type of ['mousePressed', 'mouseReleased'])
      await app.session.send('Input.dispatchMouseEvent', { type, ...press });
    await sleep(150);
    await moveWindow?.();
    place.x += 6;
  }
}

test('a double click does what one press does, whatever comes under the mouse', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour', { 'tides.txt': 'High\n' });
  for (const title of ['Tides', 'Winds', 'Waves']) {
    service.turn(async turn => {
      await turn.say('See [the tides](tides.txt).');
      turn.reply();
    });
    await sendMessage(app, title);
    await app.waitFor('button', 'Copy reply');
    await app.click('button', 'New Agent');
    await app.waitFor('heading', /^What should we work on/);
  }
  // The empty one above goes, and the others move up.
  await app.click('button', 'Waves', twice);
  await app.waitFor('button', 'Copy reply');
  expect(await conversations(app)).toEqual(['Waves*', 'Winds', 'Tides']);
  // Another button comes where the only pinned one has been.
  await app.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>('[aria-label="Pin conversation"]')].at(-1)!.click(),
  );
  await expect.poll(() => conversations(app)).toEqual(['Tides', 'Waves*', 'Winds']);
  await app.hover('button', 'Tides');
  await pressTwice(app, '[aria-label="Archive conversation"]');
  await sleep(300);
  expect(await conversations(app)).toEqual(['Waves*', 'Winds']);

  // A press beside a menu or a dialog closes it.
  await app.click('button', 'Actions for harbour', twice);
  await app.click('menuitem', 'Remove repository', twice);
  await app.messageBox('Cancel');
  await app.click('button', 'Settings', twice);
  await app.within('dialog', 'Settings').click('button', 'Close', twice);
  await app.waitForGone('dialog');

  // In a narrow window the file lies over the conversation until something beside it is pressed.
  await app.resize(700, 600);
  await app.click('link', 'the tides', twice);
  await app.waitFor('textbox', 'tides.txt');
  await sleep(300);
  expect(await app.findAll('button', 'Hide panel')).toHaveLength(1);
});

test('a second press counts where it is meant: later, in steps, and on what the first has uncovered', async () => {
  const { root, sh } = await repositoryWith({ 'a.txt': 'tide\ntide\ntide\n', 'b.txt': '' });
  const app = await sharedApp();
  for (const name of ['a.txt', 'b.txt']) appendFileSync(join(root, name), 'more\n');
  await openFolder(app, root);
  await app.click('button', 'Show right panel');
  await app.click('button', 'New tab');
  await app.click('menuitem', 'Changes');
  const staged = () => sh('git diff --staged --name-only').trim();
  const tree = app.within('tree', 'Changed files');
  await tree.hover('treeitem', /^b.txt/);
  await tree.click('button', 'Stage b.txt', twice);
  await tree.waitFor('button', 'Unstage b.txt');
  await sleep(500);
  expect(staged()).toBe('b.txt');
  await tree.click('button', 'Unstage b.txt', { count: 3 });
  await expect.poll(staged).toBe('');

  // A double click opens what a click only shows.
  await tree.click('treeitem', /^a.txt/, twice);
  await app.click('textbox', 'a.txt');
  await app.press('Control+Home');
  await app.press('Control+f');
  await app.fill('textbox', 'Find', 'tide');
  await app.click('button', 'Next', twice);
  const foundIn = () =>
    app.evaluate(() =>
      [...document.querySelectorAll('.cm-line')].findIndex(line =>
        line.querySelector('.cm-searchMatch-selected'),
      ),
    );
  expect(await foundIn()).toBe(1);

  const { windowId, bounds } = await app.session.send('Browser.getWindowForTarget');
  await pressTwice(app, '.sidebar [aria-label^="Collapse "]', () =>
    app.session.send('Browser.setWindowBounds', { windowId, bounds: { left: bounds.left + 1 } }),
  );
  await sleep(500);
  await app.within('navigation').click('button', /^Expand /);

  await app.click('button', 'Settings');
  await app.waitFor('dialog', 'Settings');
  await pressTwice(app, '.sidebar-action:nth-of-type(2)');
  await app.waitFor('textbox', 'Search conversations');
});

test('so it is in the application menu and the folder picker, but for what leads through folders', async () => {
  const app = await sharedApp();
  await app.click('menuitem', 'File', twice);
  await app.waitFor('menu', 'File');
  await sleep(500);
  // The one that is open closes.
  await app.click('menuitem', 'File', twice);
  await sleep(500);
  expect(await app.findAll('menu')).toEqual([]);

  await app.click('menuitem', 'File');
  await app.click('menuitem', 'Open Folder…', twice);
  expect(await app.waitFor('combobox', 'Filter folders')).toMatchObject({ focused: true });
  const picker = app.within('dialog', 'Open repository');
  // A word in a field is no button, however often it has been pressed.
  for (const _ of [1, 2]) {
    await picker.fill('textbox', 'Path', 'harbour');
    await picker.click('textbox', 'Path', twice);
    await app.press('x');
    expect((await picker.waitFor('textbox', 'Path')).value).toBe('x');
  }
  const create = async (name: string) => {
    await picker.click('button', 'New folder');
    await picker.type('textbox', 'Name of the new folder', name);
    await picker.click('button', 'Create', { count: 3 });
    expect(await picker.waitFor('option', name)).toMatchObject({ selected: true });
    await picker.click('option', name, twice);
    await picker.waitForGone('option');
  };
  const folder = await projectFolder(app, 'harbour');
  await picker.fill('textbox', 'Path', folder);
  await app.press('Enter');
  await picker.waitForGone('option');
  for (const name of ['pier', 'quay']) await create(name);
  await picker.click('button', 'Parent folder', twice);
  await expect.poll(async () => (await picker.waitFor('textbox', 'Path')).value).toBe(folder);
  await picker.click('button', 'Cancel', twice);
});

test('a web page below a menu hears nothing of a double click in there, but of the next press', async () => {
  const site = await startSite((_, response) =>
    response
      .writeHead(200, { 'content-type': 'text/html' })
      .end('<title>Quay</title><button style="position: fixed; inset: 0" onclick="this.textContent += 1">'),
  );
  onTestFinished(() => site.stop());
  const app = await sharedApp();
  await openProject(app, 'harbour');
  await app.click('button', 'Show right panel');
  await app.click('button', 'New tab');
  await app.click('menuitem', 'Browser');
  await app.fill('textbox', 'Address', site.address);
  await app.press('Enter');
  await app.waitFor('tab', 'Quay');
  const page = await app.guest();
  await app.click('textbox', /^Message/);
  await app.click('button', 'More browser actions');
  await giveTimeForSecondPress(app);
  await app.click('menuitem', 'Copy URL', { count: 3 });
  await app.press('a');
  await expect.poll(() => app.text('textbox', /^Message/)).toBe('a');
  expect(await page.text('button')).toBe('');
  await sleep(500);
  await page.click('button');
  await expect.poll(() => page.text('button')).toBe('1');
});
