import { existsSync } from 'node:fs';
import { access, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { appForTest, homeForTest } from '../appForTest.ts';
import { installPackage } from '../installedPackage.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';

test.skipIf(!existsSync('/usr/bin/dpkg'))(
  'the installed package works with what its user’s shell sets up, and leaves their data when it is removed',
  async () => {
    const installed = await installPackage();
    onTestFinished(() => installed.deleteAll());
    const home = await homeForTest();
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
    await app.close();

    // Folders in which something was written would stay.
    await installed.remove();
    expect(existsSync(join(installed.root, 'usr'))).toBe(false);
    await access(join(home, '.orvanteel', 'workspaces'));
  },
);
