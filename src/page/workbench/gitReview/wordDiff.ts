import type { GitDiffRow } from './unifiedDiff.ts';

/** Part of a line, in UTF-16 units. */
interface TextRange {
  start: number;
  end: number;
}

/** The changed parts of both sides. */
type WordChanges = [removed: TextRange[], added: TextRange[]];

/** The comparison takes time and room by the square. */
const MOST_TOKENS = 240;
/** From here on a line was rewritten rather than edited. */
const REWRITTEN = 0.85;
const NOTHING: WordChanges = [[], []];

/** Lines that took each other's place, by row: the first removed one and the first added one after it, and so on. */
export function pairChangedLines(rows: readonly GitDiffRow[]): [removed: number, added: number][] {
  const pairs: [number, number][] = [];
  const endOfRun = (kind: GitDiffRow['kind'], start: number) => {
    let end = start;
    while (rows[end]?.kind === kind) end++;
    return end;
  };
  for (let index = 0; index < rows.length;) {
    const added = endOfRun('removed', index);
    const end = endOfRun('added', added);
    for (let place = 0; index + place < added && added + place < end; place++) {
      pairs.push([index + place, added + place]);
    }
    index = Math.max(end, index + 1);
  }
  return pairs;
}

export function wordDiff(removedText: string, addedText: string): WordChanges {
  const removed = tokensOf(removedText);
  const added = tokensOf(addedText);
  if (!removed.length || !added.length || Math.max(removed.length, added.length) > MOST_TOKENS) {
    return NOTHING;
  }
  const width = added.length + 1;
  /** The length of the longest common part of what follows from both places on. */
  const common = new Uint8Array((removed.length + 1) * width);
  for (let left = removed.length - 1; left >= 0; left--) {
    for (let right = added.length - 1; right >= 0; right--) {
      const place = left * width + right;
      common[place] =
        removed[left]!.text === added[right]!.text
          ? common[place + width + 1]! + 1
          : Math.max(common[place + width]!, common[place + 1]!);
    }
  }

  const changes: WordChanges = [[], []];
  let [left, right] = [0, 0];
  while (left < removed.length || right < added.length) {
    const place = left * width + right;
    if (left < removed.length && removed[left]!.text === added[right]?.text) {
      left++;
      right++;
    } else if (
      right === added.length ||
      (left < removed.length && common[place + width]! >= common[place + 1]!)
    ) {
      extend(changes[0], removed[left++]!);
    } else {
      extend(changes[1], added[right++]!);
    }
  }
  const isRewritten = [removedText, addedText].every(
    (text, side) =>
      changes[side]!.reduce((sum, { start, end }) => sum + end - start, 0) / text.length >= REWRITTEN,
  );
  return isRewritten ? NOTHING : changes;
}

interface Token extends TextRange {
  text: string;
}

/** Words, white space, and all others one by one: whole characters, so that no mark splits one. */
function tokensOf(text: string): Token[] {
  const tokens: Token[] = [];
  for (const { 0: token, index } of text.matchAll(/\s+|[\w$]+|./gsu)) {
    tokens.push({ text: token, start: index, end: index + token.length });
    if (tokens.length > MOST_TOKENS) break;
  }
  return tokens;
}

function extend(ranges: TextRange[], { start, end }: TextRange) {
  const last = ranges.at(-1);
  if (last?.end === start) last.end = end;
  else ranges.push({ start, end });
}

/** Marks parts of a line's text in its HTML. Marks never reach over a tag. */
export function markDiffWords(html: string, ranges: readonly TextRange[]): string {
  if (ranges.length === 0) return html;
  let marked = '';
  let position = 0;
  let isOpen = false;
  let next = 0;
  const setOpen = (open: boolean) => {
    if (open !== isOpen) marked += open ? '<mark class="diff-word">' : '</mark>';
    isOpen = open;
  };
  // An entity stands for one character.
  for (const [piece] of html.matchAll(/<[^>]*>|&[^;]{0,7};|[^]/g)) {
    if (piece.length > 1 && piece.startsWith('<')) {
      setOpen(false);
    } else {
      while (next < ranges.length && position >= ranges[next]!.end) next++;
      setOpen(next < ranges.length && position >= ranges[next]!.start);
      position++;
    }
    marked += piece;
  }
  setOpen(false);
  return marked;
}
