import { posix } from 'node:path';
import { outputModeOf, buildRipgrepArgs, runRipgrep } from '../core/tools/ripgrepSearch.ts';
import { GrepRows, type GrepToolArgs } from '../core/tools/grepOutput.ts';
import { leaveToRipgrep, notReady, type Answer } from './answer.ts';
import type { FileIndex } from './fileIndex.ts';
import { statusOf } from './fileStatus.ts';
import { trigramsNeeded, type Needed } from './patternTrigrams.ts';

/** With more of them, ripgrep alone mostly has the rows that are wanted sooner. */
const MAX_CANDIDATES = 4000;
const MAX_BINARY_FILES = 100;
/** Far below what systems allow for a command line. */
const MAX_TARGET_CHARS = 256 * 1024;

export interface SearchRequest {
  args: GrepToolArgs & { pattern: string };
  /** Relative to the root; none for all of it. */
  paths: string[];
  /** Paths that someone else knows to have changed. */
  changedPaths: string[];
  /** Whether the index has to be up to date afterwards. */
  rebuild: boolean;
}

/** Understands the options of the command line, and fails when they make no sense. */
export function readSearchOptions(options: string[]): SearchRequest {
  const args: GrepToolArgs = {};
  const request = { paths: [] as string[], changedPaths: [] as string[], rebuild: false };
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
    else if (option === '--dirty') request.changedPaths.push(value(option));
    else if (option === '--rebuild') request.rebuild = true;
    else throw new Error(`There is no option ${option}.`);
  }
  const { pattern } = args;
  if (typeof pattern !== 'string') throw new Error('A pattern is needed.');
  return { args: { ...args, pattern }, ...request };
}

/** Answers the rows that ripgrep would find, or that ripgrep has to find them. Fails only with the index itself. */
export async function search(index: FileIndex, request: SearchRequest): Promise<Answer> {
  const { args, paths, changedPaths, rebuild } = request;
  const needed = trigramsNeeded(args.pattern, Boolean(args['-i']));
  if (!index.isReady) return notReady('The index is not up to date yet.');
  if (!needed && !rebuild) return leaveToRipgrep('The pattern requires no certain text.');
  await index.refresh(changedPaths);
  if (!index.isReady) return notReady('Too many files have changed.');
  if (rebuild) await index.update();

  if (!needed) return leaveToRipgrep('The pattern requires no certain text.');
  if (!paths.every(path => index.isFolder(path)))
    return leaveToRipgrep('The index knows whole folders only.');
  try {
    return await findInIndex(index, request, needed);
  } catch (error) {
    // It says the same to the caller.
    return leaveToRipgrep((error as Error).message);
  }
}

async function findInIndex(
  index: FileIndex,
  { args, paths }: SearchRequest,
  needed: Needed,
): Promise<Answer> {
  const list = await index.list(paths, args);
  let files = [...index.candidates(needed)];
  if (paths.length || args.glob || args.type) {
    // Globs and folders can also bring in files that are ignored otherwise, of which the index knows nothing.
    const candidates = new Set(files);
    files = list.paths.filter(path => candidates.has(path) || !index.has(path));
  }
  if (files.length > MAX_CANDIDATES) return leaveToRipgrep('Too many files may match.');
  const rows = await findRows(index, args, files);
  const isList = outputModeOf(args) === 'files_with_matches';
  if (isList && list.hasOddNames) return leaveToRipgrep('A file name is not valid text.');
  // ripgrep tells of folders that can't be read when it finds nothing elsewhere.
  if (rows.size === 0 && list.isIncomplete) return leaveToRipgrep('A folder could not be read.');
  const found = [...rows].sort(([a], [b]) => (a < b ? -1 : 1));
  const lines = found.flatMap(([file, fileRows]) => (isList ? file : fileRows));
  if (lines.some(line => /[\r\n]/.test(line))) return leaveToRipgrep('A file name has several lines.');
  return { code: lines.length > 0 ? 0 : 1, output: lines.map(line => `${line}\n`).join(''), reason: '' };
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
