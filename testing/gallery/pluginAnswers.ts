// What the main process answers of the gallery's plugins. The page says which catalogue it wants to see.
import { setTimeout as sleep } from 'node:timers/promises';
import type {
  PluginChange,
  PluginConnectionAction,
  PluginInspection,
  PluginListingRow,
  PluginListSnapshot,
} from '../../src/protocol/settings/plugins.ts';
import type { PluginConnectionState } from '../../src/protocol/settings/settingsRequests.ts';
import type { Platform } from '../../src/platform/platform.ts';

/** "loading" never ends, "failing" has no catalogue, "single" has one long category. */
type PluginAmount = 'usual' | 'many' | 'single' | 'empty' | 'loading' | 'failing';

/**
 * The SVG has to be encoded, because the "#" of a colour would otherwise begin the fragment of the
 * address and cut the picture off.
 */
const icon = (color: string, letter: string) =>
  `data:image/svg+xml;utf8,${encodeURIComponent(
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40"><rect width="40" height="40" fill="${color}"/><text x="20" y="27" font-size="20" font-family="sans-serif" text-anchor="middle" fill="#fff">${letter}</text></svg>`,
  )}`;

/**
 * Fills in a complete row, so that callers name only what matters to them. The fields come last
 * and win over the defaults, also when a value is undefined. The fingerprint is made from the id,
 * so "tracker" gets "tracker r1" unless the caller gives another.
 */
function plugin(id: string, fields: Partial<PluginListingRow>): PluginListingRow {
  return {
    id,
    name: id,
    description: 'What it adds to the agent, in a sentence that says enough to choose it.',
    publisher: 'Harbour Works',
    version: '1.4.0',
    channel: 'stable',
    source: 'catalog:packages/sample',
    revision: 'r1',
    installed: false,
    enabled: false,
    fingerprint: `${id} r1`,
    skills: [],
    skillDetails: [],
    servers: {},
    connect: {},
    ...fields,
  };
}

/**
 * Builds on plugin with the blanks of a row that nobody has looked into yet. The id gets a prefix,
 * but still ends in the name, which is what the inspection below tests for. The community object
 * comes after the fields, so it can be changed only through the third argument, which is merged
 * into it.
 */
function communityPlugin(name: string, fields: Partial<PluginListingRow>, community: object = {}) {
  return plugin(`community-${name}`, {
    name,
    publisher: 'acme',
    version: '',
    source: '',
    revision: '',
    channel: 'community',
    ...fields,
    community: { marketplace: 'acme/tools', plugin: name, unread: true, ...community },
  });
}

/**
 * A function, so that each catalogue starts from new rows. Some names have a meaning further down:
 * the plugin "odd" can't be changed, "unreachable" and "refused" fail when inspected, and the
 * servers tracker, archive, forms and local have their own answers about signing in. Renaming one
 * here without its counterpart turns that case into an ordinary one.
 */
const usualPlugins = (): PluginListingRow[] => [
  plugin('tracker', {
    name: 'Issue tracker',
    description: 'Read, create and update issues while the agent works on them.',
    longDescription:
      'Brings the issues of your team into the conversation. The agent can look up what is asked for, write down what it found, and move an issue on when its change is ready.\n\nIt sees what you see, and nothing else.',
    category: 'Work',
    iconUrl: icon('#5e6ad2', 'T'),
    installed: true,
    enabled: true,
    license: 'MIT',
    links: {
      website: 'https://tracker.example.test',
      docs: 'https://tracker.example.test/docs',
      privacy: 'https://tracker.example.test/privacy',
    },
    servers: {
      tracker: 'https://mcp.tracker.example.test/v1/mcp',
      archive: 'https://archive.example.test/mcp',
    },
    connect: { tracker: 'browser', archive: 'token', local: 'local' },
    bearer: { archive: { title: 'API key', help: 'Create one in your profile.' } },
    childEnv: { local: { title: 'Personal token', help: 'From the settings of your account.' } },
    credentials: {
      archive: {
        inputs: [
          {
            id: 'key',
            title: 'API key',
            help: 'Create one under Profile, Access.',
            sensitive: true,
            required: true,
            stage: 'connect',
          },
        ],
      },
      local: {
        inputs: [
          {
            id: 'token',
            title: 'Personal token',
            help: 'From the settings of your account.',
            sensitive: true,
            required: true,
            stage: 'connect',
          },
        ],
      },
    },
    skillDetails: [
      { name: 'triage', description: 'Sorts new issues by what they are about and how much they hurt.' },
      { name: 'write-issue', description: 'Turns a finding into an issue that others can act on.' },
      { name: 'standup', description: '' },
    ],
  }),
  plugin('sheets', {
    name: 'Sheets',
    description: 'Read and change spreadsheets.',
    category: 'Work',
    iconUrl: icon('#188038', 'S'),
    installed: true,
    enabled: true,
    channel: 'preview',
    servers: {
      sheets: 'https://sheets.example.test/mcp',
      forms: 'https://forms.example.test/mcp',
      soon: 'https://soon.example.test/mcp',
    },
    connect: { sheets: 'google', forms: 'client', soon: 'unavailable' },
    unavailable: { soon: { help: 'The provider lets only its own applications in.' } },
    credentials: {
      sheets: { google: { product: 'Google Sheets', ownOnly: false }, inputs: clientInputs() },
      forms: { redirect: 'http://127.0.0.1:33418/mcp/callback', inputs: clientInputs() },
    },
  }),
  plugin('deploys', {
    name: 'Deploys',
    description: 'Follow a release on its way out.',
    category: 'Work',
    installed: true,
    servers: { deploys: 'https://deploys.example.test/mcp' },
    connect: { deploys: 'browser' },
  }),
  ...['Calendar', 'Mail', 'Notes', 'Time sheets', 'Invoices', 'Contracts', 'Travel', 'Rooms'].map(
    (name, index) =>
      plugin(`work-${index}`, {
        name,
        category: 'Work',
        iconUrl: index % 3 ? icon(['#d9480f', '#1971c2', '#9c36b5'][index % 3]!, name[0]!) : undefined,
        servers: index % 2 ? { main: 'https://example.test/mcp' } : {},
      }),
  ),
  ...['Test writer', 'Release notes', 'Accessibility review'].map((name, index) =>
    plugin(`code-${index}`, {
      name,
      category: 'Code',
      skillDetails: [{ name: 'review', description: 'Looks at what has changed.' }],
    }),
  ),
  plugin('odd', { name: 'Odds and ends', description: 'Everything else.' }),
  communityPlugin('deploy', {
    description: 'Ships what is ready, and says what is not.',
    iconUrl: icon('#087f5b', 'D'),
  }),
  communityPlugin('unreachable', { description: 'Fails the first time that somebody looks into it.' }),
  communityPlugin('refused', { description: 'Turns out to be nothing that can be installed.' }),
  communityPlugin(
    'hooks-only',
    { description: 'Runs programs by itself.' },
    { unsupported: 'It consists of hooks, which Orvanteel doesn’t run.' },
  ),
  communityPlugin('<img src=x onerror=alert(1)>‮gnirts a ro‬', {
    description: `<b>Not bold</b> ${'wordwithoutanyplacetobreak'.repeat(12)}`,
    publisher: `A publisher with a name that is quite a bit longer than any card has room for`,
    iconUrl: 'data:image/png;base64,broken',
  }),
];

/**
 * Shared by the two servers of Sheets whose own client can be entered. The ID is required and
 * shown, the secret is optional and marked sensitive.
 */
function clientInputs() {
  const help = 'From the page of your app.';
  return [
    {
      id: 'clientId',
      title: 'Client ID',
      help,
      sensitive: false,
      required: true,
      stage: 'register' as const,
    },
    {
      id: 'clientSecret',
      title: 'Client secret',
      help,
      sensitive: true,
      required: false,
      stage: 'register' as const,
    },
  ];
}

/**
 * Deals the categories out in turn: 300 plugins over three categories make 100 in each, and a
 * single category takes them all. Rows with an odd index get an icon, so index 3 has hue 111 and
 * the digit 3. Hues above 360 are fine, as CSS wraps them around.
 */
const manyPlugins = (count: number, categories: string[]) =>
  Array.from({ length: count }, (_, index) =>
    plugin(`many-${index}`, {
      name: `Plugin ${index + 1}`,
      category: categories[index % categories.length],
      description: `Number ${index + 1} of many, with a sentence about what it does for the agent and for you.`,
      iconUrl: index % 2 ? icon(`hsl(${index * 37} 60% 40%)`, String(index % 10)) : undefined,
    }),
  );

/**
 * Builds a new snapshot on each call, so choosing a catalogue again undoes what was installed or
 * removed in it.
 */
function catalogue(amount: PluginAmount): PluginListSnapshot {
  // The repo has to equal the marketplace that communityPlugin writes into its rows, because
  // removing a marketplace finds its rows by comparing the two.
  const acme = { repo: 'acme/tools', name: 'acme', title: 'Acme tools' };
  switch (amount) {
    case 'usual':
      return {
        rows: usualPlugins(),
        status: 'ready',
        marketplaces: [acme, { repo: 'quiet/shelf', name: 'shelf' }],
      };
    case 'many':
      return { rows: manyPlugins(300, ['Work', 'Code', 'Data']), status: 'ready', marketplaces: [] };
    case 'single':
      return { rows: manyPlugins(250, ['Work']), status: 'ready', marketplaces: [] };
    case 'empty':
      return { rows: [], status: 'ready', marketplaces: [] };
    case 'loading':
      return { rows: [], status: 'loading', marketplaces: [] };
    case 'failing':
      // One row stays, the tracker, so the failure is seen next to a plugin that is already
      // installed.
      return { rows: usualPlugins().slice(0, 1), status: 'unavailable', marketplaces: [] };
  }
}

/** Answers what the page may say to choose a catalogue. */
export function answerForPlugins(channels: Platform['channels']) {
  let amount: PluginAmount = 'usual';
  // Replaced as a whole by each change and never altered in place, so a snapshot that was already
  // handed out stays as it was.
  let shown = catalogue(amount);
  // Counts the looks into "unreachable" only. It isn't set back with a new catalogue, so the
  // failure comes once in the life of these handlers.
  let looks = 0;
  // Holds names of servers, not of plugins. They outlive a change of catalogue.
  const signedIn = new Set(['tracker']);
  // For each server whose sign-in is open, the function that ends it. An entry also marks the
  // server as busy.
  const waiting = new Map<string, (state: PluginConnectionState) => void>();
  const checking = new Set<string>();

  channels.handle('desktop:list-plugins', () => shown);
  channels.handle('desktop:check-plugin-catalog', async () => {
    // 1e9 ms are more than eleven days, which is as good as never and still below the longest
    // delay that a Node timer takes. Without ref: false this timer would keep the process alive.
    // The amount is read when the request comes in, so a later choice doesn't shorten a wait that
    // has begun.
    await sleep(amount === 'loading' ? 1e9 : 300, undefined, { ref: false });
  });
  // Looks the row up after the pause, in the catalogue that is shown by then. The id has to be
  // that of a community row, since the marketplace and plugin name are read from it.
  channels.handle('desktop:inspect-plugin', async (_from, id: string): Promise<PluginInspection> => {
    await sleep(400);
    const row = shown.rows.find(row => row.id === id)!;
    // The id is tested first, so other plugins don't use up the one failure.
    if (id.endsWith('unreachable') && looks++ === 0)
      throw new Error('GitHub did not answer in time. Try again.');
    if (id.endsWith('refused')) return { blocked: 'Its files lead out of its own folder.' };
    const { marketplace, plugin } = row.community!;
    // Starts from the row and puts the details over its blanks. The community object is written
    // anew without unread, while the row in the list keeps it, as shown isn't touched.
    return {
      plugin: {
        ...row,
        version: '0.3.1',
        source: 'https://github.com/acme/deploy',
        license: 'Apache-2.0',
        servers: { ship: 'https://ship.example.test/mcp' },
        connect: { ship: 'browser' },
        skillDetails: [{ name: 'ship', description: 'Goes through the list before a release.' }],
        community: {
          marketplace,
          plugin,
          leftOut: ['Hooks: 2 programs that run by themselves', 'A status line'],
        },
      },
    };
  });
  channels.handle('desktop:change-plugin', async (_from, id: string, action: PluginChange) => {
    await sleep(600);
    // Thrown before anything is changed, so the row stays as it was.
    if (id === 'odd') throw new Error('git is not installed');
    // Everything but remove leaves the plugin installed, and only install and enable switch it on.
    // So install gives true and true, remove gives false and false.
    const change = { installed: action !== 'remove', enabled: action === 'install' || action === 'enable' };
    // Reads shown after the pause, so changes that other requests made in those 600 ms are kept.
    shown = { ...shown, rows: shown.rows.map(row => (row.id === id ? { ...row, ...change } : row)) };
  });
  channels.handle('desktop:add-plugin-marketplace', async (_from, repo: string) => {
    await sleep(800);
    if (repo === 'nobody/nothing') throw new Error('There is no public repository nobody/nothing on GitHub.');
    // Adding a known repository again is no error: the list stays the same and the answer says
    // added: false.
    const added = !shown.marketplaces.some(marketplace => marketplace.repo === repo);
    // Expects owner/name, so "acme/tools" gives "tools".
    const name = repo.split('/')[1]!;
    if (added) shown = { ...shown, marketplaces: [...shown.marketplaces, { repo, name }] };
    return { repo, name, added };
  });
  // Takes the rows of the marketplace away with it. For "acme/tools" these are the five community
  // rows. Rows without a community have undefined there, which differs from any repo, so they
  // stay.
  channels.handle('desktop:remove-plugin-marketplace', (_from, repo: string) => {
    shown = {
      ...shown,
      rows: shown.rows.filter(({ community }) => community?.marketplace !== repo),
      marketplaces: shown.marketplaces.filter(marketplace => marketplace.repo !== repo),
    };
  });
  channels.handle('desktop:plugin-own-google-app', () => false);
  // Undefined means that there is no problem. Connecting archive with a key makes the message go
  // away, and signing out brings it back.
  channels.handle('desktop:plugin-sign-in-problem', (_from, _id, server: string) =>
    server === 'archive' && !signedIn.has(server)
      ? "The saved sign-in can't be read. The keyring is locked."
      : undefined,
  );
  channels.handle(
    'desktop:plugin-connection',
    async (
      _from,
      _id: string,
      server: string,
      action: PluginConnectionAction,
      values?: Record<string, string>,
    ): Promise<PluginConnectionState> => {
      // Comes before the test for a connection in progress, which would otherwise refuse the very
      // request that is meant to end it. The waiting connect and this request both answer "auth",
      // and with nothing waiting the call does nothing.
      if (action === 'cancel') {
        waiting.get(server)?.('auth');
        return 'auth';
      }
      // One request at a time for each server. This also refuses signing out while a check or a
      // sign-in is open.
      if (checking.has(server) || waiting.has(server)) throw new Error('Connection already in progress.');
      if (action === 'check') {
        checking.add(server);
        await sleep(500);
        checking.delete(server);
        // Being signed in wins over the fixed answers. At the start tracker gives signedIn, forms
        // gives register, local gives saved and archive gives auth.
        return signedIn.has(server)
          ? 'signedIn'
          : server === 'forms'
            ? 'register'
            : server === 'local'
              ? 'saved'
              : 'auth';
      }
      if (action === 'signOut') {
        await sleep(300);
        signedIn.delete(server);
        return 'auth';
      }
      // The first connect comes without values and learns that a sign-in is needed. Values without
      // a key, such as a client ID alone, go on to the wait below.
      if (action === 'connect' && !values) return 'auth';
      // Has to come before the next test, which takes any key that isn't empty.
      if (values?.key === 'wrong') throw new Error('The server did not accept the sign-in (HTTP 401).');
      if (values?.key) {
        signedIn.add(server);
        return 'signedIn';
      }
      // Somebody would now sign in in their browser.
      const state = await new Promise<PluginConnectionState>(resolve => waiting.set(server, resolve));
      // Reached once a cancel has resolved the promise. Without this the server would count as
      // busy for good.
      waiting.delete(server);
      return state;
    },
  );

  // Lets the caller switch catalogues. Installed plugins and added marketplaces go back to the
  // start, while sign-ins and open connections stay.
  return (wanted: PluginAmount) => {
    amount = wanted;
    shown = catalogue(wanted);
  };
}
