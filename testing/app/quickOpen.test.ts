/*
 * Drives the quick-open list and the editor behind it with key presses, many of them sent without
 * waiting for the window to react, and compares the list, the focus and the saved files with what
 * a patient user would get. The application is shared, so the tests open projects of their own and
 * set the slowed processor back when they finish. A half-written message serves as a trap: keys
 * that miss the file would end up in it.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { sharedApp } from '../appForTest.ts';
import { openProject } from '../openProject.ts';

test('Enter, pressed before a file is found, opens what the whole name finds; opened files lead the list', async () => {
  const app = await sharedApp();
  await openProject(app, 'harbour', { 'alpha.ts': '', 'beta.ts': '', 'gamma.ts': '' });
  const files = async () => (await app.findAll('option')).map(({ name }) => name);
  await app.press('Control+p');
  await expect.poll(files).toEqual(['alpha.ts', 'beta.ts', 'gamma.ts']);
  // The presses are started in order but not awaited one by one, so Enter can arrive while the
  // list still shows alpha.ts first. Taking the entry selected at that moment would open the wrong
  // file; gamma.ts at the head of the next list proves that the whole name counted.
  await Promise.all([...'gam'].map(key => app.press(key)).concat(app.press('Enter')));
  await app.waitForGone('dialog');
  await app.waitFor('button', 'Hide panel');

  await app.press('Control+p');
  await expect.poll(files).toEqual(['gamma.ts', 'alpha.ts', 'beta.ts']);
  // Up from the top goes round to the last of the three.
  await app.press('ArrowUp');
  await expect.poll(() => app.findAll('option', 'beta.ts')).toMatchObject([{ selected: true }]);
  // The same keys close it again, and nothing has been opened.
  await app.press('Control+p');
  await app.waitForGone('dialog');
});

test('the list fits into the smallest window, however long a name is', async () => {
  const app = await sharedApp();
  // 40 times 5 characters and `name.ts` make 207, still short enough for a file name on common
  // file systems.
  await openProject(app, 'harbour', { [`${'long-'.repeat(40)}name.ts`]: '' });
  await app.resize(480, 720);
  await app.press('Control+p');
  await app.waitFor('option', /^long-/);
  // scrollWidth counts overflowing content too, so a name that stuck out would make it more than
  // the window's 480.
  const width = await app.evaluate(() => document.querySelector('dialog[open]')!.scrollWidth);
  expect(width).toBe(480);
});

test('behind an open dialog no shortcut acts', async () => {
  const app = await sharedApp();
  await openProject(app, 'harbour');
  await app.press('Control+,');
  await app.waitFor('dialog', 'Settings');
  for (const key of ['Control+o', 'Control+b', 'Control+p']) await app.press(key);
  await app.within('dialog', 'Settings').click('button', 'Close');
  // Without a name this means any dialog, so a quick-open list that had come up behind the
  // settings would fail here.
  await app.waitForGone('dialog');
  await app.waitFor('button', /^Hide sidebar/);
});

test('a file keeps the focus from the web page that had it before, and gives it to whoever goes on', async () => {
  const app = await sharedApp();
  await openProject(app, 'harbour', { 'alpha.ts': '' });
  await app.press('Control+p');
  await app.waitFor('option', 'alpha.ts');
  await app.press('Enter');
  const focused = () => app.evaluate(() => document.activeElement!.ariaLabel);
  await expect.poll(focused).toBe('alpha.ts');
  // As a page does whose process is late to tell that it had the focus.
  const take = () =>
    app.evaluate(() => {
      (document.activeElement as HTMLElement).blur();
      dispatchEvent(new FocusEvent('blur'));
    });
  await take();
  // Nothing has been typed yet, so the file takes the focus back. After the x below, the same loss
  // is let happen: the body is then active, and its label is null.
  expect(await focused()).toBe('alpha.ts');
  await app.press('x');
  await take();
  expect(await focused()).toBeNull();
});

test('who writes on behind the name of a file writes there, and in the next one behind its name, however slow all is', async () => {
  const app = await sharedApp();
  const folder = await openProject(app, 'harbour', {
    'alpha.ts': 'one\ntwo',
    'beta.txt': '',
    'notes.md': '# Tides',
    'code.bin': '\0',
    'reef.bin': '\0',
    'gull.txt': '',
  });
  await app.type('textbox', /^Message/, 'Half');
  await app.session.send('Emulation.setCPUThrottlingRate', { rate: 5 });
  onTestFinished(async () => void (await app.session.send('Emulation.setCPUThrottlingRate', { rate: 1 })));
  // Sends the shortcut, the letters of the name, Enter and the further keys in one go; a caller
  // that doesn't await it lets the next file's keys queue up behind.
  const open = (name: string, ...keys: string[]) =>
    Promise.all(['Control+p', ...name, 'Enter', ...keys].map(key => app.press(key)));
  const saved = (name: string) => readFile(join(folder, name), 'utf8');
  // The editor's own code isn't there yet, either.
  void open(
    'alpha',
    'Escape',
    'Control+End',
    'Enter',
    ...'wide (',
    'Enter',
    ...'world!',
    'Backspace',
    'Control+s',
  );
  void open('xx', 'Backspace', 'Backspace', ...'beta', 'Enter', ...'let', 'Enter', 'Control+s');
  await open('notes', ...'Ebb', 'Enter', 'Control+s');
  await expect.poll(() => saved('notes.md')).toBe('Ebb\n# Tides');
  // Nothing is polled here, as the keys are worked off in order and notes.md came last. The keys
  // must act as in the ready editor: the bracket closes itself, Enter inside it indents, and
  // Backspace takes the exclamation mark away.
  expect(await saved('alpha.ts')).toBe('one\ntwo\nwide (\n  world\n)');
  expect(await saved('beta.txt')).toBe('let\n');
  await open('beta', 'Control+w');
  await app.waitForGone('tab', 'beta.txt');

  // An input method writes a word that ends after its file was found.
  void open('beta');
  const composed = { text: '日', selectionStart: 1, selectionEnd: 1 };
  await app.session.send('Input.imeSetComposition', composed);
  // On a busy computer the file is there before the word.
  const found = async () => [...(await app.findAll('option')), ...(await app.findAll('tab', 'beta.txt'))];
  // Found means either still an option in the list or already a tab, but one of them, not both.
  await expect.poll(async () => (await found()).map(({ name }) => name)).toEqual(['beta.txt']);
  await app.session.send('Input.insertText', { text: '日本' });
  await app.press('Control+s');
  await expect.poll(() => saved('beta.txt')).toBe('日本let\n');

  // Those behind the next name are for that file also where the one before takes none.
  void open('reef', ...'Low');
  await open('gull', ...'High', 'Control+s');
  await expect.poll(() => saved('gull.txt')).toBe('High');

  // Nor does a name that no file has lead the next one into the message.
  await open('hull');
  await app.waitFor('StaticText', 'No matching files');
  // The list still stands open without a match, so Control+p has to begin a new name here instead
  // of closing it. The cursor in gull.txt is still behind High, hence Highest.
  await open('gull', ...'est', 'Control+s');
  await expect.poll(() => saved('gull.txt')).toBe('Highest');

  // Where nothing can be written, the words go nowhere.
  await open('code', ...'Low tide', 'Enter');
  await app.waitFor('tab', 'code.bin');
  // With the focus in the message field, this Enter would send the message.
  await app.press('!');
  await app.press('Enter');
  expect((await app.text('textbox', /^Message/)).trim()).toBe('Half');
});

test('who writes on behind the name of a new file writes there', async () => {
  const app = await sharedApp();
  const folder = await openProject(app, 'harbour', { 'a.txt': '' });
  await app.press('Control+Shift+f');
  await app.waitFor('button', 'New file');
  await app.type('textbox', /^Message/, 'Half');
  await app.click('button', 'New file');
  await app.waitFor('textbox', 'Name');
  await app.session.send('Emulation.setCPUThrottlingRate', { rate: 5 });
  onTestFinished(async () => void (await app.session.send('Emulation.setCPUThrottlingRate', { rate: 1 })));
  // The first Enter ends the name, the second is a line break in the new file.
  await Promise.all([...'ebb.md', 'Enter', ...'Low tide', 'Enter', 'Control+s'].map(key => app.press(key)));
  await expect.poll(() => readFile(join(folder, 'ebb.md'), 'utf8')).toBe('Low tide\n');
  expect((await app.text('textbox', /^Message/)).trim()).toBe('Half');
});
