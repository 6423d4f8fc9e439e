/*
 * Checks which installed skills reach the user's menu and which the agent, against real files in a
 * scratch home. Each test starts with `scratchHome`, then `install` writes the skill files and a
 * receipt, from which the plugins are found again. The tests cover front matter switches, disabled
 * plugins, connected servers and the size limit of the agent's list.
 */
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { pluginEntry } from '../../../testing/pluginEntry.ts';
import { scratchHome } from '../../../testing/scratchHome.ts';
import type { CatalogEntry } from './catalog/catalogEntry.ts';
import { installFolder } from './installedPlugins.ts';
import { DISABLED_FILE, RECEIPT_FILE } from './download/packageFiles.ts';
import { pluginAgentSkills, pluginSkills } from './pluginSkills.ts';

/** `skills` has the front matter of each by its name. */
async function install(id: string, skills: Record<string, string>, more: Partial<CatalogEntry> = {}) {
  // The name is the id in capitals, which is why the menu text for plugin `b` is "B skill".
  const entry = pluginEntry({ id, name: id.toUpperCase(), skills: Object.keys(skills), ...more });
  const pathOf = (skill: string) => join(installFolder(entry), 'skills', skill, 'SKILL.md');
  for (const [skill, frontMatter] of Object.entries(skills)) {
    await mkdir(dirname(pathOf(skill)), { recursive: true });
    await writeFile(pathOf(skill), `---\n${frontMatter}\n---\nText`);
  }
  // Relies on the loop above to have made the folder, so give at least one skill.
  await writeFile(join(installFolder(entry), RECEIPT_FILE), JSON.stringify(entry));
  return { folder: installFolder(entry), pathOf };
}

const namesOf = (skills: { name: string }[]) => skills.map(({ name }) => name);

test('skills are for the user, for the agent or for both, and only while their plugin is on', async () => {
  await scratchHome();
  const { pathOf } = await install('b', {
    both: 'description: Does both',
    hidden: 'user-invocable: "False"',
    manual: 'disable-model-invocation: TRUE',
    deleted: '',
  });
  // The receipt still names this skill, but without a file it has no size, and both lists leave it
  // out.
  await rm(pathOf('deleted'));
  // Installed after `b` and yet expected first, as plugins are sorted by id.
  await install('a', { 'first.of_all': '' });
  const off = await install('off', { off: '' });
  await writeFile(join(off.folder, DISABLED_FILE), '');

  const manual = await pluginSkills();
  expect(namesOf(manual)).toEqual(['first.of_all', 'both', 'manual']);
  // The front matter's description goes only to the agent; the menu gets a text made from the
  // plugin's name. The 35 bytes are 4 for the opening line, 23 for the description line, 4 for the
  // closing line and 4 for "Text".
  expect(manual[1]).toEqual({
    id: `plugin:user:${pathOf('both')}`,
    slug: 'both',
    name: 'both',
    description: 'B skill',
    source: 'plugin',
    scope: 'user',
    path: pathOf('both'),
    bytes: 35,
  });
  const forAgent = await pluginAgentSkills(new Set());
  expect(namesOf(forAgent)).toEqual(['first.of_all', 'both', 'hidden']);
  expect(forAgent[1]).toEqual({ name: 'both', description: 'Does both', fullPath: pathOf('both') });
});

test('skills about servers come only with one of these', async () => {
  await scratchHome();
  const url = 'https://mcp.acme.example/';
  await install('acme', { use: '' }, { servers: { one: url, two: url } });
  // A plugin with servers needs at least one of them among the given names: "three" is none of its
  // keys, while "two" is enough without "one".
  expect(await pluginAgentSkills(new Set(['plugin-acme-three']))).toEqual([]);
  expect(namesOf(await pluginAgentSkills(new Set(['plugin-acme-two'])))).toEqual(['use']);
});

test('when there are too many skills, descriptions give way first, then skills', async () => {
  const names = Array.from({ length: 150 }, (_, index) => `skill-${String(index).padStart(3, '0')}`);
  // Each "<" counts as 6, once for itself and 5 for its escaping. A description of 300 thus takes
  // 1,850 plus the path's length, so at most 16 fit into 30,000.
  const long = `description: ${'<'.repeat(300)}`;
  const countsWithout: number[] = [];
  // How much room the last description leaves depends on how long the home folder's path is.
  for (const first of ['', `description: ${'<'.repeat(100)}`]) {
    await scratchHome();
    await install('many', Object.fromEntries(names.map((name, index) => [name, index ? long : first])));
    const skills = await pluginAgentSkills(new Set());
    const described = skills.filter(({ description }) => description?.includes('<'));
    expect(described.length).toBeGreaterThan(5);
    expect(skills.length).toBeLessThan(names.length);
    expect(JSON.stringify(skills).length).toBeLessThan(30_000);
    const after = skills.slice(skills.indexOf(described.at(-1)!) + 1);
    expect(after.every(({ description }) => !description)).toBe(true);
    countsWithout.push(after.length);
  }
  expect(Math.max(...countsWithout)).toBeGreaterThan(0);
});
