import type { BackgroundTaskOutput } from '../../../protocol/workspace/backgroundTasks.ts';

const TASK_OUTPUT_MAX_CHARS = 400_000;
/** With more left to read, what comes next would be gone again at once: then only the end is read. */
const MOST_PARTS = 2;

interface ShownOutput {
  text: string;
  /** Something that came before is not shown. */
  trimmed: boolean;
}

export const NO_OUTPUT: ShownOutput = { text: '', trimmed: false };

/** Keeps the end, from the beginning of a line on where there is one. */
export function addOutput(
  shown: ShownOutput,
  { text, truncatedHead }: { text: string; truncatedHead: boolean },
): ShownOutput {
  const all = shown.text + text;
  const isCut = all.length > TASK_OUTPUT_MAX_CHARS;
  const trimmed = shown.trimmed || truncatedHead || isCut;
  if (!isCut) return all === shown.text && trimmed === shown.trimmed ? shown : { text: all, trimmed };
  const end = all.length - TASK_OUTPUT_MAX_CHARS;
  const nextLine = all.indexOf('\n', end) + 1;
  // Of a single line that is longer, the end is shown.
  const isCutInLine = nextLine === 0 || nextLine === all.length;
  return { text: all.slice(isCutInLine ? end : nextLine), trimmed };
}

/** Reads on up to what the command has printed by now. Null tells `take` that there is no such command. */
export async function readUpToNow(
  offset: number,
  read: (offset: number) => Promise<BackgroundTaskOutput | null>,
  take: (part: BackgroundTaskOutput | null, startsAnew: boolean) => void,
) {
  for (let parts = 1; ; parts++) {
    const skipsToEnd = parts === MOST_PARTS + 1;
    // From there on, a long output is read near its end.
    const from = skipsToEnd ? 0 : offset;
    const part = await read(from);
    take(part, skipsToEnd);
    if (!part) return;
    // One answer holds only so much, and after the end nobody asks again.
    const isUpToDate = part.unfinishedLine !== undefined || skipsToEnd;
    if (part.nextOffset === from || (part.status === 'running' && isUpToDate)) return;
    offset = part.nextOffset;
  }
}
