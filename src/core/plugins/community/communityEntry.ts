import { marketplaceRepo } from '../../../protocol/settings/marketplaceRepo.ts';
import { isFilledText, isObject } from '../../../protocol/values/values.ts';
import { communityServerUrl } from './communityServers.ts';
import { gitHubOrigin } from '../download/isolatedGit.ts';
import { communityId, relativePath, website } from '../listingTexts.ts';

/** What a review has found. It is what the user agrees to, and stays beside the plugin once that is installed. */
export interface CommunityEntry {
  id: string;
  name: string;
  publisher: string;
  description: string;
  version: string;
  /** The repository's address. */
  source: string;
  revision: string;
  /** Git's name for the content of the plugin's folder. */
  tree: string;
  /** None: they are among the items. */
  skills: [];
  /** Addresses by server key. */
  servers: Record<string, string>;
  channel: 'community';
  links?: { website: string };
  community: {
    marketplace: string;
    /** Its name there. */
    plugin: string;
    path: string;
    /** Skills, then commands. */
    items: CommunityItem[];
    /** What of the plugin will not work. */
    leftOut: string[];
    license?: string;
    about?: string;
    icon?: string;
  };
}

export interface CommunityItem {
  name: string;
  file: string;
  description: string;
  command?: true;
  /** Not for the user's menus. */
  agentOnly?: true;
  /** Not for the agent. */
  menuOnly?: true;
}

const FIELDS = [
  'id',
  'name',
  'publisher',
  'version',
  'description',
  'source',
  'revision',
  'tree',
  'skills',
  'servers',
  'channel',
  'links',
  'community',
];

/** For what is read back from the disk. */
export function validCommunityEntry(value: unknown): value is CommunityEntry {
  if (!isObject(value) || !Object.keys(value).every(key => FIELDS.includes(key))) return false;
  const { name, publisher, version, description, revision, tree, source, skills, links } = value;
  return (
    value.channel === 'community' &&
    [name, publisher, version, description].every(isFilledText) &&
    [revision, tree].every(id => typeof id === 'string' && /^[0-9a-f]{40}$/.test(id)) &&
    repoOfSource(source) !== undefined &&
    Array.isArray(skills) &&
    skills.length === 0 &&
    areServers(value.servers) &&
    (links === undefined || areLinks(links)) &&
    isReviewed(value.community, value.id)
  );
}

/** The repository in its address, or nothing when that isn't one as we write it. */
export function repoOfSource(source: unknown): string | undefined {
  const start = `${gitHubOrigin()}/`;
  if (typeof source !== 'string' || !source.startsWith(start)) return undefined;
  const repo = source.slice(start.length);
  return marketplaceRepo(repo) === repo ? repo : undefined;
}

function areServers(value: unknown) {
  return (
    isObject(value) &&
    Object.entries(value).every(
      ([key, url]) => /^[a-z0-9][a-z0-9-]*$/.test(key) && isUnchangedBy(communityServerUrl, url),
    )
  );
}

function areLinks(value: unknown) {
  if (!isObject(value) || Object.keys(value).some(key => key !== 'website')) return false;
  return value.website === undefined || isUnchangedBy(website, value.website);
}

function isReviewed(value: unknown, id: unknown) {
  if (!isObject(value)) return false;
  const { marketplace, plugin, path, items, leftOut, about, icon } = value;
  return (
    isUnchangedBy(marketplaceRepo, marketplace) &&
    typeof plugin === 'string' &&
    id === communityId(marketplace, plugin) &&
    isUnchangedBy(relativePath, path) &&
    (about === undefined || typeof about === 'string') &&
    (icon === undefined || isFile(icon)) &&
    Array.isArray(leftOut) &&
    leftOut.every(text => typeof text === 'string') &&
    Array.isArray(items) &&
    items.every(
      item =>
        isObject(item) &&
        typeof item.name === 'string' &&
        typeof item.description === 'string' &&
        isFile(item.file),
    )
  );
}

function isFile(path: unknown) {
  return path !== '' && isUnchangedBy(relativePath, path);
}

function isUnchangedBy(normalize: (value: unknown) => string | undefined, value: unknown) {
  return typeof value === 'string' && normalize(value) === value;
}
