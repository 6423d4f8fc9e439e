import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { GALLERY, launchApp, type RunningApp } from '../driver.ts';

let app: RunningApp;
beforeAll(async () => {
  app = await launchApp({ program: GALLERY });
});
afterAll(() => app.close());
beforeEach(async () => {
  await app.reload('localStorage.clear()');
  await app.resize(1000, 700);
  await app.waitFor('log', 'Transcript');
});

const said = (text: string) =>
  app.waitUntil(expected => document.querySelector('output')!.textContent === expected, text);
const focused = () =>
  app.evaluate(() => document.activeElement!.ariaLabel ?? document.activeElement!.textContent);
/** Where an element is in the window. */
const boxOf = (selector: string) =>
  app.evaluate(selector => {
    const { left, top, right, bottom, width, height } = document
      .querySelector(selector)!
      .getBoundingClientRect();
    return { left, top, right, bottom, width, height };
  }, selector);
const mouse = (type: string, x: number, y: number, button = 'left') =>
  app.session.send('Input.dispatchMouseEvent', { type, x, y, button, clickCount: 1 });
async function clickAt(x: number, y: number, button = 'left') {
  await mouse('mousePressed', x, y, button);
  await mouse('mouseReleased', x, y, button);
}

describe('menus', () => {
  test('stay in the window and close on a press beside them', async () => {
    await clickAt(999, 699, 'right');
    await app.waitFor('menu', 'Window actions');
    await expect.poll(() => boxOf('.app-menu')).toMatchObject({ left: 760, top: 432, width: 232 });
    await clickAt(500, 300);
    await app.waitForGone('menu');

    // The same menu moves on to another row, and a click on an entry is none on the row.
    await app.click('listitem', 'First row', { button: 'right' });
    const { left, bottom } = await boxOf('.rows');
    await clickAt(left + 10, bottom - 10, 'right');
    await app.click('menuitem', 'Pin');
    await said('pin Second row');
    await app.waitForGone('menu');
  });

  test('are driven by keyboard and give the focus back', async () => {
    await app.click('listitem', 'First row', { button: 'right' });
    await expect.poll(focused).toBe('First row actions');
    const path = [
      ['ArrowUp', 'Delete'],
      ['ArrowDown', 'Pin'],
      ['ArrowDown', 'RenameF2'],
      ['ArrowDown', 'Unread'],
      ['End', 'Delete'],
      ['Home', 'Pin'],
    ];
    for (const [key, entry] of path) {
      await app.press(key!);
      await expect.poll(focused, { message: key }).toBe(entry);
    }
    await app.press('Escape');
    await app.waitForGone('menu');

    await app.click('button', 'Themes');
    await expect.poll(() => app.findAll('menuitemradio', 'slate')).toMatchObject([{ checked: 'true' }]);
    await app.press('Escape');
    await app.waitForGone('menu');
    await expect.poll(focused).toBe('Themes');

    for (const [edge, tab, next] of [
      ['End', 'Tab', 'Account'],
      ['Home', 'Shift+Tab', 'Themes'],
    ]) {
      await app.click('button', 'Themes');
      await app.press(edge!);
      await app.press(tab!);
      await app.waitForGone('menu');
      await expect.poll(focused, { message: tab }).toBe(next);
    }
  });

  test('close by their own button, and with the window', async () => {
    await app.click('button', 'Account');
    await app.waitFor('menu', 'Account');
    const button = await boxOf('.account');
    await expect.poll(() => boxOf('.app-menu')).toMatchObject({ bottom: button.top - 6 });
    await app.click('button', 'Account');
    await app.waitForGone('menu');

    await app.click('button', 'Account');
    await app.waitFor('menu', 'Account');
    await app.evaluate(() => void dispatchEvent(new FocusEvent('blur')));
    await app.waitForGone('menu');
  });
});

describe('panes', () => {
  const widths = () =>
    app.evaluate(() =>
      ['.sidebar', '.right-pane'].map(pane => {
        const element = document.querySelector<HTMLElement>(pane)!;
        return element.inert ? null : Math.round(element.getBoundingClientRect().width);
      }),
    );

  test('dock, hide and return as the window changes', async () => {
    await app.click('button', 'Show right panel');
    await expect.poll(widths).toEqual([248, 384]);
    await app.resize(890, 700);
    await expect.poll(widths).toEqual([248, null]);
    await app.resize(920, 700);
    await expect.poll(widths).toEqual([248, 304]);

    await app.resize(520, 700);
    await app.click('button', 'Show right panel');
    await expect.poll(widths).toEqual([null, 472]);
    // What is left of the centre closes it again.
    await clickAt(20, 300);
    await app.waitUntil(() => document.querySelector<HTMLElement>('.right-pane')!.inert);

    await app.click('button', 'Show sidebar');
    await app.click('button', 'Beta');
    await app.waitUntil(() => document.querySelector<HTMLElement>('.sidebar')!.inert);
    await app.click('button', 'Show sidebar');
    await app.evaluate(() => document.querySelector<HTMLElement>('.sidebar button')!.focus());
    await app.press('Escape');
    await app.waitUntil(() => document.querySelector<HTMLElement>('.sidebar')!.inert);
    await expect.poll(focused).toBe('Show sidebar');
  });

  test('are resized by their splitters and keep their size', async () => {
    const body = () =>
      app.evaluate(() =>
        [
          document.body.className,
          document.body.dataset.splitterOrientation,
          localStorage['orvanteel.sidebarWidth'],
        ].join(),
      );
    await app.drag('separator', 'Resize sidebar', { x: 30 }, async () => {
      await expect.poll(body).toBe('splitter-dragging,vertical,');
    });
    await expect.poll(body).toBe(',,278');
    await expect.poll(widths).toEqual([278, null]);
    // Beyond its limit, and back as soon as the mouse turns.
    await app.drag('separator', 'Resize sidebar', { x: 600 });
    await expect.poll(widths).toEqual([480, null]);

    await app.click('button', 'Toggle bottom panel');
    await app.drag('separator', 'Resize bottom panel', { y: -40 });
    await expect.poll(() => boxOf('.bottom-panel')).toMatchObject({ height: 300 });
    await app.evaluate(() => document.querySelector<HTMLElement>('.splitter-sidebar')!.focus());
    await app.press('ArrowLeft');
    await expect.poll(() => app.evaluate("localStorage['orvanteel.sidebarWidth']")).toBe('464');
  });

  test('the overview docks, floats and follows a centre pane that was built anew', async () => {
    const overview = () =>
      app.evaluate(() => {
        const column = document.querySelector<HTMLElement>('.overview-column');
        return column && !column.inert ? column.className.replace(' is-open', '') : null;
      });
    await app.click('button', 'Show overview');
    await expect.poll(overview).toBe('overview-column is-floating');
    await app.click('textbox', 'Draft');
    await expect.poll(overview).toBeNull();
    await app.click('button', 'Show overview');
    await expect.poll(overview).toBe('overview-column is-floating');
    // Otherwise it could cover what has the focus.
    await app.press('Shift+Tab');
    await expect.poll(overview).toBeNull();

    await app.resize(1440, 700);
    await app.waitUntil(() => document.querySelector('.overview-column:not(.is-floating)') !== null);
    await app.click('button', 'Show right panel');
    await app.waitForGone('complementary', 'Overview');
    await app.click('button', 'Break everything');
    await app.within('alert').click('button', 'Try again');
    await app.click('button', 'Hide right panel');
    await app.waitFor('complementary', 'Overview');
  });
});

test('a failing panel says so and can be tried again', async () => {
  await app.resize(1200, 700);
  await app.click('button', 'Show right panel');
  await app.click('button', 'Break panel');
  expect(await app.text('alert')).toContain('This tab stopped responding\n\nAn unexpected error occurred.');
  expect(app.logs()).toContain('[This tab] ');
  await app.click('button', 'Try again');
  await app.waitFor('StaticText', 'Whole again');
});

test('a confirmation holds the keyboard, waits for its action and gives the focus back', async () => {
  await app.resize(1200, 700);
  await app.click('button', 'Show right panel');
  await app.click('button', 'Delete…');
  await app.waitFor('alertdialog', /^Delete “Retry/);
  await expect.poll(focused).toBe('Cancel');
  const goTo = async (keys: string, button: string) => {
    await app.press(keys);
    expect(await focused(), keys).toBe(button);
  };
  for (const button of ['Delete', 'Cancel', 'Delete']) await goTo('Tab', button);
  for (const button of ['Cancel', 'Delete']) await goTo('Shift+Tab', button);
  // Round and back before a busy page does anything else.
  await Promise.all([
    app.evaluate(() => {
      const end = performance.now() + 200;
      while (performance.now() < end);
    }),
    app.press('Tab'),
    app.press('Shift+Tab'),
  ]);
  expect(await focused()).toBe('Delete');
  // Whoever has pressed its text first is at its beginning.
  for (const [keys, button] of [
    ['Tab', 'Cancel'],
    ['Shift+Tab', 'Delete'],
  ] as const) {
    await app.click('heading', /^Delete “Retry/);
    await goTo(keys, button);
  }
  await app.press('Escape');
  await said('cancelled');
  await expect.poll(focused).toBe('Delete…');

  await app.click('button', 'Save…');
  await expect.poll(focused).toBe('Save All');
  // The action takes as long as the test needs.
  await app.evaluate(() => {
    const { setTimeout } = globalThis;
    (globalThis as any).setTimeout = (fn: (...args: unknown[]) => void, ms: number, ...args: unknown[]) => {
      if (args[0] !== 'confirmed') return setTimeout(fn, ms, ...args);
      (globalThis as any).finishAction = () => fn(...args);
    };
  });
  await app.press('Enter');
  // Running: nothing closes it, and nothing starts it again.
  for (const key of ['Escape', 'Enter', 'Escape', 'Escape']) await app.press(key);
  await expect.poll(() => app.findAll('button', 'Save All')).toMatchObject([{ busy: 1, focused: true }]);
  await app.evaluate('finishAction()');
  await said('confirmed');
  await app.waitForGone('alertdialog');
});

describe('tooltips', () => {
  const title = (name: string) =>
    app.evaluate(
      name => [...document.querySelectorAll('button')].find(({ ariaLabel }) => ariaLabel === name)!.title,
      name,
    );

  test('tell what a button does, and give way at once', async () => {
    await app.hover('button', 'Show overview');
    await app.waitFor('tooltip');
    expect(await app.text('tooltip')).toBe('Show overview');
    expect(await title('Show overview')).toBe('');
    await app.hover('button', 'Toggle bottom panel');
    // On a slow computer the next one may be there already.
    expect(await app.evaluate(() => document.querySelector('[role=tooltip]')?.textContent)).not.toBe(
      'Show overview',
    );
    expect(await title('Show overview')).toBe('Show overview');

    // A press changes what the button says; the old words must not come back.
    await app.hover('button', 'Hide sidebar');
    await app.waitFor('tooltip');
    await app.click('button', 'Hide sidebar');
    await app.waitForGone('tooltip');
    await app.hover('log', 'Transcript');
    expect(await title('Show sidebar')).toBe('Show sidebar');
  });

  test('follow a button that does something else meanwhile', async () => {
    await app.hover('button', 'Show overview');
    await app.waitFor('tooltip');
    await app.evaluate(() => {
      document.querySelector<HTMLElement>('[aria-label="Show overview"]')!.title = 'Hide overview';
    });
    await expect.poll(() => app.text('tooltip')).toBe('Hide overview');
  });

  test('are only shown for what cannot be read', async () => {
    await app.resize(1200, 700);
    await app.click('button', 'Show right panel');
    await app.hover('button', 'Readable');
    await new Promise(resolve => setTimeout(resolve, 700));
    await expect.poll(() => app.findAll('tooltip')).toEqual([]);
    await app.hover('button', /^A name that is much longer/);
    await app.waitFor('tooltip');
  });
});

describe('text', () => {
  const select = (from: number, to: number) =>
    app.evaluate(
      (from, to) => {
        const rows = document.querySelectorAll('[data-message-key] p');
        getSelection()!.setBaseAndExtent(rows[from]!.firstChild!, 0, rows[to]!.lastChild!, 1);
        rows[from]!.scrollIntoView({ block: 'center' });
        document.querySelector<HTMLElement>('.transcript')!.focus();
        // The event of this scrolling comes with the next frame, and would take back an offer made before.
        return new Promise<void>(resolve =>
          requestAnimationFrame(() => requestAnimationFrame(() => resolve())),
        );
      },
      from,
      to,
    );

  test('is cut from a field exactly as it was selected', async () => {
    await app.click('textbox', 'Draft', { button: 'right' });
    await expect.poll(() => app.findAll('menuitem', /^Cut/)).toMatchObject([{ disabled: true }]);
    await app.press('Escape');
    await expect.poll(focused).toBe('Draft');
    await app.evaluate(() => document.querySelector('textarea')!.setSelectionRange(0, 6));
    // On the selected words: beside them, the press would select anew.
    const { left, top } = await boxOf('textarea');
    await clickAt(left + 12, top + 12, 'right');
    await app.click('menuitem', /^Cut/);
    await app.waitUntil(() => document.querySelector('textarea')!.value === 'world');
    await app.click('textbox', 'Draft', { button: 'right' });
    await app.click('menuitem', /^Paste/);
    await app.waitUntil(() => document.querySelector('textarea')!.value.includes('hello '));
  });

  test('of one message can be quoted', async () => {
    await select(0, 0);
    await app.press('Shift');
    await app.click('button', 'Add to chat');
    await said('quote of user Alpha-0: Alpha message 0');

    // Of two messages it cannot.
    await select(0, 1);
    await app.press('Shift');
    await new Promise(resolve => setTimeout(resolve, 50));
    await app.waitForGone('button', 'Add to chat');

    // Up to the beginning of the second, as with a triple click, nothing of that is selected, nor of its line for screen readers.
    for (const line of ['', 'Alpha message 1']) {
      await app.evaluate(() => getSelection()!.collapse(document.body));
      await app.press('Shift');
      await app.waitForGone('button', 'Add to chat');
      await app.evaluate(line => {
        const [first, second] = document.querySelectorAll('[data-message-key] p');
        const heading = Object.assign(document.createElement('div'), { className: 'sr-only' });
        heading.textContent = line;
        second!.closest('[data-message-key]')!.prepend(heading);
        getSelection()!.setBaseAndExtent(first!.firstChild!, 0, second!, 0);
      }, line);
      await app.press('Shift');
      await app.waitFor('button', 'Add to chat');
    }
  });

  test('scrolled away is no longer offered', async () => {
    const scrollBy = (distance: number) =>
      app.evaluate(distance => {
        const transcript = document.querySelector('.transcript')!;
        transcript.scrollTop += distance;
        return new Promise(resolve => setTimeout(resolve, 50));
      }, distance);
    await select(20, 20);
    await app.press('Shift');
    await app.waitFor('button', 'Add to chat');
    await scrollBy(5);
    await expect.poll(() => app.findAll('button', 'Add to chat')).toHaveLength(1);
    await scrollBy(5);
    await expect.poll(() => app.findAll('button', 'Add to chat')).toEqual([]);
  });

  test('of a link has a menu, whose failure is told', async () => {
    await app.evaluate(() => document.querySelector('.transcript a')!.scrollIntoView());
    const { left, top } = await boxOf('.transcript a');
    await clickAt(left + 5, top + 5, 'right');
    await app.click('menuitem', 'Copy link address');
    await app.waitUntil(async () => (await navigator.clipboard.readText()) === 'https://docs.test/uploads');
    await clickAt(left + 5, top + 5, 'right');
    await app.click('menuitem', 'Open link');
    await said('Nothing is opened from here.');
  });
});

describe('the transcript', () => {
  /** How far it is from its end. */
  const distance = () =>
    app.evaluate(async () => {
      const transcript = document.querySelector('.transcript')!;
      // Scrolling goes from frame to frame, however long a busy computer takes for one.
      for (let still = 0, before = -1; still < 12; still++) {
        if (before !== transcript.scrollTop) still = 0;
        before = transcript.scrollTop;
        await new Promise(requestAnimationFrame);
      }
      return Math.round(transcript.scrollHeight - transcript.scrollTop - transcript.clientHeight);
    });
  const add = () => app.click('button', 'Add message');

  test('follows its end until its reader scrolls up, and again from the very end', async () => {
    await expect.poll(distance).toBe(0);
    await add();
    await expect.poll(distance).toBe(0);

    await app.wheel('log', 'Transcript', -50);
    const away = await distance();
    expect(away).toBeGreaterThan(0);
    await add();
    await expect.poll(distance).toBeGreaterThan(away);
    await expect.poll(() => app.findAll('button', 'Jump to latest')).toEqual([]);
    await app.wheel('log', 'Transcript', -300);
    await app.click('button', 'Jump to latest');
    await expect.poll(distance).toBe(0);
    await app.waitForGone('button', 'Jump to latest');

    await app.wheel('log', 'Transcript', -300);
    await app.wheel('log', 'Transcript', 5000);
    await expect.poll(distance).toBe(0);
    await add();
    await expect.poll(distance).toBe(0);
  });

  test.each(['PageUp', 'Tab', 'the scroll bar'])('lets go for %s while text streams in', async way => {
    await app.click('button', 'Streaming');
    await app.evaluate(() => {
      const buttons = [...document.querySelectorAll('button')];
      const add = buttons.find(({ textContent }) => textContent === 'Add message')!;
      let left = 50;
      const streaming = setInterval(() => {
        // Most of it comes after the reader has scrolled, however long that takes.
        if (left <= 45 && !(globalThis as any).hasScrolled) return;
        if (left-- > 0) add.click();
        else clearInterval(streaming);
      }, 30);
    });
    if (way !== 'the scroll bar') {
      await app.evaluate(() => document.querySelector<HTMLElement>('.transcript')!.focus());
      await app.press(way);
    } else {
      const { right, bottom } = await boxOf('.transcript');
      await mouse('mousePressed', right - 5, bottom - 40);
      await new Promise(resolve => setTimeout(resolve, 300));
      for (let y = 50; y < 150; y += 10) await mouse('mouseMoved', right - 5, bottom - y);
      await mouse('mouseReleased', right - 5, bottom - 150);
    }
    await app.evaluate('void (globalThis.hasScrolled = true)');
    await app.waitUntil(() => document.querySelectorAll('article').length === 90);
    await expect.poll(distance).toBeGreaterThan(1000);
    await app.evaluate(() => document.querySelector<HTMLElement>('.transcript')!.focus());
    await app.press('End');
    await expect.poll(distance).toBe(0);
    await add();
    await expect.poll(distance).toBe(0);
  });

  test('opens where its reader has left it', async () => {
    await app.wheel('log', 'Transcript', -700);
    await distance();
    const row = () =>
      app.evaluate(() => {
        const { top } = document.querySelector('.transcript')!.getBoundingClientRect();
        const inView = [...document.querySelectorAll<HTMLElement>('[data-message-key]')].find(
          element => element.getBoundingClientRect().bottom > top,
        )!;
        return [inView.dataset.messageKey, Math.round(inView.getBoundingClientRect().top)];
      });
    const left = await row();
    await app.click('button', 'Beta');
    await expect.poll(distance).toBe(0);
    await app.click('button', 'Alpha');
    await distance();
    await expect.poll(row).toEqual(left);
    await add();
    await expect.poll(row).toEqual(left);
  });
});
