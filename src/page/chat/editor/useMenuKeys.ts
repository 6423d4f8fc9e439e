import { useState } from 'react';

interface MenuKeysOptions<Item> {
  items: Item[];
  /** The item that what is typed asks for, which Enter takes. -1 when it may as well be text. */
  typedIndex: number;
  onPick(item: Item): void;
  onClose(): void;
}

/** The marked item of an `EditorMenu`, and what the editor's keys do there. */
export function useMenuKeys<Item extends { key: string }>({
  items,
  typedIndex,
  onPick,
  onClose,
}: MenuKeysOptions<Item>) {
  const [chosenIndex, moveTo] = useState<number | null>(null);
  const count = items.length;
  // The list may have become shorter meanwhile.
  const activeIndex = Math.min(chosenIndex ?? typedIndex, count - 1);
  const active = items[activeIndex];
  /** False when nothing is marked. */
  const pickActive = () => {
    if (active) onPick(active);
    return active !== undefined;
  };
  return {
    activeKey: active?.key,
    moveTo,
    /** To be called when other text asks for an item. */
    startAnew: () => moveTo(null),
    /** What Enter does. */
    pickActive,
    /** To be called first with every key. True when the key was for the menu. */
    onKeyDown(event: KeyboardEvent): boolean {
      if (count === 0) return false;
      // The caret leaves what the menu is about.
      if (['ArrowLeft', 'ArrowRight', 'Home', 'End'].includes(event.key)) onClose();
      if (event.key === 'ArrowDown') moveTo((activeIndex + 1) % count);
      else if (event.key === 'ArrowUp') moveTo((Math.max(activeIndex, 0) - 1 + count) % count);
      else if (event.key === 'Escape') onClose();
      else if (event.key !== 'Enter' || event.shiftKey || !pickActive()) return false;
      event.preventDefault();
      event.stopPropagation();
      return true;
    },
  };
}
