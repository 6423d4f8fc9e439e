import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { listenToConsole } from '../window/consoleMessages.ts';
import { unlessGone, type Connection, type Session } from '../browser/connection.ts';
import { Emitter } from '../emitter.ts';
import type { ConsoleMessage } from '../platform.ts';
import type { TakenKey } from '../../protocol/browser/guestPage.ts';
import type { GuestMessage, Withheld } from '../line/guestMessage.ts';

/** Build results lie beside the folder that this file is built into. */
const GUEST_SCRIPT = join(import.meta.dirname, '..', 'scripts', 'guest.js');
/** The world of our own script, and the function in it that reaches us. */
const WORLD = 'orvanteel';
const BINDING = 'orvanteelTell';

type TakenKeys = [name: string, use: TakenKey][];

interface FrameContext {
  session: Session;
  contextId: number;
}

/** All frames of a guest page. Those of other sites run in processes of their own and are targets of their own; each
 *  gets the guest script before its first document. */
export class GuestFrames {
  readonly message = new Emitter<[message: GuestMessage]>();
  readonly console = new Emitter<[message: ConsoleMessage]>();
  readonly navigationStarted = new Emitter<[frameId: string]>();
  readonly downloadStarted = new Emitter<[id: string, name: string]>();
  /** Where the guest script runs, oldest first; the top document comes before what it embeds. */
  readonly #contexts = new Set<FrameContext>();
  readonly #sessions = new Set<Session>();
  #withheld: Withheld = 'none';
  readonly #connection: Connection;
  readonly #scripts: object[];
  /** What lets a script in the page pass a warning of the browser's. */
  readonly secret = randomUUID();

  constructor(connection: Connection, takenKeys: TakenKeys) {
    this.#connection = connection;
    this.#scripts = [
      { worldName: WORLD, source: guestScript({ binding: BINDING, takenKeys }) },
      { source: guestScript({ binding: null, secret: this.secret }) },
    ];
  }

  /** Resolves once everything that the session loads from now on gets the script. */
  async add(session: Session) {
    this.#sessions.add(session);
    const contexts = new Map<number, FrameContext>();
    const forget = () => {
      for (const context of contexts.values()) this.#contexts.delete(context);
      contexts.clear();
    };
    session.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name !== WORLD) return;
      const created = { session, contextId: context.id };
      contexts.set(context.id, created);
      this.#contexts.add(created);
      if (this.#withheld !== 'none') void this.withhold(this.#withheld);
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) => {
      this.#contexts.delete(contexts.get(executionContextId)!);
      contexts.delete(executionContextId);
    });
    session.on('Runtime.executionContextsCleared', forget);
    session.onEnd(() => {
      this.#sessions.delete(session);
      forget();
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId: contextId }) => {
      if (name !== BINDING) return;
      const message: GuestMessage = JSON.parse(payload);
      if (message.kind === 'player') unlessGone(hearPlayer({ session, contextId }));
      else this.message.emit(message);
    });
    session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (!/sameDocument/i.test(navigationType)) this.navigationStarted.emit(frameId);
    });
    session.on('Page.downloadWillBegin', ({ guid, suggestedFilename }) => {
      this.downloadStarted.emit(guid, suggestedFilename);
    });
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const child = this.#connection.session(sessionId);
      const isFrame = targetInfo.type === 'iframe';
      if (isFrame) unlessGone(this.add(child));
      const goesOn = child.send('Runtime.runIfWaitingForDebugger');
      // A service worker that somebody is attached to would never rest.
      const detach = () => session.send('Target.detachFromTarget', { sessionId });
      unlessGone(isFrame ? goesOn : goesOn.then(detach));
    });
    listenToConsole(session, message => this.console.emit(message));

    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: BINDING, executionContextName: WORLD }),
      ...this.#scripts.map(script =>
        session.send('Page.addScriptToEvaluateOnNewDocument', { ...script, runImmediately: true }),
      ),
      session.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        // The browser holds all kinds of workers and worklets, too, also those that a filter keeps from us. Whatever it
        // holds must be told of, so that it is let go.
        filter: [{}],
      }),
    ]);
  }

  /** Lets go whichever of them the browser holds. */
  goOn() {
    for (const session of this.#sessions) unlessGone(session.send('Runtime.runIfWaitingForDebugger'));
  }

  /** Runs a script in the guest script's world of every frame. Frames that go away meanwhile give nothing. */
  async evaluateInEach<Result>(expression: string): Promise<{ frame: FrameContext; result: Result }[]> {
    const results = await Promise.all(
      [...this.#contexts].map(async frame => {
        const result = await this.evaluateIn(frame, expression).catch(() => undefined);
        return { frame, result: result as Result };
      }),
    );
    return results.filter(({ result }) => result !== undefined);
  }

  async evaluateIn({ session, contextId }: FrameContext, expression: string): Promise<unknown> {
    const { result } = await session.send('Runtime.evaluate', { expression, contextId, returnByValue: true });
    return result.value;
  }

  /** Keys, from all frames. */
  async withhold(withheld: Withheld) {
    this.#withheld = withheld;
    await this.evaluateInEach(`withhold('${withheld}')`);
  }

  /** Answers false when some frame has withheld another key since it was last told to. */
  async stopWithholding(): Promise<boolean> {
    this.#withheld = 'none';
    const answers = await this.evaluateInEach<boolean>('stopWithholding()');
    return answers.every(({ result }) => result);
  }

  /** Resolves when all that the frames had to tell until now has arrived. */
  async settled() {
    const answers = [...this.#sessions].map(session => session.send('Runtime.evaluate', { expression: '0' }));
    await Promise.allSettled(answers);
  }
}

/** Only the debugger reaches the tree in which a player's controls are. */
async function hearPlayer({ session, contextId }: FrameContext) {
  const inWorld = { executionContextId: contextId, objectGroup: 'player' };
  const call = (functionDeclaration: string, ...args: object[]) =>
    session.send('Runtime.callFunctionOn', { functionDeclaration, arguments: args, ...inWorld });
  const { result: player } = await call('() => playerKeys.player()');
  const { node } = await session.send('DOM.describeNode', { objectId: player.objectId });
  const trees = (node.shadowRoots ?? []).map(async ({ backendNodeId }: { backendNodeId: number }) => {
    const { object } = await session.send('DOM.resolveNode', { backendNodeId, ...inWorld });
    return { objectId: object.objectId };
  });
  await call('tree => playerKeys.hear(tree)', ...(await Promise.all<object>(trees)));
  await session.send('Runtime.releaseObjectGroup', { objectGroup: inWorld.objectGroup });
}

let scriptText: string | undefined;

/** Reads it once. */
export function guestScriptText() {
  return (scriptText ??= readFileSync(GUEST_SCRIPT, 'utf8'));
}

function guestScript(start: { binding: string | null; secret?: string; takenKeys?: TakenKeys }) {
  return `(guestStart => { ${guestScriptText()}
})(${JSON.stringify(start)})`;
}
