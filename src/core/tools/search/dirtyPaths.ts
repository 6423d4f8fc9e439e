import { isAbsolute, relative, resolve } from 'node:path';
import { lookingGit } from '../consent/lookingGit.ts';
import { findProgram, readLooking } from '../../programs.ts';
import { debugOvsearch, messageOf, Ovsearch } from './ovsearchProgram.ts';

const ROOT_REFRESH_MS = 1000;
const MAX_GIT_STATUS_BYTES = 20 * 1024 * 1024;
const IGNORE_CONFIG_NAMES = ['.gitignore', '.ignore', '.rgignore'];
const NEVER_SEARCHED = new Set(['.git', '.orvanteel', 'node_modules', '.next', '.cache', 'coverage']);

const dirtyPathsByWorkspace = new Map<string, DirtyPaths>();

export function dirtyPathsOf(workspaceRoot: string): DirtyPaths {
  const root = resolve(workspaceRoot);
  let dirtyPaths = dirtyPathsByWorkspace.get(root);
  if (!dirtyPaths) dirtyPathsByWorkspace.set(root, (dirtyPaths = new DirtyPaths(root)));
  return dirtyPaths;
}

/** To be told of every change to a file of a workspace. Takes absolute paths and those relative to the workspace. */
export function rememberDesktopDirty(workspaceRoot: string, changedPath: string): void {
  dirtyPathsOf(workspaceRoot).remember(changedPath);
}

/** To be called after changes to many files at once, such as a switch of the branch. */
export function requestDesktopOvsearchRebuild(workspaceRoot: string): void {
  dirtyPathsOf(workspaceRoot).requestRebuild();
}

/** What changed in a workspace since the search program last looked at all of it. In doubt it keeps a path. */
export class DirtyPaths {
  readonly #root: string;
  readonly #paths = new Set<string>();
  /** Moves with every change, so that one made during a wait is noticed. */
  #version = 0;
  #rebuildRequested = false;
  #baseline: Promise<void> | undefined;
  /** The last answer of `overlay`, which holds until something changes. */
  #overlay: { version: number; paths: string[] } | undefined;
  #refreshTimer: NodeJS.Timeout | undefined;

  constructor(root: string) {
    this.#root = root;
  }

  get size(): number {
    return this.#paths.size;
  }

  remember(changedPath: string): void {
    const path = isAbsolute(changedPath) ? relative(this.#root, changedPath) : changedPath;
    if (path === '' || path === '.') {
      // The first search looks at everything anyway.
      if (this.#baseline) this.#refreshSoon();
      return;
    }
    const normalized = normalizeRelativePath(path);
    if (normalized === null) return;
    const names = normalized.split('/');
    // They decide about files that haven't changed themselves.
    if (IGNORE_CONFIG_NAMES.includes(names.at(-1)!) || normalized === '.git/info/exclude') {
      return this.requestRebuild();
    }
    if (names.some(name => NEVER_SEARCHED.has(name))) return;
    this.#paths.add(normalized);
    this.#version++;
  }

  requestRebuild(): void {
    this.#rebuildRequested = true;
    this.#version++;
  }

  /** For `rebuilt`, once a search has brought the index up to date; undefined when none is needed. */
  get requestedRebuild(): number | undefined {
    return this.#rebuildRequested ? this.#version : undefined;
  }

  rebuilt(version: number): void {
    // A change made meanwhile may have come too late for the index.
    if (version !== this.#version) return;
    this.#rebuildRequested = false;
    this.#paths.clear();
  }

  /** The paths that a search has to look at besides its index. */
  async overlay(program: Ovsearch): Promise<string[]> {
    const paths = this.#sorted();
    if (paths.length === 0) return [];
    // The program takes longer to start than to search.
    if (this.#overlay?.version === this.#version) return this.#overlay.paths;
    const version = this.#version;
    const changed = await keepChanged(paths, program);
    if (this.#version !== version) {
      debugOvsearch('dirty paths changed during snapshot classification; keeping the latest paths');
      return this.#sorted();
    }
    this.#forgetAllBut(changed, paths);
    if (changed.length === 0) return [];
    let searchable: string[];
    try {
      searchable = await program.searchablePaths(changed);
    } catch (error) {
      debugOvsearch(`dirty path classification failed; keeping changed paths (${messageOf(error)})`);
      return changed;
    }
    if (!isSelection(searchable, changed)) {
      debugOvsearch('dirty path classifier returned an unknown path; keeping changed paths');
      return changed;
    }
    const kept = inOrderOf(changed, searchable);
    if (this.#version === version) {
      this.#forgetAllBut(kept, changed);
      this.#overlay = { version, paths: kept };
    }
    return kept;
  }

  /** Finds out what changed while the application wasn't there to see it. Only the first call has work to do. */
  ensureBaseline(program: Ovsearch): Promise<void> {
    return (this.#baseline ??= this.#seed(program, true));
  }

  #sorted(): string[] {
    return [...this.#paths].sort();
  }

  #forgetAllBut(kept: string[], paths: string[]) {
    const staying = new Set(kept);
    for (const path of paths) if (!staying.has(path)) this.#paths.delete(path);
  }

  #refreshSoon() {
    clearTimeout(this.#refreshTimer);
    this.#refreshTimer = setTimeout(() => void this.#refresh(), ROOT_REFRESH_MS).unref();
  }

  async #refresh() {
    await this.#seed(await Ovsearch.find(this.#root), false);
  }

  async #seed(program: Ovsearch | null, rebuildWithoutGit: boolean): Promise<void> {
    const repository = await findGitRepository(this.#root);
    if (repository === 'none') {
      if (program) await this.#seedFromSnapshot(program, rebuildWithoutGit);
      return;
    }
    const status = repository && (await readGitStatus(this.#root, repository.git));
    if (!status) return this.requestRebuild();
    const candidates = pathsInStatus(status.text, repository.prefix);
    const changed = program && candidates.length > 0 ? await keepChanged(candidates, program) : candidates;
    debugOvsearch(`baseline git=${candidates.length} changed=${changed.length}`);
    for (const path of changed) this.remember(path);
  }

  async #seedFromSnapshot(program: Ovsearch, rebuildOnFailure: boolean) {
    try {
      const paths = await program.allChangedPaths();
      if (paths.some(path => normalizeRelativePath(path) !== path)) {
        throw new Error('snapshot reader returned an invalid path');
      }
      debugOvsearch(`baseline snapshot changed=${paths.length}`);
      for (const path of paths) this.remember(path);
    } catch (error) {
      debugOvsearch(`snapshot scan failed; rebuilding (${messageOf(error)})`);
      if (rebuildOnFailure) this.requestRebuild();
    }
  }
}

async function keepChanged(paths: string[], program: Ovsearch): Promise<string[]> {
  try {
    const changed = await program.changedPaths(paths);
    if (!isSelection(changed, paths)) throw new Error('snapshot classifier returned an unknown path');
    return inOrderOf(paths, changed);
  } catch (error) {
    debugOvsearch(`snapshot classification failed; keeping all paths (${messageOf(error)})`);
    return paths;
  }
}

function isSelection(selected: string[], paths: string[]): boolean {
  const known = new Set(paths);
  return selected.every(path => known.has(path));
}

function inOrderOf(paths: string[], selected: string[]): string[] {
  const kept = new Set(selected);
  return paths.filter(path => kept.has(path));
}

/** Null for a path that doesn't lead to something inside the workspace. */
function normalizeRelativePath(path: string): string | null {
  const normalized = path.replaceAll('\\', '/').replace(/^\.\//, '');
  return normalized.split('/').some(name => ['', '.', '..'].includes(name)) ? null : normalized;
}

interface GitRepository {
  git: string;
  /** Where the workspace lies in it, with "/" at the end; empty at its top. */
  prefix: string;
}

/** Undefined when git can't tell. */
async function findGitRepository(root: string): Promise<GitRepository | 'none' | undefined> {
  const git = await findProgram('git');
  if (!git) return 'none';
  try {
    const output = await runGit(git, ['rev-parse', '--is-inside-work-tree', '--show-prefix'], root);
    const [isInside, prefix = ''] = output.split(/\r?\n/);
    return isInside === 'true' ? { git, prefix } : undefined;
  } catch (error) {
    return /not a git repository/i.test(messageOf(error)) ? 'none' : undefined;
  }
}

async function readGitStatus(root: string, git: string): Promise<{ text: string } | null> {
  try {
    return { text: await runGit(git, ['status', '--porcelain=v1', '-z', '--untracked-files=all'], root) };
  } catch {
    return null;
  }
}

async function runGit(git: string, gitArgs: string[], root: string): Promise<string> {
  const { args, env } = await lookingGit(git, root, gitArgs);
  return readLooking(git, args, { cwd: root, env, maxBuffer: MAX_GIT_STATUS_BYTES });
}

/** git names paths from the repository's top; the answer, from the workspace. */
function pathsInStatus(status: string, prefix: string): string[] {
  const paths = new Set<string>();
  const add = (path: string) => {
    const normalized = path.startsWith(prefix) ? normalizeRelativePath(path.slice(prefix.length)) : null;
    if (normalized !== null) paths.add(normalized);
  };
  const records = status.split('\0');
  for (let index = 0; index < records.length; index++) {
    const record = records[index];
    if (record.length < 4 || record[2] !== ' ') continue;
    add(record.slice(3));
    // What was moved or copied is followed by where it came from.
    if (/[RC]/.test(record.slice(0, 2)) && index + 1 < records.length) add(records[++index]);
  }
  return [...paths];
}
