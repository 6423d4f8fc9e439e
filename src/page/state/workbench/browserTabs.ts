import {
  MAX_BROWSER_TABS,
  type BrowserCommand,
  type BrowserWorkbenchSync,
} from '../../../protocol/browser/browser.ts';
import type { AppShellState } from '../data/appState.ts';
import type { PageState } from '../store/pageState.ts';
import { currentWorkbench } from '../data/selectors.ts';
import { shareUnchanged } from '../data/shareUnchanged.ts';
import {
  activeTab,
  browserTab,
  changeTab,
  chooseTab,
  closeTab,
  coverText,
  hasRoomForBrowserTab,
  openTab,
  type BrowserTab,
  type WorkbenchTabs,
} from '../data/workbenchTabs.ts';
import type { Workbench } from './workbench.ts';

interface Page extends PageState {
  readonly workbench: Workbench;
}

export const BLANK_PAGE = 'about:blank';

/** The web pages in the panel beside the chat. The agent uses them too: it sees those of the open conversation. */
export class BrowserTabs {
  readonly #app: Page;
  /** What the main process knows of them. */
  #told: BrowserWorkbenchSync | null = null;

  constructor(app: Page) {
    this.#app = app;
    app.react(
      state => [state.currentConversation?.id, currentWorkbench(state), state.rightPaneShown],
      () => this.#tell(),
    );
  }

  /**
   * Without an address, an empty one. A page of an isolated tab opens no others: they would share its secrets. With an
   * `openerId` it opens beside that tab only, which may belong to a conversation that was just left,
   * and behind it if its user is writing there, but not in its page.
   */
  readonly open = ({ url = '', isIsolated = false, openerId = '', isBehind = false } = {}) => {
    const tab = { ...browserTab({ url }), ...(openerId && { openerId }) };
    // Whoever is in a page goes on in the one that it opens.
    if (!isBehind && (!openerId || this.#app.window.isWritingIn(openerId))) this.#app.workbench.noteAsked();
    this.#app.workbench.change(workbench => {
      if (openerId && !workbench.tabs.some(({ id }) => id === openerId)) return workbench;
      if (url && isIsolated) {
        const error =
          'Popups are blocked in isolated browser sessions. Open another isolated tab explicitly if needed.';
        return { ...workbench, error };
      }
      if (!hasRoomForBrowserTab(workbench)) {
        const error = `Close a browser tab before opening another (maximum ${MAX_BROWSER_TABS}).`;
        const refused = { byTabId: workbench.activeTabId, at: performance.now() };
        return { ...workbench, error, ...(!openerId && { refused }) };
      }
      const activate = !openerId || (!isBehind && isIn(openerId, workbench));
      return { ...openTab(workbench, tab, { activate }), error: undefined };
    });
  };

  /** Its page has opened for nothing, and whoever is there goes on in the tab that they came from. */
  readonly goBackFrom = (id: string) =>
    this.#app.workbench.change(workbench => {
      const tab = workbench.tabs.find(tab => tab.id === id) as BrowserTab | undefined;
      if (!tab) return workbench;
      const isActive = workbench.activeTabId === id;
      const left = isActive && tab.openerId ? chooseTab(workbench, tab.openerId) : workbench;
      return { ...closeTab(left, id), closedItself: {} };
    });

  /** What its page tells of itself. */
  readonly note = (
    id: string,
    { title, ...changes }: Partial<Pick<BrowserTab, 'title' | 'url' | 'favicon' | 'guestId'>>,
  ) =>
    this.#app.workbench.change(workbench =>
      changeTab(workbench, 'browser', id, {
        ...changes,
        ...(title !== undefined && { title: title || 'Browser' }),
      }),
    );

  /** The agent wants something done. It waits until it is told of tabs that show the effect. */
  readonly onCommand = async (command: BrowserCommand) => {
    const { requestId, sessionId } = command;
    const isShown = () => this.#app.get().currentConversation?.id === sessionId;
    if (!isShown()) return;
    const { workbench, desktop, window } = this.#app;
    await workbench.restored;
    const brings = command.action === 'new' || command.action === 'select';
    // The rest of a word that the user is writing into a file or a shell would go to the chat.
    if (brings && currentWorkbench(this.#app.get())?.activeTabId !== command.tabId) {
      await window.untilWritingPauses();
    }
    try {
      const isOurs = await desktop.claimBrowserCommand({ requestId, sessionId });
      if (!isOurs || !isShown()) return;
    } catch (error) {
      workbench.fail(error, 'The browser could not be used.', sessionId);
      return;
    }
    // What the agent shows takes the keyboard from nobody.
    if (brings) workbench.forgetAsked();
    const isWriting = window.isWritingInPanel();
    workbench.change(current => {
      const changed = carryOut(command, current);
      return isWriting ? coverText(current, changed) : changed;
    });
    const { activeTabId = '' } = currentWorkbench(this.#app.get()) ?? {};
    const isHidden = !this.#app.get().rightPaneShown;
    if (brings && isHidden && activeTabId === command.tabId) workbench.setRightPaneVisible(true);
    this.#tell({ isForced: true });
  };

  #tell({ isForced = false } = {}) {
    const { desktop, workbench } = this.#app;
    const tabs = tabsForAgent(this.#app.get());
    if (this.#told && this.#told.sessionId !== this.#app.get().currentConversation?.id) {
      const { sessionId } = this.#told;
      this.#told = null;
      desktop.clearBrowserWorkbench(sessionId).catch(error => {
        console.warn('The agent may still see the browser tabs of a conversation that was left:', error);
      });
    }
    const next = tabs && shareUnchanged(this.#told, tabs);
    if (!next || (next === this.#told && !isForced)) return;
    this.#told = next;
    desktop.syncBrowserWorkbench(next).catch(error => {
      workbench.fail(error, 'The agent cannot see the browser tabs.', next.sessionId);
    });
  }
}

/** Whether the user has not gone on from this page to another tab. Of several that it opens at once, the first may have been
 *  shown already, still empty. */
function isIn(openerId: string, workbench: WorkbenchTabs): boolean {
  const active = activeTab(workbench);
  if (active?.id === openerId) return true;
  return active?.kind === 'browser' && active.openerId === openerId && active.guestId === undefined;
}

function tabsForAgent(state: AppShellState): BrowserWorkbenchSync | null {
  const workbench = currentWorkbench(state);
  const sessionId = state.currentConversation?.id;
  if (!workbench || !sessionId) return null;
  const tabs = workbench.tabs.filter(tab => tab.kind === 'browser');
  return {
    sessionId,
    visible: state.rightPaneShown,
    activeTabId: workbench.activeTabId,
    tabs: tabs.map(({ id, guestId, isolatedSession = false, viewport }) => ({
      id,
      ...(guestId !== undefined && { webContentsId: guestId }),
      isolatedSession,
      ...(viewport && { viewport }),
    })),
  };
}

function carryOut(
  { action, tabId: id, isolatedSession, viewport }: BrowserCommand,
  workbench: WorkbenchTabs,
): WorkbenchTabs {
  const tab = workbench.tabs.find(tab => tab.id === id);
  if (action === 'new' && !tab) {
    if (!hasRoomForBrowserTab(workbench)) return workbench;
    return openTab(workbench, browserTab({ id, url: BLANK_PAGE, isolatedSession }));
  }
  if (tab?.kind !== 'browser') return workbench;
  switch (action) {
    case 'new': {
      const { pageCount = 1 } = tab;
      return openTab(workbench, {
        ...tab,
        url: BLANK_PAGE,
        guestId: undefined,
        favicon: undefined,
        pageCount: pageCount + 1,
      });
    }
    case 'close': {
      const closed = closeTab(workbench, id);
      return workbench.activeTabId === id ? { ...closed, activeTabId: closed.tabs.at(-1)?.id ?? '' } : closed;
    }
    case 'viewport':
      return changeTab(workbench, 'browser', id, { viewport: viewport ?? undefined });
    case 'select':
      // Only a tab with an address has a page that the agent can use.
      return chooseTab(tab.url ? workbench : changeTab(workbench, 'browser', id, { url: BLANK_PAGE }), id);
  }
}
