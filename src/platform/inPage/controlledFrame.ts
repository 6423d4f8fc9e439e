/** The browser's own element for pages of other sites; the standard types don't know it. */
export interface ControlledFrame extends HTMLElement {
  partition: string;
  src: string;
  reload(): void;
}

export interface DialogEvent extends Event {
  dialog: { ok(text: string): void; cancel(): void };
}

export interface LoadAbortEvent extends Event {
  url: string;
  isTopLevel: boolean;
  code: number;
  reason: string;
}

export interface LoadRedirectEvent extends Event {
  newUrl: string;
  isTopLevel: boolean;
}

export interface NewWindowEvent extends Event {
  targetUrl: string;
  window: { attach(frame: ControlledFrame): void; discard(): void };
}

export interface PermissionRequestEvent extends Event {
  permission: string;
  request: { allow(): void; deny(): void; url?: string };
}
