import { untilWordEnds } from '../../keyboard/lastInput.ts';
import { isTakenByMethod } from './methodInput.ts';
import type { TerminalSurface } from './TerminalSurface.ts';

/** What these keys send to a shell. */
const SENT: Partial<Record<string, string>> = { Enter: '\r', Tab: '\t' };

/**
 * Whoever asks for a terminal writes their command at once. Until the terminal can take the keyboard, a hidden field has it
 * and keeps what is written.
 */
export class AwaitedTerminal {
  /** Empty until it has started. */
  id = '';
  #field: HTMLInputElement | null = null;
  /** Up to the last of the keys above. Pasted text has no such keys: a field of one line makes spaces of its line ends. */
  #text = '';
  #hasFailed = false;

  /** As a part of this element. */
  takeKeyboard(dock: HTMLElement) {
    this.id = '';
    if (this.#hasFailed) this.#remove();
    this.#field ??= this.#addField(dock);
    this.#field.focus({ preventScroll: true });
  }

  /** Nothing of the command may run later, or elsewhere. The rest of it still comes, and isn't meant for the agent. */
  fail() {
    this.#hasFailed = true;
    this.#text = '';
    if (this.#field) this.#field.value = '';
  }

  /** The terminal gets what was written for it, and the keyboard unless its user has gone elsewhere. */
  async handOver(surface: TerminalSurface) {
    await untilWordEnds();
    const field = this.#field;
    if (!field) return;
    surface.type(this.#text + withoutControls(field.value));
    if (document.activeElement === field) surface.focus();
    this.#remove();
  }

  #addField(dock: HTMLElement) {
    const field = document.createElement('input');
    // Keys are for the shell here, too.
    field.className = 'awaited-terminal terminal-panel';
    field.ariaLabel = 'Terminal input';
    field.tabIndex = -1;
    field.autocomplete = 'off';
    field.spellcheck = false;
    field.addEventListener('keydown', event => this.#onKey(event));
    field.addEventListener('blur', () => {
      // Another window may have the focus for a while.
      if (this.#hasFailed && document.activeElement !== field) this.#remove();
    });
    dock.append(field);
    return field;
  }

  #onKey(event: KeyboardEvent) {
    const sent = SENT[event.key];
    if (!sent || this.#hasFailed || isTakenByMethod(event) || event.ctrlKey || event.altKey || event.metaKey)
      return;
    event.preventDefault();
    this.#text += withoutControls(this.#field!.value) + sent;
    this.#field!.value = '';
  }

  #remove() {
    const field = this.#field;
    this.#field = null;
    field?.remove();
    this.#text = '';
    this.#hasFailed = false;
  }
}

/** Only pasted text holds any, and would press keys with them. */
const withoutControls = (text: string) => text.replace(/\p{Cc}/gu, ' ');
