import { useId, type KeyboardEvent, type MouseEvent, type MouseEventHandler, type ReactNode } from 'react';
import { X } from 'lucide-react';
import { IconButton } from '../kit/controls/Button.tsx';
import { Icon } from '../kit/controls/Icon.tsx';
import { RevealedName } from '../kit/text/RevealedName.tsx';
import { focusComposer } from '../keyboard/typeToComposer.ts';
import './PanelTab.css';

interface PanelTabProps {
  /** Tells it from the others. */
  id: string;
  icon: ReactNode;
  label: string;
  tooltip?: string;
  closeTooltip?: string;
  selected: boolean;
  hasUnsavedChanges?: boolean;
  /** Whoever only passes over it with the arrow keys stays among the tabs. */
  onChoose: (choice: { takesFocus: boolean }) => void;
  onClose: () => void;
  onContextMenu: MouseEventHandler<HTMLElement>;
}

/** One of several things that share a panel. Stands in a `PanelTabList`. */
export function PanelTab({
  id,
  icon,
  label,
  tooltip,
  closeTooltip = 'Close',
  selected,
  ...props
}: PanelTabProps) {
  const { hasUnsavedChanges, onChoose, onClose, onContextMenu } = props;
  // The Tab key stops at the selected one alone; the arrows lead to the others.
  const tabIndex = selected ? 0 : -1;
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const list = event.currentTarget.closest('.panel-tab-list')!;
    const tabs = [...list.querySelectorAll<HTMLElement>('[role=tab]')];
    const index = tabs.indexOf(event.currentTarget);
    const next = { ArrowLeft: index - 1, ArrowRight: index + 1, Home: 0, End: -1 }[event.key];
    if (event.key === 'Enter' || event.key === ' ') onChoose({ takesFocus: true });
    else if (event.key === 'Delete') onClose();
    else if (next === undefined) return;
    event.preventDefault();
    const other = next === undefined ? undefined : tabs.at(next % tabs.length);
    other?.focus();
    other?.click();
  };
  const onClick = ({ detail }: MouseEvent) => {
    // The arrow keys click too, without a press of the mouse.
    const takesFocus = detail > 0;
    onChoose({ takesFocus });
    if (selected && takesFocus) goOnIn(id);
  };
  /** Where only the button is left to see of it, it says first what would close. */
  const closeByMouse = ({ target, currentTarget }: MouseEvent<HTMLElement>) => {
    const isOnButton = (target as Element).closest('button') !== null;
    if (selected || !isOnButton || isNameInView(currentTarget.closest('.panel-tab')!)) onClose();
    else onChoose({ takesFocus: true });
  };
  return (
    <div
      className="panel-tab"
      data-selected={selected || undefined}
      onAuxClick={event => event.button === 1 && closeByMouse(event)}
      onContextMenu={onContextMenu}
    >
      <div
        id={useId()}
        role="tab"
        tabIndex={tabIndex}
        data-tab-id={id}
        aria-selected={selected}
        aria-label={label}
        // The mark inside isn't read with the name.
        aria-description={hasUnsavedChanges ? 'Unsaved changes' : undefined}
        title={tooltip}
        onClick={onClick}
        onKeyDown={onKeyDown}
      >
        {icon}
        <span className="panel-tab-label">
          <RevealedName name={label} />
        </span>
        {hasUnsavedChanges && <span className="panel-tab-unsaved" role="img" aria-label="Unsaved changes" />}
      </div>
      <IconButton
        name={`Close ${label}`}
        tooltip={closeTooltip}
        tabIndex={tabIndex}
        onClick={event => (event.detail > 0 ? closeByMouse(event) : onClose())}
      >
        <Icon of={X} size={14} />
      </IconButton>
    </div>
  );
}

/** What comes into view takes the keyboard by itself, as a file does each time. A terminal that is there already would leave it on
 *  the tab, and the next command to the agent. */
function goOnIn(tabId: string) {
  const panel = document.querySelector(`[data-tab-panel="${CSS.escape(tabId)}"]`);
  if (!panel || panel.contains(document.activeElement)) return;
  panel.querySelector<HTMLElement>('[data-terminal-id] textarea')?.focus();
  focusComposer(panel.querySelector<HTMLElement>('.chat-composer .chat-input'));
}

/** Most of it, neither scrolled out of the list nor covered by the tab that is shown. */
function isNameInView(tab: Element): boolean {
  const { x, y, width, height } = tab.querySelector('.panel-tab-label')!.getBoundingClientRect();
  return tab.contains(document.elementFromPoint(x + width / 2, y + height / 2));
}
