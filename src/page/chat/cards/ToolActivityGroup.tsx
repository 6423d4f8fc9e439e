/*
 * Shows a run of tool steps as bare lines or under a fold header with a summary title. The items
 * are read into entries, and each entry is drawn by a memoised component as a label or a reasoning
 * block. The fold follows the running state: it opens when a run starts and closes when it ends,
 * and in between the user may toggle it.
 */
import { memo, useContext, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { classNames } from '../../kit/react/classNames.ts';
import { lineOf } from '../../kit/text/lineOf.ts';
import { RevealedNames } from '../../kit/text/RevealedName.tsx';
import type { ToolActivityRow } from '../../rows/types.ts';
import { readActivity, activitySummaryTitle, type ActivityEntry } from './activityEntries.ts';
import { PictureFolder } from '../markdown/TextPicture.tsx';
import { FoldHeader } from './FoldHeader.tsx';
import { ReasoningBlock } from './ReasoningBlock.tsx';
import './ToolActivityGroup.css';

/** Files read, folders listed, searches: single lines, or one that sums them up. */
export function ToolActivityGroup({ message: { items, status, group } }: { message: ToolActivityRow }) {
  const workspaceRoot = useContext(PictureFolder);
  const activity = useMemo(() => readActivity(items, workspaceRoot), [items, workspaceRoot]);
  const { entries } = activity;
  const running = status === 'in_progress';
  const [open, setOpen] = useState(running);
  const [wasRunning, setWasRunning] = useState(running);
  // Setting state while rendering makes React render again at once, before the old fold is
  // painted. The comparison limits this to a change of running, so a user's toggle in between is
  // kept.
  if (running !== wasRunning) {
    setWasRunning(running);
    setOpen(running);
  }
  const list = useRef<HTMLDivElement>(null);
  // Scrolls to the newest step before the browser paints. The trigger is the number of items, so
  // text that grows within an existing item doesn't scroll the list.
  useLayoutEffect(() => {
    if (running && open && list.current) list.current.scrollTop = list.current.scrollHeight;
  }, [running, open, items.length]);

  // Has to stay below the hooks, which React needs in the same order on each render.
  if (entries.length === 0) return null;
  // An 'explore' group of one or two labels needs no header once it has ended; a reasoning entry
  // or a third label brings the header in. Other groups are plain only with a single entry,
  // whatever its type.
  const isPlain =
    group === 'explore'
      ? entries.length <= 2 && entries.every(({ type }) => type === 'label')
      : entries.length === 1;
  const lines = entries.map((entry, index) => (
    <Entry key={entry.type === 'reasoning' ? entry.key : index} entry={entry} />
  ));
  if (!running && isPlain) return <div className="activity-lines">{lines}</div>;
  return (
    <div className="activity-group">
      <FoldHeader open={open} title={open ? 'Collapse' : 'Expand'} onToggle={() => setOpen(!open)}>
        {activitySummaryTitle(activity, status)}
      </FoldHeader>
      {open && (
        <div ref={list} className={running ? 'activity-lines tool-activity-stream' : 'activity-lines'}>
          {lines}
        </div>
      )}
    </div>
  );
}

/** Settled lines stay as they are while their group grows. */
const Entry = memo(
  function Entry({ entry }: { entry: ActivityEntry }) {
    if (entry.type === 'label') return <ActivityLabel {...entry} />;
    const { type: _, key, ...thought } = entry;
    return <ReasoningBlock {...thought} embedded />;
  },
  (before, after) => {
    // readActivity builds new entry objects whenever it runs, so comparing by identity would
    // redraw each line. Taking the keys of both sides makes a field that appears or vanishes, such
    // as error, count as a change.
    const fields = new Set([...Object.keys(before.entry), ...Object.keys(after.entry)]) as Set<
      keyof ActivityEntry
    >;
    return [...fields].every(field => before.entry[field] === after.entry[field]);
  },
);

/** One step, its first word set off from the rest. */
function ActivityLabel({ label, error, ...entry }: { label: string; place?: string; error?: string }) {
  // The entry's own place is used only when splitLabel gives none. For a Grep label it gives a
  // string, perhaps empty, and that one counts.
  const { head, rest, place = entry.place } = splitLabel(label.trim());
  return (
    <div className="activity-label">
      {head && <b>{head}</b>}
      {rest && <OverflowTitleText text={rest} />}
      {place && <span className="activity-place">in {lineOf(place)}</span>}
      {error && <OverflowTitleText text={error} className="activity-error" />}
    </div>
  );
}

function splitLabel(label: string): { head?: string; rest?: string; place?: string } {
  if (label.startsWith('Grep ')) {
    // 'Grep foo · src · lib' gives the pattern 'foo' and the place 'src · lib'.
    const [pattern, ...places] = label.slice('Grep '.length).split(' · ');
    return { head: 'Grep', rest: pattern, place: places.join(' · ') };
  }
  const colon = label.indexOf(': ');
  // The colon stays with the head: 'Web search: cats' becomes 'Web search:' and 'cats'.
  if (colon > 0) return { head: label.slice(0, colon + 1), rest: label.slice(colon + 1).trim() };
  const [word = '', ...others] = label.split(/\s+/);
  // 'Read upload.ts' becomes 'Read' and 'upload.ts'; a single word has no head and isn't set in
  // bold.
  return others.length > 0 ? { head: word, rest: label.slice(word.length).trim() } : { rest: word };
}

/** Has a tooltip only while it is cut off. */
function OverflowTitleText({ text, className }: { text: string; className?: string }) {
  const ref = useRef<HTMLSpanElement>(null);
  const [isCut, setIsCut] = useState(false);
  useEffect(() => {
    const element = ref.current!;
    // Both widths are rounded to whole pixels, so a difference of 1 doesn't count as cut off. The
    // observer also reports once when it starts, which gives the first measurement.
    const observer = new ResizeObserver(() => setIsCut(element.scrollWidth - element.clientWidth > 1));
    observer.observe(element);
    return () => observer.disconnect();
  }, [text]);
  return (
    <span ref={ref} className={classNames('overflow-text', className)} title={isCut ? text : undefined}>
      <RevealedNames text={lineOf(text)} />
    </span>
  );
}
