/*
 * Follows a slash through its stages: finding it before the caret, building and flattening the
 * menu, picking the item for Enter, and reading a sent message as an action. Items are compared by
 * the part of their key behind the colon.
 */
import { expect, test } from 'vitest';
import {
  buildSlashMenuGroups,
  findInlineSlashTrigger,
  findTypedItem,
  flattenSlashItems,
  parseSlashAction,
} from './slashItems.ts';
import { BUILTIN_SLASH_ACTIONS, PLUGINS_SLASH_ACTION } from '../../state/data/slashActions.ts';

/**
 * The plugins action gets its own rule for lines here, so text of several lines runs it only when
 * it begins with "install".
 */
const actions = [
  ...BUILTIN_SLASH_ACTIONS,
  { ...PLUGINS_SLASH_ACTION, takesLines: (text: string) => text.startsWith('install') },
];

test.each([
  ['', ['summarize', 'plugins', 'fix-it', 'r1', 'r2', 'r3']],
  ['SUM', ['summarize']],
  ['conv', ['summarize']],
  ['it', ['fix-it']],
  ['rev', ['r1', 'r2', 'r3']],
])('the menu for "%s"', (query, expected) => {
  // All three share name and slug, so only source and folder can tell them apart.
  const skill = { name: 'review', slug: 'review', scope: 'user', source: 'agents', bytes: 1 } as const;
  const groups = buildSlashMenuGroups({
    query,
    includeActions: true,
    actions,
    commands: [{ name: 'Mend it', slug: 'fix-it', scope: 'project' }],
    skills: [
      { ...skill, id: 'r1', directory: '/a/x/review' },
      { ...skill, id: 'r2', directory: 'C:\\b\\x\\review' },
      { ...skill, id: 'r3', directory: '/a/x/review', source: 'orvanteel' },
    ],
  });
  const items = flattenSlashItems(groups);
  expect(items.map(({ key }) => key.split(':')[1])).toEqual(expected);
  if (query === 'rev') {
    // The first two look alike until three path parts are taken: "x/review" is still the same,
    // "a/x/review" and "b/x/review" differ. The third has a source without a label, falls back to
    // its scope and needs no path.
    expect(items.map(({ meta }) => meta)).toEqual(['Agents · a/x/review', 'Agents · b/x/review', 'User']);
  }
});

test.each([
  ['', 'summarize'],
  ['commit', 'commit'],
  ['com', 'commit-push-pr'],
  // Only a part of a name: the message may as well speak of a route.
  ['push', undefined],
])('Enter takes for "/%s"', (query, expected) => {
  // The longer name stands first, so "commit" has to win by being exact, while "com" takes the
  // first that begins with it.
  const commands = ['commit-push-pr', 'commit'].map(slug => ({ name: slug, slug, scope: 'user' as const }));
  const items = flattenSlashItems(
    buildSlashMenuGroups({ query, includeActions: true, actions, commands, skills: [] }),
  );
  // "push" is still in the menu, but no name begins with it; the index is then -1 and the item
  // undefined.
  expect(items[findTypedItem(items, query)]?.key.split(':')[1]).toBe(expected);
});

test.each([
  ['please /Fi', 'fi'],
  ['/', ''],
  ['bitte /Über', 'über'],
  ['a/fi', null],
  ['/fix now', null],
  ['```\nls /', null],
  ['`a` and `b /', null],
  ['`a` and ```\n/', null],
  ['`\n/x', 'x'],
])('a slash being typed in %j', (before, query) => {
  // The same text is passed twice, as if there were no chip. An empty query stays distinct from
  // null, which means no trigger.
  expect(findInlineSlashTrigger(before, before)?.query ?? null).toBe(query);
});

test('the slash of a chip opens no menu', () => {
  // The typed part is empty because "/fix" belongs to the chip, so it can't end with that word.
  expect(findInlineSlashTrigger('run /fix', '')).toBeNull();
});

test.each([
  [' /Summary ', [], 'summarize:'],
  ['/summarize please', [], null],
  ['/plugin  add   this', [], 'plugins:add this'],
  ['/plugins add', ['plugins'], null],
  ['/plugins install a\ninstall b', [], 'plugins:install a\ninstall b'],
  ['/plugins look\nhere', [], null],
  ['/unknown', [], null],
])('the message %j runs an action or none', (message, commandSlugs, expected) => {
  // Blanks shrink to one in a single line, while line breaks are kept. The user's own "plugins"
  // command takes precedence over the action.
  const parsed = parseSlashAction(message, actions, commandSlugs);
  expect(parsed && `${parsed.action.id}:${parsed.text}`).toBe(expected);
});
