import { useCallback, useEffect, useState, type SyntheticEvent } from 'react';
import type { Point } from './placement.ts';

interface ContextMenuState<Target> {
  position: Point;
  /** What the menu is about: the row, file or tab. */
  target: Target;
  trigger: HTMLElement;
  /** Opened by a button, which closes it again. */
  toggle: boolean;
}

interface ContextMenu<Target> {
  state: ContextMenuState<Target> | null;
  /** "pointer" places the menu where the mouse is, "element" below the button that the handler belongs to. */
  open(event: SyntheticEvent<HTMLElement>, target: Target, mode?: 'pointer' | 'element'): void;
  close(): void;
}

/** Holds which menu is open. While there is a state, draw a `PopupMenu` with all of it: `{...menu.state}`. */
export function useContextMenu<Target = undefined>(): ContextMenu<Target> {
  const [state, setState] = useState<ContextMenuState<Target> | null>(null);

  const open = useCallback<ContextMenu<Target>['open']>((event, target, mode = 'pointer') => {
    event.preventDefault();
    event.stopPropagation();
    const trigger = event.currentTarget;
    const toggle = mode === 'element';
    const position = toggle ? belowElement(trigger) : pointerPosition(event);
    setState(current =>
      current?.toggle && current.trigger === trigger ? null : { position, target, trigger, toggle },
    );
  }, []);
  const close = useCallback(() => setState(null), []);

  // The menu leaves a press on its trigger to the trigger's own click. A row that was only clicked with the right
  // button has no such click: a press there is one beside the menu.
  const row = state && !state.toggle ? state.trigger : null;
  useEffect(() => {
    if (!row) return;
    const onPress = ({ target }: PointerEvent) => {
      if (target instanceof Node && row.contains(target)) close();
    };
    addEventListener('pointerdown', onPress);
    return () => removeEventListener('pointerdown', onPress);
  }, [row, close]);

  return { state, open, close };
}

function belowElement(element: HTMLElement): Point {
  const { left, bottom } = element.getBoundingClientRect();
  return { x: left - 4, y: bottom + 6 };
}

function pointerPosition({ nativeEvent, currentTarget }: SyntheticEvent<HTMLElement>): Point {
  // The context menu key tells no useful place, nor does a button pressed by keyboard.
  if (nativeEvent instanceof MouseEvent && (nativeEvent.clientX || nativeEvent.clientY)) {
    return { x: nativeEvent.clientX, y: nativeEvent.clientY };
  }
  return belowElement(currentTarget);
}
