import { marketplaceRepo } from '../../../protocol/settings/marketplaceRepo.ts';
import { isObject } from '../../../protocol/values/values.ts';
import { CommunityPluginError } from '../download/communityPluginError.ts';
import {
  cleaned,
  communityId,
  person,
  relativePath,
  shownTexts,
  website,
  type ListingText,
} from '../listingTexts.ts';

const MAX_PLUGINS = 5000;
const NOT_FOUND = 'Its files can’t be found in this marketplace.';
const NOT_ON_GITHUB = 'It isn’t on GitHub, so Orvanteel can’t install it.';
const INVALID_VERSION = 'The version it points to isn’t valid.';
/** The review reads these itself, so an entry need not say them as well. */
const KNOWN_FIELDS = [
  'name',
  'source',
  'displayName',
  'description',
  'author',
  'homepage',
  'repository',
  'keywords',
  'tags',
  'category',
  'icon',
];

/** Where a plugin's files are. */
export interface CommunitySource {
  /** Not always that of the marketplace. */
  repo: string;
  /** The plugin's folder; "" for the whole repository. */
  path: string;
  /** A branch or tag. */
  ref?: string;
  /** A commit. */
  sha?: string;
}

export interface MarketplaceListing extends ListingText {
  id: string;
  /** Its name in the marketplace. */
  plugin: string;
  source?: CommunitySource;
  /** Why there is no source. */
  unsupported?: string;
  /** The source stands in the Codex list. */
  codex?: true;
  /** The marketplace has a Codex list, which leaves this plugin out. */
  unlisted?: true;
  /** What the lists say about the plugin's parts. */
  declared: Record<string, any>;
  preview?: ListingText & { iconUrl?: string };
}

export interface SavedMarketplace {
  version: 1;
  repo: string;
  name: string;
  title?: string;
  commit: string;
  plugins: MarketplaceListing[];
}

interface MarketplaceList {
  file: Record<string, any>;
  entries: Map<string, Record<string, any>>;
}

/** Joins the lists that a marketplace may have for two other tools. */
export function parseMarketplace(
  codexFile: Record<string, any> | undefined,
  claudeFile: Record<string, any> | undefined,
  repo: string,
  commit: string,
): SavedMarketplace {
  const codexList = readList(codexFile);
  const claudeList = readList(claudeFile);
  const mainList = claudeList ?? codexList;
  if (!mainList) throw new CommunityPluginError('This repository’s marketplace file isn’t valid.');
  const metadata = claudeList?.file.metadata;
  const pluginRoot = (isObject(metadata) && relativePath(metadata.pluginRoot)) || '';
  const title = cleaned(shownTexts(codexList?.file ?? {}).displayName, 80);

  const readEntry = (plugin: string): MarketplaceListing => {
    const codex = codexList?.entries.get(plugin);
    const claude = claudeList?.entries.get(plugin);
    const shown = { ...claude, ...codex };
    const codexSource = codex && pluginSource(codex.source, repo, commit, '');
    const claudeSource = claude && pluginSource(claude.source, repo, commit, pluginRoot);
    const source = [codexSource, claudeSource].find(isObject) as CommunitySource | undefined;
    const site = website(shown.homepage);
    return {
      id: communityId(repo, plugin),
      plugin,
      name: cleaned(shown.displayName, 80) || plugin,
      publisher: person(shown.author) || person(mainList.file.owner),
      description: cleaned(shown.description, 600),
      ...(site && { website: site }),
      ...(source ? { source } : { unsupported: String(codexSource ?? claudeSource) }),
      ...(isObject(codexSource) && { codex: true }),
      ...(codexList?.entries.size && !codex && { unlisted: true }),
      declared: declaredBy(
        // What an entry says holds for the folder that it names, and not for another one.
        [
          { entry: claude, applies: !source || isSameFolder(claudeSource, source) },
          { entry: codex, applies: !source || isSameFolder(codexSource, source) },
        ],
      ),
    };
  };
  const names = new Set([...(codexList?.entries.keys() ?? []), ...(claudeList?.entries.keys() ?? [])]);
  return {
    version: 1,
    repo,
    name: mainList.file.name,
    ...(title && { title }),
    commit,
    plugins: [...names].map(readEntry),
  };
}

/** Nothing for what is no list of plugins. */
function readList(file: Record<string, any> | undefined): MarketplaceList | undefined {
  if (!file || !isPluginName(file.name) || !Array.isArray(file.plugins)) return undefined;
  if (file.plugins.length > MAX_PLUGINS) {
    throw new CommunityPluginError('This marketplace lists too many plugins.');
  }
  const entries = new Map<string, Record<string, any>>();
  for (const entry of file.plugins) {
    if (!isObject(entry) || !isPluginName(entry.name) || entries.has(entry.name)) continue;
    if (isObject(entry.policy) && entry.policy.installation === 'NOT_AVAILABLE') continue;
    entries.set(entry.name, entry);
  }
  return { file, entries };
}

function isPluginName(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z\d][\w.-]{0,99}$/i.test(value);
}

/** Or the reason why the files can't be had. */
function pluginSource(
  source: unknown,
  repo: string,
  commit: string,
  pluginRoot: string,
): CommunitySource | string {
  if (typeof source === 'string') {
    const path = relativePath(source);
    if (path === undefined) return NOT_FOUND;
    const isBelowRoot = pluginRoot !== '' && !source.startsWith('.') && !source.includes('/');
    return { repo, path: isBelowRoot ? relativePath(`${pluginRoot}/${path}`)! : path, sha: commit };
  }
  if (!isObject(source)) return NOT_FOUND;
  if (source.source === 'local') {
    const path = relativePath(source.path);
    return path === undefined ? NOT_FOUND : { repo, path, sha: commit };
  }
  if (!['github', 'url', 'git-subdir'].includes(source.source)) return NOT_ON_GITHUB;
  const ownRepo = marketplaceRepo(source.source === 'github' ? source.repo : source.url);
  if (!ownRepo) return NOT_ON_GITHUB;
  const hasPath = source.source === 'git-subdir' || source.path != null;
  const path = hasPath ? relativePath(source.path) : '';
  if (path === undefined) return NOT_FOUND;
  const ref = source.ref ?? undefined;
  const sha = source.sha ?? undefined;
  if ((sha !== undefined && !isCommitId(sha)) || (ref !== undefined && !isRef(ref))) return INVALID_VERSION;
  return { repo: ownRepo, path, ...(ref && { ref }), ...(sha && { sha }) };
}

function isCommitId(value: unknown) {
  return typeof value === 'string' && /^[0-9a-f]{40}$/.test(value);
}

function isRef(value: unknown) {
  return typeof value === 'string' && /^\w[\w./-]{0,200}$/.test(value) && !value.includes('..');
}

function isSameFolder(source: CommunitySource | string | undefined, chosen: CommunitySource) {
  if (!isObject(source)) return false;
  const folderOf = ({ repo, path }: CommunitySource) => `${repo.toLowerCase()}/${path}`;
  return folderOf(source as CommunitySource) === folderOf(chosen);
}

/** The later entry wins, but hooks of either count: nobody may lose a safety check because lists differ. */
function declaredBy(entries: { entry: Record<string, any> | undefined; applies: boolean }[]) {
  const declared = Object.assign({}, ...entries.map(({ entry, applies }) => (applies ? entry : {})));
  const hooks = entries.flatMap(({ entry }) => asList(entry?.hooks));
  for (const field of [...KNOWN_FIELDS, 'hooks']) delete declared[field];
  return hooks.length > 0 ? { ...declared, hooks } : declared;
}

export function asList(value: unknown): unknown[] {
  if (value == null) return [];
  return Array.isArray(value) ? value : [value];
}
