// A page of the built-in browser, as the window layer offers it to the main process.
import type { Off } from '../values/off.ts';
import type { Rect } from '../values/rect.ts';

export type Size = { width: number; height: number };

/** A key press in a guest page. */
export interface KeyInput {
  code: string;
  repeat: boolean;
  metaKey: boolean;
  ctrlKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
  isComposing: boolean;
}

/** Behind one that leads out of the page, what is typed is for where it leads. */
export type TakenKey = true | 'leadsOut';

export interface PageDialog {
  /** A "resend" is none of the page's own: to reload it would send its form again. */
  kind: 'alert' | 'confirm' | 'prompt' | 'resend';
  /** Of the frame that asks. */
  url: string;
  message: string;
  /** What stands in the field of a prompt. */
  value: string;
  /** It comes between Control and the next key, which may lead out of the page. */
  leavesKeyboard?: boolean;
}

/** The path is where the file lies in the end, perhaps by another name. */
export type PageDownload =
  { state: 'running' | 'failed'; name: string } | { state: 'saved'; path: string } | { state: 'refused' };

export interface Picture {
  readonly empty: boolean;
  size(): Size;
  /** One side given keeps the proportions. */
  resize(size: Partial<Size>): Picture;
  png(): Promise<Uint8Array>;
}

export interface GuestPage {
  /** No other page of this process ever has the same. */
  readonly id: number;
  readonly destroyed: boolean;
  url(): string;
  title(): string;
  /** The shown document answers a form. Reloading sends that again. */
  posted(): boolean;
  loadingMainFrame(): boolean;
  /** Another document has been asked for, and nothing of it has come yet. Until then the debugger gets no answer. */
  leavingDocument(): boolean;
  /** Resolves when the page has stopped loading; rejects when the address can't be loaded. */
  load(url: string): Promise<void>;
  stop(): void;
  /** Asks the user first when that sends a form again. */
  reload(options?: { ignoreCache: boolean }): void;
  /** Of the visible area, or the part of it that is given in the page's own pixels. Empty when the page is not drawn. */
  capture(rect?: Rect): Promise<Picture>;
  run(script: string): Promise<unknown>;
  /** It takes itself for the one that has the focus, wherever the user's keys go. */
  seemFocused(seems: boolean): void;
  /** Before the user or the agent gets to another address, by redirects too. Cancelled, the shown document stays. */
  onWillNavigate(fn: (event: { url: string; cancel(): void }) => void): Off;
  /** A new document is on its way. Moves within a document don't count. */
  onNavigationStart(fn: (event: { mainFrame: boolean }) => void): Off;
  /** Not after a failure. */
  onLoadFinished(fn: () => void): Off;
  /** In every case. */
  onLoadStopped(fn: () => void): Off;
  onLoadFailed(
    fn: (event: { code: number; description: string; url: string; mainFrame: boolean }) => void,
  ): Off;
  onConsole(fn: (message: { level: string; message: string }) => void): Off;
  /** The browser saves a file for its user. `ended` resolves when that has come to its end, whatever becomes of the page. */
  onDownload(fn: (ended: Promise<unknown>) => void): Off;
  /** The page wanted to save a file, which only its user may start. */
  onDownloadRefused(fn: (url: string) => void): Off;
  /** What the page asks by `alert`, `confirm` or `prompt`. It stands still until its user answers. */
  dialog(): PageDialog | null;
  onDialog(fn: (dialog: PageDialog) => void): Off;
  /** The page wanted a new window. None opens. */
  onWindowRequest(fn: (url: string) => void): Off;
  /** The user has clicked on a `mailto:` link. Nothing opens by itself. */
  onMailRequest(fn: (url: string) => void): Off;
  /** Keys that belong to the application while the guest has the focus; neither guest nor host page sees them.
   *  A page's event cannot wait for another process, so `takes` is asked beforehand about every combination
   *  (key-downs, never repeats) and may depend on nothing else. `onTaken` hears each press, repeats too. Only
   *  while `onGuestAttached` runs; throws later. */
  takeKeys(takes: (key: KeyInput) => TakenKey | false, onTaken: (key: KeyInput) => void): void;
  /** The user's own input, never what scripts or the debugger dispatch. Keys that the application takes don't count. */
  onUserInput(fn: (kind: 'keyboard' | 'mouseDown' | 'mouseWheel' | 'contextMenu' | 'other') => void): Off;
  /** Once: its tab or the window has closed, or it has crashed. */
  onDestroyed(fn: () => void): Off;
  readonly debugger: GuestDebugger;
}

export interface GuestDebugger {
  /** Also true while the user's developer tools are open on the page. */
  attached(): boolean;
  /** Throws when `attached` is true. */
  attach(): void;
  /** Takes along the enabled domains, node ids and pre-load scripts. */
  detach(): void;
  /** Rejects with the protocol's message. `Page.reload` reloads the guest only. */
  send(method: string, params?: object): Promise<any>;
  /** From any side. */
  onDetach(fn: () => void): Off;
  onMessage(fn: (method: string, params: any) => void): Off;
}
