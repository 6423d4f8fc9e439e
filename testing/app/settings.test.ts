import { chmod, mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { appForTest, sharedApp } from '../appForTest.ts';
import { codexPortForTest } from '../codexPort.ts';
import { openProject, sendMessage } from '../openProject.ts';
import { scratchHome } from '../scratchHome.ts';
import { serviceForTest } from '../service/forTests.ts';

/**
 * Variables passed in win over those set here. The sign-in tests pass the token as undefined and
 * then begin signed out.
 */
async function launch(env: NodeJS.ProcessEnv = {}) {
  const home = await scratchHome();
  const service = await serviceForTest();
  // In place of a user in a browser: it follows where the sign-in page leads.
  const programs = join(home, 'programs');
  await mkdir(programs);
  // The first line names the very Node.js that runs the tests, so the script doesn't depend on
  // PATH. argv[2] is the address to open, and fetch follows redirects by itself, which completes
  // the sign-in without anybody clicking.
  await writeFile(
    join(programs, 'xdg-open'),
    `#!${process.execPath}\nfetch(process.argv[2]).then(page => page.text());\n`,
  );
  // A written file isn't executable by itself, and the search through PATH would pass it over.
  await chmod(join(programs, 'xdg-open'), 0o755);
  const PATH = programs + delimiter + process.env.PATH;
  const app = await appForTest({ home, backendUrl: service.url, env: { PATH, ...env } });
  // Rejects while the file doesn't exist or isn't whole JSON; callers that may ask too early catch
  // that.
  const stored = async (file: string) => JSON.parse(await readFile(join(home, '.orvanteel', file), 'utf8'));
  return { app, service, home, stored };
}

test('a permission holds from the moment it is given, and one that is taken back at once is not kept', async () => {
  const { app, stored } = await launch();
  const project = await openProject(app, 'harbour');
  await mkdir(join(project, '.orvanteel'));
  // Both values differ from the user's, so it would show if saving the permission copied the
  // project's settings into the user's file.
  const own = {
    general: { textSize: 'large' },
    rulesSkillsCommands: { thirdPartyDiscovery: { codexPath: 'skills' } },
  };
  await writeFile(join(project, '.orvanteel/settings.json'), JSON.stringify(own));
  await app.click('button', 'Settings');
  await expect.poll(() => app.text('dialog', 'Settings')).toContain('In this project it is large');
  const choose = (name: string) => app.within('radiogroup', 'Terminal auto-run').click('radio', name);
  // Two pauses take the permission back at different moments after it was given. The second of
  // waiting that follows leaves time for a late write, which must not bring it back.
  for (const pause of [100, 300]) {
    await choose('Allow Always');
    await sleep(pause);
    await choose('Ask Every Time');
    await sleep(1000);
    // A missing file or entry counts as asking: `{}` gives undefined, and that becomes true.
    const { approvalPolicy } = await stored('config.json').catch(() => ({}));
    expect(approvalPolicy?.confirmCommands ?? true).toBe(true);
  }

  await choose('Allow Always');
  await expect.poll(async () => (await stored('config.json')).approvalPolicy.confirmCommands).toBe(false);
  // What the project sets for itself has not become the user's own.
  const { thirdPartyDiscovery } = (await stored('settings.json')).rulesSkillsCommands;
  expect(thirdPartyDiscovery.codexPath).toBe('~/.codex/skills');
  await app.click('button', 'Close');
  await sendMessage(app, 'run `echo ahoy`');
  await expect.poll(() => app.text('log', 'Conversation')).toContain('ahoy');
  await app.waitFor('button', 'Send message');
  // Looks once, which is enough because the reply is over by now: the command ran without a
  // question.
  expect(await app.findAll('button', /^Allow/)).toEqual([]);
});

test('an expired session keeps its "Sign in" once the settings have been opened', async () => {
  const { app, service } = await launch();
  await openProject(app, 'harbour');
  await app.click('button', 'Settings');
  await app.waitFor('radiogroup', 'Terminal auto-run');
  await app.click('button', 'Close');
  service.answer('/api/chat/stream', { status: 401, body: { error: 'Unauthorized' } }, 9);
  await sendMessage(app, 'Hello');
  const conversation = () => app.text('log', 'Conversation');
  await expect.poll(conversation).toContain('Session expired');
  // A poll is content with the first sight of the notice; after this pause it must still be there.
  await sleep(500);
  expect(await conversation()).toContain('Session expired');
});

test('a permission that is taken back or given during a reply holds for its next command, and answers no open question', async () => {
  const { app, service, home, stored } = await launch();
  const project = await openProject(app, 'harbour');
  const choose = async (name: string) => {
    await app.click('button', 'Settings');
    await app.within('radiogroup', 'Terminal auto-run').click('radio', name);
    const isFree = name === 'Allow Always';
    // The click is not enough, since the next command has to meet the stored choice. `Allow
    // Always` waits for confirmCommands to be false, `Ask Every Time` for true; a missing file
    // gives undefined, which is neither, so the poll goes on.
    await expect
      .poll(async () => (await stored('config.json').catch(() => null))?.approvalPolicy.confirmCommands)
      .toBe(!isFree);
    await app.click('button', 'Close');
  };
  await choose('Allow Always');
  let goOn = () => {};
  service.turn(async turn => {
    await turn.tool('run_terminal_cmd', { command: 'touch first' });
    // Holds the turn between two commands, so that the permission changes in the middle of a
    // reply.
    await new Promise<void>(resolve => (goOn = resolve));
    await turn.tool('run_terminal_cmd', { command: 'touch second' });
    await turn.tool('run_terminal_cmd', { command: 'touch third' });
    turn.reply('Done');
  });
  await sendMessage(app, 'Make two files');
  await expect.poll(() => readdir(project)).toContain('first');
  await choose('Ask Every Time');
  goOn();
  await app.waitFor('button', /^Allow/);
  // Left unanswered, while another conversation gets its permission.
  await app.click('button', 'New Agent');
  // The new permission is for commands to come. The question in the first conversation was asked
  // before it and must stay open, which the missing file `second` confirms below.
  await choose('Allow Always');
  await sendMessage(app, 'run `touch other`');
  await expect.poll(() => readdir(project)).toContain('other');
  await app.within('navigation').click('button', /^Make two files/);
  await app.waitFor('button', /^Allow/);
  expect(await readdir(project)).not.toContain('second');
  // One click serves for two commands: it answers for the second, and the third runs by the
  // permission given meanwhile.
  await app.click('button', 'Run');
  await expect.poll(() => readdir(project)).toContain('third');
  await expect.poll(() => app.text('log', 'Conversation')).toContain('Done');
  expect(await app.findAll('button', /^Allow/)).toEqual([]);

  // Another program is more careful; the open settings show it, and choosing what is shown is no mistake.
  await app.click('button', 'Settings');
  const path = join(home, '.orvanteel/config.json');
  await writeFile(path, JSON.stringify({ approvalPolicy: { confirmCommands: true } }));
  // The name of the checked choice, or undefined while none is checked.
  const chosen = async () =>
    (await app.within('radiogroup', 'Terminal auto-run').findAll('radio')).find(
      ({ checked }) => checked === 'true',
    )?.name;
  await expect.poll(chosen).toBe('Ask Every Time');
  // Once the other program's entry is gone, the user's earlier choice shows again. Clicking it
  // changes nothing on the screen, but it still has to be written into the file, which has just
  // lost it.
  await writeFile(path, '{}');
  await expect.poll(chosen).toBe('Allow Always');
  await app.within('radiogroup', 'Terminal auto-run').click('radio', 'Allow Always');
  await expect.poll(async () => (await stored('config.json')).approvalPolicy?.confirmCommands).toBe(false);
});

test('Escape leaves the settings open, also while nothing in them has the focus', async () => {
  const { url } = await serviceForTest();
  const app = await sharedApp({ backendUrl: url });
  await openProject(app, 'harbour');
  await app.click('button', 'Settings');
  const dialog = app.within('dialog', 'Settings');
  await dialog.click('button', 'Rules + Skills + Commands');
  await dialog.within('region', 'Rules').click('button', 'New');
  await app.click('menuitem', 'User rule');
  // Cancelling removes the form along with the button that was clicked, so the focus is no longer
  // on anything in the dialog when Escape is pressed.
  await dialog.click('button', 'Cancel');
  await dialog.waitForGone('textbox', 'Content');
  for (let presses = 0; presses < 3; presses++) await app.press('Escape');
  await dialog.click('button', 'Close');
  await app.waitForGone('dialog');
  // Opening it once more shows that the ignored presses haven't left the dialog in a state that it
  // can't return from.
  await app.click('button', 'Settings');
  await dialog.waitFor('button', 'Close');
});

test('appearance and models change in the whole window, and the last switched model comes back', async () => {
  const { url } = await serviceForTest();
  const app = await sharedApp({ backendUrl: url });
  await openProject(app, 'harbour');
  await app.click('button', 'Settings');
  await app.click('radio', 'Ocean');
  await app.click('radio', 'Large');
  await app.waitUntil(
    () =>
      document.body.dataset.chatTheme === 'ocean' && document.documentElement.dataset.textSize === 'large',
  );
  // Reads the model menu, which is reached only with the settings closed. It opens them again at
  // its end, because the poll may call it several times and each call begins by closing them.
  const models = async () => {
    await app.click('button', 'Close');
    await app.click('button', /^(Auto|Cedar)/);
    const found = await app.findAll('button', /^(Cedar|Birch|Alder)/);
    await app.press('Escape');
    await app.click('button', 'Settings');
    return found.map(({ name }) => name.split(' ')[0]);
  };
  await app.click('button', 'Models');
  await app.click('switch', 'Toggle Birch');
  // Alder is in the pattern but not expected, so its appearance would fail the comparison too.
  await expect.poll(models).toEqual(['Cedar']);
  await app.click('switch', 'Toggle Birch');
  await expect.poll(models).toEqual(['Cedar', 'Birch']);
});

test('a Codex account is connected, and the overview tells how much of it is used', async () => {
  await codexPortForTest();
  const { app, service } = await launch();
  // 18,000 seconds are the 5 hours in the meter's name, and 93.6 is shown rounded as 94%. The
  // reset is given in seconds, hence the division, and lies a minute ahead.
  service.openai.rateLimit = {
    primary_window: { used_percent: 93.6, limit_window_seconds: 18_000, reset_at: Date.now() / 1000 + 60 },
  };
  await openProject(app, 'harbour');
  await app.click('button', 'Settings');
  await app.click('button', 'Integrations');
  await app.click('button', 'Connect account');
  await app.waitFor('button', 'Add account');
  await app.click('button', 'Close');
  await app.click('button', 'Auto');
  await app.click('button', /^Maple/);
  await app.click('button', 'Show overview');
  await app.click('button', /^Codex/);
  await app.waitFor('meter', '5-hour limit used');
  expect(await app.text('complementary', 'Overview')).toContain('94%');
  await app.click('button', /^Codex/);
  await app.waitFor('button', /^Codex.*Low/);
  await app.click('button', /^Codex/);
  await app.click('button', 'Manage');
  await app.waitFor('list', 'Connected Codex accounts');
  await app.click('button', 'Disconnect');
  await app.messageBox('Cancel');
  // After the refusal the account is still connected, and the focus is back on the button that had
  // asked.
  await expect.poll(() => app.findAll('button', 'Disconnect')).toMatchObject([{ focused: true }]);
});

test('a session that the service has ended is renewed, or asks for a new sign-in that the message waits for', async () => {
  const { app, service } = await launch({ ORVANTEEL_AUTH_TOKEN: undefined });
  await openProject(app, 'harbour');
  await sendMessage(app, 'Ahoy');
  await app.waitFor('heading', 'Sign in to continue');
  await app.click('button', 'Settings');
  const settings = app.within('dialog', 'Settings');
  await settings.click('button', 'Plan & Package');
  await settings.click('button', 'Sign in');
  await settings.waitFor('button', 'Log out');
  await settings.click('button', 'Close');
  await app.waitForGone('heading', 'Sign in to continue');

  // Applies to tokens handed out from now on. With the present one revoked, the waiting message
  // can go out only after a renewal, and the token from that lives just 30 seconds, which the next
  // step needs.
  service.signIn.accessTokenSeconds = 30;
  service.signIn.revokeAccessTokens();
  await app.click('button', 'Send message');
  await expect.poll(() => app.text('log', 'Conversation')).toMatch(/Ahoy[^]+What I found/);

  // By now the token has nearly expired. Without an answer to the renewal, nobody is asked to sign in.
  const reconnect = service.answer('/api/v1/auth/ide/token', 'broken connection', Infinity);
  await sendMessage(app, 'Still there?');
  await app.waitFor('button', 'Retry');
  expect(await app.outline()).toMatch(/could not be renewed/);
  expect(await app.outline()).not.toMatch(/Sign in/);
  // Set before the connection comes back, so that the next token lasts for the rest of the test.
  service.signIn.accessTokenSeconds = 3_600;
  reconnect();
  await app.click('button', 'Retry');
  await expect.poll(() => app.text('log', 'Conversation')).toMatch(/understand “Still there/);

  // Now the renewal itself is refused, unlike above, where it got no answer; only this leads to a
  // new sign-in.
  service.signIn.endSessions();
  await sendMessage(app, 'Once more');
  await app.within('log', 'Conversation').click('button', 'Sign in');
  await app.click('button', 'Retry');
  await expect.poll(() => app.text('log', 'Conversation')).toMatch(/understand “Once more/);
});

test('logging out waits for no answer of the service', async () => {
  const { app, service } = await launch({ ORVANTEEL_AUTH_TOKEN: undefined });
  await app.click('button', 'Sign in');
  await app.click('menuitem', 'Sign in');
  await app.click('button', /Robin/);
  await app.click('menuitem', 'Log out');
  // Comes after the sign-in, which needs a service that answers.
  service.answer('/', 'no answer', Infinity);
  const before = Date.now();
  await app.within('alertdialog').click('button', 'Log out');
  await app.waitFor('button', 'Sign in');
  // A request to a silent service is given up after 30 s.
  expect(Date.now() - before).toBeLessThan(15_000);
});

test('quitting waits for the tokens that a renewal brings: the old ones are spent', async () => {
  const { app, service } = await launch({ ORVANTEEL_AUTH_TOKEN: undefined });
  await openProject(app, 'harbour');
  // Set before the sign-in, so that its token is already close to its end and the message below
  // causes a renewal.
  service.signIn.accessTokenSeconds = 30;
  await app.click('button', 'Sign in');
  await app.click('menuitem', 'Sign in');
  await app.waitFor('button', /Robin/);
  const tokenPath = '/api/v1/auth/ide/token';
  const known = service.requests.filter(({ path }) => path === tokenPath).length;
  // The sign-in uses the same path, so the hold begins after it. Its requests are counted first,
  // and the one behind them is the renewal.
  const answer = service.hold(tokenPath);
  await sendMessage(app, 'Ahoy');
  await service.request(tokenPath, known + 1);
  // Not awaited, since the application can't end before the answer is let go further down.
  const quit = app.kill('SIGTERM').then(() => 'quit');
  // Longer than for the turn that asked for them.
  expect(await Promise.race([quit, sleep(5500, 'waiting')])).toBe('waiting');
  // With the new tokens delivered, nothing may keep the application any longer; a quit that didn't
  // end would run into the test's time limit.
  answer();
  await quit;
});
