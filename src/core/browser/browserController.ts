/*
 * Carries agents' tool calls to the tabs of the one open conversation, and ends them when the
 * user, the page or the clock intervenes. The window feeds in guests through attach and the state
 * of its tabs through sync, which also gives each guest its owner. run wraps a call in an
 * Operation, whose signal ends its waits. A command to the window counts as done once the
 * workbench last told by sync shows its effect. Losing control starts a clean-up of the
 * conversation's pages, and the next run waits for it before it begins.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { abortable } from './abortable.ts';
import type { BrowserBackend, BrowserToolResult } from './browserBackend.ts';
import { BrowserControl, TakenOverError } from './browserControl.ts';
import { BrowserReferences } from './browserReferences.ts';
import { signalWithTimeout } from '../signalWithTimeout.ts';
import {
  MAX_BROWSER_TABS,
  type BrowserCommand,
  type BrowserControlState,
  type BrowserTabSync,
  type BrowserViewport,
  type BrowserWorkbenchSync,
} from '../../protocol/browser/browser.ts';
import type { GuestPage } from '../../protocol/browser/guestPage.ts';
import { isObject } from '../../protocol/values/values.ts';
import { AttachedGuest } from './attachedGuest.ts';
import { BrowserDebugger } from './browserDebugger.ts';
import { PageCommands } from './pageCommands.ts';
import { tellRefusedDownload, ToolSteps } from './toolSteps.ts';

/**
 * Used twice, for the timer in run that aborts the call and for the time an Operation says it has
 * left.
 */
const OPERATION_LIMIT_MS = 20_000;
const VIEWPORT_LIMIT_MS = 2000;
/**
 * A reset has a time limit of its own, because it often follows an operation whose signal is
 * already aborted.
 */
const VIEWPORT_RESET_LIMIT_MS = 3000;
const VIEWPORT_CHECK_MS = 40;
/**
 * In characters, for ids of conversations and of tabs alike.
 */
const LONGEST_ID = 200;

const NO_WORKBENCH: BrowserWorkbenchSync = { sessionId: '', visible: false, activeTabId: '', tabs: [] };

interface BrowserControllerNeeds {
  /** To the window's page; fails when there is none. */
  send(command: BrowserCommand): void;
  /** Tells the page, if there is one. */
  publish(state: BrowserControlState): void;
  /** The script that acts on elements inside the agent's pages. */
  readActionScript(): string;
}

/** One tool call of an agent. A conversation has at most one at a time. */
export class Operation {
  readonly sessionId: string;
  readonly #stop = new AbortController();
  /**
   * Has to stand after #stop, since fields are initialised in order.
   */
  readonly signal = this.#stop.signal;
  readonly #endsAt = performance.now() + OPERATION_LIMIT_MS;

  constructor(sessionId: string) {
    this.sessionId = sessionId;
  }

  /**
   * Never below 1, so it can serve as a timeout even when time is up: 1500.7 ms left gives 1500,
   * and 300 ms past the end gives 1.
   */
  get remainingMs(): number {
    return Math.max(1, Math.floor(this.#endsAt - performance.now()));
  }

  /**
   * Only the first reason counts, as aborting again has no effect. A take-over that comes after a
   * timeout leaves the timeout as the reason.
   */
  abort(reason: unknown) {
    this.#stop.abort(reason);
  }
}

/** Stands between the agents' browser tools and the pages in the window's browser tabs. An agent reaches only the tabs
 *  of its own conversation, and only while that is open; the user can take them over at any moment. Errors carry the
 *  text for the agent. */
export class BrowserController implements BrowserBackend {
  readonly control: BrowserControl;
  readonly references = new BrowserReferences();
  /**
   * The owner is looked up when it is asked for, since a guest has none until a sync names its
   * tab.
   */
  readonly debuggers = new BrowserDebugger(guestId => this.#guests.get(guestId)?.owner);
  readonly #commands: PageCommands;
  readonly #steps: ToolSteps;
  /**
   * By the id of the page, which the tabs carry as webContentsId.
   */
  readonly #guests = new Map<number, AttachedGuest>();
  /** The open conversation's tabs, as the page last told of them. */
  #workbench = NO_WORKBENCH;
  /**
   * An entry lasts from the start of a call to its end, and its presence is what keeps a second
   * call out.
   */
  readonly #operationBySession = new Map<string, Operation>();
  /**
   * Holds a promise only while a clean-up is under way.
   */
  readonly #cleanupBySession = new Map<string, Promise<void>>();

  constructor({ send, publish, readActionScript }: BrowserControllerNeeds) {
    this.control = new BrowserControl(publish);
    this.#commands = new PageCommands(send);
    this.#steps = new ToolSteps(this, readActionScript);
  }

  // ------------------------------------------------------------ the window's side

  /** A page of the window. */
  attach(page: GuestPage) {
    const guest = new AttachedGuest(page);
    this.#guests.set(page.id, guest);
    // Messages of a page that isn't the open conversation's are let go, without being counted as
    // dropped.
    const record = (level: string, message: string) => {
      if (guest.owner && guest.owner === this.#workbench.sessionId) guest.record(level, message);
    };
    // A navigation in a subframe also makes references, console and baseline stale. Only one of
    // the main frame makes it another document for the debugger and starts the clock of the load.
    page.onNavigationStart(({ mainFrame }) => {
      this.references.invalidate(page.id);
      guest.forgetDocument();
      if (!mainFrame) return;
      guest.leftAt = performance.now();
      this.debuggers.invalidateDocument(page.id);
    });
    page.onConsole(({ level, message }) => record(level, message));
    page.onLoadFailed(({ code, description, url, mainFrame }) => {
      // A failed subframe leaves the page itself usable, so it is only recorded.
      if (mainFrame) guest.failedUrl = url;
      record('load-error', `${mainFrame ? 'Main frame' : 'Subframe'}: ${code} ${description}`);
    });
    page.onDownloadRefused(url => {
      guest.refusedDownload = url;
      record('warning', tellRefusedDownload(url));
    });
    page.onLoadFinished(() => (guest.failedUrl = undefined));
    page.onUserInput(kind => {
      if (kind !== 'other') this.#onUserInput(guest);
    });
    page.onDestroyed(() => this.#onDestroyed(guest));
  }

  /**
   * Input counts as a take-over only on the page the agent is using: the tab it holds or, if it is
   * running without holding one, the active tab. With tab 1 held, a click in tab 2 changes
   * nothing.
   */
  #onUserInput({ page, owner }: AttachedGuest) {
    const { sessionId, activeTabId, tabs } = this.#workbench;
    if (!owner || owner !== sessionId) return;
    const { active, viewId = activeTabId } = this.control.state(owner);
    const isInUse = active && tabs.some(tab => tab.id === viewId && tab.webContentsId === page.id);
    if (isInUse) this.takeover(owner);
  }

  #onDestroyed({ page }: AttachedGuest) {
    this.references.invalidate(page.id);
    this.debuggers.forget(page.id);
    // Deleted before control is released below, so the clean-up that this starts no longer touches
    // the destroyed page.
    this.#guests.delete(page.id);
    const { sessionId, tabs } = this.#workbench;
    const tab = tabs.find(({ webContentsId }) => webContentsId === page.id);
    if (!tab) return;
    if (this.control.state(sessionId).viewId === tab.id) this.releaseControl(sessionId);
    // When the agent itself asked for the close, its call is still waiting for the tab to go and
    // must not be aborted.
    if (this.#commands.isClosing(tab.id)) return;
    this.cancel(sessionId, 'The browser tab closed or crashed. Inspect the tab before retrying.');
  }

  /** Takes what the page tells of its tabs; it may be wrong, and then nothing changes. */
  sync(input: unknown) {
    // Reads and checks everything before the first change; a throw here leaves the old state
    // whole.
    const next = this.#readWorkbench(input);
    const { sessionId } = next;
    const before = this.#workbench;
    const has = (tabId: string) => next.tabs.some(({ id }) => id === tabId);
    if (before.sessionId !== sessionId) {
      // Runs while #workbench still holds the old tabs, because the clean-up that it starts picks
      // the resized ones from there.
      if (before.sessionId) this.cancel(before.sessionId);
    } else {
      for (const { id, webContentsId } of before.tabs.filter(tab => !has(tab.id))) {
        if (webContentsId !== undefined) this.references.invalidate(webContentsId);
        // A tab that the agent is closing is expected to vanish. Any other that does ends the
        // operation under way.
        if (!this.#commands.isClosing(id)) this.cancel(sessionId);
      }
    }
    const held = this.control.state(sessionId).viewId;
    // Also reached when the agent closes the tab it holds; the lock goes with the tab.
    if (held !== undefined && !has(held)) this.releaseControl(sessionId);
    for (const tab of next.tabs) {
      const guest = this.#guestOf(tab);
      // The check in #readWorkbench has let through only guests with no owner or this same one, so
      // an owner is never replaced.
      if (guest) guest.owner = sessionId;
    }
    this.#workbench = next;
    // Comes after the new workbench is in place, since waiting commands compare their effect with
    // it.
    this.#commands.onTabsTold();
  }

  #readWorkbench(input: unknown): BrowserWorkbenchSync {
    if (
      !isObject(input) ||
      typeof input.sessionId !== 'string' ||
      input.sessionId.length > LONGEST_ID ||
      typeof input.visible !== 'boolean' ||
      typeof input.activeTabId !== 'string' ||
      !Array.isArray(input.tabs) ||
      input.tabs.length > MAX_BROWSER_TABS
    ) {
      throw new Error('Invalid browser workbench state.');
    }
    const { sessionId, visible, activeTabId } = input;
    // Holds tab ids and guest ids together. The first are strings and the second numbers, so they
    // can't clash, and two tabs can't share one guest either.
    const seen = new Set<string | number>();
    const checkNew = (id: string | number) => {
      if (seen.has(id)) throw new Error('Invalid browser tab identity.');
      seen.add(id);
    };
    const tabs = input.tabs.map((tab: unknown): BrowserTabSync => {
      const isTab = isObject(tab) && typeof tab.id === 'string' && tab.id.startsWith('browser:');
      if (!isTab || tab.id.length > LONGEST_ID) throw new Error('Invalid browser tab identity.');
      checkNew(tab.id);
      const guest = this.#guestOf(tab);
      // A webContentsId that matches no live guest passes, so a tab may be told of before its page
      // is there or after it has crashed.
      if (guest?.owner !== undefined && guest.owner !== sessionId) {
        throw new Error('Browser guest does not belong to this conversation.');
      }
      if (guest) checkNew(guest.page.id);
      const viewport = readViewport(tab.viewport);
      // Built afresh from known members, so nothing else in the input gets into the state. A
      // viewport that doesn't hold up is left out and doesn't fail the whole sync.
      return {
        id: tab.id,
        ...(typeof tab.webContentsId === 'number' && { webContentsId: tab.webContentsId }),
        isolatedSession: tab.isolatedSession === true,
        ...(viewport && { viewport }),
      };
    });
    return { sessionId, visible, activeTabId, tabs };
  }

  /** The page has left the conversation. */
  clear(sessionId: string) {
    // A late word about a conversation that is no longer open must not end the one that is.
    if (sessionId !== this.#workbench.sessionId) return;
    this.cancel(sessionId);
    this.#workbench = NO_WORKBENCH;
  }

  /** True when the page may carry out the command. */
  claim(requestId: string, sessionId: string): boolean {
    // The session is compared first, so a claim from another conversation doesn't use the request
    // up.
    return sessionId === this.#workbench.sessionId && this.#commands.claim(requestId, sessionId);
  }

  /** The user wants the browser back. The agent gets it again with the next run. */
  takeover(sessionId: string) {
    this.assertSession(sessionId);
    // Blocked before the abort, so whatever the ending operation still tries is refused. This also
    // drops the held tab.
    this.control.takeover(sessionId);
    // This kind of reason makes stopLoading leave a page's load running.
    this.#operationBySession.get(sessionId)?.abort(new TakenOverError());
    this.references.clearSession(sessionId);
    void this.#cleanUp(sessionId);
  }

  /** The window has closed. Another one may come. */
  dispose() {
    const { sessionId } = this.#workbench;
    for (const [each, operation] of this.#operationBySession) {
      operation.abort(new Error('Browser closed.'));
      this.control.end(each);
    }
    if (sessionId) this.control.end(sessionId);
    this.references.clear();
    this.#commands.clear();
    // Started while #guests is still filled, because the debuggers find the owner of a guest
    // through that map.
    void this.debuggers.cleanup(sessionId);
    this.#guests.clear();
    this.#workbench = NO_WORKBENCH;
  }

  // ------------------------------------------------------------ the agent's side

  async run(
    sessionId: string,
    tool: string,
    args: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<BrowserToolResult> {
    this.assertSession(sessionId);
    // A clean-up still under way would take debugger and size away from the new call.
    await abortable(this.waitForCleanup(sessionId), signal);
    signal.throwIfAborted();
    // Checked again, because another conversation may have been opened during the wait.
    this.assertSession(sessionId);
    // Nothing is awaited between this check and the registration below, so two calls can't both
    // get through.
    if (this.#operationBySession.has(sessionId)) {
      throw new Error('Another browser operation is in progress. Retry after it finishes.');
    }
    // Throws when the user has taken over, before there is anything to undo.
    this.control.start(sessionId);
    const operation = new Operation(sessionId);
    this.#operationBySession.set(sessionId, operation);
    const stop = () => operation.abort(signal.reason);
    signal.addEventListener('abort', stop, { once: true });
    const timer = setTimeout(
      () => operation.abort(new Error('Browser operation timed out. Inspect the tab before retrying.')),
      OPERATION_LIMIT_MS,
    );
    try {
      // The await matters: without it the finally block would run at once and take the operation
      // off the books while it is still at work.
      return await this.#steps.execute(operation, tool, args);
    } catch (error) {
      // Any failure gives up the tab and the references, so the agent has to acquire the lock
      // again before it acts on the page.
      this.releaseControl(sessionId);
      throw error;
    } finally {
      clearTimeout(timer);
      signal.removeEventListener('abort', stop);
      this.#operationBySession.delete(sessionId);
      this.control.finish(sessionId);
    }
  }

  /**
   * Doesn't wait for the clean-up; whoever needs it finished calls waitForCleanup.
   */
  releaseControl(sessionId: string) {
    this.control.release(sessionId);
    this.references.clearSession(sessionId);
    void this.#cleanUp(sessionId);
  }

  /**
   * Aborts first, so the operation ends with the given reason, and then makes every guest of the
   * conversation forget what was seen of its document.
   */
  cancel(sessionId: string, reason = 'Browser operation stopped.') {
    this.#operationBySession.get(sessionId)?.abort(new Error(reason));
    this.releaseControl(sessionId);
    for (const guest of this.#guests.values()) {
      if (guest.owner === sessionId) guest.forgetDocument();
    }
  }

  /** Never fails. */
  async waitForCleanup(sessionId: string): Promise<void> {
    await this.#cleanupBySession.get(sessionId);
  }

  /**
   * One clean-up at a time for each conversation: a second caller gets the promise of the first.
   * The entry is removed before that promise settles, so a call that waited finds none left.
   */
  #cleanUp(sessionId: string): Promise<void> {
    const running = this.#cleanupBySession.get(sessionId);
    if (running) return running;
    const cleanup = this.#resetPages(sessionId).finally(() => this.#cleanupBySession.delete(sessionId));
    this.#cleanupBySession.set(sessionId, cleanup);
    return cleanup;
  }

  /** Pages get back what debugger, focus and size the agent left them with. */
  async #resetPages(sessionId: string) {
    for (const { owner, page } of this.#guests.values()) if (owner === sessionId) page.seemFocused(false);
    // The tabs of now: they may be another conversation's by the time that the debuggers have ended.
    const tabs = sessionId === this.#workbench.sessionId ? this.tabs : [];
    const resized = tabs.flatMap(tab => {
      // One that has crashed leaves its size to the page that comes after it.
      const guest = this.#guestOf(tab);
      // A size counts whether the tabs already tell of it or it was only asked for, so a resize
      // that was cut off halfway is undone too.
      return tab.viewport || guest?.resizedBy === sessionId ? [{ tabId: tab.id, guest }] : [];
    });
    // Debuggers end before the sizes are reset.
    await this.debuggers.cleanup(sessionId);
    await Promise.all(
      resized.map(async ({ tabId, guest }) => {
        // Each tab fails for itself, so one that has gone doesn't keep the others from getting
        // their size back.
        try {
          await this.#resetViewport(sessionId, tabId);
        } catch {
          // The tab has gone, or nobody is there to show it in another size.
        } finally {
          if (guest) guest.resizedBy = undefined;
        }
      }),
    );
  }

  // ------------------------------------------------------------ what the tools are made of

  get visible(): boolean {
    return this.#workbench.visible;
  }
  get activeTabId(): string {
    return this.#workbench.activeTabId;
  }
  get tabs(): readonly BrowserTabSync[] {
    return this.#workbench.tabs;
  }

  /** Only the agent of the open conversation may use the browser. */
  assertSession(sessionId: string) {
    if (!sessionId || sessionId !== this.#workbench.sessionId) {
      throw new Error(
        'Open this conversation in Orvanteel before using its browser. Inactive conversations cannot control other tabs.',
      );
    }
  }

  /** Without an id the active tab, or else the last one. */
  tab(viewId?: unknown): BrowserTabSync {
    const { tabs, activeTabId } = this.#workbench;
    // An id that is given but unknown fails; only a missing one falls back to another tab.
    const tab =
      viewId === undefined
        ? (tabs.find(({ id }) => id === activeTabId) ?? tabs.at(-1))
        : tabs.find(({ id }) => id === viewId);
    if (!tab) throw new Error('Browser tab not found. List tabs or open a new tab first.');
    return tab;
  }

  /**
   * Fails for a tab that is listed but has no live page, for instance after a crash. findGuest
   * gives undefined there instead.
   */
  guest(tabId: string): AttachedGuest {
    const guest = this.findGuest(tabId);
    if (!guest) throw new Error('Browser tab is not ready. Inspect the tab before retrying.');
    return guest;
  }

  findGuest(tabId: string): AttachedGuest | undefined {
    const tab = this.#workbench.tabs.find(({ id }) => id === tabId);
    return tab && this.#guestOf(tab);
  }

  list() {
    return this.#workbench.tabs.map((tab, index) => {
      const { id, isolatedSession } = tab;
      const page = this.#guestOf(tab)?.page;
      // A tab without a live page is still listed, with a general title and a blank address, so
      // that positions in the list stay those of the workbench.
      return {
        viewId: id,
        index,
        selected: id === this.#workbench.activeTabId,
        title: page ? page.title() : isolatedSession ? 'Isolated browser' : 'Browser',
        url: page ? page.url() : 'about:blank',
        isolatedSession,
      };
    });
  }

  /** Has the page do something with a tab. */
  async command(
    { sessionId, signal }: Pick<Operation, 'sessionId' | 'signal'>,
    action: BrowserCommand['action'],
    tabId: string,
    more: Pick<BrowserCommand, 'isolatedSession' | 'viewport'> = {},
  ) {
    signal.throwIfAborted();
    this.assertSession(sessionId);
    // Passes when no tab is held, but refuses any tab other than the one that is.
    this.control.assertTarget(sessionId, tabId);
    const isDone = () => this.#shows(action, tabId, more.viewport);
    await this.#commands.perform({ sessionId, action, tabId, ...more }, { signal, isDone });
  }

  /** Gives the tab's page another size; without one that of its place on the screen. */
  async applyGuestViewport(operation: Operation, tabId: string, viewport: BrowserViewport | null) {
    const guest = this.guest(tabId);
    // Noted before the command goes out, so a clean-up also undoes a resize that fails or is
    // aborted.
    if (viewport) guest.resizedBy = operation.sessionId;
    await this.command(operation, 'viewport', tabId, { viewport });
    // The tabs telling of the new size doesn't mean that the page has it yet, so the page itself
    // is asked.
    if (viewport) await this.#untilSized(guest.page, viewport, operation.signal);
    else guest.resizedBy = undefined;
  }

  async #untilSized(page: GuestPage, { width, height }: BrowserViewport, signal: AbortSignal) {
    // Ends with the operation or after the shorter limit, whichever comes first.
    const limited = signalWithTimeout(signal, VIEWPORT_LIMIT_MS);
    while (!limited.aborted) {
      if (page.destroyed) {
        throw new Error('The browser tab closed while applying the emulated viewport.');
      }
      // A page that is just changing its document, or is busy, doesn't answer.
      const size = await abortable(page.run('[innerWidth, innerHeight]'), limited).catch(() => undefined);
      if (Array.isArray(size) && size[0] === width && size[1] === height) return;
      // An aborted sleep rejects; swallowing that lets the loop's condition end the wait.
      await sleep(VIEWPORT_CHECK_MS, undefined, { signal: limited }).catch(() => {});
    }
    // Tells the two ends apart: an aborted operation throws its own reason, and otherwise it was
    // the viewport's limit that ran out.
    signal.throwIfAborted();
    throw new Error(
      `Emulated viewport did not apply (wanted ${width}×${height}). The guest still follows the workbench pane size.`,
    );
  }

  /** After the conversation has lost control, when it may no longer send commands otherwise. */
  async #resetViewport(sessionId: string, tabId: string) {
    const isWanted = () =>
      sessionId === this.#workbench.sessionId && this.tabs.some(({ id }) => id === tabId);
    if (!isWanted()) throw new Error('The cleanup target is no longer owned by this conversation.');
    const signal = AbortSignal.timeout(VIEWPORT_RESET_LIMIT_MS);
    const isDone = () => this.#shows('viewport', tabId, null);
    const command = { sessionId, action: 'viewport', tabId, viewport: null } as const;
    // Goes to #commands directly, because command() would refuse after a take-over. isWanted goes
    // along, since the open conversation can change before the command is done.
    await this.#commands.perform(command, { signal, isDone, isWanted });
  }

  /**
   * Judges by the tabs as last told. For a viewport both sides are compared: null matches a tab
   * without one, as both give undefined, while 800×600 matches only a tab told with just that.
   */
  #shows(action: BrowserCommand['action'], tabId: string, viewport?: BrowserViewport | null): boolean {
    const { visible, activeTabId, tabs } = this.#workbench;
    const tab = tabs.find(({ id }) => id === tabId);
    if (action === 'close') return !tab;
    if (action === 'viewport') {
      return (
        tab !== undefined &&
        tab.viewport?.width === viewport?.width &&
        tab.viewport?.height === viewport?.height
      );
    }
    // The page only learns the number of a guest that is there. One that has crashed since won't come back by waiting.
    return visible && activeTabId === tabId && tab?.webContentsId !== undefined;
  }

  /**
   * A page already destroyed counts as absent even while it is still in the map. An id that isn't
   * a number simply finds nothing.
   */
  #guestOf({ webContentsId }: { webContentsId?: unknown }): AttachedGuest | undefined {
    const guest = this.#guests.get(webContentsId as number);
    return guest?.page.destroyed ? undefined : guest;
  }
}

/**
 * Both sides have to be whole numbers of at least 1. 800×600 passes; 800×0, 800.5×600 or a width
 * given as text makes the whole viewport undefined.
 */
function readViewport(value: unknown): BrowserViewport | undefined {
  if (!isObject(value)) return undefined;
  const { width, height } = value;
  const isSide = (side: unknown) => Number.isInteger(side) && (side as number) >= 1;
  return isSide(width) && isSide(height) ? { width, height } : undefined;
}
