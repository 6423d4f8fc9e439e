/*
 * Turns plugin entries into the rows of the plugin list, in two ways. For an entry that has been
 * read, the package's folder is settled first; icon, licence and skills are then gathered side by
 * side and laid over the entry's own fields. For a listing known only from a marketplace, the row
 * is put together from the list alone, without touching the disk. An icon or licence file that
 * can't be read doesn't cost the row, which just lacks that field.
 */
import { lstat, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { PluginListingRow } from '../../protocol/settings/plugins.ts';
import { cutText, parseJsonObject, trimmedText } from '../../protocol/values/values.ts';
import { isMissingFileError } from '../storage/files/fileErrors.ts';
import { readTextIfPresent } from '../storage/files/readText.ts';
import { catalogDirectory } from './catalog/catalogPackage.ts';
import { connectForms, connectionKinds, presentedPolicies } from './servers/connectForms.ts';
import { imageUrl, maxIconBytes } from './imageUrl.ts';
import { installFolder, listingFingerprint, type PluginEntry } from './installedPlugins.ts';
import { listingText } from './listingTexts.ts';
import type { MarketplaceListing, SavedMarketplace } from './marketplaces/marketplaceLists.ts';
import { skillsOf } from './pluginSkills.ts';

const MAX_CATALOG_ICON_BYTES = 64 * 1024;
const MAX_LICENSE_LENGTH = 60;

/** A plugin as the user sees it. Of one that isn't installed, the entry must be as it was read. */
export async function listingRow(
  entry: PluginEntry,
  { installed, enabled }: { installed: boolean; enabled: boolean },
  catalogFolder?: string,
): Promise<PluginListingRow> {
  const folder = packageFolder(entry, installed, catalogFolder);
  const [iconUrl, license, skills] = await Promise.all([
    iconOf(entry, folder, catalogFolder),
    licenseOf(entry, folder),
    skillsOf(entry, folder),
  ]);
  const credentials = connectForms(entry);
  // Later spreads win: the presented policies and the narrowed `community` replace those of the
  // entry, and `installed` and `enabled` come from the argument even if the entry has its own.
  return {
    ...entry,
    ...presentedPolicies(entry),
    ...('community' in entry && presentedReview(entry.community)),
    ...(Object.keys(credentials).length > 0 && { credentials }),
    ...(!installed && { fingerprint: listingFingerprint(entry) }),
    ...(iconUrl && { iconUrl }),
    ...(license && { license }),
    installed,
    enabled,
    skillDetails: skills.map(({ name, description }) => ({ name, description })),
    connect: connectionKinds(entry),
  };
}

/** A plugin of which only the marketplace's list is known. */
export function marketplaceRow({ repo }: SavedMarketplace, listing: MarketplaceListing): PluginListingRow {
  const { id, plugin, preview, unlisted, unsupported } = listing;
  // An empty website in the preview still wins over the listing's, as `??` passes over only null
  // and undefined; the row then gets no links.
  const website = preview?.website ?? listing.website;
  return {
    id,
    ...listingText(preview ?? listing, repo),
    ...(preview?.iconUrl && { iconUrl: preview.iconUrl }),
    version: '',
    source: '',
    revision: '',
    skills: [],
    skillDetails: [],
    servers: {},
    connect: {},
    installed: false,
    enabled: false,
    channel: 'community',
    ...(website && { links: { website } }),
    community: {
      marketplace: repo,
      plugin,
      unread: true,
      ...(unlisted && { unlisted }),
      ...(unsupported && { unsupported }),
    },
  };
}

function presentedReview(community: {
  marketplace: string;
  plugin: string;
  leftOut: string[];
  about?: string;
}) {
  const { marketplace, plugin, leftOut, about } = community;
  return { community: { marketplace, plugin, leftOut }, ...(about && { longDescription: about }) };
}

/**
 * Being installed counts first, so an installed plugin from the catalogue is read from its install
 * folder. One that is neither installed nor from the catalogue has no folder.
 */
function packageFolder(entry: PluginEntry, installed: boolean, catalogFolder: string | undefined) {
  if (installed) return installFolder(entry);
  return catalogFolder && entry.source.startsWith('catalog:')
    ? catalogDirectory(catalogFolder, entry.source)
    : undefined;
}

async function iconOf(entry: PluginEntry, folder: string | undefined, catalogFolder: string | undefined) {
  if ('community' in entry) {
    return imageUrl(await readIcon(folder, entry.community.icon, maxIconBytes));
  }
  // With any other source, the icon's path is taken as relative to the catalogue's folder, not to
  // the plugin's own.
  const place = entry.source.startsWith('catalog:') ? folder : catalogFolder;
  const bytes = await readIcon(place, entry.icon, MAX_CATALOG_ICON_BYTES);
  const type = entry.icon?.endsWith('.svg') ? 'svg+xml' : 'png';
  return bytes && `data:image/${type};base64,${bytes.toString('base64')}`;
}

/** Nothing for a link: it may lead anywhere. */
async function readIcon(folder: string | undefined, path: string | undefined, limit: number) {
  if (!folder || !path) return undefined;
  const file = join(folder, path);
  try {
    // `lstat` looks at the link itself where `stat` would follow it, so a link fails `isFile`. The
    // limit is inclusive: with 64 * 1024, a file of 65,536 bytes is read and one of 65,537 is not.
    const status = await lstat(file);
    return status.isFile() && status.size <= limit ? await readFile(file) : undefined;
  } catch (error) {
    if (!isMissingFileError(error)) console.warn(`Cannot read the icon ${file}:`, error);
    return undefined;
  }
}

async function licenseOf(entry: PluginEntry, folder: string | undefined): Promise<string | undefined> {
  if ('community' in entry) return entry.community.license;
  if (!folder) return undefined;
  // A rejection here would fail the `Promise.all` in `listingRow` and with it the whole row, so a
  // failed read counts as no manifest.
  const manifest = await readTextIfPresent(join(folder, 'plugin.json')).catch(() => null);
  return cutText(trimmedText(parseJsonObject(manifest)?.license), MAX_LICENSE_LENGTH);
}
