import { stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { trimmedText } from '../../../protocol/values/values.ts';
import { dirtyPathsOf, type DirtyPaths } from './dirtyPaths.ts';
import {
  answerToMistake,
  formatLimitedGrepOutput,
  type GrepToolArgs,
  type GrepToolResult,
} from './grepOutput.ts';
import { debugOvsearch, messageOf, Ovsearch } from './ovsearchProgram.ts';
import { createIgnoreMatcher } from './ignore.ts';
import { leavesForSystemFiles, normalizeRipgrepSearchPaths, splitIgnored } from './ripgrepSearch.ts';
import { findToolPath, toWorkspaceRelativePath } from '../toolPaths.ts';

/** With as many changed files, bringing the index up to date is quicker than looking at each. */
const MAX_DIRTY_PATHS = 200;
/** A project may grow; but to start the program takes longer than to search a small one. */
const NO_INDEX_LIFETIME_MS = 10 * 60_000;

/** Until when nobody has to ask about a workspace again, because the program has no use for an index there. */
const noIndexUntilByWorkspace = new Map<string, number>();

/** The tool "grep" with the index of the search program. Null when ripgrep has to answer; never fails. */
export async function tryDesktopOvsearchGrep(
  args: unknown,
  workspaceRoot: string,
  stopSignal?: AbortSignal,
): Promise<GrepToolResult | null> {
  try {
    return await search(Object(args), workspaceRoot, stopSignal);
  } catch (error) {
    debugOvsearch(`using ripgrep (${messageOf(error)})`);
    return null;
  }
}

async function search(
  args: GrepToolArgs,
  workspaceRoot: string,
  stopSignal?: AbortSignal,
): Promise<GrepToolResult | null> {
  const program = await Ovsearch.find(workspaceRoot);
  if (!program) {
    debugOvsearch('binary unavailable; using ripgrep');
    return null;
  }
  const mistake = answerToMistake(args);
  if (mistake) return { ...mistake, engine: 'ovsearch' };
  const pattern = args.pattern as string;
  const { searchPaths, displayPath, error } = normalizeRipgrepSearchPaths(args);
  if (error) {
    debugOvsearch(`invalid search scope; using ripgrep (${error})`);
    return null;
  }

  const searchWithIndex = () =>
    searchIndex(program, { ...args, pattern }, searchPaths, workspaceRoot, stopSignal);
  const workspace = resolve(workspaceRoot);
  const noIndexUntil = noIndexUntilByWorkspace.get(workspace);
  if (noIndexUntil !== undefined) {
    if (performance.now() >= noIndexUntil) {
      noIndexUntilByWorkspace.set(workspace, performance.now() + NO_INDEX_LIFETIME_MS);
      // Its answer is for the searches to come. This one goes to ripgrep without a wait.
      searchWithIndex().catch(error => debugOvsearch(messageOf(error)));
    }
    return null;
  }
  const rows = await searchWithIndex();
  if (!rows) return null;
  if (rows.length === 0 && displayPath !== '.') {
    const targets = await Promise.all(searchPaths.map(path => findToolPath(workspaceRoot, path)));
    const [ignored] = splitIgnored(targets, workspaceRoot, await createIgnoreMatcher(workspaceRoot));
    // The answer has to say so, and ripgrep's does.
    if (ignored.length > 0) return null;
  }
  const { output, ...limited } = formatLimitedGrepOutput(rows, args);
  return { output, pattern, path: displayPath, engine: 'ovsearch', ...limited };
}

/** Null when the program leaves the search to ripgrep. */
async function searchIndex(
  program: Ovsearch,
  args: GrepToolArgs & { pattern: string },
  searchPaths: string[],
  workspaceRoot: string,
  stopSignal?: AbortSignal,
): Promise<string[] | null> {
  const dirtyPaths = dirtyPathsOf(workspaceRoot);
  await dirtyPaths.ensureBaseline(program);
  const scope = await normalizeOvsearchPaths(searchPaths, workspaceRoot);
  if (!scope) {
    debugOvsearch('unsupported search scope; using ripgrep');
    return null;
  }
  const overlay = await overlayFor(dirtyPaths, program);
  // Only a search that rebuilds may report the rebuild as done.
  const rebuild = overlay ? undefined : dirtyPaths.requestedRebuild;
  const options = [
    ...searchOptions(args),
    ...scope.flatMap(path => ['--path', path]),
    ...(overlay ? overlay.flatMap(path => ['--dirty', path]) : ['--rebuild']),
  ];
  const start = performance.now();
  const answer = await program.search(options, stopSignal);
  const time = Math.trunc(performance.now() - start);
  const workspace = resolve(workspaceRoot);
  noIndexUntilByWorkspace.delete(workspace);
  if ('fallback' in answer) {
    if (answer.index === 'none') {
      noIndexUntilByWorkspace.set(workspace, performance.now() + NO_INDEX_LIFETIME_MS);
    }
    if (answer.index === 'ready' && rebuild !== undefined) dirtyPaths.rebuilt(rebuild);
    debugOvsearch(`using ripgrep (${answer.fallback})`);
    return null;
  }
  const { rows } = answer;
  debugOvsearch(
    `used mode=${args.output_mode || 'content'} rows=${rows.length} time=${time}ms rebuild=${!overlay} dirty=${dirtyPaths.size}`,
  );
  if (rebuild !== undefined) dirtyPaths.rebuilt(rebuild);
  return rows;
}

/** Null when the index has to be brought up to date instead. */
async function overlayFor(dirtyPaths: DirtyPaths, program: Ovsearch): Promise<string[] | null> {
  if (dirtyPaths.requestedRebuild !== undefined) return null;
  const overlay = await dirtyPaths.overlay(program);
  if (dirtyPaths.requestedRebuild !== undefined) return null;
  if (overlay.length < MAX_DIRTY_PATHS) return overlay;
  dirtyPaths.requestRebuild();
  return null;
}

function searchOptions(args: GrepToolArgs & { pattern: string }): string[] {
  const options = ['-e', args.pattern];
  if (args['-i']) options.push('-i');
  if (args.multiline) options.push('--multiline');
  const isPositive = (value: unknown) => typeof value === 'number' && value > 0;
  for (const option of isPositive(args['-C']) ? (['-C'] as const) : (['-A', '-B'] as const)) {
    if (isPositive(args[option])) options.push(option, String(args[option]));
  }
  if (typeof args.output_mode === 'string' && args.output_mode)
    options.push('--output-mode', args.output_mode);
  const glob = trimmedText(args.glob);
  const type = trimmedText(args.type);
  if (glob) options.push('--glob', glob);
  else if (type) options.push('--type', type);
  return options;
}

/** Relative to the workspace; none for all of it. Null for what the program doesn't search. */
async function normalizeOvsearchPaths(
  searchPaths: string[],
  workspaceRoot: string,
): Promise<string[] | null> {
  const isAll = (searchPath: string) => searchPath === '.' || searchPath === './';
  const paths = new Set<string>();
  for (const searchPath of searchPaths) {
    if (isAll(searchPath)) continue;
    const target = await findToolPath(workspaceRoot, searchPath).catch(() => null);
    const path = target && toWorkspaceRelativePath(workspaceRoot, target);
    const status = path ? await stat(target).catch(() => null) : null;
    if (!path || !(status?.isDirectory() || status?.isFile())) return null;
    if (await leavesForSystemFiles(workspaceRoot, target!)) return null;
    paths.add(path);
  }
  return searchPaths.some(isAll) ? [] : [...paths];
}
