import { useEffect, useRef, type ReactNode } from 'react';
import { classNames } from '../../kit/react/classNames.ts';
import { RevealedName, RevealedNames } from '../../kit/text/RevealedName.tsx';
import { useLatest } from '../../kit/react/useLatest.ts';
import '../../kit/overlays/Menu.css';
import './EditorMenu.css';

export interface EditorMenuItem {
  key: string;
  name: string;
  description?: string;
  /** Shown at the end, in small letters. */
  meta?: string;
}

interface EditorMenuProps<Item extends EditorMenuItem> {
  id: string;
  /** The menu's accessible name. */
  label: string;
  groups: { id: string; label: string; items: Item[] }[];
  activeKey: string | undefined;
  iconOf(item: Item): ReactNode;
  /** The mouse moves over another item. */
  onMove(index: number): void;
  onPick(item: Item): void;
  /** The mouse was pressed elsewhere. */
  onDismiss(): void;
  className?: string;
}

/** A list of what can be put into the text at the caret. The editor keeps the focus and hands the keys on. */
export function EditorMenu<Item extends EditorMenuItem>({
  id,
  label,
  groups,
  activeKey,
  iconOf,
  onMove,
  onPick,
  onDismiss,
  className,
}: EditorMenuProps<Item>) {
  const list = useRef<HTMLDivElement>(null);
  const active = useRef<HTMLDivElement>(null);
  const dismiss = useLatest(onDismiss);
  const items = groups.flatMap(group => group.items);

  useEffect(() => void active.current?.scrollIntoView({ block: 'nearest' }), [activeKey]);
  useEffect(() => {
    const onMouseDown = (event: MouseEvent) => {
      if (!list.current!.contains(event.target as Node)) dismiss.current();
    };
    window.addEventListener('mousedown', onMouseDown, true);
    return () => window.removeEventListener('mousedown', onMouseDown, true);
  }, [dismiss]);

  return (
    <div
      ref={list}
      id={id}
      role="listbox"
      // Else the browser stops here with Shift+Tab when the list scrolls, and the focus goes with the list.
      tabIndex={-1}
      aria-label={label}
      className={classNames('menu-panel editor-menu', className)}
      onMouseDown={event => event.preventDefault()}
    >
      {groups.map(group => (
        <div key={group.id} role="group" aria-label={group.label}>
          <div className="menu-group-label" aria-hidden>
            {group.label}
          </div>
          {group.items.map(item => (
            <div
              key={item.key}
              id={`${id}-${items.indexOf(item)}`}
              ref={item.key === activeKey ? active : undefined}
              role="option"
              aria-selected={item.key === activeKey}
              className="menu-item"
              onPointerMove={() => item.key !== activeKey && onMove(items.indexOf(item))}
              onClick={() => onPick(item)}
            >
              <span className="editor-menu-icon">{iconOf(item)}</span>
              <span className="editor-menu-text">
                <span className="editor-menu-name">
                  <RevealedName name={item.name} />
                </span>
                {item.description && (
                  <span className="editor-menu-description">
                    <RevealedNames text={item.description} />
                  </span>
                )}
              </span>
              {item.meta && <span className="editor-menu-meta">{item.meta}</span>}
            </div>
          ))}
        </div>
      ))}
    </div>
  );
}
