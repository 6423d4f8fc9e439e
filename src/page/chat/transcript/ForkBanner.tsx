/*
 * Draws the notice that a conversation was forked; it keeps no state, so taking it away is up to
 * whoever passes onDismiss.
 */
import { GitBranch, X } from 'lucide-react';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';

export function ForkBanner({ onDismiss }: { onDismiss?: () => void }) {
  return (
    <div className="fork-banner">
      <Icon of={GitBranch} size={14} />
      Forked from conversation
      <IconButton name="Dismiss fork banner" onClick={onDismiss}>
        <Icon of={X} size={14} />
      </IconButton>
    </div>
  );
}
