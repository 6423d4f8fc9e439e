import { createHash } from 'node:crypto';
import { cutText, isObject, parseJsonObject } from '../../protocol/values/values.ts';

// How texts are read that strangers wrote into marketplaces and plugins.

export const codexManifest = '.codex-plugin/plugin.json';
export const claudeManifest = '.claude-plugin/plugin.json';
/** Plugins of the default catalogue never have such an id. */
export const communityIdPrefix = 'community.';

export interface ListingText {
  name: string;
  /** May be empty, and so may the description. */
  publisher: string;
  description: string;
  website?: string;
}

/** The same plugin name gives another id in every marketplace. */
export function communityId(repo: string, plugin: string): string {
  const readable = dashed(plugin).slice(0, 40).replace(/-$/, '') || 'plugin';
  const named = JSON.stringify([repo.toLowerCase(), plugin]);
  return `${communityIdPrefix}${readable}.${createHash('sha256').update(named).digest('hex').slice(0, 16)}`;
}

/** Lower-case letters and digits, with "-" for all that stands between them. */
export function dashed(name: string): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
}

/**
 * Signs that turn the direction of all that follows, so that a name could rewrite the sentence that it stands in, and
 * letters that only a model can see.
 */
const DECEPTIVE_SIGNS = /[\u202A-\u202E\u2066-\u2069\u{E0000}-\u{E007F}]/gu;

/** Text on one line; empty for anything but text. */
export function cleaned(value: unknown, length: number): string {
  if (typeof value !== 'string') return '';
  const text = value.replace(DECEPTIVE_SIGNS, '').replace(/[\s\0-\x1f\x7f]+/g, ' ');
  return cutText(text.trim(), length);
}

export function person(value: unknown): string {
  return cleaned(isObject(value) ? value.name : value, 80);
}

export function website(value: unknown): string | undefined {
  if (typeof value !== 'string' || !URL.canParse(value)) return undefined;
  const { protocol, username, password, href } = new URL(value);
  return protocol === 'https:' && !username && !password ? href : undefined;
}

/** A path inside a repository, "" for its root; nothing for one that leads elsewhere. */
export function relativePath(value: unknown): string | undefined {
  if (typeof value !== 'string' || /^\/|[\\\0-\x1f]/.test(value)) return undefined;
  const parts = value.split('/').filter(part => part !== '' && part !== '.');
  return parts.includes('..') ? undefined : parts.join('/');
}

export function jsonObjectIn(file: Buffer | string | undefined): Record<string, any> | undefined {
  return parseJsonObject(file?.toString().replace(/^\uFEFF/, ''));
}

/** Empty for a manifest that came along from another plugin. */
export function countedCodexManifest(
  { codex, plugin }: { codex?: true; plugin: string },
  manifest: Record<string, any>,
) {
  return codex || manifest.name === plugin ? manifest : {};
}

/** What the plugin says of itself, before what its marketplace says of it. */
export function withOwnText(
  listing: ListingText,
  codex: Record<string, any>,
  claude: Record<string, any>,
): ListingText {
  const shown = shownTexts(codex);
  const manifest = { ...claude, ...codex };
  const site = website(shown.websiteURL) ?? listing.website ?? website(manifest.homepage);
  return {
    name: cleaned(shown.displayName, 80) || listing.name,
    publisher: cleaned(shown.developerName, 80) || listing.publisher || person(manifest.author),
    description:
      cleaned(shown.shortDescription, 600) || listing.description || cleaned(manifest.description, 600),
    ...(site && { website: site }),
  };
}

/** What is shown where there is no text of its own. */
export function listingText({ name, publisher, description }: ListingText, repo: string) {
  return {
    name,
    publisher: publisher || repo.split('/')[0]!,
    description: description || 'No description.',
  };
}

export function iconPaths(codex: Record<string, any>): string[] {
  const { logo, composerIcon } = shownTexts(codex);
  const paths = new Set([logo, composerIcon].map(relativePath));
  return [...paths].flatMap(path => (path ? [path] : []));
}

export function shownTexts(codex: Record<string, any>): Record<string, any> {
  return isObject(codex.interface) ? codex.interface : {};
}
