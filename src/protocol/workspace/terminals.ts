import { withoutControlSequences } from '../values/terminalText.ts';

/** The bottom dock, or a tab of the workbench. */
export type TerminalPlacement = 'dock' | 'workbench';

export interface TerminalRecord {
  id: string;
  title: string;
  /** The folder that the shell was started in. */
  cwd: string;
  /** The shell's program. */
  shell: string;
  pid: number;
  /** In milliseconds. */
  createdAt: number;
  /** The conversation that it belongs to. */
  ownerSessionId: string;
  placement: TerminalPlacement;
}

export type TerminalEvent =
  | { type: 'created'; terminal: TerminalRecord }
  | { type: 'data'; id: string; data: string }
  | { type: 'exit'; id: string; exitCode: number; signal?: number };

export interface TerminalSize {
  columns: number;
  rows: number;
}

/** Stands around the sizes in kept output. What programs print of it is left out there; terminals take no notice of it. */
export const SIZE_MARK = '\0';

interface OutputReader {
  write(output: string, done?: () => void): void;
  resize(columns: number, rows: number): void;
}

/** What was printed in one size. */
interface Part {
  columns: number;
  rows: number;
  output: string;
}

/** For each more, thousands of lines have to be wrapped anew. What is shorter than these parts is shown in the present size. */
const MOST_SIZES = 30;

/** Each part in the size for which it was printed, or a line that is drawn again and again would be there each time. */
export function readKeptOutput(terminal: OutputReader, kept: string, done: () => void) {
  const [first, ...marked] = kept.split(SIZE_MARK);
  terminal.write(first!);
  const marks: Part[] = [];
  // From there on, sizes and what was printed for them take turns.
  for (let index = 0; index < marked.length; index += 2) {
    const [columns, rows] = marked[index]!.split(';').map(Number);
    marks.push({ columns: columns!, rows: rows!, output: marked[index + 1]! });
  }
  const parts = joinRedrawn(marks);
  const present = parts.at(-1);
  const lengths = parts.map(({ output }) => output.length).sort((a, b) => b - a);
  const tooShort = lengths[MOST_SIZES] ?? -1;
  for (const part of parts) {
    const { columns, rows } = part.output.length > tooShort ? part : present!;
    terminal.write('', () => terminal.resize(columns, rows));
    terminal.write(part.output);
  }
  terminal.write('', done);
}

/** Without anything that moves the cursor elsewhere. */
const WORDS = /^[^\r\n\x1b]+$/;
/** The way back to where something starts, and what is drawn anew from there. Some shells set a title and colours first. */
const REDRAWN =
  /^((?:\x1b(?:\[[\d;]*[Am]|\(B|\][^\x07\x1b]*\x07))*\r(?:\r|\x1b\[[\d;]*[AJKm])*(?<=[\rAJK]))([^]+)$/;

/** While a splitter is dragged, a shell draws its prompt anew for each size, and words go on in their row: both need only the last
 *  of these sizes. */
function joinRedrawn(parts: Part[]): Part[] {
  const joined: Part[] = [];
  for (const [index, part] of parts.entries()) {
    const last = joined.at(-1);
    const goesOn = WORDS.test(part.output) && WORDS.test(parts[index - 1]?.output ?? '');
    const output = last && (goesOn ? last.output + part.output : drawnOnce(last, part.output));
    if (output) joined.pop();
    joined.push({ ...part, output: output ?? part.output });
  }
  return joined;
}

/** The second in place of the first, if it draws the same anew. A shell goes up as many rows as its prompt had in the size before, so
 *  only the first way back is right: with the prompt not drawn in between, the next ones would take away lines above it. */
function drawnOnce(first: Part, second: string): string | undefined {
  const [, firstWayBack, before = ''] = REDRAWN.exec(first.output) ?? [];
  const [, wayBack = '', drawn = ''] = REDRAWN.exec(second) ?? [];
  const text = withoutBreaks(before);
  if (!text || !withoutBreaks(drawn).startsWith(text)) return undefined;
  // What starts further down are new lines that say the same.
  const isInPlace =
    rowsUp(wayBack) >= rowsDown(before, first.columns) && drawn.startsWith('\n') === before.startsWith('\n');
  return isInPlace ? firstWayBack + drawn : undefined;
}

/** Take two columns. */
const WIDE = /[\p{Emoji_Presentation}\p{Script=Han}\p{Script=Hangul}\u3000-\u30ff\uff01-\uff60]/gu;

/** From where it starts to where it ends. */
function rowsDown(output: string, columns: number): number {
  const filled = output.replace(/\x1b\[(\d*)C/g, (_, count) =>
    ' '.repeat(Math.min(Number(count || 1), columns)),
  );
  const pieces = withoutControlSequences(filled)
    .replace(WIDE, '  ')
    .split(/[\r\n]/);
  const wrapped = pieces.reduce((rows, { length }) => rows + Math.max(0, Math.ceil(length / columns) - 1), 0);
  return wrapped + output.split('\n').length - 1 - rowsUp(output);
}

function rowsUp(output: string): number {
  return [...output.matchAll(/\x1b\[(\d*)A/g)].reduce((sum, [, rows]) => sum + Number(rows || 1), 0);
}

/** Shells add some where a prompt fills its row to the edge, and go to and fro for what stands at the right one. */
function withoutBreaks(output: string) {
  return output.replace(/\s+|\x1b\[\d*[ACDK]/g, '');
}
