import type { Rect } from './rect.ts';

/** What `<orvanteel-guest>` offers beside an HTMLElement. A custom element; exists only while it has a source. Removing it destroys the guest.
 *  Hidden (display none) it keeps its page running and its last size. Its layout size in CSS
 *  pixels IS the guest's innerWidth x innerHeight, also under a CSS scale transform, within
 *  2000 ms. `inert` or a covering layer stops all input. */
export interface GuestElement {
  src: string; // setting it navigates, also to where it is
  partition: string; // before src. "persist:orvanteel-browser": on disk, shared;
  // any other name: in memory, one per tab, gone with it
  guestId(): number; // getters are synchronous and already current inside events
  getUrl(): string;
  getTitle(): string;
  canGoBack(): boolean;
  canGoForward(): boolean;
  goBack(): void;
  goForward(): void;
  reload(): void;
  reloadIgnoringCache(): void;
  stop(): void;
  find(text: string, o: { forward: boolean; findNext: boolean }): void;
  stopFind(): void; // clears the selection
  openDevTools(): Promise<void>;
  run(script: string, userGesture: boolean): Promise<unknown>; // waits for promises (the picker)
  capture(rect?: Rect): Promise<{ toDataURL(): string }>;
}
export interface GuestElementEvents {
  // `detail` of each event
  loadstart: void;
  domready: void;
  loadstop: void;
  navigate: { url: string }; // new document or within the page
  titlechange: { title: string };
  favicons: { urls: string[] };
  found: { final: boolean; activeMatchOrdinal?: number; matches?: number };
  /** Code -3 = aborted. Description holds the net error name, e.g. "ERR_CONNECTION_REFUSED". */
  loadfail: { code: number; description: string; url: string; mainFrame: boolean };
}
