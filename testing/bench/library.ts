import { mkdir, rename, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { limit } from '../bench.ts';
import { launchApp } from '../driver.ts';
import { openProject } from '../openProject.ts';
import { startStandInService } from '../service/standInService.ts';
import { timeToFirstByte } from '../timeToFirstByte.ts';

const ROUNDS = 15;

limit({
  name: 'a turn with 300 skills, rules and commands begins later than one without',
  aim: 30,
  rounds: 1,
  ours: async () => {
    const service = await startStandInService();
    const app = await launchApp({ backendUrl: service.url });
    try {
      await openProject(app, 'project');
      const folder = join(app.home, '.orvanteel');
      const [shown, hidden] = [join(folder, 'FOLDER'), join(folder, 'hidden-FOLDER')];
      const kinds = ['skills', 'rules', 'commands'];
      const move = (from: string, to: string) =>
        Promise.all(kinds.map(kind => rename(from.replace('FOLDER', kind), to.replace('FOLDER', kind))));
      await writeItems(folder);
      const later: number[] = [];
      for (let round = 0; round <= ROUNDS; round++) {
        const withItems = await timeToFirstByte(app, service);
        await move(shown, hidden);
        const without = await timeToFirstByte(app, service);
        await move(hidden, shown);
        if (round > 0) later.push(withItems - without);
      }
      return later.sort((a, b) => a - b)[Math.floor(ROUNDS / 2)]!;
    } finally {
      await app.close();
      await service.close();
    }
  },
});

async function writeItems(folder: string) {
  const text = 'Say what was changed, and why, in a sentence that others understand.\n'.repeat(20);
  for (let index = 0; index < 100; index++) {
    const frontMatter = `---\nname: "Number ${index}"\nenabled: true\ndescription: "What it is for"\n---\n\n`;
    for (const name of [`skills/${index}/SKILL.md`, `rules/${index}.md`, `commands/${index}.md`]) {
      await mkdir(dirname(join(folder, name)), { recursive: true });
      await writeFile(join(folder, name), frontMatter + text);
    }
  }
}
