/*
 * Drives a `GitReview` against a desktop bridge made of open promises, so that a test decides in
 * which order readings, staging, commits and discards end. A test calls the review's methods
 * mostly without awaiting them, because they can't finish before their requests are settled. It
 * then settles these with `answer` or `fail`, and looks at what was sent and at `review.get()`.
 * Requests that no test step takes, such as many of those for diffs, just stay in the list.
 */
import { expect, test, vi } from 'vitest';
import type { GitChangeEntry, GitChangesSnapshot } from '../../../protocol/workspace/git.ts';
import { GitReview, type GitReviewHost, type GitReviewServices } from './GitReview.ts';

/** Letters as git gives them: "M " is staged, " M" isn't. */
function snapshot(letters: Record<string, string>): GitChangesSnapshot {
  // Destructuring a string yields its characters, so "M " gives x = "M" and y = " ". By the tests
  // below, "??" is unstaged only, while "UU" counts as both staged and unstaged.
  const entries = Object.entries(letters).map(([relativePath, [x, y]]): GitChangeEntry => ({
    relativePath,
    indexStatus: x!,
    workTreeStatus: y!,
    status: 'Modified',
    staged: x !== ' ' && x !== '?',
    unstaged: y !== ' ',
    stagedStats: { additions: 0, deletions: 0 },
    unstagedStats: { additions: 0, deletions: 0 },
  }));
  return { isRepository: true, repositoryRoot: '/p', branches: [], entries };
}

/** Every request waits for the test, which answers the oldest one of its kind. */
function openReview(host: Partial<GitReviewHost> = {}, setItem: (key: string) => void = () => {}) {
  // Holds the open requests in the order they were sent, each with the means to settle it from
  // outside.
  const waiting: { name: string; input: any; resolve(answer: any): void; reject(error: Error): void }[] = [];
  const request = (name: string) => (input: unknown) =>
    new Promise<any>((resolve, reject) => waiting.push({ name, input, resolve, reject }));
  const names = ['getGitChanges', 'getGitFileDiff', 'initializeGitRepository', 'switchGitBranch'] as const;
  const others = ['updateGitIndex', 'discardGitChanges', 'commitGitChanges', 'syncGitBranch'] as const;
  const desktop = Object.fromEntries([...names, ...others].map(name => [name, request(name)]));
  const review = new GitReview(
    '/p',
    {
      agentRunning: false,
      hasUnsavedEditorChanges: false,
      unsavedPaths: [],
      onFilesDiscarded: vi.fn(),
      onWorkingTreeChanged: vi.fn(),
      onRepositoryInitialized: vi.fn(),
      ...host,
    },
    {
      desktop: desktop as unknown as GitReviewServices['desktop'],
      window: { stopGitWork: async () => {} },
      localStorage: { getItem: () => null, setItem, removeItem: () => {} },
      texts: { getItem: () => null, setItem, removeItem: () => {} },
    },
  );
  // Waits first, because a request may be sent only after some earlier promise has gone through.
  // It is then removed, so the next call finds the one after it.
  const take = async (name: keyof GitReviewServices['desktop']) => {
    await vi.waitFor(() => expect(waiting.map(each => each.name)).toContain(name));
    return waiting.splice(
      waiting.findIndex(each => each.name === name),
      1,
    )[0]!;
  };
  const answer = async (name: keyof GitReviewServices['desktop'], value: unknown) => {
    const { input, resolve } = await take(name);
    resolve(value);
    // A timer fires only after the pending promise callbacks have run, so the review has taken in
    // the answer, and sent what follows from it, before the test goes on.
    await new Promise(resolve => setTimeout(resolve));
    // What was asked for is handed back, so that one line can both settle a request and check it.
    return input;
  };
  const fail = async (name: keyof GitReviewServices['desktop'], message: string) => {
    (await take(name)).reject(new Error(message));
    await new Promise(resolve => setTimeout(resolve));
  };
  return { review, answer, fail, waitingNames: () => waiting.map(({ name }) => name) };
}

/**
 * Reads the snapshot that is shown, so it can be called only after one has been applied.
 */
const stagedPaths = ({ review }: ReturnType<typeof openReview>) =>
  review.get().snapshot!.entries.flatMap(({ staged, relativePath }) => (staged ? relativePath : []));

test('a message is taken as it is typed, also when it can no longer be stored', () => {
  // `setCommitMessage` stores the text before it sets the state, so an exception that got out of
  // the storing would lose what was typed.
  const { review } = openReview({}, () => {
    throw new DOMException('Full.', 'QuotaExceededError');
  });
  review.setCommitMessage('Long');
  expect(review.get().commitMessage).toBe('Long');
});

test('a reading from before an action is dropped and done again', async () => {
  const opened = openReview();
  const { review, answer, waitingNames } = opened;
  void review.load();
  await answer('getGitChanges', snapshot({ a: ' M', b: ' M' }));
  // This reading is sent before the staging and answered after it, with files that still look
  // unstaged.
  void review.load();
  review.updateIndex('stage', ['a']);
  expect(await answer('updateGitIndex', snapshot({ a: 'M ', b: ' M' }))).toMatchObject({
    relativePaths: ['a'],
  });
  // The count of ended actions went from 0 to 1 since this was asked for, so the answer is dropped
  // and `load` asks again.
  await answer('getGitChanges', snapshot({ a: ' M', b: ' M' }));
  expect(stagedPaths(opened)).toEqual(['a']);

  review.setCommitMessage('One file');
  void review.commit();
  const changes = snapshot({ b: ' M' });
  const committed = {
    ok: true,
    hash: '1a2b',
    subject: 'One file',
    missingOn: 'main',
    changedSince: 1,
    changes,
  };
  // One file is staged, so the commit takes the index as it is and not all files.
  expect(await answer('commitGitChanges', committed)).toMatchObject({ stageAll: false, message: 'One file' });
  const commitNotice = `1a2b · One file
It isn’t on “main”: another branch was checked out meanwhile.
What has changed in 1 file meanwhile isn’t in the commit.`;
  expect(review.get()).toMatchObject({ commitMessage: '', commitNotice });
  // The reading that was outdated by the staging, and now by the commit too.
  await answer('getGitChanges', snapshot({ a: 'M ', b: ' M' }));
  // Nothing has ended since this one was asked for, so it is applied and the loop in `load` comes
  // to its end.
  await answer('getGitChanges', snapshot({ b: ' M' }));
  expect(stagedPaths(opened)).toEqual([]);
  expect(waitingNames()).not.toContain('getGitChanges');
});

test('a commit is for the branch that was shown when it was pressed', async () => {
  const { review, answer } = openReview();
  void review.load();
  await answer('getGitChanges', { ...snapshot({ a: ' M' }), currentBranch: 'main' });
  review.setCommitMessage('Now');
  review.updateIndex('stage', ['a']);
  // The branch is read at the press, while “main” is still shown, and not after the wait for the
  // staging. Otherwise the commit would go to “draft”, which the user hadn't seen when pressing.
  void review.commit();
  await answer('updateGitIndex', { ...snapshot({ a: 'M ' }), currentBranch: 'draft' });
  expect(await answer('commitGitChanges', { ok: false })).toMatchObject({ branch: 'main' });
  // The default for the branch is taken from the snapshot at the call, which by now says “draft”.
  void review.sync('push');
  expect(await answer('syncGitBranch', { ok: true })).toMatchObject({ branch: 'draft' });
});

// The columns are the words for the title, the letters of `a` at first, what is pressed before the
// commit, the letters of `a` after that, and whether all files are to be staged. In the last row
// nothing is staged in the end, and still `b` must not be taken: the staging under way at the
// press rules that out.
test.each([
  ['the file that is being staged', ' M', 'stage', 'M ', false],
  ['all files when none is staged', ' M', null, ' M', true],
  ['no conflict for a staged file', 'UU', null, 'UU', true],
  ['no more than it said when the last file is being unstaged', 'M ', 'unstage', ' M', false],
] as const)('a commit takes %s', async (_what, before, action, after, stageAll) => {
  const { review, answer, waitingNames } = openReview();
  void review.load();
  await answer('getGitChanges', snapshot({ a: before, b: ' M' }));
  review.setCommitMessage('Now');
  if (action) review.updateIndex(action, ['a']);
  void review.commit();
  if (action) {
    // The commit has been pressed but holds its request back until the index is done.
    expect(waitingNames()).not.toContain('commitGitChanges');
    await answer('updateGitIndex', snapshot({ a: after, b: ' M' }));
  }
  const refused = { ok: false, error: 'hook says no', changes: snapshot({ a: after, b: ' M' }) };
  // The list of paths goes along only when all files are staged, and names those that were shown
  // at the press.
  const expected = stageAll ? { stageAll, listedPaths: ['a', 'b'] } : { stageAll };
  expect(await answer('commitGitChanges', refused)).toMatchObject(expected);
  expect(review.get()).toMatchObject({ commitMessage: 'Now', commitError: 'hook says no' });
});

test('a merge that was resolved to one’s own side is finished without other changes', async () => {
  const { review, answer } = openReview();
  void review.load();
  // Nothing is staged here, which outside of a merge would mean all files. The untracked `notes`
  // must not slip into the merge.
  await answer('getGitChanges', { ...snapshot({ notes: '??' }), operation: 'merge' });
  review.setCommitMessage('Merge');
  void review.commit();
  expect(await answer('commitGitChanges', { ok: true })).toMatchObject({ stageAll: false });
});

test('what failed stays to be read while the files are read again', async () => {
  const { review, answer, fail } = openReview();
  void review.load();
  await answer('getGitChanges', snapshot({ a: ' M' }));
  void review.sync('push');
  // The refusal brings its own snapshot, and what the repository was like in it is remembered for
  // comparison with later readings.
  await answer('syncGitBranch', { ok: false, error: 'rejected', changes: snapshot({ a: ' M' }) });
  void review.load();
  await answer('getGitChanges', snapshot({ a: ' M', b: ' M' }));
  // Another changed file is no reason to forget: branch, counts of commits and conflicts are the
  // same as when the push failed.
  expect(review.get().error).toBe('rejected');

  review.select('b');
  expect(review.get().error).toBe('');
  void review.load();
  await fail('getGitChanges', 'index file corrupt');
  // A failed reading replaces only the error; the files read before stay in view.
  expect(review.get()).toMatchObject({ error: 'index file corrupt', snapshot: { isRepository: true } });
  void review.load();
  await answer('getGitChanges', snapshot({ a: ' M' }));
  // The error was about a reading, so the next one takes it away. `b` is no longer listed, and the
  // selection falls back to the first file.
  expect(review.get()).toMatchObject({ error: '', selectedKey: 'a' });
});

test('what failed is forgotten once it is no longer true', async () => {
  const { review, answer, fail } = openReview();
  const behind = { ...snapshot({ a: 'M ' }), ahead: 1, behind: 1 };
  void review.sync('push');
  await answer('syncGitBranch', { ok: false, error: 'rejected', changes: behind });
  review.setCommitMessage('x');
  void review.commit();
  await answer('commitGitChanges', { ok: false, error: 'hook says no', changes: behind });
  void review.load();
  // The same state as at both failures, so both sentences stay.
  await answer('getGitChanges', behind);
  expect(review.get()).toMatchObject({ error: 'rejected', commitError: 'hook says no' });
  void review.load();
  // Going from 1 to 0 commits behind means that somebody has pulled, so neither refusal need still
  // hold.
  await answer('getGitChanges', { ...behind, behind: 0 });
  expect(review.get()).toMatchObject({ error: '', commitError: '' });

  review.updateIndex('stage', ['b']);
  await fail('updateGitIndex', 'No filter for b');
  // The failure came without a snapshot. This first reading after it is therefore only recorded as
  // the state to compare with, and doesn't clear the error.
  await answer('getGitChanges', behind);
  expect(review.get().error).toBe('No filter for b');
  void review.load();
  await answer('getGitChanges', snapshot({ a: 'M ' }));
  // Staging another file shows the remaining refusals anew. That the error stays empty proves that
  // the one about `b` was dropped itself, and not just its sentence.
  review.updateIndex('stage', ['a']);
  expect(review.get().error).toBe('');
});

test('shows the changes of the file chosen last, and keeps them while they are read again', async () => {
  const { review, answer } = openReview();
  const diff = (relativePath: string) => ({ relativePath, diff: 'x', kind: 'diff', scope: 'uncommitted' });
  void review.load();
  await answer('getGitChanges', snapshot({ a: ' M', b: ' M', c: ' M' }));
  review.select('b');
  // The first file was selected by itself and its diff asked for. Its answer arrives after `b` was
  // chosen, and must not be shown under that name.
  await answer('getGitFileDiff', diff('a'));
  expect(review.get().fileDiff).toBeNull();
  await answer('getGitFileDiff', diff('b'));
  const { fileDiff } = review.get();
  expect(fileDiff).toEqual(diff('b'));

  void review.load();
  await answer('getGitChanges', snapshot({ a: ' M', b: ' M' }));
  await answer('getGitFileDiff', diff('b'));
  // `toBe` asks for the very same object: an equal diff that is read again must not replace the
  // shown one.
  expect(review.get().fileDiff).toBe(fileDiff);
  // A file that the user has closed doesn't open by itself.
  review.select(null);
  void review.load();
  await answer('getGitChanges', snapshot({ a: ' M', b: ' M' }));
  // Closing by hand is remembered, so the reading doesn't select the first file again.
  expect(review.get()).toMatchObject({ selectedKey: null, fileDiff: null });
  review.setScope('staged');
  // No file is staged, so the first change of scope selects nothing. Changing the scope also
  // forgets that the file was closed by hand, and the second change picks `a`.
  review.setScope('unstaged');
  expect(review.get().selectedKey).toBe('a');
});

test('what went wrong stays in view until there is something else to read', async () => {
  const { review, fail } = openReview();
  void review.load();
  await fail('getGitChanges', 'No answer');
  // There is no snapshot and so no file to select, which is why the error isn't cleared.
  review.setScope('staged');
  expect(review.get()).toMatchObject({ error: 'No answer', snapshot: null });
});

test('a discard tells of both paths of a renamed file, and a failed one can be tried again', async () => {
  const onFilesDiscarded = vi.fn();
  const { review, answer, fail } = openReview({ onFilesDiscarded });
  const entries = snapshot({ new: 'R ', other: ' M' }).entries;
  review.askToDiscard([{ ...entries[0]!, previousPath: 'old' }, entries[1]!]);
  void review.discard();
  // With an empty message, the review falls back to its own sentence, here the one for several
  // paths.
  await fail('discardGitChanges', '');
  // It may have failed halfway.
  await answer('getGitChanges', snapshot({ other: ' M' }));
  expect(review.get()).toMatchObject({
    error: 'Failed to discard the selected changes.',
    snapshot: { entries: [{ relativePath: 'other' }] },
  });
  // The question stays open after a failure, with its entries, so that `discard` can be called
  // again as it is.
  expect(review.get().discarding?.entries).toHaveLength(2);
  void review.discard();
  await answer('discardGitChanges', snapshot({}));
  // The former path comes after the chosen ones. Once only, because the attempt that failed never
  // got as far as telling the host.
  expect(onFilesDiscarded).toHaveBeenCalledExactlyOnceWith(['new', 'other', 'old']);
  expect(review.get()).toMatchObject({ discarding: null, error: '' });
});

test('the two entries of a file that was taken out of the index are discarded together, and are one file', async () => {
  const { review, answer } = openReview();
  // With `g` these are 10,000 paths, just as many as go into one request. The second entry of `g`
  // makes 10,001 entries, which would need two requests if entries were counted and not files.
  const others = Array.from({ length: 9_999 }, (_, index) => `f${index}`);
  const changes = snapshot(Object.fromEntries([...others, 'g'].map(path => [path, ' M'])));
  const takenOut = { ...snapshot({ g: '??' }).entries[0]!, isTakenOut: true as const };
  changes.entries.push(takenOut);
  void review.load();
  await answer('getGitChanges', changes);
  review.askToDiscard(changes.entries);
  void review.discard();
  const { relativePaths, takenOutPaths } = await answer('discardGitChanges', changes);
  expect([relativePaths.length, takenOutPaths]).toEqual([10_000, ['g']]);

  // The key of an entry that was taken out of the index starts with a slash. Once `g` is staged
  // its key has none, and the selection has to follow it rather than jump to `f0`, the first in
  // the list.
  review.select('/g');
  void review.load();
  await answer('getGitChanges', snapshot({ f0: ' M', g: 'M ' }));
  expect(review.get().selectedKey).toBe('g');
});

test('a discard of everything ends the merge, and leaves repositories inside alone', async () => {
  const { review, answer } = openReview();
  void review.load();
  const merging = { ...snapshot({ a: 'M ', b: ' M', 'nested/': '??' }), operation: 'merge' };
  await answer('getGitChanges', merging);
  // Only the nested repository is left in this choice, so there is nothing to ask about and the
  // reason is shown instead.
  review.askToDiscard(merging.entries.slice(2));
  expect(review.get()).toMatchObject({ discarding: null, error: expect.stringContaining('“nested/”') });
  // `a` belongs to the merge and isn't chosen, so the merge goes on.
  review.askToDiscard(merging.entries.slice(1));
  expect(review.get().discarding!.ending).toBeUndefined();

  review.askToDiscard(merging.entries);
  expect(review.get().discarding).toMatchObject({ repositories: ['nested/'], ending: 'merge' });
  void review.discard();
  expect(await answer('discardGitChanges', snapshot({}))).toMatchObject({
    relativePaths: ['a', 'b'],
    ending: 'merge',
  });

  // Unstaged, what the others have changed is still part of the merge.
  const unstaged = { ...snapshot({ a: ' M', b: ' M', new: '??' }), operation: 'merge' };
  void review.load();
  await answer('getGitChanges', unstaged);
  // Each number is where the choice starts: from 0 it holds `a`, `b` and `new`, from 1 it lacks
  // `a`, and from 2 it holds just the untracked file.
  for (const [start, ending] of [
    [0, 'merge'],
    [1, undefined],
    [2, undefined],
  ] as const) {
    review.askToDiscard(unstaged.entries.slice(start));
    expect(review.get().discarding!.ending).toBe(ending);
  }
});

test('a conflict is marked as resolved once what solves it is saved', async () => {
  // The review gets this very array as part of its host, so changing it below acts like saving or
  // editing files.
  const unsavedPaths = ['src/b.ts'];
  const { review, answer, waitingNames } = openReview({ unsavedPaths });
  const conflicts = snapshot({ 'b.ts': 'UU', 'src/b.ts': 'UU' });
  void review.load();
  await answer('getGitChanges', conflicts);
  review.updateIndex('stage', ['src/b.ts']);
  expect(review.get().error).toBe('Save “src/b.ts” before you mark it as resolved.');
  expect(waitingNames()).not.toContain('updateGitIndex');
  // An agent may write other files all the time.
  void review.load();
  await answer('getGitChanges', conflicts);
  // The reading succeeded, but the file is still unsaved, and this refusal holds until that
  // changes.
  expect(review.get().error).not.toBe('');
  unsavedPaths.pop();
  void review.load();
  await answer('getGitChanges', conflicts);
  expect(review.get().error).toBe('');
  review.updateIndex('stage', ['b.ts']);
  await answer('updateGitIndex', conflicts);

  unsavedPaths.push('b.ts', 'src/b.ts');
  // Both are refused, each with a sentence of its own, although one path ends with the other.
  for (const path of ['b.ts', 'src/b.ts']) review.updateIndex('stage', [path]);
  // Saves `b.ts` only; the next reading must take away its sentence and leave the one for
  // `src/b.ts`.
  unsavedPaths.shift();
  void review.load();
  await answer('getGitChanges', conflicts);
  expect(review.get().error).toBe('Save “src/b.ts” before you mark it as resolved.');
});

test('presses on one file after another all count, and one that is refused keeps neither the others back nor its reason', async () => {
  const { review, answer, fail, waitingNames } = openReview();
  const changes = snapshot({ a: ' M', b: ' M', c: ' M', d: 'M ' });
  void review.load();
  await answer('getGitChanges', changes);
  // `a` is sent at once and alone. The other two are pressed while it is under way, and gather in
  // one request that follows.
  for (const path of ['a', 'b', 'c']) review.updateIndex('stage', [path]);
  // Another action can't join the waiting request, so it gets its own behind it.
  review.updateIndex('unstage', ['d']);
  review.askToDiscard([changes.entries[0]!]);
  void review.discard();
  await fail('updateGitIndex', 'No filter for a');
  expect(await answer('updateGitIndex', changes)).toMatchObject({
    action: 'stage',
    relativePaths: ['b', 'c'],
  });
  // The discard waits for the whole queue, in which `d` is still to come.
  expect(waitingNames()).not.toContain('discardGitChanges');
  expect(await answer('updateGitIndex', changes)).toMatchObject({ action: 'unstage', relativePaths: ['d'] });
  await answer('discardGitChanges', changes);

  review.updateIndex('stage', ['d']);
  await answer('updateGitIndex', changes);
  // Staging `d` went well, but says nothing about `a`, so the reason stays.
  expect(review.get().error).toBe('No filter for a');
  const many = Array.from({ length: 10_000 }, (_, index) => `f${index}`);
  // These are 10,001 paths, sent in two parts: `a` with `f0` to `f9998`, then `f9999`. As `a` is
  // tried again, its old reason goes at once.
  review.updateIndex('stage', ['a', ...many]);
  expect(review.get().error).toBe('');
  await fail('updateGitIndex', 'Still no filter for a');
  expect(await answer('updateGitIndex', changes)).toMatchObject({ relativePaths: ['f9999'] });
  // The second part was sent despite the failure of the first, whose reason is told when both are
  // through.
  expect(review.get().error).toBe('Still no filter for a');
});

test('a commit that is stopped while it waits for files isn’t made', async () => {
  const { review, answer, waitingNames } = openReview();
  review.setCommitMessage('Two ships');
  review.updateIndex('stage', ['a']);
  void review.commit();
  // Git has no commit to stop yet, so the review notes the wish itself and looks at it once the
  // staging has ended.
  review.stop('commit');
  await answer('updateGitIndex', snapshot({ a: 'M ' }));
  expect(review.get().commitError).toBe('The commit was stopped.');
  expect(waitingNames()).not.toContain('commitGitChanges');
});

test('a commit takes only the file that is being staged, also when a fetch ends meanwhile', async () => {
  const { review, answer } = openReview();
  void review.load();
  await answer('getGitChanges', snapshot({ a: ' M', b: ' M' }));
  review.setCommitMessage('One ship');
  void review.sync('fetch');
  review.updateIndex('stage', ['a']);
  void review.commit();
  // Both requests began before either ended. This one ends first and is applied, though it still
  // shows `a` as unstaged.
  await answer('syncGitBranch', { ok: true, changes: snapshot({ a: ' M', b: ' M' }) });
  // Another action has ended since this was sent, so its snapshot isn't applied but read anew. The
  // commit can't go by the shown files here; it has to use what was decided at the press.
  await answer('updateGitIndex', snapshot({ a: 'M ', b: ' M' }));
  expect(await answer('commitGitChanges', { ok: true })).toMatchObject({ stageAll: false });
});

test('a commit waits for files that are being staged, and is possible after they could not be', async () => {
  const { review, answer, fail, waitingNames } = openReview();
  review.setCommitMessage('Two ships');
  review.updateIndex('stage', ['a']);
  void review.commit();
  // Without the file it was meant to take, the commit is given up before any request. It must also
  // stop counting as running, or the second press would do nothing.
  await fail('updateGitIndex', 'index.lock exists');
  expect(waitingNames()).not.toContain('commitGitChanges');
  void review.commit();
  await answer('commitGitChanges', { ok: true, hash: 'abc', changes: snapshot({}) });
  expect(review.get()).toMatchObject({ commitMessage: '' });
});

test.each([
  ['staged after it', { ok: true, hash: '1a2b', subject: 'First' }, ['b', 'c', 'd']],
  ['not staged when it was refused', { ok: false, error: 'hook says no' }, null],
])('what is chosen while a commit runs is no part of it, and %s', async (_what, result, staged) => {
  const { review, answer, waitingNames } = openReview();
  const changes = snapshot({ a: 'M ', b: ' M', c: ' M', d: ' M' });
  void review.load();
  await answer('getGitChanges', changes);
  review.setCommitMessage('First');
  void review.commit();
  // A running commit may already hold the file, so taking it out is refused and not put off.
  review.updateIndex('unstage', ['a']);
  expect(review.get().commitError).toBe('Stop the commit to take files out of it.');
  review.askToDiscard(changes.entries);
  expect(review.get().discarding).toBeNull();
  review.updateIndex('stage', ['b']);
  // Two presses, but the paths gather in one set and are sent in a single request after the
  // commit.
  review.updateIndex('stage', ['c', 'd']);
  expect(review.get().commitNotice).toBe('Staged after this commit.');
  expect(waitingNames()).not.toContain('updateGitIndex');

  // The files that were put off are cleared in both cases, and staged only if the commit was made.
  await answer('commitGitChanges', { ...result, changes: snapshot({ b: ' M', c: ' M', d: ' M' }) });
  expect(review.get()).toMatchObject({
    commitNotice: staged ? '1a2b · First' : '',
    commitError: staged ? '' : 'hook says no',
  });
  if (staged) expect(await answer('updateGitIndex', changes)).toMatchObject({ relativePaths: staged });
  // Chosen for that one, and for no later one.
  review.setCommitMessage('Second');
  void review.commit();
  await answer('commitGitChanges', { ok: true });
  // The second commit succeeds with nothing put off, so a list left over from the first would show
  // up here as a request.
  expect(waitingNames()).not.toContain('updateGitIndex');
});

test('branch and files stay as they are while the agent works', async () => {
  const { review, waitingNames } = openReview({ agentRunning: true });
  // Both are awaited, which works only because they return without a request: nobody would answer
  // one here.
  await review.switchBranch('other');
  await review.sync('pull');
  expect(waitingNames()).toEqual([]);
});
