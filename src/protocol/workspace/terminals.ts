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

/** Stands around the sizes in kept output. Programs may print it, too, but terminals take no notice. */
export const SIZE_MARK = '\0';
/** While a splitter is dragged, a shell prints so much anew for each size. To pass through them all would take long. */
const PROMPT_CHARS = 500;

interface OutputReader {
  write(output: string, done?: () => void): void;
  resize(columns: number, rows: number): void;
}

/** Each part in the size for which it was printed, or a line that is drawn again and again would be there each time. */
export function readKeptOutput(terminal: OutputReader, kept: string, done: () => void) {
  // From here on, sizes and what was printed for them take turns.
  const [first, ...parts] = kept.split(SIZE_MARK);
  terminal.write(first!);
  let output = '';
  for (let index = 0; index < parts.length; index += 2) {
    output += parts[index + 1]!;
    if (index > 0 && index < parts.length - 2 && output.length < PROMPT_CHARS) continue;
    const [columns, rows] = parts[index]!.split(';').map(Number);
    terminal.write('', () => terminal.resize(columns!, rows!));
    terminal.write(output);
    output = '';
  }
  terminal.write('', done);
}
