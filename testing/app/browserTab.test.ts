import { readFile, writeFile } from 'node:fs/promises';
import type { RequestListener } from 'node:http';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { appForTest, sharedApp } from '../appForTest.ts';
import { GALLERY, type RunningApp, type Surface } from '../driver.ts';
import { pressTime } from '../driver/surface.ts';
import { folderForTest } from '../folderForTest.ts';
import { startHttpsServer } from '../httpsServer.ts';
import { openProject } from '../openProject.ts';
import { giveTimeForSecondPress } from '../secondPress.ts';
import { serviceForTest } from '../service/forTests.ts';
import { freePort, startSite, type Site } from '../site.ts';

const sent: string[] = [];
let finishLongFile = () => {};
let finishPage = () => {};
const answer: RequestListener = ({ url, method }, response) => {
  sent.push(url!);
  if (url === '/long') {
    response.writeHead(200, { 'content-type': 'application/zip', 'content-length': 2 }).write('a');
    finishLongFile = () => response.end('b');
    return;
  }
  if (url === '/file') {
    return response.writeHead(200, { 'content-disposition': 'attachment; filename=a' }).end('a');
  }
  if (url === '/gone') return response.writeHead(404).end();
  if (url === '/never') return;
  if (url === '/later') {
    finishPage = () => response.end('<!doctype html><title>Page /later</title>');
    return;
  }
  if (url === '/mail') return response.writeHead(302, { location: 'mailto:frame@tides.test' }).end();
  response.writeHead(200, { 'content-type': 'text/html' });
  response.end(`<!doctype html><title>Page ${url}${method === 'POST' ? ' by POST' : ''}</title>
    <script>globalThis.isGuarded = open('mailto:') === null</script><body style="margin: 0">
    <a href="/next">next</a> <a href="/opened" target="_blank">elsewhere</a>
    <ul id="list"><li>one</li><li class="a b">two  words</li></ul>
    <form id="trip" style="padding-bottom: 60px">
      <input type="hidden" name="id"><input type="hidden" name="children"><input type="hidden" name="attributes">
      <p>to</p>
    </form>
    <button disabled onclick="document.title = 'Pressed'">buy</button>
    <iframe src="/framed" title="frame" style="border: 0"></iframe>`);
};
let site: Site;
/** As one types it. */
let address: string;
beforeAll(async () => {
  site = await startSite(answer);
  address = `127.0.0.1:${site.port}`;
});
afterAll(() => site.stop());

async function go(app: RunningApp, typed: string) {
  await app.fill('textbox', 'Address', typed);
  await app.press('Enter');
}
const shownAddress = (app: RunningApp) => app.waitFor('textbox', 'Address').then(({ value }) => value);
/** Once it can be worked with. */
const isReady = (app: RunningApp) =>
  expect.poll(() => app.findAll('button', 'Reload')).not.toMatchObject([{ disabled: true }]);

/** Answers before the page has gone, so that nothing else which keeps it from closing is taken for that. */
const closeItself = (page: Surface) => page.waitUntil('setTimeout(close) > 0');

/** An empty one, beside the chat of a project. Where pages open many tabs, the application is started for that test
 *  alone: it lets them open only a few in ten seconds. */
async function openTab(start = sharedApp) {
  const { url: backendUrl } = await serviceForTest();
  const app = await start({ backendUrl });
  await app.resize(1400, 900);
  await openProject(app, 'harbour');
  await app.click('button', 'Show right panel');
  await app.click('button', 'New tab');
  await app.click('menuitem', 'Browser');
  return app;
}

/** Of a web page, which opens it in a tab of its own. */
async function pressLinkTo(path: string) {
  const app = await openTab();
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  const page = await app.guest();
  // Its title comes before its text.
  await page.waitFor('link', 'elsewhere');
  await page.evaluate(`document.querySelector('[target]').href = '${path}'`);
  // Nobody presses it before the address has let go of the keyboard.
  await app.waitUntil(() => document.activeElement!.localName === 'orvanteel-guest');
  await page.click('link', 'elsewhere');
  await app.waitUntil(() => document.activeElement === document.querySelectorAll('orvanteel-guest')[1]);
  return app;
}

async function openGallery(conversation: string) {
  const app = await sharedApp({ program: GALLERY });
  // The page gets 960 by 700 of it.
  await app.resize(960, 830);
  await app.evaluate(name => void (location.hash = `browser/${name}`), conversation);
  return app;
}

test('a web page beside the chat: its elements and its picture go into the message', async () => {
  const app = await openTab(appForTest);
  // An address can be typed at once.
  await expect.poll(() => app.evaluate(() => document.activeElement!.ariaLabel)).toBe('Address');
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  const page = await app.guest();
  await page.click('link', 'next');
  await app.waitFor('tab', /^Page \/next/);
  await app.click('button', 'Back');
  await expect.poll(() => shownAddress(app)).toBe(`http://${address}/start`);

  // Its document stays the same one, whatever the panel does.
  await page.evaluate('globalThis.isSame = true');
  await page.click('link', 'elsewhere');
  await app.waitFor('tab', /^Page \/opened/);
  await app.click('tab', /^Page \/start/);
  // A form's answer comes to the new tab, and the form is sent once.
  for (const target of ['_blank', 'other']) {
    await page.evaluate(name => {
      const form = document.querySelector('form')!;
      Object.assign(form, { method: 'post', action: `/sent${name}`, target: name }).submit();
    }, target);
    await app.waitFor('tab', `Page /sent${target} by POST`);
    expect(sent.filter(url => url === `/sent${target}`)).toHaveLength(1);
    const opened = await app.guest(target === '_blank' ? 2 : 3);
    expect(await opened.evaluate('[document.title, isGuarded]')).toEqual([
      `Page /sent${target} by POST`,
      true,
    ]);
    await app.click('tab', /^Page \/start/);
  }
  // It writes into a new one, and sends it on later.
  await page.evaluate(`void (globalThis.opened = open('')).document.write('<title>Written</title>')`);
  await app.waitFor('tab', 'Written');
  await page.evaluate(`void (opened.location = '/sent-on')`);
  await app.waitFor('tab', 'Page /sent-on');
  await app.click('tab', /^Page \/start/);
  await app.click('button', 'Fill the window');
  await app.click('button', 'Show chat');
  expect(await page.evaluate('isSame')).toBe(true);

  const surface = app.within('tabpanel', 'Page /start');
  await surface.click('button', 'Inspect element');
  await page.waitUntil('globalThis.__orvanteelInspectorCleanup');
  await page.click('link', 'next');
  await surface.type('textbox', 'Describe the change', 'make it red');
  await app.press('Enter');
  await expect.poll(() => app.text('textbox', /^Message/)).toMatch(/a[^]*make it red/);
  await app.waitFor('button', 'Preview a-selection.png');
  await surface.click('button', 'Add screenshot to chat');
  await app.waitFor('button', 'Preview 127.0.0.1-screenshot.png');

  // The composer is away meanwhile.
  await app.within('navigation').click('button', 'Plugins');
  await app.waitForGone('textbox', /^Message/);
  for (const [name, comment] of [
    ['next', 'larger'],
    ['elsewhere', 'away'],
  ] as const) {
    await surface.click('button', 'Inspect element');
    await page.waitUntil('globalThis.__orvanteelInspectorCleanup');
    await page.click('link', name);
    await surface.type('textbox', 'Describe the change', comment);
    await app.press('Enter');
    await app.waitForGone('form', /^Add /);
  }
  await app.click('button', 'Close plugins');
  await expect.poll(() => app.text('textbox', /^Message/)).toMatch(/red[^]*larger[^]*away/);
  expect(await app.findAll('group', /^Element a/)).toHaveLength(3);
});

test('a page that another one has opened can be closed by either, and leads back to that one', async () => {
  const app = await openTab(appForTest);
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  const page = await app.guest();
  const back = async () => {
    await expect.poll(() => app.findAll('tab', /^(Page|Browser|127|about)/)).toHaveLength(1);
    await app.waitFor('tab', /^Page \/start/);
    expect(await app.findAll('tab', /^Page \/start/)).toMatchObject([{ selected: true }]);
  };
  for (const opens of [
    `open('/opened')`,
    `document.links[1].click()`,
    `(globalThis.opened = open('')).location = '/opened'`,
  ]) {
    await page.evaluate(`void (${opens})`);
    await app.waitFor('tab', /^Page \/opened/);
    const opened = await app.guest(1);
    await opened.click('link', 'next');
    await app.waitFor('tab', /^Page \/next/);
    // As after a sign-in.
    await closeItself(opened);
    await back();
  }
  // Of this one, too, no tab may be left when the next has gone: so pages find out whether they may open any.
  await page.evaluate(`void open('').close()`);
  // With its guards just there, while the tab doesn't know its page yet.
  await page.evaluate(`new Promise(resolve => {
    const opened = open('');
    const looking = setInterval(() => {
      if ('showOpenFilePicker' in opened) return;
      clearInterval(looking);
      resolve(opened.close());
    });
  })`);
  await page.evaluate(
    `void ((globalThis.opened = open('')).location = 'http://localhost:${site.port}/opened')`,
  );
  await app.waitFor('tab', /^Page \/opened/);
  await page.evaluate('opened.close()');
  await back();

  // Nobody has opened this one but its user.
  await page.evaluate('close()');
  await page.click('link', 'next');
  await app.waitFor('tab', /^Page \/next/);
});

test('the keyboard goes along to a page that another one has opened, and back', async () => {
  const app = await openTab();
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  const focused = () =>
    app.evaluate(() => [...document.querySelectorAll('orvanteel-guest')].indexOf(document.activeElement!));
  await expect.poll(focused).toBe(0);
  const page = await app.guest();
  await page.evaluate(`void open('/opened')`);
  await app.waitFor('tab', /^Page \/opened/);
  await expect.poll(focused).toBe(1);
  const opened = await app.guest(1);
  await closeItself(opened);
  await expect.poll(() => app.findAll('tab', /^Page/)).toHaveLength(1);
  await expect.poll(focused).toBe(0);

  // Whoever writes elsewhere stays there.
  await app.type('textbox', /^Message…/, 'And ');
  await page.evaluate(`void open('/opened')`);
  await app.waitFor('tab', /^Page \/opened/);
  expect(await app.findAll('textbox', /^Message…/)).toMatchObject([{ focused: true }]);
});

test('what a page lays bare by closing itself can’t be pressed unseen, unless it is the page that had opened it', async () => {
  const app = await openTab();
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  const page = await app.guest();
  const opensAnother = async () => {
    await page.evaluate(`void open('/opened')`);
    await app.waitFor('tab', 'Page /opened');
    const opened = await app.guest(1);
    await opened.waitFor('link', 'next');
    return opened;
  };
  await giveTimeForSecondPress(app);

  // As after a sign-in.
  await closeItself(await opensAnother());
  await app.waitForGone('tab', 'Page /opened');
  await page.evaluate(`addEventListener('pointerdown', () => (globalThis.isPressed = true))`);
  const at = await app.evaluate(() => {
    const { x, y } = document.querySelector('orvanteel-guest')!.getBoundingClientRect();
    return { x: x + 9, y: y + 90, button: 'left', clickCount: 1 };
  });
  for (const type of ['mouseMoved', 'mousePressed', 'mouseReleased'])
    await app.session.send('Input.dispatchMouseEvent', { type, ...at });
  await page.waitUntil('globalThis.isPressed');

  const opened = await opensAnother();
  await app.click('button', 'New tab');
  await app.click('menuitem', 'Changes');
  await app.waitFor('button', 'Initialize repository');
  await app.click('tab', 'Page /opened');
  await app.click('button', 'Close Page /start');
  await closeItself(opened);
  await app.click('button', 'Initialize repository');
  const isBusy = await app.evaluate(() => {
    const button = document.querySelector<HTMLElement>('.workbench .button[data-primary]');
    button?.focus();
    return button?.ariaBusy;
  });
  expect(isBusy).toBe(null);
  // Keys are meant for what has them.
  await app.press('Enter');
  await app.waitFor('textbox', 'Filter files');
});

test('whoever writes elsewhere goes on there when they have answered a page', async () => {
  const app = await openTab();
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  await app.type('textbox', /^Message…/, 'Half a ');
  await (await app.guest()).evaluate('void setTimeout(alert)');
  await app.within('alertdialog').click('button', 'OK');
  await app.waitForGone('alertdialog');
  await app.press('w');
  await expect.poll(() => app.text('textbox', /^Message/)).toBe('Half a w');
});

// On a busy machine, the empty window may have its page before the next one comes, and counts as a tab that its user has gone on to.
test('what a page opens comes behind the tab to which its user has gone on', { retry: 4 }, async () => {
  const app = await openTab();
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  const page = await app.guest();
  const opensInFront = async (script: string, path: string) => {
    await page.evaluate(`void (${script})`);
    return (await app.waitFor('tab', `Page ${path}`)).selected;
  };
  await app.click('tab', 'Open file');
  expect(await opensInFront(`open('/opened')`, '/opened')).toBe(false);
  expect(await app.findAll('tab', 'Open file')).toMatchObject([{ selected: true }]);
  // As pages do that find out first whether they may.
  await app.click('tab', 'Page /start');
  expect(await opensInFront(`open('').close(), open('/next')`, '/next')).toBe(true);
  // The rest of the address would go to the new page.
  await app.click('tab', 'Page /start');
  await app.click('textbox', 'Address');
  // For a moment, the browser may take the keyboard back to the page that was just shown.
  await sleep(1000);
  expect(await opensInFront(`open('/later-on')`, '/later-on')).toBe(false);
  expect(await app.findAll('textbox', 'Address')).toMatchObject([{ focused: true }]);
});

test('a page that fills the screen takes no keyboard from elsewhere, and uncovers nothing that could be pressed unseen', async () => {
  const app = await openTab();
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  const page = await app.guest();
  await page.evaluate(() => {
    const fill = () => void document.documentElement.requestFullscreen();
    document.links[0]!.outerHTML = '<button id="fill">fill</button>';
    document.querySelector<HTMLElement>('#fill')!.onclick = fill;
  });
  // The half second that the application waits ends when this test says so.
  await app.evaluate(() => {
    const { setTimeout, clearTimeout } = globalThis;
    const held = new Map<number, () => void>();
    const hold = (fn: () => void, ms = 0, ...args: []) => {
      if (ms !== 500) return setTimeout(fn, ms, ...args);
      const id = -1 - held.size;
      held.set(id, fn);
      return id;
    };
    const letGo = (id: number) => (held.has(id) ? held.set(id, () => {}) : clearTimeout(id));
    const endWait = () => held.forEach((fn, id) => (held.set(id, () => {}), fn()));
    Object.assign(globalThis, { setTimeout: hold, clearTimeout: letGo, endWait });
  });
  await page.click('button', 'fill');
  await app.waitUntil(() => document.fullscreenElement !== null);
  await page.evaluate(() => document.exitFullscreen());
  await app.waitUntil(() => document.querySelector('[data-unnoticed]') !== null);
  // As by the window's own ×, which comes where the page had one.
  await app.evaluate('void orvanteelWindow.onLeaving(() => (globalThis.isLeaving = true))');
  await app.session.send('Page.close');
  await app.waitUntil('globalThis.isLeaving');
  await app.click('button', 'Hide sidebar');
  await app.waitUntil(`endWait(), !document.querySelector('[data-unnoticed]')`);
  await app.click('button', 'Hide sidebar');
  await app.waitFor('button', 'Show sidebar');

  await app.type('textbox', /^Message…/, 'Half a ');
  await page.evaluate(() => document.documentElement.requestFullscreen());
  await app.press('w');
  await expect.poll(() => app.text('textbox', /^Message/)).toBe('Half a w');
  expect(await app.evaluate(() => document.fullscreenElement)).toBe(null);
});

test('whoever presses a link to a new page writes nowhere else, and may enter another address at once', async () => {
  const app = await pressLinkTo('/never');
  await app.press('a');
  await app.press('Control+L');
  await expect.poll(() => app.findAll('textbox', 'Address')).toMatchObject([{ focused: true }]);
  await go(app, `${address}/typed`);
  await app.waitFor('tab', /^Page \/typed/);
  expect(await app.findAll('textbox', /^Message…/)).toMatchObject([{ value: '' }]);
});

test('a new page has the keyboard also if a menu was open when it came', async () => {
  const app = await pressLinkTo('/later');
  await app.click('menuitem', 'View');
  await expect.poll(() => sent).toContain('/later');
  finishPage();
  const opened = await app.guest(1);
  await opened.waitUntil(() => document.title === 'Page /later');
  await app.press('Escape');
  await opened.waitUntil(() => document.hasFocus());
});

test('whoever writes in a web page goes on there, whatever they open and close meanwhile', async () => {
  const app = await openTab();
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  const page = await app.guest();
  const focused = () =>
    app.evaluate(() => document.activeElement!.ariaLabel ?? document.activeElement!.localName);
  const at = await app.evaluate(() => {
    const { x, y } = document.querySelector('orvanteel-guest')!.getBoundingClientRect();
    return { x: x + 9, y: y + 90, button: 'left', clickCount: 1 };
  });
  // The press of a user, of which only the page hears. The window overlooks one that follows its own at once.
  await app.click('textbox', /^Message…/);
  for (const type of ['mousePressed', 'mouseReleased'])
    await app.session.send('Input.dispatchMouseEvent', { type, ...at });
  await expect.poll(focused).toBe('orvanteel-guest');

  await app.press('Control+`');
  await expect.poll(focused).toBe('Terminal input');
  await app.press('Control+`');
  await expect.poll(focused).toBe('orvanteel-guest');
  await app.click('button', 'Hide sidebar');
  await app.waitFor('button', 'Show sidebar');
  await expect.poll(focused).toBe('orvanteel-guest');
  await app.click('menuitem', 'View');
  await app.press('Escape');
  await expect.poll(focused).toBe('orvanteel-guest');
  await app.drag('separator', 'Resize right panel', { x: -20 });
  await page.waitUntil(() => document.hasFocus());
  await app.click('button', 'Close Open file');
  await page.waitUntil(() => document.hasFocus());
  await app.resize(560, 900);
  await expect.poll(focused).not.toBe('orvanteel-guest');
  await app.resize(1400, 900);
  await expect.poll(focused).toBe('orvanteel-guest');
  await page.waitUntil(() => document.hasFocus());
  await page.evaluate('void setTimeout(alert)');
  await app.waitFor('alertdialog');
  await app.press('a');
  await app.press('Escape');
  await expect.poll(focused).toBe('orvanteel-guest');

  await app.click('button', 'Fill the window');
  await page.waitUntil(() => document.hasFocus());
  await expect.poll(focused).toBe('orvanteel-guest');
  // Who wants to see the chat writes there.
  await app.click('button', 'Show chat');
  await expect.poll(focused).toMatch(/^Message…/);
});

test('the application ends once a file that is being downloaded is whole', async () => {
  const app = await openTab();
  await go(app, `${address}/long`);
  await expect.poll(() => app.outline()).toContain('Downloading long');
  process.kill(app.pid, 'SIGTERM');
  await expect.poll(() => app.evaluate('"open"').catch(() => 'closed')).toBe('closed');
  finishLongFile();
  await app.exited;
  expect(await readFile(join(app.home, 'Downloads', 'long.zip'), 'utf8')).toBe('ab');
});

test('an element that was picked by a double click is described, and leads to the message that it is for', async () => {
  const app = await openTab();
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  const page = await app.guest();
  await page.waitUntil('document.hasFocus()');
  // The panel lies over the chat.
  await app.resize(760, 900);
  await app.click('button', 'Show right panel');
  await app.click('button', 'Inspect element');
  await page.waitUntil('globalThis.__orvanteelInspectorCleanup');
  const [x, y] = await app.evaluate(() => {
    const { x, y } = document.querySelector('orvanteel-guest')!.getBoundingClientRect();
    return [x + 9, y + 9];
  });
  const mouse = (type: string, press = {}) =>
    app.session.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', ...press });
  // Just pressed, the button's panel keeps the mouse from the page.
  await page.evaluate(`void addEventListener('mousemove', () => (globalThis.hasMouse = true))`);
  await expect.poll(() => mouse('mouseMoved').then(() => page.evaluate('globalThis.hasMouse'))).toBe(true);
  await giveTimeForSecondPress(app);
  const start = Date.now();
  for (const clickCount of [1, 2]) {
    const press = { clickCount, timestamp: pressTime(start, clickCount) };
    await mouse('mousePressed', press);
    await mouse('mouseReleased', press);
    await app.waitUntil(() => document.querySelector('[aria-label="Describe the change"]') !== null);
  }
  await app.waitUntil(() => document.hasFocus() && document.activeElement!.localName === 'textarea');
  await app.session.send('Input.insertText', { text: 'make it ' });
  // Half a wish is written on after a look at another tab.
  await app.click('tab', 'Open file');
  await app.click('tab', /^Page \/start/);
  await expect.poll(() => app.findAll('textbox', 'Describe the change')).toMatchObject([{ focused: true }]);
  await app.session.send('Input.insertText', { text: 'red' });
  await app.press('Enter');
  await expect.poll(() => app.findAll('textbox', /^Message…/)).toMatchObject([{ focused: true }]);
  // Once too often.
  await app.press('Enter');
  await expect.poll(() => app.text('textbox', /^Message…/)).toMatch(/a[^]*make it red/);
  expect(await page.evaluate('document.title')).toBe('Page /start');
});

test('whoever gives up looking for an element writes on where they were', async () => {
  const app = await openTab();
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  const page = await app.guest();
  const giveUp = async (isPicked: boolean) => {
    await app.click('button', 'Inspect element');
    await page.waitUntil('globalThis.__orvanteelInspectorCleanup');
    if (!isPicked) return page.press('Escape');
    await page.click('link', 'next');
    await app.waitUntil(() => document.activeElement!.ariaLabel === 'Describe the change');
    await app.press('Escape');
  };
  const message = () => app.findAll('textbox', /^Message…/);
  for (const text of ['', 'Half'])
    for (const isPicked of [false, true]) {
      await app.fill('textbox', /^Message…/, text);
      await giveUp(isPicked);
      await expect.poll(message).toMatchObject([{ focused: true }]);
    }
  await page.evaluate(
    `document.body.append(Object.assign(document.createElement('input'), { id: 'field' }))`,
  );
  await app.evaluate(() => document.querySelector<HTMLElement>('orvanteel-guest')!.focus());
  await page.evaluate(`document.querySelector('#field').focus()`);
  for (const isPicked of [false, true]) {
    // Nobody presses the next button in the very moment in which the page gets the keyboard.
    await page.waitUntil('document.hasFocus()');
    await sleep(1000);
    await giveUp(isPicked);
    await app.waitUntil(() => document.activeElement!.localName === 'orvanteel-guest');
    await page.waitUntil(`document.hasFocus() && document.activeElement.id === 'field'`);
  }
});

test('an element can still be picked when its page has loaded itself anew, and in no other page', async () => {
  const app = await openTab();
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  const page = await app.guest();
  await app.click('button', 'Inspect element');
  await page.waitUntil('globalThis.__orvanteelInspectorCleanup');
  for (const way of ['location.reload()', 'location.href = location.href']) {
    await page.evaluate(`globalThis.isOld = true, void setTimeout(() => ${way})`);
    await page.waitUntil('!globalThis.isOld && globalThis.__orvanteelInspectorCleanup');
  }
  await page.click('link', 'next');
  await app.waitFor('form', 'Add a to chat');
  expect(await page.evaluate('location.pathname')).toBe('/start');
  await app.press('Escape');
  await app.click('button', 'Inspect element');
  await page.waitUntil('globalThis.__orvanteelInspectorCleanup');
  await page.evaluate(`void setTimeout(() => (location = '/next'))`);
  await app.waitFor('tab', 'Page /next');
  await expect.poll(() => app.findAll('button', 'Inspect element')).not.toMatchObject([{ disabled: true }]);
  expect(await page.evaluate('globalThis.__orvanteelInspectorCleanup')).toBe(undefined);
});

test('what is written after a picture was taken of the page goes with it, at the end of the message', async () => {
  const app = await openTab();
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  const page = await app.guest();
  await page.waitUntil('document.hasFocus()');
  for (const isMaximized of [false, true]) {
    await app.type('textbox', /^Message…/, 'Half');
    await app.press('Home');
    await app.evaluate(() => document.querySelector<HTMLElement>('orvanteel-guest')!.focus());
    await page.waitUntil('document.hasFocus()');
    if (isMaximized) await app.click('button', 'Fill the window');
    await app.click('button', 'Add screenshot to chat');
    await expect.poll(() => app.findAll('textbox', /^Message…/)).toMatchObject([{ focused: true }]);
    for (const key of [' ', 'r', 'e', 'd', 'Enter']) await app.press(key);
    const sent = app.within('log', 'Conversation');
    await expect
      .poll(() => sent.findAll('button', 'Preview 127.0.0.1-screenshot.png'))
      .toHaveLength(isMaximized ? 2 : 1);
    expect(await sent.text('log')).toContain('Half red');
  }
});

test('a message whose picture of the page never comes stays, and says why', async () => {
  const app = await openTab();
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  const page = await app.guest();
  await page.waitUntil('document.hasFocus()');
  await page.evaluate(`void setTimeout(() => { for (const end = Date.now() + 5000; Date.now() < end; ); })`);
  await app.click('button', 'Add screenshot to chat');
  for (const key of ['r', 'e', 'd', 'Enter']) await app.press(key);
  await app.click('button', /^Close Page/);
  await expect.poll(() => app.outline()).toContain('Browser screenshot not attached.');
  expect(await app.findAll('textbox', /^Message…/)).toMatchObject([{ value: 'red' }]);
});

test('a menu stays open when the page tells late that it has lost the keyboard, and closes when it has it again', async () => {
  const app = await openTab();
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  await app.click('button', 'More browser actions');
  await app.waitFor('menu', 'Browser actions');
  await app.evaluate(() => {
    dispatchEvent(new FocusEvent('blur'));
    return new Promise(resolve => setTimeout(resolve, 300));
  });
  expect(await app.findAll('menu', 'Browser actions')).toHaveLength(1);
  await app.evaluate(() => document.querySelector<HTMLElement>('orvanteel-guest')!.focus());
  await app.waitForGone('menu', 'Browser actions');
});

test('every element can be picked, and the page hears nothing of it', async () => {
  const app = await openGallery('plain');
  await go(app, address);
  await isReady(app);
  const page = await app.guest();
  const pick = async (click: () => Promise<void>) => {
    await app.click('button', 'Inspect element');
    await page.waitUntil('globalThis.__orvanteelInspectorCleanup');
    await click();
  };
  const clickAt = (selector: string) => async () => {
    const at = await page.evaluate(selector => {
      const { x, y, width, height } = document.querySelector(selector)!.getBoundingClientRect();
      return { x: x + width / 2, y: y + height / 2, button: 'left', clickCount: 1 };
    }, selector);
    for (const type of ['mouseMoved', 'mousePressed', 'mouseReleased']) {
      await page.session.send('Input.dispatchMouseEvent', { type, ...at });
    }
  };
  const picked = async () => {
    await app.click('button', 'Add to chat');
    await app.waitForGone('form', /^Add /);
    return app.evaluate<[], any>('sent.element');
  };

  await pick(clickAt('li.a'));
  expect(await picked()).toMatchObject({
    selector: 'ul#list > li.a.b:nth-of-type(2)',
    domPath: 'body > ul#list > li.a.b[1]',
    text: 'two words',
    attributes: { class: 'a b' },
  });
  await pick(clickAt('form'));
  expect(await picked()).toMatchObject({
    selector: 'form#trip',
    attributes: { id: 'trip', style: 'padding-bottom: 60px' },
  });
  await pick(clickAt('form > p'));
  // Whoever gives that one up while picking the next still gets the next.
  await pick(async () => {
    await app.click('textbox', 'Describe the change');
    await app.press('Escape');
    await app.waitForGone('form', /^Add /);
    await clickAt('button')();
  });
  expect(await picked()).toMatchObject({ tag: 'button', text: 'buy' });
  await pick(clickAt('iframe'));
  expect(await picked()).toMatchObject({ tag: 'iframe', src: `http://${address}/framed` });

  await pick(() => page.press('Escape'));
  await expect.poll(() => app.findAll('button', 'Inspect element')).not.toMatchObject([{ disabled: true }]);
  expect(await app.findAll('form', /^Add /)).toEqual([]);
  expect(
    await page.evaluate('[document.title, document.documentElement.lastElementChild.localName]'),
  ).toEqual(['Page /', 'body']);
});

test('a picked element has its picture wherever its page has gone, but none of another page', async () => {
  const app = await openGallery('plain');
  await go(app, address);
  await isReady(app);
  const page = await app.guest();
  const sentAfter = async (change: string, isChanged = 'true') => {
    await app.click('button', 'Inspect element');
    await page.waitUntil('globalThis.__orvanteelInspectorCleanup');
    await page.click('link', 'next');
    await app.waitFor('form', 'Add a to chat');
    await page.evaluate(change);
    await page.waitUntil(isChanged);
    await app.click('button', 'Add to chat');
    await app.waitForGone('form', /^Add /);
    return app.evaluate<[], any>('sent.screenshot?.data');
  };
  const picture = await sentAfter('');
  expect(picture).toMatch(/^data:image/);
  expect(await sentAfter(`history.pushState(null, '', '/moved')`)).toBe(picture);
  await page.evaluate(`document.body.style.paddingBottom = '3000px'`);
  expect(await sentAfter('scrollTo(0, 2000)')).toMatch(/^data:image/);
  expect(await page.evaluate('scrollY')).toBe(0);
  expect(await sentAfter(`void (location.href = '/other')`, `document.title === 'Page /other'`)).toBe(
    undefined,
  );
  expect(await app.outline()).toContain('No picture: the page has changed.');
});

test('whoever clicks the address bar types there, and not into the page', async () => {
  const app = await openGallery('plain');
  await go(app, address);
  await isReady(app);
  const page = await app.guest();
  const focusPage = async () => {
    await app.evaluate(() => document.querySelector<HTMLElement>('orvanteel-guest')!.focus());
    await page.waitUntil(() => document.hasFocus());
  };
  // The page told of its focus too late in one of about six.
  for (let round = 0; round < 25; round++) {
    await focusPage();
    await app.fill('textbox', 'Address', `${round}`);
    expect(await shownAddress(app)).toBe(`${round}`);
  }
  // The first press takes the whole address, also when an earlier one did.
  for (const _ of [1, 2]) {
    await focusPage();
    await app.click('textbox', 'Address');
  }
  await app.press('x');
  expect(await shownAddress(app)).toBe('x');
  // A click that comes from the protocol doesn't always bring the focus along, as the user's does.
  await focusPage();
  await page.click('link', 'next');
  await expect.poll(() => shownAddress(app)).toBe(`http://${address}/next`);
});

test('whoever is about to enter another address does so, wherever the page goes meanwhile, or goes back to it', async () => {
  const app = await openGallery('plain');
  await go(app, address);
  await isReady(app);
  const page = await app.guest();
  const goOn = async (path: string) => {
    await page.evaluate(to => history.pushState(null, '', to), path);
    await expect.poll(() => page.evaluate('location.pathname')).toBe(path);
  };
  await app.click('textbox', 'Address');
  // For a moment, the browser may take the keyboard back to the page that was just shown.
  await sleep(1000);
  await goOn('/signed-in');
  await expect.poll(() => shownAddress(app)).toBe(`http://${address}/signed-in`);
  await app.press('x');
  expect(await shownAddress(app)).toBe('x');
  await goOn('/later');
  await app.press('y');
  expect(await shownAddress(app)).toBe('xy');
  await app.press('Escape');
  await page.waitUntil(() => document.hasFocus());
  expect(await shownAddress(app)).toBe(`http://${address}/later`);
});

test('a web page that tells late of its press has no keyboard behind another tab', async () => {
  const app = await openTab();
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  const page = await app.guest();
  await app.click('tab', 'Open file');
  await app.waitUntil(() => document.hasFocus());
  for (const type of ['mousePressed', 'mouseReleased'])
    await page.session.send('Input.dispatchMouseEvent', { type, x: 9, y: 90, button: 'left', clickCount: 1 });
  // The browser may take the keyboard there and back only now.
  const write = () => app.press('a').then(() => app.text('textbox', /^Message…/));
  await expect.poll(write).toMatch(/^a/);
});

test('what is typed behind a key that leads out of a web page goes there, however busy the page is', async () => {
  const app = await openTab();
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  const page = await app.guest();
  await page.waitFor('link', 'next');
  await page.evaluate(() => document.body.prepend(document.createElement('input')));
  const pressWhileBusy = async (...keys: string[]) => {
    await page.evaluate(() => {
      document.querySelector('input')!.focus();
      setTimeout(() => {
        for (const end = performance.now() + 500; performance.now() < end;);
      });
    });
    await Promise.all(keys.map(key => app.press(key)));
  };
  const written = () => page.evaluate(() => document.querySelector('input')!.value);

  await pressWhileBusy('Control+F', 'x', 'y');
  await app.waitUntil(() => (document.activeElement as HTMLInputElement).value === 'xy');
  await app.press('Escape');
  await page.waitUntil(() => document.hasFocus());
  // The page hears the end of each letter that it gets, also where the one before was let go elsewhere.
  const press = (type: string) =>
    app.session.send('Input.dispatchKeyEvent', { type, key: 'z', code: 'KeyZ', text: 'z' });
  await Promise.all([app.press('Control+F'), press('keyDown')]);
  await app.waitUntil(() => (document.activeElement as HTMLInputElement).value === 'z');
  await press('keyUp');
  await app.press('Escape');
  await page.evaluate(() => addEventListener('keyup', ({ code }) => (document.title = code)));
  await page.waitUntil(() => document.hasFocus());
  await app.press('z');
  await page.waitUntil(`document.title === 'KeyZ'`);
  await app.press('Backspace');
  await pressWhileBusy('Control+L', 'x', 'y');
  await expect.poll(() => shownAddress(app)).toBe('xy');
  await app.press('Escape');
  await page.waitUntil(() => document.hasFocus());
  await pressWhileBusy('Control+`', 'x', 'y');
  await expect.poll(() => app.text('region', 'Terminals')).toMatch(/xy\s*$/);
  expect(await written()).toBe('');

  // It leads into the terminal in view, too, if a password is asked for there.
  await app.press('Control+u');
  await app.session.send('Input.insertText', { text: 'read -sp "Password: " word; echo "<$word>"' });
  await app.press('Enter');
  await expect.poll(() => app.text('region', 'Terminals')).toMatch(/^Password:\s*$/m);
  await page.click('textbox');
  await pressWhileBusy('Control+`', ...'one', 'Enter');
  await expect.poll(() => app.text('region', 'Terminals')).toContain('<one>');
  expect(await written()).toBe('');

  // Whoever writes in the page meanwhile, and closes something that they have only looked at, is back in the page.
  await app.click('textbox', 'Terminal input');
  await app.session.send('Input.insertText', { text: 'clear; read -sp "Password: " word' });
  await app.press('Enter');
  await expect.poll(() => app.text('region', 'Terminals')).toMatch(/^Password:\s*$/m);
  await page.click('textbox');
  await app.press('a');
  await expect.poll(written).toBe('a');
  await app.click('button', 'New tab');
  await app.click('menuitem', 'Browser');
  await app.click('button', 'Close Browser');
  await page.waitUntil(() => document.hasFocus());
  await app.press('Backspace');
  await expect.poll(written).toBe('');
  await app.click('textbox', 'Terminal input');
  await app.press('Enter');

  // Now the same key puts the terminal away, and its user stays in the page.
  await page.click('textbox');
  await pressWhileBusy('a', 'Control+`', 'b', 'c');
  await expect.poll(written).toBe('abc');
  await app.waitForGone('region', 'Terminals');
  await pressWhileBusy('Control+L', 'Escape', 'd');
  await expect.poll(written).toBe('abcd');

  // In the same order, also if they edit there and write on while the application is busy, too.
  await app.press('Control+`');
  await app.waitFor('region', 'Terminals');
  await page.click('textbox');
  await app.evaluate(() => {
    const work = () => {
      for (const end = performance.now() + 80; performance.now() < end;);
    };
    setInterval(work, 100);
  });
  await pressWhileBusy('Control+A', 'Control+`', ...[...'abcd'].flatMap(letter => [letter, 'Home']));
  for (const letter of 'efghij') {
    await sleep(50);
    await Promise.all([app.press(letter), app.press('Home')]);
  }
  await expect.poll(written).toBe('jihgfedcba');
});

test('a web page hears of Control, and gets nothing of what is typed behind it by giving the keyboard away then', async () => {
  const app = await openTab();
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  const page = await app.guest();
  await page.waitFor('link', 'next');
  await page.evaluate(() => {
    const heard: string[] = [];
    for (const type of ['keydown', 'keyup'] as const)
      addEventListener(type, event => heard.push(`${event.code} ${event.type.slice(3)}`), true);
    Object.assign(globalThis, { heard });
  });
  await page.waitUntil(() => document.hasFocus());
  const control = (type: string, modifiers: number) =>
    app.session.send('Input.dispatchKeyEvent', {
      type,
      modifiers,
      key: 'Control',
      code: 'ControlLeft',
      windowsVirtualKeyCode: 17,
    });
  await control('rawKeyDown', 2);
  expect(await page.evaluate('heard.join()')).toBe('ControlLeft down');
  await app.press('Control+X');
  await control('keyUp', 0);
  expect(await page.evaluate('heard.join()')).toBe('ControlLeft down,KeyX down,KeyX up,ControlLeft up');

  const typeBehindControl = async (giveAway: string) => {
    await page.evaluate(`addEventListener('keydown', () => {
      const work = ms => { for (const end = performance.now() + ms; performance.now() < end;); };
      work(200);
      ${giveAway};
      work(400);
    }, { once: true })`);
    const keys = [control('rawKeyDown', 2)];
    await sleep(100);
    keys.push(app.press('Control+P'), control('keyUp', 0));
    // The keyboard has been given away by now.
    await sleep(250);
    keys.push(app.press('x'), app.press('y'));
    return keys;
  };
  await Promise.all(await typeBehindControl(`open('/opened')`));
  await app.waitUntil(() => (document.activeElement as HTMLInputElement).value === 'xy');
  await app.press('Escape');
  await app.waitFor('tab', /^Page \/opened/);
  await app.click('tab', /^Page \/start/);
  await page.click('StaticText', 'one');
  await page.waitUntil(() => document.hasFocus());
  const keys = await typeBehindControl(`prompt('Name?')`);
  const question = app.within('alertdialog');
  await question.waitFor('textbox', 'Answer');
  await sleep(100);
  expect(await question.waitFor('textbox', 'Answer')).toMatchObject({ value: '' });
  await question.click('button', 'Cancel');
  await Promise.all(keys);
  await app.waitFor('dialog', /^Open a file/);
  await app.press('Escape');
  await app.waitForGone('dialog');
});

test('a question goes with its page, when that goes to another site meanwhile', async () => {
  const app = await openTab();
  await go(app, `${address}/start`);
  await app.waitFor('tab', /^Page \/start/);
  const page = await app.guest();
  await page.waitFor('StaticText', 'one');
  await page.evaluate(other => {
    document.querySelector('li')!.onclick = () => {
      location.href = other;
      alert('Signed out');
    };
  }, `http://localhost:${site.port}/next`);
  // The page that would tell of the press has gone by then.
  page.click('StaticText', 'one').catch(() => {});
  await app.waitFor('tab', /^Page \/next/);
  await app.waitForGone('alertdialog');
  await app.press('Enter');
  expect(await shownAddress(app)).toBe(`http://localhost:${site.port}/next`);
});

test('what can’t be loaded is explained, and loads once it can be', async () => {
  const app = await openGallery('plain');
  const port = await freePort();
  await go(app, `127.0.0.1:${port}`);
  await expect.poll(() => app.text('alert')).toContain(`127.0.0.1:${port} refused the connection.`);
  expect(await app.text('alert')).toContain('(-102)');
  // The browser's own page for this is covered.
  await expect.poll(() => app.evaluate(() => document.activeElement!.ariaLabel)).toBe('Address');
  // Whoever gives up the next attempt still sees why nothing is shown.
  const silent = await startSite(() => {}, port);
  onTestFinished(() => silent.stop());
  await app.click('button', 'Reload');
  await app.waitForGone('alert');
  await app.click('button', 'Stop');
  await expect.poll(() => app.text('alert')).toContain('refused the connection.');
  await silent.stop();
  const late = await startSite((_, response) => void response.end('Here now'), port);
  onTestFinished(() => late.stop());
  await app.click('button', 'Reload');
  await app.waitForGone('alert');
  const page = await app.guest();
  await page.waitUntil(`document.body.textContent === 'Here now'`);

  await go(app, `${address}/gone`);
  await expect.poll(() => app.text('alert')).toMatch(/^HTTP error 404\n/);
  expect(await page.evaluate('getComputedStyle(document.documentElement).opacity')).toBe('0');
  await go(app, `127.0.0.1:${port}`);
  await app.waitForGone('alert');
  await page.waitUntil('document.hasFocus()');

  await go(app, 'not an address');
  await expect.poll(() => app.text('alert')).toContain('Check the address.');
  // A file is no page: the old one stays, and can be used.
  await go(app, `${address}/file`);
  await expect.poll(() => shownAddress(app)).toBe(`${late.address}/`);
  await expect.poll(() => app.outline()).toContain('Saved a to Downloads');
  expect(await readFile(join(app.home, 'Downloads', 'a'), 'utf8')).toBe('a');
  await isReady(app);

  await go(app, `${address}/start`);
  await isReady(app);
  await page.click('link', 'next');
  await expect.poll(() => shownAddress(app)).toBe(`http://${address}/next`);
  page.session.send('Page.crash').catch(() => {});
  await expect.poll(() => app.text('alert')).toContain('The page crashed.');
  // Whoever was writing in it.
  await expect.poll(() => app.findAll('textbox', 'Address')).toMatchObject([{ focused: true }]);
  await app.click('button', 'Reload');
  await app.waitForGone('alert');
  expect(await shownAddress(app)).toBe(`http://${address}/next`);
});

test('reloading sends a form again only when its user agrees', async () => {
  const app = await openGallery('plain');
  await go(app, address);
  const page = await app.guest();
  await page.waitUntil(() => document.forms.length > 0);
  await page.evaluate(() => {
    Object.assign(document.forms[0]!, { method: 'post', action: '/order' }).submit();
  });
  await expect.poll(() => shownAddress(app)).toBe(`http://${address}/order`);
  await isReady(app);
  const orders = () => sent.filter(url => url === '/order').length;
  for (const [answer, count] of [
    ['Cancel', 1],
    ['Send again', 2],
  ] as const) {
    await app.click('button', 'Reload');
    await app.within('alertdialog', 'Send the form again?').click('button', answer);
    await app.waitForGone('alertdialog');
    await expect.poll(orders).toBe(count);
  }
  // Its address, entered again, is a page like any other.
  await go(app, `${address}/order`);
  await expect.poll(orders).toBe(3);
});

test('past the warning of a certificate goes its user, and no script', async () => {
  const app = await openGallery('plain');
  const server = await startHttpsServer(() => ({ body: 'Here all the same' }));
  await go(app, server);
  await app.waitFor('button', `Continue to ${new URL(server).host} (unsafe)`);
  // It may have come below the mouse just now.
  await app.click('button', /^Continue to/);
  const page = await app.guest();
  const tries = [
    'certificateErrorPageController.proceed()',
    `document.querySelector('#proceed-link').click()`,
    `dispatchEvent(new CustomEvent('orvanteel-warning-passed', { detail: undefined }))`,
  ];
  for (const script of tries) await page.evaluate(script).catch(() => {});
  await sleep(500);
  expect(await page.evaluate('location.protocol')).toBe('chrome-error:');
  await app.click('button', /^Continue to/);
  await page.waitUntil(`document.body.textContent === 'Here all the same'`);
  await app.waitForGone('alert');
});

test('the agent has the page to itself, in the size that it wants, until the user takes over', async () => {
  const app = await openGallery('held');
  await app.waitFor('region', 'Agent is controlling this page');
  await app.evaluate(() => {
    const detail = { width: 1920, height: 1080 };
    dispatchEvent(new CustomEvent('viewport', { detail }));
  });
  const page = await app.guest();
  await expect.poll(() => sizeOf(page)).toEqual([1920, 1080]);
  expect(
    await app.evaluate(() => {
      const { width, height } = document.querySelector('orvanteel-guest')!.getBoundingClientRect();
      return [width, height];
    }),
  ).toEqual([928, 522]);
  await page.evaluate(`void addEventListener('mousedown', () => (globalThis.isPressed = true))`);
  await app.click('region', 'Agent is controlling this page');
  await app.within('region', 'Agent is controlling this page').click('button', 'Take over');
  await app.waitForGone('region', 'Agent is controlling this page');
  expect(await app.findAll('button', 'Browser paused')).toMatchObject([{ disabled: true }]);
  expect(await page.evaluate('globalThis.isPressed')).toBe(undefined);

  await app.evaluate(() => void dispatchEvent(new CustomEvent('viewport')));
  await app.click('button', 'Responsive mode');
  await expect.poll(() => sizeOf(page)).toEqual([390, 844]);
  await app.fill('spinbutton', 'W', '100');
  await app.press('Enter');
  await app.fill('spinbutton', 'H', '');
  await app.press('Enter');
  await expect.poll(() => sizeOf(page)).toEqual([240, 844]);

  // What is out of view belongs to the picture too.
  await app.click('spinbutton', 'W');
  // The browser may still take inserted text for the page.
  for (const digit of '1500') await app.press(digit);
  await app.press('Enter');
  // The other size is next, and its keys aren't for the page.
  await app.press('Tab');
  for (const digit of '844') await app.press(digit);
  expect(await app.findAll('spinbutton', 'H')).toMatchObject([{ focused: true }]);
  await app.click('button', 'Show actual size');
  await expect.poll(() => sizeOf(page)).toEqual([1500, 844]);
  await app.click('button', 'Add screenshot to chat');
  await app.waitUntil('globalThis.sent');
  const pictureWidth = `new Promise(resolve => {
    const image = new Image();
    image.onload = () => resolve(image.naturalWidth);
    image.src = sent.data;
  })`;
  expect(await app.evaluate(pictureWidth)).toBe(1500);
});

const sizeOf = (page: Surface) => page.evaluate('[innerWidth, innerHeight]');

test.runIf(process.platform === 'linux')(
  'the mail program opens by a click on its link, and by nothing else',
  async () => {
    const folder = await folderForTest();
    const started = join(folder, 'started');
    for (const name of ['xdg-open', 'xdg-email']) {
      await writeFile(join(folder, name), `#!/bin/sh\necho "$1" >> "${started}"\n`, { mode: 0o755 });
    }
    const app = await appForTest({ env: { PATH: `${folder}:${process.env.PATH}` } });
    await openProject(app, 'harbour');
    await app.click('button', 'Show right panel');
    await app.click('button', 'New tab');
    await app.click('menuitem', 'Browser');
    await go(app, `${address}/start`);
    await app.waitFor('tab', /^Page \/start/);
    // Whoever sends a page somewhere has not pressed anything in it yet.
    await go(app, `${address}/again`);
    await app.waitFor('tab', 'Page /again');
    const page = await app.guest();
    await page.evaluate(`
    document.body.insertAdjacentHTML('afterbegin', '<a href="mailto:quay@tides.test?subject=Hi&attach=/etc/hosts">mail</a>');
    document.querySelector('a').target = '_blank';
    document.querySelector('a').click();
    document.querySelector('a').target = '';
    document.querySelector('a').onclick = () => document.body.insertAdjacentHTML('beforeend', '<iframe src="/mail">'.repeat(3));
  `);
    await page.click('link', 'mail');
    const opened = () => readFile(started, 'utf8').catch(() => '');
    await expect.poll(opened).not.toBe('');
    // A browser that opened it for the frames would take a moment.
    await sleep(2000);
    expect(await opened()).toBe('mailto:quay@tides.test?subject=Hi\n');

    // What a link opens in a new tab may be nothing to be shown there.
    const next = 'document.links[1]';
    await page.evaluate(`${next}.target = '_blank'`);
    const onlyTab = () => expect.poll(() => app.findAll('tab', /^(Page|Browser|127)/)).toHaveLength(1);
    for (const [url, receiver] of [
      ['mailto:pier@tides.test', 'pier'],
      ['/mail', 'frame'],
    ]) {
      await page.evaluate(`${next}.href = '${url}'`);
      await page.click('link', 'next');
      await expect.poll(opened).toContain(`mailto:${receiver}@tides.test\n`);
      await onlyTab();
    }
    await page.evaluate(`${next}.href = '/file'`);
    await page.click('link', 'next');
    await expect.poll(() => app.outline()).toContain('Saved a to Downloads');
    await onlyTab();
  },
);
