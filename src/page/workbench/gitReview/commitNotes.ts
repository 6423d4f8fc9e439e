/*
 * Turns a snapshot of git changes, the scope in view and the paths with unsaved edits into
 * sentences about what the next commit leaves out or takes in. The checks are independent and run
 * in a fixed order, so several notes can appear together, and an empty list means there is nothing
 * to say.
 */
import {
  partlyStagedEntries,
  stagedEntries,
  type GitChangesSnapshot,
  type GitDiffScope,
} from '../../../protocol/workspace/git.ts';

/** In what the next commit will differ from what is in view, each in a sentence or two. */
export function commitNotes(
  { entries, operation, stagedElsewhere = 0 }: GitChangesSnapshot,
  scope: GitDiffScope,
  unsavedPaths: readonly string[],
): string[] {
  const staged = stagedEntries(entries);
  const stagedPaths = new Set(staged.map(({ relativePath }) => relativePath));
  // With nothing staged every unsaved path counts, otherwise only the staged ones. A merge never
  // takes all: with nothing staged there, stagedPaths is empty and no unsaved path is named.
  const takesAll = staged.length === 0 && operation !== 'merge';
  const unsaved = takesAll ? unsavedPaths : unsavedPaths.filter(path => stagedPaths.has(path));
  const changedSince = partlyStagedEntries(entries).map(({ relativePath }) => relativePath);
  const marked = staged.filter(entry => entry.hasConflictMarks).map(({ relativePath }) => relativePath);
  const notes: string[] = [];
  if (scope === 'unstaged' && !takesAll && staged.length + stagedElsewhere > 0) {
    notes.push('This commits what is staged, not what is listed here.');
  }
  if (marked.length > 0) {
    notes.push(`${named(marked)} ${marked.length === 1 ? 'is' : 'are'} staged with marks of a conflict.`);
  }
  if (changedSince.length === 1) {
    notes.push(
      `What has changed in “${changedSince[0]}” since it was staged stays out until you stage it again.`,
    );
  }
  if (changedSince.length > 1) {
    notes.push(
      `What has changed in ${changedSince.length} files since they were staged stays out until you stage them again.`,
    );
  }
  if (unsaved.length > 0) {
    notes.push(
      `${named(unsaved)} ${unsaved.length === 1 ? 'isn’t' : 'aren’t'} saved. What you wrote there last stays out.`,
    );
  }
  return notes;
}

/** Nobody could find them otherwise, but a long list would take the room of everything below. */
function named(paths: readonly string[]): string {
  // Up to three paths are all named. From four on only two are, so the rest is at least two and
  // the plural holds: five paths give two names and “3 other files”.
  const names = paths.slice(0, paths.length > 3 ? 2 : 3).map(path => `“${path}”`);
  if (paths.length > 3) names.push(`${paths.length - 2} other files`);
  return names.join(', ').replace(/, (?=[^,]*$)/, ' and ');
}
