import { chmod, cp, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { onTestFinished, test } from 'vitest';
import type { OrvanteelDesktop } from '../../src/protocol/desktopApi.ts';
import { launchApp } from '../driver.ts';
import { createScratchHome, deleteFolder } from '../driver/scratchHome.ts';

declare const orvanteelDesktop: OrvanteelDesktop;

const root = join(import.meta.dirname, '../..');

/** The application as it is without its sources. */
async function installedCopy() {
  const folder = await mkdtemp(join(root, 'node_modules/.cache/installed-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  await cp(join(root, 'dist'), join(folder, 'dist'), { recursive: true });
  await cp(join(root, 'package.json'), join(folder, 'package.json'));
  return join(folder, 'dist/main/index.js');
}

test.skipIf(process.platform === 'win32')(
  'programs started by the installed application find what the login shell sets up',
  async () => {
    const home = await createScratchHome();
    onTestFinished(() => deleteFolder(home));
    const shell = join(home, 'shell');
    // In a terminal it is a plain one that sets up nothing.
    await writeFile(
      shell,
      '#!/bin/sh\n[ "$3" = -c ] || exec /bin/sh\necho hi\nexport FOO="from the shell"\neval "$4"\n',
    );
    await chmod(shell, 0o755);
    const app = await launchApp({ home, program: await installedCopy(), env: { SHELL: shell } });
    onTestFinished(() => app.close());
    await app.evaluate(async workspaceRoot => {
      const page = globalThis as any;
      page.output = '';
      orvanteelDesktop.onTerminalEvent(event => {
        if (event.type === 'data') page.output += event.data;
      });
      const { id: sessionId } = await orvanteelDesktop.createSession({ workspaceRoot });
      const { terminal } = await orvanteelDesktop.createTerminal({ sessionId });
      await orvanteelDesktop.writeTerminal({ id: terminal.id, data: 'echo "FOO is $FOO"\n' });
    }, home);
    await app.waitUntil("output.includes('FOO is from the shell')");
  },
);
