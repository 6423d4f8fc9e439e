import { expect, onTestFinished, test } from 'vitest';
import { launchApp } from '../driver.ts';
import { openProject } from '../openProject.ts';
import { startExamplePlugins } from '../service/examplePlugins.ts';
import { serviceForTest } from '../service/forTests.ts';

test('skills of installed plugins reach the slash menu and the agent, which can read them', async () => {
  const service = await serviceForTest();
  const examples = await startExamplePlugins();
  onTestFinished(() => examples.close());
  const app = await launchApp({ backendUrl: service.url, env: examples.env });
  onTestFinished(() => app.close());
  await openProject(app, 'project');

  const listed = await app.evaluate(async marketplace => {
    const changed = new Promise<void>(resolve => orvanteelDesktop.onPluginCatalogChanged(resolve));
    await orvanteelDesktop.checkPluginCatalog(true);
    await changed;
    await orvanteelDesktop.addPluginMarketplace(marketplace);
    const { rows, status } = await orvanteelDesktop.listPlugins();
    for (const name of ['Clear writing', 'Task board', 'release-notes']) {
      const row = rows.find(each => each.name === name)!;
      const inspection = row.community && (await orvanteelDesktop.inspectPlugin(row.id));
      const { id, fingerprint } = inspection && 'plugin' in inspection ? inspection.plugin : row;
      await orvanteelDesktop.changePlugin(id, 'install', fingerprint);
    }
    return { status, names: rows.map(({ name }) => name) };
  }, examples.marketplace);
  expect(listed).toEqual({
    status: 'ready',
    names: ['Clear writing', 'Careful review', 'Task board', 'release-notes', 'spell-check', 'guard'],
  });

  await app.type('textbox', /^Message/, 'For v2: /release');
  await app.click('option', /release-notes/);
  const read = new Promise(resolve => {
    service.turn(async turn => {
      const skill = turn.request.context.skills!.find(({ name }) => name === 'plain-words')!;
      resolve(await turn.tool('read_file', { target_file: skill.fullPath }));
      await turn.reply('Done.');
    });
  });
  await app.press('Enter');
  const { context, messages } = (await service.request('/api/chat/stream')).body;
  // The server of the task board isn't connected, so its skill would be of no use.
  expect(context.skills.map(({ name }: { name: string }) => name)).toEqual([
    'release-notes',
    'plain-words',
    'commit-message',
  ]);
  expect(messages.at(-1)?.text).toContain('List what users will notice');
  expect(JSON.stringify(await read)).toContain('Prefer short words');
});
