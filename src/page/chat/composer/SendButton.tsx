import { ArrowUp } from 'lucide-react';
import { Icon } from '../../kit/controls/Icon.tsx';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import './SendButton.css';

interface SendButtonProps {
  name: string;
  tooltip?: string;
  /** There is nothing to send. */
  isEmpty: boolean;
  /** The message goes once its pictures are ready. */
  isWaiting: boolean;
  onSend(): void;
}

export function SendButton({ name, tooltip = name, isEmpty, isWaiting, onSend }: SendButtonProps) {
  return (
    <button
      type="button"
      className="send-button"
      aria-label={name}
      title={tooltip}
      aria-disabled={isEmpty || undefined}
      aria-busy={isWaiting || undefined}
      // No mouse events follow then, so the editor keeps the focus, and an open menu the entry that is to be sent.
      onPointerDown={event => event.preventDefault()}
      onClick={onSend}
    >
      {isWaiting ? <Spinner /> : <Icon of={ArrowUp} />}
    </button>
  );
}
