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
