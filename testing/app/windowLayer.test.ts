/*
 * Starts a small test program, built once for all tests, and checks how its window, its page and
 * its process behave together. The tests call the bridge from inside the page and compare its
 * answers with the program's logs, its exit status and the files in its home folder. Two counters
 * run through them: localStorage.starts grows with each load of the page, and saved.txt collects
 * what the page saves, ending with its last draft. A test that depends on either starts a program
 * of its own, and keeps the home folder when it has to start again with the same data.
 */
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { appForTest, sharedApp } from '../appForTest.ts';
import type { LaunchOptions } from '../driver.ts';
import { folderForTest } from '../folderForTest.ts';
import { buildTestProgram } from './windowLayer/build.ts';

/**
 * The bridge exists only in the page. This declaration has no effect at run time; it lets the
 * functions sent there pass the type check.
 */
declare const orvanteelDesktop: {
  invoke(channel: string, ...args: unknown[]): Promise<any>;
  post(channel: string, ...args: unknown[]): void;
  subscribe(channel: string, fn: (...payload: any[]) => void): () => void;
};

let built: Awaited<ReturnType<typeof buildTestProgram>>;
beforeAll(async () => {
  built = await buildTestProgram();
});
// The arrow function matters: built is still unset when this hook is registered and is read only
// when the hook runs.
afterAll(() => built.remove());

/**
 * The options come last, so a test can add a home or even replace the program.
 */
const launch = (options: LaunchOptions = {}) => appForTest({ program: built.program, ...options });
/** For who needs neither the first page, nor what it has stored. */
const openProgram = () => sharedApp({ program: built.program });

test('requests and pushes keep their order, their values and their errors', async () => {
  const app = await openProgram();
  expect(await app.evaluate('Object.isFrozen(orvanteelDesktop)')).toBe(true);
  expect(await app.evaluate('firstGlobals')).toEqual(['orvanteelDesktop']);

  // Turned into plain JSON, undefined in a list would arrive as null, whose type is 'object'. The
  // last undefined must count as an argument too.
  expect(await app.evaluate(() => orvanteelDesktop.invoke('kinds', 1, undefined, null, undefined))).toEqual([
    'number',
    'undefined',
    'object',
    'undefined',
  ]);
  expect(
    await app.evaluate(async () => {
      const value = await orvanteelDesktop.invoke('echo', {
        list: [undefined, NaN],
        gap: undefined,
        bytes: new Uint8Array([1, 255]),
      });
      // Compared inside the page, so that the way back to the test can't change the values. The
      // first check tells a key holding undefined from a missing key.
      return [
        'gap' in value,
        value.gap === undefined,
        value.list[0] === undefined,
        value.list[1],
        value.bytes[1],
      ].join();
    }),
  ).toBe('true,true,true,NaN,255');

  await expect(app.evaluate(() => orvanteelDesktop.invoke('fail'))).rejects.toThrow(
    "Error invoking remote method 'fail': TypeError: no such thing",
  );
  await expect(app.evaluate(() => orvanteelDesktop.invoke('unheard-of'))).rejects.toThrow(
    "Error invoking remote method 'unheard-of': Error: No handler",
  );

  const seen = await app.evaluate(async () => {
    const seen: unknown[] = [];
    const off = orvanteelDesktop.subscribe('pushed', text => seen.push(text));
    // The handler pushes once before and once after it answers. The awaited answer must land
    // between the two, so the code after await has to run before the second push is delivered.
    for (let n = 0; n < 20; n++) seen.push(await orvanteelDesktop.invoke('push-around-answer'));
    // One more round trip comes behind the last push, and the pause after it gives a surplus push
    // time to be seen.
    await orvanteelDesktop.invoke('echo');
    await new Promise(resolve => setTimeout(resolve, 50));
    off();
    return seen.join();
  });
  expect(seen).toBe(Array(20).fill('before,answer,after').join());

  const started = await app.evaluate(async () => {
    const answers = await Promise.all(
      Array.from({ length: 50 }, (_, n) => orvanteelDesktop.invoke('in-order', n)),
    );
    // The handler answers with what it has received up to then, so the last answer shows the order
    // in which all 50 calls arrived.
    return answers.at(-1);
  });
  expect(started).toEqual(Array.from({ length: 50 }, (_, n) => n));
});

test('messages of 20 MB arrive whole and in their place', async () => {
  const app = await launch();
  const result = await app.evaluate(async () => {
    const order: string[] = [];
    const big = orvanteelDesktop.invoke('big', 10_000_000).then(text => {
      order.push('big');
      return text;
    });
    // The small request starts second and would be ready far sooner, but its answer must not
    // overtake the big one.
    await Promise.all([big, orvanteelDesktop.invoke('echo').then(() => order.push('small'))]);
    const text: string = await big;
    // Now the other way: the big text goes out first, and the answer to the second call must list
    // both in that order, as lengths, 10,000,000 and then 5 for 'small'.
    const back = orvanteelDesktop.invoke('in-order', text);
    const started = await orvanteelDesktop.invoke('in-order', 'small');
    await back;
    return [text.length, text.at(-1), ...order, ...started];
  });
  // The last character, 'ä', takes two bytes in UTF-8, so text that was cut or joined at the wrong
  // byte would show here.
  expect(result).toEqual([10_000_000, 'ä', 'big', 'small', 10_000_000, 5]);
});

test('the page goes nowhere else, but may load anew, and what it saves last is kept', async () => {
  const home = await folderForTest();
  const app = await launch({ home });
  await app.click('link', 'same window');
  await app.click('link', 'new window');
  await app.click('button', 'send');
  await app.evaluate(() => {
    location.href = 'https://e.test/script';
  });
  expect(await app.evaluate(() => window.open('https://e.test/popup'))).toBeNull();
  // The popup is tried last. Once it is logged the earlier tries are too, and the exact list below
  // also rules out doubles.
  await logged(app, /window .*popup/);
  expect(app.logs().match(/^(away|window) .*$/gm)).toEqual([
    'away https://e.test/same',
    'window https://e.test/new',
    'away https://e.test/form',
    'away https://e.test/script',
    'window https://e.test/popup',
  ]);

  // Still 1: none of the tries above has loaded the page again.
  expect(await app.evaluate(() => localStorage.starts)).toBe('1');
  await app.evaluate(() => location.reload());
  await app.waitUntil(() => localStorage.starts === '2' && document.readyState === 'complete');
  expect(await app.evaluate(() => orvanteelDesktop.invoke('echo', 'still here'))).toBe('still here');
  // The file may not exist yet while the reload is saving, so a failed read counts as a value and
  // the poll goes on.
  const saved = () => readFile(join(home, 'user-data', 'saved.txt'), 'utf8').catch(() => 'nothing yet');
  await expect.poll(saved).toBe('the last draft');
});

test('a frame in the page cannot speak for the page', async () => {
  const home = await folderForTest();
  const app = await launch({ home });
  const found = await app.evaluate(() => {
    const frame = document.body.appendChild(document.createElement('iframe'));
    // Looks for the function through which the page's messages leave, by name, since the frame has
    // a window of its own. It takes own property names, which include those a plain loop would
    // skip.
    const send = Object.getOwnPropertyNames(frame.contentWindow).find(name => /orvanteel/i.test(name));
    if (send) (frame.contentWindow as any)[send]('[["call",1,"invoke",["save",["forged"]]]]');
    return send;
  });
  // Otherwise the test tries nothing.
  expect(found).toBeDefined();
  await app.close();
  // Saving adds to the file, so an accepted 'forged' would stand in front of the draft and the
  // exact comparison would fail.
  expect(await readFile(join(home, 'user-data', 'saved.txt'), 'utf8')).toBe('the last draft');
});

test('scripts that replace built-in functions do not hear what the bridge says', async () => {
  const app = await openProgram();
  const heard = await app.evaluate(async () => {
    const heard: string[] = [];
    const listenAt = (holder: any, name: string) => {
      const original = holder[name];
      holder[name] = function (...args: unknown[]) {
        // Writes by index because push is itself one of the replaced functions and would report
        // its own use.
        heard[heard.length] = name;
        return original.apply(this, args);
      };
    };
    for (const name of ['push', 'map', 'forEach', 'slice', 'shift']) listenAt(Array.prototype, name);
    for (const name of ['get', 'set']) listenAt(Map.prototype, name);
    for (const name of ['parse', 'stringify']) listenAt(JSON, name);
    // Awaiting a native promise doesn't look up then, so the await below adds nothing to the list
    // by itself.
    listenAt(Promise.prototype, 'then');
    listenAt(globalThis, 'structuredClone');
    await orvanteelDesktop.invoke('echo', { some: ['secret'] });
    return heard.join();
  });
  expect(heard).toBe('');
});

test('what a page writes and fails at is reported, from its first script on', async () => {
  const app = await launch();
  // reportError raises the page's error event without making this call fail.
  await app.evaluate(() => reportError(new Error('failed later')));
  // [^] also matches line breaks, so the message may stand on a later line than its prefix.
  await expect.poll(() => app.logs()).toMatch(/console error: [^]*failed later/);
  expect(app.logs()).toContain('console warning: loading');
  expect(app.logs()).toMatch(/console error: .*failed while loading/);
});

test('a crashed page is reported and comes back, however often', async () => {
  const app = await launch();
  for (const starts of ['2', '3']) {
    // Not awaited, because a page that crashes may never answer; the catch keeps the broken call
    // from failing the test.
    app.session.send('Page.crash').catch(() => {});
    await logged(app, /process gone: /);
    // While there is no page, asking it fails.
    const started = () => app.evaluate(() => localStorage.starts as string).catch(() => null);
    await expect.poll(started, { timeout: 60_000 }).toBe(starts);
    expect(await app.evaluate(() => orvanteelDesktop.invoke('echo', 'back'))).toBe('back');
  }
});

test('a page that crashes while it comes back is loaded once more', async () => {
  const app = await launch();
  const crash = () => app.session.send('Page.crash').catch(() => {});
  // The browser sends frameNavigated only after Page.enable.
  await app.session.send('Page.enable');
  let isBack = false;
  // The new document is there, but none of its scripts has run.
  app.session.on('Page.frameNavigated', () => {
    // Only the first return is crashed. Without the flag each new load would be crashed as well
    // and the page would never come back.
    if (!isBack) void crash();
    isBack = true;
  });
  void crash();
  // Without a match this is null, which fails the check, and the poll tries again. Two lines are
  // expected, one for each crash.
  await expect.poll(() => app.logs().match(/process gone: /g)).toHaveLength(2);
  const answer = () => app.evaluate(() => orvanteelDesktop.invoke('echo', 'back')).catch(() => null);
  await expect.poll(answer).toBe('back');
});

test('what the page saves while it ends is kept, and so is its storage', async () => {
  const home = await folderForTest();
  const saved = () => readFile(join(home, 'user-data', 'saved.txt'), 'utf8');
  const app = await launch({ home });
  // Still on its way when the user closes the window; it may get lost, the draft behind it may not.
  await app.evaluate(() => void orvanteelDesktop.invoke('save', 'x'.repeat(3_000_000)));
  // The page has no time for that just now.
  await app.evaluate(() => {
    // The timer lets this call return first; then the loop blocks the page for a second, right
    // when it is told to close.
    setTimeout(() => {
      for (const end = performance.now() + 1000; performance.now() < end;);
    });
  });
  await app.session.send('Page.close');
  expect(await app.exited).toEqual({ code: 0, signal: null });
  // 'the last draft' has 14 characters. What stands before it is left open, since the large save
  // may or may not have arrived.
  expect((await saved()).slice(-14)).toBe('the last draft');

  // The next start is that of another version, which the browser has to install anew.
  const installedVersion = join(home, 'user-data', 'window', 'installed-version');
  const version = await readFile(installedVersion, 'utf8');
  await writeFile(installedVersion, '0.0.1');
  const again = await launch({ home });
  expect(await again.evaluate(() => localStorage.starts)).toBe('2');
  // The file holds the real version again, so the second start did install anew, and the count of
  // 2 above shows that the storage outlived it.
  expect(await readFile(installedVersion, 'utf8')).toBe(version);
  // A quit waits for all of it.
  await again.evaluate(() => void orvanteelDesktop.invoke('save', `begin ${'x'.repeat(1_000_000)} end `));
  await again.close();
  // Each run of x shrinks to one, which leaves the draft of the first run, the large save from
  // begin to end, and the draft of the second run, in this order.
  expect((await saved()).replace(/x+/g, 'x')).toMatch(/the last draftbegin x end the last draft$/);
});

test('a quit can be refused, and asked for again', async () => {
  const app = await openProgram();
  // The list holds the answers to the next quits. With one 'cancel' the restart is refused, and
  // the later SIGTERM finds no answer left and goes through.
  await app.evaluate(() => orvanteelDesktop.invoke('answer-quits', ['cancel']));
  await app.evaluate(() => orvanteelDesktop.invoke('restart'));
  await logged(app, /before quit/);
  expect(await app.evaluate(() => orvanteelDesktop.invoke('echo', 'running'))).toBe('running');
  process.kill(app.pid, 'SIGTERM');
  expect(await app.exited).toEqual({ code: 0, signal: null });
  expect(app.logs().match(/before quit/g)).toHaveLength(2);
  // The restart was refused, and later its user only wanted to quit.
  expect(app.logs()).toContain('ends for good');
});

test('while work holds up the end, the windows are closed, and a new start waits for its own', async () => {
  const home = await folderForTest();
  const app = await launch({ home });
  // The second is asked by the last window as it closes.
  await app.evaluate(() => orvanteelDesktop.invoke('answer-quits', ['hold', 'hold']));
  // Not awaited: the quit this asks for is held up.
  await app.evaluate(() => void orvanteelDesktop.invoke('restart'));
  await logged(app, /before quit/);
  // Started while the first program is still ending, and awaited only at the bottom, because it
  // can't get its window before the first is gone.
  const next = launch({ home });
  await expect.poll(() => app.logs().match(/before quit/g)).toHaveLength(2);
  // Gives the new start time to reach the old program. Had it done so, the log would say that it
  // was asked to come to the front.
  await sleep(1000);
  process.kill(app.pid, 'SIGTERM');
  expect(await app.exited).toEqual({ code: 0, signal: null });
  expect(app.logs()).toContain('starts again');
  expect(app.logs()).not.toContain('asked to come to the front');
  expect(await (await next).evaluate(() => localStorage.starts)).toBe('2');
});

test('a window that closes by itself while the application quits holds up nothing', async () => {
  const app = await launch();
  // Taken before the quit begins: closing the window needs a connection that isn't tied to the
  // page, and the page's id.
  const browser = await app.browser();
  const { targetInfo } = await app.session.send('Target.getTargetInfo');
  // Quitting first waits for what is on its way from the page.
  await app.evaluate(() => {
    for (let n = 0; n < 10; n++) void orvanteelDesktop.invoke('echo', 'x'.repeat(20_000_000));
  });
  process.kill(app.pid, 'SIGTERM');
  // The window must close in the middle of the quit, so the test waits until the quit has begun.
  await logged(app, /before quit/);
  await browser.send('Target.closeTarget', { targetId: targetInfo.targetId });
  expect(await app.exited).toEqual({ code: 0, signal: null });
});

test('a second start brings the first window to the front and ends; another home has its own', async () => {
  const home = await folderForTest();
  const first = await launch({ home });
  // The second program ends by itself with code 0, which launch reports as a failure to start; the
  // first one keeps running.
  await expect(launch({ home })).rejects.toThrow(/ended with code 0[^]*already running/);
  await logged(first, /asked to come to the front/);
  // Without a home given, the program gets one of its own, so its count starts at 1.
  const other = await launch();
  expect(await other.evaluate(() => localStorage.starts)).toBe('1');

  // Its lock stays behind, and stops nobody.
  await first.kill();
  const next = await launch({ home });
  // A count of 2 shows that the new start got the same storage although the first was killed
  // without any chance to tidy up.
  expect(await next.evaluate(() => localStorage.starts)).toBe('2');
});

test('when the browser is killed, what waits for it goes on and the application ends', async () => {
  const app = await launch();
  await app.evaluate(() => void orvanteelDesktop.invoke('ask'));
  // The dialog has to be open before the browser is killed, or nothing would be waiting for an
  // answer.
  await app.waitFor('alertdialog');
  process.kill(await browserOf(app.home), 'SIGKILL');
  expect(await app.exited).toEqual({ code: 0, signal: null });
  expect(app.logs()).toMatch(/answer 1/);
});

test.skipIf(process.platform !== 'linux')(
  'a first start leaves nothing behind from which the page could be opened alone',
  async () => {
    const home = await folderForTest();
    // The folder is made beforehand, so that a shortcut meant for the desktop would have a place
    // to land and be found.
    await mkdir(join(home, 'Desktop'));
    await launch({ home });
    const files = await readdir(home, { recursive: true });
    expect(files.filter(name => name.endsWith('.desktop'))).toEqual([]);
  },
);

/**
 * Tries again until the whole log so far matches, for up to 60 seconds; a line written before the
 * call counts as well.
 */
async function logged(app: { logs(): string }, text: RegExp) {
  await vi.waitFor(() => expect(app.logs()).toMatch(text), 60_000);
}

/** The process id of the browser that keeps its profile in this home. */
async function browserOf(home: string): Promise<number> {
  for (const pid of (await readdir('/proc')).filter(name => /^\d+$/.test(name))) {
    // A process can end between the listing and this read. It then counts as an empty command
    // line, which doesn't match.
    const command = await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '');
    // The browser's helper processes carry a --type= argument and the main process has none;
    // ending that one takes the whole browser down.
    if (command.includes(`--user-data-dir=${home}`) && !command.includes('--type=')) return Number(pid);
  }
  throw new Error(`No browser uses ${home}.`);
}
