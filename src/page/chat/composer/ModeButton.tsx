/*
 * Shows the current chat mode on a button and offers the modes in a menu above it. The clicked
 * button element is itself the open state: it is stored while the menu is open, gives the menu its
 * position and is null when closed. The chosen mode is held by the parent, which learns of a
 * choice through onChange.
 */
import { memo, useState } from 'react';
import { Bot, ListTodo, MessageCircleQuestionMark } from 'lucide-react';
import { CHAT_MODES, type ChatMode } from '../../../protocol/conversation/conversation.ts';
import { Icon } from '../../kit/controls/Icon.tsx';
import { PickerButton } from '../../kit/controls/PickerButton.tsx';
import { MenuRadioItem, PopupMenu } from '../../kit/overlays/PopupMenu.tsx';

/**
 * Being a Record over ChatMode, it fails to type-check when a mode has no label and icon, so the
 * lookups below need no fallback.
 */
const LOOKS: Record<ChatMode, { label: string; icon: typeof Bot }> = {
  agent: { label: 'Agent', icon: Bot },
  plan: { label: 'Plan', icon: ListTodo },
  ask: { label: 'Ask', icon: MessageCircleQuestionMark },
};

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
  const { label, icon } = LOOKS[mode];
  const close = () => setTrigger(null);
  // Measured anew on each render while open, and undefined while closed, which also keeps the menu
  // from being rendered.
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
          {CHAT_MODES.map(offered => (
            <MenuRadioItem
              key={offered}
              icon={<Icon of={LOOKS[offered].icon} />}
              label={LOOKS[offered].label}
              selected={offered === mode}
              onClick={() => {
                // The parent gets the new mode before it hears that the choice is done. Choosing
                // the current mode again takes the same path.
                onChange?.(offered);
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
