import { memo, useState } from 'react';
import { Bot, ListTodo, MessageCircleQuestionMark } from 'lucide-react';
import type { ChatMode } from '../../../protocol/conversation.ts';
import { Icon } from '../../kit/Icon.tsx';
import { PickerButton } from '../../kit/PickerButton.tsx';
import { MenuRadioItem, PopupMenu } from '../../kit/PopupMenu.tsx';

const AGENT_MODES: { mode: ChatMode; label: string; icon: typeof Bot }[] = [
  { mode: 'agent', label: 'Agent', icon: Bot },
  { mode: 'plan', label: 'Plan', icon: ListTodo },
  { mode: 'ask', label: 'Ask', icon: MessageCircleQuestionMark },
];

interface ModeButtonProps {
  mode: ChatMode;
  /** Without it the mode can't be changed. */
  onChange?(mode: ChatMode): void;
  /** A mode was chosen, and the menu is about to close. */
  onChosen(): void;
}

export const ModeButton = memo(function ModeButton({ mode, onChange, onChosen }: ModeButtonProps) {
  /** The button, while the menu is open. */
  const [trigger, setTrigger] = useState<HTMLElement | null>(null);
  const { label, icon } = AGENT_MODES.find(entry => entry.mode === mode) ?? { label: mode, icon: Bot };
  const close = () => setTrigger(null);
  const position = trigger?.getBoundingClientRect();
  return (
    <>
      <PickerButton
        className="mode-button"
        aria-label={`${label} mode`}
        title={`${label} mode`}
        aria-expanded={trigger !== null}
        disabled={!onChange}
        onClick={event => setTrigger(trigger ? null : event.currentTarget)}
      >
        <Icon of={icon} />
        <span className="picker-label">{label}</span>
      </PickerButton>
      {position && (
        <PopupMenu
          label="Mode"
          position={{ x: position.left, y: position.top }}
          width={180}
          placement="above"
          trigger={trigger}
          onDismiss={close}
        >
          {AGENT_MODES.map(entry => (
            <MenuRadioItem
              key={entry.mode}
              icon={<Icon of={entry.icon} />}
              label={entry.label}
              selected={entry.mode === mode}
              onClick={() => {
                onChange?.(entry.mode);
                onChosen();
                close();
              }}
            />
          ))}
        </PopupMenu>
      )}
    </>
  );
});
