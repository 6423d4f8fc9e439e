import { spawn } from 'node:child_process';
import { once } from 'node:events';
import type { Readable, Writable } from 'node:stream';
import { Connection } from '../../src/platform/connection.ts';
import { findChromium } from '../../src/platform/findChromium.ts';
import { compare } from '../bench.ts';
import { launchApp } from '../driver.ts';
import { createScratchHome, deleteFolder } from '../driver/scratchHome.ts';

const ourHome = await createScratchHome();
const bareHome = await createScratchHome();
process.once('beforeExit', () => void Promise.all([ourHome, bareHome].map(deleteFolder)));

compare({
  name: 'start to a usable window',
  yardstickName: 'a blank Chromium window',
  aim: 1.5,
  ours: async () => {
    const start = performance.now();
    const app = await launchApp({ home: ourHome });
    await app.waitFor('main');
    const duration = performance.now() - start;
    await app.close();
    return duration;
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
    const connection = new Connection(chromium.stdio[3] as Writable, chromium.stdio[4] as Readable);
    const { browser } = connection;
    const targetId = await new Promise<string>(resolve => {
      browser.on('Target.targetCreated', ({ targetInfo }) => {
        if (targetInfo.type === 'page') resolve(targetInfo.targetId);
      });
      void browser.send('Target.setDiscoverTargets', { discover: true });
    });
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
    await connection.session(sessionId).send('Runtime.evaluate', { expression: 'document.body' });
    const duration = performance.now() - start;
    await Promise.all([once(chromium, 'exit'), browser.send('Browser.close')]);
    return duration;
  },
});
