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
const MOST_SIZES = 10;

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

/** A shell draws its prompt anew for each size while a splitter is dragged. Drawn again and again in the last of them, it looks
 *  the same, as long as it stays in its row. */
function joinRedrawn(parts: Part[]): Part[] {
  const joined: Part[] = [];
  let before = '';
  for (const [index, part] of parts.entries()) {
    const next = parts[index + 1];
    before += part.output;
    const leavesRow = /\n|\x1b(?:[78DEM]|\[[\d;?]*[^\d;?JKhlm])/.test(part.output);
    if (next && !leavesRow && withoutControlSequences(part.output).length < next.columns) continue;
    joined.push({ ...part, output: before });
    before = '';
  }
  return joined;
}
