/** The window's page, as far as pushing to it goes. */
export interface PushTarget {
  readonly destroyed: boolean;
  /** Dropped when the page is gone. */
  send(channel: string, ...payload: unknown[]): void;
}
