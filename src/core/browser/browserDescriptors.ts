import { mkdir, readdir, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { isObject } from '../../protocol/values/values.ts';
import { getDescriptorRoot, writeChanged } from '../mcp/descriptorFiles.ts';
import { readTextIfPresent } from '../storage/files/readText.ts';
import { instructions } from './browserInstructions.ts';
import { browserTools } from './browserTools.ts';

/** The built-in browser among the MCP servers. */
export const BROWSER_SERVER = 'orvanteel-browser';

const owner = 'orvanteel-desktop-browser';
const METADATA = 'SERVER_METADATA.json';

/** Writes down for the agent what the built-in browser can do, where that isn't written yet. */
export class BrowserDescriptorCache {
  readonly #rootOf: (workspaceRoot: string) => Promise<string>;
  /** Those that are being written: half of them would look like another server's. */
  readonly #folders = new Map<string, Promise<string>>();

  constructor(rootOf = getDescriptorRoot) {
    this.#rootOf = rootOf;
  }

  /** The folder with the descriptions. */
  ensure(workspaceRoot: string): Promise<string> {
    const key = resolve(workspaceRoot);
    const known = this.#folders.get(key);
    if (known) return known;
    const folder = this.#rootOf(workspaceRoot).then(publish);
    this.#folders.set(key, folder);
    const forget = () => this.#folders.delete(key);
    folder.then(forget, forget);
    return folder;
  }
}

export const browserDescriptors = new BrowserDescriptorCache();

async function publish(descriptorRoot: string): Promise<string> {
  const folder = join(descriptorRoot, BROWSER_SERVER);
  const toolFolder = join(folder, 'tools');
  await mkdir(folder, { recursive: true });
  if (!(await isOwnFolder(folder))) {
    throw new Error(
      `Browser MCP descriptor directory is owned by another server: ${folder}. Move the conflicting directory before retrying.`,
    );
  }
  // First of all: without it the folder would count as another's when it isn't finished.
  const metadata = toJson({ owner, serverIdentifier: BROWSER_SERVER });
  await writeChanged(join(folder, METADATA), metadata, { flush: true });
  await mkdir(toolFolder, { recursive: true });
  await writeChanged(join(folder, 'INSTRUCTIONS.md'), instructions);
  const current = new Set(browserTools.map(({ name }) => `${name}.json`));
  for (const tool of browserTools) await writeChanged(join(toolFolder, `${tool.name}.json`), toJson(tool));
  for (const name of await readdir(toolFolder)) {
    if (name.endsWith('.json') && !current.has(name)) await rm(join(toolFolder, name), { force: true });
  }
  return folder;
}

async function isOwnFolder(folder: string): Promise<boolean> {
  const metadata = await readTextIfPresent(join(folder, METADATA));
  if (metadata === null) return (await readdir(folder)).every(isUnfinished);
  try {
    const parsed: unknown = JSON.parse(metadata);
    return isObject(parsed) && parsed.owner === owner;
  } catch {
    // A power failure can empty it. Nobody else is named there, and files of others stay in any case.
    return true;
  }
}

/** Left by a process that was killed while it wrote the metadata, which comes first. */
const isUnfinished = (name: string) => name.startsWith(`${METADATA}.`) && name.endsWith('.tmp');

const toJson = (value: object) => JSON.stringify(value, null, 2);
