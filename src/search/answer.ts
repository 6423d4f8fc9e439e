/** For one run of the program. */
export interface Request {
  command: string;
  options: string[];
  /** What came on the standard input. */
  input: string;
  /** The process that ran the program. */
  caller: number;
}

/** What a run of the program says in the end. */
export interface Answer {
  /** 0 when all is well, or 1 when a search found nothing, or one of those below. */
  code: number;
  output: string;
  /** Why there is no better answer; empty when all is well. */
  reason: string;
}

export function leaveToRipgrep(reason: string): Answer {
  return { code: 10, output: '', reason };
}

/** There is no index, and there will be none for a while: whoever asked can spare the next questions. */
export function withoutIndex(reason: string): Answer {
  return { code: 11, output: '', reason };
}

/** Leaves a search to ripgrep as well, but promises nothing about the index. */
export function notReady(reason: string): Answer {
  return { code: 2, output: '', reason };
}
