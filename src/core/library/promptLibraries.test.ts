/*
 * Checks what the agent is given from rule and skill files, using real files in a scratch home
 * folder. Every test fills that home through homeWith, with the project as a folder inside it, so
 * one map of paths can hold the user's files and the project's. Discovery, loading and import then
 * read the disk themselves, and the expected lists are mostly compared whole, order included.
 * Where a choice of the user or project matters, it is saved through the settings files first,
 * since loadPromptLibraries takes no settings as arguments.
 */
import { mkdir, symlink, truncate, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../testing/scratchHome.ts';
import type { ThirdPartyDiscovery } from '../../protocol/settings/settings.ts';
import { DEFAULT_DISCOVERY } from '../../protocol/settings/settingsDocument.ts';
import {
  getEffectiveSettings,
  saveGlobalSettings,
  saveProjectSettings,
} from '../storage/settings/settingsFiles.ts';
import { discoverExternalSkills, importExternalSkill } from './externalSkills.ts';
import { loadPromptLibraries } from './promptLibraries.ts';
import { listScopedItems } from './scopedItems.ts';

/**
 * The keys are paths relative to the home folder, so "project/…" lands in the workspace. The
 * project folder is made up front, as some tests have no file in it.
 */
async function homeWith(files: Record<string, string>) {
  const home = await scratchHome();
  const workspaceRoot = join(home, 'project');
  await mkdir(workspaceRoot);
  for (const [name, text] of Object.entries(files)) {
    await mkdir(dirname(join(home, name)), { recursive: true });
    await writeFile(join(home, name), text);
  }
  // A test names only the settings it changes; the rest comes from the defaults. Each skill
  // shrinks to source, name and summary, which keeps scratch paths out of the expected values.
  const discover = async (discovery: Partial<ThirdPartyDiscovery> = {}) =>
    (await discoverExternalSkills(workspaceRoot, { ...DEFAULT_DISCOVERY, ...discovery })).map(
      ({ source, name, summary }) => [source, name, summary],
    );
  return { home, workspaceRoot, discover };
}

test('finds the skills of other tools, however they are written', async () => {
  // The first file combines a byte order mark, an odd case in its file name and in "Title", a
  // nested summary that must not be taken for the skill's own, and a folded description that
  // becomes "Ships it". The second has no front matter: its name comes from the heading, its
  // summary from the first plain line. A lone list item gives no summary, and the name falls back
  // to that of the file.
  const { home, discover } = await homeWith({
    'project/.agents/skills/a/deep/Skill.MD':
      "\uFEFF---\nTitle: 'Deploy'\nmetadata:\n  summary: no\ndescription: >\n  Ships\n  it\n---\nBody",
    'project/.cursor/skills/b/SKILL.md': 'Text\n- point\n# Heading \nMore',
    '.codex/skills/c/SKILL.md': '- only a list',
    '.codex/skills/skills.md': '',
    '.claude/skills/d/SKILL.md': 'unused',
    'agent/skills/SKILL.md': '# Own',
  });
  const agents = ['agents', 'Deploy', 'Ships it'];
  const cursor = ['cursor', 'Heading', 'Text'];
  const codex = ['codex', 'SKILL', undefined];
  // claudePath replaces the default folder, so the skill in .claude stays unseen, and "~" stands
  // for the home folder. A SKILL.md directly in the searched folder counts too.
  expect(await discover({ claudePath: '~/agent/skills' })).toEqual([
    agents,
    cursor,
    ['claude', 'Own', undefined],
    codex,
  ]);
  // Found twice, it belongs to the first.
  const project = join(home, 'project/.agents/skills');
  expect(await discover({ claude: false, cursor: false, codexPath: project })).toEqual([agents]);
  expect(await discover({ enabled: false })).toEqual([]);
});

test.each<[string, (workspaceRoot: string) => Promise<unknown>]>([
  ['a file', root => writeFile(join(root, '.orvanteel/rules'), '')],
  ['a link in a circle', root => symlink('rules', join(root, '.orvanteel/rules'))],
  ['a link that no system follows', root => symlink('x'.repeat(300), join(root, '.orvanteel/rules'))],
])('%s in place of a project’s rules costs users none of their own', async (_, makeRules) => {
  // The warnings are expected here. Restoring them through onTestFinished also works when an
  // expectation fails.
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  onTestFinished(() => warn.mockRestore());
  const { workspaceRoot } = await homeWith({
    '.orvanteel/rules/own.md': 'Ask first.',
    'project/.orvanteel/skills/theirs/SKILL.md': 'Theirs',
  });
  // This must come after homeWith: the project's .orvanteel folder exists only because a skill was
  // written into it, and its rules entry is still free.
  await makeRules(workspaceRoot);
  // toMatchObject also compares the length of arrays, so there is exactly one rule, and the
  // project's skill survives next to the broken rules.
  expect(await loadPromptLibraries({ workspaceRoot, workspaceTrusted: true })).toMatchObject({
    rules: [{ content: 'Ask first.' }],
    skills: [{ name: 'SKILL' }],
  });
});

test('a project can hold files that nobody could keep in memory', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  onTestFinished(() => warn.mockRestore());
  const { workspaceRoot, discover } = await homeWith({
    'project/.orvanteel/rules/small.md': 'Small',
    'project/.orvanteel/rules/large.md': '',
    'project/.agents/skills/small/SKILL.md': '# Small',
    'project/.agents/skills/large/SKILL.md': '# Large',
  });
  // They take no room on the disk.
  await truncate(join(workspaceRoot, '.orvanteel/rules/large.md'), 300_000_000);
  // The file still begins with "# Large" and goes on with zero bytes, so whoever read only its
  // start would list it.
  await truncate(join(workspaceRoot, '.agents/skills/large/SKILL.md'), 300_000_000);
  expect((await listScopedItems(workspaceRoot, 'all')).map(({ name }) => name)).toEqual(['small']);
  expect(await discover()).toEqual([['agents', 'Small', undefined]]);
});

test('takes no more than 800 of one folder', async () => {
  // Ten more than the limit. Only the count is checked, not which ones are left out.
  const files = Array.from({ length: 810 }, (_, index) => [`.codex/skills/${index}/SKILL.md`, 'a'] as const);
  const { discover } = await homeWith(Object.fromEntries(files));
  expect(await discover()).toHaveLength(800);
});

test('a project has nothing searched outside of it', async () => {
  const { home, workspaceRoot, discover } = await homeWith({
    'secret/SKILL.md': '# Secret',
    '.codex/skills/a/SKILL.md': '# Mine',
    'project/tools/b/SKILL.md': '# Tool',
  });
  for (const name of ['.agents', '.cursor']) {
    // The folders' names are the expected ones, but both lead to a place outside the project, so
    // their skill must not appear. The user's own codex folder is still searched.
    await mkdir(join(workspaceRoot, name));
    await symlink(join(home, 'secret'), join(workspaceRoot, name, 'skills'));
  }
  await symlink(join(home, 'secret'), join(workspaceRoot, 'link'));
  expect(await discover()).toEqual([['codex', 'Mine', undefined]]);

  const pathFor = async (codexPath: string) => {
    await saveProjectSettings(workspaceRoot, {
      rulesSkillsCommands: { thirdPartyDiscovery: { codexPath, claude: false } },
    });
    // That claude is off proves that the project's settings were read. A default path below is
    // therefore the refusal of that one value, not of the whole file.
    const settings = await getEffectiveSettings(workspaceRoot);
    expect(settings.rulesSkillsCommands.thirdPartyDiscovery.claude).toBe(false);
    return settings.rulesSkillsCommands.thirdPartyDiscovery.codexPath;
  };
  // The root, the parent, a path in the home folder, a link within the project that leads out of
  // it, and a blank: each leaves the default in force.
  for (const outside of ['/', '..', '~/secret', 'link', ' ']) {
    expect(await pathFor(outside)).toBe('~/.codex/skills');
  }
  expect(await pathFor('tools')).toBe(join(workspaceRoot, 'tools'));
});

test('a turn gets what is switched on, and of other tools only what the user chose', async () => {
  const { home, workspaceRoot } = await homeWith({
    '.orvanteel/rules/b.md': '---\nname: Brief\n---\nBe brief.',
    '.orvanteel/rules/off.md': '---\nenabled: false\n---\nNo.',
    'project/.orvanteel/rules/a.md': 'Use tabs.',
    'project/.orvanteel/skills/pdf/SKILL.md': '---\nname: pdf\ndescription: Reads\n---\nText',
    '.claude/skills/chosen/SKILL.md': '# Chosen\nDoes it.',
    '.claude/skills/other/SKILL.md': '# Other',
    'project/.agents/skills/here/SKILL.md': '# Here',
  });
  const chosen = join(home, '.claude/skills/chosen/SKILL.md');
  const here = join(workspaceRoot, '.agents/skills/here/SKILL.md');
  const own = {
    name: 'pdf',
    description: 'Reads',
    fullPath: join(workspaceRoot, '.orvanteel/skills/pdf/SKILL.md'),
  };
  const load = async (workspaceTrusted: boolean) => loadPromptLibraries({ workspaceRoot, workspaceTrusted });
  const rules = [
    { name: 'a', content: 'Use tabs.' },
    { name: 'Brief', content: 'Be brief.' },
  ];
  expect(await load(true)).toEqual({ rules, skills: [own] });

  // The switches are keyed by the full path of the skill file. An entry that is false counts as
  // little as none.
  const switches = { [chosen]: true, [here]: true, [join(home, '.claude/skills/other/SKILL.md')]: false };
  await saveGlobalSettings({ rulesSkillsCommands: { externalSkillEnabled: switches } });
  const external = { name: 'Chosen', description: 'Does it.', fullPath: chosen };
  expect(await load(true)).toEqual({ rules, skills: [own, external, { name: 'Here', fullPath: here }] });
  // Without trust the project's rule, its own skill and "Here" all drop out, although "Here" is
  // switched on. The user's choices stay.
  expect(await load(false)).toEqual({ rules: rules.slice(1), skills: [external] });
});

test('imports the text of a skill file as a skill of its own', async () => {
  const { home } = await homeWith({ 'deploy.md': '---\nname: Deploy\ntools: x\n---\n# Steps\nShip it.' });
  const sourcePath = join(home, 'deploy.md');
  const importOne = () => importExternalSkill({ sourcePath, targetScope: 'user' });
  // The array awaits one import before it starts the next, so the second finds "deploy" taken and
  // gets "deploy-2". The name in the skill stays the same.
  expect([await importOne(), await importOne()]).toEqual(
    ['deploy', 'deploy-2'].map(folder => ({
      name: 'Deploy',
      path: join(home, '.orvanteel/skills', folder, 'SKILL.md'),
    })),
  );
  // No such file was written, so this message shows that the ending is checked before the file is
  // read.
  await expect(
    importExternalSkill({ sourcePath: join(home, 'notes.txt'), targetScope: 'user' }),
  ).rejects.toThrow('Only markdown skill files can be imported.');
});
