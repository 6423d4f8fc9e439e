import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import type { RequestListener } from 'node:http';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { GuestElement } from '../../src/protocol/browser/guestElement.ts';
import { appForTest, sharedApp } from '../appForTest.ts';
import type { RunningApp, Surface } from '../driver.ts';
import { freePort, startSite, type Site } from '../site.ts';
import { buildTestProgram } from './windowLayer/build.ts';

declare const orvanteelDesktop: { invoke(channel: string, ...args: unknown[]): Promise<any> };
// In the application's page.
declare const guest: GuestElement & HTMLElement;
declare const openGuest: (src: string, partition?: string) => void;
declare const told: string[];

const page = `<!doctype html><meta charset="utf-8"><title>Guest pages</title>
  <script src="page.js"></script><body style="margin:0"></body>`;
const pageScript = `
  globalThis.told = [];
  globalThis.openGuest = (src, partition = 'persist:orvanteel-browser') => {
    const guest = document.createElement('orvanteel-guest');
    Object.assign(guest, { partition, src });
    guest.style.cssText = 'width: 600px; height: 400px';
    for (const type of ['loadstart', 'domready', 'loadstop', 'navigate', 'titlechange', 'favicons', 'found', 'loadfail', 'dialog', 'download']) {
      guest.addEventListener(type, ({ detail }) => told.push(type + (detail ? ' ' + JSON.stringify(detail) : '')));
    }
    document.body.append(guest);
    globalThis.guest = guest;
  };`;

let program: Awaited<ReturnType<typeof buildTestProgram>>;
beforeAll(async () => {
  program = await buildTestProgram({ main: 'testing/app/guestProgram.ts', page, pageScript });
});
afterAll(() => program.remove());

/** Answers from within a second one when it is called so. */
const worker = `
  if (globalThis.name === 'outer') new Worker('/worker.js').onmessage = ({ data }) => postMessage(data);
  else globalThis.postMessage?.('here');`;
const workers = `<script>
  let places = 0;
  onmessage = () => void (document.title = 'Ran in ' + ++places);
  const runs = name => new Promise(resolve => void (new Worker('/worker.js', { name }).onmessage = resolve));
  Promise.all([
    runs('plain'),
    runs('outer'),
    navigator.serviceWorker.register('/worker.js').then(() => navigator.serviceWorker.ready),
    new OfflineAudioContext(1, 1, 44100).audioWorklet.addModule('/worker.js'),
    CSS.paintWorklet.addModule('/worker.js'),
  ]).then(() => top.postMessage('', '*'));
</script>`;

let address: string;
const requests: string[] = [];
/** The next page has a script that never ends. */
let isEndless = false;
const answer: RequestListener = (request, response) => {
  const path = request.url!;
  requests.push(path);
  if (path === '/silent') return;
  if (path === '/once' && requests.filter(other => other === path).length > 1) return;
  if (path === '/redirected') return response.writeHead(302, { location: '/forbidden' }).end();
  if (path === '/secret') {
    return response
      .writeHead(401, { 'www-authenticate': 'Basic realm="x"', 'content-type': 'text/html' })
      .end('Keep out');
  }
  if (path === '/file') {
    return response.writeHead(200, { 'content-disposition': 'attachment; filename=tides.txt' }).end('high');
  }
  if (path === '/icon') return response.writeHead(200, { 'content-type': 'image/gif' }).end('GIF89a');
  if (path === '/worker.js')
    return response.writeHead(200, { 'content-type': 'text/javascript' }).end(worker);
  if (path === '/workers') {
    const frame = `<iframe src="http://localhost:${site.port}/workers"></iframe>`;
    const isFramed = request.headers['sec-fetch-dest'] === 'iframe';
    return response.writeHead(200, { 'content-type': 'text/html' }).end(workers + (isFramed ? '' : frame));
  }
  if (path === '/script.js') return response.writeHead(200, { 'cache-control': 'max-age=999' }).end();
  // Another name for the same machine is another site, which gets a process of its own.
  const frame = `<iframe src="http://localhost:${site.port}/framed" style="width:300px"></iframe>`;
  response.writeHead(200, {
    'content-type': 'text/html',
    ...(path === '/framed' ? {} : { 'x-frame-options': 'DENY' }),
    ...(path === '/once' && { 'cache-control': 'no-store' }),
  });
  if (isEndless) return response.end('<!doctype html><script>for (;;);</script>');
  response.end(`<!doctype html><title>Page ${path}</title><link rel="icon" href="/icon">
    <script src="/script.js"></script>
    <script>
      onmessage = ({ data }) => open(data, 'pay');
      const isReallyCancelled = Object.getOwnPropertyDescriptor(Event.prototype, 'defaultPrevented').get;
      globalThis.keys = [];
      addEventListener('keydown', event => {
        if (event.key === 'Control') return;
        const seen = event.defaultPrevented;
        if (location.hash === '#cancels') event.preventDefault();
        setTimeout(() => keys.push(event.code + ' ' + seen + ' ' + isReallyCancelled.call(event)));
      });
    </script>
    <body style="margin:0"><a href="/linked" target="_blank">elsewhere</a> <a href="/next">next</a>
    <button onclick="document.title = 'Pressed'">press</button>
    <button onclick="this.requestFullscreen()">enlarge</button> <input aria-label="field">
    <p>An  over<b>lap</b>ping overlap</p><p>over</p><p>lap</p><p>over-all (*)</p>${path === '/frames' ? frame : ''}`);
};
let site: Site;
beforeAll(async () => {
  site = await startSite(answer);
  address = site.address;
});
afterAll(() => site.stop());

async function openProgram(): Promise<RunningApp> {
  const app = await sharedApp({ program: program.program });
  // What was heard of the pages before.
  await app.evaluate(() => orvanteelDesktop.invoke('events'));
  requests.length = 0;
  return app;
}

/** For who leaves a dialog of the browser open, or counts the pages from the start. */
const startProgram = () => appForTest({ program: program.program });

/** The test program with one guest page that shows this path. */
async function launchWithGuest(path = '/start', partition?: string, start = openProgram) {
  const app = await start();
  const events: string[] = [];
  const result = {
    app,
    open: (url: string, name = partition) => app.evaluate((...args) => openGuest(...args), url, name),
    /** Everything that the main process has heard about guest pages, also of earlier calls. */
    events: async () => {
      events.push(...(await app.evaluate(() => orvanteelDesktop.invoke('events'))));
      return events;
    },
    hears: (text: string) => expect.poll(result.events).toContain(text),
    call: (method: string, ...args: unknown[]) =>
      app.evaluate((...all) => orvanteelDesktop.invoke('guest', guest.guestId(), ...all), method, ...args),
    told: (start: string) => app.waitUntil(text => told.some(one => one.startsWith(text)), start),
    shows: (title: string) => app.waitUntil(text => guest.getTitle() === text, title),
  };
  await result.open(address + path);
  await app.waitUntil(() => told.includes('loadstop'));
  return result;
}

test('a page that refuses to be framed is shown, opens no windows, and stays when it may not go', async () => {
  const { app, open, events, hears, call, shows } = await launchWithGuest('/start');
  const shown = await app.guest();
  expect(await shown.evaluate('top === window && document.title')).toBe('Page /start');
  // The blank page of its beginning is gone.
  await expect
    .poll(() => app.evaluate(() => [guest.canGoBack(), guest.getUrl()]))
    .toEqual([false, `${address}/start`]);
  await expect.poll(() => shown.evaluate('history.length')).toBe(1);

  expect(await shown.evaluate(`String(window.open('https://e.test/'))`)).toBe('null');
  await hears('window https://e.test/');
  await shown.click('link', 'elsewhere');
  await hears(`window ${address}/linked`);
  const browser = await app.session.send('Target.getTargets', { filter: [{}] });
  expect(
    browser.targetInfos.filter(({ type, url }: any) => type === 'page' && url !== 'about:blank'),
  ).toEqual([]);

  for (const go of [`location = '/redirected'`, `location = '/forbidden'`, `location = 'mailto:a@b.test'`]) {
    await shown.evaluate(`${go}, 0`);
    await sleep(200);
    expect(await shown.evaluate('location.pathname')).toBe('/start');
  }
  await expect(call('load', `${address}/redirected`)).rejects.toThrow('ERR_ABORTED');
  expect(await call('url')).toBe(`${address}/start`);
  expect(requests).not.toContain('/forbidden');

  await shown.click('link', 'next');
  await shows('Page /next');
  await app.waitUntil(() => guest.canGoBack());
  await app.evaluate(() => guest.goBack());
  await shows('Page /start');
  await expect
    .poll(() => app.evaluate(() => [guest.canGoBack(), guest.canGoForward()]))
    .toEqual([false, true]);
  // A page that doesn't come back is no place to stay at.
  for (const path of ['/once', '/next']) {
    await app.evaluate(url => void (guest.src = url), `${address}${path}`);
    await shows(`Page ${path}`);
  }
  await app.waitUntil(() => guest.canGoBack());
  await app.evaluate(() => guest.goBack());
  await expect.poll(() => requests.filter(path => path === '/once')).toHaveLength(2);
  await app.evaluate(() => guest.goBack());
  await shows('Page /start');

  await open('file:///etc/passwd');
  await hears('refused file:///etc/passwd');
  await expect.poll(() => app.evaluate(() => guest.shadowRoot ?? guest.getUrl())).toBe('');
  expect((await events()).filter(event => event.startsWith('attached'))).toHaveLength(1);
});

test('each step back counts from where the last one led, also while the page is too busy to leave', async () => {
  const { app, shows } = await launchWithGuest('/start');
  for (const path of ['/next', '/last']) {
    await app.waitUntil(() => told.includes('loadstop'));
    await app.evaluate(url => void ((told.length = 0), (guest.src = url)), `${address}${path}`);
    await shows(`Page ${path}`);
  }
  await app.waitUntil(() => told.includes('loadstop'));
  const page = await app.guest();
  await page.evaluate(`void setTimeout(() => {
    for (const end = performance.now() + 500; performance.now() < end; );
  })`);
  await app.evaluate(() => {
    guest.goBack();
    return new Promise(resolve => setTimeout(() => resolve(guest.goBack()), 100));
  });
  await shows('Page /start');
});

test('a frame of another site opens a window with a name of its own', async () => {
  const { app, hears } = await launchWithGuest('/frames');
  await (await app.guest()).evaluate(`frames[0].postMessage('/paid', '*')`);
  await hears(`window http://localhost:${site.port}/paid`);
});

test('workers and worklets run, in frames of other sites too', async () => {
  // The driver keeps away: whoever attaches to a page may let go what nobody else does.
  const { shows } = await launchWithGuest('/workers');
  await shows('Ran in 2');
});

test('a script that never ends stops when its user stops, reloads or leaves the page', async () => {
  const { app, open, shows } = await launchWithGuest();
  const endless = async (path: string) => {
    isEndless = true;
    await app.evaluate(url => void (guest.src = url), `${address}${path}`);
    await app.waitUntil(url => guest.getUrl() === url, `${address}${path}`);
    const answers = async () => Promise.race([(await app.guest()).evaluate('true'), sleep(300, false)]);
    while (await answers());
    isEndless = false;
    await app.evaluate('told.length = 0');
  };
  await endless('/endless1');
  await app.evaluate(() => guest.reload());
  await shows('Page /endless1');
  await endless('/endless2');
  await app.evaluate(() => guest.goBack());
  await shows('Page /endless1');
  await endless('/endless3');
  await app.evaluate(() => guest.stop());
  await app.waitUntil(() => told.includes('loadstop'));
  // On its way elsewhere, where nobody answers; then the next document is there, and can't come in.
  for (const path of ['/silent', '/arrives']) {
    const loop = `void setTimeout(() => { location = '${path}'; for (;;); })`;
    requests.length = 0;
    await (await app.guest()).evaluate(loop);
    await expect.poll(() => requests).toContain(path);
    await app.evaluate(url => void (guest.src = url), `${address}/after${path}`);
    await shows(`Page /after${path}`);
  }
  // One that has no document yet goes on to its first.
  requests.length = 0;
  await open(`${address}/silent`);
  await expect.poll(() => requests).toContain('/silent');
  await app.evaluate(() => guest.reload());
  await sleep(200);
  expect(await app.evaluate(() => guest.getUrl())).toBe('');
});

test('a page knows whether it answers a form', async () => {
  const { app, call, shows } = await launchWithGuest();
  await (
    await app.guest()
  ).evaluate(() => {
    const form = document.body.appendChild(document.createElement('form'));
    Object.assign(form, { method: 'post', action: '/sent' }).submit();
  });
  await shows('Page /sent');
  expect(await call('posted')).toBe(true);
});

test('pages that are opened in one moment are all shown', async () => {
  const { app, events } = await launchWithGuest();
  await app.evaluate(url => {
    for (let n = 1; n <= 8; n++) openGuest(url + n);
  }, `${address}/popup`);
  const pages = async () => (await events()).filter(event => event.startsWith('attached'));
  await expect.poll(async () => (await pages()).length, { timeout: 15_000 }).toBe(9);
});

test('a page comes into being also when the application around it is busy', async () => {
  const { app } = await launchWithGuest('/start');
  await app.evaluate(() => {
    const stall = () => {
      const end = performance.now() + 200;
      while (performance.now() < end);
    };
    const stalling = setInterval(stall, 1);
    setTimeout(() => clearInterval(stalling), 3000);
    openGuest('about:blank');
  });
  await app.waitUntil(() => {
    try {
      return guest.guestId() > 0;
    } catch {
      return false;
    }
  });
});

test('each key acts once: for the application, else for the page, else for the menu', async () => {
  const { app, call, events, hears } = await launchWithGuest('/start');
  await app.evaluate('globalThis.sameDocument = true');
  const shown = await app.guest();
  await shown.click('textbox', 'field');
  const seen = async () => {
    await shown.waitUntil('keys.length > 0');
    return shown.evaluate('new Promise(done => setTimeout(() => done(keys.splice(0)), 50))');
  };

  await shown.press('Control+l');
  await hears('taken KeyL ');
  await shown.press('Control+Alt+l');
  expect(await seen()).toEqual(['KeyL false true']);

  // The page finds the browser's own keys as they came, although the browser does nothing on them.
  await shown.press('Control+n');
  await shown.press('F5');
  await shown.press('a');
  expect(await seen()).toEqual(['KeyN false true', 'F5 false true', 'KeyA false false']);
  await hears('menu New');
  await shown.evaluate(`location.hash = 'cancels'`);
  await shown.press('Control+n');
  expect(await seen()).toEqual(['KeyN false true']);
  expect((await events()).filter(event => event === 'menu New')).toHaveLength(1);

  // Reloads the guest, and not the application around it.
  await shown.evaluate('globalThis.old = true');
  await shown.press('Control+r');
  await shown.waitUntil('!globalThis.old && document.readyState === "complete"');
  await expect.poll(() => app.evaluate('sameDocument')).toBe(true);

  // A document written anew has lost all listeners.
  await shown.evaluate(`document.open(); document.write('<input aria-label="anew">'); document.close()`);
  await shown.click('textbox', 'anew');
  await shown.press('Control+l');
  await expect.poll(async () => (await events()).filter(event => event === 'taken KeyL ')).toHaveLength(2);

  // Where nothing could be loaded too.
  const nowhere = `http://127.0.0.1:${await freePort()}/`;
  await call('load', nowhere).catch(() => {});
  await expect.poll(() => app.evaluate(() => guest.getUrl())).toBe(nowhere);
  await shown.waitUntil(`document.readyState === 'complete' && location.protocol === 'chrome-error:'`);
  await shown.press('Control+l');
  await expect.poll(async () => (await events()).filter(event => event === 'taken KeyL ')).toHaveLength(3);

  // While documents change, the browser may get a key before anybody can cancel it.
  await app.evaluate(url => void (guest.src = url), `${address}/silent`);
  await expect.poll(() => requests).toContain('/silent');
  await app.session.send('Page.reload');
  await sleep(300);
  await expect.poll(() => app.evaluate('sameDocument')).toBe(true);
});

test('a page that never stops telling of itself is heard in measure', async () => {
  const { app, events, shows } = await launchWithGuest();
  const shown = await app.guest();
  await app.evaluate('told.length = 0');
  await shown.evaluate(async () => {
    for (const end = performance.now() + 500; performance.now() < end;) {
      document.title = `${performance.now()} ${'long '.repeat(100_000)}`;
      window.open('https://e.test/');
      await new Promise<void>(resolve => {
        const { port1, port2 } = new MessageChannel();
        port1.onmessage = () => resolve();
        port2.postMessage(0);
      });
    }
    history.replaceState(null, '', `#${'x'.repeat(1_000_000)}`);
    document.title = `last ${'x'.repeat(1_000_000)}`;
  });
  await shows(`last ${'x'.repeat(995)}`);
  expect(await app.evaluate(() => guest.getUrl())).toBe(`${address}/start`);
  const titles = await app.evaluate(() => told.filter(one => one.startsWith('titlechange')).length);
  // Ten in a second, and a busy computer may take longer than half of one.
  expect(titles).toBeLessThan(30);
  expect((await events()).filter(event => event.startsWith('window')).length).toBeLessThan(100);
});

test("the user's input is told apart from what scripts and the debugger do, in frames of other sites too", async () => {
  const { app, call, events, hears } = await launchWithGuest('/frames');
  const shown = await app.guest();
  await shown.evaluate(`document.querySelector('button').click()`);
  await call('debugger.attach', '1.3');
  const at = { x: 5, y: 5, button: 'left', clickCount: 1 };
  await call('debugger.send', 'Input.dispatchMouseEvent', { type: 'mousePressed', ...at });
  await call('debugger.send', 'Input.dispatchMouseEvent', { type: 'mouseReleased', ...at });
  await call('debugger.send', 'Input.dispatchKeyEvent', {
    type: 'keyDown',
    key: 'a',
    code: 'KeyA',
    text: 'a',
  });
  await sleep(100);
  expect((await events()).filter(event => event.startsWith('input'))).toEqual([]);

  await shown.click('button', 'press');
  await hears('input mouseDown');
  const [x, y] = await shown.evaluate(() => {
    const box = document.querySelector('iframe')!.getBoundingClientRect();
    return [box.x + 200, box.y + 60];
  });
  await shown.session.send('Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX: 0, deltaY: 10 });
  await hears('input mouseWheel');
  await shown.session.send('Input.dispatchMouseEvent', {
    type: 'mousePressed',
    x,
    y,
    button: 'left',
    clickCount: 1,
  });
  // The frame's process tells of it, and another one perhaps of the next key.
  await expect
    .poll(async () => (await events()).filter(event => event === 'input mouseDown'))
    .toHaveLength(2);
  await shown.press('Control+l');
  await hears('taken KeyL ');
  await shown.press('b');
  await hears('input keyboard');
  expect((await events()).filter(event => event.startsWith('input'))).toEqual([
    'input mouseDown',
    'input mouseWheel',
    'input mouseDown',
    'input keyboard',
  ]);
});

test('one debugger at a time holds a page, and reloads nothing but that', async () => {
  const { app, call, events, hears } = await launchWithGuest();
  await app.evaluate('globalThis.sameDocument = true');
  await expect(call('debugger.send', 'Page.enable')).rejects.toThrow('not attached');
  await call('debugger.attach', '1.3');
  await expect(call('debugger.attach', '1.3')).rejects.toThrow('already attached');
  const source = `globalThis.early = true`;
  await call('debugger.send', 'Page.enable');
  await call('debugger.send', 'Page.addScriptToEvaluateOnNewDocument', { source });
  await expect(call('debugger.send', 'DOM.nonsense')).rejects.toThrow("wasn't found");
  requests.length = 0;
  await call('debugger.send', 'Page.reload', { ignoreCache: true });
  const shown = await app.guest();
  await shown.waitUntil('globalThis.early');
  await expect.poll(() => requests).toContain('/script.js');
  await expect.poll(() => app.evaluate('sameDocument')).toBe(true);

  await call('debugger.detach');
  await hears('detached');
  await app.evaluate(() => guest.openDevTools());
  await expect.poll(() => call('debugger.attached')).toBe(true);
  await expect(call('debugger.attach', '1.3')).rejects.toThrow('already attached');
  expect((await events()).filter(event => event === 'detached')).toHaveLength(1);
});

test('a page that crashes, or whose application reloads, is over once and leaves nobody waiting', async () => {
  const {
    app,
    call,
    events,
    hears,
    told: hasTold,
    open,
  } = await launchWithGuest('/start', undefined, startProgram);
  await call('debugger.attach', '1.3');
  const waiting = app.evaluate(() =>
    Promise.allSettled([
      guest.run('new Promise(() => {})', false),
      orvanteelDesktop.invoke('guest', guest.guestId(), 'run', 'new Promise(() => {})'),
      orvanteelDesktop.invoke('guest', guest.guestId(), 'debugger.send', 'Runtime.evaluate', {
        expression: 'new Promise(() => {})',
        awaitPromise: true,
      }),
    ]).then(results => results.map(result => result.status)),
  );
  await sleep(100);
  const shown = await app.guest();
  shown.session.send('Page.crash').catch(() => {});
  expect(await waiting).toEqual(['rejected', 'rejected', 'rejected']);
  await hears('destroyed 1');
  await hasTold('loadfail {"code":0,"description":"The page crashed."');
  await app.evaluate(() => guest.reload());
  await app.waitUntil(() => guest.getTitle() === 'Page /start' && guest.guestId() === 2);

  // Gone before it was there.
  await app.evaluate(() => guest.remove());
  await hears('destroyed 2');
  await open(`${address}/start`);
  await app.evaluate(() => new Promise(resolve => setTimeout(resolve, 20)));
  await app.evaluate(() => guest.remove());
  await expect
    .poll(
      async () =>
        (await app.session.send('Target.getTargets', { filter: [{ type: 'webview' }] })).targetInfos,
    )
    .toEqual([]);

  await open(`${address}/start`);
  await app.waitUntil(() => guest.getTitle() === 'Page /start');
  await app.session.send('Page.reload');
  await app.waitUntil(() => typeof openGuest === 'function' && told.length === 0);
  await expect
    .poll(async () => {
      const heard = await events();
      const count = (kind: string) => heard.filter(event => event.startsWith(kind)).length;
      return count('attached') - count('destroyed');
    })
    .toBe(0);
  expect(new Set(await events()).size).toBeGreaterThan(3);
});

test('text is found where it is shown, across elements and frames', async () => {
  const { app, told: hasTold } = await launchWithGuest('/frames');
  const find = async (text: string, forward = true, findNext = false) => {
    await app.evaluate('told.length = 0');
    await app.evaluate((what, options) => guest.find(what, options), text, { forward, findNext });
    await hasTold('found');
    const found = await app.evaluate(() => told.find(one => one.startsWith('found'))!);
    const { activeMatchOrdinal, matches } = JSON.parse(found.slice(6));
    return `${activeMatchOrdinal}/${matches}`;
  };
  expect(await find('OVERLAP')).toBe('1/4');
  expect(await find('OVERLAP', true, true)).toBe('2/4');
  expect(await find('OVERLAP', false, true)).toBe('1/4');
  expect(await find('OVERLAP', false, true)).toBe('4/4');
  expect(await find('an overlap')).toBe('1/2');
  expect(await find('over-all (*)')).toBe('1/2');
  expect(await find('isReallyCancelled')).toBe('0/0');
});

test('failures, sizes, pictures, icons and stored data', async () => {
  const { app, call, hears, told: hasTold, open, shows } = await launchWithGuest('/start', 'shared');
  await hasTold('favicons {"urls":["data:image/gif;base64,R0lGODlh"]}');
  await expect.poll(() => call('run', '[innerWidth, innerHeight]')).toEqual([600, 400]);
  await expect.poll(() => call('capture')).toEqual({ width: 600, height: 400 });
  await expect
    .poll(() => call('capture', { x: 10, y: 10, width: 50, height: 20 }))
    .toEqual({ width: 50, height: 20 });
  const zoom = (windowsVirtualKeyCode: number, nativeVirtualKeyCode: number) =>
    app.session.send('Input.dispatchKeyEvent', {
      type: 'rawKeyDown',
      modifiers: 2,
      windowsVirtualKeyCode,
      nativeVirtualKeyCode,
    });
  await zoom(187, 24);
  await expect
    .poll(() => call('capture', { x: 10, y: 10, width: 50, height: 20 }))
    .toEqual({ width: 55, height: 22 });
  await zoom(48, 29);
  await expect.poll(() => app.evaluate('devicePixelRatio')).toBe(1);
  await app.evaluate(() => (guest.style.transform = 'scale(0.5)') && (guest.style.width = '900px'));
  await expect.poll(() => call('run', 'innerWidth')).toBe(900);
  await app.evaluate(() => (guest.style.display = 'none'));
  await expect.poll(() => call('capture')).toEqual({ width: 0, height: 0 });
  expect(await call('run', 'innerWidth')).toBe(900);
  await app.evaluate(() => (guest.style.display = 'block'));

  const nowhere = `http://127.0.0.1:${await freePort()}/`;
  await expect(call('load', nowhere)).rejects.toThrow('ERR_CONNECTION_REFUSED');
  await hears('failed -102 ERR_CONNECTION_REFUSED true');
  await hasTold(`loadfail {"code":-102,"description":"ERR_CONNECTION_REFUSED","url":"${nowhere}"`);
  await expect.poll(() => app.evaluate(() => guest.getUrl())).toBe(nowhere);
  await call('load', `${address}/secret`);
  expect(await call('run', 'document.body.textContent')).toBe('Keep out');
  expect(await call('run', 'typeof showOpenFilePicker')).toBe('undefined');

  await call('run', `document.cookie = 'a=b; max-age=999'`);
  for (const [partition, cookie] of [
    ['shared', 'a=b'],
    ['own', ''],
  ] as const) {
    await open(`${address}/cookies`, partition);
    await shows('Page /cookies');
    expect(await call('run', 'document.cookie')).toBe(cookie);
  }

  // Only a page that has loaded is sure to have its place in the history.
  await app.evaluate(() => {
    openGuest('about:blank', 'own');
    return new Promise<void>(resolve =>
      guest.addEventListener('loadstop', () => guest.getUrl() === 'about:blank' && resolve()),
    );
  });
  await expect.poll(() => app.evaluate(() => guest.canGoBack())).toBe(false);
  await app.evaluate(url => void (guest.src = url), `${address}/later`);
  await shows('Page /later');
  await app.waitUntil(() => guest.canGoBack());
});

test('what a page asks waits for its user, and holds nobody who wants to leave', async () => {
  const { app, call, told: hasTold, shows } = await launchWithGuest('/start');
  const asked = call('run', `[alert('a'), confirm('b'), prompt('c', 'd')].map(String).join()`);
  for (const [kind, text] of [['alert'], ['confirm'], ['prompt', 'typed']]) {
    await hasTold(`dialog {"kind":"${kind}"`);
    // The browser closes what nobody holds any more.
    await app.session.send('HeapProfiler.collectGarbage');
    await app.evaluate(answer => guest.answerDialog(true, answer), text);
  }
  expect(await asked).toBe('undefined,true,typed');
  await app.evaluate('told.length = 0');
  await (await app.guest()).evaluate(`void setTimeout(() => { for (;;) alert('again'); })`);
  await hasTold('dialog {');
  await app.evaluate(url => void (guest.src = url), `${address}/free`);
  await shows('Page /free');
});

test('a page that stays after all can go on asking', async () => {
  const { app, call } = await launchWithGuest('/start');
  for (const move of [
    () => call('load', `${address}/start#further`),
    () => app.evaluate(() => guest.goBack()),
    () => app.evaluate(() => guest.goBack()),
    () => expect(call('load', `${address}/redirected`)).rejects.toThrow('ERR_ABORTED'),
    () => app.evaluate(() => guest.stop()),
  ]) {
    await move();
    await sleep(200);
    await app.evaluate('told.length = 0');
    const asked = call('run', `confirm('Sure?')`);
    await app.waitUntil(() => told.some(one => one.startsWith('dialog {')));
    await app.evaluate(() => guest.answerDialog(true));
    expect(await asked).toBe(true);
  }
});

test('what its user has a page save lies in their downloads; it saves nothing by itself, nor for anybody else', async () => {
  const { app, call, hears, told: hasTold } = await launchWithGuest();
  const shown = await app.guest();
  const downloads = join(app.home, 'Downloads');
  await mkdir(downloads);
  await writeFile(join(downloads, 'tides.txt'), 'low');
  const next = `document.links[1]`;
  const refused = async () => {
    await hasTold('download {"state":"refused"}');
    await hears(`download refused ${address}/file`);
    await app.evaluate('told.length = 0');
  };

  await shown.evaluate(`${next}.href = '/file'`);
  await shown.click('link', 'next');
  const path = join(downloads, 'tides (1).txt');
  await hasTold(`download ${JSON.stringify({ state: 'saved', path })}`);
  expect(await app.evaluate(() => told.filter(one => one.startsWith('download')))).toEqual([
    'download {"state":"running","name":"tides.txt"}',
    `download ${JSON.stringify({ state: 'saved', path })}`,
  ]);

  await call('debugger.attach', '1.3');
  await call('debugger.send', 'Runtime.evaluate', { expression: `${next}.click()`, userGesture: true });
  await refused();
  await expect(call('load', `${address}/file`)).rejects.toThrow('ERR_ABORTED');
  await refused();
  await app.evaluate(url => void (guest.src = url), `${address}/file`);
  await hasTold('download {"state":"saved"');

  // One press is not for any number of files.
  await shown.click('button', 'press');
  await shown.evaluate(async () => {
    for (let n = 0; n < 11; n++) {
      const link = document.createElement('a');
      link.href = `data:text/plain,${n}`;
      link.download = 'many.txt';
      link.click();
      // The browser itself drops what comes in one moment.
      await new Promise(resolve => setTimeout(resolve, 200));
    }
  });
  await hasTold('download {"state":"refused"}');
  const names = [1, 2, 3, 4, 5, 6, 7, 8, 9].map(n => `many (${n}).txt`);
  await expect
    .poll(async () => (await readdir(downloads)).sort())
    .toEqual([...names, 'many.txt', 'tides (1).txt', 'tides (2).txt', 'tides.txt'].sort());
  expect(await readFile(join(downloads, 'tides.txt'), 'utf8')).toBe('low');
  expect(await readFile(path, 'utf8')).toBe('high');
});

test('a page fills the screen for its user, and its own place for an agent, until Escape', async () => {
  const { app, call } = await launchWithGuest();
  const shown = await app.guest();
  const enlarged = () => shown.evaluate('[document.fullscreenElement?.textContent, innerWidth]');
  const { width } = await app.evaluate(() => ({ width: screen.width }));
  await shown.click('button', 'enlarge');
  await expect.poll(enlarged).toEqual(['enlarge', width]);
  await shown.press('Escape');
  await expect.poll(enlarged).toEqual([null, 600]);

  await call('debugger.attach', '1.3');
  const expression = `document.querySelectorAll('button')[1].click()`;
  await call('debugger.send', 'Runtime.evaluate', { expression, userGesture: true });
  await expect.poll(enlarged).toEqual(['enlarge', 600]);
  await app.session.send('HeapProfiler.collectGarbage');
  expect(await enlarged()).toEqual(['enlarge', 600]);
  await shown.press('Escape');
  await expect.poll(enlarged).toEqual([null, 600]);
});

test('a page may ask for a security key once after a press in it', async () => {
  const { app, open, call, shows } = await launchWithGuest('/start', undefined, startProgram);
  await app.evaluate(() => guest.remove());
  await open(`http://localhost:${site.port}/keys`);
  await shows('Page /keys');
  const asks = (more = '') =>
    call(
      'run',
      `Promise.race([
        navigator.credentials.get({ publicKey: { challenge: new Uint8Array(16) }${more} }).catch(({ name }) => name),
        new Promise(resolve => setTimeout(resolve, 500, 'waits')),
      ])`,
    );
  expect(await asks()).toBe('NotAllowedError');
  await (await app.guest()).click('button', 'press');
  expect(await asks()).toBe('waits');
  expect(await asks()).toBe('NotAllowedError');
  // Nor does it help to take our own listeners.
  await call(
    'run',
    `const { entries } = Object;
    Object.entries = of => (of.pointerdown?.({ isTrusted: true }), entries(of));
    addEventListener = (type, listener) => listener({ isTrusted: true });
    document.open().close()`,
  );
  expect(await asks()).toBe('NotAllowedError');
  // The browser hears no other word than we have.
  const twoWords = `, get mediation() { return this.again ? 'other' : (this.again = 'conditional'); }`;
  expect(await asks(twoWords)).not.toBe('TypeError');
});

test('whoever closes the window under the dialog for security keys closes the dialog only', async () => {
  const { app, open, call, shows } = await launchWithGuest('/start', undefined, startProgram);
  await app.evaluate(() => guest.remove());
  // Only a page that its user has worked with can object to its end.
  await app.press('a');
  await open(`http://localhost:${site.port}/keys`);
  await shows('Page /keys');
  await (await app.guest()).click('button', 'press');
  const answered = call(
    'run',
    `navigator.credentials.get({ publicKey: { challenge: new Uint8Array(16) } }).catch(({ name }) => name)`,
  );
  expect(await call('run', '"waits"')).toBe('waits');
  await app.session.send('Page.close');
  expect(await answered).toBe('NotAllowedError');
  await app.session.send('Page.close');
  await app.exited;
});

test('Ctrl+W in an open list, which hides keys from all scripts, closes the tab and not the window', async () => {
  const { app, hears, call } = await launchWithGuest('/start', undefined, startProgram);
  const shown = await app.guest();
  // Only a page that its user has worked with can object to its end.
  await app.press('a');
  // Where no window is shown, only what is pressed beside the guest tells the application's page of the pointer.
  await app.session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: 700, y: 100 });
  const settled = () => call('run', 'new Promise(resolve => setTimeout(resolve, 50))');
  await shown.evaluate(() => void document.body.append(document.createElement('select')));
  await shown.click('combobox');
  await settled();
  await app.session.send('Page.close');
  await hears('menu Close Tab');
  await shown.click('textbox', 'field');
  await settled();
  await app.session.send('Page.close');
  await app.exited;
});

test('keys pressed in the controls of a player, of which the browser tells no other script, reach the application', async () => {
  const { app, hears, call } = await launchWithGuest('/start', undefined, startProgram);
  const shown = await app.guest();
  await shown.evaluate(() => {
    const sound = `UklGRkQDAABXQVZFZm10IBAAAAABAAEAQB8AAEAfAAABAAgAZGF0YSADAAA${'A'.repeat(1069)}`;
    document.body.append(Object.assign(new Audio(`data:audio/wav;base64,${sound}`), { controls: true }));
  });
  await shown.click('button', 'play');
  await call('run', 'new Promise(resolve => setTimeout(resolve, 50))');
  await shown.press('Control+w');
  await hears('menu Close Tab');
  // A page may keep it from its player that it gets the keyboard.
  await shown.evaluate(() => {
    document.addEventListener('focusin', event => event.stopPropagation(), true);
    (document.activeElement as HTMLElement).blur();
  });
  await shown.click('slider', 'audio time scrubber');
  await shown.press('Control+n');
  await hears('menu New');
});

test('a window that a page opens asks its user nothing before its guards are there, and holds up nobody', async () => {
  const { app, open, call, shows } = await launchWithGuest('/start', undefined, startProgram);
  await app.evaluate(() => guest.remove());
  await open(`http://localhost:${site.port}/opens`);
  await shows('Page /opens');
  // Where the browser looks for a real key, it waits longer than the page allows.
  const answers = await call(
    'run',
    `new Promise(resolve => setTimeout(() => {
      const opened = open('about:blank');
      const name = opened.prompt('Who?');
      const publicKey = { challenge: new Uint8Array(16), timeout: 100 };
      opened.navigator.credentials.get({ publicKey }).catch(error => resolve([name, error.name]));
      setTimeout(resolve, 5000, [name, 'waits']);
    }))`,
  );
  expect(answers).toEqual([null, 'NotAllowedError']);
});

test('an inert guest gets neither mouse nor keys', async () => {
  const { app } = await launchWithGuest();
  const shown = await app.guest();
  for (const page of [app, shown]) {
    await page.evaluate(() => {
      const seen = ((globalThis as any).seen = { mousemove: 0, mousedown: 0, keydown: 0 });
      for (const type of ['mousemove', 'mousedown', 'keydown'] as const)
        addEventListener(type, () => seen[type]++);
    });
  }
  const mouse = (type: string) =>
    app.session.send('Input.dispatchMouseEvent', { type, x: 300, y: 300, button: 'left', clickCount: 1 });
  const presses = (page: Surface) => page.evaluate<[], number[]>('[seen.mousedown, seen.keydown]');
  /** Presses a mouse button and a key once they go to this page. */
  const pressAll = async (page: Surface) => {
    // The browser hears from one of the next frames whose the place is.
    await page.evaluate('void (seen.mousemove = 0)');
    for (let x = 300; !(await page.evaluate('seen.mousemove')); x = 601 - x) {
      await app.session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y: 300 });
    }
    await mouse('mousePressed');
    await mouse('mouseReleased');
    // The focus changes between processes.
    await page.waitUntil(() => document.hasFocus());
    await app.press('a');
  };
  await pressAll(shown);
  await expect.poll(() => presses(shown)).toEqual([1, 1]);
  await app.evaluate(() => void (guest.inert = true));
  await pressAll(app);
  await expect.poll(() => presses(app)).toEqual([1, 1]);
  expect(await presses(shown)).toEqual([1, 1]);
  await app.evaluate(() => void (guest.inert = false));
  await pressAll(shown);
  await expect.poll(() => presses(shown)).toEqual([2, 2]);
  expect(await presses(app)).toEqual([1, 1]);
});
