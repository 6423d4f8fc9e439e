import { goesOnWhenHeld } from '../../../protocol/values/heldKeys.ts';
import { markFocusByMouse } from '../markFocusByMouse.ts';
import { pasteWherePressed } from '../pasteWherePressed.ts';
import { make } from './dom.ts';
import { styles } from './styles.ts';
import { tabRound } from './tabRound.ts';

type KeyHandler = (event: KeyboardEvent) => void;

/** Where everything drawn by the layer appears: over the page, out of reach of its styles and scripts. */
export class Stage {
  /** Inside the body, whose theme it takes over through inherited properties. */
  readonly #host = document.createElement('div');
  readonly #root = this.#host.attachShadow({ mode: 'closed' });
  readonly #open: { dialog: HTMLDialogElement; onKey: KeyHandler }[] = [];
  /** Had the focus when a title of the menu bar was pressed, or when the window last lost it; null once something else
   *  was pressed. */
  #left: Element | null = null;
  /** The button, or the like, on which the mouse was pressed last, and not in vain. */
  #pressed: Element | null = null;

  constructor() {
    const sheet = new CSSStyleSheet();
    sheet.replaceSync(styles);
    this.#root.adoptedStyleSheets = [sheet];
    pasteWherePressed(this.#root);
    markFocusByMouse(this.#root);
    // The titles take no focus, but a web page loses it to the mouse all the same, at times before the press is told.
    const noteFocused = () => {
      const { activeElement, body } = document;
      if (activeElement !== body) this.#left = activeElement;
    };
    for (const type of ['blur', 'focusout']) addEventListener(type, noteFocused);
    const notePress = ({ target }: Event) => {
      if (target instanceof Element && target.closest('[role="menubar"]')) noteFocused();
      else this.#left = null;
    };
    for (const type of ['pointerdown', 'keydown']) addEventListener(type, notePress, true);
    addEventListener('pointerdown', event => this.#tellPressed(event), true);
    // The second press of a double click doesn't come this far.
    this.#host.addEventListener('mousedown', event => (this.#pressed = this.#buttonAt(event)));
    // Whoever gives it the focus back means what had that in here.
    this.#root.addEventListener('focusin', ({ target }) => {
      this.#host.focus = options => (target as HTMLElement).focus(options);
    });
    // What happens in here is not the page's business: it would close its own menus, or take the focus back.
    for (const type of [
      'click',
      'mousedown',
      'mouseup',
      'pointerdown',
      'pointerup',
      'focusin',
      'focusout',
      'input',
      'change',
      'contextmenu',
      'paste',
      'copy',
      'cut',
    ]) {
      this.#host.addEventListener(type, event => event.stopPropagation());
    }
  }

  /** True while something drawn holds the window. */
  get busy() {
    return this.#open.length > 0;
  }

  /** Shows the dialog over everything else. The page behind it, guest pages too, gets neither clicks nor keys;
   *  the focus returns to where it was. Resolves when `close` is called on the dialog. */
  show(dialog: HTMLDialogElement, onKey: KeyHandler): Promise<void> {
    if (!this.#host.isConnected) (document.body ?? document.documentElement).append(this.#host);
    const { activeElement, body } = document;
    const focusedBefore = activeElement === body ? this.#left : activeElement;
    this.#root.append(dialog);
    const entry = { dialog, onKey };
    this.#open.push(entry);
    this.#tellBusy();
    // Closing is up to the dialog's own code, which knows what Escape means.
    dialog.addEventListener('cancel', event => event.preventDefault());
    dialog.showModal();
    return new Promise(resolve => {
      dialog.addEventListener('close', () => {
        this.#open.splice(this.#open.indexOf(entry), 1);
        this.#tellBusy();
        dialog.remove();
        if (focusedBefore instanceof HTMLElement) {
          // The browser gives the focus back by itself, but to a field without its caret, so that what is typed next goes
          // nowhere, and to no frame.
          if (document.activeElement === focusedBefore && focusedBefore.matches('input, textarea'))
            focusedBefore.blur();
          if (document.activeElement === document.body) focusedBefore.focus({ preventScroll: true });
        }
        resolve();
      });
    });
  }

  /** The page finds nothing of what is open in here, and may have questions of its own. */
  #tellBusy() {
    this.#host.toggleAttribute('data-holds-window', this.busy);
  }

  /** Of all that is pressed in here the page sees only the host, which bears the same marks as what the page has itself. */
  #tellPressed(event: PointerEvent) {
    if (event.target !== this.#host) return;
    const pressed = this.#buttonAt(event);
    this.#host.toggleAttribute('data-clickable', pressed !== null);
    const isNextStep = pressed !== null && pressed === this.#pressed && pressed.matches('[data-steps]');
    this.#host.toggleAttribute('data-steps', isNextStep);
  }

  #buttonAt({ clientX, clientY }: MouseEvent): Element | null {
    const buttons = 'button, label:has([type="checkbox"]), [data-steps]';
    return this.#root.elementFromPoint(clientX, clientY)?.closest(buttons) ?? null;
  }

  /** True when the key belongs to something drawn here. */
  takeKey(event: KeyboardEvent): boolean {
    const top = this.#open.at(-1);
    if (!top) return false;
    // An input method composes with it, in a field.
    if (event.type !== 'keydown' || event.isComposing) return true;
    // Held down since before the dialog came up, the key was meant for something else.
    if (event.repeat && !goesOnWhenHeld(event.key, this.focused?.matches('.field') ?? false))
      event.preventDefault();
    else top.onKey(event);
    if (event.key === 'Tab' && !event.defaultPrevented) tabRound(event, top.dialog);
    return true;
  }

  /** Inside the shadow root, where the document's own `activeElement` does not look. */
  get focused(): Element | null {
    return this.#root.activeElement;
  }
}

/** A dialog in the middle of the window. */
export function panel(role: 'dialog' | 'alertdialog', className: string, ...children: HTMLElement[]) {
  return make('dialog', { role, class: `panel ${className}`, 'aria-modal': 'true' }, ...children);
}
