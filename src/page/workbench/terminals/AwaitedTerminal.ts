import { KeysAhead, type TypedAhead } from '../../keyboard/KeysAhead.ts';
import type { TerminalSurface } from './TerminalSurface.ts';

/** What these keys send to a shell. */
const SENT: Partial<Record<string, string>> = { Enter: '\r', Tab: '\t' };
/** With Control. */
const INTERRUPT = '\x03';
const DROP_LINE = '\x15';
const SENT_WITH_CONTROL: Partial<Record<number, string>> = { 67: INTERRUPT, 85: DROP_LINE };

/** Gets the command that somebody writes who has asked for a terminal, until that is there. */
export class AwaitedTerminal {
  /** Empty until it has started. */
  id = '';
  readonly #keys = new KeysAhead({
    label: 'Terminal input',
    // Keys are for the shell here, too.
    className: 'awaited-terminal terminal-panel',
    isKept: event => sentBy(event) !== undefined,
  });

  /** As a part of this element. */
  takeKeyboard(panel: HTMLElement) {
    this.id = '';
    this.#keys.takeKeyboard(panel);
  }

  /** Nothing of the command may run later, or elsewhere. */
  fail() {
    this.#keys.fail();
  }

  async handOver(surface: TerminalSurface) {
    await this.#keys.handOver(
      typed => surface.type(commandsIn(typed)),
      () => surface.focus(),
      surface.field,
    );
  }
}

/** Where the key writes another script, its code still tells which it is, as in a terminal. */
function sentBy({ key, keyCode, ctrlKey, shiftKey, altKey, metaKey }: KeyboardEvent): string | undefined {
  if (altKey || metaKey) return undefined;
  if (ctrlKey) return shiftKey ? undefined : SENT_WITH_CONTROL[keyCode];
  return SENT[key];
}

/** Nobody has run or read yet what is given up, so the shell, which may still be starting, needn't hear of it. */
function commandsIn(typed: TypedAhead[]): string {
  const sent = typed.map(each => (typeof each === 'string' ? withoutControls(each) : sentBy(each))).join('');
  return sent.slice(sent.lastIndexOf(INTERRUPT) + 1).replace(/[^\r]*\x15/g, '');
}

/** Only pasted text holds any, and would press keys with them. */
const withoutControls = (text: string) => text.replace(/\p{Cc}/gu, ' ');
