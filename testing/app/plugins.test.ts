import { mkdir, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import trustLocalhost from '../httpsAuthority.ts';
import { appForTest } from '../appForTest.ts';
import { folderForTest } from '../folderForTest.ts';
import { OAuthProvider } from '../oauthProvider.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { startExamplePlugins } from '../service/examplePlugins.ts';
import { pluginEntry } from '../pluginEntry.ts';
import { serviceForTest } from '../service/forTests.ts';

test('skills of installed plugins reach the slash menu and the agent, which can read them', async () => {
  const service = await serviceForTest();
  const examples = await startExamplePlugins();
  onTestFinished(() => examples.close());
  const app = await appForTest({ backendUrl: service.url, env: examples.env });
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
  expect(context.skills.map(({ name }: { name: string }) => name).sort()).toEqual([
    'commit-message',
    'next-task',
    'plain-words',
    'release-notes',
  ]);
  expect(messages.at(-1)?.text).toContain('List what users will notice');
  expect(JSON.stringify(await read)).toContain('Prefer short words');
});

test.runIf(process.platform === 'linux')(
  "a plugin's server is signed in to from the chat that needs it, and stays connected for the next",
  async () => {
    onTestFinished(trustLocalhost());
    const provider = await OAuthProvider.start();
    provider.content = [{ type: 'text', text: 'Three ships are due.' }];
    const home = await folderForTest();
    const entry = pluginEntry({ name: 'Harbour log', servers: { log: provider.resource } });
    const folder = join(home, '.orvanteel/desktop/plugins/acme', entry.revision);
    await mkdir(folder, { recursive: true });
    await writeFile(join(folder, '.orvanteel-install.json'), JSON.stringify(entry));
    await writeFile(
      join(home, 'xdg-open'),
      `#!/bin/sh\nexec "${process.execPath}" -e 'fetch(process.argv[1])' "$1"\n`,
      { mode: 0o755 },
    );

    const service = await serviceForTest();
    const app = await appForTest({
      home,
      backendUrl: service.url,
      env: {
        // The application must know where the plugin comes from.
        ORVANTEEL_GITHUB_ORIGIN: 'https://github.com',
        PATH: home + delimiter + process.env.PATH,
        NODE_EXTRA_CA_CERTS: process.env.NODE_EXTRA_CA_CERTS,
      },
    });
    await openProject(app, 'harbour');
    const ask = 'use `due` of `plugin-acme-log` with {}';
    await sendMessage(app, ask);
    await app.click('button', 'Connect');
    await app.waitFor('button', 'Send message');
    expect(await app.text('log', 'Conversation')).toContain('Harbour log connected');
    await sendMessage(app, ask);
    await app.click('button', /^Allow/);
    await expect.poll(() => app.text('log', 'Conversation')).toMatch(/Three ships are due/);
  },
);
