/*
 * Tests the message boxes, menus and folder picker that the application draws, using a small
 * program that shows a page written to a temporary folder. One application serves nearly all the
 * tests and its page is reloaded before each. Requests are made from the page without waiting; the
 * test then works the dialog by keyboard and mouse and reads the results from the page's
 * `answers`, while `chosen` tells which menu items have acted. The page also records in `keys` and
 * `leftToBrowser` which keys got through to it and which it left uncancelled.
 */
import { mkdir, mkdtemp, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import { folderForTest } from '../folderForTest.ts';
import { launchApp, type RunningApp } from '../driver.ts';

declare const orvanteelDesktop: { do(action: string, ...args: unknown[]): Promise<any> };

/**
 * The style hides every `dialog` and `div` it applies to, so what the application draws must hold
 * its own against the styles of the page. The textarea and the button are there to lose the focus
 * and to get it back.
 */
const page = `<!doctype html><meta charset="utf-8"><title>Test</title>
<style>dialog, div { display: none !important }</style>
<textarea aria-label="Draft">hello</textarea><button>Behind</button>
<script src="page.js"></script>`;
/**
 * The first listener captures, so it sees keys even when the textarea stops them, and checks after
 * a timeout, when the other listeners have run. It uses the getter of `Event.prototype` because
 * the event itself may carry another `defaultPrevented`. The second listener bubbles, so keys
 * typed in the textarea don't get into `keys`. With `takesKeys` set, the page claims the letter n
 * for itself.
 */
const pageScript = `
  globalThis.keys = [];
  // Keys that were left to the browser, whatever the event says of itself.
  globalThis.leftToBrowser = [];
  const isCancelled = Object.getOwnPropertyDescriptor(Event.prototype, 'defaultPrevented').get;
  addEventListener('keydown', event => {
    setTimeout(() => isCancelled.call(event) || leftToBrowser.push(event.key));
  }, true);
  addEventListener('keydown', event => {
    if (event.key === 'Control') return;
    keys.push(event.key);
    if (event.key === 'n' && globalThis.takesKeys) event.preventDefault();
  });
  document.querySelector('textarea').addEventListener('keydown', event => event.stopPropagation());`;

/**
 * Needs `folder` to be set, and the program to be built into `dist` beforehand.
 */
async function launch(): Promise<RunningApp> {
  await writeFile(join(folder, 'index.html'), page);
  await writeFile(join(folder, 'page.js'), pageScript);
  return launchApp({
    program: join(import.meta.dirname, '../../dist/testing/drawn.js'),
    env: { ORVANTEEL_TEST_PAGE: join(folder, 'index.html') },
  });
}

let app: RunningApp;
let folder: string;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'dialogs-'));
  app = await launch();
});
// The application is closed before the folder its page comes from is removed.
afterAll(async () => {
  await app.close();
  await rm(folder, { recursive: true });
});
// The reload starts `keys`, `leftToBrowser` and `answers` afresh. Menu choices outlast it, so
// those left by the test before are read and dropped.
beforeEach(async () => {
  await app.reload();
  await chosen(app);
});

/** Asks without waiting; `answers` has what comes back, in the order it comes. */
const ask = (app: RunningApp, ...request: unknown[]) =>
  app.evaluate(
    (...args) => {
      const page = globalThis as unknown as { answers: unknown[] };
      page.answers ??= [];
      // The promise is not returned, because `evaluate` would wait for an answer that the test
      // gives only later.
      void orvanteelDesktop.do(...(args as [string])).then(answer => page.answers.push(answer));
    },
    ...request,
  );
/**
 * Waits for exactly `count` answers since the page was loaded, not since the last call, and
 * returns them all.
 */
const answers = (app: RunningApp, count: number) =>
  app.waitUntil(expected => {
    const { answers } = globalThis as unknown as { answers: unknown[] };
    return answers.length === expected && answers;
  }, count);
/**
 * Each call gives the choices made since the one before.
 */
const chosen = (app: RunningApp): Promise<string[]> =>
  app.evaluate(async () => {
    // The menu acts once the page has seen the key.
    await new Promise(resolve => setTimeout(resolve, 10));
    return orvanteelDesktop.do('chosen');
  });

test('message boxes come one after the other, hold the keyboard and give it back', async () => {
  await app.click('textbox', 'Draft');
  await ask(app, 'message', {
    type: 'question',
    message: 'First?',
    detail: 'Why.',
    buttons: ['Yes', 'Later', 'No'],
  });
  // Asked while the first box is still open, so it has to wait its turn.
  await ask(app, 'message', { type: 'info', message: 'Second.' });

  await app.waitFor('alertdialog', 'First?');
  // Two have been asked for but one may show. The button behind it must also be gone from what
  // assistive technology can find.
  await expect.poll(() => app.findAll('alertdialog')).toHaveLength(1);
  await expect.poll(() => app.findAll('button', 'Behind')).toEqual([]);
  await expect.poll(() => app.findAll('button', 'Yes')).toMatchObject([{ focused: true }]);
  // Typing, shortcuts and Tab stay inside.
  for (const [keys, button] of [
    ['x', 'Yes'],
    ['Control+n', 'Yes'],
    ['Shift+Tab', 'No'],
    ['Tab', 'Yes'],
    ['Tab', 'Later'],
  ] as const) {
    // The focus goes round within the box: back from `Yes`, the first button, to `No`, the last,
    // and forward again to `Yes`. Letters and shortcuts leave it where it is.
    await app.press(keys);
    expect(await app.findAll('button', button), keys).toMatchObject([{ focused: true }]);
  }
  await app.click('button', 'Later');

  await app.waitFor('alertdialog', 'Second.');
  await app.press('Enter');
  // The answer is the index of the button: `Later` is 1, and the sole button of the second box is
  // 0.
  expect(await answers(app, 2)).toEqual([1, 0]);
  // Neither the page nor the menu got the keys pressed in the boxes, Control+n included.
  await expect.poll(() => app.evaluate('keys')).toEqual([]);
  expect(await chosen(app)).toEqual([]);
  // Typed without a click, so the text changes only if the focus went back to the textarea by
  // itself.
  await app.press('End');
  await app.press('!');
  await expect.poll(() => app.evaluate("document.querySelector('textarea').value")).toBe('hello!');
});

test('Escape is the way out, and a reloaded page asks again', async () => {
  await ask(app, 'message', {
    type: 'warning',
    message: 'Sure?',
    buttons: ['Cancel', 'Delete'],
    defaultId: 1,
  });
  await app.waitFor('alertdialog', 'Sure?');
  await app.press('Escape');
  // Escape gives 0, the index of `Cancel`, although `defaultId` made `Delete` the default.
  expect(await answers(app, 1)).toEqual([0]);

  // Nobody has answered yet when the page is loaded anew, so it asks again.
  await ask(app, 'message', { type: 'info', message: 'Still there?', buttons: ['Yes', 'No'] });
  await app.waitFor('alertdialog');
  await app.reload();
  expect(await app.messageBox('Yes')).toContain('Still there?');
});

test('a message box works when the last window is closed', async () => {
  // An application of its own, as this one ends when the box is answered.
  const app = await launch();
  onTestFinished(() => app.close());
  const zoomIn = { modifiers: 2, windowsVirtualKeyCode: 187, nativeVirtualKeyCode: 24 };
  // Zooms in three steps before the window closes, so the box that comes up later has to cope with
  // a changed zoom. Each step must have worked for the ratio to be 1.5.
  for (let step = 0; step < 3; step++) {
    await app.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...zoomIn });
  }
  await app.waitUntil(() => devicePixelRatio === 1.5);
  // The request is placed while there is still a page to make it. Twenty lines of detail make a
  // box that needs a tall window.
  await app.evaluate(() => {
    const detail = 'There is much to say.\n'.repeat(20);
    return orvanteelDesktop.do('askOnceClosed', {
      type: 'info',
      message: 'Go on?',
      detail,
      buttons: ['Yes', 'No'],
    });
  });
  // The connection may go with the page before the reply comes, so a failure here is expected.
  await app.session.send('Page.close').catch(() => {});
  const window = await app.otherWindow();
  await window.waitFor('alertdialog', 'Go on?');
  // All of it can be seen.
  await window.waitUntil(() => innerHeight > 500);
  await window.click('button', 'No');
  await app.exited;
  // The 1 is the index of `No`, and the box's own window is not among the windows counted.
  expect(app.logs()).toContain('answer without a window: 1, windows: 0');
  expect(app.logs()).not.toContain('The browser did not obey');
});

test('the menu opens by keyboard, goes everywhere and gives the focus back', async () => {
  await app.click('textbox', 'Draft');
  await app.press('F10');
  expect(await app.waitFor('menuitem', 'New Chat')).toMatchObject({ focused: true });
  // Past the disabled item, round the end, and by its first letter.
  const path: [string, string][] = [
    ['ArrowUp', 'Quit'],
    ['ArrowDown', 'New Chat'],
    ['End', 'Quit'],
    ['o', 'Open Folder…'],
    ['ArrowDown', 'Settings…'],
    ['ArrowLeft', 'Check for Updates…'],
    ['ArrowRight', 'New Chat'],
    ['s', 'Settings…'],
  ];
  // Each step starts from the item the one before has reached. ArrowDown from `Open Folder…`
  // passes the disabled item, and ArrowLeft from the first menu goes round to the last, which has
  // `Check for Updates…`.
  for (const [key, item] of path) {
    await app.press(key);
    expect(await app.findAll('menuitem', item), `${key} goes to ${item}`).toMatchObject([{ focused: true }]);
  }
  await app.press('Enter');
  await app.waitForGone('menubar');
  expect(await chosen(app)).toEqual(['Settings…']);
  // The menu was opened from the textarea, so the focus belongs there again.
  await expect.poll(() => app.evaluate('document.activeElement.tagName')).toBe('TEXTAREA');

  // One press leaves what one press has opened, so that the next letter is the page's again.
  await app.press('F10');
  await app.waitFor('menu', 'File');
  await app.press('Escape');
  await app.waitForGone('menubar');

  // Replaced while it is open.
  await app.press('Alt');
  await app.click('menuitem', 'Help');
  await app.waitFor('menuitem', 'Check for Updates…');
  // The label changes under the open menu, and the click must find the new item and report it by
  // its new name.
  await app.evaluate(() => orvanteelDesktop.do('relabel', 'Restart to Update'));
  await app.click('menuitem', 'Restart to Update');
  expect(await chosen(app)).toEqual(['Restart to Update']);

  // Standard items act on the text in the page.
  await app.press('F10');
  await app.waitFor('menu', 'File');
  await app.press('ArrowRight');
  await app.click('menuitem', 'Select All');
  // 5 is the length of `hello`, so the selection reaches the end of the text.
  await app.waitUntil("document.querySelector('textarea').selectionEnd === 5");
  await expect.poll(() => app.evaluate('[...keys]')).toEqual([]);
});

test('a menu popped up near the edge stays in the window', async () => {
  // The point lies far outside the window. The menu has to be moved in, or the click on its item
  // would miss.
  await ask(app, 'popup', 0, 5000, 5000);
  await app.waitFor('menu', 'File');
  await app.click('menuitem', 'New Chat');
  // A popup answers once it is done with; what it answers is of no concern here.
  expect(await answers(app, 1)).toHaveLength(1);
  expect(await chosen(app)).toEqual(['New Chat']);
});

test('a key acts once: for the page, else for the menu, never for the browser', async () => {
  // Presses the keys in turn and returns what the menu did with them.
  const press = async (...keys: string[]) => {
    for (const key of keys) await app.press(key);
    return chosen(app);
  };
  expect(await press('Control+n')).toEqual(['New Chat']);
  // The field stops the event, which must not leave it to the browser.
  await app.click('textbox', 'Draft');
  expect(await press('Control+n', 'Control+,')).toEqual(['New Chat', 'Settings…']);
  // Without the blur the textarea would stop the event before the listener that claims n. Once the
  // page cancels Control+n, the menu must leave it alone; no menu item answers to Control+p.
  await app.evaluate('void (document.activeElement.blur(), globalThis.takesKeys = true)');
  expect(await press('Control+n', 'Control+p')).toEqual([]);
  // Keys with which a browser would reload, print, search or open its tools. All must be
  // cancelled; Control and Shift by themselves are filtered out, as they do nothing alone.
  await press('Control+r', 'F5', 'Control+Shift+r', 'Control+p', 'Control+f', 'F12', 'Control+j');
  await expect
    .poll(() => app.evaluate("leftToBrowser.filter(key => key !== 'Control' && key !== 'Shift')"))
    .toEqual([]);
  // The opposite case: copying and plain letters need the browser's own handling. The last two
  // entries are compared because Control was recorded before them.
  await press('Control+c', 'a');
  await expect.poll(() => app.evaluate('leftToBrowser.slice(-2)')).toEqual(['c', 'a']);
});

test('a folder is found by typing, by path and in a long list, and a new one can be made', async () => {
  const folder = await folderForTest();
  await mkdir(join(folder, '.hidden'));
  // Enough folders that the order and the length of the list both matter.
  for (let n = 0; n < 3000; n++) await mkdir(join(folder, `project ${n}`));
  await ask(app, 'pickFolder', 'Open repository');
  await app.waitFor('dialog', 'Open repository');

  await app.fill('textbox', 'Path', folder);
  await app.press('Enter');
  await app.waitFor('option', 'project 0');
  await expect.poll(() => app.findAll('option', '.hidden')).toEqual([]);
  // The last one is `project 2999` when numbers are compared as numbers. By plain text it would be
  // `project 999`.
  await app.press('End');
  expect(await app.waitFor('option', 'project 2999')).toMatchObject({ selected: true });

  // Among 0 to 2999, 1234 is the one number that contains these digits, so a single folder is left
  // and Enter goes into it.
  await app.type('combobox', 'Filter folders', '1234');
  await app.waitFor('option', 'project 1234');
  await app.press('Enter');
  await app.waitFor('StaticText', 'No folders in here.');
  await app.click('button', 'New folder');
  await app.type('textbox', 'Name of the new folder', 'fresh');
  await app.press('Enter');
  // The new folder is selected at once, so `Open` takes it and not the folder it was made in.
  expect(await app.waitFor('option', 'fresh')).toMatchObject({ selected: true });
  await app.click('button', 'Open');
  const path = join(folder, 'project 1234', 'fresh');
  expect(await answers(app, 1)).toEqual([path]);
  expect((await stat(path)).isDirectory()).toBe(true);
});

test('a double click enters a folder, and a filter that finds none chooses none', async () => {
  const folder = await folderForTest();
  await mkdir(join(folder, 'outer/inner'), { recursive: true });
  await ask(app, 'pickFolder', 'Open repository');
  await app.fill('textbox', 'Path', folder);
  await app.press('Enter');
  await app.click('option', 'outer', { count: 2 });
  await app.waitFor('option', 'inner');
  await app.type('combobox', 'Filter folders', 'nothing');
  await app.waitFor('StaticText', 'No folder matches.');
  // With nothing matching, `Open` must not fall back on the folder being shown.
  expect(await app.waitFor('button', 'Open')).toMatchObject({ disabled: true });
  // `inn` leaves one folder, which `Open` takes without a click on it.
  await app.fill('combobox', 'Filter folders', 'inn');
  await app.click('button', 'Open');
  expect(await answers(app, 1)).toEqual([join(folder, 'outer/inner')]);
});

test('a typed path can be opened at once, a missing one cannot', async () => {
  const folder = await folderForTest();
  await ask(app, 'pickFolder', 'Open repository');
  await app.fill('textbox', 'Path', join(folder, 'missing'));
  // A missing folder brings a message and no answer. The dialog stays open, and the single answer
  // at the end is the folder opened later.
  await app.click('button', 'Open');
  await app.waitFor('StaticText', /^There is no folder/);
  // Filled twice so that there is something to undo: Control+z takes back `/` and leaves `folder`,
  // which is what must be opened.
  for (const path of [folder, '/']) await app.fill('textbox', 'Path', path);
  await app.press('Control+z');
  await app.click('button', 'Open');
  expect(await answers(app, 1)).toEqual([folder]);
});

test('a path that is typed where one filters goes on in its own field', async () => {
  const folder = await folderForTest();
  // The beginnings of a path from home, from a Windows drive and from a network share. The
  // backslashes are doubled by the string syntax, so the last one typed is two backslashes.
  for (const [typed, whole] of [
    ['~/', '~/work'],
    ['c:\\', 'c:\\work'],
    ['\\\\', '\\\\work'],
  ] as const) {
    await ask(app, 'pickFolder', 'Open repository');
    await app.type('combobox', 'Filter folders', typed);
    // Goes to whatever has the focus, with no field named. `~/` and then `work` make `~/work` in
    // the path field, provided both the text and the focus have moved there.
    await app.session.send('Input.insertText', { text: 'work' });
    expect(await app.waitFor('textbox', 'Path')).toMatchObject({ value: whole, focused: true });
    expect(await app.waitFor('combobox', 'Filter folders')).toMatchObject({ value: '' });
    await app.click('button', 'Cancel');
  }
  await ask(app, 'pickFolder', 'Open repository');
  // An absolute path moves over in the same way, and Control+Enter opens it without the button.
  await app.type('combobox', 'Filter folders', folder);
  await app.press('Control+Enter');
  // The page was not reloaded in between, so the three cancelled dialogs are counted too, each
  // with `null`.
  expect(await answers(app, 4)).toEqual([null, null, null, folder]);
});

test('text is copied through the page', async () => {
  // Quotes and a character outside ASCII show whether the text gets into the page's clipboard
  // unharmed.
  await app.evaluate(() => orvanteelDesktop.do('copyText', 'a link "with" signs €'));
  await expect.poll(() => app.evaluate('navigator.clipboard.readText()')).toBe('a link "with" signs €');
});
