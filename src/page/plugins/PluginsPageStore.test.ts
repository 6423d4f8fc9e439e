/*
 * Drives PluginsPageStore without React: a test opens a page on a fake desktop, calls the store's
 * methods as the views would and looks at the state that results. openPage returns once the first
 * load is through, so tests begin from a settled page. They then replace the answer of a fake
 * call, once or for good, to play a main process that is slow, fails or has news. Where the order
 * of answers matters, answerOf holds a promise open until the test resolves it. A running change
 * is known to more than one store, so a test has to let its change end.
 */
import { expect, test, vi } from 'vitest';
import type { PluginListingRow, PluginListSnapshot } from '../../protocol/settings/plugins.ts';
import { parsePluginCommand } from '../state/data/pluginCommands.ts';
import { pluginSections } from './pluginSections.ts';
import { openPlugin, PluginsPageStore } from './PluginsPageStore.ts';

/**
 * The cast lets a row carry just the fields that matter here. The name equals the id, which is why
 * the spoken text further down reads ship is installed.
 */
const plugin = (id: string, fields: Partial<PluginListingRow> = {}) =>
  ({ id, name: id, servers: {}, installed: false, enabled: false, ...fields }) as PluginListingRow;
/**
 * The id begins with the repo, so one plugin name in two marketplaces gives two rows, such as
 * acme/tools/deploy and other/one/deploy. The unread mark is missing from what inspectPlugin
 * answers below, which brings a fingerprint instead.
 */
const fromAcme = (id: string, repo = 'acme/tools') =>
  plugin(`${repo}/${id}`, { community: { marketplace: repo, plugin: id, unread: true } });
const acme = { repo: 'acme/tools', name: 'acme' };
const list = (rows: PluginListingRow[] = [], marketplaces = [acme]): PluginListSnapshot => ({
  rows,
  marketplaces,
  status: 'ready',
});

/** A page that has loaded; what the main process answers can be changed. */
async function openPage(snapshot: PluginListSnapshot, command?: string) {
  // Each fake succeeds at once unless a test says otherwise.
  const desktop = {
    listPlugins: vi.fn(async () => snapshot),
    inspectPlugin: vi.fn(async (id: string): Promise<any> => ({
      plugin: plugin(id, { fingerprint: 'reviewed', community: { marketplace: 'acme/tools', plugin: id } }),
    })),
    changePlugin: vi.fn(async (..._args: unknown[]) => {}),
    addPluginMarketplace: vi.fn(async (repo: string) => ({ repo, name: 'acme', added: true })),
    removePluginMarketplace: vi.fn(async () => {}),
    checkPluginCatalog: vi.fn(async () => {}),
    onPluginCatalogChanged: vi.fn((_fn: () => void) => () => {}),
  };
  const request = command === undefined ? null : parsePluginCommand(command);
  const said: string[] = [];
  const page = new PluginsPageStore(desktop, request, text => void said.push(text));
  page.start();
  // Opening a page reads the list twice. Waiting for the second call and then settling puts both
  // answers behind, so an answer that a test queues for one call can't be used up by the opening.
  await vi.waitFor(() => expect(desktop.listPlugins).toHaveBeenCalledTimes(2));
  await settle();
  return { page, desktop, said };
}
/**
 * A timer runs only after the queued promise callbacks, including those they queue in turn. Chains
 * whose answers are there have ended by then, while one held by answerOf still waits.
 */
const settle = () => new Promise(resolve => setTimeout(resolve));
/**
 * The function passed to new Promise runs at once, so resolve is set before it is returned; the
 * exclamation mark tells TypeScript so.
 */
function answerOf<Answer>() {
  let resolve!: (answer: Answer) => void;
  const promise = new Promise<Answer>(settled => (resolve = settled));
  return { promise, resolve };
}

// Each row has a title, the text after /plugin, the list on the page and the part of the state to
// expect; other fields are ignored. Case doesn't count: deploy@ACME opens Deploy of acme, and an
// address ending in ACME/tools.git stands for acme/tools. A name found in two marketplaces opens
// neither and becomes a search without an error, whereas a name missing from the marketplace it
// asks for becomes a search with one.
test.each<[string, string, PluginListSnapshot, object]>([
  ['a search', 'mail', list(), { query: 'mail' }],
  ['an unknown marketplace', 'marketplace add new/one', list(), { adding: { repo: 'new/one' } }],
  [
    'a known marketplace by its address',
    'marketplace add https://github.com/ACME/tools.git',
    list(),
    { filter: 'community', latestMarketplace: 'acme/tools', adding: null },
  ],
  ['a plugin', 'install deploy@ACME', list([fromAcme('Deploy')]), { openId: 'acme/tools/Deploy' }],
  [
    'a plugin that its marketplace lacks',
    'install deploy@acme',
    list(),
    { query: 'deploy', error: '“deploy” isn’t in the marketplace “acme”.' },
  ],
  [
    'a plugin that two marketplaces have',
    'install deploy',
    list([fromAcme('deploy'), fromAcme('deploy', 'other/one')]),
    { openId: '', query: 'deploy', error: '' },
  ],
  [
    'a plugin of a marketplace that instructions only name',
    'install x@claude-plugins-official',
    list(),
    {
      adding: {
        repo: 'anthropics/claude-plugins-official',
        install: 'x@claude-plugins-official',
        note: 'x is in the “claude-plugins-official” marketplace. Add it first.',
      },
    },
  ],
])('%s is shown at once: /plugin %s', async (_what, command, snapshot, expected) => {
  const { page } = await openPage(snapshot, command);
  expect(page.get()).toMatchObject(expected);
});

test('an added marketplace leads on to the plugin that was asked for', async () => {
  const { page, desktop } = await openPage(
    list([], []),
    'marketplace add acme/tools /plugin install deploy@acme',
  );
  // The second command is kept as install until the marketplace is there. Unlike toMatchObject,
  // toEqual also rules out a note, which is needed only when the user didn't name the repo.
  expect(page.get().adding).toEqual({ repo: 'acme/tools', install: 'deploy@acme' });
  const { show } = await page.addMarketplace('acme/tools');
  // The plugin is in the list only from here on, so show can open it only from a list read after
  // this line.
  desktop.listPlugins.mockResolvedValue(list([fromAcme('deploy')]));
  await show();
  expect(page.get()).toMatchObject({ adding: null, openId: 'acme/tools/deploy' });
});

test('only the answer to the latest call counts, and a list that fails later takes nothing away', async () => {
  const { page, desktop } = await openPage(list([plugin('first')]));
  // The listener that start has registered. Calling it stands for the main process telling the
  // page that the catalog has changed.
  const changed = desktop.onPluginCatalogChanged.mock.calls[0]![0];
  const [older, newer] = [answerOf<PluginListSnapshot>(), answerOf<PluginListSnapshot>()];
  // Answers are handed out in the order of the calls: older to the first, newer to the second.
  // They are resolved the other way round, so the outdated row arrives last and must not replace
  // newest.
  desktop.listPlugins.mockReturnValueOnce(older.promise).mockReturnValueOnce(newer.promise);
  changed();
  changed();
  newer.resolve(list([plugin('newest')]));
  await settle();
  older.resolve(list([plugin('old')]));
  await settle();
  desktop.listPlugins.mockRejectedValueOnce(new Error('gone'));
  changed();
  await settle();
  expect(page.get()).toMatchObject({ plugins: [{ id: 'newest' }], status: 'ready' });
});

test('screen readers hear of a plugin once it is installed, and not when that has failed', async () => {
  const ship = plugin('ship');
  const { page, desktop, said } = await openPage(list([ship]));
  // The failure is used up by the first install, so the second one meets the fake that succeeds.
  desktop.changePlugin.mockRejectedValueOnce(new Error('No.'));
  await page.install(ship);
  expect(said).toEqual([]);
  desktop.listPlugins.mockResolvedValue(list([plugin('ship', { installed: true })]));
  await page.install(ship);
  expect(said).toEqual(['ship is installed.']);
});

test('what is installed from the list stays in its place until something else is looked at', async () => {
  // Gives the same three plugins in the same order each time; only the installed marks differ. So
  // a change in what is shown comes from the grouping, not from the list.
  const rows = (...installed: string[]) =>
    list(['mail', 'notes', 'maps'].map(id => plugin(id, { installed: installed.includes(id) })));
  const { page, desktop } = await openPage(rows('maps'));
  // Groups the state as the page does and writes each section as its ids joined by commas: maps
  // and then mail,notes means two sections, with maps alone in the first.
  const shown = (state = page.get()) =>
    pluginSections({ ...state, plugins: state.plugins! }, state).map(({ plugins }) =>
      plugins.map(({ id }) => id).join(),
    );
  const install = async (id: string, ...installed: string[]) => {
    // Set before the install, because the store reads the list again as soon as the install is
    // through.
    desktop.listPlugins.mockResolvedValue(rows(...installed));
    await page.install(plugin(id));
  };
  await install('mail', 'maps', 'mail');
  // The list after it is read anew for other reasons, too, or can't be read.
  desktop.onPluginCatalogChanged.mock.calls[0]![0]();
  await settle();
  // A single answer goes before the lasting one that install sets, so the list after this install
  // fails. No list ever says that notes is installed, yet the installed filter shows it below.
  desktop.listPlugins.mockRejectedValueOnce(new Error('gone'));
  await install('notes', 'maps', 'mail', 'notes');
  // All three are installed by now, but mail and notes stay in the section where they were
  // clicked. Choosing another filter gives up those places, and coming back to all doesn't restore
  // them.
  expect(shown()).toEqual(['maps', 'mail,notes']);
  page.choose('installed');
  expect(shown()).toEqual(['mail,notes,maps']);
  page.choose('all');
  expect(shown()).toEqual(['mail,notes,maps']);

  // An install from the plugin's own page holds no place in the list, so after close notes stands
  // in the first section.
  const other = await openPage(rows());
  other.page.open('notes');
  other.desktop.listPlugins.mockResolvedValue(rows('notes'));
  await other.page.install(plugin('notes'));
  other.page.close();
  expect(shown(other.page.get())).toEqual(['notes', 'mail,maps']);
});

test('a plugin counts as installed when only the list after it fails', async () => {
  const deploy = fromAcme('deploy');
  const { page, desktop } = await openPage(list([deploy]));
  page.open(deploy.id);
  await settle();
  // The change itself succeeds and only the list after it fails, so the store has to mark the
  // plugin as installed and enabled without being told by the list.
  desktop.listPlugins.mockRejectedValueOnce(new Error('gone'));
  await page.change(openPlugin(page.get())!.plugin, 'install');
  // The fingerprint comes from the inspectPlugin fake. Passing it on ties the install to the
  // contents that were reviewed.
  expect(desktop.changePlugin).toHaveBeenCalledWith(deploy.id, 'install', 'reviewed');
  // A list that fails after a change makes the status unavailable, unlike one that fails after a
  // mere notice, which leaves it ready. The error stays empty because the install did work.
  expect(page.get()).toMatchObject({ status: 'unavailable', error: '', busy: '' });
  expect(openPlugin(page.get())).toMatchObject({
    plugin: { installed: true, enabled: true },
    isReviewing: false,
  });
});

test('after a failed change the page shows what has become of the plugin', async () => {
  const ship = plugin('ship', { installed: true });
  const { page, desktop } = await openPage(list([ship]));
  desktop.changePlugin.mockRejectedValueOnce(new Error('No.'));
  // The removal reports a failure, yet the list no longer has ship as installed. The page has to
  // believe the list and still show the error.
  desktop.listPlugins.mockResolvedValue(list([plugin('ship')]));
  await page.change(ship, 'remove');
  expect(page.get()).toMatchObject({
    plugins: [{ installed: false }],
    error: 'Could not update this plugin.',
    busy: '',
  });
});

test('a change goes on when its page is left, and the next page shows it until its end', async () => {
  const [deploy, ship] = [plugin('deploy'), plugin('ship')];
  const first = await openPage(list([deploy, ship]));
  const installed = answerOf<void>();
  // Held open so that the change is still running when the second page opens.
  first.desktop.changePlugin.mockReturnValueOnce(installed.promise);
  const change = first.page.change(deploy, 'install');

  const second = await openPage(list([deploy, ship]));
  // The second page has a desktop of its own and took no part in the change, so it can know the id
  // only from something that both stores share.
  expect(second.page.get().busy).toBe(deploy.id);
  // While one change runs, another is turned down: the call ends quietly and doesn't reach
  // changePlugin.
  await second.page.change(ship, 'install');
  expect(second.desktop.changePlugin).not.toHaveBeenCalled();
  second.desktop.listPlugins.mockResolvedValue(list([plugin('deploy', { installed: true }), ship]));
  installed.resolve();
  await change;
  // Awaiting change covers the first page only. The second hears of the end and reads its list by
  // itself, which takes another turn.
  await settle();
  expect(second.page.get()).toMatchObject({ busy: '', plugins: [{ installed: true }, {}] });
  // A third page proves that the shared mark is cleared, not just the second page's view of it.
  expect((await openPage(list([deploy]))).page.get().busy).toBe('');
});

test('a plugin that has changed since its review is reviewed again', async () => {
  const deploy = fromAcme('deploy');
  const { page, desktop } = await openPage(list([deploy]));
  page.open(deploy.id);
  await settle();
  // Electron puts such a prefix with the channel's name before an error from the main process, so
  // the store has to find the message behind it.
  desktop.changePlugin.mockRejectedValueOnce(
    new Error("Error invoking remote method 'desktop:change-plugin': Error: Plugin changed. Reload."),
  );
  await page.change(openPlugin(page.get())!.plugin, 'install');
  expect(page.get().error).toBe('This plugin changed. Review it again before installing.');
  // Once for open, and once more because the install was refused, without a click by the user.
  expect(desktop.inspectPlugin).toHaveBeenCalledTimes(2);
});

// The words of an error are shown only for a community plugin and only if they fit on one line.
// The same No space for it. is thus shown for the first row and replaced by the general text for
// the third. A full disk, known by ENOSPC, has a text of its own. In the titles, %j writes the
// line break as an escape.
test.each<[string, boolean, string]>([
  ['Error: No space for it.', true, 'No space for it.'],
  [
    'Error: ENOSPC: no space left on device, write',
    false,
    'The disk is full. Free some space and try again.',
  ],
  [
    'Error: No space for it.',
    false,
    'Install failed. Check that Git is available and GitHub is reachable, then try again.',
  ],
  [
    'Error: two\nlines',
    true,
    'Install failed. Check that Git is available and GitHub is reachable, then try again.',
  ],
])('a failed install (%j, from the community: %j) says %j', async (said, isCommunity, shown) => {
  const row = isCommunity ? fromAcme('deploy') : plugin('deploy');
  const { page, desktop } = await openPage(list([row]));
  desktop.changePlugin.mockRejectedValueOnce(
    new Error(`Error invoking remote method 'desktop:change-plugin': ${said}`),
  );
  await page.change(row, 'install');
  expect(page.get()).toMatchObject({ error: shown, busy: '' });
});

test('a review that ends after another plugin was opened is forgotten', async () => {
  const [deploy, ship] = [fromAcme('deploy'), fromAcme('ship')];
  const { page, desktop } = await openPage(list([deploy, ship]));
  const late = answerOf<any>();
  // Only the first review, the one for deploy, waits for this promise; ship gets the usual answer
  // at once.
  desktop.inspectPlugin.mockReturnValueOnce(late.promise);
  page.open(deploy.id);
  page.open(ship.id);
  late.resolve({ blocked: 'No.' });
  await settle();
  // If the late answer were kept, deploy would be a second key here.
  expect(Object.keys(page.get().reviews)).toEqual([ship.id]);
});

test('a filter that has gone with the last marketplace gives way to all plugins', async () => {
  const { page, desktop } = await openPage(list([fromAcme('deploy')]));
  page.choose('community');
  // Set before the removal, so the list read after it has neither rows nor marketplaces and
  // nothing is left for the chosen filter to show.
  desktop.listPlugins.mockResolvedValue(list([], []));
  await page.removeMarketplace('acme/tools');
  expect(page.get()).toMatchObject({ filter: 'all', marketplaces: [], error: '' });
});
