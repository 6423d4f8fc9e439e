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

/** Each part in the size for which it was printed, or a line that is drawn again and again would be there each time. */
export function readKeptOutput(terminal: OutputReader, kept: string, done: () => void) {
  // From here on, sizes and what was printed for them take turns.
  const [first, ...parts] = kept.split(SIZE_MARK);
  terminal.write(first!);
  for (let index = 0; index < parts.length; index += 2) {
    const [columns, rows] = parts[index]!.split(';').map(Number);
    terminal.write('', () => terminal.resize(columns!, rows!));
    terminal.write(parts[index + 1]!);
  }
  terminal.write('', done);
}
