/*
 * Two comparisons of what a start costs: the application up to its first contentful paint against
 * headless Chromium with a blank page, and reading the login shell's environment against merely
 * running Node.js in such a shell. Installing the package happens before the clock starts. The
 * Chromium yardstick speaks the DevTools protocol over pipes and stops its clock after drawn
 * frames.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { userInfo } from 'node:os';
import type { Readable, Writable } from 'node:stream';
import { readShellEnvironment } from '../../src/main/shellEnvironment.ts';
import { Connection } from '../../src/platform/browser/connection.ts';
import { findChromium } from '../../src/platform/browser/findChromium.ts';
import { compare } from '../bench.ts';
import { launchApp } from '../driver.ts';
import { createScratchHome } from '../driver/scratchHome.ts';
import { installPackage } from '../installedPackage.ts';

/**
 * launchApp deletes only homes that it made itself, so this one keeps its profile from round to
 * round.
 */
const ourHome = await createScratchHome();
const bareHome = await createScratchHome();
let installed: Awaited<ReturnType<typeof installPackage>> | undefined;

compare({
  name: 'start to a usable window',
  yardstickName: 'a blank Chromium window',
  aim: 1.3,
  ours: async () => {
    installed ??= await installPackage();
    const start = performance.timeOrigin + performance.now();
    // What the user's own shell takes comes first, and is measured apart.
    const app = await launchApp({ home: ourHome, installed: installed.command, env: { SHELL: '/bin/true' } });
    // This callback runs in the page, whose clock starts at another moment than ours. With
    // timeOrigin added on both sides the two times can be subtracted.
    const end = await app.waitUntil(() => {
      const [paint] = performance.getEntriesByName('first-contentful-paint');
      return paint && performance.timeOrigin + paint.startTime;
    });
    await app.close();
    return end! - start;
  },
  yardstick: async () => {
    const start = performance.now();
    const chromium = spawn(
      findChromium(),
      [
        '--remote-debugging-pipe',
        `--user-data-dir=${bareHome}`,
        '--headless=new',
        '--no-first-run',
        '--no-default-browser-check',
        '--disable-background-networking',
        '--disable-component-update',
        '--disable-sync',
        ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
        'about:blank',
      ],
      { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] },
    );
    // Chromium reads commands from descriptor 3 and writes its answers to 4, hence the last two
    // pipes above.
    const connection = new Connection(chromium.stdio[3] as Writable, chromium.stdio[4] as Readable);
    const { browser } = connection;
    const targetId = await new Promise<string>(resolve => {
      browser.on('Target.targetCreated', ({ targetInfo }) => {
        if (targetInfo.type === 'page') resolve(targetInfo.targetId);
      });
      // Pages that are open already are reported in response to this, so the listener has to be
      // there first.
      void browser.send('Target.setDiscoverTargets', { discover: true });
    });
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
    // Ours counts once it can be seen, so this one does as well.
    await connection.session(sessionId).send('Runtime.evaluate', {
      expression: 'new Promise(drawn => requestAnimationFrame(() => requestAnimationFrame(drawn)))',
      awaitPromise: true,
    });
    const duration = performance.now() - start;
    // Listening for the exit begins before the command goes out, so it can't be missed, and the
    // next round finds the profile free.
    await Promise.all([once(chromium, 'exit'), browser.send('Browser.close')]);
    return duration;
  },
});

compare({
  name: 'what the login shell sets up',
  yardstickName: 'starting that shell and Node.js',
  aim: 1.2,
  ours: async () => void (await readShellEnvironment({ executable: process.execPath, env: {} })),
  yardstick: async () => {
    const shell = process.env.SHELL || userInfo().shell!;
    // Detached, the interactive shell has a session of its own and can't take over this process's
    // terminal.
    const options = { stdio: 'ignore', detached: true } as const;
    await once(spawn(shell, ['-i', '-l', '-c', `'${process.execPath}' -e 0`], options), 'exit');
  },
});
