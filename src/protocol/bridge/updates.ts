/** How far an update of the application has come; "disabled" where there are none. */
export type UpdateState =
  | { status: 'disabled' | 'idle' | 'checking' | 'error' }
  /** "ready" updates are installed when the application ends. */
  | { status: 'downloading' | 'ready'; version: string };
