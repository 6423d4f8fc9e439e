/*
 * Searches files one after another with a JavaScript regular expression and gives rows in the
 * shape of the other grep answers. Each search path first becomes a glob, the globs become one
 * list of files without the ignored ones, and each file's text becomes rows according to the
 * output mode. The limit is applied last, to the rows of all files together. A bad path or pattern
 * ends the search before any file is listed.
 */
import { readFile, stat } from 'node:fs/promises';
import { posix, resolve } from 'node:path';
import type { IgnoreMatcher } from './ignore.ts';
import { lookingEnvironment } from '../../environment.ts';
import { MEMORY_TO_LIST_KB, readLooking, withinMemory } from '../../programs.ts';
import type { RipgrepBinary } from '../../ripgrep.ts';
import { isMissingFileError } from '../../storage/files/fileErrors.ts';
import { globFiles } from './globFiles.ts';
import { applyGrepHeadLimit, formatPath, type GrepToolArgs, type GrepToolResult } from './grepOutput.ts';
import { ignoringFolders } from './ignore.ts';
import { PatternWorker } from './patternWorker.ts';
import { leavesForSystemFiles, normalizeRipgrepSearchPaths, outputModeOf } from './ripgrepSearch.ts';
import {
  findToolPath,
  isOutsideWorkspace,
  toPosix,
  toWorkspaceRelativePath,
  globSpellings,
} from '../toolPaths.ts';
import { unreadableNote } from './unreadableNote.ts';

const ALL_FILES = '**/*';

/** Searches for a pattern that is a text without ripgrep: slowly, and with JavaScript's kind of patterns. */
export async function runLegacyGrepSearch(
  args: GrepToolArgs,
  workspaceRoot: string,
  ignore: IgnoreMatcher,
  ripgrep: RipgrepBinary | null,
  signal?: AbortSignal,
): Promise<GrepToolResult> {
  const pattern = args.pattern as string;
  const scope = normalizeRipgrepSearchPaths(args);
  const fail = (error: string) => ({ output: '', pattern, path: scope.displayPath, error });
  if (scope.error) return fail(scope.error);
  const globs = new Set<string>();
  for (const searchPath of scope.searchPaths) {
    const include = await buildIncludePattern(searchPath, args, workspaceRoot);
    if ('error' in include) return fail(include.error);
    globs.add(include.glob);
  }
  const flags = `${args['-i'] ? 'i' : ''}${args.multiline ? 's' : ''}`;
  try {
    // Compiled only to find a mistake in the pattern early; the matching itself is done by the
    // PatternWorker below.
    new RegExp(pattern, flags);
  } catch (error) {
    return fail((error as Error).message || 'Invalid regex pattern');
  }

  const files = await collectFilesForSearch([...globs], workspaceRoot, ignore, ripgrep, signal);
  const rows: string[] = [];
  const unreadable: string[] = [];
  const matcher = new PatternWorker('pattern', pattern, flags);
  try {
    for (const file of files) {
      const path = formatPath(file, workspaceRoot);
      let text;
      try {
        // Asked before the file is read, so that a file to be left out is never loaded.
        if (await leavesForSystemFiles(workspaceRoot, file)) continue;
        text = await readFile(file, 'utf8');
      } catch (error) {
        // One file that can't be read must not hide what the others hold.
        if (!isMissingFileError(error)) unreadable.push(path);
        // A file that vanished since it was listed is passed over silently; the others that failed
        // are named in the note.
        continue;
      }
      for (const row of await searchText(text, path, args, matcher)) rows.push(row);
    }
  } finally {
    // Also reached when matching throws, which no catch here holds back: such an error ends the
    // whole search.
    matcher.dispose();
  }
  // With five rows, offset 1 and head_limit 2, the second and third are kept, and both numbers are
  // reported along with truncated.
  const { rows: kept, ...limited } = applyGrepHeadLimit(rows, args);
  const note = unreadable.length > 0 && { note: unreadableNote(unreadable) };
  return { output: kept.join('\n'), pattern, path: scope.displayPath, ...limited, ...note };
}

async function searchText(
  text: string,
  path: string,
  args: GrepToolArgs,
  matcher: PatternWorker,
): Promise<string[]> {
  const lines = text.split(/\r?\n/);
  // One list of match starts comes back per text: one for the whole file with multiline, else one
  // per line, whose index is then the line's index. The count mode adds up matches, so a line with
  // two of them counts twice.
  const startsByText = await matcher.allMatches(args.multiline ? [text] : lines);
  const matchCount = startsByText.reduce((count, starts) => count + starts.length, 0);
  if (matchCount === 0) return [];
  const outputMode = outputModeOf(args);
  if (outputMode === 'files_with_matches') return [path];
  if (outputMode === 'count') return [`${path}:${matchCount}`];
  const matchingLines = args.multiline
    ? linesAt(startsByText[0], text)
    : startsByText.flatMap((starts, index) => (starts.length > 0 ? index : []));
  return contentRows(path, lines, matchingLines, args);
}

/** The indexes of the lines that hold these places, which are in order. */
function linesAt(places: number[], text: string): number[] {
  let line = 0;
  let end = text.indexOf('\n');
  return places.map(place => {
    for (; end >= 0 && end < place; end = text.indexOf('\n', end + 1)) line++;
    return line;
  });
}

function contentRows(path: string, lines: string[], matchingLines: number[], args: GrepToolArgs): string[] {
  // The first number wins, so "-C" goes before the single option: "-C" 1 with "-A" 3 shows one
  // line after a match.
  const context = (option: '-A' | '-B') =>
    Math.trunc([args['-C'], args[option]].find((value): value is number => typeof value === 'number') ?? 0);
  const before = context('-B');
  const after = context('-A');
  const signByLine = new Map(matchingLines.map(line => [line, ':']));
  let next = 0;
  for (const line of matchingLines) {
    const end = Math.min(line + after + 1, lines.length);
    for (next = Math.max(line - before, next); next < end; next++) {
      if (!signByLine.has(next)) signByLine.set(next, '-');
    }
  }
  // The Map holds all matches before any context line, so the rows must be sorted back into the
  // file's order.
  return [...signByLine]
    .sort(([a], [b]) => a - b)
    .map(([line, sign]) => `${path}${sign}${line + 1}${sign}${lines[line]}`);
}

/** A pattern for the files that a search path stands for. */
async function buildIncludePattern(
  searchPath: string,
  { glob, type }: GrepToolArgs,
  workspaceRoot: string,
): Promise<{ glob: string } | { error: string }> {
  const missing = { error: `Search path does not exist: ${searchPath}` };
  const place = await findToolPath(workspaceRoot, searchPath).catch(error => {
    if (isMissingFileError(error)) return null;
    throw error;
  });
  if (place === null) return missing;
  const target = resolve(place);
  if (isOutsideWorkspace(workspaceRoot, target)) return { error: 'Search path must be inside workspace' };
  const path = toWorkspaceRelativePath(workspaceRoot, target);
  // Past the check above, a path of null is taken for the workspace folder itself, which needs no
  // stat.
  let isFolder = path === null;
  if (path !== null) {
    // There are folders whose names look like patterns.
    const isPattern = /[*?[\]{}]/.test(path);
    try {
      isFolder = (await stat(target)).isDirectory();
    } catch (error) {
      if (isMissingFileError(error) && !isPattern) return missing;
    }
    if (!isFolder && !isPattern) return { glob: path };
  }
  // A glob takes precedence, and type is then not looked at.
  const wanted = typeof glob === 'string' && glob ? toPosix(glob) : typeGlob(type);
  // A pattern as the path names what it names, unless there is more to ask of the files.
  if (!wanted) return { glob: isFolder ? posix.join(path ?? '', ALL_FILES) : path! };
  const folder = (path ?? '').replace(/\/?\*\*\/\*$/, '');
  return { glob: posix.join(folder, wanted.startsWith('**/') ? wanted : `**/${wanted}`) };
}

function typeGlob(type: unknown): string {
  if (typeof type !== 'string' || !type) return '';
  return `**/*.${type === 'rust' ? 'rs' : type}`;
}

async function collectFilesForSearch(
  globs: string[],
  workspaceRoot: string,
  ignore: IgnoreMatcher,
  ripgrep: RipgrepBinary | null,
  signal?: AbortSignal,
): Promise<string[]> {
  const isIgnored = ignoringFolders(ignore);
  const listWith = async (list: (glob: string) => Promise<string[]>) => {
    // Search paths may overlap, such as "src" and "src/a.ts"; the Set keeps a file from being
    // searched twice.
    const paths = new Set((await Promise.all(globs.map(list))).flat());
    return [...paths].filter(path => {
      const relativePath = toWorkspaceRelativePath(workspaceRoot, path);
      return relativePath === null || !isIgnored(relativePath);
    });
  };
  // It may have been too busy a moment ago, and listing with it is quicker.
  const files = ripgrep
    ? await listWith(glob => collectFilesWithRipgrep(ripgrep, workspaceRoot, glob, signal))
    : [];
  // An empty list may mean that ripgrep failed or that nothing matched. Both lead to globFiles,
  // whose paths go through the same ignore filter.
  return files.length > 0
    ? files
    : listWith(async glob => [...(await globFiles(glob, workspaceRoot)).keys()]);
}

async function collectFilesWithRipgrep(
  { path: rgPath }: RipgrepBinary,
  workspaceRoot: string,
  glob: string,
  signal?: AbortSignal,
): Promise<string[]> {
  // A glob given with "-g" overrides ripgrep's own ignore files, so the filter in listWith is
  // still needed.
  const globArgs = glob === ALL_FILES ? [] : globSpellings(glob).flatMap(each => ['-g', each]);
  const args = ['--no-config', '--files', workspaceRoot, ...globArgs];
  const start = withinMemory(rgPath, args, MEMORY_TO_LIST_KB);
  const options = { cwd: workspaceRoot, env: lookingEnvironment(), maxBuffer: Infinity, signal };
  try {
    const stdout = await readLooking(start.file, start.args, options);
    return stdout.split(/\r?\n/).flatMap(path => (path.trim() ? resolve(workspaceRoot, path.trim()) : []));
  } catch {
    // Any failure becomes an empty list, which is the caller's sign to list the files without
    // ripgrep.
    return [];
  }
}
