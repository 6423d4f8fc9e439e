import { withoutControlSequences } from '../../../protocol/values/terminalText.ts';
import { SIZE_MARK, type TerminalSize } from '../../../protocol/workspace/terminals.ts';
import { TerminalState } from './terminalState.ts';

/** So many characters are kept as they came. Of what was before them, only the terminal's state is. */
const MAX_KEPT = 1_000_000;
const BLOCK_CHARS = 50_000;

/** A terminal's output, for views that open later. A program that fills the screen says only once that it does. */
export class KeptOutput {
  #size = '';
  /** Goes before what is printed next. */
  #newSize = '';
  /** Before the first block. */
  #state: TerminalState | undefined;
  readonly #blocks: string[] = [];
  #length = 0;
  #shortening: Promise<void> | undefined;

  constructor(size: TerminalSize) {
    this.resize(size);
  }

  /** Answers a promise while there is more than it keeps. */
  append(output: string): Promise<void> | undefined {
    const text = this.#newSize + output.replaceAll(SIZE_MARK, '');
    this.#newSize = '';
    const last = this.#blocks.length - 1;
    if (last >= 0 && !isFull(this.#blocks[last]!)) this.#blocks[last] += text;
    else this.#blocks.push(text);
    this.#length += text.length;
    if (this.#isTooLong()) {
      this.#shortening ??= this.#shorten().finally(() => (this.#shortening = undefined));
    }
    return this.#shortening;
  }

  resize({ columns, rows }: TerminalSize) {
    const size = `${SIZE_MARK}${columns};${rows}${SIZE_MARK}`;
    // Each view tells its size when it opens.
    if (size !== this.#size) this.#newSize = size;
    this.#size = size;
  }

  toString(): string {
    return [this.#state ?? '', ...this.#blocks, this.#newSize].join('');
  }

  async #shorten() {
    this.#state ??= await TerminalState.start();
    while (this.#isTooLong()) {
      await this.#state.read(this.#blocks[0]!);
      this.#length -= this.#blocks.shift()!.length;
    }
  }

  #isTooLong() {
    return this.#length - this.#blocks[0]!.length >= MAX_KEPT;
  }
}

/** It ends there only where no control sequence is torn, and no cursor put aside: the state before it knows its place, but not the
 *  colours that come back with it. */
function isFull(block: string) {
  if (block.length < BLOCK_CHARS) return false;
  if (block.length >= MAX_KEPT) return true;
  const lastOf = (...sequences: string[]) => Math.max(...sequences.map(each => block.lastIndexOf(each)));
  // Some programs never return to it, and each piece would be searched with all that has come since.
  const mayReturn = block.length < 2 * BLOCK_CHARS;
  if (mayReturn && lastOf('\x1b7', '\x1b[s') > lastOf('\x1b8', '\x1b[u')) return false;
  const rest = withoutControlSequences(block.slice(block.lastIndexOf('\x1b')));
  return !rest.startsWith('\x1b') || rest.startsWith('\x1b\\');
}
