/*
 * Finds the skill files of other agent tools and turns them into a sorted list, or copies one into
 * the library. Discovery settles the source folders, walks each for files named "skill.md", drops
 * repeated paths and parses the rest, all readers sharing one reading room. Import takes a single
 * path and uses the same parser, but lets errors reach the caller, where discovery logs them and
 * goes on.
 */
import { readdir, readFile, stat } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { compareNames } from '../../protocol/values/nameOrder.ts';
import type { ThirdPartyDiscovery } from '../../protocol/settings/settings.ts';
import type { ExternalSkill, LibraryScope } from '../../protocol/settings/settingsRequests.ts';
import { contains, findRealPath } from '../storage/files/realPath.ts';
import { expandHome } from '../storage/identity.ts';
import { ReadingRoom } from '../storage/files/readingRoom.ts';
import { DEFAULT_DISCOVERY } from '../../protocol/settings/settingsDocument.ts';
import { someAtOnce } from '../storage/files/someAtOnce.ts';
import { readWholeValue, splitFrontMatter } from '../../protocol/values/frontMatter.ts';
import { refuseUnlessUtf8 } from '../workspace/files/workspaceFiles.ts';
import { createScopedItem, decode, isMarkdownFile } from './scopedItems.ts';

/** In each source's folder; what lies behind that many is not looked for. */
const MAX_DISCOVERY_FILES = 800;

interface SkillFile {
  path: string;
  source: ExternalSkill['source'];
  scope: LibraryScope;
}

/** The skills that other agent tools keep, by name. What can't be read is logged and left out. */
export async function discoverExternalSkills(
  workspaceRoot: string | undefined,
  discovery: ThirdPartyDiscovery,
  isWanted: (path: string) => boolean = () => true,
): Promise<ExternalSkill[]> {
  if (!discovery.enabled) return [];
  const fileByPath = new Map<string, SkillFile>();
  for (const { folder, ...source } of await resolveSources(workspaceRoot, discovery)) {
    for (const path of await walkSkillFiles(folder)) {
      // The first source to reach a path keeps it, in the order agents, cursor, codex, claude.
      // Unwanted files are dropped after the walk, so they still count towards its limit.
      if (!fileByPath.has(path) && isWanted(path)) fileByPath.set(path, { path, ...source });
    }
  }
  const room = new ReadingRoom();
  const skills = await someAtOnce([...fileByPath.values()], file => readExternalSkill(file, room));
  return skills.filter(skill => skill !== null).sort((left, right) => compareNames(left.name, right.name));
}

/** Makes a skill of the user's or the project's own from the text of a file. */
export async function importExternalSkill(input: {
  workspaceRoot?: string;
  sourcePath: string;
  targetScope: LibraryScope;
  name?: string;
}): Promise<{ path: string; name: string }> {
  const { workspaceRoot, sourcePath, targetScope } = input;
  // Refused by name before anything is read.
  if (!isMarkdownFile(sourcePath)) throw new Error('Only markdown skill files can be imported.');
  const bytes = await readFile(sourcePath);
  refuseUnlessUtf8(bytes);
  const skill = parseSkill(decode(bytes));
  // The name given by the caller wins, then the one in the text, then the file's: "/x/notes.md"
  // without either becomes "notes". The content passed on no longer has its front matter.
  const { path, name } = await createScopedItem({
    workspaceRoot,
    kind: 'skills',
    scope: targetScope,
    name: input.name?.trim() || skill.name || parse(sourcePath).name,
    content: skill.content,
  });
  return { path, name };
}

async function resolveSources(
  workspaceRoot: string | undefined,
  { agents, cursor, codex, claude, codexPath, claudePath }: ThirdPartyDiscovery,
) {
  const sources: (Omit<SkillFile, 'path'> & { folder: string })[] = [];
  if (workspaceRoot) {
    const realRoot = await findRealPath(workspaceRoot);
    for (const [source, isOn] of Object.entries({ agents, cursor }) as ['agents' | 'cursor', boolean][]) {
      const folder = join(workspaceRoot, `.${source}`, 'skills');
      // Whoever wrote the project may have put a link to "/" there, and all of it would be searched at every turn.
      if (isOn && contains(realRoot, await findRealPath(folder))) {
        sources.push({ source, scope: 'project', folder });
      }
    }
  }
  // `||` and not `??`, so that a path of mere blanks falls back to the default, too.
  const codexFolder = expandHome(codexPath?.trim() || DEFAULT_DISCOVERY.codexPath);
  const claudeFolder = expandHome(claudePath?.trim() || DEFAULT_DISCOVERY.claudePath);
  if (codex) sources.push({ source: 'codex', scope: 'user', folder: codexFolder });
  if (claude) sources.push({ source: 'claude', scope: 'user', folder: claudeFolder });
  return sources;
}

async function walkSkillFiles(sourceFolder: string): Promise<string[]> {
  const files: string[] = [];
  // A stack instead of recursion. The folder found last is searched first, which matters when the
  // limit cuts the search short.
  const folders = [sourceFolder];
  while (folders.length > 0) {
    const folder = folders.pop()!;
    const entries = await readdir(folder, { withFileTypes: true }).catch(error => {
      // A missing folder is normal where a tool isn't in use, so it passes without a warning.
      // After other errors, the walk goes on with the remaining folders.
      if (error.code !== 'ENOENT' && error.code !== 'ENOTDIR') {
        console.warn('[Settings] Failed to scan external skills directory:', folder, error);
      }
      return [];
    });
    // Entries that are links count neither as directory nor as file here, so the walk can't run in
    // circles or leave the source folder through one.
    for (const entry of entries) {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) folders.push(path);
      else if (entry.isFile() && entry.name.toLowerCase() === 'skill.md') files.push(path);
      // Checked after every entry, each of which adds one file at most, so the count can't jump
      // past the limit.
      if (files.length === MAX_DISCOVERY_FILES) return files;
    }
  }
  return files;
}

async function readExternalSkill(
  { path, source, scope }: SkillFile,
  room: ReadingRoom,
): Promise<ExternalSkill | null> {
  try {
    // The size is reported before the file is read; an error thrown here leaves out this one
    // skill, like a failed read.
    room.take((await stat(path)).size);
    const { name, summary, content } = parseSkill(decode(await readFile(path)));
    return {
      id: `${source}:${path}`,
      name: name || parse(path).name,
      path,
      source,
      scope,
      ...(summary && { summary }),
      content,
    };
  } catch (error) {
    console.warn('[Settings] Failed to read external skill:', path, error);
    return null;
  }
}

/** More lenient than with skills of our own, since every tool writes them in its own way. */
function parseSkill(text: string): { name?: string; summary?: string; content: string } {
  const { entries, body } = splitFrontMatter(text);
  const content = entries ? body.trim() : text;
  // Keys are compared in lower case. A value on a line of its own loses one quote at either end,
  // so `"Ship it"` gives Ship it; quotes in a block belong to the text and stay.
  const values = (entries ?? []).map(entry => {
    const { text, isBlock } = readWholeValue(entry);
    return { key: entry.key?.toLowerCase(), value: isBlock ? text : text.replace(/^["']|["']$/g, '') };
  });
  // The order in the file decides, not that of the keys: with "title: A" above "name: B" the name
  // is A. Fields without a value are passed over.
  const firstOf = (...keys: string[]) => values.find(({ key, value }) => value && keys.includes(key!))?.value;
  const lines = content.split(/\r?\n/);
  // Just a first-level heading counts: "# PDF tools" gives "PDF tools", while "## Usage" is
  // skipped.
  const heading = lines.find(line => /^#\s/.test(line))?.slice(1);
  return {
    name: firstOf('name', 'title') ?? heading?.trim(),
    summary:
      firstOf('description', 'summary') ?? lines.map(line => line.trim()).find(line => /^[^#-]/.test(line)),
    content,
  };
}
