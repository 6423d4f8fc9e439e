/*
 * Runs pluginSections and shownFilters on one small listing and compares titles, plugin ids and
 * chip labels. The listing mixes plugins with and without a category, installed ones, an unlisted
 * one and two marketplaces, one of them empty.
 */
import { expect, test } from 'vitest';
import type { PluginListingRow } from '../../protocol/settings/plugins.ts';
import { pluginSections, shownFilters, type PluginFilter } from './pluginSections.ts';

/**
 * The id serves as the name too, so a search for "dep" finds deploy. The cast allows rows that
 * carry only what the sections read.
 */
const plugin = (id: string, fields: Partial<PluginListingRow> = {}) =>
  ({ id, name: id, description: '', publisher: '', servers: {}, ...fields }) as PluginListingRow;
const fromAcme = (id: string, community: object = {}, fields: Partial<PluginListingRow> = {}) =>
  plugin(id, { ...fields, community: { marketplace: 'acme/tools', plugin: id, ...community } });

const listing = {
  plugins: [
    plugin('loose'),
    plugin('tracker', { category: 'Work', installed: true }),
    plugin('mail', { category: 'Work' }),
    plugin('linter', { category: 'Code' }),
    fromAcme('deploy'),
    fromAcme('gone', { unlisted: true }),
    fromAcme('ship', {}, { installed: true }),
  ],
  marketplaces: [
    { repo: 'quiet/shelf', name: 'shelf' },
    { repo: 'acme/tools', name: 'acme', title: 'Acme Tools' },
  ],
};

// Acme Tools is saved second but comes first as the latest marketplace. The empty shelf shows
// without a search and goes with one. " ACME T " is trimmed and lowered to "acme t", which only
// the title "Acme Tools" contains.
test.each<[PluginFilter, string, Record<string, string[]>]>([
  [
    'all',
    '',
    {
      Installed: ['tracker', 'ship'],
      Work: ['mail'],
      Code: ['linter'],
      'More plugins': ['loose'],
      Community: ['deploy'],
    },
  ],
  ['installed', '', { Installed: ['tracker', 'ship'] }],
  ['category:Work', '', { Work: ['tracker', 'mail'] }],
  ['community', '', { 'Acme Tools': ['deploy', 'ship'], shelf: [] }],
  ['community', 'dep', { 'Acme Tools': ['deploy'] }],
  // By the name of its marketplace.
  ['all', ' ACME T ', { Installed: ['ship'], Community: ['deploy'] }],
  ['all', 'gone', {}],
])('filter %j with the search %j shows %j', (filter, query, expected) => {
  // Empty, so each installed plugin counts as moved to the Installed section.
  const installedInPlace = new Set<string>();
  const wanted = { filter, query, latestMarketplace: 'acme/tools', installedInPlace };
  const sections = pluginSections(listing, wanted);
  expect(
    Object.fromEntries(sections.map(({ title, plugins }) => [title, plugins.map(({ id }) => id)])),
  ).toEqual(expected);
  // toEqual ignores the order of an object's keys, so the order of the sections needs a check of
  // its own.
  expect(sections.map(({ title }) => title)).toEqual(Object.keys(expected));
});

test('a single category is nothing to choose from', () => {
  const labels = (plugins: PluginListingRow[], marketplaces = listing.marketplaces) =>
    shownFilters({ plugins, marketplaces }).map(({ label }) => label);
  expect(labels(listing.plugins)).toEqual(['All', 'Installed', 'Work', 'Code', 'More plugins', 'Community']);
  expect(labels([plugin('mail', { category: 'Work' })], [])).toEqual(['All', 'Installed']);
});
