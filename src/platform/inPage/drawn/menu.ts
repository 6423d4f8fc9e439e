/*
 * Draws the application menu as a modal dialog on the stage and resolves with the row that was
 * picked. `show` builds the layer, hands the instance to the caller through `onOpen`, so that it
 * can be replaced or closed from outside, and then waits for the stage to report the close. Mouse
 * and keys lead either to `#unfold`, which builds a fresh list, or to `close`. A picked row is
 * stored in `#chosen` before closing, and `show` reads it afterwards. The current row or title is
 * not stored: it is whichever button has the focus on the stage.
 */
import type { DrawnItem, DrawnMenu } from '../../line/drawn.ts';
import { make, onUser, setAttributes } from './dom.ts';
import type { Stage } from './stage.ts';

type Choice = Exclude<DrawnItem, { separator: true }>;
/**
 * Pixels left free between a list and the edges of the window.
 */
const EDGE = 4;
const TYPING_PAUSE_MS = 700;

/** The application menu while it is open: a bar with one menu below, or one menu alone. */
export class OpenMenu {
  readonly #stage: Stage;
  readonly #layer = make('dialog', { class: 'menu-layer', role: 'presentation' });
  readonly #bar: HTMLElement | null;
  /** Where the menu stands when there is no bar. */
  readonly #point: { x: number; y: number };
  /** The user has gone into the bar first, and opened a menu from there. */
  readonly #beganInBar: boolean;
  #menu: DrawnMenu;
  #top: number;
  /**
   * Null while only the bar is shown; several keys mean something else then.
   */
  #list: HTMLElement | null = null;
  #typed = '';
  #typedAt = 0;
  #chosen: Choice | null = null;

  /** Resolves with the item chosen, once everything is closed and the focus is back; else with null. */
  static async show(
    stage: Stage,
    menu: DrawnMenu,
    place: { bar: true; unfold: boolean; top?: number } | { bar: false; top: number; x: number; y: number },
    onOpen: (open: OpenMenu) => void,
  ): Promise<Choice | null> {
    const open = new OpenMenu(stage, menu, place);
    onOpen(open);
    // This has to come before the lines below: it puts the layer into the document and opens it,
    // without which the list has no size to measure and nothing in it takes the focus.
    const closed = stage.show(open.#layer, event => open.#onKey(event));
    if (place.bar && !place.unfold) open.#titles()[0]?.focus();
    else open.#unfold(open.#top, 'first');
    await closed;
    return open.#chosen;
  }

  private constructor(
    stage: Stage,
    menu: DrawnMenu,
    place: { bar: boolean; unfold?: boolean; top?: number; x?: number; y?: number },
  ) {
    this.#stage = stage;
    this.#menu = menu;
    this.#top = place.top ?? 0;
    this.#point = { x: place.x ?? 0, y: place.y ?? 0 };
    this.#beganInBar = place.bar && !place.unfold;
    this.#bar = place.bar
      ? make('div', { class: 'bar', role: 'menubar', 'aria-label': 'Application menu' })
      : null;
    if (this.#bar) {
      this.#layer.append(this.#bar);
      this.#drawBar();
    }
    onUser(this.#layer, 'mousedown', event => {
      // A press on a title or row has that element as its target, so only the bare area around
      // them closes the menu.
      if (event.target === this.#layer) this.close();
    });
    onUser(this.#layer, 'contextmenu', event => event.preventDefault());
  }

  close() {
    if (this.#layer.open) this.#layer.close();
  }

  /** The menu has changed while it is open. */
  replace(menu: DrawnMenu) {
    // Both positions are read before anything is redrawn, because redrawing removes the focused
    // button. They are -1 when the focus is elsewhere; the list itself, or the first title, then
    // gets it.
    const at = this.#items().indexOf(this.#stage.focused as HTMLElement);
    const title = this.#titles().indexOf(this.#stage.focused as HTMLElement);
    this.#menu = menu;
    // The top that was open no longer exists, so there is nothing to redraw; `show` resolves with
    // null unless a row was already picked.
    if (!menu.tops[this.#top]) return this.close();
    if (this.#bar) this.#drawBar();
    if (this.#list) {
      this.#unfold(this.#top, 'none');
      (this.#items()[at] ?? this.#list)?.focus();
    } else this.#titles()[Math.max(title, 0)]?.focus();
  }

  #drawBar() {
    this.#bar!.replaceChildren(
      ...this.#menu.tops.map((top, index) => {
        const title = make(
          'button',
          {
            type: 'button',
            role: 'menuitem',
            'aria-haspopup': 'menu',
            'aria-expanded': 'false',
            tabindex: -1,
          },
          top.label,
        );
        // Keeps the press from moving the focus to the title.
        onUser(title, 'mousedown', event => event.preventDefault());
        onUser(title, 'click', () => {
          if (this.#list && this.#top === index) this.close();
          else this.#unfold(index, 'none');
        });
        // Passing over another title switches lists only once one is open; a bar without a list
        // waits for a click.
        onUser(title, 'mousemove', event => {
          if (hasMoved(event) && this.#list && this.#top !== index) this.#unfold(index, 'none');
        });
        return title;
      }),
    );
  }

  /**
   * Replaces the open list, if there is one, by that of the given top. With 'none' the list itself
   * takes the focus, so no row is current yet, but keys still have a place to start from.
   */
  #unfold(top: number, focus: 'first' | 'none') {
    this.#list?.remove();
    this.#top = top;
    const { label, items } = this.#menu.tops[top]!;
    const list = make('div', { class: 'menu', role: 'menu', 'aria-label': label, tabindex: -1 });
    this.#list = list;
    for (const item of items) {
      if ('separator' in item) list.append(make('hr', { role: 'separator' }));
      else if (!item.hidden) list.append(this.#row(item));
    }
    // Appended before it is placed, since its width and height are only known once it is laid out.
    this.#layer.append(list);
    this.#titles().forEach((title, index) =>
      setAttributes(title, { 'aria-expanded': String(index === top) }),
    );

    const title = this.#titles()[top]?.getBoundingClientRect();
    const x = title?.left ?? this.#point.x;
    const y = this.#bar?.offsetHeight ?? this.#point.y;
    const { offsetWidth: width, offsetHeight: height } = list;
    // Moves a menu without a bar up until it fits. In a window 600 high, a list of 200 asked for
    // at 500 goes to min(500, 396) = 396. One of 700 would get -104, so it starts at 4 and is
    // limited to 592. Below a bar the top stays fixed and only the height gives way.
    const highest = Math.max(EDGE, Math.min(y, innerHeight - height - EDGE));
    list.style.left = `${Math.max(EDGE, Math.min(x, innerWidth - width - EDGE))}px`;
    list.style.top = `${this.#bar ? y : highest}px`;
    list.style.maxHeight = `${innerHeight - (this.#bar ? y : highest) - EDGE}px`;
    if (focus === 'first') this.#move('first');
    else list.focus();
  }

  #row(item: Choice) {
    // A row that is off is merely marked so, not truly disabled: it still gets mouse events, and
    // its handlers have to check `enabled` themselves.
    const row = make(
      'button',
      { type: 'button', role: 'menuitem', tabindex: -1, 'aria-disabled': item.enabled ? undefined : 'true' },
      make('span', {}, item.label),
      item.shortcut && make('kbd', { 'aria-hidden': 'true' }, item.shortcut),
    );
    setAttributes(row, { 'aria-label': item.label, 'aria-keyshortcuts': item.shortcut || undefined });
    // The mouse moves the same focus as the arrow keys, so there is never a second current row.
    // Over a row that is off the list takes the focus, and no row is current.
    onUser(row, 'mousemove', event => {
      if (!hasMoved(event)) return;
      if (item.enabled) row.focus();
      else this.#list?.focus();
    });
    onUser(row, 'click', () => {
      if (!item.enabled) return;
      // Has to be set before closing, as `show` returns it once the layer is closed.
      this.#chosen = item;
      this.close();
    });
    return row;
  }

  /**
   * Empty when there is no bar, which callers rely on instead of asking for the bar first.
   */
  #titles() {
    return [...(this.#bar?.children ?? [])] as HTMLElement[];
  }

  /**
   * Buttons only: separators and hidden items are left out, so an index here is not one into the
   * menu's `items`.
   */
  #items() {
    return [...(this.#list?.querySelectorAll<HTMLElement>('button') ?? [])];
  }

  #onKey(event: KeyboardEvent) {
    const { key } = event;
    // Named keys such as ArrowDown are longer than one character; they end the word being typed.
    if (key.length > 1) this.#typed = '';
    if (key === 'Enter' || key === ' ') {
      // On a title these keys open its list and go to the first row. On a row they are left to the
      // browser, whose press arrives as a click and picks the item.
      const title = this.#titles().indexOf(this.#stage.focused as HTMLElement);
      if (title >= 0) this.#unfold(title, 'first');
      // The button under the focus presses itself.
      if (title >= 0) event.preventDefault();
      return;
    }
    event.preventDefault();
    if (key === 'F10' || key === 'Tab' || key === 'Alt') this.close();
    else if (key === 'Escape') this.#stepOut();
    else if (key === 'ArrowRight' || key === 'ArrowLeft') this.#turn(key === 'ArrowRight' ? 1 : -1);
    else if (this.#list) {
      if (key === 'ArrowDown') this.#move('next');
      else if (key === 'ArrowUp') this.#move('previous');
      else if (key === 'Home' || key === 'PageUp') this.#move('first');
      else if (key === 'End' || key === 'PageDown') this.#move('last');
      else this.#type(event);
    } else {
      const title = this.#titles().indexOf(this.#stage.focused as HTMLElement);
      if (key === 'ArrowDown') this.#unfold(title, 'first');
      else if (key === 'ArrowUp') {
        // `#unfold` can only go to the first row itself, so the last one is focused in a second
        // step.
        this.#unfold(title, 'none');
        this.#move('last');
      } else if (key === 'Home') this.#titles()[0]?.focus();
      else if (key === 'End') this.#titles().at(-1)?.focus();
      else this.#type(event);
    }
  }

  /** Escape closes the menu and then the bar where they were opened one by one, else both. */
  #stepOut() {
    // After starting in the bar, the first Escape removes the list and returns to its title; the
    // second finds no list and closes everything.
    if (!this.#beganInBar || !this.#list) return this.close();
    this.#list.remove();
    this.#list = null;
    for (const title of this.#titles()) setAttributes(title, { 'aria-expanded': 'false' });
    this.#titles()[this.#top]?.focus();
  }

  #turn(step: number) {
    const titles = this.#titles();
    if (!titles.length) return;
    const at = this.#list ? this.#top : titles.indexOf(this.#stage.focused as HTMLElement);
    // Adding the length keeps the remainder from going negative: from title 0 of 3, a step of -1
    // gives (0 - 1 + 3) % 3 = 2, the last.
    const next = (at + step + titles.length) % titles.length;
    if (this.#list) this.#unfold(next, 'first');
    else titles[next]?.focus();
  }

  /**
   * Goes round among the enabled rows only. If the list itself has the focus, `at` is -1: 'next'
   * then gives 0 and 'previous' the last row. Without enabled rows the list takes the focus.
   */
  #move(where: 'first' | 'last' | 'next' | 'previous') {
    const items = this.#items().filter(item => !item.hasAttribute('aria-disabled'));
    if (!items.length) return this.#list?.focus();
    const at = items.indexOf(this.#stage.focused as HTMLElement);
    const last = items.length - 1;
    const target = { first: 0, last, next: at === last ? 0 : at + 1, previous: at <= 0 ? last : at - 1 }[
      where
    ];
    items[target]!.focus();
  }

  /** Goes to the next item that begins with what was typed lately. */
  #type(event: KeyboardEvent) {
    if (event.key.length !== 1 || event.ctrlKey || event.metaKey || event.altKey) return;
    const now = event.timeStamp;
    // Keys less than 700 ms apart add up to one word; after a longer pause a new one begins.
    this.#typed = (now - this.#typedAt < TYPING_PAUSE_MS ? this.#typed : '') + event.key.toLowerCase();
    this.#typedAt = now;
    const all = this.#list
      ? this.#items().filter(item => !item.hasAttribute('aria-disabled'))
      : this.#titles();
    const at = all.indexOf(this.#stage.focused as HTMLElement);
    // One letter again and again goes through all that begin with it.
    const isOneLetter = [...this.#typed].every(letter => letter === this.#typed[0]);
    const text = isOneLetter ? this.#typed[0]! : this.#typed;
    // A single letter looks beyond the current row, a longer word begins with the row itself. With
    // Save, Select All and Send, and the focus on Save, "s" goes to Select All; "e" soon after
    // makes "se", which still fits, so the focus stays there.
    const first = isOneLetter ? at + 1 : Math.max(at, 0);
    const found = [...all.slice(first), ...all.slice(0, first)].find(item =>
      item.textContent.toLowerCase().startsWith(text),
    );
    if (!found) return;
    // With only the bar shown, a matching title is opened at once rather than just focused.
    if (this.#list) found.focus();
    else this.#unfold(all.indexOf(found), 'first');
  }
}

/** A menu that opens under a resting mouse gets events too, but the user has chosen nothing yet. */
function hasMoved(event: MouseEvent) {
  return event.movementX !== 0 || event.movementY !== 0;
}
