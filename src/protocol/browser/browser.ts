/** Asked for by a page of the built-in browser; the number is the guest's. */
export type BrowserEvent =
  | { type: 'open-new-tab'; webContentsId: number; url: string }
  | { type: 'focus-address' | 'focus-find'; webContentsId: number };

/** For one conversation, whoever opens them. */
export const MAX_BROWSER_TABS = 12;

export interface BrowserViewport {
  width: number;
  height: number;
}

/** What the agent needs done to the browser's tabs. The page claims it first, and then acts on it. */
export interface BrowserCommand {
  requestId: string;
  sessionId: string;
  action: 'new' | 'select' | 'close' | 'viewport';
  /** "browser:" and a UUID; for a new tab the id that it gets. A tab that is there already gets a new page. */
  tabId: string;
  /** The new tab shares no cookies and no storage with others. */
  isolatedSession?: true;
  /** The size that the tab's page is to have; null for that of its place on the screen. */
  viewport?: BrowserViewport | null;
}

/** The browser tabs of the open conversation, told after every change. */
export interface BrowserWorkbenchSync {
  sessionId: string;
  /** The panel with the tabs is open. */
  visible: boolean;
  /** Of any kind of tab; empty when none is active. */
  activeTabId: string;
  tabs: BrowserTabSync[];
}

export interface BrowserTabSync {
  id: string;
  /** The guest's number, once its page is ready. */
  webContentsId?: number;
  isolatedSession: boolean;
  viewport?: BrowserViewport;
}

/** Who has control of a conversation's browser. */
export interface BrowserControlState {
  sessionId: string;
  /** The tab that the agent holds. */
  viewId?: string;
  /** The agent is at work in the browser, or holds a tab. */
  active: boolean;
  /** The user has taken over. */
  blocked: boolean;
}
