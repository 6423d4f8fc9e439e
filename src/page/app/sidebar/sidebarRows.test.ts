/*
 * These table-driven tests pin down which conversations of a project are listed, in what order and
 * under which title, and how paging and the visibility of an empty project behave. One fixture
 * project holds a conversation for each rule, so a single list of expected ids shows what a filter
 * lets through and what it leaves out. The cases change only the part of the default filter that
 * they are about.
 */
import { expect, test } from 'vitest';
import type { RepositoryGroup } from '../../../protocol/settings/backend.ts';
import type { DesktopSessionSummary } from '../../../protocol/conversation/conversation.ts';
import { conversationDisplayTitle } from '../../../protocol/conversation/sidebarEntries.ts';
import { isBlockShown, pageOfRows, pinnedRows, rowsOfRepository, type SidebarFilter } from './sidebarRows.ts';

type Fields = Partial<DesktopSessionSummary>;

/**
 * The title defaults to the id, so a search for part of an id finds the conversation too. Fields
 * given by a case are spread last and win over the defaults.
 */
function conversation(id: string, fields: Fields = {}) {
  const at = '2026-01-01T00:00:00Z';
  const sent = { title: id, messageCount: 1, lastSubmittedAt: at, createdAt: at, updatedAt: at };
  return { id, ...sent, pinned: false, archived: false, ...fields } as DesktopSessionSummary;
}
/**
 * The explicit undefined matters: spread over the defaults, it takes the sending time away, where
 * a missing key would leave it in place.
 */
const unsent: Fields = { title: 'New Session', messageCount: 0, lastSubmittedAt: undefined };

const project = (name: string, sessions: DesktopSessionSummary[]) =>
  ({ id: name, name, sessions }) as RepositoryGroup;
const harbour = project('Harbour', [
  conversation('old', { lastSubmittedAt: undefined, updatedAt: '2026-01-02T00:00:00Z' }),
  conversation('Latest', { lastSubmittedAt: '2026-01-05T00:00:00Z' }),
  // What counts is when the user wrote, not when something changed.
  conversation('legacy', {
    lastSubmittedAt: undefined,
    legacyRecencyAt: '2026-01-03T00:00:00Z',
    updatedAt: '2026-01-09T00:00:00Z',
  }),
  conversation('pinned', { pinned: true }),
  conversation('archived', { archived: true }),
  conversation('archived and pinned', { archived: true, pinned: true, lastSubmittedAt: '2025-01-01' }),
  conversation('blank', { ...unsent, createdAt: '2026-01-01T10:00:00Z' }),
  conversation('draft', { ...unsent, draft: true, draftPreview: ' Fix the crane ' }),
]);

/**
 * An empty query is part of every name, so this filter finds all conversations and leaves the rest
 * to the view and to the open ids.
 */
const everything: SidebarFilter = { view: 'active', query: '', openIds: [] };

test.each<[string, Partial<SidebarFilter>, string[], string[]]>([
  ['new conversations only with a draft in them', {}, ['draft', 'Latest', 'legacy', 'old'], ['pinned']],
  [
    'an untouched one while the user is in it, the newest first',
    { openIds: [undefined, 'blank'] },
    ['blank', 'draft', 'Latest', 'legacy', 'old'],
    ['pinned'],
  ],
  ['archived ones by themselves', { view: 'archived' }, ['archived', 'archived and pinned'], []],
  ['what a search finds in titles', { query: 'crane' }, ['draft'], []],
  [
    'all of a project that a search finds',
    { query: 'harb' },
    ['draft', 'Latest', 'legacy', 'old'],
    ['pinned'],
  ],
])('lists %s', (_what, change, rows, pinned) => {
  // Both functions get the same filter, so each case also shows that a pinned conversation isn't
  // listed a second time among the rows of its project.
  const filter = { ...everything, ...change };
  expect(rowsOfRepository(harbour, filter).map(({ id }) => id)).toEqual(rows);
  expect(pinnedRows([harbour], filter).map(({ session }) => session.id)).toEqual(pinned);
});

test.each<[string, Fields, string]>([
  ['a draft is called by what it begins with', { ...unsent, draft: true, draftPreview: ' Hi ' }, 'Hi'],
  ['a draft of pictures has no words', { ...unsent, draft: true }, 'New chat'],
  ['once sent, a placeholder is a title', { title: 'General chat' }, 'General chat'],
  ['messages without a title', { title: ' ' }, 'New chat'],
])('%s', (_what, fields, title) => {
  expect(conversationDisplayTitle(conversation('', fields))).toBe(title);
});

test.each([
  [7, '', 7, 7],
  [14, '', 14, 2],
  [21, '', 16, 0],
  [7, 'a', 16, 0],
])(
  'of 16 rows with room for %i and the search "%s", %i are shown and %i more offered',
  (count, query, shown, more) => {
    const rows = Array.from({ length: 16 }, (_, index) => index);
    // With room for 14, two of the 16 rows are left, and the smaller of 7 and 2 is offered. Room
    // for 21 shows all 16 and offers none. A search ignores the room altogether.
    const page = pageOfRows(rows, count, { ...everything, query });
    expect([page.shown.length, page.more]).toEqual([shown, more]);
  },
);

test.each<[Partial<SidebarFilter>, boolean]>([
  [{}, true],
  [{ query: 'harb' }, true],
  [{ query: 'else' }, false],
  [{ view: 'archived', query: 'harb' }, false],
])('a project without rows under %o is shown: %s', (change, isShown) => {
  // The row count is 0 here, so only the name and the view can keep the project. "harb" is in
  // "harbour" and "else" is not; the archived view hides it even though the name matches.
  expect(isBlockShown(harbour, 0, { ...everything, ...change })).toBe(isShown);
});
