import { TableOfContents } from 'lucide-react';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import './OverviewToggle.css';

interface OverviewToggleProps {
  shown: boolean;
  /** Background tasks that run. */
  runningCount: number;
  onToggle(): void;
}

export function OverviewToggle({ shown, runningCount, onToggle }: OverviewToggleProps) {
  const name = shown ? 'Hide overview' : 'Show overview';
  return (
    <IconButton
      className="overview-toggle"
      name={runningCount > 0 ? `${name} · ${runningCount} running` : name}
      aria-pressed={shown}
      data-overview-toggle
      data-running={runningCount > 0 || undefined}
      onClick={onToggle}
    >
      <Icon of={TableOfContents} />
    </IconButton>
  );
}
