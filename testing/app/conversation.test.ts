import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { serviceForTest } from '../service/forTests.ts';
import { launchApp } from '../driver.ts';

test('holds a conversation about a project folder', async () => {
  const service = await serviceForTest();
  const app = await launchApp({ backendUrl: service.url });
  onTestFinished(() => app.close());
  await mkdir(join(app.home, 'harbour'));
  await writeFile(join(app.home, 'harbour', 'README.md'), '# Harbour\n');

  await app.within('navigation').click('button', 'Open Folder');
  await app.fill('textbox', 'Path', join(app.home, 'harbour'));
  await app.press('Enter');
  await app.click('button', 'Open');
  await app.type('textbox', /^Message/, 'Hello there');
  await app.press('Enter');
  await expect
    .poll(() => app.text('log', 'Conversation'), { timeout: 15_000 })
    .toMatch(/Hello there[^]*stand-in agent/);
  await app.waitFor('button', 'Send message');
});
