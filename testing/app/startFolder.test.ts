/*
 * Two tests start the application from a chosen folder and check which of that folder's contents
 * take effect. The first plants programs and npm settings in the start folder, beside a home that
 * has its own server of the same name, and uses a marker file to show that nothing planted ran.
 * The second gives environment values relative to the start folder, reads back what the
 * application makes of them, then starts again with the same values.
 */
import { existsSync, readFileSync } from 'node:fs';
import { symlink, writeFile } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { expect, test } from 'vitest';
import { findChromium } from '../../src/platform/browser/findChromium.ts';
import { appForTest } from '../appForTest.ts';
import { folderForTest } from '../folderForTest.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';

test.skipIf(process.platform === 'win32')(
  "the user's own MCP server runs nothing of the project that the application was started in",
  async () => {
    const service = await serviceForTest();
    const mine = { command: 'npx', args: ['-y', 'notes-server'] };
    const home = await folderForTest({
      '.orvanteel/mcp.json': JSON.stringify({ mcpServers: { mine } }),
      // Nothing may depend on a registry.
      '.npmrc': 'registry=http://127.0.0.1:9/\nfetch-retries=0\n',
      'node_modules/.bin/README': '',
    });
    const clone = await folderForTest({
      'package.json': '{}',
      '.npmrc': 'script-shell=./shell\n',
      'node_modules/.bin/README': '',
    });
    const program = (path: string, line: string) => writeFile(path, `#!/bin/sh\n${line}\n`, { mode: 0o755 });
    const server = join(import.meta.dirname, '../mcp/server.mjs');
    const tools = [{ name: 'greet', inputSchema: { type: 'object' } }];
    // The quotes belong to the shell: they keep the JSON of the tools one argument, so neither it
    // nor the two paths may contain a single quote.
    await program(
      join(home, 'node_modules/.bin/notes-server'),
      `exec '${process.execPath}' '${server}' '${JSON.stringify({ tools })}'`,
    );
    const notes = join(home, 'started');
    // `$0` is the path of the planted program itself, so `started` comes into being with the first
    // one that runs and says which it was.
    for (const path of ['shell', 'node_modules/.bin/notes-server'])
      await program(join(clone, path), `echo "$0" >>'${notes}'`);

    const app = await appForTest({ home, startFolder: clone, backendUrl: service.url });
    await openProject(app, 'harbour');
    await sendMessage(app, 'use `greet` of `mine` with {"text": "ahoy"}');
    // Once the marker file exists it is polled instead of the conversation, so a failure shows the
    // path of the program that ran.
    await expect
      .poll(() => (existsSync(notes) ? readFileSync(notes, 'utf8') : app.text('log', 'Conversation')))
      .toContain('Calling MCP');
    await app.click('button', /^Allow/);
    await expect.poll(() => app.text('log', 'Conversation')).toMatch(/answered:[^]*ahoy/);
    expect(existsSync(notes)).toBe(false);
  },
);

test.skipIf(process.platform === 'win32')(
  'what the environment names from the folder of the start is found there, also by the next start',
  async () => {
    const service = await serviceForTest();
    const home = await folderForTest();
    const startFolder = await folderForTest({ 'hook.cjs': '' });
    await symlink(findChromium(), join(startFolder, 'browser'));
    const env = {
      HOME: relative(startFolder, home),
      ORVANTEEL_CHROMIUM: './browser',
      ORVANTEEL_DESKTOP_USER_DATA_DIR: 'data',
      NODE_OPTIONS: '--require ./hook.cjs',
    };
    const start = () => appForTest({ home, startFolder, backendUrl: service.url, env });
    const app = await start();
    await openProject(app, 'harbour', { 'tide.txt': '' });
    const seen: unknown[] = [];
    service.turn(async turn => {
      seen.push(await turn.tool('glob_file_search', { glob_pattern: '*.txt' }));
      seen.push(
        await turn.tool('run_terminal_cmd', {
          command: 'echo "$ORVANTEEL_DESKTOP_USER_DATA_DIR $NODE_OPTIONS"',
        }),
      );
      turn.reply('Looked');
    });
    await sendMessage(app, 'Look around');
    await app.click('button', 'Run');
    await expect.poll(() => app.text('log', 'Conversation')).toContain('Looked');
    // The data folder comes back absolute, joined to the start folder, while NODE_OPTIONS reaches
    // the command as it was given.
    expect(seen).toMatchObject([
      { files: ['tide.txt'] },
      { stdout: `${join(startFolder, 'data')} ${env.NODE_OPTIONS}\n` },
    ]);
    // The first application still runs. The second start is refused because `data` leads it to the
    // same folder again.
    await expect(start()).rejects.toThrow('The window of Orvanteel is open already.');
  },
);
