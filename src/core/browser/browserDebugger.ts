import { setTimeout as sleep } from 'node:timers/promises';
import { abortable } from './abortable.ts';
import { stopLoading } from './browserControl.ts';
import type { DebuggerDomain, DebuggerHandle, EmulatedMedia } from './debuggerHandle.ts';
import type { GuestPage } from '../../protocol/browser/guestPage.ts';
import { cutText } from '../../protocol/values/values.ts';
import { PreloadScripts } from './preloadScripts.ts';

const CLEANUP_LIMIT_MS = 2000;
/** What an action sets off in a page may take so long after the action was given up. */
const STUCK_SCRIPT_MS = 1000;
const LONGEST_ADDRESS = 500;
/** Why a load failed is told by the window, which may be later than its end. */
const LATE_FAILURE_MS = 500;

const DISCONNECTED = 'Browser debugger disconnected. Inspect the page before retrying.';
const RELEASED = 'Browser debugger was disconnected or released. Inspect the page before retrying.';

export interface DebuggerCall {
  guest: GuestPage;
  /** The conversation. */
  sessionId: string;
  signal: AbortSignal;
  /** What the call sets up is to stay after it. */
  persist?: boolean;
  /** What has to be stopped in the page when the call is. */
  method?: string;
  /** Fails when the page may no longer be used; asked around every command. */
  assertTarget?(): void;
}

/** Holds the debuggers of the browser's pages for the agent: each for one conversation, for the length of one call, or
 *  until `cleanup` once something has to last. Never takes one that the user's developer tools have. */
export class BrowserDebugger {
  /** The conversation that a page belongs to. */
  readonly #ownerOf: (guestId: number) => string | undefined;
  readonly #sessionByGuest = new Map<number, DebuggerSession>();

  constructor(ownerOf: (guestId: number) => string | undefined) {
    this.#ownerOf = ownerOf;
  }

  async run<T>(call: DebuggerCall, work: (debug: DebuggerHandle) => Promise<T>): Promise<T> {
    const { signal, method } = call;
    signal.throwIfAborted();
    call.assertTarget?.();
    const session = this.#acquire(call);
    const stopWork = () => session.stopWork(method, signal);
    signal.addEventListener('abort', stopWork, { once: true });
    try {
      const handle = new CallHandle(session, call, () => this.#isCurrent(session));
      return await abortable(work(handle), signal);
    } finally {
      signal.removeEventListener('abort', stopWork);
      if (!session.persist) await this.#end(session);
    }
  }

  /** Ends all that lasts in the pages of a conversation. Never fails. */
  async cleanup(sessionId: string): Promise<void> {
    const sessions = [...this.#sessionByGuest.values()].filter(session => session.sessionId === sessionId);
    await Promise.all(sessions.map(session => this.#end(session)));
  }

  hasPersist(guestId: number, sessionId: string): boolean {
    const session = this.#sessionByGuest.get(guestId);
    return session?.sessionId === sessionId && session.persist && session.owned;
  }

  /** Another document is coming. */
  invalidateDocument(guestId: number) {
    this.#sessionByGuest.get(guestId)?.invalidateDocument();
  }

  /** The page has gone, and its debugger with it. */
  forget(guestId: number) {
    this.#sessionByGuest.get(guestId)?.dispose();
    this.#sessionByGuest.delete(guestId);
  }

  #acquire({ guest, sessionId, persist = false }: DebuggerCall): DebuggerSession {
    if (this.#ownerOf(guest.id) !== sessionId) {
      throw new Error('Browser debugger target belongs to another conversation.');
    }
    const existing = this.#sessionByGuest.get(guest.id);
    if (existing) {
      if (existing.sessionId !== sessionId) {
        throw new Error('Browser debugger is owned by another conversation.');
      }
      if (!existing.isAttached) {
        this.forget(guest.id);
        throw new Error(DISCONNECTED);
      }
      if (existing.ending) throw new Error('Browser debugger cleanup is still in progress.');
      existing.persist ||= persist;
      return existing;
    }
    if (guest.debugger.attached()) {
      throw new Error('Close DevTools for this tab before using the browser debugger.');
    }
    guest.debugger.attach();
    const session = new DebuggerSession(guest, sessionId, persist);
    this.#sessionByGuest.set(guest.id, session);
    return session;
  }

  #isCurrent(session: DebuggerSession): boolean {
    const { guest, sessionId } = session;
    return (
      session.isAttached &&
      !session.ending &&
      this.#sessionByGuest.get(guest.id) === session &&
      this.#ownerOf(guest.id) === sessionId
    );
  }

  #end(session: DebuggerSession): Promise<void> {
    session.ending ??= session.cleanUp().finally(() => {
      if (session.isAttached) session.guest.debugger.detach();
      session.dispose();
      const { id } = session.guest;
      if (this.#sessionByGuest.get(id) === session) this.#sessionByGuest.delete(id);
    });
    return session.ending;
  }
}

let lastGeneration = 0;

class DebuggerSession {
  readonly guest: GuestPage;
  readonly sessionId: string;
  /** Once true, it stays so. */
  persist: boolean;
  readonly generation = ++lastGeneration;
  documentGeneration = 1;
  /** The page's debugger hasn't been taken away. */
  owned = true;
  ending: Promise<void> | undefined;
  readonly scripts: PreloadScripts;
  /** Addresses by the protocol's id. */
  readonly styleSheets = new Map<string, string>();
  /** Those of this document that the agent was told of, by the protocol's id. */
  readonly nodes = new Set<number>();
  rootNode: Promise<any> | undefined;
  media: EmulatedMedia | undefined;
  readonly #enabled = new Set<DebuggerDomain>();
  readonly #stops: (() => void)[];
  /** Of the agent's actions, with whatever the page does on them. */
  readonly #runningScripts = new Set<Promise<unknown>>();
  /** A script is being stopped in the page. */
  #stopping: Promise<unknown> | undefined;

  constructor(guest: GuestPage, sessionId: string, persist: boolean) {
    this.guest = guest;
    this.sessionId = sessionId;
    this.persist = persist;
    this.scripts = new PreloadScripts((method, params) => guest.debugger.send(method, params));
    this.#stops = [
      guest.debugger.onDetach(() => (this.owned = false)),
      guest.debugger.onMessage((method, params) => this.#onMessage(method, params)),
    ];
  }

  get isAttached(): boolean {
    return this.owned && !this.guest.destroyed && this.guest.debugger.attached();
  }

  dispose() {
    this.owned = false;
    for (const stop of this.#stops.splice(0)) stop();
  }

  invalidateDocument() {
    this.documentGeneration++;
    this.nodes.clear();
    this.rootNode = undefined;
  }

  async enable(domain: DebuggerDomain, send: (method: string) => Promise<unknown>) {
    if (this.#enabled.has(domain)) return;
    await send(`${domain}.enable`);
    this.#enabled.add(domain);
  }

  async send(method: string, params: object): Promise<any> {
    const answer = this.guest.debugger.send(method, params);
    if (method !== 'Runtime.callFunctionOn') return answer;
    this.#runningScripts.add(answer);
    return answer.finally(() => this.#runningScripts.delete(answer));
  }

  /** The call that was doing this has been stopped. */
  stopWork(method: string | undefined, signal: AbortSignal) {
    if (!this.isAttached) return;
    if (method === 'Page.reload') stopLoading(this.guest, signal);
    if (method === 'Runtime.evaluate') this.#stopping = this.#stopScript().catch(() => {});
    else if (this.#runningScripts.size > 0) this.#stopping = this.#stopStuckScript().catch(() => {});
  }

  #stopScript(): Promise<unknown> {
    return this.guest.debugger.send('Runtime.terminateExecution');
  }

  /** A click may have sent the page into a loop without end, and then its user could not even reload it. What ends by
   *  itself is left alone: it may be the page's own work. */
  async #stopStuckScript() {
    await Promise.race([Promise.allSettled(this.#runningScripts), sleep(STUCK_SCRIPT_MS)]);
    if (this.#runningScripts.size > 0 && this.isAttached) await this.#stopScript();
  }

  /** Takes back what would outlast the call. Detaching does the same; a page that no longer answers gets no more. */
  async cleanUp() {
    if (!this.#stopping && !this.scripts.byId.size && !this.media) return;
    const expiry = AbortSignal.timeout(CLEANUP_LIMIT_MS);
    const send = async () => {
      await this.#stopping;
      for (const scriptId of [...this.scripts.byId.keys()]) {
        if (expiry.aborted || !this.isAttached) return;
        await this.scripts.remove(scriptId);
      }
      if (this.media && !expiry.aborted && this.isAttached) {
        await this.guest.debugger.send('Emulation.setEmulatedMedia', { media: '', features: [] });
      }
    };
    await abortable(send(), expiry).catch(() => {});
  }

  #onMessage(method: string, params: any) {
    this.scripts.onMessage(method, params);
    if (method === 'DOM.documentUpdated') this.invalidateDocument();
    else if (method === 'CSS.styleSheetAdded' && params.header?.styleSheetId) {
      const { styleSheetId, sourceURL, sourceMapURL } = params.header;
      this.styleSheets.set(styleSheetId, cutText(sourceURL || sourceMapURL || '', LONGEST_ADDRESS));
    }
  }
}

/** One call's way to the page. */
class CallHandle implements DebuggerHandle {
  readonly guest: GuestPage;
  readonly persist: boolean;
  readonly generation: number;
  readonly styleSheets: ReadonlyMap<string, string>;
  readonly #session: DebuggerSession;
  readonly #call: DebuggerCall;
  readonly #isCurrent: () => boolean;

  constructor(session: DebuggerSession, call: DebuggerCall, isCurrent: () => boolean) {
    this.guest = session.guest;
    this.persist = session.persist;
    this.generation = session.generation;
    this.styleSheets = session.styleSheets;
    this.#session = session;
    this.#call = call;
    this.#isCurrent = isCurrent;
  }

  get documentGeneration() {
    return this.#session.documentGeneration;
  }
  get scripts() {
    return this.#session.scripts.byId;
  }
  get media() {
    return this.#session.media;
  }
  set media(media) {
    this.#session.media = media;
  }

  assertCurrent() {
    this.#call.signal.throwIfAborted();
    this.#call.assertTarget?.();
    if (!this.#isCurrent()) throw new Error(RELEASED);
  }

  async send(method: string, params: object = {}): Promise<any> {
    return this.#guarded(method, () => this.#session.send(method, params));
  }

  async enable(domain: DebuggerDomain) {
    this.assertCurrent();
    await this.#session.enable(domain, method => this.send(method));
  }

  waitForPageLoad(signal: AbortSignal) {
    return waitForPageLoad(this.guest, signal);
  }

  rememberNode(nodeId: number): string {
    this.#session.nodes.add(nodeId);
    return ['dom', this.guest.id, this.generation, this.documentGeneration, nodeId].join(':');
  }

  parseNodeId(value: unknown): number {
    if (typeof value !== 'string' || !value.startsWith('dom:')) {
      throw new Error(
        'Unknown DOM node identifier. Use a nodeId from DOM.getDocument or querySelector in this document. Snapshot refs are not DOM node IDs.',
      );
    }
    if (!/^dom(:\d+){4}$/.test(value)) {
      throw new Error('Unknown DOM node identifier. Use a nodeId from this debugging session.');
    }
    const [guestId, generation, documentGeneration, nodeId] = value.split(':').slice(1).map(Number);
    if (
      guestId !== this.guest.id ||
      generation !== this.generation ||
      documentGeneration !== this.documentGeneration
    ) {
      throw new Error(
        'Stale or foreign DOM node identifier. The document or debugger session changed. Call DOM.getDocument again.',
      );
    }
    if (!this.#session.nodes.has(nodeId!)) {
      throw new Error('Unknown DOM node identifier. It is not from the current document.');
    }
    return nodeId!;
  }

  invalidateDocument() {
    this.#session.invalidateDocument();
  }

  rootNode(): Promise<any> {
    const session = this.#session;
    if (session.rootNode) return session.rootNode;
    const asked: Promise<any> = this.send('DOM.getDocument', { depth: 1 }).then(({ root }) => root);
    session.rootNode = asked;
    asked.catch(() => {
      if (session.rootNode === asked) session.rootNode = undefined;
    });
    return asked;
  }

  async addPreloadScript(scriptId: string, script: Parameters<DebuggerHandle['addPreloadScript']>[1]) {
    await this.#guarded('Page.addScriptToEvaluateOnNewDocument', () =>
      this.#session.scripts.add(scriptId, script),
    );
  }

  async removePreloadScript(scriptId: string) {
    await this.#guarded('Page.removeScriptToEvaluateOnNewDocument', () =>
      this.#session.scripts.remove(scriptId),
    );
  }

  async #guarded<T>(method: string, send: () => Promise<T>): Promise<T> {
    this.assertCurrent();
    const { documentGeneration } = this;
    const assertSameDocument = () => {
      this.assertCurrent();
      const isOfDocument = /^(DOM|CSS)\.|^Runtime\.evaluate$/.test(method);
      if (isOfDocument && documentGeneration !== this.documentGeneration) {
        throw new Error('The document changed during inspection. Obtain fresh identifiers before retrying.');
      }
    };
    const answer = await send().catch(error => {
      // The protocol has other words for it each time.
      assertSameDocument();
      throw error;
    });
    assertSameDocument();
    return answer;
  }
}

/** Until the page has loaded what it loads next; fails when it couldn't. Its frames may go on loading others. */
export function waitForPageLoad(guest: GuestPage, signal: AbortSignal): Promise<void> {
  const stops: (() => void)[] = [];
  const loaded = new Promise<void>((resolve, reject) => {
    let failure: Error | undefined;
    stops.push(
      guest.onLoadFinished(resolve),
      guest.onLoadFailed(({ description, url, mainFrame }) => {
        if (!mainFrame) return;
        failure = new Error(`${description} loading '${url}'`);
        // While it goes on loading, it may have been sent elsewhere.
        if (!guest.loadingMainFrame()) reject(failure);
      }),
      guest.onLoadStopped(() => {
        if (failure) reject(failure);
        else setTimeout(resolve, LATE_FAILURE_MS);
      }),
      guest.onDestroyed(() =>
        reject(new Error('The browser tab closed or crashed. Inspect the tab before retrying.')),
      ),
    );
  });
  return abortable(loaded, signal).finally(() => stops.forEach(stop => stop()));
}
