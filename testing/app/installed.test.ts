import { existsSync } from 'node:fs';
import { access, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { appForTest } from '../appForTest.ts';
import { folderForTest } from '../folderForTest.ts';
import { installPackage } from '../installedPackage.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';

test.skipIf(!existsSync('/usr/bin/dpkg'))(
  'the installed package works with what its user’s shell sets up; removed, it leaves their data, and goes on until it is closed',
  async () => {
    const installed = await installPackage();
    onTestFinished(() => installed.deleteAll());
    const home = await folderForTest();
    await writeFile(join(home, '.bash_profile'), 'echo Welcome\nexport HARBOUR="from the shell"\n');
    const service = await serviceForTest();
    const app = await appForTest({
      home,
      installed: installed.command,
      backendUrl: service.url,
      env: { SHELL: '/bin/bash' },
    });

    await openProject(app, 'harbour', { 'tide.txt': 'The tide is out.\n' });
    const seen: unknown[] = [];
    service.turn(async turn => {
      seen.push(await turn.tool('grep', { pattern: 'tide', path: '.' }));
      seen.push(await turn.tool('run_terminal_cmd', { command: 'echo "$HARBOUR"' }));
      turn.reply('Low tide.');
    });
    await sendMessage(app, 'How is the tide?');
    await app.click('button', 'Run');
    await expect.poll(() => app.text('log', 'Conversation')).toMatch(/How is the tide\?[^]*Low tide\./);
    expect(JSON.stringify(seen)).toMatch(/The tide is out[^]*from the shell/);

    // The last file that it loads for the time when they are gone.
    await expect
      .poll(() => readFile(`/proc/${app.pid}/maps`, 'utf8'), { timeout: 60_000 })
      .toMatch(/pty\.node/);
    // Folders in which something was written would stay.
    await installed.remove();
    expect(existsSync(join(installed.root, 'usr'))).toBe(false);
    // Whoever still works in it can go on, also with parts that they had not used before.
    await app.click('button', 'Show right panel');
    const panel = app.within('complementary', 'Right panel');
    await panel.within('region', 'Files').click('treeitem', 'tide.txt');
    await panel.waitFor('textbox', /tide\.txt/);
    await app.click('button', 'New tab');
    await app.click('menuitem', 'Terminal');
    const screen = () =>
      app.evaluate(() => document.querySelector<HTMLElement>('.right-pane .xterm-rows')?.innerText ?? '');
    await expect.poll(screen).toMatch(/[$#] /);
    await app.close();
    await access(join(home, '.orvanteel', 'workspaces'));
  },
);
