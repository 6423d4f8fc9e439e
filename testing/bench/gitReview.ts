/*
 * Measures the review of many changed files in two respects: how soon its first rows are painted
 * once git has answered, and how smoothly it scrolls. The first opens a new project in each round
 * and combines two sources, the page's own clock and the event log that git writes. The second
 * shows one shared repository in the gallery. Both get their changes from the same function, which
 * commits one text and leaves another in the working folder.
 */
import { join } from 'node:path';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { execFileSync } from 'node:child_process';
import { limit } from '../bench.ts';
import type { RunningApp } from '../driver.ts';
import { createScratchHome, deleteFolder } from '../driver/scratchHome.ts';
import { openProject } from '../openProject.ts';
import { longestTask } from './longestTask.ts';
import { inGallery, scrollThereAndBack, withApp } from './withApp.ts';

const FILES = 500;
/** Half of them go, half of them come. */
const CHANGED_LINES_PER_FILE = 100;

let repository: Promise<string> | undefined;

limit({
  name: 'show the first rows of 500 changed files, after git has answered',
  aim: 100,
  ours: async () => {
    // A new home for each round also gives a new event log, so the events of earlier rounds can't
    // mix in. It is deleted even when the measurement fails.
    const home = await createScratchHome();
    const gitEvents = join(home, 'git-events');
    const measure = async (app: RunningApp) => {
      const root = await openProject(app, 'project');
      await changeFiles(root);
      await app.resize(1400, 900);
      await app.click('button', 'Show right panel');
      await app.click('button', 'New tab');
      // The application has noticed the files by then, and would read them twice.
      await app.evaluate(() => new Promise(resolve => setTimeout(resolve, 1000)));
      // Started but not awaited yet: the observer has to be watching before the click below, or it
      // could miss the first row.
      const arePainted = app.evaluate(async () => {
        await new Promise<void>(resolve => {
          const observer = new MutationObserver(() => {
            if (!document.querySelector('.review-file')) return;
            observer.disconnect();
            resolve();
          });
          observer.observe(document.body, { childList: true, subtree: true });
        });
        // The next frame paints them.
        await new Promise(resolve => requestAnimationFrame(resolve));
        // A frame callback runs before its frame is painted. This task is queued from there to
        // take the time afterwards, with high priority so that little else comes in between.
        await scheduler.postTask(() => {}, { priority: 'user-blocking' });
        // Wall-clock time in milliseconds, because it is compared with the time stamps of git,
        // another process.
        return performance.timeOrigin + performance.now();
      });
      await app.click('menuitem', 'Changes');
      const painted = await arePainted;
      return painted - (await endOfListing(gitEvents, painted));
    };
    try {
      // Given a file's absolute path, this variable makes git append its events there, one JSON
      // object a line.
      return await withApp(measure, { home, env: { GIT_TRACE2_EVENT: gitEvents } });
    } finally {
      await deleteFolder(home);
    }
  },
});

/** When the last of the git commands that list the changes ended, by git's own clock. After the shown ones, others may have
 *  begun already. */
async function endOfListing(gitEvents: string, shown: number) {
  // The start of a command tells its arguments, the `atexit` event its end, and `sid` links the
  // two. With ends at 100, 140 and 900 and the rows shown at 180, the answer is 140 and the figure
  // 40. If no listing ended in time, the maximum is `-Infinity`, so the figure becomes infinite
  // and misses the aim.
  const events = (await readFile(gitEvents, 'utf8'))
    .trim()
    .split('\n')
    .map(line => JSON.parse(line));
  const isListing = ({ event, argv }: { event: string; argv?: string[] }) =>
    event === 'start' && (argv!.includes('status') || argv!.includes('--numstat'));
  const listings = new Set(events.filter(isListing).map(({ sid }) => sid));
  const ends = events.filter(({ event, sid }) => event === 'atexit' && listings.has(sid));
  return Math.max(...ends.map(({ time }) => Date.parse(time)).filter(time => time < shown));
}

limit({
  name: 'scroll the review of 500 changed files: longest task of the page',
  aim: 50,
  rounds: 3,
  ours: async () => {
    const root = await (repository ??= createRepository());
    return inGallery(`review/${encodeURIComponent(root)}`, async app => {
      await app.resize(1000, 800);
      await app.waitUntil(() => document.querySelector('.git-diff-row .line') !== null);
      await app.evaluate(() => new Promise(resolve => setTimeout(resolve, 1000)));
      return longestTask(app, async () => {
        // Scrolls at two places across the width, one after the other; the longest task of both
        // counts.
        for (const x of [300, 900]) await scrollThereAndBack(app, x, 500, 400);
      });
    });
  },
});

async function createRepository() {
  const root = await createScratchHome();
  await changeFiles(root);
  return root;
}

async function changeFiles(root: string) {
  const git = (...args: string[]) => execFileSync('git', args, { cwd: root });
  // Writes 50 lines into each of the 500 files, spread over 25 folders. A second call with another
  // value replaces them all: `before(3)` becomes `after(3)`, so git sees 50 lines go and 50 come
  // in each file.
  const writeFiles = async (value: string) => {
    for (let file = 0; file < FILES; file++) {
      const folder = join(root, `part${file % 25}`);
      await mkdir(folder, { recursive: true });
      const line = (_: unknown, index: number) => `export const item${index} = ${value}(${file});\n`;
      const text = Array.from({ length: CHANGED_LINES_PER_FILE / 2 }, line).join('');
      await writeFile(join(folder, `file${file}.ts`), text);
    }
  };
  // The order makes the changes: the first text is committed, the second stays in the working
  // folder, not staged.
  git('init', '--quiet');
  await writeFiles('before');
  git('add', '.');
  git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '--quiet', '--message', 'Start');
  await writeFiles('after');
}
