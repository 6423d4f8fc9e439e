/*
 * Turns the listing, query and filter into titled sections of plugin cards, or into a note with a
 * way out when nothing is left. The grouping is done by pluginSections; Section then cuts each
 * group to its shown count and offers the next batch, and a marketplace's section also gets a menu
 * to remove it. The shown counts are kept in the store under the section's key, not in the
 * component. Both showing more and removing move the focus by walking the DOM, so they depend on
 * the markup drawn here.
 */
import { memo, useId, useMemo, useRef } from 'react';
import { flushSync } from 'react-dom';
import { Blocks, Ellipsis, SearchX, Trash2 } from 'lucide-react';
import { Button, IconButton } from '../kit/controls/Button.tsx';
import { Icon } from '../kit/controls/Icon.tsx';
import { MenuItem, PopupMenu } from '../kit/overlays/PopupMenu.tsx';
import { PanelNote } from '../kit/controls/PanelNote.tsx';
import { useContextMenu } from '../kit/overlays/useContextMenu.ts';
import { PluginCard } from './PluginCard.tsx';
import {
  PAGE_SIZE,
  pluginSections,
  type Marketplace,
  type PluginFilter,
  type PluginListing,
  type PluginSection,
} from './pluginSections.ts';
import type { PluginsPageStore } from './PluginsPageStore.ts';
import './PluginSections.css';

interface PluginSectionsProps {
  store: PluginsPageStore;
  listing: PluginListing;
  latestMarketplace: string;
  installedInPlace: ReadonlySet<string>;
  query: string;
  filter: PluginFilter;
  shownCounts: Readonly<Record<string, number>>;
  /**
   * Empty while nothing runs, otherwise the id of the plugin being changed or a word such as
   * refresh. Section makes it self for the card with that id and other for the rest.
   */
  busy: string;
  /** The list is whole, so a search without a result means that there is none. */
  tellsWhenEmpty: boolean;
}

export const PluginSections = memo(function PluginSections(props: PluginSectionsProps) {
  const { store, listing, latestMarketplace, installedInPlace, query, filter, shownCounts, busy } = props;
  const sections = useMemo(
    () => pluginSections(listing, { query, filter, latestMarketplace, installedInPlace }),
    [listing, query, filter, latestMarketplace, installedInPlace],
  );
  // While the list is loading or has failed this gives false, which React draws as nothing, so an
  // empty page isn't taken for an empty catalog.
  if (sections.length === 0)
    return props.tellsWhenEmpty && <Nothing store={store} query={query.trim()} filter={filter} />;
  // A stored count can raise the number of cards above the section's firstCount but not lower it:
  // with a firstCount of 6, nothing stored gives 6 and a stored 30 gives 30.
  return sections.map(section => (
    <Section
      key={section.key}
      store={store}
      section={section}
      shownCount={Math.max(section.firstCount, shownCounts[section.key] ?? 0)}
      busy={busy}
    />
  ));
});

/**
 * The query is looked at before the filter, so an unmatched search under the installed filter
 * offers to clear the search. It arrives trimmed, so spaces alone count as no search.
 */
function Nothing({ store, query, filter }: Pick<PluginSectionsProps, 'store' | 'query' | 'filter'>) {
  const [text, wayOut, onClick] = query
    ? [`No plugins match “${query}”.`, 'Clear search', () => store.search('')]
    : filter === 'installed'
      ? ['No plugins installed yet.', 'Show all plugins', () => store.choose('all')]
      : ['No plugins available.', 'Add a marketplace', store.openAddDialog];
  return (
    <PanelNote className="plugin-nothing" icon={<Icon of={query ? SearchX : Blocks} size={24} />}>
      <p role="status">{text}</p>
      <Button onClick={onClick}>{wayOut}</Button>
    </PanelNote>
  );
}

interface SectionProps {
  store: PluginsPageStore;
  section: PluginSection;
  shownCount: number;
  busy: string;
}

function Section({ store, section, shownCount, busy }: SectionProps) {
  const { key, title, marketplace, plugins } = section;
  const cardsRef = useRef<HTMLUListElement>(null);
  const titleId = useId();
  // What is left, up to one page. If PAGE_SIZE were 24, 50 plugins with 20 shown would give 24,
  // and then, with 44 shown, 6. At zero or below there is no button.
  const moreCount = Math.min(plugins.length - shownCount, PAGE_SIZE);
  const showMore = () => {
    // Draws the new cards before the next line looks for them. Without flushSync the list could
    // still hold just the old ones.
    flushSync(() => store.showMore(key, shownCount + moreCount));
    // This shownCount is the one from before the click, so as an index it names the first new
    // card: with 20 shown, child 20 is the twenty-first. The button clicked may be gone after the
    // last batch, so the focus can't rely on it.
    cardsRef.current!.children[shownCount]!.querySelector('button')!.focus();
  };
  return (
    <section className="plugin-section" aria-labelledby={titleId}>
      <header>
        <h3 id={titleId}>{title}</h3>
        {marketplace && <MarketplaceEnd title={title} marketplace={marketplace} store={store} />}
      </header>
      {plugins.length === 0 && <p className="plugin-section-empty">This marketplace has no plugins.</p>}
      {plugins.length > 0 && (
        <ul ref={cardsRef} className="plugin-cards">
          {plugins.slice(0, shownCount).map(plugin => (
            <PluginCard
              key={plugin.id}
              plugin={plugin}
              busy={busy && (busy === plugin.id ? 'self' : 'other')}
              onOpen={store.open}
              onInstall={store.install}
            />
          ))}
        </ul>
      )}
      {moreCount > 0 && (
        <Button className="plugin-more" aria-label={`Show ${moreCount} more in ${title}`} onClick={showMore}>
          Show {moreCount} more
        </Button>
      )}
    </section>
  );
}

interface MarketplaceEndProps {
  title: string;
  marketplace: Marketplace;
  store: PluginsPageStore;
}

function MarketplaceEnd({ title, marketplace: { repo }, store }: MarketplaceEndProps) {
  const menu = useContextMenu();
  // The neighbour is looked up before the removal, since an element taken out of the document has
  // no siblings left to ask for.
  const remove = async (section: Element) => {
    // Above the first section stand the filters.
    const neighbour = section.nextElementSibling ?? section.previousElementSibling;
    await store.removeMarketplace(repo);
    // Waits a frame for React to take the section out. The focus falls to the body only if it was
    // lost with the section; if it is elsewhere by then, it stays there.
    requestAnimationFrame(() => {
      // Whoever works by keyboard goes on with the next.
      if (document.activeElement === document.body) neighbour?.querySelector('button')?.focus();
    });
  };
  return (
    <>
      <span className="plugin-section-repo">{repo}</span>
      <IconButton
        name={`${title} actions`}
        aria-haspopup="menu"
        aria-expanded={menu.state !== null}
        onClick={event => menu.open(event, undefined, 'element')}
      >
        <Icon of={Ellipsis} />
      </IconButton>
      {menu.state && (
        <PopupMenu {...menu.state} label="Marketplace actions" width={220} onDismiss={menu.close}>
          <MenuItem
            danger
            icon={<Icon of={Trash2} />}
            label="Remove marketplace"
            onClick={() => {
              // Found through the button that opened the menu, as that button stands in the
              // section's header.
              const section = menu.state!.trigger.closest('section')!;
              menu.close();
              void remove(section);
            }}
          />
        </PopupMenu>
      )}
    </>
  );
}
