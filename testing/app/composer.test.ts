/*
 * Drives the composer in a real window, mostly on the pages of a component gallery. One
 * application serves nearly all tests: `show` brings up a new composer in the wanted state and
 * empties `composerEvents`, the list in the page from which the tests read what was sent, saved or
 * stopped. Because that window is shared, each test has to begin with `show`. Where the exact kind
 * of input matters, raw mouse, input method and drag events go through `app.session`. The test
 * about leaving a conversation uses a whole application with its own service instead.
 */
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { appForTest } from '../appForTest.ts';
import { GALLERY, launchApp, type RunningApp } from '../driver.ts';
import { folderForTest } from '../folderForTest.ts';
import { openProject } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';

const FIELD = /^Message…/;
const chosen = { fileName: 'release notes.md', fullPath: 'release notes.md' };

let app: RunningApp;
beforeAll(async () => {
  app = await launchApp({ program: GALLERY });
});
// The question mark is for a launch that failed: `app` is still undefined then, and closing it
// would add a second error.
afterAll(() => app?.close());

/** Shows one composer of the gallery. */
async function show(state: string) {
  // Showing the same state twice would leave the hash as it is, and the old composer with its text
  // would stay. So the hash is emptied first, and the old field has to be gone before the next one
  // is asked for.
  await app.evaluate(() => void (location.hash = ''));
  await app.waitForGone('textbox', FIELD);
  // The function runs in the page, where the variables of the test don't exist, so `state` is
  // handed over as an argument.
  await app.evaluate(state => {
    location.hash = `#composer/${state}`;
    // Emptied in place, so that code in the page which holds this very array goes on filling the
    // one that is read here.
    (globalThis as any).composerEvents.length = 0;
  }, state);
  await app.waitFor('region', state);
}
const events = () => app.evaluate<[], any[]>(() => (globalThis as any).composerEvents);
const fieldText = () => app.text('textbox', FIELD);

test('a file with a blank in its name stays mentioned until its chip is gone', async () => {
  await show('Empty');
  await app.type('textbox', FIELD, '@notes');
  await app.waitFor('option', /release notes\.md/);
  await app.press('Enter');
  await app.type('textbox', FIELD, 'ok');
  await app.press('Enter');
  // Arrays have to be of equal length for `toMatchObject`, so this also says that nothing else was
  // sent. In the later checks `{}` takes the place of a message that was looked at before.
  await expect.poll(events).toMatchObject([{ sent: '@release notes.md ok', tabs: [chosen] }]);
  expect((await fieldText()).trim()).toBe('');

  await app.type('textbox', FIELD, '@notes');
  await app.waitFor('option', /release notes\.md/);
  await app.press('Enter');
  // Choosing a file leaves a blank behind the chip, as the sent text above shows although only
  // "ok" was typed. The first Backspace takes that blank, the second the chip.
  await app.press('Backspace');
  await app.press('Backspace');
  await app.type('textbox', FIELD, 'without');
  await app.press('Enter');
  await expect.poll(events).toMatchObject([{}, { sent: 'without', tabs: [] }]);

  // Undo brings the chip back, and with it the file.
  await app.type('textbox', FIELD, '@notes');
  await app.waitFor('option', /release notes\.md/);
  await app.press('Enter');
  await app.press('Backspace');
  await app.press('Backspace');
  await app.press('Control+z');
  await app.waitFor('group', 'File release notes.md');
  await app.press('Enter');
  await expect.poll(events).toMatchObject([{}, {}, { tabs: [chosen] }]);
});

test('what is typed ahead of the files that are found has the effect that it has behind them', async () => {
  await show('Empty');
  await app.click('textbox', FIELD);
  const typeAhead = (...texts: string[]) =>
    Promise.all(
      texts.map(text =>
        text === 'Enter' || text === 'Tab' ? app.press(text) : app.session.send('Input.insertText', { text }),
      ),
    );
  await typeAhead('@notes', 'Enter', 'ok', 'Enter', 'Ask @nobody', 'Enter', 'then');
  await expect.poll(events).toMatchObject([
    { sent: '@release notes.md ok', tabs: [chosen] },
    { sent: 'Ask @nobody', tabs: [] },
  ]);
  await expect.poll(fieldText).toBe('then');
  await typeAhead(' @notes', 'Tab', 'ok', 'Enter');
  await expect.poll(events).toMatchObject([{}, {}, { sent: 'then @release notes.md ok', tabs: [chosen] }]);
});

test('Tab takes what is marked once something was typed or chosen for it', async () => {
  await show('Empty');
  const isIn = async () => Boolean((await app.waitFor('textbox', FIELD)).focused);
  // Each row has the text, the keys pressed before Tab, and the chip that must come of it. After a
  // bare "@" or "/" an arrow key has to mark something first; a letter behind the sign is enough
  // by itself.
  for (const [text, keys, chip] of [
    ['@notes', [], 'Remove release notes.md'],
    ['/fi', [], 'Remove /fix'],
    ['@', ['ArrowDown'], /^Remove /],
    ['/', ['ArrowDown'], /^Remove /],
  ] as const) {
    await app.type('textbox', FIELD, text);
    await app.waitFor('listbox');
    for (const key of keys) await app.press(key);
    await app.press('Tab');
    await app.waitFor('button', chip);
    expect(await isIn()).toBe(true);
    await app.fill('textbox', FIELD, '');
  }
  // The ways out of the list without choosing: Shift+Tab leaves at once, while Escape closes the
  // list, so that the Tab after it just moves the focus. Both leave the text as it was typed.
  for (const key of ['Shift+Tab', 'Escape']) {
    await app.type('textbox', FIELD, '@notes');
    await app.waitFor('option', /release notes\.md/);
    await app.press(key);
    if (key === 'Escape') await app.press('Tab');
    expect(await isIn()).toBe(false);
    expect((await fieldText()).trim()).toBe('@notes');
    await app.fill('textbox', FIELD, '');
  }
});

test('a list closes when the focus goes elsewhere, and none opens once it is there', async () => {
  await show('Empty');
  // Gives Shift+Tab a known place to land in front of the composer, which the check of `tagName`
  // below relies on.
  await app.evaluate(() => document.body.prepend(document.createElement('button')));
  for (const sign of ['@', '/']) {
    await app.type('textbox', FIELD, sign);
    await app.waitFor('listbox');
    // With just the sign typed and nothing marked by key, Tab leaves the field instead of choosing
    // the first entry.
    await app.press('Tab');
    await app.waitForGone('listbox');
    await app.press('Shift+Tab');
    // Back in the field, the sign is taken out and typed again to get a list for the way in the
    // other direction.
    await app.press('Backspace');
    await app.press(sign);
    await app.waitFor('listbox');
    await app.press('Shift+Tab');
    await app.waitForGone('listbox');
    expect(await app.evaluate(() => document.activeElement!.tagName)).toBe('BUTTON');
    await app.press('Tab');
    await app.press('Backspace');
  }
  // Gone before the files are found, which takes 200 ms here.
  await Promise.all([app.press('@'), app.press('Tab')]);
  // A list that is missing now could still come, so polling would prove nothing. The 500 ms go
  // well past the 200 ms of the search.
  await sleep(500);
  expect(await app.findAll('listbox')).toEqual([]);
  expect((await fieldText()).trim()).toBe('@');
});

test('files of one name are sent in the order of the text, by which alone they are told apart', async () => {
  await show('Empty');
  // "src/" is chosen first, but Home puts "test/" in front of it. The order of choosing and the
  // order of the text therefore differ, and the check below can tell which one counts.
  for (const folder of ['src/', 'test/']) {
    await app.type('textbox', FIELD, '');
    await app.press('Home');
    await app.session.send('Input.insertText', { text: `@${folder}upload.ts` });
    await app.waitFor('option', `upload.ts ${folder}`);
    await app.press('Enter');
  }
  await app.press('Enter');
  await expect
    .poll(events)
    .toMatchObject([{ tabs: [{ fullPath: 'test/upload.ts' }, { fullPath: 'src/upload.ts' }] }]);
});

test('a refused message stays, with its chips', async () => {
  await show('Chips and pictures');
  // This command would hold the message back before it was sent at all, as the next test shows.
  await app.click('button', 'Remove /gone');
  // The field still has the focus; a click could meet a chip.
  await app.session.send('Input.insertText', { text: 'refuse' });
  const before = await fieldText();
  await app.click('button', 'Send message');
  // Without waiting for the attempt, the check of the text would pass before anything had
  // happened.
  await expect.poll(events).toHaveLength(1);
  await expect.poll(fieldText).toBe(before);
  await app.waitFor('button', 'Remove /fix');
});

test('says which commands are gone, and sends nothing', async () => {
  await show('Chips and pictures');
  await app.click('button', 'Send message');
  expect(await app.text('alert')).toBe('/gone is no longer available. Remove it to send.');
  expect(await events()).toEqual([]);
});

test('sending while a command is being typed chooses the command', async () => {
  await show('Empty');
  await app.type('textbox', FIELD, '/fi');
  await app.waitFor('option', /fix/);
  // What a screen reader is told of the menu.
  const marked = () =>
    app.evaluate(() => {
      // Follows the attribute to the marked option. It gives null when the attribute is missing,
      // as is expected once the menu has closed.
      const id = document.querySelector('.chat-input')!.getAttribute('aria-activedescendant');
      return id && document.getElementById(id)?.ariaSelected;
    });
  expect(await marked()).toBe('true');
  // This click takes the marked command and sends nothing; it needs the Enter further down to send
  // it.
  await app.click('button', 'Send message');
  await app.waitFor('button', 'Remove /fix');
  expect(await marked()).toBe(null);
  expect(await events()).toEqual([]);
  await app.press('Enter');
  await expect.poll(events).toMatchObject([{ sent: '/fix', references: [{ kind: 'command', slug: 'fix' }] }]);
});

test('what an input method composes is not sent with the Enter that ends it', async () => {
  await show('Empty');
  await app.click('textbox', FIELD);
  await app.session.send('Input.imeSetComposition', { text: 'にほ', selectionStart: 2, selectionEnd: 2 });
  // This is how the Enter arrives while the input method has it.
  await app.session.send('Input.dispatchKeyEvent', {
    type: 'rawKeyDown',
    key: 'Enter',
    code: 'Enter',
    windowsVirtualKeyCode: 229,
  });
  // Ends the composition. The text takes the place of the two characters that were being composed,
  // so the field holds 日本 alone.
  await app.session.send('Input.insertText', { text: '日本' });
  await expect.poll(fieldText).toBe('日本');
  expect(await events()).toEqual([]);
  await app.press('Enter');
  await expect.poll(events).toMatchObject([{ sent: '日本' }]);
});

test('while a reply runs, the button stops it until there is something to send', async () => {
  await show('About to send a queued message');
  await app.waitFor('button', 'Stop response');
  await app.type('textbox', FIELD, 'next');
  await app.waitFor('button', 'Send message');
  // An empty field turns the button back into the one that stops, and "stop" stays the sole event.
  await app.fill('textbox', FIELD, '');
  await app.click('button', 'Stop response');
  expect(await events()).toEqual(['stop']);
});

test('a queued message is dragged to another place, or moved by keyboard', async () => {
  await show('Running, with a queue');
  const order = () =>
    app.evaluate(() =>
      [...document.querySelectorAll('.queue-message')].map(row => row.textContent!.slice(0, 5)),
    );
  expect(await order()).toEqual(['Then ', 'And d', 'Image']);
  // Let go at 80% of the height of the last row, which puts the message behind that row.
  await drag('.queue-row:first-child .queue-handle', '.queue-row:last-child', 0.8);
  await expect.poll(order).toEqual(['And d', 'Image', 'Then ']);
  // The focus has to travel with the moved row, as both key presses are meant for "And d". It goes
  // from first to second place, then to third: Image, Then, And d.
  await app.evaluate(() => document.querySelector<HTMLElement>('.queue-row button')!.focus());
  await app.press('Alt+ArrowDown');
  await app.press('Alt+ArrowDown');
  await expect.poll(order).toEqual(['Image', 'Then ', 'And d']);
});

test.each([
  ['queued message', 'Running, with a queue', '.queue-row', '.queue-row [aria-label="Remove"]'],
  ['picture', 'Chips and pictures', '.image-thumb', '.image-remove'],
])('a double click removes one %s, and not also the next', async (_, state, items, button) => {
  await show(state);
  const count = () => app.evaluate(items => document.querySelectorAll(items).length, items);
  const before = await count();
  // Measured once, before the first click. When that has removed its item, the next one can move
  // to the same point, and the second click of the pair would meet its button.
  const place = await pointIn(button, 0.5);
  for (const clickCount of [1, 2]) {
    for (const type of ['mousePressed', 'mouseReleased'])
      await app.session.send('Input.dispatchMouseEvent', { type, ...place, button: 'left', clickCount });
  }
  await expect.poll(count).toBe(before - 1);
});

test('a message waits for its pictures, and typing takes it back', async () => {
  await show('Empty');
  await app.type('textbox', FIELD, 'see');
  const release = await pasteSlowPicture('red');
  await app.waitFor('image', 'Processing image');
  await app.press('Enter');
  // The button is busy while the message waits for the picture. Typing before that would not test
  // that a waiting message is taken back.
  await app.waitUntil(() => document.querySelector('.send-button')!.ariaBusy === 'true');
  await app.type('textbox', FIELD, ' this');
  await release();
  await app.waitFor('button', 'Preview red.jpg');
  expect(await events()).toEqual([]);

  // This time nothing is typed after Enter, so the message goes as soon as the picture is read,
  // together with the first one.
  const releaseNext = await pasteSlowPicture('blue');
  await app.waitFor('image', 'Processing image');
  await app.press('Enter');
  await releaseNext();
  await expect.poll(events).toMatchObject([{ sent: 'see this', images: ['red.jpg', 'blue.jpg'] }]);
});

test('a picture that is dropped beside the field is attached, too', async () => {
  await show('Empty');
  await app.type('textbox', FIELD, 'see');
  const { x, y } = await app.evaluate(() => {
    const box = document.querySelector('.composer-gap')!.getBoundingClientRect();
    return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  });
  const folder = await folderForTest({
    'tall.svg': '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 90"><path d="M0 0h9v50H0"/></svg>',
  });
  // The protocol takes paths and not contents, so the drawing has to lie on disk.
  const data = { items: [], files: [join(folder, 'tall.svg')], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'])
    await app.session.send('Input.dispatchDragEvent', { type, x, y, data });
  await app.waitFor('button', 'Preview tall.png');
  // Such a drawing has no size of its own.
  const isDrawn = await app.evaluate(async () => {
    const image = document.querySelector<HTMLImageElement>('[aria-label="Preview tall.png"] img')!;
    await image.decode();
    const context = new OffscreenCanvas(image.naturalWidth, image.naturalHeight).getContext('2d')!;
    context.drawImage(image, 0, 0);
    // An untouched canvas is zero in every byte. One value above zero shows that something was
    // drawn.
    return context.getImageData(0, 0, image.naturalWidth, image.naturalHeight).data.some(value => value > 0);
  });
  expect(isDrawn).toBe(true);
  // It stays within its frame, and off the message.
  expect(
    await app.evaluate(() => {
      const image = document.querySelector<HTMLElement>('.image-thumb img')!;
      return image.offsetHeight <= image.closest<HTMLElement>('.image-thumb')!.offsetHeight;
    }),
  ).toBe(true);
});

test('a message whose picture is not ready yet is sent, though the user has gone elsewhere', async () => {
  const service = await serviceForTest();
  const page = await appForTest({ backendUrl: service.url });
  await openProject(page, 'harbour');
  const sidebar = page.within('navigation');
  let sent = 0;
  for (const [text, leave] of [
    ['about boats', () => sidebar.click('button', 'New Agent')],
    ['about ropes', () => sidebar.click('button', 'Plugins')],
  ] as const) {
    await page.type('textbox', FIELD, text);
    // The helper works on the gallery unless it is told which page to use.
    const release = await pasteSlowPicture('red', page);
    await page.waitFor('image', 'Processing image');
    await page.press('Enter');
    await leave();
    // The composer has to be gone before the picture is released, or the message would be finished
    // while its user was still there.
    await page.waitForGone('image', 'Processing image');
    await release();
    await sidebar.click('button', 'About boats');
    await expect.poll(() => page.text('main')).toMatch(text);
    // Both messages end up in the conversation "About boats", so it shows one picture after the
    // first round and two after the second.
    await expect.poll(() => page.findAll('button', /^Preview/)).toHaveLength(++sent);
    await expect.poll(() => page.text('textbox', FIELD)).toBe('');
  }
});

test('chooses a model by its name, and its options, and goes on where the caret was', async () => {
  await show('Empty');
  await app.type('textbox', FIELD, 'ac');
  // Puts the caret between the two letters. The "b" at the end can give "abc" just when focus and
  // caret have both come back there.
  await app.press('ArrowLeft');
  await app.click('button', 'Cedar · High · Thinking on');
  await app.click('button', 'Edit model options');
  await app.click('switch', 'Thinking on');
  expect(await app.waitFor('radio', 'Low')).toMatchObject({ disabled: true });
  await app.click('radio', '1M');
  await app.press('Escape');
  await app.type('searchbox', 'Search models', 'birch 29');
  await app.click('button', 'Birch 299');
  await app.click('button', 'Birch 299');
  await app.type('searchbox', 'Search models', 'ced');
  await app.click('button', /^Cedar/);
  await app.waitFor('button', /^Cedar · Medium/);
  await app.press('b');
  await expect.poll(fieldText).toBe('abc');
});

test('a sent message is changed and sent again with all that it had', async () => {
  await show('Chips');
  // The buttons of the message appear below it.
  await app.hover('button', 'Command /gone');
  await app.click('button', 'Edit message');
  await app.click('button', 'Remove src/');
  await app.click('button', 'Remove /gone');
  await app.session.send('Input.insertText', { text: 'more' });
  await app.press('Enter');
  // Both removed chips are missing from the text, and /gone from the references as well, while the
  // chips that stayed are sent again. "more" needed no click, so the editor had the focus with the
  // caret at the end.
  await expect.poll(events).toMatchObject([
    {
      saved: 'Chips',
      text: '/fix what @release notes.md, says of as in /quote and /button then /review and more',
      tabs: [chosen],
      references: ['fix', 'quote', 'button', 'review'].map(slug => ({ slug })),
    },
  ]);

  await app.hover('button', 'Command /gone');
  await app.click('button', 'Edit message');
  await app.waitFor('textbox', /^Edit message…/);
  await app.press('Escape');
  await app.waitForGone('textbox');
});

/** Pictures of this size are encoded anew; what comes of it is read once the returned function is called. */
async function pasteSlowPicture(colour: string, page = app) {
  await page.evaluate(async colour => {
    const canvas = new OffscreenCanvas(2400, 10);
    const context = canvas.getContext('2d')!;
    context.fillStyle = colour;
    context.fillRect(0, 0, 2400, 10);
    const data = new DataTransfer();
    data.items.add(new File([await canvas.convertToBlob()], `${colour}.png`, { type: 'image/png' }));
    const { readAsDataURL } = FileReader.prototype;
    // An ordinary function, because `this` has to be the reader on which the page called it.
    FileReader.prototype.readAsDataURL = function (...args) {
      // Puts the real method back at the first call, so one reading is held up and later ones run
      // as usual.
      FileReader.prototype.readAsDataURL = readAsDataURL;
      (globalThis as any).releasePicture = () => readAsDataURL.apply(this, args);
    };
    // The paste goes to whatever has the focus, so a test has to be in the field before it calls
    // this.
    document.activeElement!.dispatchEvent(
      new ClipboardEvent('paste', { clipboardData: data, bubbles: true, cancelable: true }),
    );
  }, colour);
  return async () => {
    // The page may not have begun to read yet, and until then there is nothing to release.
    await page.waitUntil(() => Boolean((globalThis as any).releasePicture));
    await page.evaluate(() => {
      (globalThis as any).releasePicture();
      // Taken away so that a second paste waits for its own reading and doesn't set off the old
      // one.
      delete (globalThis as any).releasePicture;
    });
  };
}

/** In the middle of the first such element, at this share of its height. */
const pointIn = (selector: string, share: number) =>
  app.evaluate(
    (selector, share) => {
      // Measured from the corner of the view, as the mouse events of the protocol are.
      const { x, y, width, height } = document.querySelector(selector)!.getBoundingClientRect();
      return { x: x + width / 2, y: y + height * share };
    },
    selector,
    share,
  );

/** Drags with the real mouse, to this share of the target's height. */
async function drag(from: string, to: string, share: number) {
  // Both points are taken before the button goes down, because rows may shift during the drag.
  const [start, end] = [await pointIn(from, 0.5), await pointIn(to, share)];
  const mouse = (type: string, at: typeof start) =>
    app.session.send('Input.dispatchMouseEvent', { type, ...at, button: 'left', buttons: 1, clickCount: 1 });
  await mouse('mousePressed', start);
  // A short move of 8 pixels comes first, so that the pointer is seen to move near the handle
  // before it jumps to the target.
  await mouse('mouseMoved', { x: start.x, y: start.y + 8 });
  await mouse('mouseMoved', end);
  await mouse('mouseReleased', end);
}
