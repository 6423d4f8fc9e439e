/*
 * Finds a package inside the catalogue's folder, computes its git tree id from the files
 * themselves and copies them on the way if asked. `copyCatalogTree` gets the path from
 * `catalogDirectory`, rules out links and starts `copyFolder`, which calls itself for each
 * subfolder. The id is known only after everything has been copied, so comparing it is left to the
 * caller. `assertManifest` is a separate step that compares the package's JSON files and skills
 * with its catalogue entry.
 */
import { createHash } from 'node:crypto';
import { lstat, mkdir, readdir, readFile, realpath, stat, writeFile } from 'node:fs/promises';
import { join, relative, resolve, sep } from 'node:path';
import { PLUGIN_SCHEMA_ORIGIN } from '../../../protocol/settings/publisherAddresses.ts';
import { isObject } from '../../../protocol/values/values.ts';
import { hasExactKeys } from '../../mcp/signIn/policyValues.ts';
import type { CatalogEntry } from './catalogEntry.ts';

/**
 * Folders count as entries too, at every depth.
 */
const MAX_ENTRIES = 1500;
const MAX_FILE_BYTES = 4 * 1024 * 1024;
const MAX_PACKAGE_BYTES = 32 * 1024 * 1024;

/** Where the package of a "catalog:" source lies. */
export function catalogDirectory(catalogFolder: string, source: string): string {
  const [, path] = /^catalog:([\w./-]+)$/.exec(source) ?? [];
  const isPlain = path?.split('/').every(part => part && !part.startsWith('.'));
  const folder = resolve(catalogFolder, path ?? '');
  // The separator keeps a neighbour such as `catalog-old` from passing as a folder within
  // `catalog`, and rules out the catalogue's folder itself.
  if (!isPlain || !folder.startsWith(resolve(catalogFolder) + sep)) {
    throw new Error('Unsupported package source');
  }
  return folder;
}

/** Answers the id that git gives to the package's folder, and copies it when there is a destination. */
export async function copyCatalogTree(
  catalogFolder: string,
  source: string,
  destination?: string,
): Promise<string> {
  const folder = catalogDirectory(catalogFolder, source);
  // This is where the package lies if nothing below the catalogue's folder is a link. The
  // catalogue's folder may itself be reached through one, since its real path is the starting
  // point.
  const unlinked = join(await realpath(catalogFolder), relative(resolve(catalogFolder), folder));
  if ((await realpath(folder)) !== unlinked) throw new Error('Unsupported package symlink');
  // One object goes through all the recursive calls, so that the limits hold for the whole package
  // and not for each folder.
  const count = { entries: 0, bytes: 0 };
  return (await copyFolder(folder, destination, count)).toString('hex');
}

/** Fails unless the package is what its entry says. */
export async function assertManifest(
  folder: string,
  { version, servers, skills }: Pick<CatalogEntry, 'version' | 'servers' | 'skills'>,
): Promise<void> {
  const plugin = await readJson(join(folder, 'plugin.json'));
  if (!hasSchema(plugin, 'plugin') || plugin.version !== version) {
    throw new Error('Unsupported package manifest');
  }
  if (Object.keys(servers).length > 0) {
    const mcp = await readJson(join(folder, 'mcp.json'));
    if (!hasSchema(mcp, 'mcp')) throw new Error('Unsupported MCP schema');
    const declared = isObject(mcp.mcpServers) ? mcp.mcpServers : {};
    for (const [key, url] of Object.entries(servers)) {
      // A server may have a key like `constructor`, which a plain lookup would find on the
      // prototype.
      const server = Object.hasOwn(declared, key) ? declared[key] : undefined;
      const isSame =
        hasExactKeys(server, ['type', 'url']) && server.type === 'streamable-http' && server.url === url;
      if (!isSame || !url.startsWith('https://')) throw new Error('Unsupported MCP declaration');
    }
  }
  // A missing file makes `stat` reject, and that is the whole check.
  for (const skill of skills) await stat(join(folder, 'skills', skill, 'SKILL.md'));
}

async function copyFolder(
  folder: string,
  destination: string | undefined,
  count: { entries: number; bytes: number },
): Promise<Buffer> {
  if (destination) await mkdir(destination, { recursive: true });
  const records: { order: string; record: Buffer }[] = [];
  // One after another, so that a package is refused before more of it is read than is allowed.
  for (const name of await readdir(folder)) {
    if (++count.entries > MAX_ENTRIES || !/^[\w-][\w.-]*$/.test(name)) {
      throw new Error('Unsupported package tree');
    }
    const path = join(folder, name);
    const target = destination && join(destination, name);
    // `lstat` doesn't follow links, so a link is neither a folder nor a file here and is refused.
    const status = await lstat(path);
    const isFolder = status.isDirectory();
    if (!isFolder) {
      count.bytes += status.size;
      // The size is checked before the file is read. Executable files are refused because every
      // file is recorded with mode 100644 below, which would give them another id than git does.
      const isSupported =
        status.isFile() &&
        (status.mode & 0o111) === 0 &&
        status.size <= MAX_FILE_BYTES &&
        count.bytes <= MAX_PACKAGE_BYTES;
      if (!isSupported) throw new Error('Unsupported package file');
    }
    const hash = isFolder ? await copyFolder(path, target, count) : await copyFile(path, target);
    // Git compares folders as if their names ended with a slash.
    records.push({
      order: isFolder ? `${name}/` : name,
      record: Buffer.concat([Buffer.from(`${isFolder ? '40000' : '100644'} ${name}\0`), hash]),
    });
  }
  // The slash matters for a folder `a` beside a file `a.txt`: `a.txt` comes before `a/`, though
  // `a` alone would come first. Names are plain ASCII here, so comparing strings gives git's byte
  // order.
  records.sort((left, right) => (left.order < right.order ? -1 : 1));
  return hashObject('tree', Buffer.concat(records.map(({ record }) => record)));
}

/**
 * The bytes that are hashed are the very ones that are written, so the id holds for the copy even
 * if the source changes meanwhile.
 */
async function copyFile(path: string, target: string | undefined): Promise<Buffer> {
  const content = await readFile(path);
  if (target) await writeFile(target, content, { flag: 'wx' });
  return hashObject('blob', content);
}

function hashObject(type: 'blob' | 'tree', content: Buffer): Buffer {
  // Git hashes the type, the length in bytes and a zero byte in front of the content: `{}` is
  // hashed as `blob 2`, the zero byte and `{}`.
  return createHash('sha1').update(`${type} ${content.length}\0`).update(content).digest();
}

async function readJson(path: string): Promise<unknown> {
  return JSON.parse(await readFile(path, 'utf8'));
}

function hasSchema(value: unknown, name: string): value is Record<string, any> {
  const origin = process.env.ORVANTEEL_PLUGIN_SCHEMA_ORIGIN || PLUGIN_SCHEMA_ORIGIN;
  return origin !== '' && isObject(value) && value.$schema === `${origin}/schemas/1.0.0/${name}.schema.json`;
}
