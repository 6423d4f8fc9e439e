/** A connected OpenAI Codex account. */
export interface CodexAccountEntry {
  /** "env" stands for a token from the environment, which is then the only account. */
  id: string;
  /** The e-mail address and the plan with " • " between them, as far as they are known. */
  label: string;
  /** New conversations take this account. */
  primary: boolean;
}

export interface CodexAccountList {
  /** The default account comes first. */
  accounts: CodexAccountEntry[];
  /** The account of the conversation that was asked about; it may have been disconnected meanwhile. */
  selected?: string;
}

export interface CodexUsageWindow {
  /** Percent of the limit, as the service gives it. */
  used: number;
  /** How long the window is. */
  seconds: number | null;
  /** Seconds since 1970. */
  reset: number | null;
}

export interface CodexUsageReading {
  /** Milliseconds since 1970 of the last successful reading; 0 when there was none. */
  checked: number;
  windows: CodexUsageWindow[];
  /** This reading has failed; the windows are those of the last successful one. */
  unavailable?: true;
}
