// A page of the built-in browser, as the window layer offers it to the main process.
import type { Off } from './off.ts';
import type { Rect } from './rect.ts';

export type Size = { width: number; height: number };

/** A key press in a guest page. */
export interface KeyInput {
  type: 'keyDown' | 'keyUp';
  code: string;
  repeat: boolean;
  metaKey: boolean;
  ctrlKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
  isComposing: boolean;
}

export interface Picture {
  readonly empty: boolean;
  size(): Size;
  /** One side given keeps the proportions. */
  resize(o: Partial<Size>): Picture;
  png(): Promise<Uint8Array>;
}

export interface GuestPage {
  readonly id: number; // `webContentsId`; process-wide, never reused
  readonly destroyed: boolean;
  url(): string;
  title(): string; // synchronous, current
  loadingMainFrame(): boolean;
  load(url: string): Promise<void>; // rejects with the loader's error
  stop(): void;
  reload(o?: { ignoreCache: boolean }): void;
  capture(rect?: Rect): Promise<Picture>; // visible area, guest pixels; empty when not drawn
  run(script: string): Promise<unknown>; // for innerWidth and innerHeight
  /** User and agent navigations, history moves and every redirect; cancel() is synchronous
   *  and leaves the shown document in place. */
  onWillNavigate(fn: (e: { url: string; cancel(): void }) => void): Off;
  /** A new document is on its way, in any frame; absent = main. Moves within a document don't count. */
  onNavigationStart(fn: (e: { mainFrame?: boolean }) => void): Off;
  onLoadFinished(fn: () => void): Off; // not after a failure
  onLoadStopped(fn: () => void): Off; // in every case
  onLoadFailed(fn: (e: { code: number; description: string; url: string; mainFrame: boolean }) => void): Off;
  onConsole(fn: (m: { level: string; message: string }) => void): Off;
  /** Always denied: window.open gives null and no window appears. */
  onWindowRequest(fn: (url: string) => void): Off;
  /** Keys that belong to the application while the guest has the focus; neither guest nor host page sees them.
   *  A page's event cannot wait for another process, so `takes` is asked beforehand about every combination
   *  (key-downs, never repeats) and may depend on nothing else. `onTaken` hears each press, repeats too. Only
   *  while `onGuestAttached` runs; throws later. */
  takeKeys(takes: (key: KeyInput) => boolean, onTaken: (key: KeyInput) => void): void;
  /** The USER's input only, never what scripts or the debugger dispatch: it takes control from the agent. Keys
   *  that the application takes don't count. */
  onUserInput(fn: (kind: 'keyboard' | 'mouseDown' | 'mouseWheel' | 'contextMenu' | 'other') => void): Off;
  onDestroyed(fn: () => void): Off; // once: tab closed, crashed, window gone
  readonly debugger: GuestDebugger;
}
export interface GuestDebugger {
  /** True while attach() holds, and while the user's developer tools are open on the guest
   *  ("Close DevTools for this tab before using the browser debugger."). */
  attached(): boolean;
  attach(version: '1.3'): void; // throws when attached() is true
  /** Own protocol session: detaching drops its enabled domains, node ids and pre-load scripts. */
  detach(): void;
  /** Rejects with the protocol's message. `Page.reload` reloads the guest only. */
  send(method: string, params?: object): Promise<any>;
  onDetach(fn: () => void): Off; // from any side
  onMessage(fn: (method: string, params: any) => void): Off;
}
