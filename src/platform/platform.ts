// What the application asks of the window layer. The comments say what callers rely on.
import type { GuestPage, GuestDebugger, KeyInput, Picture, Size } from '../protocol/guestPage.ts';
import type { Off } from '../protocol/off.ts';
import type { Rect } from '../protocol/rect.ts';

export type { GuestDebugger, GuestPage, KeyInput, Off, Picture, Rect, Size };

// ---------------------------------------------------------------- process
export interface App {
  setName(name: string): void;
  readonly packaged: boolean; // installed build, not a checkout
  readonly version: string; // same text the page carries at build time
  readonly appDir: string; // holds dist/renderer and build/
  readonly resourcesDir: string; // ovsearch, reviewed local servers, icon-win.ico
  /** Settable only before lock(); absolute; Chromium's profile lives under it. */
  userDataDir: string;
  /** One holder per userDataDir. False: the caller quits at once; nothing later in
   *  start-up may open a window or write to disk. A crashed holder's lock is stale.
   *  Awaited in place, so the order of the start-up steps stays. */
  lock(): Promise<boolean>;
  /** In the holder, once per refused launch; its arguments are not used. */
  onSecondInstance(fn: () => void): Off;
  /** Resolves after the synchronous start-up code has run; no window before it. */
  whenReady(): Promise<void>;
  /** The last browser with this profile ended abruptly, so what its pages had stored in its last seconds may be
   *  missing. Known once a page has loaded. */
  readonly isPageStorageOld: boolean;
  /** A request: emits beforeQuit EVERY time. Not cancelled: windows close, process exits.
   *  Cancelled: everything keeps running, a later quit() asks again. Menu Quit, the last
   *  window closing, the updater and SIGINT/SIGTERM all come through here. */
  quit(): void;
  onBeforeQuit(fn: (e: { cancel(): void }) => void): Off; // synchronous decision
  /** Not emitted while a quit is closing the windows. Caller quits, except on macOS. */
  onAllWindowsClosed(fn: () => void): Off;
  onActivate(fn: () => void): Off; // macOS dock click
  setDockIcon(path: string): void; // macOS; unreadable image: no-op
  /** Runs a script instead of the application: environment probe, local MCP servers.
   *  Plain Node: process.execPath, no variables. */
  readonly scriptMode: { executable: string; env: Record<string, string> };
}

// ---------------------------------------------------------------- window
export interface WindowOptions {
  width: number;
  height: number;
  minWidth: number;
  minHeight: number; // 1440 940 480 720
  title: string;
  icon?: string;
  backgroundColor: string; // "#f5f5f4"
  titleBar: 'system' | 'insetButtons' | { color: string; symbolColor: string; height: number }; // Windows overlay
  bridge: string; // script source, see BridgeContext
}
export interface AppWindow {
  readonly destroyed: boolean;
  readonly page: AppPage;
  /** Resolves when loading has finished; rejects on failure, the window stays open. */
  load(target: { url: string } | { file: string }): Promise<void>;
  readonly minimized: boolean;
  restore(): void;
  focus(): void;
  contentSize(): Size; // window units, for menu clamping
  setTitleBarOverlay(c: { color: string; symbolColor: string }): void; // height stays
  hideMenuBar(): void;
  /** The user wants to close it, but its page objects by `beforeunload`. It stays. */
  onCloseRefused(fn: () => void): Off;
  close(): void; // whatever the page says, as quitting does too
  onClosed(fn: () => void): Off; // once; page already destroyed
}
export interface AppPage {
  readonly destroyed: boolean; // also true once its process died
  /** Push. FIFO per page, in one order with request answers. Gone: dropped, never queued. */
  send(channel: string, ...payload: unknown[]): void;
  /** A push that resolves when the page has dealt with it or is gone, for whoever would send too fast. */
  deliver(channel: string, ...payload: unknown[]): Promise<void>;
  /** Resolves when the page has drawn what was sent. At once while it loads, is gone or doesn't answer: then
   *  nobody should wait for it. */
  keptUp(): Promise<void>;
  zoomFactor(): number; // 1.25 after zooming in
  edit(command: 'cut' | 'copy' | 'paste'): void; // acts on focus and selection
  openDevTools(dock: 'right'): void;
  /** Both always refused by the layer, the document stays; handler opens http(s) outside.
   *  Includes target=_blank, form posts and files dropped on the page. A reload of the same
   *  address is allowed and starts the bridge anew. */
  onNavigateAway(fn: (url: string) => void): Off;
  onWindowRequest(fn: (url: string) => void): Off;
  onConsole(
    fn: (m: {
      level: 'debug' | 'info' | 'warning' | 'error';
      message: string;
      source?: string;
      line?: number;
    }) => void,
  ): Off;
  onProcessGone(fn: (e: { reason: string; exitCode: number }) => void): Off;
  /** The document is gone with everything in it: a reload, a crash, or the window has closed. */
  onEnded(fn: () => void): Off;
  /** Before a guest exists. cancel(): never created, page told nothing. Guests always run
   *  sandboxed, without bridge or Node access; the partition comes from the page. */
  onGuestAttaching(fn: (e: { url: string; partition: string; cancel(): void }) => void): Off;
  /** Before the guest's first request, so the navigation guard sees it, and before the page
   *  can learn the id: a sync naming an unattached id loses it. */
  onGuestAttached(fn: (guest: GuestPage) => void): Off;
}

// ---------------------------------------------------------------- channels
export interface Caller {
  page: AppPage;
  window: AppWindow | null;
  mainFrame: boolean;
}
export interface MainChannels {
  /** One handler per channel. Calls START in arrival order; the handler's part before its
   *  first await runs undivided (run exclusivity depends on it). Answered exactly once.
   *  Arguments are positional plain data; undefined must arrive as undefined, not null
   *  (defaults: side-chat retry, codex-accounts id). */
  handle(channel: string, fn: (from: Caller, ...args: any[]) => unknown): void;
  /** One-way; a throw is logged. */
  on(channel: string, fn: (from: Caller, ...args: any[]) => void | Promise<void>): void;
}
// ---------------------------------------------------------------- dialogs, menu, system
export interface Dialogs {
  /** Index of the button pressed; Escape or closing = cancelId; no buttons given = one, "OK".
   *  Works without any window (update prompt on macOS). */
  message(o: {
    type: 'info' | 'error' | 'question' | 'warning';
    message: string;
    detail?: string;
    buttons?: string[];
    defaultId?: number;
    cancelId?: number;
    parent?: AppWindow;
  }): Promise<number>;
  /** Absolute path, or null when cancelled; new folders can be made in it. */
  pickFolder(o: { title: string; parent: AppWindow }): Promise<string | null>;
}
export type Role =
  | 'about'
  | 'services'
  | 'hide'
  | 'hideOthers'
  | 'unhide'
  | 'quit'
  | 'close'
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'delete'
  | 'selectAll'
  | 'zoomIn'
  | 'zoomOut'
  | 'resetZoom';
export type MenuItem =
  | { separator: true }
  | { role: Role; label?: string }
  | { id?: string; label: string; accelerator?: string; enabled?: boolean; click(): void };
export interface TopMenu {
  label: string;
  standard?: 'window' | 'help';
  items: MenuItem[];
}
export interface Menu {
  /** Replaces the whole menu; called again on every updater state. An accelerator fires only
   *  when the page did not cancel the key (it cancels matched pane shortcuts);
   *  while a guest has the focus, when `onKey` did not take it. */
  install(menu: TopMenu[]): void;
  setAboutPanel(o: { name: string; version: string; website: string }): void;
  /** Window units. Resolves when the menu has closed, chosen or not. */
  popup(topIndex: number, window: AppWindow, x: number, y: number): Promise<void>;
}
export interface SystemShell {
  openExternal(url: string): Promise<void>; // rejects when no browser could be started
  openPath(path: string): Promise<string>; // "" = opened, else the error text
  reveal(path: string): void; // selected in the file manager
  /** Moves the entry itself (a link, not its target); rejects, never deletes for good. */
  trash(path: string): Promise<void>;
  copyText(text: string): Promise<void>; // remote attach link
}

// ---------------------------------------------------------------- updates
export interface UpdateFacility {
  configure(o: {
    folder: string;
    channel: 'latest' | 'beta';
    singleRange: true;
    prerelease: boolean;
    downgrade: false;
    autoDownload: true;
    installOnQuit: true;
  }): void;
  /** Resolves after checking (null: nothing newer); `download` settles with the download.
   *  Every failure emits "error" first, then rejects. */
  check(): Promise<{ download?: Promise<unknown> } | null>;
  on(
    e: 'checking' | 'available' | 'none' | 'downloaded' | 'error',
    fn: (x: { version?: string; error?: unknown }) => void,
  ): Off;
  /** Asks App.quit(); installs and starts again at the exit that finally happens. Downloads
   *  lie in <cache>/<name>-updater/pending with update-info.json {fileName}. */
  quitAndInstall(o: { silent: false; relaunch: true }): void;
}
export interface Platform {
  app: App;
  channels: MainChannels;
  dialogs: Dialogs;
  menu: Menu;
  system: SystemShell;
  updater: UpdateFacility;
  /** Never rejects: what cannot be read gives an empty picture. */
  decode(bytes: Uint8Array): Promise<Picture>;
  openWindow(o: WindowOptions): AppWindow;
  windows(): AppWindow[];
  focusedWindow(): AppWindow | null;
}
