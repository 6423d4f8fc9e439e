/*
 * Measures how much 300 items in the user's folder delay the first byte of a turn. One application
 * answers turns with and without them by turns: the folders are renamed away and back between two
 * measurements. The result is the median of the differences, not a difference of medians.
 */
import { mkdir, rename, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { limit, median } from '../bench.ts';
import { openProject } from '../openProject.ts';
import { timeToFirstByte } from '../timeToFirstByte.ts';
import { withService } from './withApp.ts';

const ROUNDS = 15;

limit({
  name: 'a turn with 300 skills, rules and commands begins later than one without',
  aim: 30,
  rounds: 1,
  ours: () =>
    withService(async (app, service) => {
      await openProject(app, 'project');
      const folder = join(app.home, '.orvanteel');
      // The word FOLDER is replaced by each kind, so skills moves to hidden-skills and back.
      const [shown, hidden] = [join(folder, 'FOLDER'), join(folder, 'hidden-FOLDER')];
      const kinds = ['skills', 'rules', 'commands'];
      const move = (from: string, to: string) =>
        Promise.all(kinds.map(kind => rename(from.replace('FOLDER', kind), to.replace('FOLDER', kind))));
      await writeItems(folder);
      const later: number[] = [];
      // Runs 16 rounds and counts 15: the first one only warms up.
      for (let round = 0; round <= ROUNDS; round++) {
        const withItems = await timeToFirstByte(app, service);
        await move(shown, hidden);
        const without = await timeToFirstByte(app, service);
        // The next round begins with the items in place again.
        await move(hidden, shown);
        if (round > 0) later.push(withItems - without);
      }
      return median(later);
    }),
});

async function writeItems(folder: string) {
  const text = 'Say what was changed, and why, in a sentence that others understand.\n'.repeat(20);
  // 100 of each of the three kinds make the 300.
  for (let index = 0; index < 100; index++) {
    const frontMatter = `---\nname: "Number ${index}"\nenabled: true\ndescription: "What it is for"\n---\n\n`;
    for (const name of [`skills/${index}/SKILL.md`, `rules/${index}.md`, `commands/${index}.md`]) {
      await mkdir(dirname(join(folder, name)), { recursive: true });
      await writeFile(join(folder, name), frontMatter + text);
    }
  }
}
