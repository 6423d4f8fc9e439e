/*
 * Lists a plugin's details in a side column, leaving out those that are unknown. PluginFacts first
 * derives the destinations, the kinds of sign-in and the links, each without repeats or empty
 * entries, then passes them to Fact, which drops a line that has no content. The rows therefore
 * need no conditions of their own, except where an empty list has to be turned into false.
 */
import type { ReactNode } from 'react';
import type { PluginListingRow } from '../../protocol/settings/plugins.ts';
import { ExternalLink } from './ExternalLink.tsx';
import { Badge } from '../kit/controls/Badge.tsx';
import { marketplacePage, pluginServerNames, serverSignInLabel, urlHost } from './pluginTexts.ts';
import './PluginFacts.css';

/** What there is to know about a plugin beside what it does. */
export function PluginFacts({ plugin }: { plugin: PluginListingRow }) {
  const { publisher, servers, category, community, version, channel, license } = plugin;
  const names = pluginServerNames(plugin);
  // The set merges servers on the same host, which also keeps the texts unique as React keys.
  const hosts = new Set(Object.values(servers).map(urlHost));
  // A name without an entry in servers counts as running on this computer. With names a, b and c,
  // where servers holds a and b on one host, the destinations are that host and "A server on this
  // computer".
  const hasLocalServer = names.some(name => !Object.hasOwn(servers, name));
  const destinations = [...hosts, ...(hasLocalServer ? ['A server on this computer'] : [])];
  // Servers that sign in alike share one label, so two with the same label give it once.
  const signIns = [...new Set(names.map(name => serverSignInLabel(plugin, name)))];
  const links = moreLinks(plugin);
  return (
    <aside className="plugin-facts" aria-label="Details">
      <dl>
        <Fact label="Developer">{publisher}</Fact>
        <Fact label="Connects to">
          {destinations.length > 0 && destinations.map(text => <div key={text}>{text}</div>)}
        </Fact>
        <Fact label="Sign-in">{signIns.join(', ')}</Fact>
        <Fact label="Category">{category}</Fact>
        <Fact label="Marketplace">
          {community && (
            <ExternalLink url={marketplacePage(community.marketplace)}>{community.marketplace}</ExternalLink>
          )}
        </Fact>
        <Fact label="Version">
          {version && (
            <>
              {version} {channel === 'preview' && <Badge>Preview</Badge>}
            </>
          )}
        </Fact>
        <Fact label="License">{license}</Fact>
        <Fact label="More info">
          {links.length > 0 &&
            links.map(([label, url]) => (
              <div key={label}>
                <ExternalLink url={url}>{label}</ExternalLink>
              </div>
            ))}
        </Fact>
      </dl>
    </aside>
  );
}

/**
 * Renders nothing for undefined, false or an empty string. An empty array is truthy and would
 * leave a label without content, which is why the callers check the length first.
 */
function Fact({ label, children }: { label: string; children: ReactNode }) {
  return (
    children && (
      <div>
        <dt>{label}</dt>
        <dd>{children}</dd>
      </div>
    )
  );
}

function moreLinks({ links = {}, community, source }: PluginListingRow): [label: string, url: string][] {
  // For a plugin outside the community this is undefined, so it gets no source link. A community
  // plugin gets one unless its source is the marketplace page, which already has its own row.
  const isElsewhere = community && source !== marketplacePage(community.marketplace);
  const all: [string, string | undefined | false][] = [
    ['Website', links.website],
    ['Documentation', links.docs],
    ['Privacy policy', links.privacy],
    ['Terms', links.terms],
    ['Source code', isElsewhere && source],
  ];
  // Drops undefined, false and empty addresses in one go, and the type guard tells TypeScript that
  // the remaining ones are strings.
  return all.filter((each): each is [string, string] => Boolean(each[1]));
}
