import type { Off } from '../../../protocol/values/off.ts';

/** When the page is told of a change. The next frame is soon enough for what comes in quick succession. */
export type Drawing = 'now' | 'nextFrame';

export interface Drawer {
  nextFrame(draw: () => void): void;
}

const BROWSER: Drawer = { nextFrame: draw => requestAnimationFrame(draw) };

/** A state record, whoever shows it, and what has to follow from its changes. */
export class Store<State extends object> {
  readonly #drawer: Drawer;
  readonly #listeners = new Set<() => void>();
  readonly #reactions: { read: (state: State) => unknown[]; react: () => void; last?: unknown[] }[] = [];
  #state: State;
  #waitsForFrame = false;
  #willReact = false;
  /** How many `together` are under way, one inside another. */
  #changing = 0;
  #isUntold = false;

  constructor(state: State, drawer = BROWSER) {
    this.#state = state;
    this.#drawer = drawer;
  }

  /** The same object until something changes. */
  readonly get = (): State => this.#state;

  readonly subscribe = (listener: () => void): Off => {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  };

  readonly set = (change: Partial<State>, drawing: Drawing = 'now') => {
    if (hasAlready(this.#state, change)) return;
    this.#state = { ...this.#state, ...change };
    this.#reactSoon();
    this.#draw(drawing);
  };

  /** Tells the page once of all that is changed in here: after each single change it would find out anew what to draw. */
  together(change: () => void) {
    this.#changing++;
    try {
      change();
    } finally {
      this.#changing--;
      if (this.#changing === 0 && this.#isUntold) this.#tellListeners();
    }
  }

  /** Changes the state at once, but tells the page only after its next frame: what the user has typed is drawn first. */
  afterFrame(change: () => void) {
    this.#changing++;
    try {
      change();
    } finally {
      this.#changing--;
    }
    if (this.#changing > 0 || !this.#isUntold) return;
    const tell = () => {
      if (this.#isUntold) this.#tellListeners();
    };
    this.#drawer.nextFrame(() => setTimeout(tell));
  }

  /**
   * Calls `react` once at the start and then whenever something that `read` lists has changed. It runs after the code
   * that made the changes has ended, so it never sees half of them.
   */
  react(read: (state: State) => unknown[], react: () => void) {
    this.#reactions.push({ read, react });
    this.#reactSoon();
  }

  #draw(drawing: Drawing) {
    if (drawing === 'now') {
      this.#tellListeners();
    } else if (!this.#waitsForFrame) {
      this.#waitsForFrame = true;
      this.#drawer.nextFrame(() => {
        if (this.#waitsForFrame) this.#tellListeners();
      });
    }
  }

  #tellListeners() {
    this.#isUntold = this.#changing > 0;
    if (this.#isUntold) return;
    this.#waitsForFrame = false;
    for (const listener of this.#listeners) listener();
  }

  #reactSoon() {
    if (this.#willReact) return;
    this.#willReact = true;
    queueMicrotask(() => {
      this.#willReact = false;
      for (const reaction of this.#reactions) {
        const values = reaction.read(this.#state);
        if (reaction.last && values.every((value, index) => value === reaction.last![index])) continue;
        reaction.last = values;
        reaction.react();
      }
    });
  }
}

export function hasAlready<Values extends object>(values: Values, changes: Partial<Values>): boolean {
  return (Object.keys(changes) as (keyof Values)[]).every(name => values[name] === changes[name]);
}
