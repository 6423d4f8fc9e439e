import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { appForTest } from '../appForTest.ts';
import { openProject } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';

test("the agent gets the user's and the project's rules and skills, and what the message attaches", async () => {
  const service = await serviceForTest();
  const app = await appForTest({ backendUrl: service.url });
  const project = await openProject(app, 'project');
  const skill = '---\nname: Release notes\ndescription: Writes them\n---\nList every change.';
  for (const [path, text] of [
    [join(app.home, '.orvanteel/rules/brief.md'), 'Be brief.'],
    [join(project, '.orvanteel/rules/tabs.md'), '---\nname: Tabs\n---\nIndent with tabs.'],
    [join(project, '.orvanteel/rules/off.md'), '---\nenabled: false\n---\nUnused.'],
    [join(app.home, '.orvanteel/commands/ship.md'), 'From the user.'],
    [join(project, '.orvanteel/commands/ship.md'), '---\ndescription: Release steps\n---\nTag it first.'],
    [join(project, '.orvanteel/skills/notes/SKILL.md'), skill],
  ] as const) {
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, text);
  }

  await app.type('textbox', /^Message/, '/');
  await app.waitFor('option', /Release notes/);
  await app.type('textbox', /^Message/, 'ship');
  await app.click('option', /ship.*Release steps/);
  await app.type('textbox', /^Message/, 'with /release');
  await app.click('option', /Release notes/);
  service.turn(turn => turn.reply('Done.'));
  await app.press('Enter');
  const { context, messages } = (await service.request('/api/chat/stream')).body;
  expect(context.rules).toEqual([
    { name: 'brief', content: 'Be brief.' },
    { name: 'Tabs', content: 'Indent with tabs.' },
  ]);
  const fullPath = join(project, '.orvanteel/skills/notes/SKILL.md');
  expect(context.skills).toEqual([{ name: 'Release notes', description: 'Writes them', fullPath }]);
  expect(messages.at(-1)?.text).toMatch(/\nTag it first\.\n[^]*\nList every change\.\n/);
  await app.click('button', 'Command /ship');
  await app.waitFor('tab', /ship\.md/);
});
