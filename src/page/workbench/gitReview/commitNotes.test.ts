/*
 * Checks which notes are given before a commit, from the state of the files, the scope on display
 * and the paths with unsaved edits. `notesOf` builds a snapshot from short status letters, so each
 * case fits on a line.
 */
import { expect, test } from 'vitest';
import type { GitChangeEntry, GitChangesSnapshot, GitDiffScope } from '../../../protocol/workspace/git.ts';
import { commitNotes } from './commitNotes.ts';

/** Letters as git gives them; a third one, "m", stands for marks of a conflict. */
function notesOf(
  letters: Record<string, string>,
  unsavedPaths: string[] = [],
  scope: GitDiffScope = 'uncommitted',
  rest: Partial<GitChangesSnapshot> = {},
) {
  // The text is taken apart by character: “MMm” is staged, changed again since, and has conflict
  // marks. A space means no change on that side.
  const entries = Object.entries(letters).map(([relativePath, [x, y, marks]]) => ({
    relativePath,
    indexStatus: x,
    workTreeStatus: y,
    staged: x !== ' ' && x !== '?',
    unstaged: y !== ' ',
    ...(marks && { hasConflictMarks: true }),
  }));
  return commitNotes(
    { isRepository: true, branches: [], entries: entries as GitChangeEntry[], ...rest },
    scope,
    unsavedPaths,
  );
}

test('what isn’t saved is told of the files that the commit takes', () => {
  const unsaved = ['a', 'b', 'c', 'd'];
  expect(notesOf({ a: ' M' }, ['a'])).toEqual(['“a” isn’t saved. What you wrote there last stays out.']);
  // With nothing staged, all four unsaved files are named, though the snapshot lists just “a”. Two
  // are spelled out and the others counted.
  expect(notesOf({ a: ' M' }, unsaved)).toEqual([
    '“a”, “b” and 2 other files aren’t saved. What you wrote there last stays out.',
  ]);
  // Once something is staged, “c” is left out, as its change is only in the work tree, and so is
  // “d”, which has no entry.
  expect(notesOf({ a: 'M ', b: 'A ', c: ' M' }, unsaved)).toEqual([
    '“a” and “b” aren’t saved. What you wrote there last stays out.',
  ]);
  // It finishes the merge, and takes nothing else.
  expect(notesOf({ a: ' M' }, unsaved, 'uncommitted', { operation: 'merge' })).toEqual([]);
});

test('under “Unstaged”, it is told that something else is committed', () => {
  const note = 'This commits what is staged, not what is listed here.';
  expect(notesOf({ a: 'M ', b: ' M' }, [], 'unstaged')).toEqual([note]);
  expect(notesOf({ a: 'M ', b: ' M' }, [], 'uncommitted')).toEqual([]);
  // The conflicted “c” doesn't bring up the note, although the helper marks it as staged.
  expect(notesOf({ b: ' M', c: 'UU' }, [], 'unstaged')).toEqual([]);
});

test('all that holds of one file is told', () => {
  // The order of the notes is part of what is expected.
  expect(notesOf({ a: 'MMm' }, ['a'])).toEqual([
    '“a” is staged with marks of a conflict.',
    'What has changed in “a” since it was staged stays out until you stage it again.',
    '“a” isn’t saved. What you wrote there last stays out.',
  ]);
});
