/*
 * Remembers which branches were used last in each repository, and turns branch data into the order
 * and the texts that are shown. Remembering reads the stored list, puts the new name in front and
 * writes it back; that list is then passed to `orderedBranches` and `branchDetail`, which don't
 * touch the storage themselves.
 */
import type { GitBranchInfo, GitChangesSnapshot } from '../../../protocol/workspace/git.ts';
import { isFilledText } from '../../../protocol/values/values.ts';
import { remember } from '../../kit/storage/remember.ts';
import { storedJson } from '../../kit/storage/storedJson.ts';

const MOST_RECENT = 10;
const MINUTES_PER_DAY = 24 * 60;

type KeyValueStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

/**
 * Encoding the root keeps its slashes and spaces out of the key, and each repository gets its own
 * list.
 */
const storageKey = (repositoryRoot: string) =>
  `orvanteel.git.recentBranches:${encodeURIComponent(repositoryRoot)}`;

/** The branches last switched to, the latest first. */
export function readRecentBranches(storage: KeyValueStorage, repositoryRoot: string): string[] {
  const stored = storedJson(storage.getItem(storageKey(repositoryRoot)));
  // Stored data may be damaged: anything but an array counts as empty, and entries that
  // `isFilledText` rejects are dropped before the limit applies.
  return Array.isArray(stored) ? [...new Set(stored.filter(isFilledText))].slice(0, MOST_RECENT) : [];
}

export function rememberRecentBranch(
  storage: KeyValueStorage,
  repositoryRoot: string,
  branch: string,
): string[] {
  // A set keeps the first place of a name, so a branch used again moves to the front. Cutting
  // comes after that, so a repeated name doesn't push out another.
  const recent = [...new Set([branch, ...readRecentBranches(storage, repositoryRoot)])].slice(0, MOST_RECENT);
  remember(storage, storageKey(repositoryRoot), JSON.stringify(recent));
  return recent;
}

/** The current branch first, then those used last, the default one, and all others as they were. */
export function orderedBranches(
  {
    branches,
    currentBranch,
    defaultBranch,
  }: Pick<GitChangesSnapshot, 'branches' | 'currentBranch' | 'defaultBranch'>,
  recent: readonly string[] = [],
): GitBranchInfo[] {
  const branchByName = new Map(branches.map(branch => [branch.name, branch]));
  // The order of insertion is the result, and a name that comes again keeps its first place. With
  // “c” current and “b” as default, a, b, c, d become c, b, a, d.
  const names = new Set([currentBranch, ...recent, defaultBranch, ...branchByName.keys()]);
  // Names without a branch, such as a deleted one that is still remembered, yield an empty array
  // and vanish.
  return [...names].flatMap(name => branchByName.get(name ?? '') ?? []);
}

export function branchDetail(
  { name, current, updatedAt }: GitBranchInfo,
  defaultBranch: string | undefined,
  recent: readonly string[],
): string {
  // “Checked out” takes the place of “Recently used”; parts that don't apply are filtered out
  // before joining.
  return [
    current ? 'Checked out' : recent.includes(name) && 'Recently used',
    name === defaultBranch && 'Default',
    updatedAt && formatUpdatedAgo(updatedAt),
  ]
    .filter(Boolean)
    .join(' · ');
}

export function formatUpdatedAgo(updatedAt: number, now = Date.now()): string {
  // A time in the future gives a negative number and so counts as just now.
  const minutes = Math.floor((now - updatedAt) / 60_000);
  if (minutes < 1) return 'Updated just now';
  const days = Math.floor(minutes / MINUTES_PER_DAY);
  // Months have 30 days and years 12 of them: 359 days give “11mo”, 360 already “1y”.
  const months = Math.floor(days / 30);
  const passed =
    minutes < 60
      ? `${minutes}m`
      : days < 1
        ? `${Math.floor(minutes / 60)}h`
        : days < 30
          ? `${days}d`
          : months < 12
            ? `${months}mo`
            : `${Math.floor(months / 12)}y`;
  return `Updated ${passed} ago`;
}

/** What there is to send and to get. */
export function syncLabel({ upstreamBranch, ahead, behind }: GitChangesSnapshot): string {
  if (!upstreamBranch) return 'Publish';
  // Two commits ahead and one behind give “↑2 ↓1”; with neither, the empty text falls back to
  // “Sync”.
  return [ahead ? `↑${ahead}` : '', behind ? `↓${behind}` : ''].filter(Boolean).join(' ') || 'Sync';
}
