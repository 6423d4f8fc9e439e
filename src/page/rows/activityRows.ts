import { isExploreTool } from '../../protocol/conversation/toolCalls.ts';
import type { ActivityGroup, ActivityItem, ReasoningRow, ToolActivityRow, TranscriptRow } from './types.ts';
import {
  dropBlankStreamingReplies,
  dropLoadingStatusRows,
  isTransparentRow,
  lastSolidRowIndex,
  reasoningTiming,
  splitTrailingThinking,
  stoppedNow,
  stopReplyRows,
} from './liveRows.ts';
import { eventTime } from './eventTime.ts';
import { nextActivityRowId } from './rowIds.ts';
import { changeRows, withFields } from './rowList.ts';
import {
  failedActivityItem,
  failedActivityRow,
  pathBaseName,
  toolActivityItem,
  toolItemKey,
  type RowMarks,
  type ToolArguments,
} from './toolLabels.ts';

// The first two steps of an exploration stand as single lines. A third one, or a thought between them, makes
// one group of them all, which then takes up what follows. A stored history goes through the same functions
// as a running turn, so both are grouped alike.

/** This many single exploration steps may stand side by side. */
const MAX_SINGLE_STEPS = 2;

/** Puts a new or changed item where it belongs. */
export function addActivity(rows: TranscriptRow[], item: ActivityItem): TranscriptRow[] {
  if (!item.kind) return rows;
  const cleaned = stopReplyRows(dropBlankStreamingReplies(rows));
  const { rest, thinking } = splitTrailingThinking(cleaned);
  const added = placeItem(rest, item);
  if (added === rest) return cleaned;
  return thinking ? [...added, thinking] : added;
}

function placeItem(rows: TranscriptRow[], item: ActivityItem) {
  if (item.group !== 'explore') return addActivityItem(rows, item);
  const mayBeAnnounced = item.kind === 'web_fetch' && item.key && !item.streaming;
  return (mayBeAnnounced && fillPendingExploreItem(rows, item)) || addExploreItem(rows, item);
}

function addExploreItem(rows: TranscriptRow[], item: ActivityItem): TranscriptRow[] {
  if (item.key) {
    for (const index of exploreRowsAtEnd(rows)) {
      const row = rows[index] as ToolActivityRow;
      const known = row.items.find(({ key }) => key === item.key);
      // A late repetition must not make a finished step run again.
      if (known)
        return known.streaming ? withItems(rows, index, mergeActivityItems(row.items, [item])) : rows;
    }
  }
  const openGroup = openExploreGroupIndex(rows);
  if (openGroup !== -1) {
    const { items } = rows[openGroup] as ToolActivityRow;
    return withItems(rows, openGroup, mergeActivityItems(finishThoughts(items), [item]));
  }
  const { messages, items, pendingToolCount } = collectPendingExplore(rows);
  if (pendingToolCount + 1 > MAX_SINGLE_STEPS || items.length > pendingToolCount) {
    return [...messages, newActivityRow('explore', [...finishThoughts(items), item])];
  }
  return [...rows, { ...newActivityRow(null, [item]), status: 'completed', pendingExplore: true }];
}

/**
 * A status text has announced this step already: the item made of it becomes the call's, with its own label.
 * Nothing when there is no such item.
 */
export function fillPendingExploreItem(
  rows: TranscriptRow[],
  item: ActivityItem,
): TranscriptRow[] | undefined {
  const places = [...exploreRowsAtEnd(rows)].reverse();
  const itemsAt = (index: number) => (rows[index] as ToolActivityRow).items;
  const isKnown = ({ key, kind }: ActivityItem) => key === item.key && kind === item.kind;
  if (item.key && places.some(index => itemsAt(index).some(isKnown))) return rows;

  const last = lastSolidRowIndex(rows);
  const lastRow = rows[last];
  // A group that was over is taken up again.
  if (places.length === 0 && lastRow?.type === 'tool_activity' && lastRow.group === 'explore')
    places.push(last);
  // Steps that go on side by side are announced together, before the first of them begins.
  const announced = places.flatMap(index =>
    itemsAt(index).flatMap(each => (!each.key && each.kind === item.kind ? [{ index, each }] : [])),
  );
  const found =
    announced.find(({ each }) => isNamedAlike(each, item)) ?? announced.find(({ each }) => !namesPath(each));
  if (!found) return undefined;
  const filled = { ...found.each, ...item, label: found.each.label || item.label };
  return withItems(
    rows,
    found.index,
    itemsAt(found.index).map(each => (each === found.each ? filled : each)),
  );
}

/** Some texts name the folder that is searched, where the call's own label says what is looked for. */
function isNamedAlike({ label }: ActivityItem, { label: ownLabel, target }: ActivityItem) {
  return label === ownLabel || Boolean(target && label?.endsWith(` ${pathBaseName(target)}`));
}

/** Then a step with another path is another step. Other texts may say anything of what they announce. */
const namesPath = ({ kind, label }: ActivityItem) =>
  (kind === 'read_file' && label !== 'Read file') || kind === 'list_dir';

function addActivityItem(rows: TranscriptRow[], item: ActivityItem): TranscriptRow[] {
  if (item.key && hasFinishedItem(rows, item)) return rows;
  const index = findActivityRow(rows, item);
  if (index !== -1) {
    return withItems(rows, index, mergeActivityItems((rows[index] as ToolActivityRow).items, [item]));
  }
  return [...completeActivityRows(rows), newActivityRow(item.group, [item])];
}

function hasFinishedItem(rows: TranscriptRow[], item: ActivityItem) {
  for (let index = rows.length - 1; index >= 0; index--) {
    const row = rows[index]!;
    if (isTransparentRow(row)) continue;
    if (row.type !== 'tool_activity' || row.group !== item.group) return false;
    const isSame = ({ key, kind, streaming }: ActivityItem) =>
      key === item.key && kind === item.kind && !streaming;
    if (row.items.some(isSame)) return true;
  }
  return false;
}

/** The position of the row that a step which isn't exploration joins, or -1. */
function findActivityRow(rows: TranscriptRow[], item: ActivityItem): number {
  const index = lastSolidRowIndex(rows);
  const row = rows[index];
  if (row?.type !== 'tool_activity' || row.group !== item.group) return -1;
  const isRunning = row.status === 'in_progress';
  const joins = item.key
    ? row.items.some(({ key, streaming }) => key === item.key && (isRunning || streaming))
    : isRunning;
  return joins ? index : -1;
}

/** Shows the result of a tool at its item. Without an item, only an error is worth a row: `failureRow`. */
export function finishActivityItem(
  rows: TranscriptRow[],
  tool: string,
  args: ToolArguments,
  error: string | undefined,
  workspaceName: string,
  callKey: string | undefined,
  failureRow: RowMarks = {},
): TranscriptRow[] {
  const key = toolItemKey(callKey);
  let isKnown = false;
  const finishItem = (item: ActivityItem) => {
    if (item.key !== key || item.kind !== tool) return item;
    isKnown = true;
    if (!error) return withFields(item, { streaming: false, error: undefined, status: undefined });
    if (item.error === error) return item;
    return failedActivityItem(tool, args, error, workspaceName, callKey, item.label);
  };
  const finished = !key
    ? rows
    : changeRows(rows, row => {
        if (row.type !== 'tool_activity' || !row.items.some(item => item.key === key && item.kind === tool)) {
          return row;
        }
        const items = changeItems(row.items, finishItem);
        return withFields(row, { items, status: statusOf(row, items), error: error || row.error });
      });
  if (isKnown || !error) return finished;

  if (isExploreTool(tool) && key) {
    const added = addExploreItem(rows, toolActivityItem(tool, args, workspaceName, callKey));
    return finishActivityItem(added, tool, args, error, workspaceName, callKey);
  }
  const id = failureRow.id ?? `${key ?? `tool:${Date.now()}`}:failure`;
  return [
    ...completeActivityRows(rows),
    failedActivityRow({ ...failureRow, id }, tool, args, error, workspaceName),
  ];
}

function statusOf(row: ToolActivityRow, items: ActivityItem[]): ToolActivityRow['status'] {
  if (isPendingExploreRow(row)) return 'completed';
  const goesOn = row.group === 'explore' ? row.status === 'in_progress' : items.some(isStreaming);
  return goesOn ? 'in_progress' : endStatus(items);
}

const endStatus = (items: ActivityItem[]) => (items.some(({ error }) => error) ? 'failed' : 'completed');

interface CompletionOptions {
  /** Leaves rows alone in which a step still runs. */
  keepStreamingProgress?: boolean;
  /** Leaves groups of exploration steps open. */
  keepExploreProgress?: boolean;
}

export function completeActivityRows(
  rows: TranscriptRow[],
  { keepStreamingProgress, keepExploreProgress }: CompletionOptions = {},
): TranscriptRow[] {
  return changeRows(rows, row => {
    if (row.type !== 'tool_activity') return row;
    // A single step counts as completed from the start, but it may still run when the turn is stopped.
    const isSingle = isPendingExploreRow(row);
    if (row.status !== 'in_progress' && !isSingle) return row;
    if (keepStreamingProgress && row.items.some(isStreaming)) return row;
    if (keepExploreProgress && row.group === 'explore') return row;
    const items = finishStreamingItems(row.items);
    return withFields(row, { items, status: isSingle ? 'completed' : endStatus(items) });
  });
}

/** Adds to the thoughts of a group. Nothing when the thought needs a row of its own. */
export function appendReasoningToGroup(
  rows: TranscriptRow[],
  delta: string,
  done: boolean,
): TranscriptRow[] | undefined {
  const cleaned = dropLoadingStatusRows(dropBlankStreamingReplies(rows));
  const openGroup = openExploreGroupIndex(cleaned);
  if (openGroup !== -1) {
    const { items } = cleaned[openGroup] as ToolActivityRow;
    return withItems(cleaned, openGroup, appendReasoningItem(items, delta, done));
  }
  if (!delta && done) return undefined;
  const { messages, items } = collectPendingExplore(cleaned, { includeReasoning: false });
  if (items.length === 0) return undefined;
  return [...messages, newActivityRow('explore', appendReasoningItem(items, delta, done))];
}

function appendReasoningItem(items: ActivityItem[], delta: string, done: boolean): ActivityItem[] {
  const last = items.at(-1);
  if (last?.kind === 'reasoning') {
    const continued = withFields(last, continueThought({ ...last, text: last.text ?? '' }, delta, done));
    return continued === last ? items : items.with(-1, continued);
  }
  if (!delta && done) return items;
  const thought = { text: delta, streaming: !done };
  return [
    ...items,
    {
      key: `reasoning:${eventTime()}`,
      kind: 'reasoning',
      label: 'Thought',
      group: null,
      ...thought,
      ...reasoningTiming(thought),
    },
  ];
}

/** The changed fields of a thought. One that had stopped goes on in a new paragraph. */
export function continueThought(
  thought: { text: string; streaming: boolean; startedAt?: number; durationMs?: number },
  delta: string,
  done: boolean,
) {
  const separator = !thought.streaming && thought.text && delta ? '\n\n' : '';
  const streaming = !done;
  return {
    text: thought.text + separator + delta,
    streaming,
    ...reasoningTiming({ ...thought, streaming }),
  };
}

/** The exploration steps at the end that stand alone. `messages` are the rows before them. */
function collectPendingExplore(
  rows: TranscriptRow[],
  { includeReasoning = true } = {},
): { messages: TranscriptRow[]; items: ActivityItem[]; pendingToolCount: number } {
  const isCollected = (row: TranscriptRow) =>
    isPendingExploreRow(row) || (includeReasoning && row.type === 'reasoning');
  const start = rows.findLastIndex(row => !isCollected(row)) + 1;
  const items = rows
    .slice(start)
    .flatMap(row => (row.type === 'reasoning' ? reasoningItemFromRow(row) : (row as ToolActivityRow).items));
  return {
    messages: rows.slice(0, start),
    items,
    pendingToolCount: items.filter(({ kind }) => kind !== 'reasoning').length,
  };
}

export function reasoningItemFromRow({
  id,
  text,
  streaming,
  startedAt,
  durationMs,
}: ReasoningRow): ActivityItem {
  return {
    key: `reasoning:${id ?? Date.now()}`,
    kind: 'reasoning',
    label: 'Thought',
    group: null,
    text,
    streaming,
    startedAt,
    durationMs,
  };
}

function mergeActivityItems(items: ActivityItem[], added: ActivityItem[]): ActivityItem[] {
  return added.reduce(mergeActivityItem, items);
}

function mergeActivityItem(items: ActivityItem[], item: ActivityItem): ActivityItem[] {
  const index = items.findIndex(({ key, kind, streaming }) =>
    item.key ? key === item.key : !key && item.streaming && streaming && kind === item.kind,
  );
  return index === -1 ? [...items, item] : items.with(index, withFields(items[index]!, item));
}

function finishStreamingItems(items: ActivityItem[]): ActivityItem[] {
  return changeItems(items, item => {
    if (!item.streaming) return item;
    return item.kind === 'reasoning' ? { ...item, ...stoppedNow(item) } : { ...item, streaming: false };
  });
}

/** The next step ends a thought. */
function finishThoughts(items: ActivityItem[]) {
  return changeItems(items, item =>
    item.kind === 'reasoning' && item.streaming ? { ...item, ...stoppedNow(item) } : item,
  );
}

/** The position of the group that the next exploration step joins, or -1. */
function openExploreGroupIndex(rows: TranscriptRow[]): number {
  const index = lastSolidRowIndex(rows);
  return isOpenExploreGroup(rows[index]) ? index : -1;
}

/** An exploration step that has not been grouped yet. */
function isPendingExploreRow(row: TranscriptRow | undefined): boolean {
  return (
    row?.type === 'tool_activity' &&
    row.pendingExplore === true &&
    row.status === 'completed' &&
    row.group === null
  );
}

const isOpenExploreGroup = (row: TranscriptRow | undefined) =>
  row?.type === 'tool_activity' && row.group === 'explore' && row.status === 'in_progress';

/** From the last row back: the positions of the single steps, and of the open group before them. */
function* exploreRowsAtEnd(rows: TranscriptRow[]) {
  for (let index = rows.length - 1; index >= 0; index--) {
    const row = rows[index]!;
    if (isTransparentRow(row)) continue;
    const isGroup = isOpenExploreGroup(row);
    if (!isGroup && !isPendingExploreRow(row)) return;
    yield index;
    if (isGroup) return;
  }
}

function newActivityRow(group: ActivityGroup, items: ActivityItem[]): ToolActivityRow {
  return { id: nextActivityRowId(), type: 'tool_activity', status: 'in_progress', group, items };
}

function withItems(rows: TranscriptRow[], index: number, items: ActivityItem[]) {
  const row = rows[index] as ToolActivityRow;
  return row.items === items ? rows : rows.with(index, { ...row, items });
}

function changeItems(items: ActivityItem[], change: (item: ActivityItem) => ActivityItem) {
  const changed = items.map(change);
  return changed.every((item, index) => item === items[index]) ? items : changed;
}

const isStreaming = ({ streaming }: ActivityItem) => streaming;
