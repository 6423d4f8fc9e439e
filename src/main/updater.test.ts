/*
 * Drives DesktopUpdater against a platform made of mocks. startUpdater builds the platform and
 * starts the updater; the tests then move the fake clock or call check and install, and look at
 * the statuses pushed to the page, the dialogs and the calls that reached the update facility.
 * Outcomes are used up in order, so a test lists one for each check that gets as far as the feed.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Platform, UpdateFacility } from '../platform/platform.ts';
import { DesktopUpdater } from './updater.ts';

type Outcome = 'none' | 'downloaded' | 'error';

// start sets the timers of the updater, so the fake clock has to be there first; otherwise the
// waits of 30 seconds and 4 hours would be real.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** An updater whose feed gives these answers, one a check. */
async function startUpdater({
  outcomes = [] as Outcome[],
  packaged = true,
  version = '1.2.0',
  os = 'win32',
}) {
  // Holds one listener for each event; a second `on` for the same event would replace the first.
  const listeners: Record<string, (detail: object) => void> = {};
  const facility = {
    configure: vi.fn(),
    quitAndInstall: vi.fn(),
    on: (event: string, fn: (detail: object) => void) => (listeners[event] = fn),
    check: vi.fn(async () => {
      listeners.checking!({});
      // A check beyond the list gets undefined, and calling a listener of that name throws. The
      // updater swallows this and stays at 'checking', so a missing outcome shows only in the
      // statuses.
      const outcome = outcomes.shift()!;
      if (outcome === 'downloaded') listeners.available!({ version: '1.3.0' });
      // Outcomes are named like the events that report them. One detail serves all, as each
      // listener takes just the field it needs.
      listeners[outcome]!({ version: '1.3.0', error: 'offline' });
      // A failure arrives twice, as an event and as a rejection; the updater reports the first and
      // swallows the second.
      if (outcome === 'error') throw new Error('offline');
      return null;
    }),
  };
  const message = vi.fn(async () => 0);
  const pushed: string[] = [];
  const platform = {
    app: { packaged, version },
    dialogs: { message },
    updater: facility as unknown as UpdateFacility,
    windows: () => [{ page: { send: (_: string, state: { status: string }) => pushed.push(state.status) } }],
  } as unknown as Platform;
  const prepareRestart = vi.fn(async () => true);
  const updater = new DesktopUpdater(platform, prepareRestart, {
    os: os as NodeJS.Platform,
    feedUrl: 'https://feed.test/',
  });
  await updater.start();
  return { updater, facility, message, pushed, prepareRestart };
}

test.each([{ packaged: false }, { os: 'linux' }])('never looks for updates with %o', async surroundings => {
  const { updater, facility, pushed } = await startUpdater(surroundings);
  await updater.check(true);
  // Five hours would cover both the first check after 30 seconds and the repeated one after 4
  // hours.
  await vi.advanceTimersByTimeAsync(5 * 60 * 60 * 1000);
  expect(pushed).toEqual(['disabled']);
  expect(facility.check).not.toHaveBeenCalled();
});

test.each([
  ['1.2.0', 'latest', false],
  ['1.2.0-beta.3', 'beta', true],
])('version %s follows the channel "%s"', async (version, channel, prerelease) => {
  const { facility } = await startUpdater({ version });
  // The feed address ends with a slash that start strips, so the folder must not contain a double
  // one.
  const folder = `https://feed.test/production/updates/win/${process.arch}/`;
  expect(facility.configure).toHaveBeenCalledWith(expect.objectContaining({ folder, channel, prerelease }));
});

test('tells the outcome of a check only to a user who asked for it', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const outcomes: Outcome[] = ['none', 'error', 'none', 'error'];
  const { updater, facility, message, pushed } = await startUpdater({ outcomes });
  await vi.advanceTimersByTimeAsync(30_000);
  // The interval counts from the start, so it fires once in this span, at 4 hours; the next would
  // come at 8.
  await vi.advanceTimersByTimeAsync(4 * 60 * 60 * 1000);
  expect(facility.check).toHaveBeenCalledTimes(2);
  expect(message).not.toHaveBeenCalled();

  await updater.check(true);
  expect(message).toHaveBeenLastCalledWith({
    type: 'info',
    message: 'You’re up to date.',
    detail: 'Orvanteel 1.2.0',
  });
  await updater.check(true);
  expect(message).toHaveBeenLastCalledWith(
    expect.objectContaining({ type: 'error', message: 'Could not update Orvanteel.' }),
  );
  expect(message).toHaveBeenCalledTimes(2);
  // The first 'idle' comes from start, then each of the four checks adds 'checking' and its
  // result.
  expect(pushed.join()).toBe('idle,checking,idle,checking,error,checking,idle,checking,error');
});

test('asks once before it restarts with an update, and keeps the update when the user declines', async () => {
  const { updater, facility, prepareRestart } = await startUpdater({ outcomes: ['downloaded'] });
  await updater.check();
  expect(updater.getState()).toEqual({ status: 'ready', version: '1.3.0' });

  prepareRestart.mockResolvedValueOnce(false);
  await updater.check(true);
  expect(facility.quitAndInstall).not.toHaveBeenCalled();
  expect(updater.getState().status).toBe('ready');

  // The second call finds an installation under way and returns. With the refusal before, that
  // makes two questions in all.
  await Promise.all([updater.install(), updater.install()]);
  expect(prepareRestart).toHaveBeenCalledTimes(2);
  expect(facility.quitAndInstall).toHaveBeenCalledOnce();
  // The manual check above found the update ready and went to install instead of asking the feed
  // again.
  expect(facility.check).toHaveBeenCalledOnce();
});
