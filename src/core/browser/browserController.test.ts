/*
 * Drives a real BrowserController through both of its sides, with invented pages and an invented
 * window in place of the platform's. openGuest builds a page whose events the test fires by hand,
 * and openWindow plays the window's part: it claims commands, changes its tabs and tells of them
 * through sync. Tests open the guests first and then show them, because only a sync gives a page
 * its conversation. Tool calls go through run for conversation "a", and failures come back as
 * rejections carrying the text for the agent.
 */
import { setImmediate as turn } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { BrowserCommand, BrowserControlState, BrowserTabSync } from '../../protocol/browser/browser.ts';
import type { GuestPage } from '../../protocol/browser/guestPage.ts';
import { BrowserController } from './browserController.ts';

type Events = 'NavigationStart' | 'UserInput' | 'Destroyed' | 'Console' | 'LoadFailed';

/** A page of the window that does what the test says. */
function openGuest(browser: BrowserController, id: number) {
  const listeners = new Map<string, Set<(event?: any) => void>>();
  // Tests replace answer to make the debugger reply, hang or throw; sent keeps only the names of
  // the methods, in order.
  const session = { attached: false, sent: [] as string[], answer: (_method: string): unknown => ({}) };
  const on = (name: string) => (fn: (event?: any) => void) => {
    const own = listeners.get(name) ?? new Set();
    listeners.set(name, own.add(fn));
    return () => own.delete(fn);
  };
  // The set is copied first, so a listener added while an event is being told doesn't hear of that
  // same event.
  const tell = (name: Events | 'Detach' | 'LoadFinished', event?: unknown) =>
    [...(listeners.get(name) ?? [])].forEach(fn => fn(event));
  const page = {
    id,
    destroyed: false,
    url: () => 'http://site.test/',
    title: () => 'Site',
    loadingMainFrame: () => false,
    leavingDocument: () => false,
    posted: () => false,
    dialog: () => null,
    load: vi.fn(async (_url: string) => {}),
    reload: vi.fn(() => tell('LoadFinished')),
    stop: vi.fn(),
    seemFocused: vi.fn(),
    debugger: {
      attached: () => session.attached,
      attach: () => void (session.attached = true),
      // Listeners hear of the detach before this call returns, so the code under test has to cope
      // with that order.
      detach: () => {
        session.attached = false;
        tell('Detach');
      },
      // The method is noted before it is answered, so one that hangs or throws still shows in
      // sent. Being async turns a throw into a rejection.
      send: async (method: string) => {
        session.sent.push(method);
        return session.answer(method);
      },
      onDetach: on('Detach'),
      onMessage: on('Message'),
    },
    ...Object.fromEntries(
      [
        'NavigationStart',
        'UserInput',
        'Destroyed',
        'Console',
        'LoadFailed',
        'LoadFinished',
        'LoadStopped',
        'Dialog',
        'DownloadRefused',
      ].map(name => [`on${name}`, on(name)]),
    ),
  };
  // The controller subscribes here; an event told before this would reach nobody.
  browser.attach(page as unknown as GuestPage);
  const destroy = () => {
    // Set before the event, so whoever looks at the page while handling it already finds it
    // destroyed.
    page.destroyed = true;
    tell('Destroyed');
  };
  return { page, session, tell, destroy };
}

/** A window whose page carries out what it is asked to, unless `carriesOut` says otherwise. */
function openWindow({ carriesOut = (_command: BrowserCommand): boolean => true } = {}) {
  const states: BrowserControlState[] = [];
  const commands: BrowserCommand[] = [];
  let tabs: BrowserTabSync[] = [];
  let activeTabId = '';
  // Tells the controller the tabs as they stand now. This is the only way in which the effect of a
  // command becomes visible to it.
  const tell = (sessionId = 'a') => browser.sync({ sessionId, visible: true, activeTabId, tabs });
  const browser = new BrowserController({
    publish: state => states.push(state),
    readActionScript: () => '',
    send: command => {
      commands.push(command);
      // The command is carried out only after send has returned, as it would be by a page that
      // gets it as a message.
      queueMicrotask(() => {
        // A command that can't be claimed changes nothing. With carriesOut returning false it
        // isn't claimed at all, which leaves the claiming to the test.
        if (!carriesOut(command) || !browser.claim(command.requestId, command.sessionId)) return;
        if (command.action === 'select') activeTabId = command.tabId;
        if (command.action === 'close') tabs = tabs.filter(({ id }) => id !== command.tabId);
        tell();
      });
    },
  });
  // The number is both the guest's id and the end of the tab's id, so show(1) belongs to
  // openGuest(browser, 1).
  const show = (...ids: number[]) => {
    tabs = ids.map(id => ({ id: `browser:${id}`, webContentsId: id, isolatedSession: false }));
    tell();
  };
  // Without a signal of its own a call gets one that nobody aborts. The answer is the JSON in the
  // first piece of content.
  const call = async (tool: string, args = {}, signal = new AbortController().signal) => {
    const { content } = await browser.run('a', tool, args, signal);
    return JSON.parse((content[0] as { text: string }).text);
  };
  return { browser, states, commands, show, tell, call };
}

const TAKEN_OVER = 'The user took over the browser. Wait for a new user request before using browser tools.';

test('the user takes over by touching the page that the agent holds, until the next run', async () => {
  const { browser, show, call } = openWindow();
  const [held, other] = [openGuest(browser, 1), openGuest(browser, 2)];
  show(1, 2);
  browser.control.begin('a');
  // The agent neither holds a tab nor runs anything yet, so this input takes nothing over and the
  // lock below still succeeds.
  held.tell('UserInput', 'keyboard');
  await call('browser_lock', { action: 'acquire', viewId: 'browser:1' });
  await expect(call('browser_lock', { action: 'acquire', viewId: 'browser:2' })).rejects.toThrow(
    'This operation targets a different tab than the browser control lock. Release the lock first.',
  );
  // Any failure gives up the tab.
  expect(browser.control.state('a')).toEqual({ sessionId: 'a', active: false, blocked: false });

  await call('browser_lock', { action: 'acquire', viewId: 'browser:1' });
  // Neither of these counts: the first touches a page that isn't held, the second is of a kind
  // that is ignored even on the held page.
  other.tell('UserInput', 'keyboard');
  held.tell('UserInput', 'other');
  expect(browser.control.state('a')).toMatchObject({ viewId: 'browser:1', blocked: false });
  held.session.answer = () => new Promise(() => {});
  const reading = call('browser_snapshot');
  // Waits until the snapshot really hangs in the debugger, so that the input below interrupts an
  // operation under way.
  await vi.waitFor(() => expect(held.session.sent).toEqual(['Accessibility.getFullAXTree']));
  held.tell('UserInput', 'mouseDown');
  await expect(reading).rejects.toThrow('The user took over the browser.');
  expect(held.session.attached).toBe(false);
  // The block outlasts the operation: it applies even to listing the tabs, which touches no page.
  await expect(call('browser_tabs', { action: 'list' })).rejects.toThrow(TAKEN_OVER);

  // Ending alone would also drop the block, as the state is deleted; begin sets it to not blocked
  // in any case.
  browser.control.end('a');
  browser.control.begin('a');
  expect((await call('browser_tabs', { action: 'list' })).tabs).toHaveLength(2);
});

test('a command counts as done when the page tells of its effect, and is claimed once', async () => {
  const { browser, commands, show, tell, call } = openWindow({ carriesOut: () => false });
  openGuest(browser, 1);
  show(1);
  const stop = new AbortController();
  const done = vi.fn();
  const selecting = call('browser_tabs', { action: 'select', index: 0 }, stop.signal);
  selecting.then(done, () => {});
  await vi.waitFor(() => expect(commands).toHaveLength(1));
  const [{ requestId }] = commands;
  // The select still waits for its effect, so a second call of the same conversation is turned
  // away and not queued.
  await expect(call('browser_tabs', { action: 'list' })).rejects.toThrow(
    'Another browser operation is in progress. Retry after it finishes.',
  );
  // The claim from another conversation fails without using the request up, so the right one still
  // succeeds, and only once.
  expect(browser.claim(requestId, 'b')).toBe(false);
  expect([browser.claim(requestId, 'a'), browser.claim(requestId, 'a')]).toEqual([true, false]);
  // The tab isn't the active one yet.
  tell();
  // Gives waiting promises a turn to settle, so that done would have been called by now if the
  // sync had counted as success.
  await turn();
  expect(done).not.toHaveBeenCalled();
  stop.abort(new Error('Browser session ended.'));
  await expect(selecting).rejects.toThrow('Browser session ended.');
});

test('a page that crashes or is closed by the user stops the agent; one that the agent closes does not', async () => {
  const { browser, show, call } = openWindow();
  const [first, second] = [openGuest(browser, 1), openGuest(browser, 2)];
  first.session.answer = () => new Promise(() => {});
  show(1, 2);
  await call('browser_lock', { action: 'acquire', viewId: 'browser:1' });
  const reading = call('browser_snapshot');
  await vi.waitFor(() => expect(first.session.sent).toHaveLength(1));
  // The tab is still in the workbench after this, only its guest is gone. That is why the next
  // snapshot finds the tab "not ready" instead of not found.
  first.destroy();
  await expect(reading).rejects.toThrow(
    'The browser tab closed or crashed. Inspect the tab before retrying.',
  );
  expect(browser.control.state('a').viewId).toBeUndefined();
  await expect(call('browser_snapshot')).rejects.toThrow(
    'Browser tab is not ready. Inspect the tab before retrying.',
  );
  show(2);

  second.session.answer = () => new Promise(() => {});
  const readingSecond = call('browser_snapshot');
  await vi.waitFor(() => expect(second.session.sent).toHaveLength(1));
  // The tab vanishes from the window's list without the agent having asked for it, so the running
  // read ends with cancel's default reason.
  show();
  await expect(readingSecond).rejects.toThrow('Browser operation stopped.');

  openGuest(browser, 3);
  show(3);
  // Here the tab vanishes because of the agent's own command, so the sync must not cancel the call
  // that is waiting for just that.
  expect(await call('browser_tabs', { action: 'close' })).toEqual({ tabs: [] });
});

test('an action that is cut off by another document says so', async () => {
  const { browser, show, call } = openWindow();
  const { session, tell } = openGuest(browser, 1);
  // The navigation is told before the failure, so the error's own words give way to the advice to
  // take a fresh snapshot.
  session.answer = () => {
    tell('NavigationStart', { mainFrame: true });
    throw new Error('Frame is detached.');
  };
  show(1);
  await call('browser_lock', { action: 'acquire' });
  await expect(call('browser_scroll', { direction: 'down' })).rejects.toThrow(
    'The page changed during the action. Take a fresh snapshot.',
  );
});

test('another conversation reaches neither the tabs nor the pages of the open one', async () => {
  const { browser, show } = openWindow();
  openGuest(browser, 1);
  show(1);
  const tabs = [{ id: 'browser:1', webContentsId: 1 }];
  const sync = (changes: object) => () =>
    browser.sync({ sessionId: 'a', visible: true, activeTabId: '', tabs, ...changes });
  // The guest got its owner "a" from show(1), and no other conversation can claim it afterwards.
  expect(sync({ sessionId: 'b' })).toThrow('Browser guest does not belong to this conversation.');
  expect(sync({ tabs: [...tabs, ...tabs] })).toThrow('Invalid browser tab identity.');
  expect(sync({ tabs: [{ id: 'files:1' }] })).toThrow('Invalid browser tab identity.');
  // The number of tabs is checked before their identities, so thirteen equal ids fail for being
  // too many and not for being repeated.
  expect(sync({ tabs: Array(13).fill({ id: 'browser:1' }) })).toThrow('Invalid browser workbench state.');
  // What was wrong has changed nothing.
  expect(browser.list()).toMatchObject([{ viewId: 'browser:1', title: 'Site' }]);
  // A signal made from no sources never aborts, so the refusal can only come from the session
  // check.
  await expect(browser.run('b', 'browser_tabs', { action: 'list' }, AbortSignal.any([]))).rejects.toThrow(
    'Open this conversation in Orvanteel before using its browser. Inactive conversations cannot control other tabs.',
  );
});

test('going to an address loads it, unless the page shows it already', async () => {
  const { browser, show, call } = openWindow();
  const { page } = openGuest(browser, 1);
  show(1);
  const shown = page.url();
  const url = 'http://site.test/other';
  // Gives two things: whether the answer points to Page.reload, and how often load has been called
  // so far, failed loads included.
  const go = async (url: string) => {
    const { notice } = await call('browser_navigate', { url });
    return [notice?.includes('Page.reload') ?? false, page.load.mock.calls.length];
  };
  expect(await go(shown)).toEqual([true, 0]);
  page.load.mockRejectedValueOnce(new Error('ERR_CONNECTION_REFUSED'));
  await expect(go(url)).rejects.toThrow('ERR_CONNECTION_REFUSED');
  // It calls itself by the address that failed.
  page.url = () => url;
  // The page's address equals the wanted one, but its load failed, so it is loaded again: the
  // failed call was the first, this is the second. After it succeeds, the same address counts as
  // shown.
  expect(await go(url)).toEqual([false, 2]);
  expect(await go(url)).toEqual([true, 2]);
  // Its form must not be sent again.
  page.posted = () => true;
  expect(await go(url)).toEqual([false, 3]);
  page.posted = () => false;
  // It is on its way elsewhere.
  page.leavingDocument = () => true;
  expect(await go(url)).toEqual([false, 4]);
  expect(page.reload).not.toHaveBeenCalled();
});

test('reloading what answers a form is left to the user, and holds up no agent', async () => {
  const { browser, show, call } = openWindow();
  const { page } = openGuest(browser, 1);
  show(1);
  page.posted = () => true;
  // The page never tells that it has finished loading, so the call must come back without waiting
  // for that.
  page.reload.mockImplementation(() => {});
  await call('browser_lock', { action: 'acquire' });
  const answer = await call('browser_cdp', { action: 'command', method: 'Page.reload' });
  expect(answer).toMatchObject({ reloaded: false, notice: expect.stringContaining('The user is asked') });
  expect(page.reload).toHaveBeenCalledOnce();
});

test('a page that never ends loading is read as far as it has come, and its load is waited for once', async () => {
  // The performance clock is faked along with the timers, because the moment a page left its
  // document is taken from it and would otherwise not move with the timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const { browser, show, call } = openWindow();
  const { page, session, tell } = openGuest(browser, 1);
  show(1);
  page.loadingMainFrame = () => true;
  session.answer = () => ({ nodes: [{ nodeId: '1', role: { value: 'button' } }] });
  tell('NavigationStart', { mainFrame: true });
  const reading = call('browser_snapshot');
  // After 9900 ms the debugger has been sent nothing, and at 10,100 ms the snapshot is taken all
  // the same, with a notice that the page is still loading.
  await vi.advanceTimersByTimeAsync(9900);
  expect(session.sent).toEqual([]);
  await vi.advanceTimersByTimeAsync(200);
  expect((await reading).notice).toMatch(/The page is still loading; a later snapshot may show more\.$/);
  const again = call('browser_snapshot');
  // One millisecond is enough, as the waiting is not done again for the same load.
  await vi.advanceTimersByTimeAsync(1);
  expect(await again).toMatchObject({ snapshot: 'button ""' });
});

test('the console of a page is kept while its conversation is open, the latest 50 messages', async () => {
  const { browser, show, call } = openWindow();
  const { tell } = openGuest(browser, 1);
  // The guest has no owner before show, so this message is neither kept nor counted as dropped.
  tell('Console', { level: 'info', message: 'before anybody knew whose it is' });
  show(1);
  await call('browser_lock', { action: 'acquire' });
  // Messages 1 to 9 are 1002 characters long and are cut to 1000. The 51st pushes out the first,
  // which leaves 50 entries beginning with "2 x" and a dropped count of 1.
  for (let n = 1; n <= 51; n++) tell('Console', { level: 'info', message: `${n} ${'x'.repeat(1000)}` });
  const read = () => call('browser_cdp', { action: 'read_console' });
  const { entries, dropped } = await read();
  expect([entries.length, dropped, entries[0].message.slice(0, 3), entries[0].message.length]).toEqual([
    50,
    1,
    '2 x',
    1000,
  ]);
  // A new document empties the console, so only the failed load that follows it is left.
  tell('NavigationStart', { mainFrame: true });
  tell('LoadFailed', { code: -105, description: 'ERR_NAME_NOT_RESOLVED', url: '', mainFrame: false });
  expect((await read()).entries).toMatchObject([
    { level: 'load-error', message: 'Subframe: -105 ERR_NAME_NOT_RESOLVED' },
  ]);
});

test('a call that takes too long ends, and so does all that waits when the window closes', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { browser, show, call } = openWindow({ carriesOut: () => false });
  openGuest(browser, 1);
  show(1);
  // The expectation is set up before the time moves; otherwise the rejection would arrive with
  // nobody handling it.
  const late = expect(call('browser_snapshot')).rejects.toThrow(
    'Browser operation timed out. Inspect the tab before retrying.',
  );
  await vi.advanceTimersByTimeAsync(20_000);
  await late;
  const closed = expect(call('browser_snapshot')).rejects.toThrow('Browser closed.');
  // Lets the call get as far as registering its operation. Had the window closed before that, it
  // would fail on the session check, with another text.
  await vi.advanceTimersByTimeAsync(0);
  browser.dispose();
  await closed;
});

test("a page whose debugger somebody else has is left alone, and one that hangs doesn't hold up the clean-up", async () => {
  const { browser, show, call } = openWindow();
  const { session } = openGuest(browser, 1);
  show(1);
  session.attached = true;
  await expect(call('browser_snapshot')).rejects.toThrow(
    'Close DevTools for this tab before using the browser debugger.',
  );
  // The failed call cleans up after itself, but it may not detach a debugger that it didn't
  // attach.
  expect(session.attached).toBe(true);

  session.attached = false;
  await call('browser_lock', { action: 'acquire' });
  await call('browser_cdp', { action: 'command', method: 'Emulation.setEmulatedMedia', media: 'print' });
  // What lasts needs the debugger.
  expect(session.attached).toBe(true);
  // From here on every debugger command hangs, yet the release has to answer and the debugger has
  // to be off by then.
  session.answer = () => new Promise(() => {});
  expect(await call('browser_lock', { action: 'release' })).toEqual({ locked: false });
  expect(session.attached).toBe(false);
});
