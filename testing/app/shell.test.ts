import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { sharedApp } from '../appForTest.ts';
import type { OrvanteelTexts } from '../../src/protocol/bridge/desktopApi.ts';
import type { RunningApp } from '../driver.ts';
import { parseKeys } from '../driver/keys.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { giveTimeForSecondPress } from '../secondPress.ts';
import { serviceForTest } from '../service/forTests.ts';

// In the application’s page.
declare const orvanteelTexts: OrvanteelTexts;

test('panes stand side by side, give way in a narrow window, and are worked by keyboard', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await app.resize(1000, 720);
  await app.waitFor('button', 'Show right panel');
  await app.press('Control+Alt+b');
  await expect.poll(() => widths(app)).toEqual({ sidebar: 248, 'center-pane': 360, 'right-pane': 384 });
  // The centre keeps its smallest width, and a pane comes back only when there is room to spare.
  await app.resize(890, 720);
  await expect.poll(() => widths(app)).toEqual({ sidebar: 248, 'center-pane': 638 });
  await app.resize(920, 720);
  await expect.poll(() => widths(app)).toEqual({ sidebar: 248, 'center-pane': 360, 'right-pane': 304 });

  await app.resize(480, 720);
  await expect.poll(() => widths(app)).toEqual({ 'center-pane': 480 });
  await app.click('button', 'Show right panel');
  await expect.poll(() => widths(app)).toEqual({ 'center-pane': 480, 'right-pane': 432 });
  await app.click('button', 'Hide panel');
  // What a pane covers can't be reached, and has the focus again afterwards.
  const focusedPane = () => app.evaluate(() => document.activeElement?.closest('.app-shell > *')?.className);
  await app.evaluate(() => document.querySelector<HTMLElement>('.center-pane button')!.focus());
  await app.press('Control+b');
  await expect.poll(() => widths(app)).toEqual({ sidebar: 248, 'center-pane': 480 });
  expect(await focusedPane()).toBe('sidebar');
  expect(await app.findAll('main')).toEqual([]);
  await app.press('Control+b');
  await expect.poll(focusedPane).toMatch('center-pane');
  // The mouse reaches what lies beside the pane with its first press.
  await app.press('Control+b');
  await expect.poll(focusedPane).toBe('sidebar');
  await app.session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: 440, y: 300 });
  await app.click('button', 'Show right panel');
  await expect.poll(focusedPane).toBe('right-pane');
  await app.click('button', 'Hide panel');

  // There is room for all buttons.
  await app.session.send('Emulation.setDeviceMetricsOverride', {
    width: 320,
    height: 500,
    deviceScaleFactor: 1,
    mobile: false,
  });
  await expect.poll(() => widths(app)).toEqual({ 'center-pane': 320 });
});

test('links in a reply lead to the file beside the chat, and typing anywhere writes a message', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour', { 'README.md': '# Harbour\n' });
  service.turn(async turn => {
    await turn.say('See [the first line](README.md#L1).');
    turn.reply();
  });
  await sendMessage(app, 'Where?');
  await app.click('link', 'the first line');
  await app.waitFor('button', 'Hide panel');

  await app.click('heading', 'Where');
  await app.press('T');
  await app.press('o');
  await expect.poll(async () => (await app.text('textbox', /^Message/)).trim()).toBe('To');
  await app.click('button', 'Settings');
  await app.press('x');
  await app.within('dialog', 'Settings').click('button', 'Close');
  await expect.poll(async () => (await app.text('textbox', /^Message/)).trim()).toBe('To');

  // What was copied there stays.
  const copyAll = async () => {
    await app.click('textbox', /^Message/);
    for (const key of ['Control+a', 'Control+c']) await app.press(key);
    await app.click('heading', 'Where');
  };
  await copyAll();
  await app.press('p');
  await expect.poll(async () => (await app.text('textbox', /^Message/)).trim()).toBe('Top');

  // A correction lands where it was meant to.
  await app.click('textbox', /^Message/);
  await app.press('ArrowLeft');
  await app.click('heading', 'Where');
  await app.press('i');
  await expect.poll(async () => (await app.text('textbox', /^Message/)).trim()).toBe('Toip');

  // With an input method, which takes the keys.
  await copyAll();
  const key = { type: 'rawKeyDown', key: 'Process', code: 'KeyN', windowsVirtualKeyCode: 229 };
  await app.session.send('Input.dispatchKeyEvent', key);
  await app.session.send('Input.imeSetComposition', { text: 'ni', selectionStart: 2, selectionEnd: 2 });
  await expect.poll(async () => (await app.text('textbox', /^Message/)).trim()).toBe('Toipni');
});

test('keys of an input method are for the text alone, and a key that is held down acts once', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour');
  const press = async (key: string, event: object = {}) => {
    const { text, ...stroke } = parseKeys(key);
    await app.session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...stroke, ...event });
    if (text) await app.session.send('Input.dispatchKeyEvent', { type: 'char', ...stroke, text });
    await app.session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...stroke });
  };
  const compose = async (text: string) => {
    await app.session.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 });
    // Not every input method takes all keys for itself.
    for (const key of ['Control+R', 'Control+B', 'ArrowDown', 'Escape']) await press(key);
  };
  await app.evaluate('globalThis.isSame = true');
  await app.within('navigation').click('button', 'Search');
  await app.waitFor('textbox', 'Search conversations');
  await compose('に');
  expect(await app.waitFor('textbox', 'Search conversations')).toMatchObject({ value: 'に', focused: true });
  expect(await app.evaluate('globalThis.isSame')).toBe(true);
  // What the window itself draws over the page.
  await app.within('navigation').click('button', 'Open Folder');
  await app.click('combobox', 'Filter folders');
  await compose('ほ');
  expect(await app.waitFor('combobox', 'Filter folders')).toMatchObject({ value: 'ほ', focused: true });
  await app.click('button', 'Cancel');
  await app.waitForGone('combobox', 'Filter folders');

  await app.waitUntil(() => {
    const toggle = document.querySelector<HTMLElement>("[data-pane-toggle='sidebar']")!;
    toggle.focus();
    return document.activeElement === toggle;
  });
  for (const autoRepeat of [false, true]) await press('Enter', { autoRepeat });
  await app.waitFor('button', 'Show sidebar');
  expect(await app.findAll('button', /(Show|Hide) sidebar/)).toMatchObject([{ name: 'Show sidebar' }]);
  await app.type('textbox', /^Message/, 'tide');
  for (const autoRepeat of [false, true, true]) await press('Backspace', { autoRepeat });
  await expect.poll(async () => (await app.text('textbox', /^Message/)).trim()).toBe('t');

  // What the page does in place of the browser isn't undone by that.
  service.turn(turn => turn.reply('High at noon.'));
  await press('Enter');
  await app.waitFor('button', 'Copy reply');
  await app.evaluate(() => document.querySelector<HTMLElement>('.transcript')!.focus());
  for (const autoRepeat of [false, true]) await press('Control+A', { autoRepeat });
  const isSelectedAlone = () => {
    const { commonAncestorContainer } = getSelection()!.getRangeAt(0);
    return document.querySelector('.transcript')!.contains(commonAncestorContainer);
  };
  expect(await app.evaluate(isSelectedAlone)).toBe(true);
  // Whoever reads scrolls with keys, also after a press on plain text.
  await app.resize(900, 500);
  await app.press('Control+,');
  await app.click('heading', 'Execution Permissions');
  for (const autoRepeat of [false, true]) await press(' ', { autoRepeat });
  await expect
    .poll(() => app.evaluate(() => document.querySelector('.settings-content')!.scrollTop))
    .toBeGreaterThan(0);
});

test('whoever opens a tab with a key that they hold writes nothing there with it', async () => {
  const app = await sharedApp();
  await openProject(app, 'harbour', { 'tides.txt': 'High' });
  await app.press('Control+p');
  await app.click('option', 'tides.txt');
  await app.waitFor('textbox', 'tides.txt');
  await app.evaluate(() => document.querySelector<HTMLElement>('[role="tab"]')!.focus());
  const enter = { type: 'keyDown', key: 'Enter', windowsVirtualKeyCode: 13, text: '\r' };
  await app.session.send('Input.dispatchKeyEvent', enter);
  await expect.poll(() => app.evaluate(() => document.activeElement!.ariaLabel)).toBe('tides.txt');
  await app.session.send('Input.dispatchKeyEvent', { ...enter, autoRepeat: true });
  await app.press('x');
  await expect.poll(() => app.text('textbox', 'tides.txt')).toBe('xHigh');
});

test('in a narrow window the keyboard goes where its user was, and to what they ask for behind a pane', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour', { 'tides.txt': 'High\n' });
  service.turn(async turn => {
    await turn.say('See [the tides](tides.txt).');
    turn.reply();
  });
  await sendMessage(app, 'Where?');
  await app.waitFor('link', 'the tides');
  const focused = () =>
    app.evaluate(() => {
      const { activeElement: element } = document;
      const pane = element?.closest('.app-shell > *')?.classList[0];
      return `${pane} ${element?.ariaLabel ?? element?.textContent}`;
    });
  await app.resize(760, 720);
  await app.press('Control+b');
  await app.evaluate(() => document.querySelector<HTMLElement>('.transcript a')!.focus());
  await app.press('Enter');
  await expect.poll(focused).toBe('right-pane tides.txt');
  await app.press('Control+b');
  await expect.poll(focused).toBe('center-pane the tides');
  await app.press('Control+b');
  await expect.poll(focused).toBe('right-pane tides.txt');
  await app.resize(500, 720);
  await expect.poll(focused).toBe('center-pane the tides');
  await app.resize(760, 720);
  await expect.poll(focused).toBe('right-pane tides.txt');

  await app.resize(500, 720);
  await app.press('Control+`');
  await expect.poll(focused).toMatch(/^bottom-panel/);
  await app.press('Control+Alt+b');
  await expect.poll(focused).toBe('right-pane tides.txt');
  await app.press('Control+`');
  await expect.poll(focused).toMatch(/^bottom-panel/);
  await app.press('Control+`');
  await expect.poll(focused).toBe('center-pane the tides');
  await app.press('Control+b');
  await expect.poll(focused).toMatch(/^sidebar/);
  // The conversation that lies behind it.
  await app.press('Enter');
  await expect.poll(focused).toBe('center-pane the tides');
  await app.press('Control+b');
  await expect.poll(focused).toMatch(/^sidebar/);
  await app.press('Escape');
  await expect.poll(focused).toBe('center-pane Show sidebar');
  await app.press('Control+b');
  await expect.poll(focused).toMatch(/^sidebar/);
  await app.press('H');
  await expect.poll(async () => (await app.text('textbox', /^Message/)).trim()).toBe('H');
  // In a low window these buttons are seen only while somebody writes.
  await app.resize(500, 440);
  await app.press('Tab');
  await expect.poll(focused).toBe('center-pane Agent mode');
  // No composer lies behind a pane there.
  await app.press('Control+b');
  await app.within('navigation').click('button', 'Plugins');
  await app.waitFor('button', 'Close plugins');
  await app.press('Control+b');
  await expect.poll(focused).toMatch(/^sidebar/);
  await app.press('H');
  expect(await focused()).toMatch(/^sidebar/);
});

test('in a low window a press does what it was on, and only then the message left by it is a single line', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  const root = await openProject(app, 'harbour');
  const low = { width: 900, height: 440, deviceScaleFactor: 1, mobile: false };
  await app.session.send('Emulation.setDeviceMetricsOverride', low);
  service.turn({ status: 500, body: { error: 'Overloaded' } });
  await sendMessage(app, 'Go on');
  service.turn(async turn => {
    await turn.tool('run_terminal_cmd', { command: 'touch made' });
    await turn.say('Done.');
    turn.reply();
  });
  await app.click('button', 'Retry');
  await app.waitFor('button', 'Run');
  const height = () =>
    app.evaluate(() => document.querySelector<HTMLElement>('.chat-composer')!.offsetHeight);
  const open = await height();
  await giveTimeForSecondPress(app);
  await app.click('log', 'Conversation');
  expect(await height()).toBeLessThan(open);
  // Nobody can have seen yet which button lies below the mouse now.
  await app.click('button', 'Run');
  await app.evaluate(() => document.querySelector<HTMLElement>('.chat-card-actions button')!.click());
  await app.waitFor('button', 'Copy reply');
  expect(existsSync(join(root, 'made'))).toBe(false);
});

test('in a narrow window the menu bar is about the panel that lies over the chat, which has all room for the files', async () => {
  const app = await sharedApp();
  await openProject(app, 'harbour', { 'tides.txt': 'High' });
  await app.resize(560, 720);
  await app.click('button', 'Show right panel');
  const panel = app.within('complementary', 'Right panel');
  const heights = () =>
    app.evaluate(() =>
      ['.file-explorer', '.workbench-surfaces', '.workbench-body'].map(
        part => document.querySelector<HTMLElement>(part)!.offsetHeight,
      ),
    );
  await panel.waitFor('treeitem', 'tides.txt');
  const [list, below, all] = await heights();
  expect(list).toBe(all);
  await panel.click('treeitem', 'tides.txt');
  await panel.type('textbox', 'tides.txt', 'er');
  // The agent may be using a web page there.
  expect((await heights())[1]).toBe(below);

  await app.click('menuitem', 'Edit');
  await app.click('menuitem', /^Undo/);
  await expect.poll(() => panel.text('textbox', 'tides.txt')).toBe('High');
  // What lies beside the panel closes it.
  await app.session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: 10, y: 500 });
  for (const type of ['mousePressed', 'mouseReleased'])
    await app.session.send('Input.dispatchMouseEvent', {
      type,
      x: 10,
      y: 500,
      button: 'left',
      clickCount: 1,
    });
  await app.waitFor('button', 'Show right panel');
});

/** The panes that are shown, and how wide. */
const widths = (app: RunningApp) =>
  app.evaluate(() => {
    const panes = ['sidebar', 'center-pane', 'right-pane'].map(
      name => [name, document.querySelector<HTMLElement>(`.app-shell > .${name}`)!] as const,
    );
    const shown = panes.filter(([, pane]) => getComputedStyle(pane).visibility === 'visible');
    return Object.fromEntries(shown.map(([name, pane]) => [name, Math.round(pane.offsetWidth)]));
  });

test('whoever writes a message and presses a link to a line writes on there; by keyboard the link leads into the file', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour', { 'tides.txt': 'High\nLow' });
  service.turn(async turn => {
    await turn.say('See [the tides](tides.txt) and [the second line](tides.txt#L2).');
    turn.reply();
  });
  await sendMessage(app, 'Where?');
  const isLineShown = () => document.querySelector('.cm-activeLineGutter')?.textContent === '2';
  await app.type('textbox', /^Message/, 'Fix');
  await app.click('link', 'the tides');
  await app.waitFor('textbox', 'tides.txt');
  for (const key of ' it') await app.press(key);
  await app.click('link', 'the second line');
  await app.waitUntil(isLineShown);
  // No hand goes from the mouse to a key sooner.
  await sleep(200);
  for (const key of ['Enter', ...' now']) await app.press(key);
  await expect.poll(() => app.text('textbox', /^Message/)).toBe('Fix it now');
  expect((await app.waitFor('textbox', 'tides.txt')).value).toBe('High\nLow');

  await app.evaluate(() => document.querySelector<HTMLElement>('.transcript a[href$=L2]')!.focus());
  await app.press('Enter');
  await app.waitUntil(() => document.activeElement!.ariaLabel === 'tides.txt');
});

test('a file that is still opening leaves the keyboard to a message that is begun meanwhile', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour', { 'tides.txt': 'High\n' });
  service.turn(async turn => {
    await turn.say('See [the first line](tides.txt#L1).');
    turn.reply();
  });
  await sendMessage(app, 'Where?');
  await app.waitFor('link', 'the first line');

  await app.evaluate(() => document.querySelector<HTMLElement>('.transcript a')!.focus());
  // Typed sooner than a file can be read.
  await Promise.all([app.press('Enter'), app.press('T')]);
  await app.waitFor('textbox', 'tides.txt');
  await app.press('o');
  await expect.poll(async () => (await app.text('textbox', /^Message/)).trim()).toBe('To');
});

test('a project whose last conversation has been archived offers a new one', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour');
  await sendMessage(app, 'Where is the tide?');
  await app.waitFor('button', 'Copy reply');
  await app.click('button', 'Archive conversation');
  await app.within('main').click('button', 'New conversation');
  await sendMessage(app, 'And the wind?');
  await app.waitFor('button', 'Copy reply');
});

test('a conversation that is restored from the archive has its worktree again, and shows it', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await app.resize(1440, 800);
  const projectRoot = await openProject(app, 'harbour', { 'tides.txt': 'High\n' });
  const commit = 'git -c user.name=Ada -c user.email=ada@example.com commit -qm Start';
  execFileSync('/bin/sh', ['-ec', `git init -qb main; git add .; ${commit}`], { cwd: projectRoot });
  const { workspaceRoot } = await app.evaluate(
    (projectRoot: string) =>
      (globalThis as any).orvanteelDesktop.createWorktreeSession({
        projectRoot,
        baseBranch: 'main',
        title: 'Soundings',
      }),
    projectRoot,
  );
  await app.reload();
  await app.click('button', /^Soundings/);
  await app.click('button', 'Show right panel');
  await app.waitFor('treeitem', 'tides.txt');
  await app.click('button', 'Archive conversation');
  // It stays open when the next conversation comes, which takes the focus otherwise.
  await app.click('button', 'Organize sidebar');
  await expect.poll(() => existsSync(workspaceRoot)).toBe(false);
  await app.waitFor('heading', /^What should we work on/);
  await app.click('menuitemcheckbox', 'Archived');
  await app.click('button', /^Soundings/);
  await app.waitUntil(() => document.body.textContent!.includes('Could not find'));
  await app.click('button', 'Restore conversation');
  await app.waitFor('treeitem', 'tides.txt');
});

test('a conversation opens beside the panel that it was left with, and a hidden panel gives the focus back', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await app.resize(1440, 800);
  await openProject(app, 'harbour');
  await sendMessage(app, 'Where is the tide?');
  await app.waitFor('button', 'Copy reply');
  await app.click('button', 'Show right panel');
  // Turning to another window has it saved.
  await app.evaluate(() => void dispatchEvent(new FocusEvent('blur')));

  // Notes how wide the text is in each frame.
  await app.session.send('Page.enable');
  await app.session.send('Page.addScriptToEvaluateOnNewDocument', {
    source: `globalThis.textWidths = new Set();
      const note = () => {
        const row = document.querySelector('[data-message-key]');
        if (row) textWidths.add(row.offsetWidth);
        requestAnimationFrame(note);
      };
      note();`,
  });
  await app.reload();
  await app.waitFor('button', 'Copy reply');
  // The panel has its place from the first frame, so the text is never laid out anew.
  await app.waitFor('button', 'Hide panel');
  expect(await app.evaluate('[...textWidths]')).toEqual([456]);

  await app.click('button', 'Hide panel');
  const focused = () => app.evaluate(() => document.activeElement!.ariaLabel);
  expect(await focused()).toMatch(/^Message/);
  // Whoever presses a button by key finds the one that undoes it.
  await app.press('Control+Alt+b');
  await app.waitFor('button', 'Hide panel');
  await app.evaluate(() => document.querySelector<HTMLElement>('[aria-label="Hide panel"]')!.focus());
  await app.press('Enter');
  await expect.poll(focused).toBe('Show right panel');
  // The handle beside it goes with it.
  await app.press('Enter');
  await app.waitFor('separator', 'Resize right panel');
  await app.evaluate(() => document.querySelector<HTMLElement>('.splitter-right')!.focus());
  await app.press('Control+Alt+b');
  await expect.poll(focused).toBe('Show right panel');
  expect(app.logs()).not.toContain('Blocked aria-hidden');
});

test('every view of the centre leads to every other', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour');
  const navigation = app.within('navigation');
  const conversation = (question: string, answer: string) => ({
    open: () => navigation.click('button', new RegExp(`^${question}`)),
    isShown: () => app.waitFor('StaticText', answer),
  });
  const views = [
    conversation('Where is the tide?', 'Out.'),
    conversation('And the wind?', 'North.'),
    {
      open: () => navigation.click('button', 'New Agent'),
      isShown: () => app.waitFor('heading', 'What should we work on in harbour?'),
    },
    {
      open: () => navigation.click('button', 'Plugins'),
      isShown: () => app.waitFor('button', 'Close plugins'),
    },
  ];
  for (const [question, answer] of [
    ['Where is the tide?', 'Out.'],
    ['And the wind?', 'North.'],
  ]) {
    await views[2]!.open();
    await views[2]!.isShown();
    service.turn(turn => turn.reply(answer!));
    await sendMessage(app, question!);
    await app.waitFor('button', 'Copy reply');
  }
  for (const [index, from] of views.entries()) {
    for (const to of views.toSpliced(index, 1)) {
      await from.open();
      await from.isShown();
      await to.open();
      await to.isShown();
    }
  }
  // What chooses the conversations is told also when its field has closed, and the chat comes in place of the plugins.
  await navigation.click('button', 'Search');
  await navigation.type('textbox', 'Search conversations', 'tide');
  // Down leads to what was found, and not to the project around it.
  await app.press('ArrowDown');
  expect(await app.evaluate(() => document.activeElement!.ariaLabel)).toBe('Where is the tide');
  await views[3]!.open();
  await navigation.waitForGone('textbox');
  expect(await navigation.findAll('button', /^And the wind/)).toEqual([]);
  const marked = () =>
    app.evaluate(() =>
      Array.from(
        document.querySelectorAll('.sidebar-action[aria-current]'),
        ({ textContent }) => textContent,
      ),
    );
  expect(await marked()).toEqual(['Search', 'Plugins']);
  await app.press('Control+Alt+b');
  await app.click('button', 'Fill the window');
  await app.click('button', 'Show chat');
  await app.waitFor('textbox', /^Message/);
  await app.waitForGone('button', 'Close plugins');
  await app.click('button', 'Hide panel');
  await navigation.click('button', 'Search');
  await navigation.click('button', 'Search');
  await navigation.waitFor('button', /^And the wind/);
  expect(await marked()).toEqual([]);

  // A panel that closes gives the focus back here, too, where no button shows it again.
  await views[3]!.open();
  const focused = () =>
    app.evaluate(() => document.activeElement!.ariaLabel ?? document.activeElement!.textContent);
  for (const name of ['Terminal input', 'Plugins']) {
    await app.press('Control+`');
    await expect.poll(focused).toBe(name);
  }
  // What only screen readers get has its place below all that is seen.
  const scrolled = () =>
    app.evaluate(() => (scrollTo(0, 100), document.querySelector('[aria-live]') && scrollY));
  expect(await scrolled()).toBe(0);
});

test('nothing that the page has kept can keep anybody out', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  const folder = await openProject(app, 'harbour');
  await sendMessage(app, 'Where is the tide?');
  await app.waitFor('button', 'Copy reply');
  await app.within('log').hover('StaticText', 'Where is the tide?');
  await app.click('button', 'Edit message');
  await app.type('textbox', /^Edit message/, ' And the wind?');
  await app.click('button', 'New Agent');
  await app.waitFor('heading', 'What should we work on in harbour?');
  await app.click('button', /^Where is the tide/);
  await app.waitFor('textbox', /^Edit message/);
  const [edit] = await app.evaluate(() => JSON.parse(orvanteelTexts.getItem('orvanteel.messageEdits')!));

  const file = { kind: 'file', id: 'file', title: 'tides.txt' };
  const nonsense = [
    'nonsense',
    '{"edited":{},"newItemByKind":{"rules":7},"unsavedById":[7]}',
    JSON.stringify([
      null,
      7,
      {},
      [],
      { ...edit, draft: {} },
      [edit.sessionId, file],
      [edit.sessionId, { preview: {} }],
    ]),
  ];
  for (const value of nonsense) {
    // What the page stores as it ends would take its place.
    await app.evaluate(
      (value: string, root: string) => {
        const others = ['unsavedFiles', 'quickOpenRecents', `libraryText:${root}`];
        const keys = [...orvanteelTexts.keys(), ...others.map(name => `orvanteel.${name}`)];
        addEventListener('pagehide', () => {
          for (const key of keys) (key in localStorage ? localStorage : orvanteelTexts).setItem(key, value);
        });
      },
      value,
      folder,
    );
    await app.reload();
    await app.within('navigation').click('button', /^Where is the tide/);
    await app.waitFor('button', 'Copy reply');
    await app.click('button', 'Settings');
    const settings = app.within('dialog', 'Settings');
    await settings.click('button', /^Rules/);
    await settings.waitFor('region', 'Rules');
    await settings.click('button', 'Close');
    expect(await app.evaluate(() => document.querySelector('.panel-error')?.textContent)).toBeUndefined();
  }
});

test('from the full screen, too, the menu maximizes the window', async () => {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  const read = () => app.session.send('Browser.getWindowForTarget');
  const { windowId } = await read();
  await app.session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'fullscreen' } });
  await expect.poll(async () => (await read()).bounds.windowState).toBe('fullscreen');
  await app.click('menuitem', 'Window');
  await app.click('menuitem', 'Maximize');
  await expect.poll(async () => (await read()).bounds.windowState).toBe('maximized');
});
