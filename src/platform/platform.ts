// What the application asks of the window layer. The comments say what callers rely on.
import type { GuestPage, GuestDebugger, KeyInput, Picture, Size } from '../protocol/browser/guestPage.ts';
import type { Off } from '../protocol/values/off.ts';
import type { Rect } from '../protocol/values/rect.ts';

export type { GuestDebugger, GuestPage, KeyInput, Off, Picture, Rect, Size };

export interface Platform {
  app: App;
  channels: MainChannels;
  dialogs: Dialogs;
  menu: Menu;
  system: SystemShell;
  updater: UpdateFacility;
  /** Never rejects: what cannot be read gives an empty picture. */
  decode(bytes: Uint8Array): Promise<Picture>;
  openWindow(options: WindowOptions): AppWindow;
  windows(): AppWindow[];
  focusedWindow(): AppWindow | null;
}

/** The process. */
export interface App {
  setName(name: string): void;
  /** False in a checkout. */
  readonly packaged: boolean;
  readonly version: string;
  /** Tells builds of the same version apart. */
  readonly build: string;
  /** Of the files as they are now; null when they are gone. */
  installedBuild(): Promise<string | null>;
  /** Holds `dist` and `build`. */
  readonly appDir: string;
  /** The programs that come with the application. */
  readonly resourcesDir: string;
  /** Reads all that the window may still ask for. From then on it needs no files of the application's any more. */
  holdPageFiles(): Promise<void>;
  /** Absolute; the browser's profile lies in it, unless the browser may not use it. Can only be set before `lock`. */
  userDataDir: string;
  /** Where the browser's profile may lie instead. Known once the platform is ready. */
  readonly profileDirs: string[];
  /** One process at a time holds the data folder. On false nothing may open a window or write to disk any more. */
  lock(): Promise<boolean>;
  /** Another process was refused the lock: the user has started the application again. */
  onSecondInstance(fn: () => void): Off;
  /** No window can open before it resolves. */
  whenReady(): Promise<void>;
  /** The last browser with this profile ended abruptly, so what its pages had stored in its last seconds may be
   *  missing. Known once a page has loaded. */
  readonly isPageStorageOld: boolean;
  /** Closes the windows and ends the process, unless a listener of `onBeforeQuit` objects. */
  quit(): void;
  /** Each time that the application is asked to quit: by the menu, its last window, an update or a signal. */
  onBeforeQuit(fn: (request: QuitRequest) => void): Off;
  /** Not while the application quits. */
  onAllWindowsClosed(fn: () => void): Off;
  /** On a Mac, the user wants a window. */
  onActivate(fn: () => void): Off;
  /** Tells the user why there is no window, in the terminal and on the desktop. */
  tellStartFailure(error: Error): Promise<void>;
  /** Runs a script instead of the application. */
  readonly scriptMode: { executable: string; env: Record<string, string> };
}

export interface QuitRequest {
  /** A signal asks: perhaps the user logs out, or nobody is there. */
  readonly isFromSystem: boolean;
  /** The application stays, and so do its windows. */
  cancel(): void;
  /** Asks the same once more, for when its user agrees after all. */
  repeat(): void;
  /** There is work to end first: for now only the windows close. Resolves when they have; the process then waits for
   *  the next request. Who starts the application again meanwhile gets a new one after this. */
  hold(): Promise<void>;
}

export interface WindowOptions {
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  title: string;
  /** A file. */
  icon?: string;
  /** As "#rrggbb", for as long as the page has not painted. */
  backgroundColor: string;
  /** The text of the script that gets a BridgeContext; a function is asked for it each time that the page loads, once
   *  all that an earlier one had sent has arrived. Scripts that it puts before that one prepare the page for it. */
  bridge: string | (() => string[]);
  /** The text of a script that sees the same document from a world of its own. What it gives to its function `tell` goes to
   *  `onTold`, before anything that the page sends for the same event; no script of the page can reach or imitate it. */
  observer?: string;
  /** Without it the page shows no pictures from the web. */
  fetchPicture?: FetchPicture;
}

/** Rejects for what must not be asked or is no picture. */
export type FetchPicture = (url: string) => Promise<{ type: string; bytes: Buffer }>;

export interface AppWindow {
  readonly destroyed: boolean;
  readonly page: AppPage;
  /** Resolves when the page has loaded. When that fails, the window stays open. */
  load(target: { url: string } | { file: string }): Promise<void>;
  readonly minimized: boolean;
  restore(): void;
  focus(): void;
  /** In the window's own units, which the page's zoom does not change. */
  contentSize(): Size;
  /** The user wants to close it, but its page objects by `beforeunload`. It stays. */
  onCloseRefused(fn: () => void): Off;
  /** Whatever the page says. */
  close(): void;
  /** Once; the page is gone by then. */
  onClosed(fn: () => void): Off;
}

/** The application's own page in a window. */
export interface AppPage {
  /** Also true once its process has died. */
  readonly destroyed: boolean;
  /** Arrives in the order sent, as do the answers to the page's requests. Dropped when the page is gone. */
  send(channel: string, ...payload: unknown[]): void;
  /** A push that resolves when the page has dealt with it or is gone, for whoever would send too fast. */
  deliver(channel: string, ...payload: unknown[]): Promise<void>;
  /** Resolves when the page has drawn what was sent. At once while it loads, is gone or doesn't answer: then
   *  nobody should wait for it. */
  keptUp(): Promise<void>;
  /** 1.25 after zooming in. */
  zoomFactor(): number;
  /** Whether a screen reader has come to the browser. Perhaps it comes later. */
  isReadAloud(): Promise<boolean>;
  /** Acts on what has the focus. */
  edit(command: 'cut' | 'copy' | 'paste'): void;
  openDevTools(): void;
  /** The page wanted to go elsewhere, by a link, a form or a file dropped on it. It stays; only a reload is allowed. */
  onNavigateAway(fn: (url: string) => void): Off;
  /** The page wanted a new window. None opens. */
  onWindowRequest(fn: (url: string) => void): Off;
  /** By the window's observer. */
  onTold(fn: (text: string) => void): Off;
  onConsole(fn: (message: ConsoleMessage) => void): Off;
  onProcessGone(fn: (event: { reason: string; exitCode: number }) => void): Off;
  /** The document is gone with everything in it: a reload, a crash, or the window has closed. */
  onEnded(fn: () => void): Off;
  /** A page of the built-in browser is wanted. Cancelled, it is never made. */
  onGuestAttaching(fn: (event: { url: string; partition: string; cancel(): void }) => void): Off;
  /** Before the guest's first request, and before the application's page knows its id. */
  onGuestAttached(fn: (guest: GuestPage) => void): Off;
}

export interface ConsoleMessage {
  level: 'debug' | 'info' | 'warning' | 'error';
  message: string;
  source?: string;
  line?: number;
}

/** Who sends a request or a message: only the main frame of a window's page can. */
export interface Caller {
  page: AppPage;
  window: AppWindow;
}

export interface MainChannels {
  /** One handler for each channel. Calls start in the order sent, and what a handler does before its first `await`
   *  runs undivided. */
  handle(channel: string, fn: (from: Caller, ...args: any[]) => unknown): void;
  /** For messages that get no answer; a failure is logged. */
  on(channel: string, fn: (from: Caller, ...args: any[]) => void | Promise<void>): void;
}

export interface Dialogs {
  /** Answers the index of the button pressed, or `cancelId` after Escape. Without buttons there is one, "OK". Needs no
   *  open window. */
  message(options: {
    type: 'info' | 'error' | 'question' | 'warning';
    message: string;
    detail?: string;
    buttons?: string[];
    defaultId?: number;
    cancelId?: number;
    parent?: AppWindow;
  }): Promise<number>;
  /** An absolute path, or null when the user has cancelled. */
  pickFolder(options: { title: string; parent: AppWindow }): Promise<string | null>;
}

/** What the menu does by itself. */
export type Role =
  | 'about'
  | 'quit'
  | 'close'
  | 'minimize'
  | 'maximize'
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
  | {
      /** For an item whose label changes. */
      id?: string;
      label: string;
      accelerator?: string;
      enabled?: boolean;
      /** Only its accelerator is there. */
      hidden?: boolean;
      click(): void;
    };

export interface TopMenu {
  label: string;
  items: MenuItem[];
}

export interface Menu {
  /** Replaces the whole menu. An accelerator acts only when neither the page nor a guest page has taken the key. */
  install(menu: TopMenu[]): void;
  setAboutPanel(about: { name: string; version: string; website: string }): void;
  /** At a point in the window's own units. Resolves when the menu has closed, chosen or not. */
  popup(topIndex: number, window: AppWindow, x: number, y: number): Promise<void>;
}

/** The user's desktop. */
export interface SystemShell {
  /** Rejects when no browser could be started. */
  openExternal(url: string): Promise<void>;
  /** Answers what went wrong; empty when it has opened. */
  openPath(path: string): Promise<string>;
  /** Selects it in the file manager; answers like the one before. */
  reveal(path: string): Promise<string>;
  /** Moves the entry itself, never what a link leads to. Rejects rather than deleting anything for good. */
  trash(path: string): Promise<void>;
  copyText(text: string): Promise<void>;
}

export interface UpdateFacility {
  configure(settings: {
    /** The address that the feeds lie under. */
    folder: string;
    channel: 'latest' | 'beta';
    /** Pre-releases count as newer versions, too. */
    prerelease: boolean;
  }): void;
  /** Resolves after checking, with null when there is nothing newer; `download` settles with the download. A failure is
   *  told as "error" first, then rejects. */
  check(): Promise<{ download?: Promise<unknown> } | null>;
  on(
    event: 'checking' | 'available' | 'none' | 'downloaded' | 'error',
    fn: (detail: { version?: string; error?: unknown }) => void,
  ): Off;
  /** Asks the application to quit, and starts the new version after that. An update that was downloaded is installed
   *  whenever the application ends. */
  quitAndInstall(): void;
}
