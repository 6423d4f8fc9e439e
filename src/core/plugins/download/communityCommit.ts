import { rm } from 'node:fs/promises';
import { createTemporaryFolder } from '../../temporaryFolder.ts';
import { COULD_NOT_REACH, CommunityPluginError } from './communityPluginError.ts';
import { GitCommandError, splitBatch } from './gitForBytes.ts';
import { git, gitHubOrigin } from './isolatedGit.ts';

/** Of the files that are read at once. */
export const MAX_PACKAGE_BYTES = 32 * 1024 * 1024;
const SHALLOW_FETCH = [
  'fetch',
  '--quiet',
  '--depth=1',
  '--no-tags',
  '--no-recurse-submodules',
  '--filter=blob:none',
];

export interface TreeFile {
  /** Six octal digits; those of regular files begin with "100". */
  mode: string;
  sha: string;
  /** Relative to the listed folder, with "/". */
  path: string;
}

/** One commit of a public repository. Only its folders are downloaded, and the contents of those files that are read. */
export class CommunityCommit {
  readonly dir: string;
  /** The repository's address. */
  readonly url: string;
  readonly id: string;

  private constructor(dir: string, url: string, id: string) {
    this.dir = dir;
    this.url = url;
    this.id = id;
  }

  /** `want` is a commit's id, a branch, a tag or "HEAD". The commit is gone once the work has ended. */
  static async open<Result>(
    repo: string,
    want: string,
    work: (commit: CommunityCommit) => Promise<Result>,
  ): Promise<Result> {
    const dir = await createTemporaryFolder();
    try {
      const url = `${gitHubOrigin()}/${repo}`;
      await git(dir, ['init', '--bare', '--quiet', '--template=']);
      // Whoever wrote a marketplace chose the name, which could else be an option.
      await git(dir, [...SHALLOW_FETCH, '--', url, want], { online: true });
      const id = (await git(dir, ['rev-parse', '--verify', 'FETCH_HEAD^{commit}'])).toString().trim();
      if (!/^[0-9a-f]{40}$/.test(id)) throw unreadableFormat();
      return await work(new CommunityCommit(dir, url, id));
    } finally {
      await rm(dir, { recursive: true, force: true, maxRetries: 3 });
    }
  }

  /** All files below the folder, or nothing when there is no such folder; the empty path is the whole repository. */
  async tree(folder: string): Promise<{ hash: string; files: TreeFile[] } | undefined> {
    const name = folder ? `${this.id}:${folder}` : `${this.id}^{tree}`;
    const hash = await this.#ask(['rev-parse', '--verify', '--quiet', name]);
    if (!hash || (await this.#ask(['cat-file', '-t', hash])) !== 'tree') return undefined;
    const records = (await git(this.dir, ['ls-tree', '-rz', hash])).toString().split('\0').slice(0, -1);
    const files = records.map(record => {
      const [, mode, sha, path] = /^(\d{6}) (?:blob|commit) ([0-9a-f]{40})\t([^]+)$/.exec(record) ?? [];
      if (!mode || !sha || !path) throw unreadableFormat();
      return { mode, sha, path };
    });
    return { hash, files };
  }

  /** The contents of the files with these ids. */
  async read(ids: string[]): Promise<Map<string, Buffer>> {
    const wanted = [...new Set(ids)];
    if (wanted.length === 0) return new Map();
    const input = wanted.map(id => `${id}\n`).join('');
    const fetch = ['-c', 'fetch.negotiationAlgorithm=noop', ...SHALLOW_FETCH];
    await git(this.dir, [...fetch, '--no-write-fetch-head', '--stdin', this.url], { input, online: true });

    const sizes = (await git(this.dir, ['cat-file', '--batch-check'], { input })).toString();
    let total = 0;
    for (const line of sizes.trimEnd().split('\n')) {
      const [, type, size] = line.split(' ');
      if (type !== 'blob') throw new CommunityPluginError(COULD_NOT_REACH, true);
      total += Number(size);
      if (total > MAX_PACKAGE_BYTES) throw new CommunityPluginError('This plugin is too large.');
    }
    const cap = MAX_PACKAGE_BYTES + 128 * wanted.length;
    return splitBatch(await git(this.dir, ['cat-file', '--batch'], { input, cap }), wanted);
  }

  /** Nothing when git says that there is no such thing. */
  async #ask(args: string[]): Promise<string | undefined> {
    try {
      return (await git(this.dir, args)).toString().trim();
    } catch (error) {
      if (error instanceof GitCommandError && error.code !== null) return undefined;
      throw error;
    }
  }
}

function unreadableFormat() {
  return new CommunityPluginError('This repository uses a Git format Orvanteel can’t read.');
}
