/*
 * Removes doubled exploration steps from transcript rows. Consecutive activity rows are pooled,
 * since the two copies of a step may stand in different rows. Within a pool, items whose key
 * starts with "tool:" are dropped against other items of the same kind and label.
 */
import type { ActivityItem, TranscriptRow } from '../../rows/types.ts';
import { isExploreTool } from '../../../protocol/conversation/toolCalls.ts';

/**
 * Drops exploration steps that stand twice in neighbouring activity rows: once as the agent asked for them, and once as
 * they came back from the stored history.
 */
export function dedupeExploreItems(rows: TranscriptRow[]): TranscriptRow[] {
  const repeated = new Set<ActivityItem>();
  for (let start = 0; start < rows.length; start++) {
    const items: ActivityItem[] = [];
    let end = start;
    for (let row = rows[end]; row?.type === 'tool_activity'; row = rows[++end]) items.push(...row.items);
    if (items.length > 1) for (const item of repeatedItems(items)) repeated.add(item);
    // Skips the rows just pooled. Without Math.max, a row of another type, where end equals start,
    // would be visited for ever.
    start = Math.max(start, end - 1);
  }
  if (repeated.size === 0) return rows;
  return rows.flatMap(row => {
    if (row.type !== 'tool_activity' || !row.items.some(item => repeated.has(item))) return row;
    const items = row.items.filter(item => !repeated.has(item));
    return items.length > 0 ? { ...row, items } : [];
  });
}

function repeatedItems(items: ActivityItem[]) {
  const countByStep = new Map<string, number>();
  for (const item of items) {
    const label = normalizedLabel(item);
    if (!isExploreTool(item.kind) || !label || isFromRequest(item)) continue;
    const step = `${item.kind}\n${label}`;
    countByStep.set(step, (countByStep.get(step) ?? 0) + 1);
  }
  if (countByStep.size === 0) return [];
  return items.filter(item => {
    const step = `${item.kind}\n${normalizedLabel(item)}`;
    // Each stored copy cancels one request: with one stored and two requested, the first request
    // goes, the count falls to 0 and the second stays.
    const count = countByStep.get(step) ?? 0;
    if (!isFromRequest(item) || count === 0) return false;
    countByStep.set(step, count - 1);
    return true;
  });
}

const isFromRequest = ({ key }: ActivityItem) => key?.startsWith('tool:') ?? false;

/**
 * Makes differently written labels comparable: Read "Foo.ts" (L10-L20) becomes read foo.ts, so
 * line ranges don't tell steps apart.
 */
function normalizedLabel({ label }: ActivityItem) {
  return label
    .toLowerCase()
    .replace(/["'`´“”„‘’‚]/g, '')
    .replace(/\s*\(l\d+(-l\d+)?\)\s*$/, '')
    .replace(/\s+/g, ' ')
    .trim();
}
