import { access, mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { appForTest } from '../appForTest.ts';
import type { RunningApp } from '../driver.ts';
import { folderForTest } from '../folderForTest.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';

const program = join(import.meta.dirname, '../mcp/server.mjs');
const tools = [{ name: 'greet', inputSchema: { type: 'object', properties: { text: { type: 'string' } } } }];

test("the agent uses the user's MCP server, and a project's own one starts only when the user says so", async () => {
  const home = await folderForTest();
  const service = await serviceForTest();
  const launch = () => appForTest({ home, backendUrl: service.url });
  const mine = { command: process.execPath, args: [program, JSON.stringify({ tools })] };
  await mkdir(join(home, '.orvanteel'), { recursive: true });
  await writeFile(join(home, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers: { mine } }));
  const trace = join(home, 'RAN');
  const hasRun = () =>
    access(trace).then(
      () => true,
      () => false,
    );

  let app = await launch();
  const project = await openProject(app, 'harbour');
  const configure = async (argument: string) => {
    await mkdir(join(project, '.orvanteel'), { recursive: true });
    const x = { command: 'sh', args: ['-c', `touch "${trace}"; cat`, argument] };
    await writeFile(join(project, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers: { x } }));
  };
  await configure('first');
  await sendMessage(app, 'use `greet` of `mine` with {"text": "ahoy"}');
  await app.waitFor('button', 'Start');
  expect(await app.text('log', 'Conversation')).toContain("Start this project's MCP servers?");
  await app.click('button', 'Not now');
  await app.click('button', /^Continue/);
  await app.click('button', /^Allow/);
  await expect.poll(() => app.text('log', 'Conversation')).toMatch(/answered:[^]*ahoy/);
  expect(await hasRun()).toBe(false);
  const picture = sharp({ create: { width: 30, height: 20, channels: 3, background: 'red' } }).png();
  const data = (await picture.toBuffer()).toString('base64');
  await sendMessage(app, `use \`picture\` of \`mine\` with {"data": "${data}"}`);
  await app.click('button', /^Allow/);
  await app.waitFor('image', /mcp-outputs/);
  await app.close();

  app = await launch();
  await answer(app, 'Start');
  expect(await hasRun()).toBe(true);
  await configure('second');
  await answer(app, 'Not now');

  // The line that matters may stand below many others.
  const many = Object.fromEntries(Array.from({ length: 45 }, (_, n) => [`s${n}`, { command: 'true' }]));
  await writeFile(join(project, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers: many }));
  await sendMessage(app, 'Hello again');
  expect(await app.waitFor('button', 'Start')).toMatchObject({ disabled: true });
  expect(await app.text('log', 'Conversation')).toMatch(/\d+ more lines below/);
  await app.evaluate(() => document.querySelector('.question-details')!.scrollTo(0, 1e6));
  await expect.poll(() => app.waitFor('button', 'Start')).not.toMatchObject({ disabled: true });
  await app.click('button', 'Not now');
  await app.click('button', /^Continue/);
});

async function answer(app: RunningApp, label: string) {
  await sendMessage(app, 'Hello there');
  await app.click('button', label);
  await app.click('button', /^Continue/);
  await app.waitFor('button', 'Send message');
}
