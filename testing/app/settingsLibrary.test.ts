/*
 * Drives the settings page for rules, skills and commands in a running app and checks what ends up
 * in the Markdown files on disk. User entries lie under `.orvanteel` in app.home, project entries
 * under `.orvanteel` in the opened project. Most steps act through roles and labels as a user
 * would, then poll the file, since a click returns before the write is sure to be done. Some tests
 * write files themselves, before or while the page is open, to show that the app takes up and
 * keeps what others wrote.
 */
import { appendFile, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import type { LibraryKind } from '../../src/protocol/settings/settingsRequests.ts';
import { sharedApp } from '../appForTest.ts';
import type { RunningApp } from '../driver.ts';
import { openProject } from '../openProject.ts';

async function openLibrary() {
  const app = await sharedApp();
  const project = await openProject(app, 'harbour');
  await app.press('Control+,');
  await app.click('button', 'Rules + Skills + Commands');
  await app.waitFor('heading', 'Skills');
  return { app, project };
}

/**
 * Makes the missing parent folders first, as writeFile does not. A file that is already there is
 * overwritten.
 */
async function put(path: string, text: string) {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
}

/**
 * Ends with an empty line before the body: frontMatter('a: 1') gives '---\na: 1\n---\n\n'. Quotes
 * in the lines are kept as given, so the tests can tell quoted values from bare ones.
 */
const frontMatter = (...lines: string[]) => `---\n${lines.join('\n')}\n---\n\n`;

/** Each begins as the form gives it, is edited, switched off and on, and deleted. */
const cases: {
  /**
   * Serves as the folder name below `.orvanteel` and, without its last letter, as the end of the
   * menu entry: 'rules' gives 'User rule'.
   */
  kind: LibraryKind;
  title: string;
  /**
   * Relative to the folder of the kind. The typed name Say “hello” becomes say-hello; a skill gets
   * a folder of that name with SKILL.md in it.
   */
  file: string;
  /**
   * The file after the first save. The body gains a final line break, and a skill also gets a
   * description, here "First", the first line of its text.
   */
  written: string;
  /**
   * Typed over the whole content. For the skill it brings its own front matter, which has to merge
   * with the stored one; for the command it holds a placeholder.
   */
  edit: string;
  /**
   * The skill takes name, tags and description from the typed front matter and keeps enabled:
   * true. In the command, {command-name} has become say-hello, the file's name without its ending.
   */
  edited: string;
}[] = [
  {
    kind: 'rules',
    title: 'Rules',
    file: 'say-hello.md',
    written: `${frontMatter('name: "Say “hello”"', 'enabled: true')}First\n\n  second\n`,
    edit: 'Edited\n"\\\\"',
    edited: `${frontMatter('name: "Say “hello”"', 'enabled: true')}Edited\n"\\\\"\n`,
  },
  {
    kind: 'skills',
    title: 'Skills',
    file: 'say-hello/SKILL.md',
    written: `${frontMatter('name: "Say “hello”"', 'enabled: true', 'description: "First"')}First\n\n  second\n`,
    edit: '---\nname: "C:\\\\data"\ntags: [a, b]\ndescription: Reads\n---\nEdited',
    edited: `${frontMatter('name: "C:\\\\data"', 'tags: [a, b]', 'description: "Reads"', 'enabled: true')}Edited\n`,
  },
  {
    kind: 'commands',
    title: 'Commands',
    file: 'say-hello.md',
    written: `${frontMatter('name: "Say “hello”"', 'enabled: true')}First\n\n  second\n`,
    edit: 'Call /{command-name}',
    edited: `${frontMatter('name: "Say “hello”"', 'enabled: true')}Call /say-hello\n`,
  },
];

test('screen readers hear of the rows that are out of view', async () => {
  const app = await sharedApp();
  const project = await openProject(app, 'harbour');
  for (let index = 0; index < 60; index++) {
    // Plain files without front matter count as skills too and are listed under their file name,
    // so skill-59.md gives the button 'Delete skill-59'.
    await put(join(project, `.orvanteel/skills/skill-${index}.md`), 'Text');
  }
  await app.press('Control+,');
  await app.click('button', 'Rules + Skills + Commands');
  await app.waitFor('button', 'Delete skill-59');
});

test('rules, skills and commands of both scopes are made, edited, switched and deleted', async () => {
  const { app, project } = await openLibrary();
  for (const [scope, root] of [
    ['User', app.home],
    ['Project', project],
  ] as const) {
    // Each round deletes what it made, so the next one for the same folder could use the name
    // say-hello again.
    for (const { kind, title, file, written, edit, edited } of cases) {
      const path = join(root, '.orvanteel', kind, file);
      // A file that does not exist yet reads as '', so polling goes on until it is written. The
      // message puts the path into a failure, which would otherwise not tell which round it was.
      const holds = (text: string) =>
        expect.poll(() => readFile(path, 'utf8').catch(() => ''), { message: path }).toBe(text);
      const card = app.within('region', title);
      await card.click('button', 'New');
      await app.click('menuitem', `${scope} ${kind.slice(0, -1)}`);
      // Saving without a name must leave the form open, because the next lines fill in the same
      // one.
      await card.click('button', 'Save');
      expect(await card.text('alert')).toBe('Name is required.');
      // Commands label this field 'Command file name', which /Name/ alone would miss because of
      // its small n.
      await card.fill('textbox', /Name|Command file name/, 'Say “hello”');
      await card.fill('textbox', 'Content', 'First\n\n  second');
      await card.click('button', 'Save');
      await holds(written);

      // The ^ keeps out the button `Delete Say “hello”`, which contains the name as well.
      await card.click('button', /^Say “hello”/);
      await card.fill('textbox', 'Content', edit);
      await card.click('button', 'Save');
      await holds(edited);
      // The edit renamed the skill. In the file the name reads "C:\\data", with the backslash
      // escaped inside the quotes, while the page shows a single one. The skill's file stays at
      // its old path.
      const name = kind === 'skills' ? 'C:\\data' : 'Say “hello”';
      await card.click('switch', `Toggle ${name}`);
      await holds(edited.replace('enabled: true', 'enabled: false'));
      await card.click('switch', `Toggle ${name}`);
      await holds(edited);
      // Opened and saved as it is, again and again, it stays the same.
      await card.click('button', new RegExp(`^${name.replace('\\', '.')}`));
      await card.click('button', 'Save');
      // The file already holds this text before the save, so the poll below could pass too soon by
      // itself. The row is therefore awaited first.
      await card.waitFor('switch', `Toggle ${name}`);
      await holds(edited);

      await card.click('button', `Delete ${name}`);
      await card.waitForGone('switch', `Toggle ${name}`);
      // The folder of the kind remains but is empty. For a skill this means that its own folder is
      // gone, not just SKILL.md.
      expect(await readdir(join(root, '.orvanteel', kind))).toEqual([]);
    }
  }
});

test('by keyboard, a new rule goes where it was meant at last, and the keyboard where it can go on', async () => {
  const { app, project } = await openLibrary();
  const card = app.within('region', 'Rules');
  // Needs the focus on New, since Enter is what opens the menu. User is one ArrowDown away and
  // Project two. It ends with the focus in the one Name field.
  const choose = async (entry: 'User' | 'Project') => {
    await app.press('Enter');
    await app.waitFor('menuitem', `${entry} rule`);
    await app.press('ArrowDown');
    if (entry === 'Project') await app.press('ArrowDown');
    await app.press('Enter');
    await expect.poll(() => card.findAll('textbox', 'Name')).toMatchObject([{ focused: true }]);
  };
  const isOnNew = () => expect.poll(() => card.findAll('button', 'New')).toMatchObject([{ focused: true }]);
  await card.click('button', 'New');
  // Escape has to give the focus back to New, or the Enter in choose would go elsewhere.
  await app.press('Escape');
  await choose('User');
  await app.type('textbox', 'Name', 'kind');
  await app.press('Shift+Tab');
  await isOnNew();
  // The name typed for the user rule is not typed again, so the form must keep 'kind' while the
  // target changes to the project.
  await choose('Project');
  await writeAndSave(app, 'Be kind.');
  await card.waitFor('switch', 'Toggle kind');
  await isOnNew();
  expect(await readFile(join(project, '.orvanteel/rules/kind.md'), 'utf8')).toMatch(/\nBe kind\.\n$/);
});

test('Enter in the name of a new command leads to the part of its text that is to be written', async () => {
  const { app } = await openLibrary();
  const card = app.within('region', 'Commands');
  await card.click('button', 'New');
  await app.click('menuitem', 'User command');
  await card.type('textbox', 'Command file name', 'tag');
  await writeAndSave(app, 'Tag it.');
  await card.waitFor('switch', 'Toggle tag');
  // The text has to land between the heading and the closing sentence of the prefilled content.
  // With the caret elsewhere, this pattern would not match.
  expect(await readFile(join(app.home, '.orvanteel/commands/tag.md'), 'utf8')).toMatch(
    /\n# tag\n\nTag it\.\n\nThis command will be available in chat with \/tag\n$/,
  );
  await card.click('button', 'Delete tag');
});

/** By keyboard, from the name on. */
async function writeAndSave(app: RunningApp, text: string) {
  // Enter in the name moves on to the content instead of saving. insertText then enters the whole
  // text at once without key presses, Tab reaches Save and the last Enter presses it.
  await app.press('Enter');
  await app.session.send('Input.insertText', { text });
  await app.press('Tab');
  await app.press('Enter');
}

test('what other programs have written since the tab was opened stays', async () => {
  const { app, project } = await openLibrary();
  const rule = join(app.home, '.orvanteel/rules/brief.md');
  const command = join(project, '.orvanteel/commands/ship.md');
  await put(rule, 'Be brief.\r\n');
  await put(command, `${frontMatter('name: Ship', 'description: Release steps', 'model: large')}Tag it.\n`);
  // Both files were put after the page had opened, so the tab is changed and changed back before
  // their rows are awaited.
  await app.click('tab', 'User');
  await app.click('tab', 'All');
  await app.waitFor('switch', 'Toggle brief');
  await app.waitFor('switch', 'Toggle Ship');

  // The rows are already shown when this is added, so a switch that wrote back the text loaded
  // earlier would lose these lines. The new front matter must also take over the \r\n of the rule.
  await appendFile(rule, 'second line\r\n');
  await appendFile(command, 'Then rest.\n');
  await app.click('switch', 'Toggle brief');
  await expect
    .poll(() => readFile(rule, 'utf8'))
    .toBe('---\r\nenabled: false\r\n---\r\n\r\nBe brief.\r\nsecond line\r\n');
  await app.click('switch', 'Toggle Ship');
  // Switching only adds the enabled line at the end; the other lines stay unquoted and in their
  // order. Saving the form, further below, rewrites the head with quotes and a new order, yet
  // keeps the unfamiliar model line.
  const switched = frontMatter('name: Ship', 'description: Release steps', 'model: large', 'enabled: false');
  await expect.poll(() => readFile(command, 'utf8')).toBe(`${switched}Tag it.\nThen rest.\n`);

  await appendFile(command, 'And again.\n');
  await app.click('button', /^Ship/);
  // The final line break is not part of the field: '!' comes right after 'And again.', and saving
  // adds the break again.
  await app.type('textbox', 'Content', '!');
  await app.click('button', 'Save');
  const head = frontMatter('name: "Ship"', 'enabled: false', 'description: "Release steps"', 'model: large');
  await expect.poll(() => readFile(command, 'utf8')).toBe(`${head}Tag it.\nThen rest.\nAnd again.!\n`);
  await rm(rule);
});

test("other tools' skills are found, enabled where they are, and imported", async () => {
  const { app, project } = await openLibrary();
  const text = '---\nname: PDF\ndescription: Reads them\n---\n\nOpen the file.\n';
  const paths = [
    join(app.home, '.claude/skills/one/SKILL.md'),
    join(app.home, '.codex/skills/two/SKILL.md'),
    join(project, '.agents/skills/three/SKILL.md'),
    join(project, '.cursor/skills/four/SKILL.md'),
  ];
  // Gives the skills the names PDF 0 to PDF 3, so each row can be told from the others and traced
  // back to its index in paths.
  for (const [index, path] of paths.entries()) await put(path, text.replace('PDF', `PDF ${index}`));
  const discovery = 'Discover third-party skills and tools';
  // Discovery is on at first, so this click turns it off and the config must say false.
  await app.click('switch', discovery);
  await app.waitFor('status');
  await expect.poll(() => app.text('region', 'Skills')).toContain('Turn on discovery above');
  const config = async () => JSON.parse(await readFile(join(app.home, '.orvanteel/config.json'), 'utf8'));
  await expect.poll(async () => (await config()).rulesSkillsCommands.thirdPartyDiscovery.enabled).toBe(false);
  await app.click('switch', discovery);
  for (const index of paths.keys()) await app.waitFor('switch', `Enable PDF ${index}`);
  await app.click('switch', 'Enable PDF 2');
  // Enabling is recorded in the app's config under the full path of SKILL.md. The skills left
  // alone get no entry.
  await expect
    .poll(async () => (await config()).rulesSkillsCommands.externalSkillEnabled)
    .toEqual({ [paths[2]!]: true });

  await importSkill(app, paths[0]!);
  // The folder comes from the skill's name, 'PDF 0' to pdf-0, and not from its source folder,
  // which is called one.
  const imported = join(project, '.orvanteel/skills/pdf-0/SKILL.md');
  await expect.poll(() => readFile(imported, 'utf8').catch(() => '')).toContain('Open the file.\n');
  // Neither enabling nor importing may touch the files of the other tools, so the import has to be
  // a copy.
  for (const [index, path] of paths.entries())
    expect(await readFile(path, 'utf8')).toBe(text.replace('PDF', `PDF ${index}`));
});

/** The page has no button for it; other programs on the same bridge do. */
async function importSkill(app: RunningApp, path: string) {
  // The function runs in the page and cannot see the variables here, so path is handed over as an
  // argument and arrives as source.
  await app.evaluate(source => {
    const request = {
      type: 'settings:importExternalSkill',
      requestId: 'import',
      path: source,
      targetScope: 'project',
    };
    (globalThis as any).orvanteelHost.postMessage(request);
  }, path);
}
