import { stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { isFilledText, trimmedText } from '../../../protocol/values/values.ts';
import type { IgnoreMatcher } from './ignore.ts';
import { startRipgrep } from '../../ripgrep.ts';
import { isMissingFileError } from '../../storage/files/fileErrors.ts';
import { findRealPath } from '../../storage/files/realPath.ts';
import { leadsToSystemFile } from '../consent/systemFiles.ts';
import {
  countOfRowsThatMatter,
  formatLimitedGrepOutput,
  GrepRows,
  type GrepToolArgs,
  type GrepToolResult,
} from './grepOutput.ts';
import { isIgnoredFromAbove } from './gitRules.ts';
import { ignoringFolders } from './ignore.ts';
import {
  findToolPath,
  isOutsideWorkspace,
  sortPaths,
  toWorkspaceRelativePath,
  globSpellings,
} from '../toolPaths.ts';
import { unreadableNote } from './unreadableNote.ts';

/** With so many rows it is quicker to search in order up to those wanted than to sort them all. */
const MANY_ROWS = 20_000;

/** ripgrep itself could not be started. */
export class RipgrepStartError extends Error {}

/**
 * For a pattern that is a text. Answers an error of the request or of ripgrep; throws a `RipgrepStartError`, or that a path
 * can't be looked at.
 */
export async function executeRipgrepSearch(
  args: GrepToolArgs,
  workspaceRoot: string,
  rgPath: string,
  ignore: IgnoreMatcher,
  /** Folders outside the workspace that may be searched as well. */
  otherFolders: string[] = [],
  stopSignal?: AbortSignal,
): Promise<GrepToolResult> {
  const pattern = args.pattern as string;
  const { searchPaths, displayPath, error } = normalizeRipgrepSearchPaths(args);
  const fail = (error: string) => ({ output: '', pattern, path: displayPath, error });
  if (error) return fail(error);

  const targets = new Set<string>();
  let hasFolder = false;
  for (const searchPath of searchPaths) {
    try {
      const target = resolve(await findToolPath(workspaceRoot, searchPath));
      if ([workspaceRoot, ...otherFolders].every(folder => isOutsideWorkspace(folder, target)))
        return fail('Search path must be inside workspace');
      if ((await stat(target)).isDirectory()) hasFolder = true;
      if (await leavesForSystemFiles(workspaceRoot, target))
        return fail(`Not searched, as it leads to files of the system: ${searchPath}`);
      targets.add(target);
    } catch (error) {
      if (isMissingFileError(error)) return fail(`Search path does not exist: ${searchPath}`);
      throw error;
    }
  }

  const isIgnored = ignoringFolders(ignore);
  // The other folders lie in the home folder, which may have a repository of its own.
  const hasForeignRules =
    [...targets].some(target => isOutsideWorkspace(workspaceRoot, target)) ||
    (await isIgnoredFromAbove(workspaceRoot, stopSignal));
  const rgArgs = [
    ...buildRipgrepArgs(args, sortPaths(targets), hasFolder),
    ...(hasForeignRules ? ['--no-ignore-parent'] : []),
    // Of all messages we need those about files that can't be read.
    '--messages',
    '--no-ignore-messages',
  ];
  const find = async (options: string[], enoughRows: number) => {
    const rows = new GrepRows(outputModeOf(args), workspaceRoot, isIgnored);
    const unreadable = await runRipgrep(
      rgPath,
      [...options, ...rgArgs],
      workspaceRoot,
      rows,
      enoughRows,
      stopSignal,
    );
    return { rows, unreadable };
  };
  try {
    let found = await find([], MANY_ROWS);
    // Files come in any order, and those that came first would be there by chance.
    if (found.rows.count >= MANY_ROWS) found = await find(['--sort', 'path'], countOfRowsThatMatter(args));
    const { output, ...limited } = formatLimitedGrepOutput(found.rows.all(), args);
    const [, unreadable] = splitIgnored(found.unreadable, workspaceRoot, ignore);
    const [ignored] = output ? [[]] : splitIgnored(targets, workspaceRoot, ignore);
    const notes = [
      unreadable.length > 0 && unreadableNote(unreadable),
      ignored.length > 0 &&
        `Ignored, and so not searched: ${ignored.join(', ')}. Use run_terminal_cmd for it.`,
    ].filter(Boolean);
    const note = notes.length > 0 && { note: notes.join('\n') };
    return { output, pattern, path: displayPath, ...limited, ...note };
  } catch (error) {
    if (error instanceof RipgrepStartError) throw error;
    return fail((error as Error).message);
  }
}

/** A link of the project may lead to what the system tells of its programs, with their secrets. */
export async function leavesForSystemFiles(workspaceRoot: string, target: string): Promise<boolean> {
  const [root, place] = await Promise.all([findRealPath(workspaceRoot), findRealPath(target)]);
  return isOutsideWorkspace(root, place) && leadsToSystemFile('/', target);
}

/** Which of the files and folders are ignored, and which are not, as they are shown. */
export function splitIgnored(
  paths: Iterable<string>,
  workspaceRoot: string,
  ignore: IgnoreMatcher,
): [ignored: string[], others: string[]] {
  const isIgnored = ignoringFolders(ignore);
  const lists: [string[], string[]] = [[], []];
  for (const path of paths) {
    const file = toWorkspaceRelativePath(workspaceRoot, path);
    const isLeftOut = file !== null && (ignore.isIgnored(file, true) || isIgnored(file));
    lists[isLeftOut ? 0 : 1].push(file ?? path);
  }
  return lists;
}

/** The places to search, and how to name them in the answer. */
export function normalizeRipgrepSearchPaths(args: GrepToolArgs): {
  searchPaths: string[];
  displayPath: string;
  error?: string;
} {
  const fail = (error: string) => ({ searchPaths: [], displayPath: '.', error });
  const searchPaths = new Set<string>();
  if (trimmedText(args.path)) searchPaths.add(trimmedText(args.path));
  if (args.paths !== undefined) {
    if (!Array.isArray(args.paths) || args.paths.length === 0)
      return fail('paths must contain at least one search path');
    if (!args.paths.every(trimmedText)) return fail('paths must contain only non-empty strings');
    for (const path of args.paths) searchPaths.add(path.trim());
  }
  if (searchPaths.size === 0) searchPaths.add('.');
  return { searchPaths: [...searchPaths], displayPath: [...searchPaths].join(', ') };
}

export function outputModeOf({ output_mode }: GrepToolArgs): string {
  return isFilledText(output_mode) ? output_mode : 'content';
}

/** For a search whose pattern is a text that isn't empty. */
export function buildRipgrepArgs(args: GrepToolArgs, targets: string[], hasFolder: boolean): string[] {
  const outputMode = outputModeOf(args);
  const common = ['--hidden', '--color', 'never', '--no-messages', '--max-columns', '500'];
  const rgArgs = outputMode === 'files_with_matches' ? [...common, '-l'] : ['--json', ...common];
  if (args.multiline) rgArgs.push('-U', '--multiline-dotall');
  if (args['-i']) rgArgs.push('-i');
  if (outputMode === 'content') {
    for (const option of typeof args['-C'] === 'number' ? (['-C'] as const) : (['-B', '-A'] as const)) {
      if (typeof args[option] === 'number') rgArgs.push(option, String(args[option]));
    }
  }
  const type = trimmedText(args.type);
  // They would not hold for a file that is named itself.
  if (hasFolder) {
    if (trimmedText(args.glob)) {
      for (const glob of parseGlobPatterns(trimmedText(args.glob))) rgArgs.push('--glob', glob);
    } else if (type) rgArgs.push('--type', type);
  }
  return [...rgArgs, '-e', args.pattern as string, ...targets];
}

/** They stand between blanks or commas. Commas within braces belong to the pattern. */
function parseGlobPatterns(globs: string): string[] {
  let depth = 0;
  const separated = globs.replace(/[{},]/g, sign => {
    if (sign === ',') return depth > 0 ? sign : ' ';
    depth = Math.max(depth + (sign === '{' ? 1 : -1), 0);
    return sign;
  });
  return separated.split(/\s+/).filter(Boolean).flatMap(globSpellings);
}

/** Adds what ripgrep finds to the rows, and stops it once there are enough of them. Answers what it could not read, if
 *  it was to tell and came to its end. */
export function runRipgrep(
  rgPath: string,
  args: string[],
  workspaceRoot: string,
  rows: GrepRows,
  enoughRows = Infinity,
  stopSignal?: AbortSignal,
): Promise<string[]> {
  return new Promise((resolve, reject) => {
    const child = startRipgrep(rgPath, args, workspaceRoot, { signal: stopSignal });
    let errors = '';
    let failure: unknown;
    const hasEnough = () => rows.count >= enoughRows;
    const readLine = (line: string) => {
      if (!hasEnough()) rows.readLine(line);
    };
    const lines = new LineSplitter(readLine);
    child.stdout.setEncoding('utf8').on('data', (text: string) => {
      if (failure || hasEnough()) return;
      try {
        lines.push(text);
      } catch (error) {
        failure = error;
      }
      if (failure || hasEnough()) child.kill();
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => (errors += text));
    child.on('error', error => reject(stopSignal?.aborted ? error : new RipgrepStartError(error.message)));
    child.once('close', (code, signal) => {
      if (failure) return reject(failure);
      if (hasEnough()) return resolve([]);
      const unreadable = pathsNotRead(errors);
      // A file that can't be read makes for code 2 as well; what was found elsewhere is still good.
      const isGood =
        code === 0 || code === 1 || (code === 2 && unreadable && (errors.trim() !== '' || rows.count > 0));
      if (isGood) resolve(unreadable ?? []);
      else
        reject(
          new Error(
            errors.trim() || `ripgrep ${signal ? `was ended by ${signal}` : `exited with code ${code}`}`,
          ),
        );
    });
  });
}

/** Null when ripgrep complains about something else. */
function pathsNotRead(errors: string): string[] | null {
  const paths = new Set<string>();
  for (const line of errors.split(/\r?\n/).filter(Boolean)) {
    const [, path, , code] =
      /^rg: (.+?): (IO error for operation on .+: )?[^:]*\(os error (\d+)\)$/.exec(line) ?? [];
    if (!path) return null;
    // Gone since its folder was read.
    if (code !== '2') paths.add(path);
  }
  return sortPaths(paths);
}

/** Node's own readline also ends lines at signs that may stand within them. */
export class LineSplitter {
  readonly #onLine: (line: string) => void;
  /** The beginning of a line that hasn't ended. Joined only once, since lines can be long. */
  #pieces: string[] = [];

  constructor(onLine: (line: string) => void) {
    this.#onLine = onLine;
  }

  push(text: string) {
    let start = 0;
    for (let end; (end = text.indexOf('\n', start)) >= 0; start = end + 1) {
      this.#pieces.push(text.slice(start, end));
      const line = this.#pieces.join('');
      this.#pieces = [];
      this.#onLine(line.endsWith('\r') ? line.slice(0, -1) : line);
    }
    if (start < text.length) this.#pieces.push(text.slice(start));
  }

  /** For the rest of an output whose last line may lack its end. */
  end(text: string) {
    this.push(text);
    if (this.#pieces.length > 0) this.push('\n');
  }
}
