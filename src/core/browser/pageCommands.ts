import { randomUUID } from 'node:crypto';
import { abortable } from './abortable.ts';
import type { BrowserCommand } from '../../protocol/browser/browser.ts';

interface PendingCommand {
  command: BrowserCommand;
  signal: AbortSignal;
  /** Whether the tabs show what it was for. */
  isDone(): boolean;
  /** Whether it still may be carried out. */
  isWanted(): boolean;
  claimed: boolean;
  finish(): void;
}

/** What the window's page is asked to do with its tabs. It claims a command before it acts, so that none is carried out
 *  after it was given up; whether it was carried out shows in the tabs that the page tells of afterwards. */
export class PageCommands {
  readonly #send: (command: BrowserCommand) => void;
  readonly #pending = new Map<string, PendingCommand>();

  /** `send` fails when there is no page. */
  constructor(send: (command: BrowserCommand) => void) {
    this.#send = send;
  }

  /** Resolves once the tabs show the effect. Only the signal ends the wait for that. */
  async perform(
    content: Omit<BrowserCommand, 'requestId'>,
    options: Pick<PendingCommand, 'signal' | 'isDone'> & Partial<Pick<PendingCommand, 'isWanted'>>,
  ): Promise<void> {
    const command = { requestId: randomUUID(), ...content };
    const done = new Promise<void>(finish => {
      const pending = { isWanted: () => true, ...options, command, claimed: false, finish };
      this.#pending.set(command.requestId, pending);
    });
    try {
      this.#send(command);
      await abortable(done, options.signal);
    } finally {
      this.#pending.delete(command.requestId);
    }
  }

  /** True once for each command that the page may carry out. */
  claim(requestId: string, sessionId: string): boolean {
    const pending = this.#pending.get(requestId);
    if (!pending || pending.claimed || pending.signal.aborted) return false;
    if (pending.command.sessionId !== sessionId || !pending.isWanted()) return false;
    pending.claimed = true;
    return true;
  }

  /** The page is closing the tab because it was asked to. */
  isClosing(tabId: string): boolean {
    return [...this.#pending.values()].some(
      ({ claimed, command }) => claimed && command.action === 'close' && command.tabId === tabId,
    );
  }

  /** The page has told of its tabs. What it told before a claim says nothing about the command. */
  onTabsTold() {
    for (const pending of this.#pending.values()) {
      if (pending.claimed && pending.isDone()) pending.finish();
    }
  }

  clear() {
    this.#pending.clear();
  }
}
