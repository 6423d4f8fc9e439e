/*
 * Measures the page's work with large content: a long file in the editor and a folder with very
 * many entries. Most figures come from the lengths of the page's tasks, taken as a sum for opening
 * and as the longest one for typing and scrolling. The editor's opening and the folder run in the
 * gallery, while typing needs a real project in the application. The folder is made once and
 * serves both of its cases.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { compare, limit } from '../bench.ts';
import type { RunningApp } from '../driver.ts';
import { createScratchHome } from '../driver/scratchHome.ts';
import { largeFile } from '../gallery/largeFileText.ts';
import { openProject } from '../openProject.ts';
import { longestTask, tasksDuring } from './longestTask.ts';
import { inGallery, scrollThereAndBack, withApp } from './withApp.ts';

const ENTRIES = 20_000;

/** Of the gallery's page. */
declare const openLargeFile: () => Promise<void>;
/**
 * Just declarations for the type checker: the functions exist in the page, where the callbacks
 * given to `evaluate` run.
 */
declare const openBareEditor: () => Promise<void>;

compare({
  name: 'open a file of 500 KB',
  yardstickName: 'a bare editor with the same language',
  aim: 1.5,
  ours: () => withLargeFile(app => workOfThird(app, () => openLargeFile())),
  yardstick: () => withLargeFile(app => workOfThird(app, () => openBareEditor())),
});

limit({
  name: 'type in a file of 500 KB: longest task of the page',
  aim: 16,
  rounds: 3,
  ours: () =>
    withApp(async app => {
      await openProject(app, 'project', { 'ships.ts': largeFile });
      await app.resize(1400, 900);
      await app.click('button', 'Show right panel');
      await app.within('region', 'Files').click('treeitem', 'ships.ts');
      await app.click('textbox', 'ships.ts');
      // Lets the work of opening the file come to an end, since it would otherwise count as a task
      // of the typing.
      await app.evaluate(() => new Promise(resolve => setTimeout(resolve, 2000)));
      // The browser prepares code when it first runs: the very first letter takes any editor about 20 ms.
      await app.press('a');
      const longest = await longestTask(app, async () => {
        // These are 57 keys, pressed one after another; the slowest task among them decides.
        for (const key of 'const more = ships;'.repeat(3)) await app.press(key);
      });
      // It would ask about the text that isn't saved.
      await app.killAll();
      return longest;
    }),
});

limit({
  name: 'show the first rows of a folder with 20,000 entries',
  aim: 100,
  ours: () =>
    withManyFiles((app, address) =>
      workOf(app, () =>
        app.evaluate(async address => {
          const nextFrame = () => new Promise<unknown>(resolve => requestAnimationFrame(resolve));
          location.hash = address;
          // Looks for a row once in each frame, at least one frame after the address has changed.
          // The further frame below lets the rows found be painted within the measured work.
          do await nextFrame();
          while (!document.querySelector('.file-tree-row'));
          await nextFrame();
        }, address),
      ),
    ),
});

limit({
  name: 'scroll a folder with 20,000 entries: longest task of the page',
  aim: 50,
  rounds: 3,
  ours: () =>
    withManyFiles(async (app, address) => {
      await app.evaluate(address => void (location.hash = address), address);
      await app.waitUntil(() => document.querySelector('.file-tree-row') !== null);
      // A second's rest keeps the tasks of the first display out of the scrolling.
      await app.evaluate(() => new Promise(resolve => setTimeout(resolve, 1000)));
      return longestTask(app, () => scrollThereAndBack(app, 900, 500, 2000));
    }),
});

/** What the page itself works, because on a busy computer everything takes long by the clock. */
async function workOf(app: RunningApp, work: () => Promise<unknown>) {
  const tasks = await tasksDuring(app, work);
  return tasks.reduce((sum, task) => sum + task, 0);
}

/** The browser prepares code when it first runs, which is another matter. */
async function workOfThird(app: RunningApp, open: () => Promise<void>) {
  await app.evaluate(open);
  await app.evaluate(open);
  return workOf(app, () => app.evaluate(open));
}

const withLargeFile = (measure: (app: RunningApp) => Promise<number>) =>
  inGallery('large-file', async app => {
    await app.resize(1000, 800);
    await app.waitFor('textbox', 'ships.ts');
    return measure(app);
  });

let manyFiles: Promise<string> | undefined;

/**
 * The first call starts making the folder and later ones wait for the same promise. Encoding turns
 * the slashes of the path into `%2F`, so that it remains a single part of the address.
 */
async function withManyFiles(measure: (app: RunningApp, address: string) => Promise<number>) {
  const folder = await (manyFiles ??= createManyFiles());
  return inGallery('', async app => {
    await app.resize(1000, 800);
    return measure(app, `files/${encodeURIComponent(folder)}`);
  });
}

async function createManyFiles() {
  const folder = await createScratchHome();
  // The files are empty because just their names are listed. They are written one by one, which
  // also keeps the number of open files low.
  for (let file = 0; file < ENTRIES; file++) await writeFile(join(folder, `file${file}.ts`), '');
  return folder;
}
