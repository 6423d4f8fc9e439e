/*
 * Drives the running application through its own interface to check the right panel with its
 * files, changes, terminals and browser tabs, and above all where the keyboard writes after each
 * step. Most tests begin with `openPanel`, which leaves a conversation with one reply and the
 * panel open beside it. Elements are found by role and name, and results are mostly polled, since
 * the page reacts some time after a press. Keys go out together in `Promise.all` where they have
 * to arrive before the page has caught up. Files and repositories are changed from outside with
 * Node and `git`, as another program would do it.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { appForTest, sharedApp } from '../appForTest.ts';
import type { OrvanteelTexts } from '../../src/protocol/bridge/desktopApi.ts';
import type { RunningApp } from '../driver.ts';
import { folderForTest } from '../folderForTest.ts';
import { openFolder, openProject, sendMessage } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';
import { startSite } from '../site.ts';

// In the application’s page.
declare const orvanteelTexts: OrvanteelTexts;

/** A conversation with the panel beside it. */
async function openPanel(files: Record<string, string> = {}, home?: string) {
  const service = await serviceForTest();
  // `start` is handed out so that a test can run the application a second time. Two runs find the
  // same stored state only through a common `home`, so the tests that call it again pass one.
  const start = () =>
    home ? appForTest({ backendUrl: service.url, home }) : sharedApp({ backendUrl: service.url });
  const app = await start();
  const folder = await openProject(app, 'harbour', files);
  await sendMessage(app, 'Where is the tide?');
  // The button belongs to a reply, so the conversation has one before the panel is opened.
  await app.waitFor('button', 'Copy reply');
  await app.click('button', 'Show right panel');
  // `panel` looks only inside the right panel, `app` in the whole window. That matters for names
  // that occur in both, such as the `Message` field of a side chat.
  return { app, folder, panel: app.within('complementary', 'Right panel'), start };
}

/**
 * Opens a tab by mouse, one step after the other. The menu item is looked for in the whole window;
 * `openAndWrite` is the counterpart for keys.
 */
async function openFromNewTab(app: RunningApp, kind: string) {
  await app.click('button', 'New tab');
  await app.click('menuitem', kind);
}

/** By key, and the next ones at once. */
async function openAndWrite(app: RunningApp, kind: string, keys: string[]) {
  await app.click('button', 'New tab');
  await app.waitFor('menuitem', kind);
  // The function runs in the page and can't see the test's variables, so `kind` is passed along as
  // an argument. Focusing the item lets the `Enter` below press it without a pointer.
  await app.evaluate(kind => {
    const items = [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')];
    items.find(({ innerText }) => innerText.trim() === kind)!.focus();
  }, kind);
  // No press waits for the one before, so the keys behind `Enter` can reach the page before the
  // tab is there. With `[...'a.t']` four presses go out: `Enter`, `a`, `.`, `t`.
  await Promise.all(['Enter', ...keys].map(key => app.press(key)));
}

test('what is written right behind a press is for what that has asked for, however busy the page is', async () => {
  const { app } = await openPanel({ 'a.txt': 'lamp\n' });
  const message = async () => (await app.text('textbox', /^Message/)).trim();
  await app.type('textbox', /^Message/, 'Half');
  // Slows the page down to a fifth of its speed, which widens the gap between the press and the
  // moment the new field can take keys.
  await app.session.send('Emulation.setCPUThrottlingRate', { rate: 5 });
  await openAndWrite(app, 'Browser', [...'localhost:9', 'Enter']);
  // Only `localhost:9` was typed. The full address shows that no letter was lost on the way and
  // that `Enter` was taken as well.
  await expect
    .poll(() => app.findAll('textbox', 'Address'))
    .toMatchObject([{ value: 'http://localhost:9/' }]);
  await app.click('textbox', /^Message/);
  // Again the letters follow the shortcut at once. `a.txt` holds `lamp`, so a button with that
  // word turns up when they have gone to the search, and the message must still read `Half`
  // afterwards.
  await Promise.all(['Control+Shift+F', ...'lamp', 'Enter'].map(key => app.press(key)));
  await app.waitFor('button', /lamp/);
  expect(await message()).toBe('Half');
});

test('who opens the changes or the files from no text of theirs writes there, and commits nothing unseen', async () => {
  const { app, folder, panel } = await openPanel({ 'a.txt': 'lamp\n' });
  const git = (...command: string[]) => execFileSync('git', command, { cwd: folder, encoding: 'utf8' });
  git('init', '-q');
  const valueOf = async (name: string) => (await panel.waitFor('textbox', name)).value;
  await app.session.send('Emulation.setCPUThrottlingRate', { rate: 5 });
  // Traced: `Lamp`, a shortcut that would commit, a new line, `lit`, and the shortcut again. Both
  // shortcuts come too early to count, so the field keeps `Lamp\nlit`, and `rev-list --all` prints
  // nothing because there is no commit.
  await openAndWrite(app, 'Changes', [...'Lamp', 'Control+Enter', 'Enter', ...'lit', 'Control+Enter']);
  await expect.poll(() => valueOf('Commit message')).toBe('Lamp\nlit');
  expect(git('rev-list', '--all')).toBe('');
  await openAndWrite(app, 'Files', [...'a.t']);
  await expect.poll(() => valueOf('Filter files by name')).toBe('a.t');

  // From here on there is a text of the user's own, so the keys behind a press belong to it: first
  // the message gets them, later the terminal. The panel's fields must stay as they were.
  await app.type('textbox', /^Message/, 'Half');
  await openAndWrite(app, 'Changes', [...' a word']);
  const message = async () => (await app.text('textbox', /^Message/)).trim();
  await expect.poll(message).toBe('Half a word');
  await panel.click('treeitem', /^a\.txt/);
  await openAndWrite(app, 'Files', ['s']);
  await expect.poll(message).toBe('Half a words');
  await app.press('Control+`');
  await app.waitUntil(() => document.activeElement?.closest('.xterm') != null);
  await openAndWrite(app, 'Files', [...'echo $((6*7))', 'Enter']);
  // The typed line holds `6*7`, so `42` shows that the shell got the whole command and ran it.
  await app.waitUntil(() => document.querySelector('.terminal-dock')!.textContent.includes('42'));
  await openAndWrite(app, 'Changes', [...'tide']);
  expect(await valueOf('Commit message')).toBe('Lamp\nlit');
});

test('who has just come to the changes commits none that can’t be seen yet, and tells the agent about a file they open', async () => {
  const { app, folder, panel } = await openPanel({ 'a.txt': 'lamp\n' });
  execFileSync('git', ['init', '-q'], { cwd: folder });
  // From the press on, the next frame never comes.
  await app.click('button', 'New tab');
  // The listener sits on the window in the capture phase, so it swaps `requestAnimationFrame`
  // before the click reaches the menu item's own handlers. The replacement never calls back, and
  // with `once` it is put in place by the next click only.
  await app.evaluate(() => {
    const stop = () => (window.requestAnimationFrame = () => 0);
    addEventListener('click', stop, { capture: true, once: true });
  });
  await app.click('menuitem', 'Changes');
  await panel.waitFor('textbox', 'Commit message');
  // While a commit runs, its message takes no text.
  for (const key of ['x', 'Control+Enter', 'y']) await app.press(key);
  // `xy` shows that the shortcut between the two letters started no commit, as the `y` would have
  // been refused.
  expect((await panel.waitFor('textbox', 'Commit message')).value).toBe('xy');

  // Two presses remove `x` and `y`, so no commit message is carried into the next part. The reload
  // also brings the browser's own `requestAnimationFrame` back.
  for (const key of ['Backspace', 'Backspace']) await app.press(key);
  await app.reload();
  await openFromNewTab(app, 'Changes');
  await panel.click('button', 'a.txt');
  // The file was opened from the changes with no text begun anywhere, so the next letter starts a
  // message to the agent.
  await app.press('w');
  expect((await app.text('textbox', /^Message/)).trim()).toBe('w');
});

test('a commit that ends takes the keyboard from nobody who has pressed something elsewhere since', async () => {
  const { app, folder, panel } = await openPanel({ 'a.txt': 'lamp\n' });
  execFileSync('git', ['init', '-q'], { cwd: folder });
  // The hook keeps the commit running until `.git/go` exists, so the test decides when it ends.
  // Git runs a hook only if it is executable, hence the mode below.
  const hook = '#!/bin/sh\nwhile [ ! -e .git/go ]; do sleep 0.05; done\n';
  await writeFile(join(folder, '.git/hooks/pre-commit'), hook, { mode: 0o755 });
  await openFromNewTab(app, 'Changes');
  await panel.type('textbox', 'Commit message', 'Lamp');
  await panel.click('button', 'Commit all 1');
  await panel.waitFor('button', 'Stop');
  // A press on something that isn't a field, made while the commit is still running.
  await app.within('main').click('heading', 'Where is the tide');
  await writeFile(join(folder, '.git/go'), '');
  await panel.waitForGone('textbox', 'Commit message');
  // Waiting until one more change is shown gives a late move of the focus time to happen before
  // the check below.
  await writeFile(join(folder, 'b.txt'), '');
  await panel.waitFor('region', 'b.txt');
  // `body` is the active element when nothing has the focus.
  expect(await app.evaluate(() => document.activeElement!.localName)).toBe('body');
});

test('the address for a browser tab that can’t open gets into no message', async () => {
  const { app } = await openPanel();
  // After these twelve, the next browser tab is refused with the alert that is awaited below.
  for (let count = 0; count < 12; count++) await openFromNewTab(app, 'Browser');
  await app.type('textbox', /^Message/, 'Half');
  await openAndWrite(app, 'Browser', [...'quay.test', 'Enter']);
  await expect.poll(() => app.text('alert')).toMatch(/^Close a browser tab/);
  await app.type('textbox', /^Message/, ' a word');
  // Had the address gone on to the message, `quay.test` would stand between `Half` and ` a word`.
  expect((await app.text('textbox', /^Message/)).trim()).toBe('Half a word');
});

test('who leaves a file for another conversation writes there at once, and no more in the file', async () => {
  const { app, panel } = await openPanel({ 'a.txt': 'one\n' });
  const navigation = app.within('navigation');
  // A second conversation with a reply of its own, so that there are two to switch between.
  await navigation.click('button', 'New Agent');
  await app.waitFor('heading', /^What should we work on/);
  await sendMessage(app, 'When is the ebb?');
  await app.waitFor('button', 'Copy reply');
  await navigation.click('button', /^Where is the tide/);
  await panel.within('region', 'Files').click('treeitem', 'a.txt');
  await panel.type('textbox', 'a.txt', 'typed ');
  await app.session.send('Emulation.setCPUThrottlingRate', { rate: 5 });
  await navigation.click('button', /^When is the ebb/);
  // Traced in the empty message of the other conversation: `Enter` has nothing to send,
  // `Backspace` nothing to delete, `Lo` is cut back to `L`, and `w` makes it `Lw`.
  await Promise.all(['Enter', 'Backspace', ...'Lo', 'Backspace', 'w'].map(key => app.press(key)));
  await expect.poll(async () => (await app.text('textbox', /^Message/)).trim()).toBe('Lw');
  await navigation.click('button', /^Where is the tide/);
  // `type` wrote behind the last line break, so the text ends in `typed `. An `Enter`, a
  // `Backspace` or a letter that still went to the file would change this.
  await expect.poll(() => panel.text('textbox', 'a.txt')).toBe('one\ntyped ');
});

test('tabs that were scrolled stand side by side again once there is room for all', async () => {
  const { app } = await openPanel();
  await app.resize(1440, 800);
  for (const kind of ['Terminal', 'Changes', 'Browser']) await openFromNewTab(app, kind);
  const gaps = () =>
    app.evaluate(() => {
      const tabs = Array.from(document.querySelectorAll('.panel-tab-list > .panel-tab'), tab =>
        tab.getBoundingClientRect(),
      );
      // Without its first entry the list is shifted by one, so `index` points at the left
      // neighbour of each tab. The four tabs here give three gaps, in whole pixels.
      return tabs.slice(1).map(({ left }, index) => Math.round(left - tabs[index]!.right));
    });
  await expect.poll(gaps).toEqual([2, 2, 2]);
  await app.click('tab', 'Open file');
  await app.resize(520, 800);
  // The browser limits `scrollLeft` to what can be scrolled, so it reads 50 only once the narrowed
  // list overflows by that much. It is set again on each try, as the new size may arrive late.
  await app.waitUntil(() => {
    const list = document.querySelector('.panel-tab-list')!;
    list.scrollLeft = 50;
    return list.scrollLeft === 50;
  });
  await app.resize(1440, 800);
  await expect.poll(gaps).toEqual([2, 2, 2]);
});

test('what is left to see of a tab shows it when pressed, and does not close it', async () => {
  const { app } = await openPanel();
  for (const kind of ['Changes', 'Browser']) await openFromNewTab(app, kind);
  const tabs = async () => (await app.findAll('tab')).map(({ name }) => name);
  const open = await tabs();
  // The last two tabs: the right one gets selected, and its left neighbour is the one that is
  // partly covered.
  const [neighbour, last] = open.slice(-2);
  for (const button of ['left', 'middle']) {
    await app.click('tab', last);
    // Makes the list 16 pixels wider than the selected tab and scrolls it to the end, which leaves
    // a strip of the neighbour at the left edge. The point lies 7 pixels into that strip. It is
    // answered only once a button outside the selected tab lies there; until then the result is
    // false or undefined and the wait goes on.
    const place = await app.waitUntil(() => {
      const list = document.querySelector<HTMLElement>('.panel-tab-list')!;
      const shown = list.querySelector<HTMLElement>('.panel-tab[data-selected]')!;
      list.style.maxWidth = `${shown.offsetWidth + 16}px`;
      list.scrollLeft = list.scrollWidth;
      const { x, y, height } = list.getBoundingClientRect();
      const point = { x: x + 7, y: y + height / 2 };
      const pressed = document.elementFromPoint(point.x, point.y)?.closest('button');
      return pressed && !shown.contains(pressed) && point;
    });
    // Raw mouse events hit exactly this point and whatever is on top there, such as a close
    // button, which a click by name would not show.
    for (const type of ['mousePressed', 'mouseReleased'])
      await app.session.send('Input.dispatchMouseEvent', { type, ...place, button, clickCount: 1 });
    await expect.poll(() => app.findAll('tab', neighbour)).toMatchObject([{ selected: true }]);
    // The middle button closes a tab elsewhere in these tests, so the unchanged list matters most
    // in the second round.
    expect(await tabs()).toEqual(open);
    // Takes the limit off again, so that the round with the middle button starts like the first
    // and the neighbour can be closed in the usual way afterwards.
    await app.evaluate("document.querySelector('.panel-tab-list').style.maxWidth = ''");
  }
  await app.click('button', `Close ${neighbour}`);
  await expect.poll(tabs).toEqual(open.filter(name => name !== neighbour));
});

test('text that is not saved survives other conversations, and is asked about before the window closes', async () => {
  const { app, folder, panel } = await openPanel({ 'a.txt': 'one\n' });
  const onDisk = () => readFile(join(folder, 'a.txt'), 'utf8');
  const editor = () => app.evaluate(() => document.querySelector<HTMLElement>('.cm-content')?.innerText);
  await panel.within('region', 'Files').click('treeitem', 'a.txt');
  await panel.type('textbox', /a\.txt/, 'typed ');
  await panel.within('tab', 'a.txt').waitFor('image', 'Unsaved changes');

  await app.within('navigation').click('button', 'New Agent');
  await app.waitFor('heading', /^What should we work on/);
  await app.within('navigation').click('button', /^Where is the tide/);
  await expect.poll(editor).toContain('typed');
  // The text has survived in the application only: changing conversations must not write it to the
  // disk.
  expect(await onDisk()).toBe('one\n');

  await panel.click('button', 'Close a.txt');
  await app.messageBox('Cancel');

  // The browser does it by itself when a key goes past all scripts.
  await app.session.send('Page.reload');
  // A fixed wait, since there is nothing to wait for when a question must not appear.
  await sleep(500);
  expect(await app.findAll('alertdialog')).toEqual([]);
  const question = 'Save changes to “a.txt”?';
  // As the window's own button does it.
  await app.session.send('Page.close');
  expect(await app.messageBox('Cancel')).toContain(question);
  // A page of the test's own, so that the guest has something to load without the network.
  const site = await startSite((_request, response) => response.end('High water at six'));
  onTestFinished(() => site.stop());
  await openFromNewTab(app, 'Browser');
  await app.fill('textbox', 'Address', `127.0.0.1:${site.port}`);
  await app.press('Enter');
  const page = await app.guest();
  // A complete document alone could still be one from before the site was loaded; the protocol
  // rules that out.
  await page.waitUntil(() => document.readyState === 'complete' && location.protocol === 'http:');
  // The focus has to get through two documents: first to the guest's element in the application's
  // page, then into the guest, which is what `hasFocus` tells. Only then does a key sent to `page`
  // act as one pressed there.
  await app.evaluate(() => document.querySelector<HTMLElement>('orvanteel-guest')!.focus());
  await page.waitUntil(() => document.hasFocus());
  // It closes what one is looking at, never the window.
  await page.press('Control+w');
  await app.waitForGone('tab', '127.0.0.1');
  await app.waitForGone('tab', 'New tab');
  await panel.type('textbox', /a\.txt/, 'more ');
  await app.press('Control+w');
  expect(await app.messageBox('Cancel')).toContain(question);
  await app.press('Control+w');
  await app.messageBox('Cancel');
  // Not awaited yet: the process ends only after the question is answered, so waiting for it here
  // would keep the test from ever pressing `Save`.
  const ended = app.kill('SIGTERM');
  await app.within('alertdialog').click('button', 'Save');
  // Code 0 means that the application took the signal as a request and ended by itself, after the
  // answer.
  expect(await ended).toMatchObject({ code: 0 });
  expect(await onDisk()).toContain('typed');
});

test('whoever closes a changed file and writes on does not save it, but Enter at once does', async () => {
  const { app, folder, panel } = await openPanel({ 'a.txt': 'one\n' });
  await panel.within('region', 'Files').click('treeitem', 'a.txt');
  await panel.type('textbox', /a\.txt/, 'typed');
  const close = async () => {
    await app.press('Control+w');
    await app.waitFor('alertdialog');
  };
  await close();
  // An ignored key puts nothing off, and whoever looks for an answer writes no more.
  await Promise.all(['o', 'n', ' ', 'Enter'].map(key => app.press(key)));
  // `Save` has the focus, yet neither the space nor the `Enter` from the same burst of keys has
  // pressed it.
  expect(await app.findAll('button', 'Save')).toMatchObject([{ focused: true }]);
  // `n` does nothing here, `Shift+Tab` goes to the button before `Save`, and the space presses
  // that one. The file still reads `one` afterwards, so that answer saves nothing.
  for (const key of ['n', 'Shift+Tab', ' ']) await app.press(key);
  await app.waitForGone('alertdialog');
  expect(await readFile(join(folder, 'a.txt'), 'utf8')).toBe('one\n');
  // The tab is still open with its unsaved text, so the same key asks again. This time nothing is
  // typed before `Enter`, and it takes `Save`.
  await close();
  await app.press('Enter');
  await expect.poll(() => readFile(join(folder, 'a.txt'), 'utf8')).toBe('one\ntyped');
});

test('the question about several files names them, with where they are open', async () => {
  const app = await sharedApp();
  // Two files of the same name in two projects, so the name alone can't tell them apart.
  for (const project of ['harbour', 'pier']) {
    await openProject(app, project, { 'notes.txt': 'one\n' });
    await app.click('button', 'Show right panel');
    await app.click('treeitem', 'notes.txt');
    await app.type('textbox', /notes\.txt/, 'typed ');
    await app.within('tab', 'notes.txt').waitFor('image', 'Unsaved changes');
  }
  await app.session.send('Page.close');
  const question = await app.messageBox('Cancel');
  expect(question).toContain('Save changes to 2 files?');
  // The file of `harbour` is open in a conversation that isn't shown, so it is named with
  // conversation and project. The one of `pier` is in front, and its name is enough.
  expect(question).toContain('“notes.txt” (New chat, harbour)\n“notes.txt”\n');
});

test('a new conversation stays in the list while a file in it is not saved', async () => {
  const app = await sharedApp();
  const folder = await openProject(app, 'harbour', { 'a.txt': 'one\n' });
  await app.click('button', 'Show right panel');
  await app.click('treeitem', 'a.txt');
  await app.type('textbox', /a\.txt/, 'typed ');
  // It leads to another new conversation.
  await openFolder(app, folder);
  await app.waitForGone('textbox', /a\.txt/);
  // Presses the conversation that isn't the current one, which is where the unsaved file is. If it
  // had left the list, `?.` would do nothing and the wait below would fail.
  await app.evaluate(() =>
    document.querySelector<HTMLElement>('[data-session-id] .sidebar-row-main:not([aria-current])')?.click(),
  );
  await app.waitFor('textbox', /a\.txt/);
});

test('what is typed into a file is saved, however long that gets and whatever becomes of it on the disk', async () => {
  const { app, folder, panel } = await openPanel({ 'a.txt': 'one\n' });
  const files = panel.within('region', 'Files');
  await files.click('treeitem', 'a.txt');
  await panel.type('textbox', /a\.txt/, 'typed ');
  // 200,000 lines of five bytes make a file of a million bytes, written from outside while `typed
  // ` is not saved. Saving then has to ask which text is to stay.
  await writeFile(join(folder, 'a.txt'), 'long\n'.repeat(200_000));
  await app.press('Control+s');
  await app.click('button', 'Keep my text');
  // A file that isn't there reads as an empty text, since the test deletes it and waits for the
  // save to create it again.
  const saved = () => readFile(join(folder, 'a.txt'), 'utf8').catch(() => '');
  await expect.poll(saved).toBe('one\ntyped ');

  await panel.type('textbox', /a\.txt/, 'more ');
  await rm(join(folder, 'a.txt'));
  await app.press('Control+s');
  await expect.poll(saved).toBe('one\ntyped more ');
  for (const key of ['a', 'c', 'End', ...'v'.repeat(20)]) await app.press(`Control+${key}`);
  // The keys above select all, copy, go to the end and paste twenty times: with the original that
  // makes 21 copies.
  const text = 'one\ntyped more '.repeat(21);
  await app.press('Control+s');
  await expect.poll(saved).toBe(text);
  // Sixty pastes make 61 copies of `text`; copied again and pasted forty times, that makes 61 × 41
  // = 2501. At 15 × 21 = 315 characters each, the file has 787,815 characters before `the end` is
  // added.
  for (const key of ['a', 'c', 'End', ...'v'.repeat(60), 'a', 'c', 'End', ...'v'.repeat(40)])
    await app.press(`Control+${key}`);
  await app.press('Control+s');
  await panel.type('textbox', /a\.txt/, 'the end');
  // The save before may still be writing this long text. Whichever way the two overlap, the last
  // text must be the one that stays.
  await app.press('Control+s');
  await expect.poll(saved).toBe(`${text.repeat(61 * 41)}the end`);
  // The application hears of it a moment later, and would ask about a file that is another one by then.
  await panel.waitForGone('img', 'Unsaved changes');

  // The folder itself is deleted and made anew, so whatever follows the files has to notice the
  // new one behind the same path.
  await rm(folder, { recursive: true });
  await mkdir(folder);
  // Each file has to show up in the tree before the next is written, so the tree must go on
  // following the new folder and not just read it once.
  for (const name of ['a.txt', 'first', 'second']) {
    await writeFile(join(folder, name), 'new');
    await files.waitFor('treeitem', name);
  }
  // With nothing unsaved left, the open editor takes over what stands on the disk.
  await expect.poll(() => panel.text('textbox', /a\.txt/)).toBe('new');
});

test('whoever saves a file that others have changed and writes on loses no word to the question', async () => {
  const { app, folder, panel } = await openPanel({ 'a.txt': '' });
  await panel.within('region', 'Files').click('treeitem', 'a.txt');
  await panel.type('textbox', /a\.txt/, 'mine ');
  await writeFile(join(folder, 'a.txt'), 'by others');
  // Puts the caret behind the composed text, which is a single character long.
  const word = { selectionStart: 1, selectionEnd: 1 };
  // The page gets the one right after the other, however busy it is.
  await Promise.all([
    app.press('Control+s'),
    app.session.send('Input.imeSetComposition', { text: 'に', ...word }),
  ]);
  // Long enough for a question that doesn't wait for the word.
  await sleep(1500);
  // Ends the composition: `日本` takes the place of `に`, so the file gets `mine 日本` with nothing of
  // the unfinished word. The question may come only after this.
  await app.session.send('Input.insertText', { text: '日本' });
  await app.click('button', 'Keep my text');
  await expect.poll(() => readFile(join(folder, 'a.txt'), 'utf8')).toBe('mine 日本');
});

test('whoever has made a file writes in it, as does who opens one by key', async () => {
  const { app, folder, panel } = await openPanel({
    'a.txt': '',
    'c.bin': '\0',
    'd.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>',
  });
  // A project's command gets its name from its file: `ship.md` is offered as `/ship` in the last
  // part of this test.
  const commands = join(folder, '.orvanteel/commands');
  await mkdir(commands, { recursive: true });
  await writeFile(join(commands, 'ship.md'), 'Tag it.');
  const focused = () => app.evaluate(() => document.activeElement!.ariaLabel);
  // The name is asked for in a field that already has the keyboard, so `b` and `Enter` are enough
  // to make the file.
  await panel.click('button', 'New file');
  for (const key of ['b', 'Enter']) await app.press(key);
  await expect.poll(focused).toMatch(/^b/);
  for (const key of ['x', 'Control+s']) await app.press(key);
  await expect.poll(() => readFile(join(folder, 'b'), 'utf8')).toBe('x');

  await panel.click('button', 'New file');
  for (const key of [...'e.md', 'Enter']) await app.press(key);
  await expect.poll(focused).toMatch(/^e\.md/);
  await app.press('y');
  await panel.click('button', 'Preview');
  await panel.click('button', 'Source');
  // `z` lands behind `y`, so the way to the preview and back has kept both the keyboard and the
  // place in the text.
  await app.press('z');
  await expect.poll(() => panel.text('textbox', /^e\.md/)).toBe('yz');

  await panel.within('region', 'Files').click('treeitem', 'b');
  // The click on `b` leaves the keys in the tree, where `ArrowUp` goes to the row above. `Enter`
  // opens that file and hands the keyboard over to it.
  for (const key of ['ArrowUp', 'Enter']) await app.press(key);
  await expect.poll(focused).toMatch(/^a\.txt/);

  // A file with a null byte and a picture. They too get the keyboard when opened by key, on an
  // element labelled with the file's name.
  for (const name of ['c.bin', 'd.svg']) {
    await panel.within('region', 'Files').click('treeitem', name);
    await app.press('Enter');
    await expect.poll(focused).toBe(name);
  }

  await app.type('textbox', /^Message/, '/sh');
  await app.waitFor('option', /ship/);
  // The first `Enter` takes the suggested command, the second sends the message, in which the
  // command then stands as a button.
  for (const key of ['Enter', 'Enter']) await app.press(key);
  await app.waitFor('button', 'Command /ship');
  await app.evaluate(() => document.querySelector<HTMLElement>('[aria-label="Command /ship"]')!.focus());
  await app.press('Enter');
  await expect.poll(() => app.evaluate(() => document.activeElement!.textContent)).toMatch('Tag it.');
});

test('whoever looks at a file writes on in their message, also after a search, and in the text after a double click', async () => {
  const { app, panel } = await openPanel({
    'a.txt': 'ebb',
    'b.md': '# Tides\n\nSee [the text](a.txt) and [the others](c.md).',
    'c.md': '# Others',
  });
  const files = panel.within('region', 'Files');
  const write = async (text: string) => {
    for (const key of text) await app.press(key);
  };
  // An element without a label is told by its class instead, such as `markdown-preview` or
  // `cm-scroller`.
  const focused = () =>
    app.evaluate(() => document.activeElement!.ariaLabel ?? document.activeElement!.className);
  const message = async () => (await app.text('textbox', /^Message/)).trim();

  await files.click('treeitem', 'a.txt', { count: 2 });
  await expect.poll(focused).toBe('a.txt');
  await write('x');
  // `x` stands before `ebb`, so the caret is at the start of a file that was just opened. The undo
  // below takes it out again, because the search further down and the last check need the old
  // text.
  await expect.poll(() => panel.text('textbox', 'a.txt')).toBe('xebb');
  await app.press('Control+z');

  // A document gets the keyboard from its text, but none of its links gives it to another one.
  await files.click('treeitem', 'b.md');
  await panel.click('button', 'Source');
  await expect.poll(focused).toBe('b.md');
  await panel.click('button', 'Preview');
  await expect.poll(focused).toBe('markdown-preview');
  await panel.click('link', 'the others');
  await panel.waitFor('heading', 'Others');
  await expect.poll(focused).toBe('markdown-preview');
  await files.click('treeitem', 'b.md');
  await panel.click('heading', 'Tides');
  await panel.click('link', 'the text');
  // There the keys scroll, and write nothing.
  await expect.poll(focused).toBe('cm-scroller');
  await files.click('treeitem', 'b.md');
  await app.click('textbox', /^Message/);
  await panel.click('link', 'the text');
  await panel.waitFor('textbox', 'a.txt');
  // The message had the keyboard when the link was pressed, and opening the file has not taken it.
  await write('Why');
  await expect.poll(message).toBe('Why');

  // Where the message has begun, a double click is no more than a look.
  for (const [name, count] of [
    ['a.txt', 1],
    ['b.md', 1],
    ['a.txt', 2],
  ] as const) {
    // Two files opened by one click and one by a double click. In each round the search is opened,
    // used and closed, and the `?` typed then has to reach the message: three rounds turn `Why`
    // into `Why???`.
    await files.click('treeitem', name, { count });
    await panel.waitFor('tab', name);
    await app.press('Control+f');
    await expect.poll(focused).toBe('Find');
    await write('ebb');
    await app.press('Enter');
    // The search can be closed by key or by its button, and both have to give the keyboard back.
    if (count === 1) await app.press('Escape');
    else await panel.click('button', 'close');
    await write('?');
  }
  await files.click('treeitem', 'a.txt');
  await write(' So');
  await expect.poll(message).toBe('Why??? So');
  expect(await panel.text('textbox', 'a.txt')).toBe('ebb');

  // The message lies below the panel.
  await app.resize(560, 720);
  await app.click('button', 'Show right panel');
  await app.press('Control+f');
  await expect.poll(focused).toBe('Find');
  await app.press('Escape');
  await write(' is');
  await expect.poll(message).toBe('Why??? So is');
});

test('the key that closes a tab closes one after the other, but none from the chat', async () => {
  const { app, panel } = await openPanel({ 'a.txt': '' });
  await panel.within('region', 'Files').click('treeitem', 'a.txt');
  await panel.waitFor('tab', 'a.txt');
  await openFromNewTab(app, 'Changes');
  await openFromNewTab(app, 'Browser');
  await panel.click('textbox', 'Address');
  await app.press('Control+w');
  await panel.waitForGone('tab', 'Browser');
  // Pressed again without a click in between, so closing the browser tab has left the keyboard
  // inside the panel.
  await app.press('Control+w');
  await panel.waitForGone('tab', 'Changes');
  await app.click('textbox', /^Message/);
  await app.press('Control+w');
  // A tab that wrongly closes would need a moment for it, so the check waits before it looks.
  await sleep(300);
  await panel.waitFor('tab', 'a.txt');
  // The tab itself knows another one.
  await app.evaluate(() => document.querySelector<HTMLElement>('.workbench [role=tab]')!.focus());
  // Held down a little too long, it has closed another one already.
  await app.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Delete', autoRepeat: true });
  expect(await panel.findAll('tab', 'a.txt')).toHaveLength(1);
  await app.press('Delete');
  await app.waitForGone('tab', 'a.txt');
});

// Both rounds take the same steps and differ in where somebody was writing. `expectFocus` wants
// the content of the tab that is now in front for `tab`, and the message after every step for
// `message`.
test.each(['tab', 'message'])(
  'whoever writes in the %s writes on there when tabs close, or in what has come in their place',
  async place => {
    const { app, panel } = await openPanel({ 'a.txt': 'Tide' });
    const site = await startSite((_, response) => response.end('<title>Harbour</title>'));
    onTestFinished(() => site.stop());
    await panel.within('region', 'Files').click('treeitem', 'a.txt');
    await panel.waitFor('tab', 'a.txt');
    for (const kind of ['Terminal', 'Side chat', 'Browser']) await openFromNewTab(app, kind);
    await panel.fill('textbox', 'Address', `127.0.0.1:${site.port}`);
    await app.press('Enter');
    await panel.waitFor('tab', 'Harbour');
    const focused = () =>
      app.evaluate(() => {
        const { activeElement: element } = document;
        // Everything inside `main` counts as the message. Elsewhere the label tells the element
        // or, where it has none, its tag name, such as `orvanteel-guest`.
        return element!.closest('main') ? 'message' : (element!.ariaLabel ?? element!.localName);
      });
    const expectFocus = (shown: string | RegExp) =>
      expect.poll(focused).toMatch(place === 'tab' ? shown : 'message');
    // A terminal's name isn't known beforehand, so it is taken from its place: the tabs are
    // `a.txt`, the terminal, `Side chat` and `Harbour`.
    const terminal = (await panel.findAll('tab'))[1]!.name;

    await panel.click('tab', 'a.txt');
    await expect.poll(focused).toBe('a.txt');
    if (place === 'message') await app.within('main').click('textbox', /^Message/);
    // A menu that is opened and dismissed takes the focus for a while and has to give it back to
    // where it was.
    await panel.click('tab', 'a.txt', { button: 'right' });
    await app.waitFor('menu', 'Tab actions');
    await app.press('Escape');
    await expectFocus('a.txt');
    await panel.click('button', 'Close a.txt');
    await panel.waitForGone('tab', 'a.txt');
    await expectFocus('Terminal input');
    await panel.click('tab', terminal, { button: 'middle' });
    await panel.waitForGone('tab', terminal);
    // In the round for `tab` this is the side chat's own message field, which lies outside `main`.
    await expectFocus(/^Message/);
    await panel.click('tab', 'Side chat', { button: 'right' });
    await app.click('menuitem', 'Close');
    await panel.waitForGone('tab', 'Side chat');
    await expectFocus('orvanteel-guest');
    await panel.click('button', 'Close Harbour');
    // The last tab takes the panel with it. Nothing but the message is left to write in, so both
    // rounds expect the same here.
    await app.waitFor('button', 'Show right panel');
    await expect.poll(focused).toBe('message');
  },
);

test('Delete closes one tab after the other, and nothing in the files that come into view', async () => {
  const { app, panel } = await openPanel({ 'a.txt': 'Tide', 'b.txt': 'Tide' });
  await panel.within('region', 'Files').click('treeitem', 'a.txt');
  await panel.waitFor('tab', 'a.txt');
  await openFromNewTab(app, 'Changes');
  await app.press('Control+p');
  await app.waitFor('option', 'b.txt');
  await app.press('b');
  // Once a single option is left, `Enter` can only mean `b.txt`.
  await expect.poll(() => app.findAll('option')).toHaveLength(1);
  await app.press('Enter');
  await panel.waitFor('textbox', 'b.txt');
  await app.evaluate(() => document.querySelector<HTMLElement>('[role=tab][aria-label="b.txt"]')!.focus());
  // The tabs that are to be left after each press. The focus has to be on a tab each time: if it
  // went into the text of a file that comes into view, the next `Delete` would take a letter
  // there.
  for (const left of [['a.txt', 'Changes'], ['a.txt']]) {
    await app.press('Delete');
    await expect.poll(async () => (await panel.findAll('tab')).map(({ name }) => name)).toEqual(left);
    await expect.poll(() => app.evaluate(() => document.activeElement!.role)).toBe('tab');
  }
  expect(await panel.text('textbox', 'a.txt')).toBe('Tide');
});

test.each(['Commit message', 'b.txt'])(
  'after a question, whoever wrote in “%s” writes on there',
  async field => {
    const { app, folder, panel } = await openPanel({ 'a.txt': '', 'b.txt': '' });
    execFileSync('git', ['init', '-q'], { cwd: folder });
    await panel.within('region', 'Files').click('treeitem', 'a.txt');
    await panel.type('textbox', 'a.txt', 'Tide');
    // The second text is either another file or the commit message. Either way `a.txt` stays
    // unsaved in its tab, so closing it has to ask.
    if (field === 'b.txt') await panel.within('region', 'Files').click('treeitem', 'b.txt');
    else await openFromNewTab(app, 'Changes');
    await panel.type('textbox', field, 'Two');
    await panel.click('button', 'Close a.txt');
    await app.click('button', 'Cancel');
    await app.waitForGone('button', 'Cancel');
    await app.press('!');
    const text = () =>
      app.evaluate(() => {
        const { activeElement: element } = document;
        // The commit message is a text area with a value, while the file's editor is an element
        // that only has text content.
        return element instanceof HTMLTextAreaElement ? element.value : element!.textContent;
      });
    await expect.poll(text).toBe('Two!');
  },
);

test('a panel that is hidden and shown from the menu gives the focus back to who wrote in it', async () => {
  const { app, panel } = await openPanel({ 'a.txt': '' });
  await panel.within('region', 'Files').click('treeitem', 'a.txt');
  await panel.click('textbox', 'a.txt');
  const toggle = async () => {
    await app.click('menuitem', 'View');
    await app.click('menuitem', /^Toggle Right Panel/);
  };
  // Each toggle is followed by a wait for the button that belongs to the new state. Without it,
  // the second could come before the panel has gone, and nothing would have been given back.
  await toggle();
  await app.waitFor('button', 'Show right panel');
  await toggle();
  await app.waitFor('button', 'Hide panel');
  await expect.poll(() => app.evaluate(() => document.activeElement!.ariaLabel)).toBe('a.txt');
});

test('whoever writes in a panel and presses a button of it writes on there', async () => {
  const { app, folder, panel } = await openPanel({ 'a.txt': '' });
  execFileSync('git', ['init', '-q'], { cwd: folder });
  /** What has the keyboard, and the first line of what stands there. */
  const focused = () =>
    app.evaluate(() => {
      const field = document.activeElement as HTMLInputElement;
      // A field has a `value`, an editor only its text. No-break spaces are turned into plain
      // ones, so that `a b` compares equal whichever of them the editor shows.
      return `${field.ariaLabel}: ${(field.value ?? field.innerText).split('\n')[0]!.replaceAll('\xa0', ' ')}`;
    });
  const write = async (text: string) => {
    for (const letter of text) await app.press(letter);
  };
  /** For what can't be found by its name, or is disabled. */
  const pressAt = async (place: string) => {
    // Answers the middle of the first element that fits the selector, for mouse events that go to
    // a place and not to a named control.
    const { x, y } = await app.evaluate(selector => {
      const { left, top, width, height } = document.querySelector(selector)!.getBoundingClientRect();
      return { x: left + width / 2, y: top + height / 2 };
    }, place);
    for (const type of ['mousePressed', 'mouseReleased'])
      await app.session.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 });
  };

  const files = panel.within('region', 'Files');
  await files.click('treeitem', 'a.txt');
  await panel.click('textbox', 'a.txt');
  // Neither a disabled button nor the line numbers may take the keyboard from the text; the `a`
  // below still has to land there.
  await pressAt('.file-toolbar .button:disabled');
  await pressAt('.cm-lineNumbers .cm-gutterElement:last-child');
  await write('a');
  for (const name of [
    'Hide file tree',
    'Show file tree',
    'Refresh',
    'New file',
    'New tab',
    'Fill the window',
  ]) {
    await panel.click('button', name);
    // These two open something of their own, which is awaited and then closed with `Escape` before
    // the next button is pressed.
    if (name === 'New file') await app.waitFor('textbox', 'Name');
    if (name === 'New tab') await app.waitFor('menu', name);
    if (name.startsWith('New')) await app.press('Escape');
  }
  await write(' b');
  expect(await focused()).toBe('a.txt: a b');

  await app.press('Control+f');
  await write('a');
  await panel.click('button', 'Next');
  await panel.click('checkbox', 'Match case');
  expect(await focused()).toBe('Find: a');
  // By key it is left, but only for what stands beside it.
  await app.press('Tab');
  // `Tab` has moved on inside the search, so this letter is in neither `Find` nor the message: the
  // message begins with `d` below.
  await write('c');
  // Whoever wants to see the chat writes there.
  await panel.click('button', 'Show chat');
  await write('d');
  expect(await focused()).toMatch(/^Message.*: d$/);
  // With the message in use, a button of the panel leaves the keyboard there. `Show chat` above
  // moved it, because that press asks for the chat.
  await panel.click('button', 'Refresh');
  await write('e');
  expect(await focused()).toMatch(/^Message.*: de$/);

  await openFromNewTab(app, 'Changes');
  await panel.click('textbox', 'Commit message');
  await write('f');
  await panel.within('region', 'a.txt').click('button', 'Stage a.txt');
  // The name changes from `Commit all 1` to `Commit 1 file` once the file is staged, so ` g` is
  // typed after the list has been rebuilt.
  await panel.waitFor('button', 'Commit 1 file');
  await write(' g');
  expect(await focused()).toBe('Commit message: f g');
  const changes = panel.within('tree', 'Changed files');
  await changes.click('treeitem', /^a.txt/);
  await write(' h');
  expect(await focused()).toBe('Commit message: f g h');
  await app.click('textbox', /^Message/);
  await panel.within('region', 'a.txt').click('button', 'Unstage a.txt');
  await panel.waitFor('button', 'Commit all 1');
  await write(' h');
  expect(await focused()).toMatch(/^Message.*: de h$/);
  await panel.waitFor('button', 'Stage a.txt');
});

test('before a commit it is told which file isn’t saved', async () => {
  const { app, folder, panel } = await openPanel({ 'a.txt': 'one\n' });
  execFileSync('git', ['init', '-q'], { cwd: folder });
  await openFromNewTab(app, 'Changes');
  await panel.within('region', 'a.txt').click('button', 'Open file');
  await panel.type('textbox', 'a.txt', 'two');
  await panel.click('tab', 'Changes');
  const note = '“a.txt” isn’t saved. What you wrote there last stays out.';
  // Looks through the text of the whole page. The note is handed over as an argument, as the page
  // doesn't know the test's variables.
  await app.waitUntil(note => document.body.innerText.includes(note), note);
  await panel.click('tab', 'a.txt');
  await panel.click('button', 'Save');
  await panel.click('tab', 'Changes');
  // Makes sure that the changes are on show again. Otherwise the note could be missing merely
  // because its view isn't there yet.
  await panel.waitFor('button', 'Commit all 1');
  await app.waitUntil(note => !document.body.innerText.includes(note), note);
});

test('two conversations of a project share its commit message, and it is committed once', async () => {
  const { app, folder, panel } = await openPanel({ 'a.txt': 'one\n', 'b.txt': 'one\n' });
  execFileSync('git', ['init', '-q'], { cwd: folder });
  await openFromNewTab(app, 'Changes');
  await panel.within('region', 'a.txt').click('button', 'Stage a.txt');
  await panel.type('textbox', 'Commit message', 'Two tides');

  const message = async () => (await panel.waitFor('textbox', 'Commit message')).value;
  await app.within('navigation').click('button', 'New Agent');
  await app.waitFor('heading', /^What should we work on/);
  await app.click('button', 'Show right panel');
  await openFromNewTab(app, 'Changes');
  await expect.poll(message).toBe('Two tides');
  await panel.click('button', 'Commit 1 file');
  // Of two changed files only `a.txt` was staged. Its commit leaves `b.txt`, hence one file to
  // commit.
  await panel.waitFor('button', 'Commit all 1');
  await app.click('button', /^Where is the tide/);
  // The first conversation has to hear of the commit made in the second: the same count, and an
  // empty message that can't be committed once more.
  await panel.waitFor('button', 'Commit all 1');
  expect(await message()).toBeFalsy();
});

test('whoever chooses a file’s tab or opens a changed file writes in it; the arrow keys stay among the tabs', async () => {
  const { app, folder, panel } = await openPanel({ 'a.txt': '' });
  execFileSync('git', ['init', '-q'], { cwd: folder });
  const focused = () =>
    app.evaluate(() => `${document.activeElement!.role} ${document.activeElement!.ariaLabel}`);
  await openFromNewTab(app, 'Changes');
  await panel.within('region', 'a.txt').click('button', 'Open file');
  await expect.poll(focused).toBe('textbox a.txt');

  await panel.click('tab', 'Changes');
  // An arrow key shows the file too, but the focus stays on the tab, so a further arrow would move
  // on and not write.
  await app.press('ArrowLeft');
  await panel.waitFor('textbox', 'a.txt');
  expect(await focused()).toBe('tab a.txt');
  await panel.click('tab', 'Changes');
  // The same tab as before, this time chosen by mouse, and now the text has the keyboard.
  await panel.click('tab', 'a.txt');
  await expect.poll(focused).toBe('textbox a.txt');
  await panel.click('button', 'Close Changes');
  await panel.waitForGone('tab', 'Changes');
  expect(await focused()).toBe('textbox a.txt');

  // A search that was left open leaves the keyboard to the message.
  await app.press('Control+f');
  // The search stays open over the change of conversations below. It has to be there again on
  // return, but without the focus.
  await panel.waitFor('textbox', 'Find');
  await app.within('navigation').click('button', 'New Agent');
  await app.waitFor('heading', /^What should we work on/);
  await app.within('navigation').click('button', /^Where is the tide/);
  await panel.waitFor('textbox', 'Find');
  await expect.poll(focused).toMatch(/^textbox Message/);
});

test('a terminal keeps its size while the panel is hidden, and its screen while another conversation is shown', async () => {
  const { app, panel } = await openPanel();
  await openFromNewTab(app, 'Terminal');
  const shown = () =>
    app.evaluate(() => document.querySelector<HTMLElement>('.right-pane .xterm-rows')?.innerText ?? '');
  // Waits for a prompt, which ends in `$ ` or `# `, so that a shell is there to take the command.
  await expect.poll(shown).toMatch(/[$#] /);
  // Asks for the terminal's rows and columns about five times a second. `uniq` drops lines that
  // repeat the one before, so another line appears only when the size changes.
  await app.session.send('Input.insertText', { text: 'while sleep 0.2; do stty size; done | uniq' });
  await app.press('Enter');
  await expect.poll(shown).toMatch(/^\d+ \d+$/m);
  await app.click('button', 'Hide panel');
  await sleep(1000);
  await app.click('button', 'Show right panel');
  await sleep(1000);
  // The loop kept running while the panel was hidden and shown again. One line in all means that
  // every size it saw was the same.
  const sizes = (await shown()).match(/^\d+ \d+$/gm);
  expect(sizes).toHaveLength(1);

  await app.within('navigation').click('button', 'New Agent');
  await app.waitFor('heading', /^What should we work on/);
  await app.within('navigation').click('button', /^Where is the tide/);
  // The size that was printed before is still on the screen, so the terminal's content has come
  // back with the conversation.
  await expect.poll(shown).toContain(sizes![0]);

  // Closes every tab with the middle button, the terminal among them though its loop still runs.
  // The panel goes with the last one.
  for (const { name } of await panel.findAll('tab')) await panel.click('tab', name, { button: 'middle' });
  await app.waitFor('button', 'Show right panel');
});

test('in a file Enter stays a new line, Tab takes a suggestion, and what is searched for is taken as typed', async () => {
  // `String.raw` keeps the backslash and the `n` as two characters inside the quotes. The real
  // line breaks around them give an empty first line to type in.
  const { app, panel } = await openPanel({ 'a.py': '\n' + String.raw`x = "\n"` + '\n' });
  await panel.within('region', 'Files').click('treeitem', 'a.py');
  await panel.click('textbox', 'a.py');
  const text = () =>
    app.evaluate(() => [...document.querySelectorAll('.cm-line')].map(line => line.textContent).join('|'));
  const typeLetters = async (letters: string) => {
    for (const letter of letters) await app.press(letter);
    // The test is about keys pressed while suggestions are open, so it needs the list on the
    // screen first.
    await app.waitUntil(() => document.querySelector('.cm-tooltip-autocomplete li') !== null);
    // The editor takes no suggestion that has only just appeared.
    await sleep(200);
  };
  await app.press('Control+Home');
  await typeLetters('break');
  await app.press('Enter');
  // Lines are joined with `|`. `break||x` has a new empty line behind `break`, so `Enter` broke
  // the line although suggestions were open.
  expect(await text()).toMatch(/^break\|\|x/);
  await typeLetters('prin');
  await app.press('Tab');
  await expect.poll(text).toMatch(/^break\|print\|x/);

  await app.press('Control+f');
  await panel.type('textbox', 'Find', String.raw`\n`);
  await app.press('Enter');
  // What is selected is the backslash and the `n` as they stand in the file. Read as an escape,
  // the search would have found a line break.
  await expect
    .poll(() => app.evaluate(() => document.querySelector('.cm-searchMatch-selected')?.textContent))
    .toBe(String.raw`\n`);
});

test('undo takes from a file and from a message only what was written there, with keys and by the menu', async () => {
  const { app, panel } = await openPanel({ 'a.txt': 'ebb' });
  await panel.within('region', 'Files').click('treeitem', 'a.txt');
  const texts = () =>
    app.evaluate(() =>
      Array.from(document.querySelectorAll('.cm-line, .composer-editor'), field => field.textContent),
    );
  const press = async (keys: string, times = 1) => {
    for (let time = 0; time < times; time++) await app.press(keys);
  };
  const choose = async (item: string) => {
    await app.click('menuitem', 'Edit');
    await app.click('menuitem', item);
  };
  await app.type('textbox', /^Message/, 'high');
  await panel.type('textbox', 'a.txt', ' tide');
  // As an input method does it.
  await app.session.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 });
  await app.session.send('Input.insertText', { text: '你' });
  await app.type('textbox', /^Message/, ' water');
  await expect.poll(texts).toEqual(['high water', 'ebb tide你']);
  // `high water` has ten letters, so twelve presses empty the message even if each takes one
  // letter. Those left over must not go on to the file, which was written in between.
  await press('Control+z', 12);
  await expect.poll(texts).toEqual(['', 'ebb tide你']);
  await press('Control+Shift+z', 12);
  await expect.poll(texts).toEqual(['high water', 'ebb tide你']);
  await choose('Undo');
  // How much one undo takes back isn't fixed, so the check is only that the whole text is gone.
  await expect.poll(texts).not.toContain('high water');
  await choose('Redo');
  await expect.poll(texts).toEqual(['high water', 'ebb tide你']);

  await panel.click('textbox', 'a.txt');
  await choose('Undo');
  // Whatever the undo takes along, `你` has to be gone, while `ebb` stood there from the start and
  // has to stay.
  await expect.poll(texts).toEqual(['high water', expect.stringMatching(/^ebb[ tide]*$/)]);
  await choose('Redo');
  await expect.poll(texts).toEqual(['high water', 'ebb tide你']);

  // Nobody who looks at something else means the message.
  await app.click('log', 'Conversation');
  // Neither the message nor the file has the focus now, so neither may change, though both have
  // something to undo.
  for (const keys of ['Control+z', 'Control+Shift+z']) await press(keys);
  await choose('Undo');
  expect(await texts()).toEqual(['high water', 'ebb tide你']);

  // A shell has nothing to undo.
  await openFromNewTab(app, 'Terminal');
  const isInShell = () => document.activeElement!.ariaLabel === 'Terminal input';
  await app.waitUntil(isInShell);
  for (const item of ['Undo', 'Undo', 'Redo']) await choose(item);
  await app.waitUntil(isInShell);
  // The terminal's tab hides the file, so only the message is left in the list, unchanged.
  expect(await texts()).toEqual(['high water']);
});

test('after a press on “Replace all” or “Replace” the next undo takes that back', async () => {
  const { app, panel } = await openPanel({ 'a.txt': 'ebb, ebb' });
  await panel.within('region', 'Files').click('treeitem', 'a.txt');
  await panel.click('textbox', 'a.txt');
  await app.press('Control+f');
  await panel.type('textbox', 'Find', 'ebb');
  await panel.type('textbox', 'Replace', 'tide');
  const texts = () =>
    app.evaluate(() => [
      document.querySelector('.cm-line')!.textContent,
      ...Array.from(document.querySelectorAll<HTMLInputElement>('.cm-textfield'), ({ value }) => value),
    ]);
  await panel.click('button', 'Replace all');
  await expect.poll(texts).toEqual(['tide, tide', 'ebb', 'tide']);
  // The text was changed by a button, yet the key has to reach its history. The fields of the
  // search keep their words.
  await app.press('Control+z');
  await expect.poll(texts).toEqual(['ebb, ebb', 'ebb', 'tide']);

  // By keyboard, the button can be pressed again.
  await panel.click('textbox', 'Replace');
  // `Tab` goes from the field to the button beside it, and each space presses that. Two matches
  // are replaced in three presses, so one of them changes no text.
  for (const key of ['Tab', ' ', ' ', ' ']) await app.press(key);
  await expect.poll(texts).toEqual(['tide, tide', 'ebb', 'tide']);
  // Takes back one replacement only: `tide, tide` becomes `tide, ebb`, so each press is a step of
  // its own.
  await app.press('Control+z');
  await expect.poll(texts).toEqual(['tide, ebb', 'ebb', 'tide']);
});

test('what is pressed in the search of a file has the keyboard, and what was found stays', async () => {
  const { app, folder, panel } = await openPanel({ 'a.txt': 'ebb, ebb, ebb' });
  await panel.within('region', 'Files').click('treeitem', 'a.txt');
  await panel.click('textbox', 'a.txt');
  await app.press('Control+f');
  await panel.type('textbox', 'Find', 'ebb');
  await panel.type('textbox', 'Replace', 'tide');
  /** The text with what is selected there, the fields and the message. */
  const texts = () =>
    app.evaluate(() => {
      const found = document.querySelector('.cm-searchMatch-selected');
      const before = document.createRange();
      before.selectNodeContents(document.querySelector('.cm-line')!);
      // Ends the range just before the selected match, so the length of its text is the place of
      // the match in the line. In `ebb, ebb, ebb` these are 0, 5 and 10; without a selected match
      // the answer is -1.
      if (found) before.setEndBefore(found);
      const fields = Array.from(
        document.querySelectorAll<HTMLInputElement>('.cm-textfield'),
        ({ value }) => value,
      );
      const message = document.querySelector('.composer-editor')!.textContent;
      return [
        document.querySelector('.cm-line')!.textContent,
        found ? before.toString().length : -1,
        ...fields,
        message,
      ];
    });
  const press = async (...keys: string[]) => {
    for (const key of keys) await app.press(key);
  };

  await panel.click('textbox', 'a.txt');
  await press('Control+Home');
  await panel.click('button', 'Next');
  // The button has the keyboard now. The letter and the `Backspace` do nothing to the text, and
  // the match at 0 stays selected; `Enter` below presses `Next` again and goes on to 5.
  await press('x', 'Backspace');
  await expect.poll(texts).toEqual(['ebb, ebb, ebb', 0, 'ebb', 'tide', '']);
  await press('Enter');
  await expect.poll(texts).toEqual(['ebb, ebb, ebb', 5, 'ebb', 'tide', '']);
  await panel.click('button', 'Replace');
  // The click has replaced the match at 5. `x` is ignored, and the space presses `Replace` again
  // for the one at 10; then the search starts over at the match at 0.
  await press('x', ' ');
  await expect.poll(texts).toEqual(['ebb, tide, tide', 0, 'ebb', 'tide', '']);
  await press('Control+s');
  await expect.poll(() => readFile(join(folder, 'a.txt'), 'utf8')).toBe('ebb, tide, tide');
  // Two undos bring all three `ebb` back, and the redo from the menu repeats the first replacement
  // only.
  await press('Control+z', 'Control+z');
  await app.click('menuitem', 'Edit');
  await app.click('menuitem', 'Redo');
  await expect.poll(texts).toEqual(['ebb, tide, ebb', expect.any(Number), 'ebb', 'tide', '']);

  // Who writes what to look for, or a message, writes on there.
  await panel.click('textbox', 'Replace');
  // Puts the caret behind `tide`, so that `s` makes `tides` if the buttons below leave the
  // keyboard in this field.
  await press('End');
  await panel.click('button', 'Next');
  await panel.click('checkbox', 'Match case');
  await press('s');
  await app.type('textbox', /^Message/, 'high');
  for (let time = 0; time < 2; time++) await panel.click('button', 'Next');
  // The letters go to the message although the buttons of the search were pressed in between:
  // `high` becomes `high t`, and with the `i` below `high ti`.
  await press(' ', 't');
  await panel.click('checkbox', 'Match case');
  await press('i');
  await expect.poll(texts).toEqual(['ebb, tide, ebb', expect.any(Number), 'ebb', 'tides', 'high ti']);
  await panel.click('button', 'Next');
  // `Escape` closes the search even from the message, and `d` is still written there. The list
  // then has no fields and no selected match.
  await press('Escape', 'd');
  await expect.poll(texts).toEqual(['ebb, tide, ebb', -1, 'high tid']);
  await panel.click('textbox', 'a.txt');
  await press('Control+f');
  await app.click('textbox', /^Message/);
  for (const button of ['Next', 'close']) await panel.click('button', button);
  await press('e');
  await expect.poll(texts).toEqual(['ebb, tide, ebb', -1, 'high tide']);
});

test('whoever comes back to a file goes on in its search or in its text, but on no button', async () => {
  const { app, panel } = await openPanel({ 'a.txt': 'ebb, ebb' });
  await panel.within('region', 'Files').click('treeitem', 'a.txt');
  await openFromNewTab(app, 'Changes');
  const focused = () => app.evaluate(() => document.activeElement!.ariaLabel);
  // Waits until the file's text has gone and come back, so that the focus really has to be
  // restored.
  const comeBack = async () => {
    await panel.click('tab', 'Changes');
    await panel.waitForGone('textbox', 'a.txt');
    await panel.click('tab', 'a.txt');
    await panel.waitFor('textbox', 'a.txt');
  };
  const text = () => app.evaluate(() => document.querySelector('.cm-content')!.textContent);
  await panel.click('tab', 'a.txt');
  // `eb` is typed before the tab is left and `b` after the return. The word is whole only if the
  // search field has the keyboard again.
  for (const key of ['Control+f', 'e', 'b']) await app.press(key);
  await comeBack();
  for (const key of ['b', 'Enter']) await app.press(key);
  await comeBack();
  await app.press('Enter');
  expect((await panel.waitFor('textbox', 'Find')).value).toBe('ebb');
  // `Enter` was pressed after both returns. A text without a new line shows that both went to the
  // search.
  expect(await text()).toBe('ebb, ebb');

  await panel.type('textbox', 'Replace', 'tide');
  await comeBack();
  await expect.poll(focused).toBe('Replace');
  // The last thing used is now a button. On the way back the focus goes to `Find`, so that an
  // `Enter` can't replace anything.
  await panel.click('button', 'Replace all');
  await comeBack();
  await expect.poll(focused).toBe('Find');
  await panel.click('textbox', 'a.txt');
  await comeBack();
  await expect.poll(focused).toBe('a.txt');
  expect(await text()).toBe('tide, tide');
});

test('Tab leaves a file’s text behind Escape, also where text was selected', async () => {
  const { app, panel } = await openPanel({ 'a.txt': 'ebb' });
  await panel.within('region', 'Files').click('treeitem', 'a.txt');
  const isInText = () => app.evaluate(() => document.activeElement!.matches('.cm-content'));
  // Once with only a caret at the end and once with everything selected, where `Escape` might
  // serve to drop the selection first.
  for (const select of ['End', 'Control+a']) {
    await panel.click('textbox', 'a.txt');
    for (const key of [select, 'Escape']) await app.press(key);
    // As long as anybody may need for the next key.
    await sleep(2500);
    await app.press('Tab');
    await expect.poll(isInText).toBe(false);
  }
  // `Tab` has neither been written into the text nor replaced what was selected.
  expect((await panel.waitFor('textbox', 'a.txt')).value).toBe('ebb');
});

test('a file is saved from everywhere in its tab, and after a click on Save writing goes on in it', async () => {
  const { app, folder, panel } = await openPanel({ 'a.txt': '' });
  const onDisk = () => readFile(join(folder, 'a.txt'), 'utf8');
  await panel.within('region', 'Files').click('treeitem', 'a.txt');
  await panel.click('textbox', 'a.txt');
  await app.press('a');
  await panel.click('textbox', 'Filter files by name');
  // The focus is in the filter of the file tree, not in the text, and the shortcut still has to
  // save the file.
  await app.press('Control+s');
  await expect.poll(onDisk).toBe('a');
  await panel.click('textbox', 'a.txt');
  await app.press('b');
  await panel.click('button', 'Save');
  await app.press('c');
  await app.press('Control+s');
  // A click may put the caret before or after the letters already there, so their order is open.
  // Only the number is certain: `a`, `b` and `c` make three.
  await expect.poll(async () => (await onDisk()).length).toBe(3);
});

test('what a text search has found follows its files, and what can’t be created is told in words', async () => {
  const { app, folder, panel } = await openPanel({ 'a.txt': 'ebb' });
  const files = panel.within('region', 'Files');
  await files.click('button', 'New file');
  // `a.txt` is a file, so nothing can be created below it as if it were a folder. The message may
  // be worded in either of two ways, but has to name the path.
  await app.type('textbox', 'Name', 'a.txt/b.txt');
  await app.press('Enter');
  await expect.poll(() => app.text('alert')).toMatch(/^There is (something|no folder) at .*a\.txt/);
  await app.click('button', 'Cancel');
  await files.click('button', 'Search inside files');
  await files.fill('textbox', 'Search inside files', 'tide');
  await files.waitFor('StaticText', 'No matches.');
  // The search isn't started again. Its count has to follow the file, which now has two lines with
  // the word.
  await writeFile(join(folder, 'a.txt'), 'tide\ntide');
  await expect.poll(() => files.text('status')).toBe('2 matching lines in 1 file');
});

test('the pictures of a document are those that stand on the disk by now', async () => {
  const drawing = (width: number) =>
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="20"><path d="M0 0h9v9"/></svg>`;
  const { app, folder, panel } = await openPanel({
    'notes.md': '![Tide](tide.svg)',
    'tide.svg': drawing(30),
  });
  await panel.click('treeitem', 'notes.md');
  // The natural width comes from the picture itself, so each width tells which version on the disk
  // was loaded.
  const width = () =>
    app.evaluate(() => document.querySelector<HTMLImageElement>('.markdown-preview img')?.naturalWidth);
  await expect.poll(width).toBe(30);
  await writeFile(join(folder, 'tide.svg'), drawing(60));
  await expect.poll(width).toBe(60);
  await rm(join(folder, 'tide.svg'));
  // `undefined` means that there is no `img` at all; a broken one would still be there, with a
  // width of 0.
  await expect.poll(width).toBeUndefined();
  await writeFile(join(folder, 'tide.svg'), drawing(90));
  await expect.poll(width).toBe(90);
});

test('typing in a file that can only be read writes no message, and all that is selected is copied', async () => {
  const { app, folder, panel } = await openPanel({ 'a.txt': '' });
  // In Latin-1 `é` is the single byte E9, which is not valid UTF-8 before a line break. Each line
  // has five characters, so 5000 of them make the 25,000 that are expected on the clipboard.
  await writeFile(join(folder, 'a.txt'), Buffer.from('caf\xe9\n'.repeat(5000), 'latin1'));
  await panel.within('region', 'Files').click('treeitem', 'a.txt');
  await panel.waitFor('StaticText', /Editing is disabled/);
  await panel.click('textbox', 'a.txt');
  await app.press('x');
  expect(await app.evaluate(() => document.activeElement!.ariaLabel)).toBe('a.txt');
  expect(await app.text('textbox', /^Message/)).toBe('');
  // The editor keeps only the lines near the view in the document, so copying what is drawn would
  // give less than the whole text.
  await app.press('Control+a');
  await panel.click('textbox', 'a.txt', { button: 'right' });
  await app.click('menuitem', /^Copy/);
  await expect
    .poll(() => app.evaluate(async () => (await navigator.clipboard.readText()).length))
    .toBe(25_000);
});

test('text that is not saved outlives a crash of the page, until its user gives it up', async () => {
  const { app, panel, start } = await openPanel({ 'a.txt': 'one\n' }, await folderForTest());
  await panel.within('region', 'Files').click('treeitem', 'a.txt');
  await panel.type('textbox', /a\.txt/, 'typed ');
  // A crash leaves the page no chance to store anything, so the text has to be there beforehand.
  await app.waitUntil(() => orvanteelTexts.getItem('orvanteel.unsavedFiles')?.includes('typed'));
  // Neither awaited nor allowed to fail the test, as the page that would answer is gone.
  app.session.send('Page.crash').catch(() => {});
  await expect.poll(() => app.logs()).toContain('process gone');

  await panel.within('tab', 'a.txt').waitFor('image', 'Unsaved changes');
  // Takes the application as an argument, because the second run is looked at in the same way.
  const editorIn = (app: RunningApp) =>
    app.evaluate(() => document.querySelector<HTMLElement>('.cm-content')?.innerText.trim());
  await expect.poll(() => editorIn(app)).toContain('typed');
  await app.session.send('Page.close');
  await app.within('alertdialog').click('button', 'Don’t Save');
  await app.exited;
  const again = await start();
  // The stored copy has to be gone together with the text that was given up, or it would come back
  // here.
  await expect.poll(() => editorIn(again)).toBe('one');
});

test('text that is not saved is there again when the system has ended the application', async () => {
  const { app, panel, start } = await openPanel({ 'a.txt': 'one\n' }, await folderForTest());
  await panel.within('region', 'Files').click('treeitem', 'a.txt');
  await panel.type('textbox', /a\.txt/, 'typed ');
  await panel.within('tab', 'a.txt').waitFor('image', 'Unsaved changes');
  // A code of 0 without a signal means that the application ended by itself when asked to. The
  // text isn't on the disk then, only kept for the next start.
  expect(await app.kill('SIGTERM')).toEqual({ code: 0, signal: null });
  const again = await start();
  await again.within('tab', 'a.txt').waitFor('image', 'Unsaved changes');
  expect(await again.text('textbox', 'a.txt')).toContain('typed');
});

test('all that was begun in writing is there again after a restart', async () => {
  const service = await serviceForTest();
  const home = await folderForTest();
  // Both runs get the same service and home, so the second finds what the first has kept.
  const start = async () => {
    const app = await appForTest({ backendUrl: service.url, home });
    return { app, panel: app.within('complementary', 'Right panel') };
  };
  const { app, panel } = await start();
  const project = await openProject(app, 'harbour', { 'a.txt': 'one\n' });
  execFileSync('git', ['init', '-q'], { cwd: project });
  await sendMessage(app, 'Where is the tide?');
  await app.waitFor('button', 'Copy reply');
  await app.click('button', 'Show right panel');
  await openFromNewTab(app, 'Side chat');
  await panel.type('textbox', /^Message/, 'And the wind?');
  await openFromNewTab(app, 'Changes');
  await panel.type('textbox', 'Commit message', 'Two tides');
  // Limited to the conversation in `main`, since the panel holds a side chat as well.
  await app.within('main').click('button', 'Edit message');
  await app.type('textbox', /^Edit message/, ' At noon');
  await app.press('Control+q');
  // The first run has to be over before the second starts on the same home.
  await app.exited;

  const again = await start();
  await expect
    .poll(async () => (await again.panel.waitFor('textbox', 'Commit message')).value)
    .toBe('Two tides');
  await expect.poll(() => again.app.text('textbox', /^Edit message/)).toContain('tide? At noon');
  // `Changes` was in front at the end, so the side chat has to be brought up before its message
  // can be read.
  await again.panel.click('tab', 'Side chat');
  await expect.poll(() => again.panel.text('textbox', /^Message/)).toContain('And the wind?');
});

test('a panel without tabs opens files and addresses by what is typed', async () => {
  // In an address `#` begins the fragment, so the link writes it as `%23`. The picture appears
  // only if that is decoded into the file name `quay#1.svg`.
  const { app, panel } = await openPanel({
    'tides.md': '![Quay](quay%231.svg) [Moorings](moorings.txt)',
    'moorings.txt': 'Two\n',
    'quay#1.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="30"/>',
  });
  // Closing the only tab hides the panel; shown again, it has no tabs and offers a search field in
  // their place.
  await panel.click('button', 'Close Open file');
  await app.click('button', 'Show right panel');
  const results = async () =>
    (await panel.within('listbox', 'Results').findAll('option')).map(({ name }) => name);
  const field = 'Search files or enter a URL';
  await panel.type('combobox', field, 'tid');
  await expect.poll(results).toEqual(['tides.md', 'Search in files for “tid”']);
  // A screen reader is told what Enter would open.
  await app.press('ArrowDown');
  expect(
    await app.evaluate(() => {
      // The focus stays in the field while the arrows move through the results. This attribute
      // holds the id of the option that is meant, which is what a screen reader follows.
      const id = document.activeElement!.getAttribute('aria-activedescendant')!;
      return document.getElementById(id)?.textContent;
    }),
  ).toBe('Search in files for “tid”');
  // Goes back from the search to `tides.md`, so that `Enter` opens the file.
  await app.press('ArrowUp');
  await app.press('Enter');
  await app.waitUntil(() => document.activeElement!.matches('.markdown-preview'));
  await panel.waitFor('image', 'Quay');
  // `Tab` goes from the document to its link, as the picture can't have the focus. Followed by
  // key, the link hands the keyboard to the file it opens.
  for (const key of ['Tab', 'Enter']) await app.press(key);
  await app.waitUntil(() => document.activeElement!.ariaLabel === 'moorings.txt');
  await panel.click('button', 'Close moorings.txt');
  await app.click('button', 'Show right panel');
  await panel.fill('combobox', field, 'localhost:3000');
  // A host with a port is taken as an address, so neither files nor a text search are offered.
  await expect.poll(results).toEqual(['Open localhost:3000 Browser']);
  await app.press('Enter');
  await panel.waitFor('tab', 'localhost');
});
