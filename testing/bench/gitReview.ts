import { join } from 'node:path';
import { mkdir, writeFile } from 'node:fs/promises';
import { execFileSync } from 'node:child_process';
import { limit } from '../bench.ts';
import { launchApp, type RunningApp } from '../driver.ts';
import { createScratchHome } from '../driver/scratchHome.ts';
import { longestTask, tasksDuring } from './longestTask.ts';

const FILES = 500;
/** Half of them go, half of them come. */
const CHANGED_LINES_PER_FILE = 100;

let repository: Promise<string> | undefined;

limit({
  // What the page itself works for them, because git's answer takes longer or shorter each time.
  name: 'show the first rows of 500 changed files',
  aim: 100,
  ours: () =>
    withReview(async (app, address) => {
      // Taking away what the gallery begins with isn't part of it.
      await app.evaluate(() => {
        location.hash = 'rows/none';
        return new Promise(resolve => setTimeout(resolve, 500));
      });
      const tasks = await tasksDuring(app, () =>
        app.evaluate(async address => {
          const areThere = new Promise<unknown>(resolve => {
            const observer = new MutationObserver(() => {
              if (document.querySelector('.review-file')) resolve(observer.disconnect());
            });
            observer.observe(document.body, { childList: true, subtree: true });
          });
          location.hash = address;
          await areThere;
          // The next frame draws them. The first file's changes and the tree of files follow, and don't hold them up.
          await new Promise<unknown>(resolve => requestAnimationFrame(resolve));
          await scheduler.postTask(() => {}, { priority: 'user-blocking' });
        }, address),
      );
      return tasks.reduce((sum, task) => sum + task, 0);
    }),
});

limit({
  name: 'scroll the review of 500 changed files: longest task of the page',
  aim: 50,
  rounds: 3,
  ours: () =>
    withReview(async (app, address) => {
      await app.evaluate(address => void (location.hash = address), address);
      await app.waitUntil(() => document.querySelector('.git-diff-row .line') !== null);
      await app.evaluate(() => new Promise(resolve => setTimeout(resolve, 1000)));
      return longestTask(app, async () => {
        for (const x of [300, 900]) {
          for (const deltaY of [...Array(60).fill(400), ...Array(60).fill(-400)]) {
            const wheel = { type: 'mouseWheel', x, y: 500, deltaX: 0, deltaY };
            await app.session.send('Input.dispatchMouseEvent', wheel);
          }
        }
      });
    }),
});

async function withReview(measure: (app: RunningApp, address: string) => Promise<number>) {
  const root = await (repository ??= createRepository());
  const app = await launchApp({ program: join(import.meta.dirname, '../../dist/testing/gallery.js') });
  try {
    await app.resize(1000, 800);
    return await measure(app, `review/${encodeURIComponent(root)}`);
  } finally {
    await app.close();
  }
}

async function createRepository() {
  const root = await createScratchHome();
  const git = (...args: string[]) => execFileSync('git', args, { cwd: root });
  const writeFiles = async (value: string) => {
    for (let file = 0; file < FILES; file++) {
      const folder = join(root, `part${file % 25}`);
      await mkdir(folder, { recursive: true });
      const line = (_: unknown, index: number) => `export const item${index} = ${value}(${file});\n`;
      const text = Array.from({ length: CHANGED_LINES_PER_FILE / 2 }, line).join('');
      await writeFile(join(folder, `file${file}.ts`), text);
    }
  };
  git('init', '--quiet');
  await writeFiles('before');
  git('add', '.');
  git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '--quiet', '--message', 'Start');
  await writeFiles('after');
  return root;
}
