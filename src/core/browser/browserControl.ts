import type { BrowserControlState } from '../../protocol/browser/browser.ts';
import type { GuestPage } from '../../protocol/browser/guestPage.ts';

interface Control {
  /** The tab that the conversation holds. No other conversation may hold it too. */
  viewId?: string;
  /** An operation is under way. */
  running: boolean;
  /** The user has taken over. */
  blocked: boolean;
}

/** Why an operation of the agent's has ended. */
export class TakenOverError extends Error {
  constructor() {
    super('The user took over the browser.');
  }
}

/** An operation that was loading a page has ended. Whoever takes over wants to see what is on its way. */
export function stopLoading(page: GuestPage, signal: AbortSignal) {
  if (!(signal.reason instanceof TakenOverError)) page.stop();
}

/** Who may use the browser: for each conversation whether its agent is at work there, which tab it holds, and whether
 *  the user has taken over. Errors carry the text for the agent. */
export class BrowserControl {
  readonly #publish: (state: BrowserControlState) => void;
  readonly #controlBySession = new Map<string, Control>();

  constructor(publish: (state: BrowserControlState) => void) {
    this.#publish = publish;
  }

  state(sessionId: string): BrowserControlState {
    const { viewId, running, blocked } = this.#of(sessionId);
    return {
      sessionId,
      ...(viewId !== undefined && { viewId }),
      active: running || viewId !== undefined,
      blocked,
    };
  }

  /** A run of the conversation begins; the user's take-over of the last one is over. */
  begin(sessionId: string) {
    this.#set(sessionId, { running: false, blocked: false });
  }

  end(sessionId: string) {
    this.#controlBySession.delete(sessionId);
    this.#publish(this.state(sessionId));
  }

  assertAvailable(sessionId: string) {
    if (this.#of(sessionId).blocked) {
      throw new Error(
        'The user took over the browser. Wait for a new user request before using browser tools.',
      );
    }
  }

  start(sessionId: string) {
    this.assertAvailable(sessionId);
    this.#set(sessionId, { ...this.#of(sessionId), running: true });
  }

  finish(sessionId: string) {
    this.#change(sessionId, { running: false });
  }

  acquire(sessionId: string, viewId: string) {
    this.assertAvailable(sessionId);
    for (const [other, control] of this.#controlBySession) {
      if (other !== sessionId && control.viewId === viewId) {
        throw new Error('Browser tab is controlled by another conversation.');
      }
    }
    this.#set(sessionId, { ...this.#of(sessionId), viewId });
  }

  release(sessionId: string) {
    this.#change(sessionId, { viewId: undefined });
  }

  /** The tab may be shown, changed or closed. */
  assertTarget(sessionId: string, viewId: string) {
    this.assertAvailable(sessionId);
    const held = this.#of(sessionId).viewId;
    if (held !== undefined && held !== viewId) {
      throw new Error(
        'This operation targets a different tab than the browser control lock. Release the lock first.',
      );
    }
  }

  /** The page in the tab may be acted upon. */
  requireLock(sessionId: string, viewId: string) {
    this.assertAvailable(sessionId);
    if (this.#of(sessionId).viewId !== viewId) {
      throw new Error('Acquire browser_lock for this tab before interacting with the page.');
    }
  }

  takeover(sessionId: string) {
    this.#set(sessionId, { running: false, blocked: true });
  }

  #of(sessionId: string): Control {
    return this.#controlBySession.get(sessionId) ?? { running: false, blocked: false };
  }

  #set(sessionId: string, control: Control) {
    this.#controlBySession.set(sessionId, control);
    this.#publish(this.state(sessionId));
  }

  /** What has ended doesn't come back by this. */
  #change(sessionId: string, changes: Partial<Control>) {
    const control = this.#controlBySession.get(sessionId);
    if (control) this.#controlBySession.set(sessionId, { ...control, ...changes });
    this.#publish(this.state(sessionId));
  }
}
