import { useEffect, useRef, type KeyboardEvent, type MouseEvent } from 'react';
import { classNames } from '../react/classNames.ts';
import { useLatest } from '../react/useLatest.ts';
import './Splitter.css';

interface SplitterProps {
  /** "vertical" is a bar between panes side by side. */
  orientation?: 'vertical' | 'horizontal';
  /** So many pixels since the last time, to the right or downwards. */
  onResize: (delta: number) => void;
  /** The size will stay for now: the time to store it. */
  onResizeEnd?: () => void;
  className?: string;
  /** What assistive technology calls it, such as "Resize sidebar". */
  label?: string;
  /** The size of the pane that it resizes, for assistive technology. */
  value?: number;
  /** Something lies over it. */
  covered?: boolean;
}

const KEY_STEP = 16;

/** The handle between two panes. It tells how far it was moved; its owner decides what that changes. While it is
 *  dragged, the body has the class `splitter-dragging`. */
export function Splitter({
  orientation = 'vertical',
  onResize,
  onResizeEnd,
  className,
  label = 'Resize',
  value,
  covered,
}: SplitterProps) {
  const callbacks = useLatest({ onResize, onResizeEnd });
  const endDrag = useRef<(() => void) | null>(null);
  useEffect(() => () => endDrag.current?.(), []);

  const startDrag = (event: MouseEvent<HTMLElement>) => {
    if (event.button !== 0) return;
    endDrag.current?.();
    const axis = orientation === 'vertical' ? 'clientX' : 'clientY';
    let last = event[axis];
    const { body } = document;
    body.style.cursor = orientation === 'vertical' ? 'col-resize' : 'row-resize';
    body.style.userSelect = 'none';
    body.classList.add('splitter-dragging');
    body.dataset.splitterOrientation = orientation;

    const onMove = (event: globalThis.MouseEvent) => {
      const delta = event[axis] - last;
      if (delta === 0) return;
      last = event[axis];
      callbacks.current.onResize(delta);
    };
    const end = () => {
      endDrag.current = null;
      body.style.cursor = '';
      body.style.userSelect = '';
      body.classList.remove('splitter-dragging');
      delete body.dataset.splitterOrientation;
      removeEventListener('mousemove', onMove);
      removeEventListener('mouseup', end);
      removeEventListener('blur', end);
      callbacks.current.onResizeEnd?.();
    };
    addEventListener('mousemove', onMove);
    addEventListener('mouseup', end);
    // The button may be let go where the window can't see it.
    addEventListener('blur', end);
    endDrag.current = end;
  };

  const onKeyDown = (event: KeyboardEvent) => {
    const [back, forth] = orientation === 'vertical' ? ['ArrowLeft', 'ArrowRight'] : ['ArrowUp', 'ArrowDown'];
    if (event.key !== back && event.key !== forth) return;
    event.preventDefault();
    onResize(event.key === back ? -KEY_STEP : KEY_STEP);
  };

  return (
    <div
      role="separator"
      tabIndex={0}
      inert={covered}
      aria-orientation={orientation}
      aria-label={label}
      aria-valuenow={value === undefined ? undefined : Math.round(value)}
      aria-valuemin={0}
      aria-valuemax={orientation === 'vertical' ? innerWidth : innerHeight}
      // Otherwise it would be read out as a percentage.
      aria-valuetext={value === undefined ? undefined : `${Math.round(value)} pixels`}
      className={classNames('splitter', `splitter-${orientation}`, className)}
      onMouseDown={startDrag}
      onKeyDown={onKeyDown}
      onKeyUp={event => {
        if (event.key.startsWith('Arrow')) onResizeEnd?.();
      }}
    />
  );
}
