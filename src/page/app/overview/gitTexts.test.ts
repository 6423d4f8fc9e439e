import { expect, test } from 'vitest';
import type { GitWorktree } from '../../../protocol/workspace/git.ts';
import {
  branchHolders,
  changeCountText,
  workspaceErrorText,
  worktreeDetail,
  worktreeLabels,
} from './gitTexts.ts';

const worktree = (path: string, branch: string, fields: Partial<GitWorktree> = {}): GitWorktree => ({
  path,
  branch,
  head: '4f2a91c07be3',
  detached: false,
  current: false,
  locked: false,
  ...fields,
});

test('worktrees in folders of the same name are told apart by the folders above', () => {
  const worktrees = [
    worktree('/home/me/harbour', 'main'),
    worktree('/home/me/trees/uploads/harbour/', 'uploads'),
    worktree('/home/me/trees/one/app', 'one', { current: true }),
    worktree('/home/me/trees/two/app', '', { detached: true }),
    worktree('/home/me/trees/spare', 'spare'),
    worktree('C:\\trees\\wide\\harbour', 'wide'),
  ];
  const labels = worktreeLabels(worktrees);
  expect([...labels.values()]).toEqual(['Local', 'uploads', 'one', 'two', 'spare', 'wide']);
  expect([...branchHolders(worktrees, labels)]).toEqual([
    ['main', 'Local'],
    ['uploads', 'uploads'],
    ['spare', 'spare'],
    ['wide', 'wide'],
  ]);
});

test.each([
  [worktree('/a', 'main'), 'main'],
  [worktree('/a', '', { detached: true }), 'No branch at 4f2a91c'],
  [worktree('/a', '', { detached: true, head: '' }), 'No branch'],
])('says what a worktree has checked out', (given, text) => {
  expect(worktreeDetail(given)).toBe(text);
});

test.each([
  [0, 'None'],
  [1, '1 file'],
  [999, '999 files'],
  [1234, '1.2k files'],
  [1500, '1.5k files'],
])('%i changes read %s', (count, text) => {
  expect(changeCountText(count)).toBe(text);
});

test.each([
  [new Error("Error invoking remote method 'desktop:x': Error: fatal: not a branch"), 'Not a branch'],
  [new Error("Error invoking remote method 'desktop:x': ERROR: busy"), 'Busy'],
  [new Error('fatal: '), 'It failed.'],
  ['text', 'It failed.'],
])('says what git said', (error, text) => {
  expect(workspaceErrorText(error, 'It failed.')).toBe(text);
});
