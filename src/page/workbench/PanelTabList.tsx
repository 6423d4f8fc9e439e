import { useEffect, useRef, type ReactNode } from 'react';
import { useFocusAfterRemoval } from '../kit/useFocusAfterRemoval.ts';
import './PanelTabList.css';

interface PanelTabListProps {
  label: string;
  /** Of the selected tab. */
  activeId: string;
  tabCount: number;
  children: ReactNode;
}

/** Holds the tabs of a panel in one line, and keeps the selected one in view. */
export function PanelTabList({ label, activeId, tabCount, children }: PanelTabListProps) {
  const ref = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const list = ref.current!;
    // The first time it tells of the size that there is.
    const observer = new ResizeObserver(() => {
      const active = list.querySelector<HTMLElement>(`[data-tab-id="${CSS.escape(activeId)}"]`);
      if (!active) return;
      // It sticks to the edge and so is always in view; but there it would cover its neighbour.
      active.style.position = 'static';
      active.scrollIntoView({ block: 'nearest', inline: 'nearest' });
      active.style.position = '';
    });
    observer.observe(list);
    return () => observer.disconnect();
  }, [activeId, tabCount]);
  useFocusAfterRemoval(ref, tabCount, '[aria-selected="true"]');
  return (
    <div
      ref={ref}
      className="panel-tab-list"
      role="tablist"
      aria-label={label}
      // A wheel turns one way only, and there is no other.
      onWheel={({ deltaX, deltaY, currentTarget }) => {
        if (!deltaX) currentTarget.scrollLeft += deltaY;
      }}
    >
      {children}
    </div>
  );
}
