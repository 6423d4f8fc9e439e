import type { PreloadScript } from './debuggerHandle.ts';

const CHILDREN = {
  autoAttach: true,
  // The scripts have to be in a frame before its first document.
  waitForDebuggerOnStart: true,
  flatten: false,
  // Workers of all kinds wait, too, and for good unless we hear of them.
  filter: [{}],
};

type Send = (method: string, params?: object) => Promise<any>;
type NewScript = PreloadScript & { runImmediately?: boolean };

/** Scripts that run in every new document of a page. A frame of another site is a page of its own to the browser, and
 *  has to be told of each script itself. */
export class PreloadScripts {
  readonly byId = new Map<string, PreloadScript>();
  readonly #page: FrameSession;
  /** Those of other sites. */
  readonly #frames = new Set<FrameSession>();

  constructor(send: Send) {
    this.#page = new FrameSession(send, {
      onAdded: frame => this.#onFrame(frame),
      onGone: frame => this.#frames.delete(frame),
    });
  }

  /** What the page's protocol session tells. */
  onMessage(method: string, params: any) {
    this.#page.onEvent(method, params);
  }

  async add(scriptId: string, { source, origins, runImmediately }: NewScript) {
    await this.#page.send('Target.setAutoAttach', CHILDREN);
    await this.#page.addScript(scriptId, source, runImmediately);
    this.byId.set(scriptId, { source, origins });
    await this.#inFrames(frame => frame.addScript(scriptId, source, runImmediately));
  }

  async remove(scriptId: string) {
    this.byId.delete(scriptId);
    await this.#page.removeScript(scriptId);
    await this.#inFrames(frame => frame.removeScript(scriptId));
  }

  #onFrame(frame: FrameSession) {
    this.#frames.add(frame);
    // The browser takes them in this order. A frame that goes away answers none.
    void Promise.allSettled([
      frame.send('Page.enable'),
      ...[...this.byId].map(([scriptId, { source }]) => frame.addScript(scriptId, source)),
      frame.send('Target.setAutoAttach', CHILDREN),
      frame.send('Runtime.runIfWaitingForDebugger'),
    ]);
  }

  async #inFrames(change: (frame: FrameSession) => Promise<void>) {
    await Promise.allSettled([...this.#frames].map(change));
  }
}

interface FrameWatcher {
  onAdded(frame: FrameSession): void;
  onGone(frame: FrameSession): void;
}

/** The protocol session of a page, or of a frame, which is reached through what embeds it. */
class FrameSession {
  readonly send: Send;
  readonly #watcher: FrameWatcher;
  readonly #children = new Map<string, { frame: FrameSession; answers: Answers }>();
  /** The protocol's own names of the scripts. */
  readonly #identifiers = new Map<string, Promise<string>>();

  constructor(send: Send, watcher: FrameWatcher) {
    this.send = send;
    this.#watcher = watcher;
  }

  async addScript(scriptId: string, source: string, runImmediately = false) {
    const added = this.send('Page.addScriptToEvaluateOnNewDocument', {
      source,
      ...(runImmediately && { runImmediately }),
    }).then(({ identifier }) => {
      if (!identifier) throw new Error('The browser did not return a pre-load script identifier.');
      return identifier;
    });
    this.#identifiers.set(scriptId, added);
    await added;
  }

  async removeScript(scriptId: string) {
    const identifier = await this.#identifiers.get(scriptId);
    await this.send('Page.removeScriptToEvaluateOnNewDocument', { identifier });
    this.#identifiers.delete(scriptId);
  }

  onEvent(method: string, params: any) {
    if (method === 'Target.attachedToTarget') this.#addChild(params);
    else if (method === 'Target.detachedFromTarget') this.#removeChild(params.sessionId);
    else if (method === 'Target.receivedMessageFromTarget') {
      const child = this.#children.get(params.sessionId);
      const message = JSON.parse(params.message);
      if (message.id === undefined) child?.frame.onEvent(message.method, message.params);
      else child?.answers.take(message);
    }
  }

  #addChild({ sessionId, targetInfo }: { sessionId: string; targetInfo: { type: string } }) {
    const answers = new Answers();
    const send: Send = (method, params = {}) =>
      answers.to(id =>
        this.send('Target.sendMessageToTarget', {
          sessionId,
          message: JSON.stringify({ id, method, params }),
        }),
      );
    const frame = new FrameSession(send, this.#watcher);
    this.#children.set(sessionId, { frame, answers });
    if (targetInfo.type === 'iframe') return this.#watcher.onAdded(frame);
    const detach = () => this.send('Target.detachFromTarget', { sessionId });
    send('Runtime.runIfWaitingForDebugger')
      .then(detach)
      .catch(() => {});
  }

  #removeChild(sessionId: string) {
    const child = this.#children.get(sessionId);
    if (!child) return;
    this.#children.delete(sessionId);
    for (const grandchild of child.frame.#children.keys()) child.frame.#removeChild(grandchild);
    child.answers.end();
    this.#watcher.onGone(child.frame);
  }
}

/** Brings the answers of a protocol session to those who asked. */
class Answers {
  readonly #waiting = new Map<number, { resolve(result: any): void; reject(error: Error): void }>();
  #lastId = 0;

  to(ask: (id: number) => Promise<unknown>): Promise<any> {
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId;
      this.#waiting.set(id, { resolve, reject });
      ask(id).catch(reject);
    });
  }

  take({ id, result, error }: { id: number; result?: unknown; error?: { message: string } }) {
    const asked = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error) asked?.reject(new Error(error.message));
    else asked?.resolve(result);
  }

  end() {
    for (const { reject } of this.#waiting.values()) reject(new Error('The frame has gone.'));
    this.#waiting.clear();
  }
}
