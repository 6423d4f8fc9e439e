import type { ReactNode } from 'react';
import { CircleAlert } from 'lucide-react';
import { Button } from '../kit/controls/Button.tsx';
import { Icon } from '../kit/controls/Icon.tsx';
import './PluginAlert.css';

interface PluginAlertProps {
  children: ReactNode;
  onTryAgain?: () => void;
  /** It is being tried again already. */
  disabled?: boolean;
}

/** One line about what went wrong, and the way on where there is one. */
export function PluginAlert({ children, onTryAgain, disabled }: PluginAlertProps) {
  return (
    <div className="plugin-alert" role="alert">
      <Icon of={CircleAlert} />
      <p>{children} </p>
      {onTryAgain && (
        <Button disabled={disabled} onClick={onTryAgain}>
          Try again
        </Button>
      )}
    </div>
  );
}
