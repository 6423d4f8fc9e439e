import { FitAddon } from '@xterm/addon-fit';
import { Unicode11Addon } from '@xterm/addon-unicode11';
import { WebLinksAddon } from '@xterm/addon-web-links';
import { Terminal, type ILinkHandler } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';
import { matchPaneShortcut } from '../../../protocol/workspace/paneShortcuts.ts';
import { readKeptOutput } from '../../../protocol/workspace/terminals.ts';
import { isWebAddress } from '../../kit/requests/openExternal.ts';
import { isReadAloud, rememberReadAloud, saysReadAloud } from '../../kit/text/readAloud.ts';
import { isMacPlatform } from '../../keyboard/shortcutLabels.ts';
import { isLeftPrompt, noteTerminalOutput } from '../../keyboard/leftPasswordPrompts.ts';
import { returnToPrompt } from '../../keyboard/stayAtPrompt.ts';
import { copyText } from '../../kit/text/useCopy.ts';
import { isTakenByMethod, takeMethodInput } from './methodInput.ts';
import { onThemeChange, terminalTheme } from './terminalTheme.ts';

const FIT_DELAY_MS = 48;
/** Only a program that is far ahead has to wait, so less than this isn't worth telling. */
const TOLD_CHARACTERS = 8_000;
/** A pane that glides open passes through sizes at which a shell's text would be broken for good. */
const FEWEST_COLUMNS = 10;
const FEWEST_ROWS = 3;
/** The browser draws a blinking cursor anew with every frame, which keeps the processor busy. */
const BLINK_MS = 10_000;
/** The Tab key is the shell's. */
const READ_ALOUD_HINT =
  'To hear the output, press the button before this. Your screen reader’s own cursor reaches it, Tab doesn’t.';
/** What Ctrl+V sends to a shell. */
const CONTROL_V = '\x16';
/** What terminals send for Ctrl+/, as for Ctrl+_. The widget knows only that one. */
const CONTROL_SLASH = '\x1f';

/** The terminal emulator of one terminal: shows what that has printed so far and prints, and sends what is typed. */
export class TerminalSurface {
  readonly #id: string;
  readonly #host: HTMLElement;
  readonly #widget: Terminal;
  readonly #fitAddon = new FitAddon();
  readonly #stops: (() => void)[] = [];
  #active = false;
  readonly #replayed: Promise<void>;
  #isReplayed = false;
  #isGone = false;
  /** What the widget sends next is the user's. */
  #isTyped = false;
  /** Output that came after the kept one was read, which has to be written first. */
  #waiting: string[] = [];
  #frame = 0;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #blinking: ReturnType<typeof setTimeout> | undefined;
  /** Drawn, and not yet told: there may be many pieces in one frame. */
  #drawn = 0;
  #lineUnderMouse = '';
  /** Lies over the link there, and has its address as tooltip: the text may name another one. */
  readonly #linkUnderMouse = document.createElement('div');

  constructor(id: string, host: HTMLElement) {
    this.#id = id;
    this.#host = host;
    this.#widget = new Terminal({
      fontFamily: 'SFMono-Regular, "JetBrains Mono", "JetBrains Mono Variable", Consolas, monospace',
      fontSize: 12,
      lineHeight: 1.25,
      // Programs choose their colours for one background, and there are three.
      minimumContrastRatio: 4.5,
      allowProposedApi: true,
      scrollback: 5000,
      linkHandler: this.#linkHandler(),
      theme: terminalTheme(),
      // Keeps a copy of all output, which makes it slower.
      screenReaderMode: saysReadAloud(),
    });
    this.#widget.attachCustomKeyEventHandler(event => this.#onKey(event));
    this.#widget.loadAddon(this.#fitAddon);
    this.#widget.loadAddon(new WebLinksAddon(openLink));
    // Emoji take two columns, as programs expect.
    this.#widget.loadAddon(new Unicode11Addon());
    this.#widget.unicode.activeVersion = '11';
    this.#widget.open(host);
    host.querySelector('.xterm-screen')!.append(this.#linkUnderMouse);
    // There before the focus comes, or screen readers say it twice.
    if (!saysReadAloud()) this.#widget.textarea!.ariaDescription = READ_ALOUD_HINT;
    this.#widget.onData(data => {
      this.#blinkForAWhile();
      // Programs have got their answers from the view that was there when they asked.
      const isAnswer = !this.#isReplayed && !this.#isTyped;
      this.#isTyped = false;
      if (!isAnswer) void orvanteelDesktop.writeTerminal({ id, data });
    });
    this.#widget.onKey(() => {
      this.#isTyped = true;
      this.#tellOfInput();
    });

    // By the middle button, for one. The widget would take the text as it is.
    const pasted = (event: ClipboardEvent) => {
      event.preventDefault();
      event.stopPropagation();
      void this.#pasteText(event.clipboardData?.getData('text/plain') ?? '');
    };
    host.addEventListener('paste', pasted, { capture: true });

    // A program that follows the mouse has got this button already, and would take the selected text for keys.
    const released = (event: MouseEvent) => {
      const isForProgram = this.#widget.modes.mouseTrackingMode !== 'none' && !event.shiftKey;
      if (event.button === 1 && isForProgram) event.preventDefault();
    };
    host.addEventListener('mouseup', released);

    const pointed = (event: MouseEvent) => this.#findLinks(event);
    host.addEventListener('mousemove', pointed, { capture: true });
    host.addEventListener('mousedown', pointed, { capture: true });

    const focused = () => {
      this.#blinkForAWhile();
      void this.#followScreenReader();
    };
    host.addEventListener('focusin', focused);

    const sizes = new ResizeObserver(() => this.#fitSoon());
    sizes.observe(host);
    this.#stops.push(
      () => sizes.disconnect(),
      () => host.removeEventListener('focusin', focused),
      () => host.removeEventListener('mousemove', pointed, { capture: true }),
      () => host.removeEventListener('mousedown', pointed, { capture: true }),
      () => host.removeEventListener('mouseup', released),
      () => host.removeEventListener('paste', pasted, { capture: true }),
      takeMethodInput(this.#widget, this.type),
      onThemeChange(() => (this.#widget.options.theme = terminalTheme())),
    );
    void orvanteelWindow.reportTerminalDrawn({ id, length: 0 });
    void this.#followScreenReader();
    this.#replayed = this.#replay();
  }

  dispose() {
    this.#isGone = true;
    for (const stop of this.#stops.splice(0)) stop();
    cancelAnimationFrame(this.#frame);
    clearTimeout(this.#timer);
    clearTimeout(this.#blinking);
    this.#widget.dispose();
    void orvanteelWindow.reportTerminalDrawn({ id: this.#id, length: null });
  }

  /** Whether the user sees it. */
  setActive(active: boolean) {
    if (this.#active === active) return;
    this.#active = active;
    if (!active) {
      const { activeElement } = document;
      if (activeElement instanceof HTMLElement && this.#host.contains(activeElement)) activeElement.blur();
      return;
    }
    // After a look at another conversation, the empty message would get it. The arrow keys go on among the tabs.
    if (isLeftPrompt(this.#host) && !document.activeElement!.matches('[role=tab]')) returnToPrompt();
    requestAnimationFrame(() => this.#fit());
  }

  get selection() {
    return this.#widget.getSelection();
  }

  selectAll() {
    this.#widget.selectAll();
  }

  clear() {
    this.#widget.clear();
  }

  /** Has the keyboard while somebody writes there. */
  get field(): HTMLElement {
    return this.#widget.textarea!;
  }

  focus() {
    this.#widget.focus();
  }

  /** From now on screen readers find what terminals print, and say it. */
  readAloud() {
    rememberReadAloud();
    void this.#followScreenReader();
  }

  /** Sends this as keys would. */
  readonly type = (text: string) => {
    this.#isTyped = true;
    this.#widget.input(text);
  };

  async #pasteText(text: string) {
    // Until then it isn't known whether the shell tells pasted lines from typed ones, and would run them.
    await this.#replayed;
    if (this.#isGone) return;
    this.#widget.paste(withoutControls(text));
    this.#tellOfInput();
  }

  /** Any other field's input is an event, from which the page knows where its user writes. */
  #tellOfInput() {
    this.#host.dispatchEvent(new InputEvent('input', { bubbles: true }));
  }

  /** As typed input, so that a shell can tell it from keys. With nothing to paste it gets the fallback. */
  async paste(fallback = '') {
    const text = await navigator.clipboard.readText().catch(error => {
      console.warn('The clipboard could not be read:', error);
      return '';
    });
    if (this.#isGone) return;
    if (text) await this.#pasteText(text);
    else if (fallback) this.type(fallback);
  }

  /** Perhaps one has come meanwhile, or was wanted in another terminal. */
  async #followScreenReader() {
    if (this.#widget.options.screenReaderMode) return;
    // Where the browser doesn't know, there still is the button.
    if (!(await isReadAloud()) || this.#isGone) return;
    this.#widget.options.screenReaderMode = true;
    this.#widget.textarea!.ariaDescription = null;
  }

  #blinkForAWhile() {
    this.#widget.options.cursorBlink = true;
    clearTimeout(this.#blinking);
    this.#blinking = setTimeout(() => (this.#widget.options.cursorBlink = false), BLINK_MS);
  }

  #linkHandler(): ILinkHandler {
    const link = this.#linkUnderMouse;
    Object.assign(link, { className: 'terminal-link', hidden: true });
    return {
      activate: openLink,
      allowNonHttpProtocols: false,
      hover: (event, address, { start, end }) => {
        const { cols, rows, buffer } = this.#widget;
        Object.assign(link, { title: address, hidden: false });
        Object.assign(link.style, {
          left: `${((start.x - 1) / cols) * 100}%`,
          width: `${((end.x - start.x + 1) / cols) * 100}%`,
          top: `${((start.y - 1 - buffer.active.viewportY) / rows) * 100}%`,
          height: `${100 / rows}%`,
        });
        // The browser may notice only at the next move that it lies there.
        link.dispatchEvent(new PointerEvent('pointerover', event));
      },
      leave: () => (link.hidden = true),
    };
  }

  /** The widget looks for addresses when the mouse comes to a line, not when a line comes to the mouse. */
  #findLinks({ isTrusted, clientX, clientY }: MouseEvent) {
    const screen = this.#host.querySelector('.xterm-screen');
    if (!isTrusted || !screen) return;
    const { top, height } = screen.getBoundingClientRect();
    const { rows, buffer } = this.#widget;
    const lineHeight = height / rows;
    const row = Math.floor((clientY - top) / lineHeight);
    const line = buffer.active.getLine(buffer.active.viewportY + row)?.translateToString() ?? '';
    if (line === this.#lineUnderMouse) return;
    this.#lineUnderMouse = line;
    const otherLine = clientY + (row > 0 ? -lineHeight : lineHeight);
    // They don't bubble, or programs that follow the mouse would be told of them.
    for (const y of [otherLine, clientY]) {
      screen.dispatchEvent(new MouseEvent('mousemove', { clientX, clientY: y }));
    }
  }

  // ------------------------------------------------------------ output

  async #replay() {
    let isRead = false;
    this.#stops.push(
      orvanteelDesktop.onTerminalEvent(event => {
        if (event.type !== 'data' || event.id !== this.#id) return;
        // Answers and events arrive in the order in which they were sent, so what comes before the kept output is
        // part of it.
        if (!isRead) this.#noteDrawn(event.data.length);
        else if (this.#isReplayed) this.#write(event.data);
        else this.#waiting.push(event.data);
      }),
    );
    const kept = await orvanteelDesktop.getTerminalBuffer({ id: this.#id }).catch(error => {
      console.warn("The terminal's earlier output could not be read:", error);
      return '';
    });
    isRead = true;
    if (this.#isGone) return;
    await new Promise<void>(resolve => readKeptOutput(this.#widget, kept, resolve));
    if (this.#isGone) return;
    this.#isReplayed = true;
    for (const data of this.#waiting) this.#write(data);
    this.#waiting = [];
    this.#widget.write('', () => this.#fit());
  }

  #write(data: string) {
    noteTerminalOutput(this.#id);
    this.#widget.write(data, () => this.#noteDrawn(data.length));
  }

  #noteDrawn(length: number) {
    const isBeingTold = this.#drawn >= TOLD_CHARACTERS;
    this.#drawn += length;
    if (isBeingTold || this.#drawn < TOLD_CHARACTERS) return;
    queueMicrotask(() => {
      const drawn = this.#drawn;
      this.#drawn = 0;
      if (!this.#isGone) void orvanteelWindow.reportTerminalDrawn({ id: this.#id, length: drawn });
    });
  }

  // ------------------------------------------------------------ size

  #fitSoon() {
    clearTimeout(this.#timer);
    if (document.body.classList.contains('splitter-dragging')) {
      this.#frame ||= requestAnimationFrame(() => {
        this.#frame = 0;
        this.#fit();
      });
      return;
    }
    cancelAnimationFrame(this.#frame);
    this.#frame = 0;
    this.#timer = setTimeout(() => this.#fit(), FIT_DELAY_MS);
  }

  #fit() {
    // The kept output has sizes of its own.
    if (this.#isGone || !this.#isReplayed) return;
    if (!this.#active || !this.#host.isConnected || !this.#fitWidget()) return;
    const { cols, rows } = this.#widget;
    // The next change of size tries again.
    orvanteelDesktop.resizeTerminal({ id: this.#id, cols, rows }).catch(() => {});
  }

  /** False when there is no room for a terminal now. */
  #fitWidget(): boolean {
    const size = this.#fitAddon.proposeDimensions();
    if (!size || !(size.cols >= FEWEST_COLUMNS && size.rows >= FEWEST_ROWS)) return false;
    this.#fitAddon.fit();
    return true;
  }

  // ------------------------------------------------------------ keys

  /** False for keys that the terminal is to leave alone. */
  #onKey(event: KeyboardEvent): boolean {
    if (event.type !== 'keydown') return true;
    if (isTakenByMethod(event)) return false;
    if (matchPaneShortcut(event, isMacPlatform, true)) return false;
    const { ctrlKey, shiftKey, altKey, metaKey } = event;
    const key = latinKey(event);
    // The way back from the full screen is there from everywhere.
    if (key === 'f11' && matchMedia('(display-mode: fullscreen)').matches) return false;
    // A shell has no use for it, and the menu is to be reached from here, too; programs on the whole screen say "F10 Quit".
    const isPlain = !ctrlKey && !shiftKey && !altKey && !metaKey;
    if (key === 'f10' && isPlain && !isMacPlatform && this.#widget.buffer.active.type === 'normal')
      return false;
    const isWindows = orvanteelDesktop.platform === 'win32';
    if (isWindows && ctrlKey && !shiftKey && !altKey && !metaKey && key === 'v') {
      event.preventDefault();
      void this.paste(CONTROL_V);
      return false;
    }
    // On some keyboard layouts Shift belongs to it.
    if (ctrlKey && !altKey && !metaKey && key === '/') {
      event.preventDefault();
      this.type(CONTROL_SLASH);
      this.#tellOfInput();
      return false;
    }
    if (!metaKey && !(ctrlKey && shiftKey)) return true;
    if (key === 'c' && this.#widget.hasSelection()) {
      // The browser would open its developer tools, or copy nothing.
      event.preventDefault();
      void copyText(this.selection);
      return false;
    }
    if (key === 'v' && !isMacPlatform) {
      event.preventDefault();
      void this.paste();
      return false;
    }
    if (key === 'a') {
      event.preventDefault();
      this.selectAll();
      return false;
    }
    return true;
  }
}

/** Where the key writes Cyrillic, for one, its place says which it is. */
function latinKey({ key, code }: KeyboardEvent) {
  return (/^[^\0-\x7f]$/.test(key) ? code.replace('Key', '') : key).toLowerCase();
}

/** Pasted text could else say that it ends, and press keys: a shell would run what follows. */
function withoutControls(text: string) {
  return text.replace(/\r\n?/g, '\n').replace(/[^\P{Cc}\t\n]/gu, '');
}

function openLink(event: MouseEvent, text: string) {
  const isMeant = event.button === 0 && (isMacPlatform ? event.metaKey : event.ctrlKey);
  const isAgain = event.detail > 1;
  if (!isMeant || isAgain || !isWebAddress(text)) return;
  event.preventDefault();
  const failure = 'Could not open the link.';
  orvanteelDesktop.openExternal(text).then(
    answer => {
      if (!answer.ok) alert(answer.error || failure);
    },
    () => alert(failure),
  );
}
