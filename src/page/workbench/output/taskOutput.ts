const TASK_OUTPUT_MAX_CHARS = 400_000;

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
