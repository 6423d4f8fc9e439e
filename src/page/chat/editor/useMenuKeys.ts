import { useId, useLayoutEffect, useState } from 'react';
import type { ChipEditor } from './ChipEditor.ts';

interface MenuKeysOptions<Item> {
  editor: ChipEditor;
  items: Item[];
  /** What is typed after the sign that has opened the menu. */
  query: string;
  /** The item that what is typed asks for, which Enter takes. -1 when it may as well be text. */
  typedIndex: number;
  onPick(item: Item): void;
  onClose(): void;
}

/** The marked item of an `EditorMenu`, and what the editor's keys do there. */
export function useMenuKeys<Item extends { key: string }>({
  editor,
  items,
  query,
  typedIndex,
  onPick,
  onClose,
}: MenuKeysOptions<Item>) {
  const [chosen, setChosen] = useState<{ key: string; index: number; isByKey: boolean } | null>(null);
  const moveTo = (index: number, isByKey = chosen?.isByKey ?? false) =>
    setChosen({ key: items[index]!.key, index, isByKey });
  const count = items.length;
  // The list may be another one meanwhile.
  const chosenIndex = chosen && items.findIndex(({ key }) => key === chosen.key);
  const activeIndex = Math.min(chosenIndex === -1 ? chosen!.index : (chosenIndex ?? typedIndex), count - 1);
  const active = items[activeIndex];

  const id = useId();
  const isOpen = count > 0;
  const activeId = active && `${id}-${activeIndex}`;
  useLayoutEffect(() => {
    if (!isOpen) return;
    // The editor keeps the focus, so it has to tell screen readers what is marked.
    const field = editor.element;
    field.setAttribute('aria-expanded', 'true');
    field.setAttribute('aria-controls', id);
    if (activeId) field.setAttribute('aria-activedescendant', activeId);
    return () => {
      for (const state of ['expanded', 'controls', 'activedescendant'])
        editor.element.removeAttribute(`aria-${state}`);
    };
  }, [editor, isOpen, id, activeId]);

  /** False when nothing is marked. */
  const pickActive = () => {
    if (active) onPick(active);
    return active !== undefined;
  };
  /** Whoever has only typed the sign goes on to the next field with Tab. */
  const isPick = (event: KeyboardEvent) =>
    isPlainTab(event) ? query !== '' || chosen?.isByKey : event.key === 'Enter' && !event.shiftKey;
  return {
    /** Of the menu; that of an item ends in its place. */
    id,
    activeKey: active?.key,
    moveTo,
    /** To be called when other text asks for an item. */
    startAnew: () => setChosen(null),
    /** What Enter does. */
    pickActive,
    /** To be called first with every key. True when the key was for the menu. */
    onKeyDown(event: KeyboardEvent): boolean {
      if (count === 0) return false;
      // The caret leaves what the menu is about.
      if (['ArrowLeft', 'ArrowRight', 'Home', 'End'].includes(event.key)) onClose();
      if (event.key === 'ArrowDown') moveTo((activeIndex + 1) % count, true);
      else if (event.key === 'ArrowUp') moveTo((Math.max(activeIndex, 0) - 1 + count) % count, true);
      else if (event.key === 'Escape') onClose();
      else if (!isPick(event) || !pickActive()) return false;
      event.preventDefault();
      event.stopPropagation();
      return true;
    },
  };
}

export function isPlainTab({ key, shiftKey, ctrlKey, altKey, metaKey }: KeyboardEvent) {
  return key === 'Tab' && !shiftKey && !ctrlKey && !altKey && !metaKey;
}
