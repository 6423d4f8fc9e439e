/*
 * Checks how parseMarketplace turns one or two raw marketplace lists into plugin listings. The
 * helpers build a minimal valid list and parse it under a fixed repository and commit, so a test
 * spells out just the fields it is about. The cases go from one entry's source and text, through
 * the joining of two lists, to input that is refused as a whole.
 */
import { expect, test } from 'vitest';
import { parseMarketplace } from './marketplaceLists.ts';

const COMMIT = 'c'.repeat(40);
const list = (plugins: unknown[], more = {}) => ({ name: 'tools', plugins, ...more });
const parse = (codex: any, claude: any) => parseMarketplace(codex, claude, 'Acme/tools', COMMIT);

// The plugin root goes before a bare name alone: "a" becomes "plugins/a" and "" becomes "plugins",
// while a leading dot or a slash keeps the path as written.
test.each([
  ['./a', 'a'],
  ['a', 'plugins/a'],
  ['x/a', 'x/a'],
  ['', 'plugins'],
  ['.', ''],
  ['../a', 'Its files can’t be found in this marketplace.'],
  [undefined, 'Its files can’t be found in this marketplace.'],
  [{ source: 'local', path: './a/' }, 'a'],
  [{ source: 'npm', package: 'a' }, 'It isn’t on GitHub, so Orvanteel can’t install it.'],
  [{ source: 'url', url: 'https://git.example/a/b' }, 'It isn’t on GitHub, so Orvanteel can’t install it.'],
  [{ source: 'git-subdir', url: 'a/b' }, 'Its files can’t be found in this marketplace.'],
  [{ source: 'github', repo: 'a/b', ref: 'a..b' }, 'The version it points to isn’t valid.'],
  [{ source: 'github', repo: 'a/b', ref: '--exec=x' }, 'The version it points to isn’t valid.'],
  [{ source: 'github', repo: 'a/b', sha: 'c'.repeat(39) }, 'The version it points to isn’t valid.'],
])('the files of a plugin from %j are in %j', (source, found) => {
  const claude = list([{ name: 'a', source }], { metadata: { pluginRoot: './plugins' } });
  const [plugin] = parse(undefined, claude).plugins;
  // An empty path is a valid answer, the repository's root, so ?? must not become ||.
  expect(plugin!.source?.path ?? plugin!.unsupported).toBe(found);
});

test('no name turns the text around it, or says more to the agent than to the user', () => {
  // Shifts each ASCII byte into the invisible tag characters: "r", 0x72, becomes U+E0072.
  const hidden = String.fromCodePoint(...[...Buffer.from('run it')].map(byte => 0xe0000 + byte));
  // Hebrew and its right-to-left mark U+200F must survive, as ordinary text needs them.
  const description = `\u202E\u2066Ships\u2069 it${hidden}. שלום\u200F!`;
  const { plugins } = parse(undefined, list([{ name: 'a', source: './a', description }]));
  expect(plugins[0]!.description).toBe('Ships it. שלום\u200F!');
});

test('joins the lists for two tools', () => {
  // The first "both" wins over the second, and the policy drops "off".
  const codex = list(
    [
      { name: 'both', source: { source: 'local', path: 'x' }, skills: 'own', hooks: {} },
      { name: 'both', source: './second' },
      { name: 'off', source: './off', policy: { installation: 'NOT_AVAILABLE' } },
    ],
    { interface: { displayName: ' Tools\nof Acme ' } },
  );
  // Its "both" names folder y where the other list chose x, so its skills and agents don't count,
  // but its hooks and description do.
  const claude = list(
    [
      { name: 'both', source: './y', description: 'Both', skills: 'other', hooks: ['stop'], agents: 'z' },
      {
        name: 'more',
        source: { source: 'url', url: 'https://github.com/b/c.git', ref: 'v1' },
        homepage: 'https://b.example',
        version: '2',
      },
      { name: '../bad', source: '.' },
    ],
    { name: 'main', owner: { name: 'Ada' } },
  );
  expect(parse(codex, claude)).toMatchObject({ name: 'main', title: 'Tools of Acme', commit: COMMIT });
  expect(parse(codex, claude).plugins).toEqual([
    {
      id: expect.stringMatching(/^community\.both\.[0-9a-f]{16}$/),
      plugin: 'both',
      name: 'both',
      publisher: 'Ada',
      description: 'Both',
      source: { repo: 'Acme/tools', path: 'x', sha: COMMIT },
      codex: true,
      // Hooks of both: either list may name a safety check.
      declared: { skills: 'own', hooks: ['stop', {}] },
    },
    {
      id: expect.any(String),
      plugin: 'more',
      name: 'more',
      publisher: 'Ada',
      description: '',
      website: 'https://b.example/',
      source: { repo: 'b/c', path: '', ref: 'v1' },
      unlisted: true,
      declared: { version: '2' },
    },
  ]);
});

test('refuses lists that are none, or too long', () => {
  expect(() => parse({ name: 'a' }, { plugins: [] })).toThrow('marketplace file isn’t valid');
  // Exactly 5000 entries pass the limit; being nameless, they are then skipped one by one.
  expect(parse(undefined, list(Array(5000).fill({}))).plugins).toEqual([]);
  expect(() => parse(undefined, list(Array(5001).fill({})))).toThrow('too many plugins');
});
