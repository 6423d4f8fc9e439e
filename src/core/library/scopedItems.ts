import { readFile as readFileWithCallback, stat as statWithCallback, type Stats } from 'node:fs';
import { mkdir, readdir } from 'node:fs/promises';
import { basename, dirname, join, parse, resolve } from 'node:path';
import { promisify } from 'node:util';
import { compareNames } from '../../protocol/values/nameOrder.ts';
import { normalizeCommandSlug } from '../../protocol/conversation/referenceMarkers.ts';
import type { LibraryKind, LibraryScope, ScopedItem } from '../../protocol/settings/settingsRequests.ts';
import { isMissingFileError } from '../storage/files/fileErrors.ts';
import {
  createFolder,
  createFolderInProject,
  removeDirectoryIfEmpty,
  syncFolder,
} from '../storage/files/folders.ts';
import { createFile } from '../storage/files/createFile.ts';
import { identityOf, isSameFile, type FileIdentity } from '../storage/files/fileIdentity.ts';
import { inFileOrder } from '../storage/files/fileOrder.ts';
import { contains, findRealPath } from '../storage/files/realPath.ts';
import { CODEX_DIR_NAME, getOrvanteelHomeDir } from '../storage/identity.ts';
import { overwriteFile } from '../storage/files/overwriteFile.ts';
import { ReadingRoom } from '../storage/files/readingRoom.ts';
import { RecentlyUsed } from '../storage/files/recentlyUsed.ts';
import { someAtOnce } from '../storage/files/someAtOnce.ts';
import { leadsToSystemFile } from '../tools/consent/systemFiles.ts';
import { refuseUnlessUtf8 } from '../workspace/files/workspaceFiles.ts';
import { buildItemMarkdown, parseItem, switchItemText, type ItemText } from './itemText.ts';

const KINDS: readonly LibraryKind[] = ['rules', 'skills', 'commands'];
const SCOPES: readonly LibraryScope[] = ['user', 'project'];
const SKILL_FILE_NAMES = ['SKILL.md', 'skill.md'];
const MAX_NAME_NUMBER = 10_000;
const MAX_FILE_NAME_BYTES = 200;
const MAX_REMEMBERED_BYTES = 16 * 1024 * 1024;

// Hundreds of files are read before a turn begins, and these take a third of the time of those with promises.
const readFile = promisify(readFileWithCallback);
const stat = promisify(statWithCallback);

interface ItemPlace {
  workspaceRoot?: string;
  kind: LibraryKind;
  scope: LibraryScope;
}

interface ItemInput extends ItemPlace {
  name: string;
  /** Only commands take it; a skill's stands in its content. */
  description?: string;
  enabled?: boolean;
  content?: string;
}

export interface ScopedCommand extends ScopedItem {
  /** What the user types after the slash. */
  slug: string;
}

interface ItemFile extends ItemText {
  /** All of it, trimmed. */
  text: string;
}

/** Every call looks at the folders again, so that files changed by hand count at once; only what is new is read. */
const readFiles = new RecentlyUsed<ItemFile & { identity: FileIdentity }>(MAX_REMEMBERED_BYTES);

/** The items of the user and of the project, by name. */
export async function listScopedItems(
  workspaceRoot: string | undefined,
  scope: LibraryScope | 'all',
  kind?: LibraryKind,
): Promise<ScopedItem[]> {
  const scopes = scope === 'all' ? await distinctScopes(workspaceRoot) : [scope];
  const places = (kind ? [kind] : KINDS).flatMap(each =>
    scopes.map(itsScope => ({ workspaceRoot, kind: each, scope: itsScope })),
  );
  const items = await Promise.all(
    places.map(place =>
      listFolder(place).catch(error => {
        if (scope !== 'all' || place.scope === 'user') throw error;
        // Whatever a project holds in place of its folders must not cost users their own items.
        console.warn("[Settings] Failed to list the project's items:", error);
        return [];
      }),
    ),
  );
  return items.flat().sort((left, right) => compareNames(left.name, right.name));
}

export async function createScopedItem(input: ItemInput): Promise<ScopedItem> {
  const { kind, name, content = '', enabled = true } = input;
  const folder = requireFolder(input);
  const text = buildItemMarkdown({ ...input, enabled, content });
  await createItemFolder(folder, input);
  const base = cutToBytes(normalizeCommandSlug(name || kind), MAX_FILE_NAME_BYTES) || 'item';
  const create = kind === 'skills' ? createSkill : createMarkdownFile;
  for (let number = 1; number <= MAX_NAME_NUMBER; number++) {
    const path = await create(join(folder, number === 1 ? base : `${base}-${number}`), text);
    if (path) return requireItem(path, input, 'Failed to read created item.');
  }
  throw new Error(`Unable to generate unique ${kind === 'skills' ? 'skill directory' : 'file'} name.`);
}

/** The file stays where it is, also when the name changes. */
export async function updateScopedItem(input: ItemInput & { path: string }): Promise<ScopedItem> {
  const { content = '', enabled = true } = input;
  const path = await resolveScopedPath(input);
  return inFileOrder(path, async () => {
    const present = await readFile(path).catch(error => {
      if (isMissingFileError(error)) return null;
      throw error;
    });
    if (present) refuseUnlessUtf8(present);
    const presentText = present ? decode(present) : '';
    const text =
      present && saysTheSame(input, presentText)
        ? switchItemText(presentText, enabled)
        : buildItemMarkdown({ ...input, enabled, content }, presentText);
    await createItemFolder(dirname(path), input);
    await overwriteFile(path, text);
    if (!present) await syncFolder(dirname(path));
    return requireItem(path, input, 'Failed to read updated item.');
  });
}

/** Then at most the item is switched, and all else in the file stays as its author wrote it. */
function saysTheSame(
  { kind, path, name, description, content = '' }: ItemInput & { path: string },
  text: string,
) {
  const { meta, body } = parseItem(text);
  return (
    description === undefined &&
    name === nameOf(meta, path) &&
    // Below a blank line, a skill's front matter doesn't count; building the text anew brings it to the top.
    content.trim() === (kind === 'skills' ? text.trimEnd() : body)
  );
}

/** `trash` moves a file or folder to where its user can get it back from. */
export async function deleteScopedItem(
  input: ItemPlace & { path: string },
  trash: (path: string) => Promise<void>,
): Promise<void> {
  const path = await resolveScopedPath(input);
  const folder = dirname(path);
  await inFileOrder(path, async () => {
    const hasOwnFolder = input.kind === 'skills' && folder !== requireFolder(input);
    const [first, ...others] = hasOwnFolder ? await readdir(folder) : [];
    const isAlone = first === basename(path) && others.length === 0;
    await trash(isAlone ? folder : path);
  });
}

/** The enabled commands, one for each slug: the project's goes before the user's. */
export async function listScopedCommands(workspaceRoot: string | undefined): Promise<ScopedCommand[]> {
  const commandBySlug = new Map<string, ScopedCommand>();
  for (const item of await listScopedItems(workspaceRoot, 'all', 'commands')) {
    const slug = normalizeCommandSlug(parse(item.path).name) || normalizeCommandSlug(item.name);
    if (!item.enabled || !slug) continue;
    const known = commandBySlug.get(slug);
    if (!known || (known.scope === 'user' && item.scope === 'project')) {
      commandBySlug.set(slug, { ...item, slug });
    }
  }
  return [...commandBySlug.values()].sort((left, right) => compareNames(left.name, right.name));
}

export async function findScopedCommandBySlug(
  workspaceRoot: string | undefined,
  slug: string,
): Promise<ScopedCommand | null> {
  const wanted = normalizeCommandSlug(slug);
  if (!wanted) return null;
  return (await listScopedCommands(workspaceRoot)).find(command => command.slug === wanted) ?? null;
}

// ------------------------------------------------------------ folders and files

/** Where the home folder is the project, its items are the user's own. */
async function distinctScopes(workspaceRoot: string | undefined): Promise<readonly LibraryScope[]> {
  if (!workspaceRoot) return ['user'];
  const folders = [getOrvanteelHomeDir(), resolve(workspaceRoot, CODEX_DIR_NAME)];
  const [usersFolder, projectsFolder] = await Promise.all(folders.map(findRealPath));
  return usersFolder === projectsFolder ? ['user'] : SCOPES;
}

function folderOf({ workspaceRoot, kind, scope }: ItemPlace): string | null {
  if (scope === 'user') return join(getOrvanteelHomeDir(), kind);
  return workspaceRoot ? resolve(workspaceRoot, CODEX_DIR_NAME, kind) : null;
}

function requireFolder(place: ItemPlace): string {
  const folder = folderOf(place);
  if (!folder) throw new Error('Project scope requires an open workspace.');
  return folder;
}

async function resolveScopedPath(input: ItemPlace & { path: string }): Promise<string> {
  const folder = requireFolder(input);
  const path = resolve(folder, input.path);
  if (!contains(folder, path)) throw new Error('Path is outside the scoped directory.');
  await refuseOutside(input, path);
  return path;
}

/** Whoever wrote a project may have put links in it to files that are the user's alone. A whole folder may lie elsewhere,
 *  as several projects can share one. */
async function refuseOutside(place: ItemPlace, path: string) {
  if (place.scope === 'user') return;
  const [target, ...roots] = await Promise.all(
    [path, place.workspaceRoot!, folderOf(place)!].map(findRealPath),
  );
  if (!roots.some(root => contains(root, target!)))
    throw new Error(`${path} leads out of the project, to ${target}.`);
}

async function listFolder(place: ItemPlace): Promise<ScopedItem[]> {
  const folder = folderOf(place);
  if (!folder) return [];
  const entries = await readdir(folder, { withFileTypes: true }).catch(error => {
    if (isMissingFileError(error) || ['ENOTDIR', 'ELOOP'].includes(error.code)) return [];
    throw error;
  });
  const room = new ReadingRoom();
  const items = await someAtOnce(entries, async entry => {
    const path = join(folder, entry.name);
    if (entry.isFile()) return isMarkdownFile(entry.name) ? readScopedItem(path, place, room) : null;
    return entry.isDirectory() && place.kind === 'skills' ? readSkillFolder(path, place, room) : null;
  });
  return items.filter(item => item !== null);
}

/** Never within a character. */
function cutToBytes(text: string, length: number): string {
  return new TextDecoder().decode(Buffer.from(text).subarray(0, length), { stream: true });
}

export function isMarkdownFile(name: string): boolean {
  return /\.(md|markdown)$/i.test(name);
}

async function readSkillFolder(
  folder: string,
  place: ItemPlace,
  room: ReadingRoom,
): Promise<ScopedItem | null> {
  for (const name of SKILL_FILE_NAMES) {
    const path = join(folder, name);
    const status = await stat(path).catch(() => null);
    // A project may hold a link in its place to a device, which would never end, or to what the system knows of us.
    if (status?.isFile() && !leadsToSystemFile('/', path)) return readScopedItem(path, place, room, status);
  }
  return null;
}

/** Null when the file can't be read: one of them must not cost the user the others. */
async function readScopedItem(
  path: string,
  place: ItemPlace,
  room: ReadingRoom,
  status?: Stats,
): Promise<ScopedItem | null> {
  const { kind, scope } = place;
  let file: ItemFile;
  try {
    // Elsewhere, links are no items.
    if (kind === 'skills') await refuseOutside(place, path);
    file = await readItemFile(path, status ?? (await stat(path)), room);
  } catch (error) {
    console.warn('[Settings] Failed to read scoped item:', path, error);
    return null;
  }
  const [description, enabled] = ['description', 'enabled'].map(key => file.meta.get(key));
  return {
    id: `${scope}:${kind}:${path}`,
    name: nameOf(file.meta, path),
    ...(typeof description === 'string' && { description: description.trim() }),
    enabled: typeof enabled === 'boolean' ? enabled : true,
    kind,
    scope,
    path,
    content: kind === 'skills' ? file.text : file.body,
  };
}

function nameOf(meta: ItemText['meta'], path: string): string {
  const name = meta.get('name');
  return (typeof name === 'string' && name.trim()) || parse(path).name;
}

async function readItemFile(path: string, status: Stats, room: ReadingRoom): Promise<ItemFile> {
  room.take(status.size);
  const identity = identityOf(status);
  const known = readFiles.get(path);
  if (known && isSameFile(known.identity, identity)) return known;
  const text = decode(await readFile(path));
  const file = { identity, text: text.trim(), ...parseItem(text) };
  // Another change within the same tick of the file system's clock would leave no trace.
  if (Date.now() - status.ctimeMs > 2000) readFiles.set(path, file, 4 * status.size);
  return file;
}

async function requireItem(path: string, place: ItemPlace, failure: string): Promise<ScopedItem> {
  const item = await readScopedItem(path, place, new ReadingRoom());
  if (!item) throw new Error(failure);
  return item;
}

/** Some editors put a mark at the start of a text, which would hide the front matter. */
export function decode(bytes: Buffer): string {
  return bytes.toString('utf8').replace(/^\uFEFF/, '');
}

async function createItemFolder(folder: string, { scope, workspaceRoot }: ItemPlace) {
  if (scope === 'user') await createFolder(folder);
  else await createFolderInProject(folder, workspaceRoot!);
}

async function createMarkdownFile(pathWithoutExtension: string, text: string): Promise<string | null> {
  const path = `${pathWithoutExtension}.md`;
  return (await createFile(path, text, { flush: true })) ? path : null;
}

async function createSkill(folder: string, text: string): Promise<string | null> {
  try {
    await mkdir(folder);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') return null;
    throw error;
  }
  const path = join(folder, SKILL_FILE_NAMES[0]!);
  try {
    await syncFolder(dirname(folder));
    const isCreated = await createFile(path, text, { flush: true });
    if (!isCreated) throw new Error(`Cannot create ${path}: somebody else just did.`);
  } catch (error) {
    await removeDirectoryIfEmpty(folder);
    throw error;
  }
  return path;
}
