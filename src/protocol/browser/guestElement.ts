import type { PageDialog, PageDownload } from './guestPage.ts';
import type { Rect } from '../values/rect.ts';

/** What `<orvanteel-guest>` offers beside an HTMLElement: a page of the built-in browser, which lives as long as the
 *  element has a source and stands in the document. Hidden, it goes on running at its last size. */
export interface GuestElement {
  /** Setting it navigates, also to where it is. */
  src: string;
  /** Set it before the source. "persist:orvanteel-browser" is kept on disk; any other name lives in memory, and goes with
   *  the pages that share it. */
  partition: string;
  /** Another page wanted it, and may have made its window already. Set it before the source. */
  isOpened: boolean;
  /** Until then nobody knows whether the last key has led out of it. What is typed behind that waits. */
  leading?: Promise<unknown>;
  /** Throws while there is no page yet. */
  guestId(): number;
  getUrl(): string;
  getTitle(): string;
  /** Its document stands for a page that could not be loaded. */
  showsFailure(): boolean;
  /** Its document answers a form, which reloading it would send again. */
  posted(): boolean;
  canGoBack(): boolean;
  canGoForward(): boolean;
  goBack(): void;
  goForward(): void;
  reload(): void;
  reloadIgnoringCache(): void;
  stop(): void;
  find(text: string, options: { forward: boolean; findNext: boolean }): void;
  stopFind(): void;
  /** Answers the page's dialog. The text counts for a prompt. */
  answerDialog(accepts: boolean, text?: string): void;
  /** Goes on to the page of the last warning. */
  passWarning(): void;
  openDevTools(): Promise<void>;
  /** Waits for a promise that the script answers. */
  run(script: string, userGesture: boolean): Promise<unknown>;
  capture(rect?: Rect): Promise<{ toDataURL(): string }>;
}

/** The `detail` of each event. The element's getters are up to date by then. */
export interface GuestElementEvents {
  loadstart: void;
  domready: void;
  loadstop: void;
  /** Also within the same document. */
  navigate: { url: string };
  titlechange: { title: string };
  favicons: { urls: string[] };
  /** Null once it has been answered or given up. */
  dialog: PageDialog | null;
  /** A file that the page has the browser save. One that nobody asked for here is refused. */
  download: PageDownload;
  /** Another page has opened it, and one of the two has closed it; or it was only for a file, of which that page tells, or
   *  for another program. There is nothing to show. */
  needless: void;
  found: { activeMatchOrdinal?: number; matches?: number };
  /** Code -3 stands for an aborted load. The description is the browser's name for it, as "ERR_CONNECTION_REFUSED". */
  loadfail: { code: number; description: string; url: string; mainFrame: boolean };
  /** After such a failure. The browser may only warn of the page, and let its user go on; or the server has answered with
   *  this status and without a page. */
  explained: { isPassable: boolean; status: number };
}
