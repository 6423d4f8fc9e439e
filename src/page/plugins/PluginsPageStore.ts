import type { OrvanteelDesktop } from '../../protocol/bridge/desktopApi.ts';
import { marketplaceRepo } from '../../protocol/settings/marketplaceRepo.ts';
import type {
  PluginChange,
  PluginInspection,
  PluginListingRow,
  PluginListSnapshot,
} from '../../protocol/settings/plugins.ts';
import type { PluginPageRequest } from '../state/data/pluginCommands.ts';
import { Store } from '../state/store/store.ts';
import { findInstallTarget } from './installText.ts';
import { ipcErrorText, ipcSystemErrorText } from './ipcErrorText.ts';
import { shownFilters, type Marketplace, type PluginFilter } from './pluginSections.ts';

type Review = PluginInspection | { failed: string };

export interface PluginsPageState {
  /** Null until the first list has come. */
  plugins: PluginListingRow[] | null;
  marketplaces: Marketplace[];
  /** Of the list. */
  status: PluginListSnapshot['status'];
  /** The plugin shown in detail; empty for the list. */
  openId: string;
  query: string;
  filter: PluginFilter;
  /** The repository of the marketplace that stands first. */
  latestMarketplace: string;
  /** What was installed while the list was in view stays where it is, or the next press would meet another plugin. */
  installedInPlace: ReadonlySet<string>;
  /** How many plugins a section shows after somebody asked for more, by its key. */
  shownCounts: Readonly<Record<string, number>>;
  /** "refresh", or the id of the plugin that is being changed. One at a time. */
  busy: string;
  error: string;
  /** What a look into the packages of community plugins has shown, by plugin id. */
  reviews: Readonly<Record<string, Review>>;
  /** The dialog that adds a marketplace. Each opening is a new one. */
  adding: MarketplaceRequest | null;
  /** How often that dialog has been opened. */
  addingNumber: number;
}

interface MarketplaceRequest {
  /** What its field begins with. */
  repo: string;
  note?: string;
  /** A plugin to be shown once its marketplace is there. */
  install?: string;
}

/** What an added marketplace leads to; the dialog shows it only if it is still open. */
export interface AddedMarketplace {
  /** False for one that had been saved before. */
  added: boolean;
  show(): Promise<void>;
}

/** How a plugin is offered: the parts of its package are known once it has been reviewed. */
export interface OpenPlugin {
  plugin: PluginListingRow;
  isReviewing: boolean;
  /** Why it can't be installed. */
  blocked: string;
  /** Why it couldn't be reviewed. */
  failed: string;
}

type Desktop = Pick<
  OrvanteelDesktop,
  | 'listPlugins'
  | 'inspectPlugin'
  | 'changePlugin'
  | 'addPluginMarketplace'
  | 'removePluginMarketplace'
  | 'checkPluginCatalog'
  | 'onPluginCatalogChanged'
>;

interface RunningChange {
  plugin: PluginListingRow;
  action: PluginChange;
  /** What the user has seen of a plugin that is being installed. */
  reviewed?: PluginListingRow;
  end: Promise<void>;
}

/** It goes on when its page is left. The next page shows it, or the plugin would be offered as if nothing had happened. */
let runningChange: RunningChange | undefined;

const NONE: ReadonlySet<string> = new Set();

/** What the plugins page shows and does, from one opening to its end. */
export class PluginsPageStore extends Store<PluginsPageState> {
  readonly #desktop: Desktop;
  readonly #request: PluginPageRequest | null;
  readonly #say: (text: string) => void;
  #listRequests = 0;
  #lastAnswered = 0;
  /** The look into a package that is under way. */
  #reviewing: { id: string } | null = null;

  /** `say` tells screen readers. */
  constructor(desktop: Desktop, request: PluginPageRequest | null, say = (_text: string) => {}) {
    const query = request && 'search' in request ? request.search : '';
    super({
      plugins: null,
      marketplaces: [],
      status: 'loading',
      openId: '',
      query,
      filter: 'all',
      latestMarketplace: '',
      installedInPlace: NONE,
      shownCounts: {},
      busy: '',
      error: '',
      reviews: {},
      adding: null,
      addingNumber: 0,
    });
    this.#desktop = desktop;
    this.#request = request;
    this.#say = say;
  }

  /** Fills the page. Answers what ends it. */
  readonly start = () => {
    let hasEnded = false;
    const stopListening = this.#desktop.onPluginCatalogChanged(() => {
      this.#list().catch(ignoreForNow);
    });
    const load = async () => {
      const snapshot = await this.#list({ loading: true }).catch(ignoreForNow);
      if (snapshot && !hasEnded) this.#follow(this.#request, snapshot);
      await this.#desktop.checkPluginCatalog().catch(ignoreForNow);
      if (!hasEnded) await this.#listAtLast();
    };
    void load();
    if (runningChange) void this.#showUntilEnd(runningChange);
    return () => {
      hasEnded = true;
      stopListening();
    };
  };

  /** Looks for news of the catalogue and of all marketplaces. */
  readonly refresh = async () => {
    if (this.get().busy) return;
    this.set({ busy: 'refresh' });
    await this.#list({ loading: true }).catch(ignoreForNow);
    await this.#desktop.checkPluginCatalog(true).catch(ignoreForNow);
    this.#forgetReviews();
    await this.#listAtLast();
    this.set({ busy: '' });
  };

  readonly search = (query: string) => this.#show({ query });

  readonly choose = (filter: PluginFilter) => this.#show({ filter });

  readonly showMore = (sectionKey: string, count: number) =>
    this.set({ shownCounts: { ...this.get().shownCounts, [sectionKey]: count } });

  readonly open = (id: string) => {
    this.#show({ openId: id, error: '' });
    this.#reviewOpenPlugin();
  };

  readonly close = () => this.open('');

  readonly reviewAgain = (id: string) => this.#forgetReviews(id);

  readonly change = async (plugin: PluginListingRow, action: PluginChange) => {
    if (this.get().busy) return;
    const { id, fingerprint } = plugin;
    const review = this.get().reviews[id];
    const reviewed = review && 'plugin' in review ? review.plugin : undefined;
    const end = this.#desktop.changePlugin(id, action, reviewed ? reviewed.fingerprint : fingerprint);
    const change = (runningChange = { plugin, action, reviewed, end });
    await this.#showUntilEnd(change);
    if (runningChange === change) runningChange = undefined;
  };

  readonly install = async (plugin: PluginListingRow) => {
    await this.change(plugin, 'install');
    const isInstalled = this.get().plugins?.some(({ id, installed }) => id === plugin.id && installed);
    if (isInstalled) this.#say(`${plugin.name} is installed.`);
  };

  readonly openAddDialog = () => this.#askForMarketplace({ repo: '' });

  readonly closeAddDialog = () => this.set({ adding: null });

  readonly addMarketplace = async (repoToAdd: string): Promise<AddedMarketplace> => {
    const install = this.get().adding?.install;
    const { repo, added } = await this.#desktop.addPluginMarketplace(repoToAdd);
    this.#forgetReviews();
    return {
      added,
      show: async () => {
        const snapshot = await this.#list();
        this.#show({ adding: null, error: '', query: '' });
        if (install) this.#showInstallTarget(install, snapshot);
        else this.#showMarketplace(repo);
      },
    };
  };

  readonly removeMarketplace = async (repo: string) => {
    this.set({ error: '' });
    try {
      await this.#desktop.removePluginMarketplace(repo);
    } catch {
      this.set({ error: 'Could not remove this marketplace.' });
      return;
    }
    await this.#listAtLast();
  };

  /** Something else than until now, so that every plugin may take its place. */
  #show(view: Partial<PluginsPageState>) {
    this.set({ ...view, installedInPlace: NONE });
  }

  async #showUntilEnd({ plugin: { id, community }, action, reviewed, end }: RunningChange) {
    this.set({ busy: id, error: '' });
    try {
      await end;
      try {
        await this.#list();
      } catch {
        // The plugin has been changed all the same.
        this.#showChange(id, action, reviewed);
        this.set({ status: 'unavailable' });
      }
      if (community) this.#forgetReviews(id);
    } catch (error) {
      const isOutdated = error instanceof Error && error.message.includes('Plugin changed.');
      if (isOutdated) this.#forgetReviews(id);
      // What has failed may have changed the plugin all the same.
      await this.#listAtLast();
      this.set({
        error: isOutdated
          ? 'This plugin changed. Review it again before installing.'
          : changeError(error, action, community !== undefined),
      });
    }
    this.set({ busy: '' });
  }

  /** Only the answer to the latest call is shown. */
  async #list({ loading = false } = {}): Promise<PluginListSnapshot> {
    const number = ++this.#listRequests;
    const snapshot = await this.#desktop.listPlugins();
    if (number !== this.#listRequests) return snapshot;
    this.#lastAnswered = number;
    const { rows: plugins, marketplaces } = snapshot;
    const { filter, openId } = this.get();
    const isOffered = shownFilters({ plugins, marketplaces }).some(each => each.filter === filter);
    this.set({
      ...this.#withPlugins(plugins),
      marketplaces,
      status: loading && snapshot.status !== 'ready' ? 'loading' : snapshot.status,
      filter: isOffered ? filter : 'all',
      // Should it come back, it must not open by itself.
      openId: plugins.some(({ id }) => id === openId) ? openId : '',
    });
    this.#reviewOpenPlugin();
    return snapshot;
  }

  /** For the list after which nothing else is tried. */
  async #listAtLast() {
    const number = this.#listRequests + 1;
    try {
      await this.#list();
    } catch {
      if (this.#lastAnswered < number) this.set({ status: 'unavailable' });
    }
  }

  #follow(request: PluginPageRequest | null, snapshot: PluginListSnapshot) {
    if (!request || 'search' in request) return;
    const { add, install } = request;
    const wanted = marketplaceRepo(add)?.toLowerCase();
    const saved = snapshot.marketplaces.find(({ repo }) => repo.toLowerCase() === wanted);
    if (add && !saved) this.#askForMarketplace({ repo: add, install });
    else if (install) this.#showInstallTarget(install, snapshot);
    else if (saved) this.#showMarketplace(saved.repo);
  }

  #showInstallTarget(install: string, snapshot: PluginListSnapshot) {
    const target = findInstallTarget(install, snapshot);
    if (target.kind === 'plugin') this.open(target.id);
    else if (target.kind === 'search')
      this.#show({ openId: '', filter: 'all', query: target.query, error: target.error });
    else this.#askForMarketplace({ repo: target.repo, note: target.note, install });
  }

  #askForMarketplace(adding: MarketplaceRequest) {
    this.set({ adding, addingNumber: this.get().addingNumber + 1 });
  }

  #showMarketplace(repo: string) {
    this.#show({ openId: '', filter: 'community', latestMarketplace: repo });
  }

  /** For when no list tells of it. */
  #showChange(id: string, action: PluginChange, reviewed: PluginListingRow | undefined) {
    const plugins = this.get().plugins?.map(plugin =>
      plugin.id === id
        ? {
            ...(action === 'install' && reviewed ? reviewed : plugin),
            installed: action !== 'remove',
            enabled: action === 'install' || action === 'enable',
          }
        : plugin,
    );
    if (plugins) this.set(this.#withPlugins(plugins));
  }

  #withPlugins(plugins: PluginListingRow[]) {
    const { plugins: before, openId, installedInPlace } = this.get();
    const wasOffered = (id: string) => before?.some(each => each.id === id && !each.installed);
    const installed = plugins.filter(each => each.installed && wasOffered(each.id)).map(({ id }) => id);
    if (openId || installed.length === 0) return { plugins };
    return { plugins, installedInPlace: new Set([...installedInPlace, ...installed]) };
  }

  /** Of one plugin, or of all. What is open is reviewed anew. */
  #forgetReviews(id?: string) {
    const { reviews } = this.get();
    const isOther = ([otherId]: [string, Review]) => id !== undefined && otherId !== id;
    this.set({ reviews: Object.fromEntries(Object.entries(reviews).filter(isOther)) });
    if (id === undefined || this.#reviewing?.id === id) this.#reviewing = null;
    this.#reviewOpenPlugin();
  }

  #reviewOpenPlugin() {
    const open = openPlugin(this.get());
    if (!open?.isReviewing) this.#reviewing = null;
    else if (this.#reviewing?.id !== open.plugin.id) void this.#review(open.plugin.id);
  }

  async #review(id: string) {
    const reviewing = (this.#reviewing = { id });
    let review: Review;
    try {
      review = await this.#desktop.inspectPlugin(id);
    } catch (error) {
      review = { failed: ipcErrorText(error) || 'This plugin could not be read.' };
    }
    if (this.#reviewing !== reviewing) return;
    this.#reviewing = null;
    this.set({ reviews: { ...this.get().reviews, [id]: review } });
  }
}

/** Nothing when the list is shown, also because the plugin has left it. */
export function openPlugin({ plugins, openId, reviews }: PluginsPageState): OpenPlugin | undefined {
  const plugin = plugins?.find(({ id }) => id === openId);
  if (!plugin) return undefined;
  const { unread, unsupported = '' } = plugin.community ?? {};
  const review = unread && !unsupported ? reviews[openId] : undefined;
  return {
    plugin: review && 'plugin' in review ? review.plugin : plugin,
    isReviewing: Boolean(unread && !unsupported && !review),
    blocked: unsupported || (review && 'blocked' in review ? review.blocked : ''),
    failed: review && 'failed' in review ? review.failed : '',
  };
}

/** What is shown stays; a later list tells whether anything is wrong. */
function ignoreForNow() {}

function changeError(error: unknown, action: PluginChange, isCommunity: boolean) {
  const systemText = ipcSystemErrorText(error);
  if (action !== 'install') return systemText || 'Could not update this plugin.';
  return (
    systemText ||
    (isCommunity && ipcErrorText(error)) ||
    'Install failed. Check that Git is available and GitHub is reachable, then try again.'
  );
}
