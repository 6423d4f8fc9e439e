/*
 * Checks how the app lists, starts, switches and removes MCP servers, with real child processes as
 * servers. Most of them run server.mjs through Node, with a JSON argument that sets their tools
 * and how long they take to start. What is configured lies in `.orvanteel/mcp.json` in app.home or
 * the project; tests change it through the page or write it directly and press Refresh status.
 * Results are read from the text of the page's regions, mostly by polling, because servers start
 * in their own time. Tests that need their own environment or backend start an app for themselves,
 * while the others share one and several clear away their mcp.json.
 */
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import trustLocalhost from '../httpsAuthority.ts';
import { appForTest, sharedApp } from '../appForTest.ts';
import { folderForTest } from '../folderForTest.ts';
import { OAuthProvider } from '../oauthProvider.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { serviceForTest } from '../service/forTests.ts';

/**
 * An environment can only be given to a process as it starts, so passing env means an app of its
 * own instead of the shared one.
 */
async function openMcpServers(env?: NodeJS.ProcessEnv) {
  const app = await (env ? appForTest({ env }) : sharedApp());
  const project = await openProject(app, 'harbour');
  await app.press('Control+,');
  await app.click('button', 'MCP');
  const list = app.within('region', 'MCP Servers');
  await list.waitFor('button', 'Refresh status');
  // Fills only the fields it is given and leaves the rest as they are. After a refused save, a
  // later call can therefore add just what was missing, as with the name 'files' below.
  const add = async (fields: Record<string, string>) => {
    for (const [field, text] of Object.entries(fields)) await app.fill('textbox', field, text);
    await app.click('button', 'Save server');
  };
  // Reads the file once without polling and fails if there is none, so call it after the page has
  // shown the outcome.
  const storedServers = async () =>
    JSON.parse(await readFile(join(app.home, '.orvanteel/mcp.json'), 'utf8')).mcpServers;
  // Matches against the text of the whole region. Patterns use [^]* where they must reach across
  // line breaks, which a dot does not match.
  const says = (text: RegExp) => expect.poll(() => app.text('region', 'MCP Servers')).toMatch(text);
  return { app, project, list, add, storedServers, says };
}

test('a server is added, however long its first start takes, replaced, switched off and removed', async () => {
  const { app, list, add, storedServers, says } = await openMcpServers();
  await says(/No MCP servers configured\./);
  // A name of nothing but spaces counts as missing.
  await add({ Name: ' ' });
  await says(/Server name is required\./);
  await add({ Name: 'files' });
  await says(/Provide command or URL for MCP server\./);

  const tools = [{ name: 'read', inputSchema: { type: 'object' } }];
  const program = join(import.meta.dirname, '../mcp/server.mjs');
  // The server needs 21 seconds to start. The JSON contains no spaces, so it survives as a single
  // argument when the field is split at spaces.
  const slow = JSON.stringify({ tools, startMs: 21_000 });
  // The name is still in its field from the save before. The surplus spaces must not become empty
  // arguments: what is stored is exactly [program, slow].
  await add({ Command: process.execPath, 'Args (space-separated)': `  ${program}   ${slow} ` });
  await says(/Saving server and checking status\.\.\./);
  await says(/files[^]*Status: connected Tools: 1 Resources: 0/);
  expect(await storedServers()).toEqual({ files: { command: process.execPath, args: [program, slow] } });
  // After a successful save the form is empty again, in all four fields.
  expect(await app.findAll('textbox')).toMatchObject(Array(4).fill({ value: '' }));
  expect(await app.findAll('alert')).toEqual([]);

  // Saving under a name already in use replaces the whole entry, so the old args are gone from the
  // file. Enter in a field saves just like the button.
  await app.fill('textbox', 'Name', 'files');
  await app.fill('textbox', 'Command', 'no-such-program');
  await app.press('Enter');
  await says(/Command: no-such-program\nStatus: error Tools: 0 Resources: 0 \| .*no-such-program/);
  // The entry is kept although its program cannot be started; the failure shows in the status
  // only.
  expect(await storedServers()).toEqual({ files: { command: 'no-such-program' } });
  // The next one is written there.
  expect(await app.waitFor('textbox', 'Name')).toMatchObject({ focused: true, value: '' });
  await list.click('switch', 'Toggle MCP server files');
  await says(/Status: disabled/);
  await list.click('button', 'Remove');
  await says(/No MCP servers configured\./);
  // Removing the last server leaves the file in place with an empty mcpServers.
  expect(await storedServers()).toEqual({});
});

test('a slip in mcp.json is told, and costs none of the other settings', async () => {
  const app = await sharedApp();
  await openProject(app, 'harbour');
  const path = join(app.home, '.orvanteel/mcp.json');
  // The comma before the closing brace makes this invalid JSON.
  await writeFile(path, '{"mcpServers": {"files": null,}}');
  await app.press('Control+,');
  await app.click('button', 'MCP');
  await expect
    .poll(() => app.text('region', 'MCP Servers'))
    .toContain(`Cannot read the MCP servers in ${path}`);
  await app.click('button', 'Refresh status');
  // Now the refresh says it, too.
  await expect.poll(() => app.findAll('alert')).toHaveLength(2);
  // A file that cannot be read must not look like an empty list, as the user might then add
  // servers over it.
  expect(await app.text('region', 'MCP Servers')).not.toContain('No MCP servers configured.');

  // Valid JSON now, but the entry is no server. It still gets a row, with '-' for its command, so
  // that it can be removed from the page.
  await writeFile(path, '{"mcpServers": {"files": null}}');
  await app.click('button', 'Refresh status');
  await expect.poll(() => app.text('region', 'MCP Servers')).toMatch(/files\nCommand: -/);
  expect(await app.text('region', 'MCP Servers')).not.toContain('Cannot read');
  // Both alerts have to go once the file can be read again.
  await expect.poll(() => app.findAll('alert')).toEqual([]);
  await app.click('button', 'Remove');
  await expect.poll(() => app.text('region', 'MCP Servers')).toContain('No MCP servers configured.');
  await rm(path);
});

test('a server that takes long to start connects whatever is saved, stopped or sent meanwhile', async () => {
  const service = await serviceForTest();
  const app = await appForTest({ backendUrl: service.url });
  const program = join(import.meta.dirname, '../mcp/server.mjs');
  const tools = [{ name: 'greet', inputSchema: { type: 'object' } }];
  // The three waits below add up to 6000 ms, less than these 8000, which spreads the saved
  // setting, the message and its stop over the time the server takes to start.
  const settings = { tools, startMs: 8000, lock: join(await folderForTest(), 'lock') };
  const fetched = { command: process.execPath, args: [program, JSON.stringify(settings)] };
  // Written before the project is opened, so the server is already configured when the app first
  // needs it.
  await writeFile(join(app.home, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers: { fetched } }));
  await openProject(app, 'harbour');
  await app.press('Control+,');
  await sleep(2000);
  await app.click('radio', 'Large');
  await sleep(2000);
  await app.click('button', 'Close');
  await sendMessage(app, 'Hello');
  await sleep(2000);
  // Stopping the response must not end the start of the server, since the next message uses its
  // tool.
  await app.click('button', 'Stop response');
  await sendMessage(app, 'use `greet` of `fetched` with {}');
  // The tool runs only after the user has allowed the call, so without this click the answer would
  // not come.
  await app.click('button', /^Allow/);
  await expect.poll(() => app.text('log', 'Conversation')).toMatch(/answered:[^]*greet/);
  await app.press('Control+,');
  await app.click('button', 'MCP');
  await expect.poll(() => app.text('region', 'MCP Servers')).toMatch(/Status: connected Tools: 1/);
});

test('a server that never answers holds up neither the others nor, once it is switched off, a message', async () => {
  const service = await serviceForTest();
  const app = await appForTest({ backendUrl: service.url });
  const program = join(import.meta.dirname, '../mcp/server.mjs');
  const server = (settings: object) => ({
    command: process.execPath,
    args: [program, JSON.stringify(settings)],
  });
  // 1e8 ms are more than 27 hours, so silent is still starting however long the test runs.
  const mcpServers = { healthy: server({}), silent: server({ startMs: 1e8 }) };
  await writeFile(join(app.home, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers }));
  await openProject(app, 'harbour');
  await app.press('Control+,');
  await app.click('button', 'MCP');
  const list = () => app.text('region', 'MCP Servers');
  // Connected is expected for healthy while silent is still listed after it without an answer.
  await expect.poll(list).toMatch(/healthy[^]*Status: connected[^]*silent/);
  const fields = { Name: 'another', Command: process.execPath, 'Args (space-separated)': `${program} {}` };
  for (const [field, text] of Object.entries(fields)) await app.fill('textbox', field, text);
  await app.click('button', 'Save server');
  await expect.poll(list).toMatch(/another[^]*Status: connected/);
  // The remove buttons share the name 'Remove', so the right one is picked by its description. If
  // it is not there, the ! does not help and the click throws.
  await app.evaluate(() =>
    document.querySelector<HTMLElement>('.mcp-remove[aria-description="healthy"]')!.click(),
  );
  await expect.poll(list).not.toContain('healthy');
  await app.click('switch', 'Toggle MCP server another');
  await expect.poll(list).toMatch(/another[^]*Status: disabled/);
  // It is still being waited for.
  expect(await list()).not.toContain('Status: error');
  await app.click('button', 'Close');

  await sendMessage(app, 'Hello');
  // The message is held up as long as silent is being waited for, which keeps the stop button in
  // place.
  await app.waitFor('button', 'Stop response');
  await app.press('Control+,');
  await app.click('switch', 'Toggle MCP server silent');
  await app.click('button', 'Close');
  // Switching silent off is enough to let the waiting message finish; the send button coming back
  // shows it.
  await app.waitFor('button', 'Send message');
  expect(await app.text('log', 'Conversation')).not.toContain("don't answer");
});

test('closed settings start no server when the user goes to another project', async () => {
  const { app, says } = await openMcpServers();
  const starts = join(await folderForTest(), 'starts');
  // Each start adds one x to the file and the process ends without speaking MCP. So the length of
  // the file counts the starts, and the status is an error. JSON.stringify turns the path into a
  // quoted literal for the script.
  const script = `require('fs').appendFileSync(${JSON.stringify(starts)}, 'x')`;
  const mcpServers = { counted: { command: process.execPath, args: ['-e', script] } };
  await writeFile(join(app.home, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers }));
  // The file lies in the home folder of the shared app, so it is removed even if the test fails.
  onTestFinished(() => rm(join(app.home, '.orvanteel/mcp.json')));
  await app.click('button', 'Refresh status');
  await says(/Status: error/);
  await app.click('button', 'Close');
  // Taken as it is, because the count so far does not matter, only what is added to it.
  const before = await readFile(starts, 'utf8');
  await openProject(app, 'lighthouse');
  await openProject(app, 'pier');
  expect(await readFile(starts, 'utf8')).toBe(before);
  await app.press('Control+,');
  // Opening the settings again starts the server exactly once more: 'x' becomes 'xx'.
  await expect.poll(() => readFile(starts, 'utf8')).toBe(`${before}x`);
});

test("a project's own server can be allowed and taken back, and the user's own choice of servers holds there", async () => {
  const { app, project, says } = await openMcpServers();
  await app.click('button', 'Close');
  await mkdir(join(project, '.orvanteel'), { recursive: true });
  const program = join(import.meta.dirname, '../mcp/server.mjs');
  const server = { command: process.execPath, args: [program, '{}'] };
  const mcpServers = { mine: server, theirs: server };
  await writeFile(join(app.home, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers }));
  // The user switches mine off and the project's settings below switch it on. The user's choice
  // has to win, so mine is shown as disabled.
  const off = { mcp: { serverEnabled: { mine: false } } };
  await writeFile(join(app.home, '.orvanteel/settings.json'), JSON.stringify(off));
  const on = { mcp: { serverEnabled: { mine: true } } };
  await writeFile(join(project, '.orvanteel/settings.json'), JSON.stringify(on));
  // The same name as one of the user's servers, so allowing it decides which of the two is in
  // force.
  await writeFile(join(project, '.orvanteel/mcp.json'), JSON.stringify({ mcpServers: { theirs: server } }));

  await app.press('Control+,');
  await app.click('button', 'Refresh status');
  await says(/mine[^]*Status: disabled/);
  const status = () => app.text('region', 'Project MCP Servers');
  // Until it is allowed, the project's server is listed without a status.
  expect(await status()).not.toContain('Status');
  await app.click('switch', 'Allow project MCP server theirs');
  await expect.poll(status).toMatch(/theirs[^]*Status: connected/);
  await app.click('switch', 'Allow project MCP server theirs');
  await expect.poll(status).not.toContain('Status');
  // The user's own server of that name is in force again.
  await says(/theirs[^]*Status: connected/);
  // Taking the permission back removes its entry and does not store a refusal, so the list is
  // empty again.
  const approvals = join(app.home, '.orvanteel/desktop/mcp-approvals.json');
  await expect.poll(() => readFile(approvals, 'utf8').then(JSON.parse)).toEqual([]);
});

// Linux only, because the browser is replaced by a script named xdg-open, the command that opens
// links there.
test.runIf(process.platform === 'linux')(
  'a remote server is connected through the browser, and disconnected',
  async () => {
    // trustLocalhost is called here and now; what it returns is run when the test is over. It
    // comes before the app is started, so the app's environment is put together afterwards.
    onTestFinished(trustLocalhost());
    const provider = await OAuthProvider.start();
    const { app, list, add, says } = await openMcpServers(await browserThatAgreesOnce());
    await add({ Name: 'docs', 'URL (optional)': provider.resource });
    await says(/docs\nURL: .*\nNot connected/);

    await list.click('button', 'Connect');
    await says(/Connecting…/);
    // The first visit to the browser leads nowhere, so the attempt stays open. It has to outlast a
    // change to another settings page and end only with Cancel.
    await app.click('button', 'General');
    await app.click('button', 'MCP');
    await says(/Connecting…/);
    await list.click('button', 'Cancel');
    await says(/Not connected/);
    // The second visit signs in, so this attempt gets through without any further click.
    await list.click('button', 'Connect');
    await says(/Status: Reachable/);
    await list.click('button', 'Disconnect');
    await says(/Not connected/);
    expect(await app.findAll('alert')).toEqual([]);
  },
);

/** In the place of the user's browser: closed again the first time, and signed in at once the next. */
async function browserThatAgreesOnce() {
  const folder = await folderForTest();
  // With -e, process.argv[1] is the first argument after the code, here the address the app wants
  // opened. fetch follows redirects, which is all that the sign-in needs.
  const visit = `"${process.execPath}" -e 'fetch(process.argv[1])' "$1"`;
  // The marker lies beside the script, as $0 is its path. The first call finds none, creates it
  // and ends without a visit; later calls find it and fetch the address.
  const script = `#!/bin/sh\nif [ -e "$0.seen" ]; then exec ${visit}; fi\ntouch "$0.seen"\n`;
  // The mode makes the script executable; without it the app could not run it.
  await writeFile(join(folder, 'xdg-open'), script, { mode: 0o755 });
  return {
    PATH: folder + delimiter + process.env.PATH,
    NODE_EXTRA_CA_CERTS: process.env.NODE_EXTRA_CA_CERTS,
  };
}
