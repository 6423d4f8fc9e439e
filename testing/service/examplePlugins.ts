import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { copyCatalogTree } from '../../src/core/plugins/catalog/catalogPackage.ts';
import { useOwnTemporaryFolder } from '../temporaryFolder.ts';
import { startGitHub } from './gitHub.ts';

export const SCHEMA_ORIGIN = 'https://schemas.example';
const CATALOG = 'orvanteel/plugins';
const MARKETPLACE = 'examples/plugins';
/** Community plugins remember their repository's address, and should still be there after the next start. */
const PORT = 47_819;

/** Publishes a few plugins, in a default catalogue and in a community marketplace, as GitHub would. */
export async function startExamplePlugins() {
  const folder = await mkdtemp(join(useOwnTemporaryFolder(), 'examples-'));
  const deleteFolder = () => rm(folder, { recursive: true, force: true });
  try {
    await writeExampleCatalog(join(folder, CATALOG));
    await publish(join(folder, CATALOG), {});
    await publish(join(folder, MARKETPLACE), marketplaceFiles());
    const options = { others: 'https://github.com' };
    const gitHub = await startGitHub(folder, { ...options, port: PORT }).catch(() =>
      startGitHub(folder, options),
    );
    return {
      marketplace: MARKETPLACE,
      /** Leads the application here. */
      env: {
        ORVANTEEL_GITHUB_ORIGIN: gitHub.url,
        ORVANTEEL_GITHUB_ARCHIVE_ORIGIN: gitHub.url,
        ORVANTEEL_PLUGIN_CATALOG_REPOSITORY: CATALOG,
        ORVANTEEL_PLUGIN_SCHEMA_ORIGIN: SCHEMA_ORIGIN,
      },
      close: async () => {
        await gitHub.close();
        await deleteFolder();
      },
    };
  } catch (error) {
    await deleteFolder();
    throw error;
  }
}

const catalogPlugins = [
  {
    id: 'writing',
    name: 'Clear writing',
    description: 'Plain words for readmes, messages and comments.',
    longDescription: 'Two skills: one for texts that others read, one for the message of a commit.',
    category: 'Writing',
    color: '#3b6fd4',
    skills: {
      'plain-words': [
        'Makes a text short and clear.',
        'Say the most important thing first. Prefer short words and sentences. Leave out what the reader knows.',
      ],
      'commit-message': [
        'Writes the message of a commit.',
        'Say in one line what is different now for whoever uses the program. Give the reason below, if it is not plain.',
      ],
    },
  },
  {
    id: 'careful-review',
    name: 'Careful review',
    description: 'Reads a change as a colleague would before it goes out.',
    category: 'Development',
    color: '#2f8f5b',
    skills: {
      'review-change': [
        'Looks for faults in the changes that are not committed yet.',
        'Read the whole change first. Name only faults that a user could meet, each with its place and an example.',
      ],
    },
  },
  {
    id: 'task-board',
    name: 'Task board',
    description: 'An example of a plugin with a server. There is no such server.',
    category: 'Development',
    color: '#b8612f',
    skills: {
      'next-task': ['Picks the next task from the board.', 'Choose the oldest task that nothing blocks.'],
    },
    servers: { board: 'https://mcp.example.com/board' },
    bearer: {
      board: {
        header: 'Authorization',
        value: 'Bearer ${input:token}',
        input: {
          id: 'token',
          type: 'string',
          sensitive: true,
          required: true,
          title: 'Access token',
          help: 'Any text will do in this example.',
        },
      },
    },
  },
];

export async function writeExampleCatalog(folder: string) {
  const plugins = [];
  for (const { id, name, color, skills, servers = {}, ...entry } of catalogPlugins) {
    const source = `catalog:plugins/${id}`;
    const icon = `assets/${id}.svg`;
    const mcpServers = Object.entries(servers).map(([key, url]) => [key, { type: 'streamable-http', url }]);
    await writeFiles(join(folder, 'plugins', id), {
      [icon]: iconOf(name, color),
      'plugin.json': { $schema: schema('plugin'), version: '1.0.0', license: 'MIT' },
      ...(mcpServers.length > 0 && {
        'mcp.json': { $schema: schema('mcp'), mcpServers: Object.fromEntries(mcpServers) },
      }),
      ...Object.fromEntries(
        Object.entries(skills).map(([skill, [description, text]]) => [
          `skills/${skill}/SKILL.md`,
          `---\nname: ${skill}\ndescription: ${description}\n---\n\n${text}\n`,
        ]),
      ),
    });
    const tree = await copyCatalogTree(folder, source);
    plugins.push({
      id,
      name,
      publisher: 'Orvanteel examples',
      version: '1.0.0',
      channel: 'stable',
      revision: tree,
      tree,
      source,
      icon,
      skills: Object.keys(skills),
      servers,
      ...entry,
    });
  }
  await writeFiles(folder, { '.orvanteel-plugin/marketplace.json': { catalogVersion: 1, plugins } });
}

function marketplaceFiles(): Record<string, unknown> {
  const plugins = [
    ['release-notes', 'Collects what is new since the last release.'],
    ['spell-check', 'Finds misspelt words. One of its parts works only in other tools.'],
    ['guard', 'Can’t be installed: it wants to run programs of its own.'],
  ];
  return {
    '.claude-plugin/marketplace.json': {
      name: 'example-plugins',
      owner: { name: 'Example community' },
      plugins: plugins.map(([name, description]) => ({ name, description, source: `./${name}` })),
    },
    'release-notes/commands/release-notes.md':
      '---\ndescription: Writes the notes of a release\n---\n\nList what users will notice since $ARGUMENTS, one line each.\n',
    'spell-check/skills/spell-check/SKILL.md':
      '---\ndescription: Finds misspelt words in texts and comments\n---\n\nName each misspelt word with its file and line.\n',
    'spell-check/agents/reader.md': '---\ndescription: Reads along\n---\n',
    'guard/hooks/hooks.json': { hooks: { PreToolUse: [{ hooks: [{ type: 'command', command: 'true' }] }] } },
    'guard/skills/guard/SKILL.md': '---\ndescription: Guards\n---\n',
  };
}

/** Texts are written as they are, everything else as JSON. */
async function writeFiles(folder: string, files: Record<string, unknown>) {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true });
    await writeFile(join(folder, path), typeof content === 'string' ? content : JSON.stringify(content));
  }
}

/** The same files give the same commit in every start, whoever runs it and whenever. */
async function publish(folder: string, files: Record<string, unknown>) {
  await writeFiles(folder, files);
  const date = '2025-01-01T00:00:00Z';
  const env = {
    PATH: process.env.PATH,
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_CONFIG_GLOBAL: '/dev/null',
    ...Object.fromEntries(
      ['AUTHOR', 'COMMITTER'].flatMap(role => [
        [`GIT_${role}_NAME`, 'Examples'],
        [`GIT_${role}_EMAIL`, 'examples@example.com'],
        [`GIT_${role}_DATE`, date],
      ]),
    ),
  };
  for (const args of [
    ['init', '--quiet', '--initial-branch=main'],
    ['add', '--all'],
    ['commit', '--quiet', '--message=Examples'],
  ]) {
    await promisify(execFile)('git', args, { cwd: folder, env });
  }
}

function schema(name: string) {
  return `${SCHEMA_ORIGIN}/schemas/1.0.0/${name}.schema.json`;
}

function iconOf(name: string, color: string) {
  return (
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 48 48"><rect width="48" height="48" rx="11" fill="${color}"/>` +
    `<text x="24" y="33" font-family="sans-serif" font-size="25" font-weight="600" fill="#fff" text-anchor="middle">${name[0]}</text></svg>`
  );
}
