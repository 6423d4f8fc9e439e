import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, rename, rm, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { PLUGIN_CATALOG_REPOSITORY } from '../../../protocol/settings/publisherAddresses.ts';
import { normalizeBaseUrl } from '../../service/baseUrl.ts';
import { fetchDirectly } from '../../service/fetchDirectly.ts';
import { renameOver } from '../../storage/files/atomicWrites.ts';
import { isMissingFileError } from '../../storage/files/fileErrors.ts';
import { readTextIfPresent } from '../../storage/files/readText.ts';
import { unpackCatalog } from './catalogArchive.ts';
import { isObjectId } from './catalogEntry.ts';
import { gitHubOrigin } from '../download/isolatedGit.ts';

const CHECK_INTERVAL_MS = 24 * 60 * 60 * 1000;
const REQUEST_TIMEOUT_MS = 30_000;
const MAX_ADVERTISEMENT_BYTES = 256 * 1024;
const MAX_ARCHIVE_BYTES = 16 * 1024 * 1024;

interface PluginCatalogOptions {
  /** The folder that keeps the copies, each named by its commit. */
  cache(): Promise<string> | string;
  /** Whether a copy has anything to show. */
  usable(folder: string): Promise<boolean>;
  /** Fails for a new copy that must not be used; may change it. */
  validate(folder: string): Promise<void>;
  /** There is a new copy to read. */
  activated(): void;
  packaged(): boolean;
  /** A catalogue that lies beside the checkout, for those who work on both. */
  sibling(): string;
}

/**
 * The copy of the default catalogue. A new one takes the place of the old as a whole, and whoever reads meanwhile
 * finishes with the copy that they began with.
 */
export class PluginCatalog {
  readonly #options: PluginCatalogOptions;
  readonly #readsById = new Map<string, number>();
  #check: Promise<void> | undefined;

  constructor(options: PluginCatalogOptions) {
    this.#options = options;
  }

  get checking(): boolean {
    return this.#check !== undefined;
  }

  /** False while nobody has named a catalogue: then there is none, and nothing has failed. */
  get isNamed(): boolean {
    return this.#localFolder() !== undefined || catalogSource() !== undefined;
  }

  /** The work gets no folder as long as there is no copy. */
  async read<Result>(work: (folder: string | undefined) => Promise<Result>): Promise<Result> {
    const local = this.#localFolder();
    if (local) return work(local);
    const cache = await this.#options.cache();
    const id = await readPointer(cache, 'active');
    if (!id) return work(undefined);
    this.#readsById.set(id, (this.#readsById.get(id) ?? 0) + 1);
    try {
      return await work(join(cache, id));
    } finally {
      const left = this.#readsById.get(id)! - 1;
      if (left > 0) this.#readsById.set(id, left);
      else this.#readsById.delete(id);
    }
  }

  /** Asks GitHub for a newer copy, without `force` at most once a day. Whoever asks during a check gets its outcome. */
  async check(force = false): Promise<void> {
    if (this.#localFolder()) return;
    this.#check ??= this.#update(force).finally(() => (this.#check = undefined));
    await this.#check;
  }

  #localFolder(): string | undefined {
    const { ORVANTEEL_PLUGIN_REPO: named, ORVANTEEL_PLUGIN_CATALOG: kind } = process.env;
    if (named) return resolve(named);
    if (this.#options.packaged() || kind === 'remote') return undefined;
    const sibling = this.#options.sibling();
    return existsSync(sibling) ? sibling : undefined;
  }

  async #update(force: boolean) {
    const source = catalogSource();
    if (!source) return;
    const cache = await this.#options.cache();
    await mkdir(cache, { recursive: true });
    const oldId = await readPointer(cache, 'active');
    await this.#tidy(cache, oldId);

    const age = Date.now() - Number((await readTextIfPresent(join(cache, 'checked')).catch(() => null)) ?? 0);
    const isRecent = age >= 0 && age < CHECK_INTERVAL_MS;
    const isOldUsable = await this.#isUsable(cache, oldId);
    if (!force && isOldUsable && isRecent) return;
    // Before any request, so that a check that fails isn't repeated all day.
    await writeFile(join(cache, 'checked'), String(Date.now()));

    const newId = mainRef(await download(source.references, MAX_ADVERTISEMENT_BYTES));
    if (newId === oldId && isOldUsable) return;
    if (!(await this.#isUsable(cache, newId))) await this.#install(cache, newId, source.archiveOf(newId));
    if (oldId && oldId !== newId) await writePointer(cache, 'previous', oldId);
    await writePointer(cache, 'active', newId);
    this.#options.activated();
    await this.#tidy(cache, newId);
  }

  async #install(cache: string, id: string, address: string) {
    const staging = await mkdtemp(join(cache, '.staging-'));
    try {
      await unpackCatalog(await download(address, MAX_ARCHIVE_BYTES), staging);
      await this.#options.validate(staging);
      const folder = join(cache, id);
      const replaced = join(cache, `.replaced-${Date.now()}`);
      await rename(folder, replaced).catch(error => {
        if (!isMissingFileError(error)) throw error;
      });
      await rename(staging, folder);
      await rm(replaced, { recursive: true, force: true });
    } finally {
      await rm(staging, { recursive: true, force: true });
    }
  }

  async #isUsable(cache: string, id: string | undefined): Promise<boolean> {
    if (!id || !existsSync(join(cache, id))) return false;
    return this.#options.usable(join(cache, id)).catch(() => false);
  }

  /** Leaves the copy in use, the one before it, and those that somebody reads. */
  async #tidy(cache: string, activeId: string | undefined) {
    const previousId = await readPointer(cache, 'previous');
    for (const name of await readdir(cache)) {
      const isLeftOver = /^\.(staging|replaced|pointer)-/.test(name);
      const isOldCopy =
        isObjectId(name) && name !== activeId && name !== previousId && !this.#readsById.has(name);
      if (isLeftOver || isOldCopy) await rm(join(cache, name), { recursive: true, force: true });
    }
  }
}

/** The commit of the branch "main", out of what GitHub tells git of a repository. */
export function mainRef(advertisement: Buffer): string {
  let found: string | undefined;
  for (let position = 0; position < advertisement.length;) {
    const digits = advertisement.toString('latin1', position, position + 4);
    if (!/^[0-9a-f]{4}$/.test(digits)) throw new Error('Invalid Git advertisement');
    const length = parseInt(digits, 16);
    const end = position + length;
    if (length !== 0 && (length < 4 || end > advertisement.length)) throw new Error('Invalid Git packet');
    const [line = ''] = advertisement.toString('latin1', position + 4, end).split('\0');
    // A length of 0 only separates what comes before from what comes after.
    position = length === 0 ? position + 4 : end;
    const [, id] = /^([0-9a-f]{40}) refs\/heads\/main$/.exec(line.trimEnd()) ?? [];
    if (!id) continue;
    if (found) throw new Error('Duplicate main ref');
    found = id;
  }
  if (!found) throw new Error('Catalog branch not found');
  return found;
}

/** Nothing while whoever publishes the application has named no repository. */
function catalogSource() {
  const repo = process.env.ORVANTEEL_PLUGIN_CATALOG_REPOSITORY?.trim() || PLUGIN_CATALOG_REPOSITORY;
  if (!repo) return undefined;
  const archiveOrigin = process.env.ORVANTEEL_GITHUB_ARCHIVE_ORIGIN?.trim() || 'https://codeload.github.com';
  return {
    references: `${gitHubOrigin()}/${repo}.git/info/refs?service=git-upload-pack`,
    archiveOf: (id: string) => `${normalizeBaseUrl(archiveOrigin)}/${repo}/tar.gz/${id}`,
  };
}

async function download(address: string, limit: number): Promise<Buffer> {
  const response = await fetchDirectly(address, { signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) });
  if (!response.ok || !response.body || Number(response.headers.get('content-length')) > limit) {
    await response.body?.cancel();
    throw new Error('Catalog download failed');
  }
  const chunks: Uint8Array[] = [];
  let bytes = 0;
  // Leaving the loop ends the transfer.
  for await (const chunk of response.body) {
    bytes += chunk.length;
    if (bytes > limit) throw new Error('Catalog download too large');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

async function readPointer(cache: string, name: 'active' | 'previous'): Promise<string | undefined> {
  const id = await readTextIfPresent(join(cache, name)).catch(() => null);
  return isObjectId(id) ? id : undefined;
}

async function writePointer(cache: string, name: 'active' | 'previous', id: string) {
  const path = join(cache, `.pointer-${Date.now()}`);
  await writeFile(path, id);
  await renameOver(path, join(cache, name));
}
