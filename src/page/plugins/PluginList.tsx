/*
 * Draws the head of the plugin catalog, with its search field, buttons and filters, and leaves the
 * matching and grouping of plugins to PluginSections. What it shows comes from state, while clicks
 * and keystrokes go to the store, whose next state comes back down as props. The query and the
 * filter are passed on deferred, which pays off only because PluginSections is memoised and the
 * listing object stays the same between keystrokes.
 */
import { useDeferredValue, useLayoutEffect, useMemo, useRef } from 'react';
import { Plus, RotateCw, Search } from 'lucide-react';
import { Button, IconButton } from '../kit/controls/Button.tsx';
import { Icon } from '../kit/controls/Icon.tsx';
import { TextField } from '../kit/controls/TextField.tsx';
import { PluginAlert } from './PluginAlert.tsx';
import { PluginSections } from './PluginSections.tsx';
import { PluginSkeleton } from './PluginSkeleton.tsx';
import { shownFilters } from './pluginSections.ts';
import type { PluginsPageState, PluginsPageStore } from './PluginsPageStore.ts';
import './PluginList.css';

interface PluginListProps {
  store: PluginsPageStore;
  state: PluginsPageState;
  /** Whoever comes to search types at once. */
  startsInSearch: boolean;
}

/**
 * One array for all renders while the plugins are still unset. A literal in its place would be new
 * each time and make the memos below compute again.
 */
const NO_PLUGINS: never[] = [];

export function PluginList({ store, state, startsInSearch }: PluginListProps) {
  const { query, filter, busy, error, status, marketplaces } = state;
  const plugins = state.plugins ?? NO_PLUGINS;
  // Keeps its identity until the plugins or marketplaces change. PluginSections compares its props
  // by reference, so a fresh object here would make it render for each letter, even before the
  // deferred query reaches it.
  const listing = useMemo(() => ({ plugins, marketplaces }), [plugins, marketplaces]);
  // Takes the whole listing and not the search result, so typing doesn't change which filters are
  // offered.
  const filters = useMemo(() => shownFilters(listing), [listing]);
  const searchRef = useRef<HTMLInputElement>(null);
  // Runs before the browser paints, so the field has the focus from the first frame. Selecting its
  // text lets the first key replace a query that the page was opened with.
  useLayoutEffect(() => {
    if (!startsInSearch) return;
    searchRef.current!.focus();
    searchRef.current!.select();
  }, [startsInSearch]);

  return (
    <>
      <header className="plugin-list-header">
        <h2>Plugins</h2>
        <p>Give the agent new skills and connect it to the tools you use.</p>
      </header>
      <div className="plugin-tools">
        <TextField
          ref={searchRef}
          icon={<Icon of={Search} />}
          aria-label="Search plugins"
          placeholder="Search plugins"
          value={query}
          onChange={event => store.search(event.target.value)}
        />
        <IconButton
          name="Reload the catalog"
          pending={busy === 'refresh'}
          onClick={() => void store.refresh()}
        >
          <Icon of={RotateCw} />
        </IconButton>
        <Button title="Add a marketplace from GitHub" onClick={store.openAddDialog}>
          <Icon of={Plus} />
          Add
        </Button>
      </div>
      <div className="plugin-filters" role="group" aria-label="Show">
        {filters.map(each => (
          <button
            key={each.filter}
            type="button"
            aria-pressed={each.filter === filter}
            onClick={() => store.choose(each.filter)}
          >
            {each.label}
          </button>
        ))}
      </div>
      {error && (
        <div className="plugin-list-error">
          <PluginAlert>{error}</PluginAlert>
        </div>
      )}
      {status === 'unavailable' && (
        <PluginAlert onTryAgain={() => void store.refresh()} disabled={busy === 'refresh'}>
          Couldn't load the plugin list.
        </PluginAlert>
      )}
      <PluginSections
        store={store}
        listing={listing}
        latestMarketplace={state.latestMarketplace}
        installedInPlace={state.installedInPlace}
        shownCounts={state.shownCounts}
        busy={busy}
        tellsWhenEmpty={status === 'ready' && !error}
        // A letter is seen at once; what it finds may come a moment later.
        query={useDeferredValue(query)}
        filter={useDeferredValue(filter)}
      />
      {status === 'loading' && <PluginSkeleton />}
    </>
  );
}
