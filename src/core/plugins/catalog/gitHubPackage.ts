import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { CatalogEntry } from './catalogEntry.ts';
import { splitBatch } from '../download/gitForBytes.ts';
import { packageGit } from '../download/packageGit.ts';

const MAX_FILES = 1500;
const MAX_FILE_BYTES = 4 * 1024 * 1024;
const MAX_PACKAGE_BYTES = 32 * 1024 * 1024;

/**
 * Writes the package of a plugin that has a repository of its own, exactly as it was reviewed. Git does its work in
 * `staging`, where there may be nothing else but the target.
 */
export async function downloadPackage(entry: CatalogEntry, staging: string, target: string): Promise<void> {
  const { source, revision, tree } = entry;
  const git = (...args: string[]) => packageGit(staging, args);
  await git('init', '--bare', '--quiet');
  await git('fetch', '--quiet', '--depth=1', '--no-tags', source, revision);
  const fetched = (await git('rev-parse', 'FETCH_HEAD', 'FETCH_HEAD^{tree}')).toString().trim();
  if (fetched !== `${revision}\n${tree}`) throw new Error('Package integrity check failed');

  const files = readFileList((await git('ls-tree', '-rzl', 'FETCH_HEAD')).toString());
  const ids = [...new Set(files.map(({ id }) => id))];
  const contentById = splitBatch(
    await packageGit(staging, ['cat-file', '--batch'], {
      input: ids.map(id => `${id}\n`).join(''),
      cap: MAX_PACKAGE_BYTES + 128 * ids.length,
    }),
    ids,
  );
  for (const { id, path } of files) {
    const file = join(target, path);
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, contentById.get(id)!, { flag: 'wx' });
  }
}

function readFileList(listing: string): { id: string; path: string }[] {
  const records = listing.split('\0').slice(0, -1);
  const tooLarge = () => new Error('Package is too large');
  if (records.length > MAX_FILES) throw tooLarge();
  let total = 0;
  return records.map(record => {
    // Only plain files: no programs, links, other repositories or hidden files.
    const [, id, size, path] = /^100644 blob ([0-9a-f]{40}) +(\d+)\t([\w./-]+)$/.exec(record) ?? [];
    if (!id || !path || path.split('/').some(part => !part || part.startsWith('.'))) {
      throw new Error('Unsupported package path or file type');
    }
    total += Number(size);
    if (Number(size) > MAX_FILE_BYTES || total > MAX_PACKAGE_BYTES) throw tooLarge();
    return { id, path };
  });
}
