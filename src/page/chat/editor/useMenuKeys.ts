import { useState } from 'react';

interface MenuKeysOptions<Item> {
  items: Item[];
  onPick(item: Item): void;
  onClose(): void;
}

/** The marked item of an `EditorMenu`, and what the editor's keys do there. */
export function useMenuKeys<Item extends { key: string }>({ items, onPick, onClose }: MenuKeysOptions<Item>) {
  const [index, moveTo] = useState(0);
  const count = items.length;
  // The list may have become shorter meanwhile.
  const activeIndex = Math.min(index, count - 1);
  const pickActive = () => onPick(items[activeIndex]!);
  return {
    activeKey: items[activeIndex]?.key,
    moveTo,
    /** What Enter does. */
    pickActive,
    /** To be called first with every key. True when the key was for the menu. */
    onKeyDown(event: KeyboardEvent): boolean {
      if (count === 0) return false;
      // The caret leaves what the menu is about.
      if (['ArrowLeft', 'ArrowRight', 'Home', 'End'].includes(event.key)) onClose();
      if (event.key === 'ArrowDown') moveTo((activeIndex + 1) % count);
      else if (event.key === 'ArrowUp') moveTo((activeIndex - 1 + count) % count);
      else if (event.key === 'Enter' && !event.shiftKey) pickActive();
      else if (event.key === 'Escape') onClose();
      else return false;
      event.preventDefault();
      event.stopPropagation();
      return true;
    },
  };
}
