import { useEffect, useLayoutEffect, useRef, useState, useSyncExternalStore, type ReactNode } from 'react';
import { say } from '../kit/text/say.ts';
import type { PluginPageRequest } from '../state/data/pluginCommands.ts';
import { AddMarketplaceDialog } from './AddMarketplaceDialog.tsx';
import { PluginDetail } from './PluginDetail.tsx';
import { PluginList } from './PluginList.tsx';
import { openPlugin, PluginsPageStore } from './PluginsPageStore.ts';
import './PluginsPage.css';

interface PluginsPageProps {
  /** Read once, when the page opens. */
  request?: PluginPageRequest | null;
}

/** Where plugins are found, read about, installed and connected. */
export function PluginsPage({ request = null }: PluginsPageProps) {
  const [store] = useState(() => new PluginsPageStore(orvanteelDesktop, request, say));
  const [startsInSearch] = useState(request !== null && 'search' in request);
  useEffect(() => store.start(), [store]);
  const state = useSyncExternalStore(store.subscribe, store.get);
  const open = openPlugin(state);
  const listRef = useFocusOfCards(open?.plugin.id);

  return (
    <>
      {/* It stays, so that whoever comes back from a plugin finds the list where they left it. */}
      <div ref={listRef} className="plugins-page" hidden={open !== undefined}>
        <div className="plugins-column">
          <PluginList store={store} state={state} startsInSearch={startsInSearch} />
        </div>
      </div>
      {open && (
        <DetailPane key={open.plugin.id}>
          <PluginDetail store={store} open={open} busy={state.busy} error={state.error} />
        </DetailPane>
      )}
      {state.adding && (
        <AddMarketplaceDialog
          key={state.addingNumber}
          repo={state.adding.repo}
          note={state.adding.note}
          onAdd={store.addMarketplace}
          onCancel={store.closeAddDialog}
        />
      )}
    </>
  );
}

/** Takes the focus from the card that opened it, so that the arrow keys scroll and Tab begins at its top. */
function DetailPane({ children }: { children: ReactNode }) {
  const paneRef = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => paneRef.current!.focus(), []);
  return (
    <div ref={paneRef} className="plugins-page" tabIndex={-1}>
      <div className="plugins-column">{children}</div>
    </div>
  );
}

/** Gives the focus back to the card of the plugin that was open. */
function useFocusOfCards(openId: string | undefined) {
  const listRef = useRef<HTMLDivElement>(null);
  const lastId = useRef(openId);
  useLayoutEffect(() => {
    const cards = listRef.current!.querySelectorAll<HTMLElement>('.plugin-card');
    const card =
      !openId && lastId.current && [...cards].find(({ dataset }) => dataset.plugin === lastId.current);
    if (card) card.querySelector('button')!.focus({ preventScroll: true });
    lastId.current = openId;
  }, [openId]);
  return listRef;
}
