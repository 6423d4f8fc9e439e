/*
 * Starts the application under unfavourable conditions and checks that a window still opens, or
 * that the start fails with a message that gives the reason. Where a browser has to behave in a
 * special way, a shell script takes its place, and most of these scripts hand over to the real
 * browser with `exec`. Tests about a second start pass the same home twice, since what the first
 * start left there is what the second has to deal with. A refused start appears as a rejection of
 * `appForTest`, whose text is matched for the exit code and the printed output.
 */
import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { findChromium } from '../../src/platform/browser/findChromium.ts';
import { MANIFEST_ID } from '../../src/platform/browser/pageAddress.ts';
import { appForTest } from '../appForTest.ts';
import type { RunningApp } from '../driver.ts';
import { folderForTest } from '../folderForTest.ts';

// Each `harm` must resolve after its application has ended, because the next start in the same
// home follows at once and would otherwise meet a window that is still open.
test.each<[what: string, harm: (app: RunningApp) => Promise<unknown>]>([
  [
    'its user has uninstalled it in the title bar',
    async app => {
      await (await app.browser()).send('PWA.uninstall', { manifestId: MANIFEST_ID });
      // Its window has closed with it.
      await app.exited;
    },
  ],
  [
    'it was killed, and the computer has another name since',
    async app => {
      await app.kill();
      await app.close();
      // Chromium's lock is a symbolic link whose target joins host name and process id, so this
      // one speaks of process 4711 on another computer. The old link has to go first, as `symlink`
      // fails on a path that exists; `force` covers the case that none was left.
      const lock = join(app.home, 'user-data', 'window', 'SingletonLock');
      await rm(lock, { force: true });
      await symlink('former-name-4711', lock);
    },
  ],
])('the window opens again after %s', async (_what, harm) => {
  const home = await folderForTest();
  await harm(await appForTest({ home }));
  const again = await appForTest({ home });
  await again.waitFor('button', 'New Agent');
});

/** A program that starts the browser, with `$@` for its arguments. */
async function browserStartedBy(script: string) {
  const browser = join(await folderForTest(), 'browser');
  await writeFile(browser, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return { ORVANTEEL_CHROMIUM: browser };
}

/** Debian's browser reads its policies there; one that this process alone sees takes the right to mount folders. */
const canSetPolicies = existsSync('/etc/chromium') && spawnSync('unshare', ['-m', 'true']).status === 0;

test.skipIf(!canSetPolicies)('a policy that came after the first start is named', async () => {
  const home = await folderForTest();
  await (await appForTest({ home })).close();
  for (const policy of ['{"URLBlocklist":["*"]}', '{"DeveloperToolsAvailability":2}']) {
    // The tmpfs hides the real /etc/chromium inside the new mount namespace alone. The policy
    // follows the inner script as its first argument and so becomes `$0`, which leaves `$@` to the
    // browser's own arguments.
    const browser = await browserStartedBy(`exec unshare -m sh -c '
      mount -t tmpfs none /etc/chromium && mkdir -p /etc/chromium/policies/managed &&
      echo "$0" > /etc/chromium/policies/managed/test.json && exec ${findChromium()} "$@"' '${policy}' "$@"`);
    // Without the driver, which would take the browser's error for the page.
    const env = { ...browser, ORVANTEEL_DRIVER: undefined };
    await expect(appForTest({ home, env })).rejects.toThrow(
      /code 1\. It printed:\nA policy on this computer/,
    );
  }
});

test.skipIf(process.platform === 'win32')('on a small screen all of the window can be seen', async () => {
  // The last flag counts.
  const env = await browserStartedBy(`exec '${findChromium()}' "$@" '--screen-info={1366x700}'`);
  const app = await appForTest({ env });
  // Position and size count together: at `screenX` 10 a width of 1356 just fits into 1366, and
  // 1357 does not.
  await app.waitUntil(
    () => screenX >= 0 && screenY >= 0 && screenX + outerWidth <= 1366 && screenY + outerHeight <= 700,
  );
  // Without lower bounds a tiny window would pass the check above.
  expect(await app.evaluate(() => [outerWidth > 1300, outerHeight > 650])).toEqual([true, true]);
});

test('a start that can show no window of its own says why', async () => {
  const home = await folderForTest();
  await appForTest({ home });
  // The first application is left running on purpose. Being refused for that reason ends with code
  // 0, unlike the unusable data folder below, which ends with code 1.
  await expect(appForTest({ home })).rejects.toThrow(
    /code 0[^]*The window of Orvanteel is open already\.\n$/,
  );

  // No folder can be made where a plain file already is, whatever rights the user has.
  const unusable = join(home, 'file');
  await writeFile(unusable, '');
  const env = { ORVANTEEL_DESKTOP_USER_DATA_DIR: unusable };
  await expect(appForTest({ env })).rejects.toThrow(/code 1[^]*cannot use its data folder.*file'\n$/);

  // Everything from here on runs on Linux alone. /proc accepts no new folders, even from root, and
  // the message has to name `settings`, the first part of the path that is missing, rather than
  // `orvanteel`.
  if (process.platform !== 'linux') return;
  const unmakeable = { ORVANTEEL_DESKTOP_USER_DATA_DIR: '/proc/settings/orvanteel' };
  await expect(appForTest({ env: unmakeable })).rejects.toThrow(/cannot use its data folder.*settings'\n$/);

  const noDisplay = { DISPLAY: undefined, WAYLAND_DISPLAY: undefined };
  await expect(appForTest({ display: true, env: noDisplay })).rejects.toThrow(
    /code 1\. It printed:\nOrvanteel needs a display for its window, .*\n$/,
  );
});

test('the window opens where the folder for temporary files is missing', async () => {
  const app = await appForTest({ env: { TMPDIR: join(await folderForTest(), 'missing') } });
  await app.waitFor('button', 'New Agent');
});

test('without a service the window names the missing setting, also to those who sign in', async () => {
  const app = await appForTest({ env: { ORVANTEEL_BACKEND_URL: undefined } });
  const notice = /no service to talk to\. Set ORVANTEEL_BACKEND_URL/;
  await expect.poll(() => app.text('alert')).toMatch(notice);
  // The notice has to be gone before signing in, or the poll below would be met by the old one.
  await app.click('button', 'Dismiss error');
  await app.click('button', 'Sign in');
  await app.click('menuitem', 'Sign in');
  await expect.poll(() => app.text('alert')).toMatch(notice);
  // The service knows where that is.
  await app.click('menuitem', 'Help');
  await app.click('menuitem', 'Documentation');
  await expect.poll(() => app.text('alert')).toContain('Could not open the documentation.');
});

test.skipIf(process.platform === 'win32')('a browser that does not start gives way to the next', async () => {
  const folder = await folderForTest();
  await writeFile(join(folder, 'chromium'), '#!/bin/sh\necho no access to hidden folders >&2; exit 1\n', {
    mode: 0o755,
  });
  // The failing `chromium` comes first in PATH, and the rest stays so that browsers further along
  // can still be found.
  const app = await appForTest({
    env: { ORVANTEEL_CHROMIUM: undefined, PATH: `${folder}:${process.env.PATH}` },
  });
  await app.waitFor('button', 'New Agent');
  expect(app.logs()).toContain('chromium does not start. What it wrote: no access to hidden folders');
});

test.skipIf(process.platform !== 'linux')('a snap keeps the profile where it may write', async () => {
  const folder = await folderForTest();
  const refuse = 'echo "Permission denied" >&2; exit 1';
  // Imitates a snap's confinement: `$*` joins the arguments into one string, and the browser
  // starts if a profile below the snap's own folder occurs in it. `exec` does not return, so the
  // refusal after it is reached when the pattern did not match.
  const start = `case "$*" in *"--user-data-dir=$HOME/snap/chromium/common/"*) exec '${findChromium()}' "$@";; esac`;
  await writeFile(join(folder, 'snap'), `#!/bin/sh\n${start}\n${refuse}\n`, { mode: 0o755 });
  // As the commands of all snaps are.
  await symlink(join(folder, 'snap'), join(folder, 'chromium'));
  const launch = () =>
    appForTest({ home: join(folder, 'home'), env: { ORVANTEEL_CHROMIUM: join(folder, 'chromium') } });
  const app = await launch();
  // localStorage lives in the profile, so finding the value after a restart shows that both starts
  // used the same one.
  await app.evaluate('localStorage.kept = "yes"');
  await app.close();
  expect(await (await launch()).evaluate('localStorage.kept')).toBe('yes');
});

test('when nobody takes its output any more, a warning does not keep it from ending', async () => {
  const app = await appForTest();
  // Has to happen before the browser ends, so that the warning about it meets a closed output.
  app.closeOutput();
  // Which is reported first.
  const browserEnds = app.browser().then(browser => browser.send('Browser.crash'));
  // The crash may cut the connection before the command is answered. That rejection is expected,
  // and left unhandled it would fail the run.
  browserEnds.catch(() => {});
  // A null signal means that the process ended by itself and was not killed, by SIGPIPE for
  // example.
  expect((await app.exited).signal).toBeNull();
});
