import type { Off } from '../../../protocol/off.ts';
import { ROW_GAP } from './rowHeights.ts';

/** The heights that rows had when they were last drawn, each with the gap below it. */
export class MeasuredHeights {
  readonly #heights = new Map<string, number>();
  readonly #observer: ResizeObserver;

  constructor(onChange: () => void) {
    this.#observer = new ResizeObserver(entries => {
      let changed = false;
      for (const { target, borderBoxSize } of entries) {
        const key = (target as HTMLElement).dataset.messageKey!;
        const height = Math.max(Math.ceil(borderBoxSize[0]!.blockSize) + ROW_GAP, 1);
        if (this.#heights.get(key) === height) continue;
        this.#heights.set(key, height);
        changed = true;
      }
      if (changed) onChange();
    });
  }

  /** Measures a row now and whenever its size changes. */
  observe(row: HTMLElement): Off {
    this.#observer.observe(row);
    return () => this.#observer.unobserve(row);
  }

  get(key: string): number | undefined {
    return this.#heights.get(key);
  }

  /** Forgets rows that are gone, once these are more than a few. */
  keepOnly(entries: readonly { key: string }[]) {
    if (this.#heights.size <= entries.length) return;
    const keys = new Set(entries.map(({ key }) => key));
    for (const key of this.#heights.keys()) if (!keys.has(key)) this.#heights.delete(key);
  }
}
