import { posix } from 'node:path';
import { outputModeOf, buildRipgrepArgs, runRipgrep } from '../core/tools/search/ripgrepSearch.ts';
import { GrepRows, type GrepToolArgs } from '../core/tools/search/grepOutput.ts';
import { sortPaths } from '../core/tools/toolPaths.ts';
import { leaveToRipgrep, notReady, type Answer } from './answer.ts';
import type { FileIndex } from './fileIndex.ts';
import type { FileList } from './listFiles.ts';
import { statusOf } from './fileStatus.ts';
import { trigramsNeeded, type Needed } from './patternTrigrams.ts';

/** With more of them, ripgrep alone mostly has the rows that are wanted sooner. */
const MAX_CANDIDATES = 4000;
const MAX_BINARY_FILES = 100;
/** An update waits for the disk, and ripgrep has answered by then. */
const UPDATE_LIMIT_MS = 500;
/** Far below what systems allow for a command line. */
const MAX_TARGET_CHARS = 256 * 1024;

interface SearchRequest {
  args: GrepToolArgs & { pattern: string };
  /** Relative to the root; none for all of it. */
  paths: string[];
  /** Whether the index has to be up to date afterwards. */
  rebuild: boolean;
}

/** Understands the options of the command line, and fails when they make no sense. */
export function readSearchOptions(options: string[]): SearchRequest {
  const args: GrepToolArgs = {};
  const request = { paths: [] as string[], rebuild: false };
  const rest = [...options];
  const value = (option: string) => {
    const next = rest.shift();
    if (next === undefined) throw new Error(`The option ${option} needs a value.`);
    return next;
  };
  for (let option; (option = rest.shift()) !== undefined;) {
    if (option === '-e') args.pattern = value(option);
    else if (option === '-i') args['-i'] = true;
    else if (option === '--multiline') args.multiline = true;
    else if (option === '-A' || option === '-B' || option === '-C') args[option] = Number(value(option));
    else if (option === '--output-mode') args.output_mode = value(option);
    else if (option === '--glob') args.glob = value(option);
    else if (option === '--type') args.type = value(option);
    else if (option === '--path') request.paths.push(value(option));
    // Every search finds out by itself what has changed.
    else if (option === '--dirty') value(option);
    else if (option === '--rebuild') request.rebuild = true;
    else throw new Error(`There is no option ${option}.`);
  }
  const { pattern } = args;
  if (typeof pattern !== 'string') throw new Error('A pattern is needed.');
  return { args: { ...args, pattern }, ...request };
}

/** Answers the rows that ripgrep would find, or that ripgrep has to find them. Fails only with the index itself. */
export async function search(index: FileIndex, request: SearchRequest): Promise<Answer> {
  const { args, paths, rebuild } = request;
  const needed = trigramsNeeded(args.pattern, Boolean(args['-i']));
  if (!index.isReady) return notReady('The index is not up to date yet.');
  if (!needed && !rebuild) return leaveToRipgrep('The pattern requires no certain text.');
  const refreshing = index.refresh();
  const found = needed && new Found(index, request, needed);
  // Mostly nothing has changed, and then that is all.
  const searching = found?.search().catch(error => error as Error);
  await refreshing;
  if (!index.isReady) return notReady('Too many files have changed.');
  if (rebuild && !(await index.updateWithin(UPDATE_LIMIT_MS))) {
    return notReady('The index is being brought up to date.');
  }

  if (!found) return leaveToRipgrep('The pattern requires no certain text.');
  const error = await searching;
  // It says the same to the caller.
  if (error) return leaveToRipgrep(error.message);
  if (!paths.every(path => index.isFolder(path)))
    return leaveToRipgrep('The index knows whole folders only.');
  try {
    await found.search();
    return found.answer();
  } catch (error) {
    return leaveToRipgrep((error as Error).message);
  }
}

/** What a search has found so far. */
class Found {
  readonly #index: FileIndex;
  readonly #request: SearchRequest;
  readonly #needed: Needed;
  readonly #rowsByFile = new Map<string, string[]>();
  readonly #searched = new Set<string>();
  #list: FileList | undefined;
  #files: string[] = [];

  constructor(index: FileIndex, request: SearchRequest, needed: Needed) {
    this.#index = index;
    this.#request = request;
    this.#needed = needed;
  }

  /** Searches the files that may match as far as the index knows by now, except for those already searched. */
  async search() {
    const index = this.#index;
    const { args, paths } = this.#request;
    const isFirst = !this.#list;
    this.#list = await index.list(paths, args);
    this.#files = [...index.candidates(this.#needed)];
    if (paths.length || args.glob || args.type) {
      // Globs and folders can also bring in files that are ignored otherwise, of which the index knows nothing.
      const candidates = new Set(this.#files);
      this.#files = this.#list.paths.filter(path => candidates.has(path) || !index.has(path));
    }
    if (this.#files.length > MAX_CANDIDATES) throw new Error('Too many files may match.');
    const files = this.#files.filter(path => !this.#searched.has(path));
    for (const path of files) this.#searched.add(path);
    if (files.length === 0 && !isFirst) return;
    for (const [path, rows] of await findRows(index, args, files)) this.#rowsByFile.set(path, rows);
  }

  answer(): Answer {
    const isList = outputModeOf(this.#request.args) === 'files_with_matches';
    if (isList && this.#list!.hasOddNames) return leaveToRipgrep('A file name is not valid text.');
    const lines = sortPaths(this.#files).flatMap(path => {
      const rows = this.#rowsByFile.get(path) ?? [];
      return isList && rows.length > 0 ? path : rows;
    });
    // ripgrep tells of folders that can't be read when it finds nothing elsewhere.
    if (lines.length === 0 && this.#list!.isIncomplete) return leaveToRipgrep('A folder could not be read.');
    if (lines.some(line => /[\r\n]/.test(line))) return leaveToRipgrep('A file name has several lines.');
    return { code: lines.length > 0 ? 0 : 1, output: lines.map(line => `${line}\n`).join(''), reason: '' };
  }
}

async function findRows(
  index: FileIndex,
  args: GrepToolArgs,
  files: string[],
): Promise<Map<string, string[]>> {
  const isList = outputModeOf(args) === 'files_with_matches';
  // Its list of files wouldn't tell which of them are binary.
  const mode = isList ? 'count' : outputModeOf(args);
  const run = async (rows: GrepRows, targets: string[], options: string[] = []) => {
    const rgArgs = buildRipgrepArgs({ ...args, output_mode: mode }, targets, false);
    if (isList) options = ['--max-count', '1', ...options];
    await runRipgrep(index.ripgrep, ['--no-mmap', ...options, ...rgArgs], index.root, rows);
  };
  const rows = new CheckedRows(mode, index.root, index.isIgnored);
  // Without any file it still has to say whether the pattern is valid.
  const targets = files.filter(path => mayBeSearched(index.root, path)).map(path => `./${path}`);
  if (targets.length === 0) targets.push('/dev/null');
  while (targets.length > 0) {
    let count = 0;
    for (let chars = 0; count < targets.length && chars < MAX_TARGET_CHARS; count++) {
      chars += targets[count].length;
    }
    await run(rows, targets.splice(0, count));
  }
  const found = rows.rowsByFile;
  if (rows.binaryFiles.size === 0) return found;

  // In files that it comes upon by itself ripgrep stops at binary data, so it has to come upon these as well.
  const binaryFiles = [...rows.binaryFiles];
  if (binaryFiles.length > MAX_BINARY_FILES) throw new Error('Many files are partly binary.');
  const globs = new Set(
    binaryFiles.map(path => posix.basename(path).replace(/[^\w.\u0080-\uffff]/g, '\\$&')),
  );
  const folders = new Set(binaryFiles.map(path => posix.dirname(path)));
  const rowsBeforeBinary = new GrepRows(mode, index.root, index.isIgnored);
  const options = ['--max-depth', '1', ...[...globs].flatMap(glob => ['--glob', glob])];
  await run(rowsBeforeBinary, [...folders], options);
  for (const path of binaryFiles) {
    const file = posix.normalize(path);
    const fileRows = rowsBeforeBinary.rowsByFile.get(file);
    if (fileRows) found.set(file, fileRows);
    else found.delete(file);
  }
  return found;
}

/** ripgrep follows links that are named to it, and fails for files that are gone. */
function mayBeSearched(root: string, path: string): boolean {
  const status = statusOf(`${root}/${path}`);
  return status === undefined || status?.isFile() === true;
}

class CheckedRows extends GrepRows {
  /** Those that match and hold binary data. */
  readonly binaryFiles = new Set<string>();

  override readLine(line: string) {
    if (line.startsWith('{"type":"end"') && !line.includes('"binary_offset":null')) {
      this.binaryFiles.add(JSON.parse(line).data.path.text);
    }
    super.readLine(line);
  }
}
