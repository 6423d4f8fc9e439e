import { untilWordEnds } from './lastInput.ts';
import { lastPlace, passOnPlace } from './lastPlaces.ts';
import { swallowWords } from './swallowWords.ts';

/** A character that was typed, text that was pasted, or a key that does more than to write. */
export type TypedAhead = string | KeyboardEvent;

interface KeysAheadOptions {
  /** What assistive technology calls the field. */
  label: string;
  className: string;
  /** Whether this key is kept as one. The others do in the field what they do in any. */
  isKept(event: KeyboardEvent): boolean;
}

/**
 * Whoever asks for something writes there at once. Until that can take the keyboard, a hidden field has it and keeps what is
 * written, so that nothing of it gets into a message.
 */
export class KeysAhead {
  readonly #options: KeysAheadOptions;
  #field: HTMLInputElement | null = null;
  /** Up to the last key that was kept. */
  #typed: TypedAhead[] = [];

  constructor(options: KeysAheadOptions) {
    this.#options = options;
  }

  /** The field is a part of this element. */
  takeKeyboard(place: HTMLElement) {
    if (this.#field && this.#field.parentElement !== place) this.#leaveField();
    this.#field ??= this.#addField(place);
    this.#field.focus({ preventScroll: true });
  }

  /** Goes behind what was written up to now. */
  keep(...typed: TypedAhead[]) {
    this.#typed.push(...this.#field!.value, ...typed);
    this.#field!.value = '';
  }

  get typed(): TypedAhead[] {
    return [...this.#typed, ...(this.#field?.value ?? '')];
  }

  /** It won't come. Nothing of what was written may get elsewhere; the rest of it still comes, and isn't meant for the agent. */
  fail() {
    const place = this.#field?.parentElement;
    const wasWaiting = place && lastPlace() === this.#field;
    this.#remove();
    if (wasWaiting) swallowWords(place);
  }

  /** `receive` gets what was written, if anybody has waited; `focus` is called unless they have gone elsewhere, whose way
   *  back leads to `place`. */
  async handOver(receive: (typed: TypedAhead[]) => void, focus: () => void, place?: HTMLElement) {
    await untilWordEnds();
    const field = this.#field;
    if (!field) return;
    receive(this.typed);
    if (document.activeElement === field) focus();
    else if (place) passOnPlace(field, place);
    this.#remove();
  }

  #addField(place: HTMLElement) {
    const field = document.createElement('input');
    field.className = this.#options.className;
    field.ariaLabel = this.#options.label;
    field.tabIndex = -1;
    field.autocomplete = 'off';
    field.spellcheck = false;
    field.addEventListener('keydown', event => this.#onKey(event));
    field.addEventListener('paste', event => {
      event.preventDefault();
      // The field itself would make spaces of the line ends.
      this.keep(event.clipboardData!.getData('text/plain'));
    });
    place.append(field);
    return field;
  }

  #onKey(event: KeyboardEvent) {
    // An input method has taken those with this code.
    if (event.keyCode === 229 || !this.#options.isKept(event)) return;
    event.preventDefault();
    // A dialog around it would close with Escape, and open nothing.
    event.stopPropagation();
    this.keep(event);
  }

  /** An input method would never end its word in one that was moved. */
  #leaveField() {
    this.keep();
    this.#field!.remove();
    this.#field = null;
  }

  #remove() {
    const field = this.#field;
    this.#field = null;
    field?.remove();
    this.#typed = [];
  }
}
