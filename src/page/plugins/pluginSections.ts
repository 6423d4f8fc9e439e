/*
 * Sorts the plugin list into the titled sections that the page shows and tells which filter chips
 * it offers. Unlisted plugins are dropped first, then the search narrows the rest, and the filter
 * decides how what was found is divided. Nothing is stored here: the page's state passes in the
 * query, the filter and the plugins that keep their place, and the listing itself is left
 * unchanged.
 */
import type { PluginListingRow, PluginListSnapshot } from '../../protocol/settings/plugins.ts';
import { pluginCategories, pluginCategory } from './pluginTexts.ts';

export type PluginFilter = 'all' | 'installed' | 'community' | `category:${string}`;
export type Marketplace = PluginListSnapshot['marketplaces'][number];

export interface PluginSection {
  /**
   * The page's state counts by this key how many plugins a section shows, so it has to stay the
   * same from one call to the next.
   */
  key: string;
  title: string;
  /** Of which it is the section; only where the marketplaces are shown one by one. */
  marketplace?: Marketplace;
  plugins: PluginListingRow[];
  /** How many are shown before anybody asks for more. */
  firstCount: number;
}

export interface PluginListing {
  plugins: PluginListingRow[];
  marketplaces: Marketplace[];
}

interface Wanted {
  query: string;
  filter: PluginFilter;
  /** The repository of the marketplace that stands first. */
  latestMarketplace: string;
  /** The ids of installed plugins that haven't moved to the others yet. */
  installedInPlace: ReadonlySet<string>;
}

const PREVIEW_COUNT = 6;
export const PAGE_SIZE = 100;

/** A plugin can be known without being offered any more. */
function listedPlugins(plugins: PluginListingRow[]): PluginListingRow[] {
  return plugins.filter(({ community }) => !community?.unlisted);
}

/** The chips above the list; there is nothing to choose from a single category. */
export function shownFilters({
  plugins,
  marketplaces,
}: PluginListing): { filter: PluginFilter; label: string }[] {
  // The page store goes back to "all" when its filter is no longer among these, so a category that
  // loses its chip also loses its view.
  const categories = pluginCategories(listedPlugins(plugins));
  return [
    { filter: 'all', label: 'All' },
    { filter: 'installed', label: 'Installed' },
    ...(categories.length > 1 ? categories : []).map(
      category => ({ filter: `category:${category}`, label: category }) as const,
    ),
    ...(marketplaces.length > 0 ? [{ filter: 'community', label: 'Community' } as const] : []),
  ];
}

export function pluginSections(
  listing: PluginListing,
  { query, filter, latestMarketplace, installedInPlace }: Wanted,
): PluginSection[] {
  const { marketplaces } = listing;
  const wanted = query.trim().toLowerCase();
  const listed = listedPlugins(listing.plugins);
  const found = listed.filter(plugin => !wanted || searchText(plugin, marketplaces).includes(wanted));
  // Short previews are for views with several sections. With one marketplace, "community" starts
  // with up to 100 plugins; with two, each starts with 6. A search always gets the long count.
  const isPreview = !wanted && (filter === 'all' || (filter === 'community' && marketplaces.length > 1));
  const section = (key: string, title: string, plugins: PluginListingRow[]): PluginSection => ({
    key,
    title,
    plugins,
    firstCount: isPreview && key !== 'installed' ? PREVIEW_COUNT : PAGE_SIZE,
  });
  const inCategory = (category: string) => found.filter(plugin => pluginCategory(plugin) === category);
  // A plugin just installed from the list still counts as not installed here, so it keeps its
  // place. Under the filter "installed" it counts at once, or it would be missing there.
  const isAmongInstalled = ({ id, installed }: PluginListingRow) =>
    installed && (filter === 'installed' || !installedInPlace.has(id));
  const installed = section('installed', 'Installed', found.filter(isAmongInstalled));
  // The exact opposite of the installed section. Under "all", each plugin that was found therefore
  // stands in one section only, as community plugins have no category.
  const others = (plugins: PluginListingRow[]) => plugins.filter(plugin => !isAmongInstalled(plugin));

  if (filter === 'community') {
    // toSorted works on a copy and is stable: the latest marketplace moves to the front and the
    // others keep their order.
    return (
      marketplaces
        .toSorted((a, b) => Number(b.repo === latestMarketplace) - Number(a.repo === latestMarketplace))
        .map(marketplace => ({
          ...section(
            `marketplace:${marketplace.repo}`,
            marketplace.title || marketplace.name,
            found.filter(({ community }) => community?.marketplace === marketplace.repo),
          ),
          marketplace,
        }))
        // An empty one has to be seen too, or it couldn't be removed.
        .filter(({ plugins }) => plugins.length > 0 || !wanted)
    );
  }
  // For "all", categories come from the whole list and not from what was found, so a search can't
  // change their order. A single category, such as "category:Work", keeps its installed plugins,
  // and its key is the same as under "all".
  const sections =
    filter === 'all'
      ? [
          installed,
          ...pluginCategories(listed).map(category =>
            section(`category:${category}`, category, others(inCategory(category))),
          ),
          section('community', 'Community', others(found.filter(({ community }) => community))),
        ]
      : filter === 'installed'
        ? [installed]
        : [section(filter, filter.slice('category:'.length), inCategory(filter.slice('category:'.length)))];
  return sections.filter(({ plugins }) => plugins.length > 0);
}

/**
 * Fields are joined by blanks, so a query can run from the end of one into the next. A community
 * plugin is also found by the repository, title and name of its marketplace.
 */
function searchText(
  { name, publisher, description, category = '', community }: PluginListingRow,
  all: Marketplace[],
) {
  const texts = [name, publisher, description, category];
  const marketplace = community && all.find(({ repo }) => repo === community.marketplace);
  if (community) texts.push(community.marketplace, marketplace?.title ?? '', marketplace?.name ?? '');
  return texts.join(' ').toLowerCase();
}
