import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { hasCommitsOnNoBranch } from './gitRepository.ts';
import { runGit, runGitOnManyPaths, throwIfFailed, type GitPurpose, type GitRunResult } from '../runGit.ts';

const NOTHING = /^0+ /;
/** How git is told not to look at a file, and the letters that it lists such files with. */
const UNWATCHED = [
  ['--skip-worktree', /s/i],
  ['--assume-unchanged', /[a-z]/],
] as const;
const CHECK_OUT = 'git checkout --quiet --no-overwrite-ignore';
/** Stands for bytes that aren't UTF-8. */
export const UNREADABLE = '\ufffd';

/**
 * What git holds at paths of the index, as "<mode> <id>"; git writes zeros where there is nothing. Paths go from the
 * repository's top on and are kept byte by byte, since not every name is valid UTF-8.
 *
 * Git's commands that take paths compare each one with every file of the repository. With thousands of them that takes
 * minutes, so whatever is done with many files goes through these records.
 */
export class IndexRecords {
  readonly #root: string;
  readonly #recordByBytes: Map<string, string>;

  private constructor(root: string, recordByBytes: Map<string, string>) {
    this.#root = root;
    this.#recordByBytes = recordByBytes;
  }

  /** Of the paths that the index holds otherwise than the tree, the last commit's by default: what the tree has there. */
  static async ofTree(root: string, tree?: string): Promise<IndexRecords> {
    // Git adds and commits also the submodules that the settings hide from a listing.
    const options = ['--cached', '--no-renames', '--ignore-submodules=none', '-z'];
    const args = ['diff-index', ...options, tree ?? (await lastCommitted(root))];
    const result = await runGit(root, args, 'look', { encoding: 'latin1' });
    throwIfFailed(result, 'Failed to read the Git index.');
    const fields = result.stdout.split('\0');
    const records = new Map<string, string>();
    for (let at = 0; at + 1 < fields.length; at += 2) {
      const [mode, , id] = fields[at]!.slice(1).split(' ');
      records.set(fields[at + 1]!, `${mode} ${id}`);
    }
    return new IndexRecords(root, records);
  }

  /** Paths that may be gone from the tree, or from the index. */
  get paths(): string[] {
    return [...this.#recordByBytes.keys()].map(fromBytes);
  }

  /** Undefined for a path that the index holds like the tree. */
  isInTree(path: string): boolean | undefined {
    const record = this.#recordByBytes.get(toBytes(path));
    return record === undefined ? undefined : !NOTHING.test(record);
  }

  only(paths: string[]): IndexRecords {
    const wanted = new Set(paths);
    const chosen = [...this.#recordByBytes].filter(([bytes]) => wanted.has(fromBytes(bytes)));
    return new IndexRecords(this.#root, new Map(chosen));
  }

  /** The paths that are among these, or lie in a folder that is. */
  within(paths: string[]): string[] {
    const wanted = new Set(paths);
    return this.paths.filter(path => {
      if (wanted.has(path) || wanted.has('.')) return true;
      let end = path.indexOf('/');
      while (end > 0 && !wanted.has(path.slice(0, end))) end = path.indexOf('/', end + 1);
      return end > 0;
    });
  }

  /** Makes the index hold them. The files stay as they are. */
  async putIntoIndex(failure: string) {
    if (this.#recordByBytes.size === 0) return;
    // What goes first makes room for a file in the place of a folder, or the other way round.
    const records = [...this.#recordByBytes].sort(
      ([, left], [, right]) => Number(NOTHING.test(right)) - Number(NOTHING.test(left)),
    );
    const letters = [...(await lettersOfUnwatched(this.#root))].filter(
      ([path]) => !NOTHING.test(this.#recordByBytes.get(path) ?? '0 '),
    );
    const input = Buffer.from(records.map(([path, record]) => `${record}\t${path}\0`).join(''), 'latin1');
    const put = async (args: string[], input: Buffer) =>
      throwIfFailed(await runGit(this.#root, ['update-index', '-z', ...args], 'change', { input }), failure);
    await put(['--index-info'], input);
    // Without their marks, files that aren't there would count as deleted, also for the next commit.
    for (const [option, marked] of UNWATCHED) {
      const paths = letters.flatMap(([path, letter]) => (marked.test(letter) ? `${path}\0` : []));
      if (paths.length > 0) await put([option, '--stdin'], Buffer.from(paths.join(''), 'latin1'));
    }
  }
}

/** Files of the index that git doesn't look at: a sparse checkout leaves them out, or the user has said so. */
export async function findUnwatched(root: string): Promise<Set<string>> {
  return new Set([...(await lettersOfUnwatched(root)).keys()].map(fromBytes));
}

/** By the bytes of their paths. */
async function lettersOfUnwatched(root: string): Promise<Map<string, string>> {
  const listing = await runGit(root, ['ls-files', '-v', '-z'], 'look', { encoding: 'latin1' });
  throwIfFailed(listing, 'Failed to read the Git index.');
  const lines = listing.stdout.split('\0').filter(line => /^[a-zS] /.test(line));
  return new Map(lines.map(line => [line.slice(2), line[0]!]));
}

/** The old path of each file that git takes for a renamed one in the index, by its new path. */
export async function findStagedRenames(root: string): Promise<Map<string, string>> {
  const args = ['status', '--porcelain=v1', '-z', '--untracked-files=no'];
  const result = await runGit(root, args);
  throwIfFailed(result, 'Failed to read Git changes.');
  const oldPaths = new Map<string, string>();
  const records = result.stdout.split('\0');
  for (let at = 0; at < records.length; at++) {
    const [x, y] = records[at]!;
    // The record of a renamed or copied file is followed by the path that it had.
    if (!/[RC]/.test(`${x}${y}`)) continue;
    if (x === 'R') oldPaths.set(records[at]!.slice(3), records[at + 1]!);
    at++;
  }
  return oldPaths;
}

/**
 * Where the last commit has the files of conflicts that git has moved because the others have renamed them, by where they
 * are now. Which of several equal files has become a conflict, nobody can tell.
 */
export async function findMovedConflicts(root: string): Promise<Map<string, string>> {
  const args = [
    'diff-index',
    '--cached',
    '--no-renames',
    '--diff-filter=DU',
    '-z',
    await lastCommitted(root),
  ];
  const [missing, unmerged] = await Promise.all([
    runGit(root, args),
    runGit(root, ['ls-files', '--unmerged', '-z']),
  ]);
  for (const result of [missing, unmerged]) throwIfFailed(result, 'Failed to read the Git index.');
  const newConflicts = new Set<string>();
  const deletedByRecord = new Map<string, string[]>();
  const fields = missing.stdout.split('\0');
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [mode, , id, , letter] = fields[at]!.slice(1).split(' ');
    const [record, path] = [`${mode} ${id}`, fields[at + 1]!];
    if (letter === 'D') deletedByRecord.set(record, [...(deletedByRecord.get(record) ?? []), path]);
    else if (NOTHING.test(record)) newConflicts.add(path);
  }
  const oldPaths = new Map<string, string>();
  for (const line of unmerged.stdout.split('\0')) {
    const [, ownRecord = '', path = ''] = /^(\d+ \w+) 2\t(.+)$/s.exec(line) ?? [];
    const equal = newConflicts.has(path) ? deletedByRecord.get(ownRecord) : undefined;
    if (equal?.length === 1) oldPaths.set(path, equal[0]!);
  }
  return oldPaths;
}

/** The files of which the index only knows that they will be added; the tree must be what was written from it. */
export async function findIntended(root: string, tree: string): Promise<string[]> {
  const args = ['diff-index', '--cached', '--ita-visible-in-index', '--name-only', '-z', tree];
  const result = await runGit(root, args);
  throwIfFailed(result, 'Failed to read the Git index.');
  return result.stdout.split('\0').filter(Boolean);
}

/** Repositories that are part of this one. */
export async function findSubmodules(root: string): Promise<Set<string>> {
  const result = await runGit(root, ['ls-files', '--stage', '-z']);
  throwIfFailed(result, 'Failed to read the Git index.');
  const submodules = result.stdout.split('\0').filter(record => record.startsWith('160000 '));
  return new Set(submodules.map(record => record.slice(record.indexOf('\t') + 1)));
}

/** Those of the paths that hold commits which would be lost if the submodule were put back to another one. */
export async function findSubmodulesToKeep(root: string, paths: string[]): Promise<Set<string>> {
  const submodules = paths.length > 0 ? await findSubmodules(root) : new Set<string>();
  const kept = new Set<string>();
  for (const path of paths) {
    const folder = join(root, path);
    // An empty folder would stand for the repository around it.
    if (!submodules.has(path) || !existsSync(join(folder, '.git'))) continue;
    if (await hasCommitsOnNoBranch(folder)) kept.add(path);
  }
  return kept;
}

/** Puts them to the commits that the index names. By itself, git would replace ignored files in them. */
export async function updateSubmodules(
  root: string,
  options: string[],
  paths: string[],
  purpose: GitPurpose,
): Promise<GitRunResult> {
  // The repository chooses the names, and git would take what follows a "=" in one for the setting's value.
  const wanted = '^submodule\\.[^=]*\\.path$';
  const args = ['config', '--file', '.gitmodules', '-z', '--name-only', '--get-regexp', wanted];
  const names = (await runGit(root, args)).stdout.split('\0').filter(Boolean);
  const settings = names.flatMap(name => ['-c', `${name.replace(/path$/, 'update')}=!${CHECK_OUT}`]);
  const update = [...settings, 'submodule', '--quiet', 'update', ...options];
  const result = await runGitOnManyPaths(root, update, paths, purpose);
  // Git stops at the first one that has something in the way.
  if (result.code !== 0 && paths.length > 1)
    for (const path of paths) await runGitOnManyPaths(root, update, [path], purpose);
  return result;
}

/** For the input of a command that takes paths with "-z". */
export function listOfPaths(paths: string[]): Buffer {
  return Buffer.from(paths.map(path => `${path}\0`).join(''));
}

/** The same for changed files that may have names of other bytes than their text tells. */
export async function listOfChangedPaths(root: string, paths: string[]): Promise<Buffer> {
  if (!paths.some(path => path.includes(UNREADABLE))) return listOfPaths(paths);
  const args = ['status', '--porcelain=v1', '-z', '--no-renames', '--untracked-files=all'];
  const status = await runGit(root, args, 'look', { encoding: 'latin1' });
  throwIfFailed(status, 'Failed to read Git changes.');
  const wanted = new Set(paths);
  const unreadable = status.stdout
    .split('\0')
    .map(record => record.slice(3))
    .filter(bytes => wanted.has(fromBytes(bytes)) && toBytes(fromBytes(bytes)) !== bytes);
  const others = paths.filter(path => !unreadable.some(bytes => fromBytes(bytes) === path));
  return Buffer.concat([
    listOfPaths(others),
    Buffer.from(unreadable.map(bytes => `${bytes}\0`).join(''), 'latin1'),
  ]);
}

/** The last commit, or a tree without files before the first one. */
async function lastCommitted(root: string): Promise<string> {
  if ((await runGit(root, ['rev-parse', '--verify', 'HEAD'])).code === 0) return 'HEAD';
  const input = Buffer.alloc(0);
  const empty = await runGit(root, ['hash-object', '-t', 'tree', '--stdin'], 'look', { input });
  throwIfFailed(empty, 'Failed to read the Git index.');
  return empty.stdout.trim();
}

const toBytes = (path: string) => Buffer.from(path).toString('latin1');
const fromBytes = (bytes: string) => Buffer.from(bytes, 'latin1').toString();
