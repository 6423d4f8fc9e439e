import { setTimeout as sleep } from 'node:timers/promises';
import type { DebuggerHandle } from './debuggerHandle.ts';
import type { ElementTarget } from './elementTarget.ts';
import type { ActionSettings, ActionWord, PageAnswer, PageStep } from './inPage/pageAnswer.ts';
import { identityOf, type AccessibilityNode } from './snapshot.ts';

export interface BrowserAction {
  action: ActionWord;
  /** Absent only to scroll the page itself. */
  target?: ElementTarget;
  /** The text to type, the key to press, the value to set. */
  value?: string;
  /** The tool's arguments; a drag also says where to. */
  options: ActionSettings & { destination?: ElementTarget };
  /** Fails when the page isn't the caller's to act on any more; asked before each command. */
  assertTarget(): unknown;
  signal: AbortSignal;
  /** Nothing is done to the page before; getting ready goes on meanwhile. */
  mayBegin?: Promise<unknown>;
  /** The built script of `inPage`, which does the work in the page. */
  pageScript: string;
}

/** Out of the page's sight and reach. */
const WORLD = 'orvanteel-browser-actions';
/** A page that was busy for longer must not act on what was asked back then. */
const EXPIRY_MS = 5000;
/** Nobody gets from one place to the other in no time, and pages rely on that. */
const DRAG_MS = 50;
/** They begin with the element in view. */
const preparedActions: ActionWord[] = ['click', 'fill', 'type', 'key', 'select'];

/** Does one thing to an element of the page, after making sure that it is still the one that the agent saw. */
export async function performBrowserAction(
  debug: DebuggerHandle,
  { action, target, value = '', options, assertTarget, signal, mayBegin, pageScript }: BrowserAction,
): Promise<PageAnswer> {
  const { destination, ...settings } = options;
  signal.throwIfAborted();
  if (debug.guest.destroyed) {
    throw new Error('Browser tab is not ready. Inspect the tab before retrying.');
  }
  const send = async (method: string, params?: object) => {
    signal.throwIfAborted();
    assertTarget();
    const answer = await debug.send(method, params).catch(error => {
      signal.throwIfAborted();
      // What the protocol says of a document that has just gone means nothing to the agent.
      assertTarget();
      throw error;
    });
    signal.throwIfAborted();
    return answer;
  };

  const { frameTree } = await send('Page.getFrameTree');
  const { executionContextId } = await send('Page.createIsolatedWorld', {
    frameId: frameTree.frame.id,
    worldName: WORLD,
  });
  const { exceptionDetails } = await send('Runtime.evaluate', {
    expression: pageScript,
    contextId: executionContextId,
  });
  if (exceptionDetails) throw new Error(INTERRUPTED);
  await mayBegin;

  const resolve = async ({ nodeId }: ElementTarget, missing: string): Promise<string> => {
    const { object } = await send('DOM.resolveNode', { backendNodeId: nodeId, executionContextId }).catch(
      tolerateMissingNode,
    );
    if (!object?.objectId) throw new Error(missing);
    return object.objectId;
  };
  const scrollingElement = async () => {
    const { result } = await send('Runtime.evaluate', {
      expression: 'document.scrollingElement',
      contextId: executionContextId,
    });
    if (!result.objectId) throw new Error(ELEMENT_GONE);
    return result.objectId as string;
  };
  const element = target ? await resolve(target, ELEMENT_GONE) : await scrollingElement();
  const destinationElement =
    destination &&
    (await resolve(destination, 'The drag destination is no longer available. Take a fresh snapshot.'));

  /** Pages use their elements again for something else: a list drawn anew may keep the buttons of its rows. */
  const assertSame = async (expected: ElementTarget | undefined) => {
    if (!expected) return;
    const { nodes } = await send('Accessibility.getPartialAXTree', {
      backendNodeId: expected.nodeId,
      fetchRelatives: false,
    }).catch(tolerateMissingNode);
    const node = nodes?.find(
      (each: AccessibilityNode) => each.backendDOMNodeId === expected.nodeId && !each.ignored,
    );
    const identity = node && identityOf(node);
    if (identity?.role !== expected.role || identity?.name !== expected.name) {
      throw new Error('The element changed since the snapshot. Take a fresh snapshot.');
    }
  };
  const inPage = async (
    step: PageStep,
    input = value,
    stepSettings: ActionSettings = settings,
  ): Promise<PageAnswer> => {
    const { result, exceptionDetails } = await send('Runtime.callFunctionOn', {
      objectId: element,
      functionDeclaration: 'function(...args) { return orvanteelAct(this, ...args); }',
      arguments: [
        { value: step },
        { value: input },
        { value: Date.now() + EXPIRY_MS },
        { value: stepSettings },
        ...(destinationElement ? [{ objectId: destinationElement }] : []),
      ],
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(INTERRUPTED);
    const answer = result.value;
    if (!answer?.ok) throw new Error(answer?.error ?? 'Browser action failed. Take a fresh snapshot.');
    return answer;
  };

  await assertSame(target);
  await assertSame(destination);
  if (preparedActions.includes(action)) {
    await inPage('prepare');
    await assertSame(target);
  }
  if (action === 'click' || action === 'click-xy') {
    await inPage(action);
    return inPage('release');
  }
  if (action === 'drag') {
    await inPage('drag');
    await sleep(DRAG_MS, undefined, { signal });
    return inPage('drop');
  }
  if (action !== 'type') return inPage(action);

  const text = value.replace(/\r\n?/g, '\n');
  await inPage('validate-type', text);
  let charactersDispatched = 0;
  for (const character of text) {
    await assertSame(target);
    const clear = settings.clear === true && charactersDispatched === 0;
    await inPage('type', character, { clear });
    charactersDispatched++;
  }
  return { ok: true, typing: { charactersDispatched } };
}

const ELEMENT_GONE = 'The element is no longer available. Take a fresh snapshot.';
const INTERRUPTED = 'The page interrupted the browser action. Inspect it before retrying.';

/** The protocol fails on the number of an element that is gone; what else goes wrong stays a failure. */
function tolerateMissingNode(error: Error): any {
  if (/(no|find) node with given id|does not belong to the document/i.test(error.message)) return {};
  throw error;
}
