/*
 * Keeps the plugin lists of GitHub repositories, one JSON file for each repository, in a folder of
 * the home directory. A save first reads the list from the newest commit, then waits for its turn
 * to look at the folder and write. Removals share that queue, so a check for a file and the write
 * that depends on it can't be split by another change. Reading takes no turn: it relies on files
 * being replaced atomically, and checks each one before it is believed.
 */
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { marketplaceRepo } from '../../../protocol/settings/marketplaceRepo.ts';
import { isFilledText, isObject, parseJsonObject } from '../../../protocol/values/values.ts';
import { writeJsonAtomically } from '../../storage/files/atomicWrites.ts';
import { isMissingFileError } from '../../storage/files/fileErrors.ts';
import { createFolder } from '../../storage/files/folders.ts';
import { readTextIfPresent } from '../../storage/files/readText.ts';
import { getOrvanteelHomeDir } from '../../storage/identity.ts';
import { CommunityCommit } from '../download/communityCommit.ts';
import { CommunityPluginError } from '../download/communityPluginError.ts';
import { jsonObjectIn } from '../listingTexts.ts';
import { parseMarketplace, type SavedMarketplace } from './marketplaceLists.ts';
import { withPreviews } from './marketplacePreviews.ts';

/**
 * Reads the repository's lists of plugins and keeps them. While refreshing, a marketplace that was removed meanwhile
 * stays removed.
 */
export async function saveMarketplace(
  input: unknown,
  refreshing = false,
): Promise<{ marketplace: SavedMarketplace; added: boolean }> {
  const repo = marketplaceRepo(input);
  if (!repo) throw new CommunityPluginError('Enter a GitHub repository, such as owner/repo.');
  // Reading stays outside the queue, so a slow repository doesn't hold up other changes. If it
  // fails, nothing has been written and the saved file stays as it was.
  const marketplace = await CommunityCommit.open(repo, 'HEAD', commit => readMarketplace(commit, repo));
  return inTurn(async () => {
    // Looked up within the turn, as the file may have come or gone during the download.
    const isSaved = (await fileNames()).includes(fileNameOf(repo));
    if (refreshing && !isSaved) return { marketplace, added: false };
    await createFolder(marketplacesFolder());
    await writeJsonAtomically(pathOf(repo), marketplace);
    return { marketplace, added: !isSaved };
  });
}

/** Without those files that can't be read: the next save of their marketplace replaces them. */
export async function readMarketplaces(): Promise<SavedMarketplace[]> {
  const names = (await fileNames()).filter(name => name.endsWith('.json') && !name.startsWith('.')).sort();
  const marketplaces = await Promise.all(
    names.map(async name => {
      const text = await readTextIfPresent(join(marketplacesFolder(), name)).catch(() => null);
      const value = parseJsonObject(text);
      // One bad file yields an empty array, which `flat` drops, so it can't hide the other
      // marketplaces.
      return value && isSavedMarketplace(value, name) ? [value] : [];
    }),
  );
  return marketplaces.flat();
}

export async function removeMarketplace(input: unknown): Promise<void> {
  const repo = marketplaceRepo(input);
  // Input that names no repository is ignored, and `force` makes the removal of an unsaved
  // marketplace succeed.
  if (repo) await inTurn(() => rm(pathOf(repo), { force: true }));
}

async function readMarketplace(commit: CommunityCommit, repo: string): Promise<SavedMarketplace> {
  const ids = await Promise.all(
    ['.agents/plugins', '.claude-plugin'].map(async folder => {
      const files = (await commit.tree(folder))?.files ?? [];
      // Git gives regular files the modes 100644 and 100755. A link (120000) of that name is
      // therefore not taken for a list.
      return files.find(({ path, mode }) => path === 'marketplace.json' && mode.startsWith('100'))?.sha;
    }),
  );
  const found = ids.filter(id => id !== undefined);
  if (found.length === 0) throw new CommunityPluginError('This repository isn’t a plugin marketplace.');
  const contents = await commit.read(found);
  // Mapped from `ids`, not `found`: the gaps keep each file in its place, so a lone Claude list
  // isn't taken for the Codex one.
  const [codexFile, claudeFile] = ids.map(id => jsonObjectIn(contents.get(id ?? '')));
  const marketplace = parseMarketplace(codexFile, claudeFile, repo, commit.id);
  // Without them the marketplace is less pretty and works all the same.
  return withPreviews(commit, marketplace).catch(error => {
    console.warn(`[Desktop] Plugins of ${repo} are listed without their own texts and icons:`, error);
    return marketplace;
  });
}

function isSavedMarketplace(value: Record<string, any>, fileName: string): value is SavedMarketplace {
  const { version, repo, plugins } = value;
  // The repo must be in the form that `marketplaceRepo` returns and must lead back to this very
  // file name. Otherwise a copied file would list a marketplace twice, and `removeMarketplace`
  // would delete another file than the one shown.
  return (
    version === 1 &&
    typeof repo === 'string' &&
    marketplaceRepo(repo) === repo &&
    fileNameOf(repo) === fileName &&
    Array.isArray(plugins) &&
    plugins.every(isListing)
  );
}

function isListing(value: unknown) {
  return isObject(value) && [value.id, value.plugin, value.name].every(isFilledText);
}

function marketplacesFolder() {
  return join(getOrvanteelHomeDir(), 'desktop', 'marketplaces');
}

function pathOf(repo: string) {
  return join(marketplacesFolder(), fileNameOf(repo));
}

function fileNameOf(repo: string) {
  // `Acme/Tools` becomes `acme__tools.json`, so spellings that differ in case share one file.
  return `${repo.toLowerCase().replace('/', '__')}.json`;
}

async function fileNames(): Promise<string[]> {
  return readdir(marketplacesFolder()).catch(error => {
    if (isMissingFileError(error)) return [];
    throw error;
  });
}

let lastChange: Promise<unknown> = Promise.resolve();

/** One change of the files after the other, whether the earlier ones succeeded or not. */
function inTurn<Result>(change: () => Promise<Result>): Promise<Result> {
  const result = lastChange.then(change);
  // The queue keeps a promise that can't reject, or one failed change would stop all later ones.
  // The caller gets `result` itself and still sees the error.
  lastChange = result.catch(() => {});
  return result;
}
