import { useEffect, useRef, type ReactNode } from 'react';
import { useFocusAfterRemoval } from '../keyboard/useFocusAfterRemoval.ts';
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
  const tabListRef = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // A list of tabs may hold nothing else, and the buttons that close them stand in between.
    const tabs = [...ref.current!.querySelectorAll('[role=tab]')];
    tabListRef.current!.setAttribute('aria-owns', tabs.map(tab => tab.id).join(' '));
  });
  useEffect(() => {
    const list = ref.current!;
    // The first time it tells of the size that there is.
    const observer = new ResizeObserver(() => {
      const active = list.querySelector(`[data-tab-id="${CSS.escape(activeId)}"]`)?.parentElement;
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
      // A wheel turns one way only, and there is no other.
      onWheel={({ deltaX, deltaY, currentTarget }) => {
        if (!deltaX) currentTarget.scrollLeft += deltaY;
      }}
    >
      <div ref={tabListRef} role="tablist" aria-label={label} />
      {children}
    </div>
  );
}
