import type { SerializeAddon } from '@xterm/addon-serialize';
import type { Terminal } from '@xterm/headless';
import { readKeptOutput, SIZE_MARK } from '../../../protocol/workspace/terminals.ts';

const SCROLLBACK = 1000;
/** Whether the cursor is seen, and in which form the mouse is told of. The serialiser leaves them out. */
const FURTHER_MODES = [25, 1006, 1016];

/** A terminal that nobody sees. In place of all the output that it has read, it answers a text that brings any other
 *  terminal into the same state. */
export class TerminalState {
  readonly #terminal: Terminal;
  readonly #serializer: SerializeAddon;
  readonly #modes = new Map<number, 'h' | 'l'>();
  /** The lines that scroll, while others stand still. */
  #region = '';
  /** Where the program has put the cursor aside, to return to it again and again. */
  #saved = { column: 0, line: 0 };

  static async start(): Promise<TerminalState> {
    // Few terminals print so much that they need it. Built into the application, none of these names its parts.
    const [{ default: headless }, { default: serialize }, { default: unicode11 }] = await Promise.all([
      import('@xterm/headless'),
      import('@xterm/addon-serialize'),
      import('@xterm/addon-unicode11'),
    ]);
    const terminal = new headless.Terminal({ scrollback: SCROLLBACK, allowProposedApi: true });
    const serializer = new serialize.SerializeAddon();
    terminal.loadAddon(serializer);
    terminal.loadAddon(new unicode11.Unicode11Addon());
    terminal.unicode.activeVersion = '11';
    return new TerminalState(terminal, serializer);
  }

  private constructor(terminal: Terminal, serializer: SerializeAddon) {
    this.#terminal = terminal;
    this.#serializer = serializer;
    for (const final of ['h', 'l'] as const) {
      terminal.parser.registerCsiHandler({ prefix: '?', final }, modes => {
        for (const mode of modes.flat()) if (FURTHER_MODES.includes(mode)) this.#modes.set(mode, final);
        return false;
      });
    }
    terminal.parser.registerCsiHandler({ final: 'r' }, edges => {
      this.#region = edges.some(edge => edge !== 0) ? edges.join(';') : '';
      return false;
    });
    const noteSaved = () => {
      const { cursorX, cursorY, baseY } = terminal.buffer.active;
      this.#saved = { column: cursorX, line: baseY + cursorY };
      return false;
    };
    terminal.parser.registerEscHandler({ final: '7' }, noteSaved);
    terminal.parser.registerCsiHandler({ final: 's' }, noteSaved);
    terminal.parser.registerEscHandler({ final: 'c' }, () => {
      this.#modes.clear();
      this.#region = '';
      this.#saved = { column: 0, line: 0 };
      return false;
    });
    // Each screen has a region of its own, which a new size ends, too.
    terminal.buffer.onBufferChange(() => (this.#region = ''));
    terminal.onResize(() => (this.#region = ''));
    // Its lines keep what stood beyond an edge that has moved, and the serialiser would write that, too.
    const { alternate } = terminal.buffer;
    const getLine = alternate.getLine.bind(alternate);
    alternate.getLine = row => {
      const line = getLine(row);
      return line && Object.create(line, { length: { value: terminal.cols } });
    };
  }

  /** Resolves when the terminal has read it. */
  read(output: string): Promise<void> {
    return new Promise(resolve => readKeptOutput(this.#terminal, output, resolve));
  }

  toString(): string {
    const { cols, rows } = this.#terminal;
    const size = `${SIZE_MARK}${cols};${rows}${SIZE_MARK}`;
    const modes = [...this.#modes].map(([mode, final]) => `\x1b[?${mode}${final}`).join('');
    // Setting it moves the cursor.
    const region = this.#region && `\x1b7\x1b[${this.#region}r\x1b8`;
    // The serialiser sets the colour of the next letter before it opens the second screen, not behind it.
    const screens = this.#serializer.serialize().replace('\x1b[?1049h', '\x1b[m$&');
    // Where the last line is full to its edge, the serialiser leaves the cursor one column off.
    const { cursorX, cursorY, baseY } = this.#terminal.buffer.active;
    const column = cursorX < this.#terminal.cols ? `\x1b[${cursorX + 1}G` : '';
    const { column: savedColumn, line } = this.#saved;
    const saved = `\x1b[${Math.max(line - baseY, 0) + 1};${savedColumn + 1}H\x1b7\x1b[${cursorY + 1}H`;
    const canReturn = column && !this.#terminal.modes.originMode;
    return size + screens + modes + region + (canReturn ? saved : '') + column;
  }
}
