import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { appForTest } from '../appForTest.ts';
import { GALLERY, launchApp, type RunningApp } from '../driver.ts';
import { openProject } from '../openProject.ts';
import { startExamplePlugins } from '../service/examplePlugins.ts';

let gallery: RunningApp;
beforeAll(async () => {
  gallery = await launchApp({ program: GALLERY });
});
afterAll(() => gallery.close());

/** Shows the page with this much in it, and what stood behind "/plugins" in the composer. */
async function open(amount: string, command?: string) {
  const hash = ['plugins', amount, ...(command === undefined ? [] : [encodeURIComponent(command)])].join('/');
  await gallery.reload(`location.hash = '${hash}'`);
  await gallery.waitFor('heading', 'Plugins');
}

const focused = () =>
  gallery.evaluate(() => document.activeElement!.ariaLabel ?? document.activeElement!.textContent);

test('commands pasted into the composer lead to the marketplace, then to its plugin, and leave the rest', async () => {
  const examples = await startExamplePlugins();
  onTestFinished(() => examples.close());
  const app = await appForTest({ env: examples.env });
  await openProject(app, 'harbour');
  await app.click('textbox', /^Message/);
  await app.session.send('Input.insertText', {
    text: `/plugin marketplace add ${examples.marketplace} /plugin install spell-check@example-plugins\nPlease check it`,
  });
  await app.press('Enter');
  const dialog = app.within('dialog', 'Add marketplace');
  expect(await dialog.waitFor('textbox', 'GitHub repository')).toMatchObject({ value: examples.marketplace });
  await app.press('Enter');

  await app.waitFor('heading', 'spell-check Community');
  await app.click('button', 'Install');
  await expect.poll(() => app.findAll('button', 'More actions')).toMatchObject([{ focused: true }]);
  await app.within('main').click('button', 'Plugins');
  await expect.poll(() => app.findAll('button', /^spell-check, /)).toMatchObject([{ focused: true }]);
  // Chosen in the sidebar, the page begins anew.
  await app.press('Enter');
  await app.waitForGone('textbox', 'Search plugins');
  await app.within('navigation').click('button', 'Plugins');
  await app.waitFor('textbox', 'Search plugins');
  await app.click('button', 'Close plugins');
  expect(await app.text('textbox', /^Message/)).toBe('Please check it');
});

test('quitting ends a download that GitHub never answers', async () => {
  const gitHub = createServer().listen(0, '127.0.0.1');
  onTestFinished(() => {
    gitHub.close();
    gitHub.closeAllConnections();
  });
  await once(gitHub, 'listening');
  const { port } = gitHub.address() as AddressInfo;
  const app = await appForTest({ env: { ORVANTEEL_GITHUB_ORIGIN: `http://127.0.0.1:${port}` } });
  await app.within('navigation').click('button', 'Plugins');
  await app.click('button', 'Add');
  await app.fill('textbox', 'GitHub repository', 'acme/tools');
  const isAsked = once(gitHub, 'request');
  await app.press('Enter');
  await isAsked;
  // It fails when a process is left.
  await app.close();
});

test('a long section grows by the hundred, and the keyboard goes on with the first new plugin', async () => {
  await open('single');
  const shown = () => gallery.evaluate(() => document.querySelectorAll('.plugin-card').length);
  for (const [count, more, next] of [
    [6, 100, 7],
    [106, 100, 107],
    [206, 44, 207],
  ] as const) {
    await gallery.click('button', `Show ${more} more in Work`);
    await expect.poll(shown).toBe(count + more);
    expect(await focused()).toContain(`Plugin ${next},`);
  }
  expect(await gallery.findAll('button', /^Show/)).toEqual([]);
});

test('why an install failed is seen where it was pressed, far down in the list', async () => {
  await open('usual');
  await gallery.click('button', 'Install Odds and ends');
  await gallery.waitFor('alert');
  expect(
    await gallery.evaluate(() => {
      const { left, top, width, height } = document.querySelector('[role=alert]')!.getBoundingClientRect();
      const shown = document.elementFromPoint(left + width / 2, top + height / 2);
      return Boolean(shown?.closest('[role=alert]'));
    }),
  ).toBe(true);
});

test('after a marketplace is removed, the keyboard goes on beside it', async () => {
  await open('usual');
  await gallery.click('button', 'Community');
  for (const [title, next] of [
    ['shelf', 'Acme tools actions'],
    ['Acme tools', 'All'],
  ]) {
    await gallery.click('button', `${title} actions`);
    await gallery.press('ArrowDown');
    await gallery.press('Enter');
    await gallery.waitForGone('heading', title);
    await expect.poll(focused).toBe(next);
  }
});

test('a refused secret is entered anew, and the server is connected with the right one', async () => {
  await open('usual');
  await gallery.click('button', /^Issue tracker/);
  const server = gallery.within('group', 'archive');
  await expect
    .poll(() => server.text('status'))
    .toBe("Not connected | The saved sign-in can't be read. The keyring is locked.");
  await server.click('button', 'Connect');
  await gallery.fill('textbox', 'API key', 'wrong');
  await gallery.press('Enter');
  await gallery.waitFor('alert');
  expect(await gallery.text('alert')).toBe(
    'Could not connect: The server did not accept the sign-in (HTTP 401).',
  );
  expect(await gallery.findAll('textbox', 'API key')).toMatchObject([{ value: '', focused: true }]);
  await gallery.press('Escape');
  await gallery.waitForGone('dialog');
  await expect.poll(() => server.findAll('button', 'Connect')).toMatchObject([{ focused: true }]);
  await gallery.press('Enter');
  await gallery.fill('textbox', 'API key', 'right');
  await gallery.press('Enter');
  await gallery.waitForGone('dialog');
  await server.waitFor('button', 'Disconnect');
  expect(await server.text('status')).toBe('Connected');
});

test('Escape ends a sign-in that waits for the browser', async () => {
  await open('usual');
  await gallery.click('button', /^Sheets/);
  const server = gallery.within('group', 'forms');
  await server.click('button', 'Connect');
  await gallery.fill('textbox', 'Client ID', 'mine');
  await gallery.press('Enter');
  await gallery.waitFor('button', 'Connecting…');
  await gallery.press('Escape');
  await gallery.waitForGone('dialog');
  expect(await server.text('status')).toBe('Not connected');
});

test('whoever leaves a plugin and comes back while it is checked gets the answer', async () => {
  await open('usual');
  for (let visit = 0; visit < 3; visit++) {
    await gallery.click('button', /^Issue tracker/);
    await gallery.click('button', 'Plugins');
  }
  await gallery.click('button', /^Issue tracker/);
  const server = gallery.within('group', 'tracker');
  await gallery.waitUntil(() => !document.querySelector('main')!.innerText.includes('Checking…'));
  expect(await server.text('status')).toBe('Connected');
});

test('a marketplace whose dialog was closed too early is taken back, unless it is added again', async () => {
  const saved = () =>
    gallery.evaluate(async () => (await orvanteelDesktop.listPlugins()).marketplaces.map(({ repo }) => repo));
  await open('empty');
  const add = async (repo: string) => {
    await gallery.click('button', 'Add');
    await gallery.fill('textbox', 'GitHub repository', repo);
    await gallery.press('Enter');
    await gallery.waitFor('button', 'Adding…');
  };
  await add('one/gone');
  await gallery.press('Escape');
  await add('two/kept');
  await gallery.press('Escape');
  await add('https://github.com/two/kept.git');
  await gallery.waitForGone('dialog');
  await gallery.waitFor('heading', 'kept');
  await expect.poll(saved).toEqual(['two/kept']);
});
