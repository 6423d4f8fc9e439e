import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { sharedApp } from '../appForTest.ts';
import type { RunningApp } from '../driver.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';
import { startSite } from '../site.ts';

/** A conversation with a long reply, another one beside it, and a file. */
async function openConversation(): Promise<RunningApp> {
  const service = await serviceForTest();
  const app = await sharedApp({ backendUrl: service.url });
  await openProject(app, 'harbour', { 'tides.txt': '' });
  await sendMessage(app, 'Where is the wind?');
  await app.waitFor('button', 'Copy reply');
  await app.within('navigation').click('button', 'New Agent');
  await app.waitFor('heading', /^What should we work on/);
  service.turn(async turn => {
    await turn.say('High.\n\n'.repeat(60) + 'See [the tides](tides.txt).');
    turn.reply();
  });
  await sendMessage(app, 'Where is the tide?');
  await app.waitFor('button', 'Copy reply');
  return app;
}

const write = async (app: RunningApp, text: string) => {
  for (const letter of text) await app.press(letter);
};
const message = async (app: RunningApp) =>
  (await app.within('main').text('textbox', /^Message/)).replaceAll('\xa0', ' ').trimEnd();

test('whoever writes and presses a button elsewhere writes on where they were', async () => {
  const app = await openConversation();
  await app.press('Control+p');
  await app.waitFor('option', /tides/);
  await app.press('Enter');
  await app.waitUntil(() => document.activeElement!.ariaLabel === 'tides.txt');
  await app.press('Control+`');
  const shell = () =>
    app.evaluate(() => document.querySelector<HTMLElement>('.terminal-dock .xterm-rows')?.innerText ?? '');
  await expect.poll(shell).toMatch(/[$#] /);

  const pressAll = async () => {
    await app.click('button', /^Where is the wind/, { button: 'right' });
    await app.waitFor('menu');
    await app.press('Escape');
    await write(app, ' a');
    await app.click('button', 'Collapse harbour');
    await write(app, ' b');
    await app.click('button', 'Expand harbour');
    await write(app, ' c');
    await app.click('button', 'Settings');
    await app.within('dialog', 'Settings').click('button', 'Close');
    await write(app, ' d');
  };
  await write(app, 'echo');
  await pressAll();
  await expect.poll(shell).toContain('echo a b c d');
  await app.click('textbox', 'tides.txt');
  await pressAll();
  await expect.poll(() => app.text('textbox', 'tides.txt')).toBe(' a b c d');
  await app.type('textbox', /^Message/, 'Half');
  await pressAll();
  await app.click('button', 'Save');
  await app.click('button', 'Copy reply');
  await write(app, ' e');
  await app.click('link', 'the tides');
  await write(app, ' f');
  await app.drag('button', 'harbour', { y: 40 });
  await write(app, ' g');
  expect(await message(app)).toBe('Half a b c d e f g');
  // Who writes elsewhere goes on with the agent once they press something of its reply.
  await app.click('textbox', 'tides.txt');
  await app.click('button', 'Copy reply');
  await write(app, ' h');
  expect(await message(app)).toBe('Half a b c d e f g h');
  await app.press('Control+a');
  await app.press('Backspace');
  await app.click('textbox', 'tides.txt');
  await app.click('button', 'Copy reply');
  await write(app, ' i');
  expect(await message(app)).toBe('i');
});

test('a space after the settings opens them again only for who works by keyboard', async () => {
  const app = await sharedApp();
  await openProject(app, 'harbour', { 'a.txt': '', 'b.txt': '' });
  const settings = app.within('dialog', 'Settings');
  await app.click('textbox', /^Message/);
  await app.click('button', 'Settings');
  await settings.click('button', 'Close');
  await write(app, ' a');
  expect(await message(app)).toBe(' a');
  // Nor does it press what was pressed before them.
  for (let press = 0; press < 2; press++) await app.press('Backspace');
  await app.click('button', 'Collapse harbour');
  await app.click('button', 'Settings');
  await settings.click('button', 'Close');
  await app.press(' ');
  await app.click('button', 'Expand harbour');
  // Nor when it is a key that closes them, twice.
  for (let time = 0; time < 2; time++) {
    await app.click('button', 'Settings');
    await settings.waitFor('button', 'Close');
    await app.press('Shift+Tab');
    for (let press = 0; press < 2; press++) await app.press('Enter');
  }
  await app.waitFor('button', 'Collapse harbour');
  // A row is a place from which one goes on.
  await app.click('button', 'Show right panel');
  await app.click('treeitem', 'a.txt');
  await app.click('button', 'Settings');
  await settings.click('button', 'Close');
  await app.press('ArrowDown');
  expect(await app.evaluate(() => document.activeElement!.textContent)).toBe('b.txt');
  await app.evaluate(() => document.querySelector<HTMLElement>('[aria-label="Settings"]')!.focus());
  await app.press('Enter');
  await settings.waitFor('button', 'Close');
  await app.evaluate(() =>
    document.querySelector<HTMLElement>('.settings-title-bar [aria-label="Close"]')!.focus(),
  );
  for (const key of ['Enter', ' ']) await app.press(key);
  await app.waitFor('dialog', 'Settings');
});

test('what opens after a press of the mouse has no ring until the next key, whatever was typed before', async () => {
  const app = await openConversation();
  /** Of what has the keyboard, also where no script of the page can look. */
  const hasRing = async () => {
    const { nodes } = await app.session.send('Accessibility.getFullAXTree');
    const isFocused = (node: any) =>
      node.properties?.some((each: any) => each.name === 'focused' && each.value.value);
    const { backendDOMNodeId: backendNodeId } = nodes.findLast(isFocused);
    const { object } = await app.session.send('DOM.resolveNode', { backendNodeId });
    const { result } = await app.session.send('Runtime.callFunctionOn', {
      objectId: object.objectId,
      functionDeclaration: `function () { return getComputedStyle(this).outline }`,
    });
    return /solid/.test(result.value) && !/rgba\(0, 0, 0, 0\)/.test(result.value);
  };
  for (const [role, name, opened] of [
    ['menuitem', 'View', 'Toggle Sidebar'],
    ['button', 'Settings', 'General'],
  ] as const) {
    await app.type('textbox', /^Message/, 'x');
    await app.click(role, name);
    await expect.poll(() => app.findAll(role, opened)).toMatchObject([{ focused: true }]);
    expect(await hasRing(), name).toBe(false);
    await app.press('Shift');
    expect(await hasRing(), name).toBe(true);
    await app.press('Escape');
  }
});

test('after a look at the folders, the next words stand in the field that was begun', async () => {
  const app = await openConversation();
  await app.click('button', 'Search');
  await app.type('textbox', 'Search conversations', 'the');
  await app.click('button', 'Open Folder');
  await app.waitFor('dialog', 'Open repository');
  await app.press('Escape');
  await app.waitForGone('dialog', 'Open repository');
  await write(app, ' tide');
  await expect
    .poll(() => app.findAll('textbox', 'Search conversations'))
    .toMatchObject([{ value: 'the tide' }]);
});

test('in a narrow window, too, the next words stand in the message that was begun', async () => {
  const app = await openConversation();
  await app.resize(900, 720);
  await app.type('textbox', /^Message/, 'Half');
  await app.click('link', 'the tides');
  await app.waitFor('button', 'Hide panel');
  await write(app, ' a');
  expect(await message(app)).toBe('Half a');
});

test('whoever fills the window from a message, with the panel beside it, sends nothing of what they write then', async () => {
  const app = await openConversation();
  await app.click('button', 'Show right panel');
  await app.type('textbox', /^Message/, 'Half');
  await app.click('button', 'Fill the window');
  await write(app, 'ls -r');
  await app.click('button', 'Show chat');
  await write(app, ' a');
  expect(await message(app)).toBe('Half a');
  await app.click('button', 'Fill the window');
  await app.click('button', 'Hide panel');
  await app.press('Backspace');
  await expect.poll(() => message(app)).toBe('Half');
});

test('a press beside a half-written message neither selects, sends nor scrolls it', async () => {
  const app = await openConversation();
  await app.type('textbox', /^Message/, 'Half');
  await app.press('Control+a');
  await app.click('button', 'Copy reply');
  await app.press('Enter');
  await write(app, ' a');
  expect(await message(app)).toBe('Half a');
  const scrollTop = () => app.evaluate(() => document.querySelector('.transcript')!.scrollTop);
  const end = await scrollTop();
  await sleep(500);
  await app.click('button', 'Copy reply');
  await app.press('PageUp');
  await expect.poll(scrollTop).toBeLessThan(end - 100);
  await write(app, ' b');
  expect(await message(app)).toBe('Half a b');
});

test('a space right after a press on another conversation belongs to its message', async () => {
  const app = await openConversation();
  await app.type('textbox', /^Message/, 'Half');
  await app.click('button', /^Where is the wind/);
  await expect.poll(() => message(app)).toBe('');
  await app.type('textbox', /^Message/, 'Other');
  await app.evaluate(() => {
    const row = document.querySelector<HTMLElement>('.sidebar-row-main[aria-label^="Where is the tide"]')!;
    const press = (key: string) => {
      const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true });
      // As the browser does, if the conversation is there already.
      if (document.activeElement!.dispatchEvent(event)) document.execCommand('insertText', false, key);
    };
    setTimeout(() => {
      for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'])
        row.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true, detail: 1 }));
      // The browser has taken the keyboard from the message that goes.
      setTimeout(() => [' ', 'w'].forEach(press), 100);
    }, 300);
  });
  // The main process has no time for it.
  process.kill(app.pid, 'SIGSTOP');
  await sleep(600);
  process.kill(app.pid, 'SIGCONT');
  await expect.poll(() => message(app)).toBe('Half w');
});

test.each(['mouse', 'key'])(
  'whoever asks for a new conversation by %s and writes on at once writes there, not in their file or shell',
  async how => {
    const app = await openConversation();
    await app.type('textbox', /^Message/, 'Half');
    if (how === 'mouse') {
      await app.press('Control+`');
      await app.waitUntil(() => document.activeElement!.ariaLabel === 'Terminal input');
    } else {
      await app.click('link', 'the tides');
      await app.click('textbox', 'tides.txt');
    }
    await write(app, 'x');
    if (how === 'mouse') await app.within('navigation').click('button', 'New Agent');
    else await app.press('Control+n');
    await write(app, 'task');
    // It sends what was written there, not what was left.
    if (how === 'mouse') await app.press('Control+Enter');
    await expect.poll(() => message(app)).toBe(how === 'mouse' ? '' : 'task');
    await app.click('button', /^Where is the tide/);
    await expect.poll(() => message(app)).toBe('Half');
  },
);

test('PageUp and PageDown in a message read the conversation, page by page', async () => {
  const app = await openConversation();
  await app.type('textbox', /^Message/, 'Half');
  const scroll = () =>
    app.evaluate(() => {
      const { scrollTop, clientHeight } = document.querySelector('.transcript')!;
      return { scrollTop, clientHeight };
    });
  const { scrollTop: end, clientHeight: height } = await scroll();
  const scrollTop = async () => (await scroll()).scrollTop;
  // A busy page takes long for the frame in which it would begin to move.
  await app.evaluate(() => {
    const beBusy = () => {
      const end = performance.now() + 300;
      while (performance.now() < end);
    };
    addEventListener('keydown', () => requestAnimationFrame(beBusy), { once: true, capture: true });
  });
  await app.press('PageUp');
  await expect.poll(scrollTop).toBeLessThan(end - 0.8 * height);
  await app.press('PageUp');
  await expect.poll(scrollTop).toBeLessThan(end - 1.5 * height);
  for (const key of ['PageDown', 'PageDown']) await app.press(key);
  await expect.poll(scrollTop).toBeGreaterThan(end - 10);
  const hold = { type: 'rawKeyDown', key: 'PageUp', windowsVirtualKeyCode: 33, autoRepeat: true };
  await app.session.send('Input.dispatchKeyEvent', hold);
  expect(await scrollTop()).toBeLessThan(end - 0.5 * height);
  await write(app, ' a');
  expect(await message(app)).toBe('Half a');
});

test.each(['Control+Alt+b', 'Control+b'])(
  'who comes by the Tab key to a pane and hides it with %s writes on in the half-written message',
  async hide => {
    const app = await openConversation();
    const pane = hide === 'Control+b' ? '.sidebar' : '.right-pane';
    if (hide === 'Control+Alt+b') await app.press(hide);
    await app.type('textbox', /^Message/, 'Half');
    const isInPane = () => app.evaluate(pane => document.activeElement!.closest(pane) !== null, pane);
    while (!(await isInPane())) await app.press('Tab');
    await app.press(hide);
    await write(app, ' a');
    expect(await message(app)).toBe('Half a');
  },
);

test('Enter right after a menu was closed by a press into the message sends it', async () => {
  const app = await openConversation();
  await app.type('textbox', /^Message/, 'Whole');
  await app.click('button', /^Where is the wind/, { button: 'right' });
  await app.waitFor('menu');
  await app.click('textbox', /^Message/);
  await app.press('Enter');
  await expect.poll(() => message(app)).toBe('');
});

test('a press beside a dialog, onto a text, leads there at once, with the caret where it was pressed', async () => {
  const site = await startSite((_, response) =>
    response
      .setHeader('content-type', 'text/html')
      .end('<title>Harbour</title><textarea autofocus style="width: 90%; height: 600px"></textarea>'),
  );
  onTestFinished(site.stop);
  const app = await openConversation();
  await app.press('Control+`');
  const shell = () =>
    app.evaluate(() => document.querySelector<HTMLElement>('.terminal-dock .xterm-rows')!.innerText);
  await expect.poll(shell).toMatch(/[$#] /);
  await app.type('textbox', /^Message/, 'Half');
  await app.click('button', 'Show right panel');
  await app.click('button', 'New tab');
  await app.click('menuitem', 'Browser');
  await app.type('textbox', 'Address', site.address);
  await app.press('Enter');
  const page = await app.guest();
  await page.click('textbox');

  /** The mouse is let go once the first letter is written. */
  const writeBesideDialog = async (place: string, text: string) => {
    await app.press('Control+p');
    await app.waitFor('dialog', /^Open a file/);
    const point = await app.evaluate(place => {
      const { x, y, right } = document.querySelector(place)!.getBoundingClientRect();
      return { x: place === '.chat-input' ? x + 3 : right - 20, y: y + 8 };
    }, place);
    const mouse = (type: string, rest = {}) =>
      app.session.send('Input.dispatchMouseEvent', { type, ...point, ...rest });
    // Until it is drawn, the page of the built-in browser below it would hear of the press.
    const isOnDialog = () => app.evaluate(() => document.querySelector('dialog:hover') !== null);
    await expect.poll(() => mouse('mouseMoved').then(isOnDialog)).toBe(true);
    await mouse('mousePressed', { button: 'left', clickCount: 1 });
    await app.press(text[0]!);
    await mouse('mouseReleased', { button: 'left', clickCount: 1 });
    await write(app, text.slice(1));
  };
  await writeBesideDialog('.chat-input', 'From the page ');
  await writeBesideDialog('.terminal-dock .xterm-screen', 'from a message');
  await writeBesideDialog('orvanteel-guest', 'from a terminal');
  await expect.poll(shell).toContain('from a message');
  await expect.poll(() => page.findAll('textbox')).toMatchObject([{ value: 'from a terminal' }]);
  expect(await message(app)).toBe('From the page Half');
});

test('Enter pressed twice in a dialog or a menu does not send the message that is written on', async () => {
  const app = await openConversation();
  await app.type('textbox', /^Message/, 'Half');
  await app.click('button', /^Where is the wind/, { button: 'right' });
  await app.click('menuitem', /^Rename/);
  await app.waitFor('dialog', 'Rename conversation');
  for (const key of ['Enter', 'Enter']) await app.press(key);
  await app.click('button', /^Where is the wind/, { button: 'right' });
  await app.waitFor('menu');
  for (const key of ['ArrowDown', 'Enter', 'Enter']) await app.press(key);
  await write(app, ' a');
  expect(await message(app)).toBe('Half a');
});

test('Enter after a press beside half an answer does not send it', async () => {
  const app = await openConversation();
  await sendMessage(app, 'Ask me');
  await app.click('button', 'Other (please specify)');
  await write(app, 'Half');
  await app.click('button', 'Collapse harbour');
  await app.press('Enter');
  await write(app, ' a');
  expect(await app.findAll('textbox', 'Type your answer…')).toMatchObject([{ value: 'Half a' }]);
});

test('Escape after a press beside a message that is being changed keeps the change', async () => {
  const app = await openConversation();
  await app.click('button', 'Edit message');
  await write(app, ' now');
  await app.click('button', 'Collapse harbour');
  await app.press('Escape');
  await write(app, ' a');
  expect(await app.text('textbox', /^Edit message/)).toMatch(/now\sa$/);
  await app.press('Escape');
  await app.waitForGone('textbox', /^Edit message/);
});

test('the buttons beside the address lead into the page, and from there back to it', async () => {
  const site = await startSite((_, response) =>
    response
      .setHeader('content-type', 'text/html')
      .end('<title>Harbour</title><input id="name" autofocus><input id="berth">'),
  );
  onTestFinished(site.stop);
  const app = await openConversation();
  await app.click('button', 'Show right panel');
  await app.click('button', 'New tab');
  await app.click('menuitem', 'Browser');
  await app.type('textbox', 'Address', site.address);
  await app.press('Enter');
  await app.waitFor('tab', 'Harbour');
  const page = await app.guest();
  for (const place of ['address', 'page']) {
    if (place === 'address') await app.click('textbox', 'Address');
    await page.evaluate('globalThis.isOld = true');
    await app.click('button', 'Reload');
    await page.waitUntil('!globalThis.isOld && document.hasFocus() && document.activeElement?.id === "name"');
    for (const key of ['a', 'Tab', 'b']) await app.press(key);
    await expect
      .poll(() => page.evaluate('[...document.querySelectorAll("input")].map(field => field.value)'))
      .toEqual(['a', 'b']);
  }
  expect(await message(app)).toBe('');
});

test('a dialog that is opened from a web page has the keyboard, and gives it back to the page', async () => {
  const site = await startSite((_, response) =>
    response.setHeader('content-type', 'text/html').end('<title>Harbour</title><input autofocus>'),
  );
  onTestFinished(site.stop);
  const app = await openConversation();
  await app.click('button', 'Show right panel');
  await app.click('button', 'New tab');
  await app.click('menuitem', 'Browser');
  await app.type('textbox', 'Address', site.address);
  await app.press('Enter');
  const page = await app.guest();
  const written = () => page.evaluate('document.querySelector("input").value');
  await page.waitUntil('document.hasFocus() && document.activeElement?.localName === "input"');
  await write(app, 'a');
  await expect.poll(written).toBe('a');
  await app.click('button', 'Open Folder');
  await app.waitFor('dialog', 'Open repository');
  const filter = () => app.findAll('combobox', 'Filter folders');
  await expect.poll(filter).toMatchObject([{ focused: true }]);
  await write(app, 'b');
  await expect.poll(filter).toMatchObject([{ value: 'b' }]);
  // The first one empties the filter.
  for (let i = 0; i < 2; i++) await app.press('Escape');
  await app.waitForGone('dialog', 'Open repository');
  await write(app, ' c');
  await expect.poll(written).toBe('a c');
  await app.click('button', /^Where is the wind/, { button: 'right' });
  await app.click('menuitem', 'Rename');
  await app.waitFor('dialog', 'Rename conversation');
  await app.waitUntil(() => document.hasFocus() && document.activeElement!.closest('dialog') !== null);
  await write(app, 'The wind');
  await app.press('Enter');
  await app.waitFor('button', 'The wind');
  await write(app, ' d');
  await expect.poll(written).toBe('a c d');
  await app.click('button', 'More browser actions');
  await app.click('menuitem', /^Find/);
  await app.waitFor('textbox', 'Find in page');
  await write(app, 'e');
  await expect.poll(() => app.findAll('textbox', 'Find in page')).toMatchObject([{ value: 'e' }]);
});
