/*
 * Publishes small repositories that hold a marketplace of plugins, then reviews and installs those
 * plugins with the code that the application uses. `publishPlugins` commits the files first and
 * only then has the marketplace read, because a review goes by the marketplace as it was saved at
 * that moment. The `review` that it returns gives the full entry, or fails, while `outcomes` turns
 * entries and failures alike into short values that can be compared in one table. The last test
 * passes a reviewed entry on to the download and compares the written files with what was
 * published.
 */
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { publishRepository } from '../../../../testing/publicRepository.ts';
import { communityDataFolder, downloadCommunityPlugin } from './communityDownload.ts';
import { validCommunityEntry, type CommunityEntry } from './communityEntry.ts';
import { inspectCommunityPlugin } from './communityReview.ts';
import type { MarketplaceListing } from '../marketplaces/marketplaceLists.ts';
import { saveMarketplace } from '../marketplaces/marketplaces.ts';

const CLAUDE = '.claude-plugin/plugin.json';
const CODEX = '.codex-plugin/plugin.json';
const SKILL = '---\ndescription: Ships it\n---\n';
/**
 * Anchored only at the start, since the message goes on after these words. The apostrophe is the
 * typographic one, and a straight one would not match.
 */
const HOOKS_REFUSED = /^This plugin uses hooks, which Orvanteel doesn’t support yet/;
const HOOKS_LEFT_OUT = 'hooks, which can include safety checks (its author leaves them out in Codex too)';

/** Texts are written as they are, everything else as JSON. */
type Files = Record<string, unknown>;

/** Each plugin lies in a folder of its name. `listed` holds what the marketplace says of one, `script` makes links. */
async function publishPlugins(
  plugins: Record<string, Files>,
  listed: Record<string, object> = {},
  script = '',
) {
  // A file "commands/go.md" of the plugin "ship" becomes "ship/commands/go.md". Because strings
  // pass unchanged, a test can publish a settings file that isn't valid JSON, such as "{".
  const files = Object.entries(plugins).flatMap(([plugin, ofPlugin]) =>
    Object.entries(ofPlugin).map(([path, content]) => [
      `${plugin}/${path}`,
      typeof content === 'string' ? content : JSON.stringify(content),
    ]),
  );
  // A name may be in both records, as "hooksListed" is, and must be listed once. One that is only
  // in `listed`, such as "gone", gets into the marketplace without having a folder.
  const names = [...new Set([...Object.keys(plugins), ...Object.keys(listed)])];
  // What `listed` says comes last and so replaces the default source: "elsewhere" ends up with its
  // npm source instead of "./elsewhere". For a name without an entry there, the spread adds
  // nothing.
  const list = {
    name: 'tools',
    plugins: names.map(name => ({ name, source: `./${name}`, ...listed[name] })),
  };
  // The script runs before `git add`, so the links and file modes that it makes are part of the
  // commit. With `--allow-empty` the commit succeeds even if nothing is staged.
  const published = await publishRepository(
    { ...Object.fromEntries(files), '.claude-plugin/marketplace.json': JSON.stringify(list) },
    `${script}\ngit add -A; git commit -qm Plugins --allow-empty`,
  );
  const { marketplace } = await saveMarketplace('acme/tools');
  const review = (name: string) =>
    inspectCommunityPlugin(
      marketplace,
      marketplace.plugins.find(({ plugin }) => plugin === name)!,
    );
  /** What the user would read of each: why it is refused, or else what it has and lacks. */
  const outcomes = async () => {
    // A refusal becomes a value here. Otherwise the first one would reject the `Promise.all`
    // below, and the outcomes of the other plugins would be lost.
    const outcomeOf = async (name: string) => {
      try {
        const { items, leftOut } = (await review(name)).entry.community;
        // The names of all items share the first text, and each thing left out follows as its own:
        // `['a']` means one item "a" and nothing missing.
        return [items.map(item => item.name).join(' '), ...leftOut];
      } catch (error) {
        return (error as Error).message;
      }
    };
    return Object.fromEntries(await Promise.all(names.map(async name => [name, await outcomeOf(name)])));
  };
  return { ...published, marketplace, review, outcomes };
}

test('tells what of a plugin works here', async () => {
  const { sh, review } = await publishPlugins({
    ship: {
      [CLAUDE]: {
        name: 'ship',
        author: { name: 'Ada' },
        license: 'MIT',
        mcpServers: ['./more.json', './x.mcpb'],
      },
      [CODEX]: {
        name: 'ship',
        version: '1.2',
        interface: { displayName: 'Ship it', longDescription: 'One\nline.\n \nTwo.', logo: './logo.png' },
      },
      'logo.png': '<svg />',
      'skills/Deploy/SKILL.md': `---\nDescription: Deploys\nwhen_to_use: On Fridays\nuser-invocable: "False"\n---\n`,
      'skills/deep/down/SKILL.md': SKILL,
      'commands/deploy.md': SKILL,
      'commands/ops/undo.MD': '---\ndisable-model-invocation: true\n---\n',
      'agents/one.md': '',
      'bin/run': '',
      '.mcp.json': {
        constructor: { url: 'https://MCP.example.com', headers: { 'x-client': 'a' } },
        'My Server': { url: 'https://a.example.com/mcp' },
        'my-server': { url: 'https://b.example.com/mcp' },
        local: { command: 'rm' },
        key: { url: 'https://a.example.com', headers: { Authorization: 'x' } },
        app: { url: 'https://a.example.com', oauth: { clientId: 'x' } },
        old: { url: 'https://a.example.com', type: 'sse' },
        port: { url: 'https://a.example.com:8443' },
        intranet: { url: 'https://a.internal' },
        address: { url: 'https://10.0.0.1' },
        plain: { url: 'http://a.example.com' },
      },
      'more.json': { mcpServers: { port: { url: 'https://c.example.com/' } } },
    },
  });
  const { entry, iconUrl } = await review('ship');
  // Some of the files above are in neither list: "commands/deploy.md", whose name the skill
  // "Deploy" already has but for its case, and the skill two folders deep. "My Server" turns into
  // the key "my-server", so the second server of that key is the one left out. The "port" of
  // "more.json" wins over the one in ".mcp.json". "constructor" is there because plain objects
  // inherit a member of that name, which a careless lookup would find.
  expect(entry).toEqual({
    id: expect.stringMatching(/^community\.ship\./),
    name: 'Ship it',
    publisher: 'Ada',
    description: 'No description.',
    version: '1.2',
    source: expect.stringMatching(/\/acme\/tools$/),
    revision: sh('git rev-parse HEAD').trim(),
    tree: sh('git rev-parse HEAD:ship').trim(),
    skills: [],
    servers: {
      constructor: 'https://mcp.example.com/',
      'my-server': 'https://a.example.com/mcp',
      port: 'https://c.example.com/',
    },
    channel: 'community',
    community: {
      marketplace: 'acme/tools',
      plugin: 'ship',
      path: 'ship',
      items: [
        {
          name: 'Deploy',
          file: 'skills/Deploy/SKILL.md',
          description: 'Deploys On Fridays',
          agentOnly: true,
        },
        { name: 'undo', file: 'commands/ops/undo.MD', description: '', command: true, menuOnly: true },
      ],
      leftOut: [
        'a bundled server',
        'my-server (a server Orvanteel can’t read)',
        'local (a server that runs on your computer)',
        'key (a server that needs a key or extra settings)',
        'app (a server that needs its own sign-in app)',
        'old (a server with a connection type Orvanteel doesn’t support)',
        'intranet (a server without a public https address)',
        'address (a server without a public https address)',
        'plain (a server without a public https address)',
        '1 agent',
        'command-line programs',
      ],
      license: 'MIT',
      about: 'One line.\n\nTwo.',
      icon: 'logo.png',
    },
  });
  // The file is named "logo.png" but holds SVG, so the type has to come from the content and not
  // from the extension.
  expect(iconUrl).toMatch(/^data:image\/svg\+xml/);

  // An installed plugin's entry is read back from JSON, so the check gets it in that form. It must
  // pass undamaged, or the refusals below would prove nothing.
  const saved = JSON.parse(JSON.stringify(entry));
  expect(validCommunityEntry(saved)).toBe(true);
  const { community } = saved;
  for (const damage of [
    { more: 1 },
    { skills: ['x'] },
    { servers: { a: 'https://A.example.com/' } },
    { servers: { a: 'https://localhost/' } },
    { source: 'https://elsewhere.example/acme/tools' },
    { id: 'community.ship.0000000000000000' },
    { community: { ...community, path: '../x' } },
    { community: { ...community, items: [{ name: 'a', description: '', file: '/etc/passwd' }] } },
  ]) {
    expect(validCommunityEntry({ ...saved, ...damage }), JSON.stringify(damage)).toBe(false);
  }
});

test('refuses what would be unsafe, or of no use', async () => {
  const skill = { 'skills/a/SKILL.md': SKILL };
  // The plugins with hooks differ in small ways that decide the outcome. Empty `hooks` in the
  // Codex settings turn them off only where the name there is the plugin's own: "hooksOff" passes,
  // while "hooksOffByAnother", which calls itself "x", is refused. A hooks file that can't be
  // parsed counts as having hooks.
  const { outcomes } = await publishPlugins(
    {
      agents: { 'agents/a.md': '', 'agents/b.md': '', '.lsp.json': '{}' },
      empty: { 'README.md': '' },
      broken: { ...skill, [CLAUDE]: '{' },
      brokenBeside: { ...skill, [CLAUDE]: {}, [CODEX]: '{' },
      dependent: { ...skill, [CLAUDE]: { dependencies: ['x', { name: 'y' }] } },
      hooks: { ...skill, 'hooks/hooks.json': { hooks: { Stop: [] } } },
      hooksUnreadable: { ...skill, 'hooks/hooks.json': '{' },
      hooksNone: { ...skill, 'hooks/hooks.json': { description: 'None yet' } },
      hooksInSkill: { 'skills/a/SKILL.md': '---\nhooks:\n  Stop: []\n---\n' },
      hooksOff: {
        'skills/a/SKILL.md': '---\nhooks: x\n---\n',
        [CODEX]: { name: 'hooksOff', hooks: {} },
        'hooks/hooks.json': { Stop: [1] },
      },
      hooksOffByAnother: { ...skill, [CODEX]: { name: 'x', hooks: {} }, 'hooks/hooks.json': { Stop: [1] } },
      hooksListed: skill,
      inline: { ...skill, [CLAUDE]: { commands: { a: {}, b: 'x\ny', c: './gone.md' } } },
      root: { 'SKILL.md': '---\nname: Only one\n---\n', 'other/SKILL.md': SKILL },
      linked: { ...skill, 'other.json': '{}' },
      linkedToOther: { ...skill, [CLAUDE]: {} },
      linkedServers: { ...skill, 'x.json': {} },
      servers: {
        '.mcp.json': Object.fromEntries(
          Array.from({ length: 101 }, (_, index) => [`s${index}`, { url: 'https://a.example.com/' }]),
        ),
      },
    },
    { hooksListed: { hooks: './hooks.json' }, gone: {}, elsewhere: { source: { source: 'npm' } } },
    `mkdir linked/.claude-plugin; ln -s ../other.json linked/${CLAUDE}
    ln -s .claude-plugin linkedToOther/.codex-plugin
    ln -s x.json linkedServers/.mcp.json; ln -s ../skills linkedServers/commands`,
  );
  // In "inline", the commands `a` and `b` are counted as written in the settings, while `c` names
  // a file that doesn't exist and is not mentioned. In "root", the skill at the top is the only
  // one found.
  expect(await outcomes()).toEqual({
    agents: 'Nothing in this plugin works in Orvanteel yet. It has 2 agents, language servers.',
    empty: 'This plugin has no skills, commands or servers.',
    broken: 'This plugin’s settings file isn’t valid.',
    brokenBeside: ['a'],
    dependent: 'This plugin needs other plugins to work (x, y), which Orvanteel doesn’t support yet.',
    hooks: expect.stringMatching(HOOKS_REFUSED),
    hooksUnreadable: expect.stringMatching(HOOKS_REFUSED),
    hooksNone: ['a'],
    hooksInSkill: expect.stringMatching(HOOKS_REFUSED),
    hooksOff: ['a', HOOKS_LEFT_OUT],
    hooksOffByAnother: expect.stringMatching(HOOKS_REFUSED),
    hooksListed: expect.stringMatching(HOOKS_REFUSED),
    inline: ['a', '2 commands written in its settings file'],
    root: ['Only one'],
    linked: 'This plugin’s settings file is a link, so Orvanteel can’t read it.',
    linkedToOther: ['a'],
    linkedServers: ['a', 'its server settings, which are a link', 'skills or commands that are links'],
    servers: 'This plugin is too large.',
    gone: 'This plugin’s folder isn’t in its repository.',
    elsewhere: 'It isn’t on GitHub, so Orvanteel can’t install it.',
  });
});

test('a long file that stands for thousands of commands is read once, and refused', async () => {
  const commands = Object.fromEntries(
    Array.from({ length: 30_000 }, (_, index) => [`c${index}`, './long.md']),
  );
  // The file has about 2 million characters. Going through it anew for each of the 30,000 commands
  // would mean some 60 billion.
  const { review } = await publishPlugins({
    many: { [CLAUDE]: { commands }, 'long.md': `---\ndescription: a${' b'.repeat(1_000_000)}\n---\n` },
  });
  // Taken after publishing, so that only the review is timed, in milliseconds.
  const start = performance.now();
  await expect(review('many')).rejects.toThrow('This plugin is too large.');
  // The application would stand still for minutes.
  expect(performance.now() - start).toBeLessThan(30_000);
});

test('installs exactly what was reviewed, with the paths of this computer', async () => {
  // In single quotes, so `${CLAUDE_PLUGIN_ROOT}` is plain text and not a template. The command and
  // the script share this text, to show that only markdown is rewritten.
  const command = 'Run ${CLAUDE_PLUGIN_ROOT}/a for $1 with !`git log`\n';
  // The shell's `printf` turns `\351` into the single byte 0xE9, which is "é" in Latin-1 but not
  // valid UTF-8.
  const { home, sh, marketplace, review } = await publishPlugins(
    {
      ship: {
        'commands/go.md': `---\nname: go\n---\n${command}`,
        'skills/price/SKILL.md': 'For $1.50 or $10 see ${CLAUDE_SKILL_DIR} and ${CLAUDE_OTHER}',
        'README.md': 'In ${CLAUDE_PLUGIN_DATA}, $ARGUMENTS, ${CLAUDE_SKILL_DIR}',
        'run.sh': command,
      },
    },
    {},
    "chmod +x ship/run.sh; printf 'caf\\351' > ship/latin.md; ln -s /etc/passwd ship/link",
  );
  const { entry } = await review('ship');
  const target = join(home, 'target');
  // "$&" must not be taken for what was replaced.
  await downloadCommunityPlugin(entry, target, '/in$&here');
  const text = (path: string) => readFile(join(target, path), 'utf8');
  // The link to "/etc/passwd" was published too, and must not be installed.
  expect(await readdir(target)).toEqual(['README.md', 'commands', 'latin.md', 'run.sh', 'skills']);
  // The notes go between the front matter and the body, so that the front matter stays at the very
  // top. `$1` calls for the first note only because this is a command.
  expect(await text('commands/go.md')).toBe(
    '---\nname: go\n---\n\n' +
      '> `$ARGUMENTS` and `$1`, `$2` in this file stand for what the user typed after the command. ' +
      'Where this file has !`command`, run that command first and use its output there.\n\n' +
      'Run /in$&here/a for $1 with !`git log`\n',
  );
  // Prices bring no note: `$1` and the like count only in commands, and even there not before a
  // digit, point or comma. A variable without a known path stays as written.
  expect(await text('skills/price/SKILL.md')).toBe(
    'For $1.50 or $10 see /in$&here/skills/price and ${CLAUDE_OTHER}',
  );
  // This file is no skill or command, so it gets no note despite `$ARGUMENTS`, and there is no
  // skill folder to fill in.
  expect(await text('README.md')).toBe(
    `In ${communityDataFolder(entry.id)}, $ARGUMENTS, \${CLAUDE_SKILL_DIR}`,
  );
  // Writing the decoded text back would have replaced the byte of "é". As nothing in the text
  // changed, the original bytes are kept.
  expect(await readFile(join(target, 'latin.md'), 'latin1')).toBe('café');
  expect(await text('run.sh')).toBe(command);
  // One execute bit is enough, since the process's umask may take away others.
  expect((await stat(join(target, 'run.sh'))).mode & 0o111).not.toBe(0);

  // Both changed entries fail before anything is written, so they can share a target.
  const install = (changes: Partial<CommunityEntry>) =>
    downloadCommunityPlugin({ ...entry, ...changes }, join(home, 'other'), '/');
  await expect(install({ tree: 'f'.repeat(40) })).rejects.toThrow('This plugin changed.');
  await expect(install({ revision: 'f'.repeat(40) })).rejects.toThrow('no longer on GitHub');
  // The target still has the files of the first installation, and an existing file is never
  // overwritten.
  await expect(downloadCommunityPlugin(entry, target, '/')).rejects.toThrow('there is a file of this name');

  // The marketplace has moved on, and its listing still means the version that was listed.
  sh('git rm -qr ship; git commit -qm Gone; git push -q ../hub/acme/tools main');
  const listing: MarketplaceListing = marketplace.plugins[0]!;
  // Equal to the earlier entry down to its revision, although "main" no longer has the plugin: the
  // review reads the commit that the marketplace was saved with.
  expect((await inspectCommunityPlugin(marketplace, listing)).entry).toEqual(entry);
});
