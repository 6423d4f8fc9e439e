/*
 * Checks how rules, skills and commands are listed, created, changed and deleted as markdown files
 * of the user or a project. libraryWith writes the starting files below a scratch home and gives
 * back ways to find and read them. The tests then call the scoped functions and mostly look at
 * both sides: what a call returns and what the file holds afterwards. Names, links, odd encodings
 * and hand-written front matter get the most attention, because a mistake there would lose text or
 * touch files elsewhere.
 */
import { mkdir, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { scratchHome } from '../../../testing/scratchHome.ts';
import type { LibraryKind } from '../../protocol/settings/settingsRequests.ts';
import {
  createScopedItem,
  deleteScopedItem,
  findScopedCommandBySlug,
  listScopedCommands,
  listScopedItems,
  updateScopedItem,
} from './scopedItems.ts';

/** The files are of the user scope, unless their names begin with "project/". */
async function libraryWith(files: Record<string, string> = {}) {
  // workspaceRoot is only a path until a project file is written. The test that uses the home
  // folder as the project needs it free, to put a link there.
  const home = await scratchHome();
  const workspaceRoot = join(home, 'project');
  // For example, "rules/a.md" becomes .orvanteel/rules/a.md in the home folder, and
  // "project/rules/a.md" becomes project/.orvanteel/rules/a.md there.
  const pathOf = (name: string) =>
    name.startsWith('project/')
      ? join(workspaceRoot, '.orvanteel', name.slice('project/'.length))
      : join(home, '.orvanteel', name);
  for (const [name, text] of Object.entries(files)) {
    await mkdir(dirname(pathOf(name)), { recursive: true });
    await writeFile(pathOf(name), text);
  }
  return { workspaceRoot, pathOf, read: (name: string) => readFile(pathOf(name), 'utf8') };
}

/** As the settings page does it: with what it was told, and no description. */
async function switchItem(kind: LibraryKind, typed = '') {
  // Takes the first item, so the library should hold just one of this kind.
  const [item] = await listScopedItems(undefined, 'user', kind);
  const { scope, path, name, enabled, content } = item!;
  // With nothing typed, only the state differs from the file. Any typed text also changes the
  // content, and the two cases are expected to leave different files behind.
  return updateScopedItem({ kind, scope, path, name, enabled: !enabled, content: content + typed });
}

test('lists the items of both scopes, and skips what is none', async () => {
  const { workspaceRoot, pathOf } = await libraryWith({
    'rules/b.MD': 'Body',
    'rules/notes.txt': '',
    'rules/folder/inner.md': '',
    'project/rules/a.markdown': '\uFEFF---\nname: Ä rule\ndescription: Short\nenabled: false\n---\nDo it',
    'skills/loose.md': 'Loose',
    'skills/new/SKILL.md': '---\nname: New\n---\nText',
    'skills/old/skill.md': 'Old',
    'skills/empty/README.md': '',
  });
  // A second way to the same rule, which must not add a second item.
  await symlink(pathOf('rules/b.MD'), pathOf('rules/link.md'));
  // The first of these never ends when it is read, and the second would show the environment of
  // the process. Neither may become a skill.
  for (const [name, target] of Object.entries({ endless: '/dev/zero', secrets: '/proc/self/environ' })) {
    await mkdir(pathOf(`skills/${name}`));
    await symlink(target, pathOf(`skills/${name}/SKILL.md`));
  }
  expect(await listScopedItems(workspaceRoot, 'all', 'rules')).toEqual([
    {
      id: `project:rules:${pathOf('project/rules/a.markdown')}`,
      name: 'Ä rule',
      description: 'Short',
      enabled: false,
      kind: 'rules',
      scope: 'project',
      path: pathOf('project/rules/a.markdown'),
      content: 'Do it',
    },
    expect.objectContaining({ name: 'b', enabled: true, scope: 'user', content: 'Body' }),
  ]);
  const skills = await listScopedItems(undefined, 'all', 'skills');
  // A skill's content includes its front matter, while that of the rule above is only the body.
  // Without a name in the front matter, the file's name without its ending is used, even for a
  // skill in a folder of its own.
  expect(skills.map(({ name, content }) => [name, content])).toEqual([
    ['loose', 'Loose'],
    ['New', '---\nname: New\n---\nText'],
    ['skill', 'Old'],
  ]);
  // Without a workspace, listing the project scope gives nothing and doesn't fail; creating an
  // item there does.
  expect(await listScopedItems(undefined, 'project')).toEqual([]);
});

test('with the home folder as the project, each item counts once', async () => {
  const { workspaceRoot, pathOf } = await libraryWith({ 'rules/a.md': 'Do it', 'commands/b.md': 'Go' });
  const home = dirname(workspaceRoot);
  // The project's path is now a link back to the home folder, so both scopes lead to the same
  // files by different paths. Comparing the paths as text would not notice it.
  await symlink(home, workspaceRoot);
  for (const root of [home, workspaceRoot]) {
    expect(await listScopedItems(root, 'all')).toMatchObject([
      { path: pathOf('rules/a.md'), scope: 'user' },
      { path: pathOf('commands/b.md'), scope: 'user' },
    ]);
  }
});

test('names keep apart, also when many are created at once', async () => {
  const { pathOf, read } = await libraryWith();
  const content = '---\ndescription: Steps\n---\nDo it.';
  // All three calls start before any has finished, so a mere look at which file names are free
  // could give two of them the same one.
  const create = (kind: LibraryKind) =>
    Promise.all([1, 2, 3].map(() => createScopedItem({ kind, scope: 'user', name: 'My Own!', content })));
  // The set folds three equal names into one: the number goes into the file name, never into the
  // name that the user sees.
  expect(new Set((await create('rules')).map(({ name }) => name))).toEqual(new Set(['My Own!']));
  await create('commands');
  await create('skills');
  expect(await readdir(pathOf('rules'))).toEqual(['my-own-2.md', 'my-own-3.md', 'my-own.md']);
  expect(await readdir(pathOf('skills'))).toEqual(['my-own', 'my-own-2', 'my-own-3']);
  // A rule doesn't take over the description from the front matter of its content, but a command
  // does, as the next expectation shows.
  expect(await read('rules/my-own.md')).toBe('---\nname: "My Own!"\nenabled: true\n---\n\nDo it.\n');
  expect(await read('commands/my-own-3.md')).toContain('enabled: true\ndescription: "Steps"\n---');
});

test.each([
  ['Überprüfen', 'überprüfen'],
  ['Проверь код', 'проверь-код'],
  ['部署', '部署'],
  ['परीक्षण', 'परीक्षण'],
  // As macOS writes it, and too long for a file.
  ['é'.normalize('NFD').repeat(300), 'é'.repeat(100)],
])('a command that is called %s is found by its own name', async (name, slug) => {
  await scratchHome();
  await createScopedItem({ kind: 'commands', scope: 'user', name, content: 'Go' });
  // In the last case each letter is typed as two characters of three bytes together, 900 bytes in
  // all. The slug has 100 composed letters of two bytes, so 200 bytes, which fits the usual limit
  // of 255 for a file name.
  expect(await listScopedCommands(undefined)).toMatchObject([{ slug }]);
  expect(await findScopedCommandBySlug(undefined, slug)).toMatchObject({ content: 'Go' });
});

test('a backslash in a name is the same after every switch', async () => {
  const { read } = await libraryWith();
  await createScopedItem({ kind: 'rules', scope: 'user', name: 'a\\b' });
  const text = await read('rules/a-b.md');
  // The name has one backslash, and the quoted value in the file has two. Reading must undo this,
  // or the name would no longer be the one that was given.
  expect(text).toContain('name: "a\\\\b"\n');
  await switchItem('rules');
  expect(await switchItem('rules')).toMatchObject({ name: 'a\\b', enabled: true });
  // Off and on again gives back the very same text, so nothing gathers with each switch.
  expect(await read('rules/a-b.md')).toBe(text);
});

test.each<[LibraryKind, string, string]>([
  [
    'commands',
    '---\nname: "Ship"\nenabled: true\ndescription: "Release steps"\n---\n\nDo it.\n',
    '---\nname: "Ship"\nenabled: false\ndescription: "Release steps"\n---\n\nDo it.!\n',
  ],
  [
    'commands',
    '---\nargument-hint: [a]\ntools:\n  - Read\ndescription: >\n  Release\n  steps\n---\nDo it.',
    '---\nname: "ship"\nenabled: false\ndescription: "Release steps"\nargument-hint: [a]\ntools:\n  - Read\n---\n\nDo it.!\n',
  ],
  [
    'commands',
    '---\ndescription: 42\n---\nDo it.',
    '---\nname: "ship"\nenabled: false\ndescription: 42\n---\n\nDo it.!\n',
  ],
  [
    'rules',
    '---\ndescription: By hand\nglobs: *.ts\n---\n---\nAlways: this\n---\nAnd that.',
    '---\nname: "ship"\nenabled: false\ndescription: By hand\nglobs: *.ts\n---\n\n---\nAlways: this\n---\nAnd that.!\n',
  ],
])('changing one of the %s loses nothing else of it', async (kind, before, after) => {
  // Each case is switched off and gets a "!" at its end, so the file is built anew. A missing name
  // comes from the file name and goes to the top with the state. The folded description becomes
  // one quoted line, but 42 is no text and stays unquoted. In the last case the body itself begins
  // with dashes and must not be taken for front matter.
  const { read } = await libraryWith({ [`${kind}/ship.md`]: before });
  await switchItem(kind, '!');
  expect(await read(`${kind}/ship.md`)).toBe(after);
});

test.each<[LibraryKind, string]>([
  ['skills', 'skills/pdf/SKILL.md'],
  ['rules', 'rules/brief.md'],
  ['commands', 'commands/ship.md'],
])('a switch changes nothing but the state of %s', async (kind, file) => {
  // The quotes, the spaces before the remark and the missing line feed at the end would all be
  // lost if the file were built anew.
  const { read } = await libraryWith({ [file]: "---\nmodel: 'large'   # fast\n---\nDo it." });
  expect(await switchItem(kind)).toMatchObject({ enabled: false });
  // The new field goes to the end of the front matter, and no name is added. The second switch
  // then changes this line in place.
  expect(await read(file)).toBe("---\nmodel: 'large'   # fast\nenabled: false\n---\nDo it.");
  expect(await switchItem(kind)).toMatchObject({ enabled: true });
  expect(await read(file)).toBe("---\nmodel: 'large'   # fast\nenabled: true\n---\nDo it.");
});

test('a description can be changed and taken away', async () => {
  const { read, pathOf } = await libraryWith({ 'commands/a.md': '---\ndescription: Old\n---\nDo it.' });
  // A path may be relative to the folder of its kind, as here, or absolute, as in the second
  // update.
  const item = { kind: 'commands', scope: 'user', path: 'a.md', name: 'a', content: 'Do it.' } as const;
  expect(await updateScopedItem({ ...item, description: ' New ' })).toMatchObject({ description: 'New' });
  // An empty description takes the line away. Leaving the description out would keep the old one,
  // which is what a switch relies on.
  await updateScopedItem({ ...item, path: pathOf('commands/a.md'), description: '' });
  expect(await read('commands/a.md')).toBe('---\nname: "a"\nenabled: true\n---\n\nDo it.\n');
});

test('refuses what would reach beyond the scope, or damage a file', async () => {
  const { pathOf } = await libraryWith({ 'settings.json': '{}' });
  const item = { kind: 'rules', scope: 'user', name: 'a' } as const;
  const outside = 'Path is outside the scoped directory.';
  // The settings lie next to the rules folder, one step up. The relative path and the absolute one
  // below must both be refused.
  await expect(updateScopedItem({ ...item, path: '../settings.json' })).rejects.toThrow(outside);
  const trash = vi.fn();
  await expect(deleteScopedItem({ ...item, path: pathOf('settings.json') }, trash)).rejects.toThrow(outside);
  // The path has to be checked before anything is handed to the trash.
  expect(trash).not.toHaveBeenCalled();
  await expect(createScopedItem({ ...item, scope: 'project' })).rejects.toThrow(
    'Project scope requires an open workspace.',
  );
  await mkdir(pathOf('rules'));
  // In latin1 the last letter is the single byte E9, which is not valid UTF-8 at the end of a
  // text. Read leniently it would become a replacement character, and saving would destroy the
  // letter for good.
  await writeFile(pathOf('rules/latin.md'), Buffer.from('caf\xe9', 'latin1'));
  await expect(updateScopedItem({ ...item, path: 'latin.md' })).rejects.toThrow('not UTF-8 text');
});

test('no link of a project makes an item of a file outside of it, nor changes one there', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  onTestFinished(() => warn.mockRestore());
  const { workspaceRoot, pathOf, read } = await libraryWith({
    'private.md': 'Private',
    'project/skills/own/SKILL.md': 'Own',
    'project/skills/within/notes.md': '',
    'project/skills/outside/notes.md': '',
    'project/rules/own.md': 'Own',
  });
  // This link stays within the project, so its skill is listed like any other. The two links below
  // lead to a file of the user.
  await symlink('../own/SKILL.md', pathOf('project/skills/within/SKILL.md'));
  await symlink(pathOf('private.md'), pathOf('project/skills/outside/SKILL.md'));
  await symlink(pathOf('private.md'), pathOf('project/rules/outside.md'));
  const skills = await listScopedItems(workspaceRoot, 'project', 'skills');
  expect(skills.map(({ content }) => content)).toEqual(['Own', 'Own']);

  const trash = vi.fn();
  const skill = { workspaceRoot, scope: 'project', kind: 'skills', path: 'outside/SKILL.md' } as const;
  const rule = { ...skill, kind: 'rules', path: 'outside.md' } as const;
  // These are functions, so that each change starts only when its turn comes and its rejection is
  // awaited at once.
  for (const change of [
    () => updateScopedItem({ ...skill, name: 'SKILL', content: 'Private', enabled: false }),
    () => updateScopedItem({ ...rule, name: 'outside', content: 'Private', enabled: false }),
    () => deleteScopedItem(rule, trash),
  ]) {
    await expect(change()).rejects.toThrow('leads out of the project');
  }
  expect(trash).not.toHaveBeenCalled();
  // The refusals alone would not prove that nothing was written first.
  expect(await read('private.md')).toBe('Private');
});

test('projects can share a folder of rules, which are changed there', async () => {
  const { workspaceRoot, pathOf, read } = await libraryWith({
    'shared/a.md': 'A',
    'project/commands/b.md': '',
  });
  // Here the whole folder is the link, not a single file in it, and that is allowed. The command
  // was written only so that the project's .orvanteel folder exists to hold the link.
  await symlink(pathOf('shared'), pathOf('project/rules'));
  const [rule] = await listScopedItems(workspaceRoot, 'all', 'rules');
  await updateScopedItem({ ...rule!, workspaceRoot, content: 'B' });
  await createScopedItem({ workspaceRoot, scope: 'project', kind: 'rules', name: 'c', content: 'C' });
  expect(await read('shared/a.md')).toContain('B');
  // The new rule lands in the shared folder too, next to the changed one, so the link itself was
  // kept.
  expect(await readdir(pathOf('shared'))).toEqual(['a.md', 'c.md']);
});

test('a deleted skill goes to the trash, with its folder when nothing else is in it', async () => {
  const { pathOf } = await libraryWith({
    'skills/a/SKILL.md': 'A',
    'skills/b/SKILL.md': 'B',
    'skills/b/form.pdf': '',
  });
  const trashed: string[] = [];
  // It really removes what it is given, so that the second round of deletions finds the files
  // gone.
  const trash = async (path: string) => {
    trashed.push(path);
    await rm(path, { recursive: true });
  };
  for (const path of ['a/SKILL.md', pathOf('skills/b/SKILL.md')]) {
    await deleteScopedItem({ kind: 'skills', scope: 'user', path }, trash);
  }
  // Skill "a" was alone in its folder, which goes as a whole. The folder of "b" also holds a form,
  // so only the skill file is taken.
  expect(trashed).toEqual([pathOf('skills/a'), pathOf('skills/b/SKILL.md')]);
  for (const path of ['a/SKILL.md', 'b/SKILL.md']) {
    await expect(deleteScopedItem({ kind: 'skills', scope: 'user', path }, trash)).rejects.toThrow('ENOENT');
  }
  expect(await readdir(pathOf('skills/b'))).toEqual(['form.pdf']);
});

test("the project's command goes before the user's of the same name, unless it is switched off", async () => {
  const { workspaceRoot } = await libraryWith({
    'commands/ship-it.md': '---\nname: Zebra\n---\nUser',
    'commands/→.md': '---\nname: Release\n---\nR',
    'project/commands/Ship It.md': 'Project',
    'commands/check.md': 'User',
    'project/commands/check.md': '---\nenabled: false\n---\nProject',
  });
  // The slug comes from the file name: "ship-it" and not "zebra". An arrow gives no usable slug,
  // so there the name "Release" steps in. The project's "Ship It.md" has the same slug as the
  // user's file and wins, but its switched-off "check" leaves the place to the user's.
  expect((await listScopedCommands(workspaceRoot)).map(({ slug, content }) => [slug, content])).toEqual([
    ['check', 'User'],
    ['release', 'R'],
    ['ship-it', 'Project'],
  ]);
  // What is looked for is brought into the form of a slug as well, so case and spaces don't
  // matter.
  expect(await findScopedCommandBySlug(workspaceRoot, 'SHIP it')).toMatchObject({ content: 'Project' });
  expect(await findScopedCommandBySlug(workspaceRoot, '?')).toBeNull();
});
