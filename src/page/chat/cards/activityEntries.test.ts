/*
 * Checks how steps become labels, when a label gets a folder, and how a group is summed up. A
 * small factory fills in the fields that an item needs, so each table row states only what matters
 * to it.
 */
import { expect, test } from 'vitest';
import type { ActivityItem } from '../../rows/types.ts';
import { activitySummaryTitle, readActivity } from './activityEntries.ts';

/**
 * The empty label makes readActivity build one from the other fields, unless a row passes its own.
 */
const item = (kind: string, fields: Partial<ActivityItem> = {}): ActivityItem => ({
  kind,
  label: '',
  group: 'explore',
  streaming: false,
  ...fields,
});

// A given label wins over a built one, and an unknown kind leaves no entry at all, hence
// undefined.
test.each([
  ['list_dir', { target: 'src\\upload' }, 'Listed upload/'],
  ['read_file', { target: 'src/upload.ts' }, 'Read upload.ts'],
  ['grep', {}, 'Searched workspace'],
  ['glob_file_search', { target: 'src', pattern: ' *.ts ' }, 'Search files *.ts in src'],
  ['web_search', {}, 'Web search'],
  ['web_fetch', { target: 'https://docs.test/a/' }, 'Fetched a'],
  ['read_file', { target: 'a.ts', label: 'Failed to read a.ts' }, 'Failed to read a.ts'],
  ['unknown', {}, undefined],
])('the step %s %j reads %j', (kind, fields, label) => {
  const [entry] = readActivity([item(kind, fields)], '/home/ada/harbour').entries;
  expect(entry && 'label' in entry ? entry.label : undefined).toBe(label);
});

// Relative and absolute paths within the workspace have no place. '../harbour-old/a.ts' lands in a
// sibling folder whose name merely begins like the root's, so it counts as outside.
test.each([
  ['read_file', 'src/a.ts', undefined],
  ['read_file', '/home/ada/harbour/src/a.ts', undefined],
  ['read_file', '/home/ada/.ssh/id_rsa', '/home/ada/.ssh'],
  ['read_file', '~/.ssh/id_rsa', '~/.ssh'],
  ['read_file', '../harbour-old/a.ts', '/home/ada/harbour-old'],
  ['list_dir', '/etc', '/'],
  ['web_fetch', '/etc/hosts', undefined],
])('the step %s %s tells of the folder %s', (kind, target, place) => {
  const [entry] = readActivity([item(kind, { target })], '/home/ada/harbour').entries;
  expect(entry).toMatchObject({ type: 'label', ...(place && { place }) });
  // toMatchObject ignores extra fields, so this checks that the key itself is absent when no place
  // is expected.
  expect(Object.hasOwn(entry!, 'place')).toBe(place !== undefined);
});

// The kind 'tool' has no label of its own, so counting rests on how the given labels begin. Two
// reads and one fetch add up to 3 files.
test.each([
  [['Read a', 'Read b', 'Fetched c', 'Grep d'], 'Explored 3 files · 1 search'],
  [['Editing a', 'Listed b'], 'Explored 1 edit · 1 directory'],
  [['Searched a', 'Web search: b', 'Listed c', 'Listed d'], 'Explored 2 directories · 2 searches'],
  [['Something', 'Something else'], 'Explored 2 steps'],
  [['Something'], 'Explored 1 step'],
])('%j are summed up as %j', (labels, title) => {
  const activity = readActivity(
    labels.map(label => item('tool', { label })),
    '/home/ada/harbour',
  );
  expect(activitySummaryTitle(activity, 'completed')).toBe(title);
});
