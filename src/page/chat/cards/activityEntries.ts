/*
 * Turns a group's raw steps into display entries and tallies, and those into a one-line title. A
 * step with its own label is counted by how that label begins; one without gets both label and
 * count from its kind. Reads and listings outside the workspace also carry their folder. The title
 * uses entries and counts together, so both should come from the same reading.
 */
import type { ActivityItem, Timing, ToolActivityRow } from '../../rows/types.ts';
import {
  externalLinkPath,
  withoutDetours,
  workspaceRelativeLinkPath,
} from '../../state/data/workspacePaths.ts';

export type ActivityEntry =
  | { type: 'label'; label: string; place?: string; error?: string }
  | ({ type: 'reasoning'; key: string; text: string; streaming: boolean } & Timing);

interface Activity {
  entries: ActivityEntry[];
  counts: Record<Counted, number>;
}

type Counted = 'edits' | 'reads' | 'fetches' | 'directories' | 'searches';

/** How the labels of these steps begin. */
const labelStarts: Record<Counted, string[]> = {
  directories: ['listed'],
  reads: ['read'],
  searches: ['searched', 'search ', 'grep', 'found', 'web search'],
  fetches: ['fetched'],
  edits: [
    'editing',
    'writing',
    'receiving edit',
    'receiving file write',
    'preparing edit',
    'preparing file write',
  ],
};

/** The lines that a group of steps consists of, and how many there are of each kind. */
export function readActivity(items: ActivityItem[], workspaceRoot: string): Activity {
  const entries: ActivityEntry[] = [];
  const counts = { edits: 0, reads: 0, fetches: 0, directories: 0, searches: 0 };
  for (const item of items) {
    if (item.kind === 'reasoning') {
      // The fallback key is the position among the entries, so it stays the same from one reading
      // to the next as long as the entries before it do.
      const { key = `reasoning-${entries.length}`, text = '', streaming, startedAt, durationMs } = item;
      entries.push({ type: 'reasoning', key, text, streaming, startedAt, durationMs });
      continue;
    }
    const { label, counted } = item.label
      ? { label: item.label, counted: countActivityLabel(item.label) }
      : labelOf(item);
    // A step with neither a label nor a known kind leaves no line and no count.
    if (!label) continue;
    const place = placeOutside(item, workspaceRoot);
    // An empty place or error leaves no key on the entry, rather than one set to undefined.
    entries.push({ type: 'label', label, ...(place && { place }), ...(item.error && { error: item.error }) });
    if (counted) counts[counted]++;
  }
  return { entries, counts };
}

export function activitySummaryTitle(
  { entries, counts }: Activity,
  status: ToolActivityRow['status'],
): string {
  if (status === 'in_progress') return 'Exploring';
  const parts = [
    [counts.edits, 'edit', 'edits'],
    [counts.reads + counts.fetches, 'file', 'files'],
    [counts.directories, 'directory', 'directories'],
    [counts.searches, 'search', 'searches'],
  ] as const;
  const counted = parts.filter(([count]) => count > 0).map(([count, one, many]) => amount(count, one, many));
  // When no kind was counted, the number of entries stands in, reasoning included: two labels that
  // match no rule read 'Explored 2 steps'.
  return `Explored ${counted.join(' · ') || amount(entries.length, 'step', 'steps')}`;
}

/** The folder of what was looked at, unless that lies in the project: its name alone would say nothing. */
function placeOutside({ kind, target = '' }: ActivityItem, workspaceRoot: string): string {
  if (kind !== 'read_file' && kind !== 'list_dir') return '';
  // With the root /home/ada/harbour, 'src/a.ts' ends up with no place, while '../harbour-old/a.ts'
  // ends up with '/home/ada/harbour-old'.
  const path = externalLinkPath(workspaceRelativeLinkPath(target, workspaceRoot), workspaceRoot);
  // Keeps all up to the last slash, provided a name follows it: '/etc/hosts' gives '/etc/'. A path
  // that doesn't match gives ''.
  const [, folder = ''] = /^(.*\/)[^/]+$/.exec(withoutDetours(path)) ?? [];
  // Drops the final slash but leaves a bare '/' alone, so that '/etc' is said to lie in '/'.
  return folder.length > 1 ? folder.slice(0, -1) : folder;
}

/** The last part of what a step was about. */
function activityTargetName(target: string, kind: string): string {
  if (!target) return '';
  const path = target.replaceAll('\\', '/');
  const name = path.split('/').findLast(Boolean) ?? path;
  return kind === 'list_dir' && !name.endsWith('/') ? `${name}/` : name;
}

function countActivityLabel(label: string): Counted | undefined {
  const start = label.trim().toLowerCase();
  const kinds = Object.keys(labelStarts) as Counted[];
  // The first kind that fits wins, in the order of labelStarts. 'Failed to read a.ts' begins with
  // none of the words and stays uncounted.
  return kinds.find(kind => labelStarts[kind].some(words => start.startsWith(words)));
}

function labelOf({ kind, target = '', pattern = '' }: ActivityItem): { label: string; counted?: Counted } {
  const name = activityTargetName(target, kind);
  switch (kind) {
    case 'list_dir':
      return { label: `Listed ${name}`, counted: 'directories' };
    case 'read_file':
      return { label: `Read ${name}`, counted: 'reads' };
    case 'grep':
      return { label: name ? `Searched ${name}` : 'Searched workspace', counted: 'searches' };
    case 'glob_file_search': {
      // Empty parts are filtered out, so a missing pattern or folder leaves no stray space or
      // dangling 'in'.
      const parts = ['Search files', pattern.trim(), name && `in ${name}`];
      return { label: parts.filter(Boolean).join(' '), counted: 'searches' };
    }
    case 'web_search':
      return { label: name ? `Searched ${name}` : 'Web search', counted: 'searches' };
    case 'web_fetch':
      return { label: name ? `Fetched ${name}` : 'Fetched web page', counted: 'fetches' };
    default:
      return { label: '' };
  }
}

function amount(count: number, one: string, many: string) {
  return `${count} ${count === 1 ? one : many}`;
}
