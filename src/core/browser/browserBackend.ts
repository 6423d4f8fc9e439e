/** What the agent's browser tools do it with. Errors carry the text for the agent. */
export interface BrowserBackend {
  readonly control: {
    /** A run of the conversation begins; the user's take-over of the last one is over. */
    begin(sessionId: string): void;
    end(sessionId: string): void;
  };
  /** Carries out one tool whose arguments were checked. */
  run(
    sessionId: string,
    tool: string,
    args: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<BrowserToolResult>;
  releaseControl(sessionId: string): void;
  cancel(sessionId: string, reason?: string): void;
  waitForCleanup(sessionId: string): Promise<void>;
}

export interface BrowserToolResult {
  content: ({ type: 'text'; text: string } | { type: 'image'; data: string; mimeType: 'image/png' })[];
  isError?: true;
}
