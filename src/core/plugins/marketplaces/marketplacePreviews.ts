import type { CommunityCommit } from '../download/communityCommit.ts';
import { imageUrl } from '../imageUrl.ts';
import {
  claudeManifest,
  codexManifest,
  countedCodexManifest,
  iconPaths,
  jsonObjectIn,
  withOwnText,
} from '../listingTexts.ts';
import type { MarketplaceListing, SavedMarketplace } from './marketplaceLists.ts';

// A marketplace's file is read whenever plugins are listed, so it must stay small.
const MAX_ICONS = 100;
const MAX_ICON_CHARS = 4 * 1024 * 1024;
const ICONS_READ_AT_ONCE = 20;
/** Its texts are short; larger ones are there to take time. */
const MAX_MANIFEST_BYTES = 64 * 1024;

interface ListedPlugin {
  listing: MarketplaceListing;
  codex: Record<string, any>;
  claude: Record<string, any>;
  /** Ids of those that the repository has. */
  icons: string[];
}

/** With the texts and icons that the plugins have themselves, as far as they lie in the marketplace's repository. */
export async function withPreviews(
  commit: CommunityCommit,
  marketplace: SavedMarketplace,
): Promise<SavedMarketplace> {
  const { files } = (await commit.tree(''))!;
  const idByPath = new Map(
    files.filter(({ mode }) => mode.startsWith('100')).map(({ path, sha }) => [path, sha]),
  );
  const fileOf = ({ source }: MarketplaceListing, name: string) => {
    if (source?.repo.toLowerCase() !== marketplace.repo.toLowerCase()) return undefined;
    return idByPath.get(source.path ? `${source.path}/${name}` : name);
  };
  if (!marketplace.plugins.some(listing => listing.codex || fileOf(listing, codexManifest)))
    return marketplace;

  const manifestIds = marketplace.plugins.flatMap(listing =>
    [codexManifest, claudeManifest].map(name => fileOf(listing, name)).filter(id => id !== undefined),
  );
  // Thousands of listings can name the same folder, so a manifest is parsed once.
  const manifests = new Map(
    [...(await commit.read(manifestIds))].map(([id, file]) => [
      id,
      file.length <= MAX_MANIFEST_BYTES ? jsonObjectIn(file) : undefined,
    ]),
  );
  const plugins = marketplace.plugins.map((listing): ListedPlugin => {
    const [codex, claude] = [codexManifest, claudeManifest].map(
      name => manifests.get(fileOf(listing, name) ?? '') ?? {},
    );
    const counted = countedCodexManifest(listing, codex!);
    const icons = iconPaths(counted).map(path => fileOf(listing, path));
    return { listing, codex: counted, claude: claude!, icons: icons.filter(id => id !== undefined) };
  });
  const iconUrls = await readIcons(commit, plugins);
  return {
    ...marketplace,
    plugins: plugins.map(({ listing, codex, claude }) => {
      const iconUrl = iconUrls.get(listing);
      return { ...listing, preview: { ...withOwnText(listing, codex, claude), ...(iconUrl && { iconUrl }) } };
    }),
  };
}

async function readIcons(commit: CommunityCommit, plugins: ListedPlugin[]) {
  const iconUrls = new Map<MarketplaceListing, string>();
  const withIcons = plugins.filter(({ icons }) => icons.length > 0).slice(0, MAX_ICONS);
  let room = MAX_ICON_CHARS;
  for (let start = 0; start < withIcons.length; start += ICONS_READ_AT_ONCE) {
    const group = withIcons.slice(start, start + ICONS_READ_AT_ONCE);
    // Together they may be too large; the others still get theirs.
    const images = await commit.read(group.flatMap(({ icons }) => icons)).catch(() => undefined);
    for (const { listing, icons } of group) {
      const iconUrl = icons.map(id => imageUrl(images?.get(id))).find(url => url !== undefined);
      if (!iconUrl || iconUrl.length > room) continue;
      room -= iconUrl.length;
      iconUrls.set(listing, iconUrl);
    }
  }
  return iconUrls;
}
