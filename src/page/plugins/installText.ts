/*
 * Turns an install text into the next step: open a plugin, search the list, or ask for a
 * marketplace first. The text is split into plugin and marketplace, the marketplace is looked up
 * among the saved ones, and only then are the community rows matched. Names are compared without
 * regard to case.
 */
import type { PluginListSnapshot } from '../../protocol/settings/plugins.ts';

/** Marketplaces that instructions name without saying where they are. */
const repoByKnownName: ReadonlyMap<string, string> = new Map([
  ['claude-plugins-official', 'anthropics/claude-plugins-official'],
]);

/** What an install text, such as "deploy@acme", leads to. */
type InstallTarget =
  | { kind: 'plugin'; id: string }
  | { kind: 'search'; query: string; error: string }
  /** Its marketplace has to be added first. */
  | { kind: 'marketplace'; repo: string; note: string };

export function findInstallTarget(text: string, { rows, marketplaces }: PluginListSnapshot): InstallTarget {
  const at = text.lastIndexOf('@');
  const name = at > 0 ? text.slice(0, at) : text;
  const marketplaceName = at > 0 ? text.slice(at + 1) : '';
  const candidates = marketplaces.filter(marketplace => isSame(marketplace.name, marketplaceName));
  if (marketplaceName && candidates.length === 0) {
    return {
      kind: 'marketplace',
      repo: repoByKnownName.get(marketplaceName.toLowerCase()) ?? '',
      note: `${name} is in the “${marketplaceName}” marketplace. Add it first.`,
    };
  }
  const matches = rows.filter(
    ({ community }) =>
      community &&
      isSame(community.plugin, name) &&
      (!marketplaceName || candidates.some(({ repo }) => repo === community.marketplace)),
  );
  // Two saved marketplaces can share a name. Then even a single match leads to the search, since
  // the text doesn't say which of them was meant.
  if (matches.length === 1 && candidates.length < 2) return { kind: 'plugin', id: matches[0]!.id };
  const isMissing = marketplaceName !== '' && matches.length === 0;
  return {
    kind: 'search',
    query: name,
    error: isMissing ? `“${name}” isn’t in the marketplace “${marketplaceName}”.` : '',
  };
}

const isSame = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();
