import { randomUUID } from 'node:crypto';
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isFilledText } from '../../protocol/values/values.ts';
import { renameOver } from '../storage/files/atomicWrites.ts';
import { readTextIfPresent } from '../storage/files/readText.ts';
import { hashText, resolveWorkspaceIdentity } from '../storage/identity.ts';
import { someAtOnce } from '../storage/files/someAtOnce.ts';

/** File names have room for 255 bytes, and the temporary ones are longer. */
const MAX_NAME_LENGTH = 180;
const HASH_LENGTH = 12;

/** A tool or resource as the server listed it. */
export type ListedItem = Record<string, unknown>;

/** Offers the agent to have the user sign in to a server, and is no tool of the server's. */
export const signInTool = {
  name: 'orvanteel_authenticate',
  description:
    'Ask the user to authenticate this server before using its tools. No tool operation is authorized by signing in.',
  inputSchema: { type: 'object', properties: {}, additionalProperties: false },
};

/** Where the agent reads what the servers of a workspace offer: a folder for each server. */
export async function getDescriptorRoot(workspaceRoot: string): Promise<string> {
  const { workspaceRoot: root, projectId, storageRoot } = await resolveWorkspaceIdentity(workspaceRoot);
  // The storage folder's name lacks all other characters, and other projects may share it.
  const isNamedInFull = /^[A-Za-z0-9/\\:-]*$/.test(root);
  return join(storageRoot, isNamedInFull ? 'mcp' : `mcp-${projectId.slice(0, 8)}`);
}

/** Whether a folder of that name, beside the other files of a project, is such a place. */
export function isDescriptorRoot(name: string): boolean {
  return /^mcp(-[0-9a-f]{8})?$/.test(name);
}

export async function writeServerDescriptors(
  folder: string,
  { tools, resources }: { tools: ListedItem[]; resources: ListedItem[] },
): Promise<void> {
  await writeDescriptorFiles(join(folder, 'tools'), tools, ({ name }) => name);
  await writeDescriptorFiles(join(folder, 'resources'), resources, ({ name, uri }) => name || uri);
}

/** For a server that has nothing but tools. */
export async function writeToolDescriptors(folder: string, tools: ListedItem[]): Promise<void> {
  await writeDescriptorFiles(join(folder, 'tools'), tools, ({ name }) => name, 0);
}

export async function writeSignInTool(folder: string): Promise<void> {
  await mkdir(join(folder, 'tools'), { recursive: true });
  await writeChanged(join(folder, 'tools', `${signInTool.name}.json`), JSON.stringify(signInTool));
}

/** For a server that can't be described: the agent finds the reason where it looks for the tools. Answers that folder. */
export async function publishUnavailable(
  descriptorRoot: string,
  serverName: string,
  reason: string,
): Promise<string> {
  const folderPath = join(
    dirname(descriptorRoot),
    'mcp-not-available',
    serverName.replace(/[^A-Za-z0-9_.-]/g, '_'),
  );
  const tool = {
    name: 'not_available',
    description: reason,
    inputSchema: { type: 'object', properties: {}, additionalProperties: false },
  };
  try {
    await mkdir(join(folderPath, 'tools'), { recursive: true });
    await writeChanged(join(folderPath, 'tools', `${tool.name}.json`), JSON.stringify(tool, null, 2));
  } catch (error) {
    // The other servers work all the same.
    console.warn(`[MCP] Could not write down why ${serverName} is not available:`, error);
  }
  return folderPath;
}

/** A running chat reads these files, so those that stay are never missing, and only changed ones are written. */
async function writeDescriptorFiles(
  folder: string,
  items: ListedItem[],
  nameOf: (item: ListedItem) => unknown,
  indent = 2,
) {
  await mkdir(folder, { recursive: true });
  const contents = new Map<string, { fileName: string; content: string }>();
  for (const item of items) {
    const name = nameOf(item);
    if (!isFilledText(name)) continue;
    const fileName = `${sanitizeFileName(name)}.json`;
    contents.set(comparable(fileName), { fileName, content: JSON.stringify(item, null, indent) });
  }
  // A server may list thousands of tools.
  await someAtOnce([...contents.values()], ({ fileName, content }) =>
    writeChanged(join(folder, fileName), content),
  );
  await pruneJsonFiles(folder, fileName => !contents.has(comparable(fileName)));
}

async function pruneJsonFiles(folder: string, isStale: (fileName: string) => boolean) {
  try {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const isOld = entry.isFile() && entry.name.endsWith('.json') && isStale(entry.name);
      if (isOld) await rm(join(folder, entry.name), { force: true });
    }
  } catch (error) {
    console.warn('[CLI] Failed to prune MCP descriptor directory:', error);
  }
}

/** Replaces the file in one step, and only when its content is another. Without `flush` a power failure may cost the
 *  content; the next run then writes it again. */
export async function writeChanged(path: string, content: string, { flush = false } = {}): Promise<void> {
  if ((await readTextIfPresent(path)) === content) return;
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    await writeFile(temporary, content, { flag: 'wx', flush });
    await renameOver(temporary, path);
  } finally {
    await rm(temporary, { force: true });
  }
}

function sanitizeFileName(name: string): string {
  const cleaned = name
    .trim()
    .replace(/[^A-Za-z0-9._-]+/g, '-')
    .replace(/-+/g, '-')
    .replace(/^-|-$/g, '');
  if (cleaned.length <= MAX_NAME_LENGTH) return cleaned || 'descriptor';
  return `${cleaned.slice(0, MAX_NAME_LENGTH - HASH_LENGTH - 2)}--${hashText(name).slice(0, HASH_LENGTH)}`;
}

/** Their usual file systems take "A" for "a". */
function comparable(fileName: string) {
  return ['darwin', 'win32'].includes(process.platform) ? fileName.toLowerCase() : fileName;
}
