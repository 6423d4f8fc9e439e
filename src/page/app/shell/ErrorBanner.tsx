import { X } from 'lucide-react';
import { returnToComposer } from '../../keyboard/returnToComposer.ts';
import { LongText } from '../../chat/markdown/LongText.tsx';
import { Button, IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { currentRecord, isCurrentBusy, shownError } from '../../state/data/selectors.ts';
import { useApp, useAppStore } from '../../state/app/useApp.ts';
import './ErrorBanner.css';

/** What went wrong last, as long as nobody has taken it away. */
export function ErrorBanner({ onRetried }: { onRetried?: () => void }) {
  const app = useAppStore();
  const message = useApp(shownError);
  const isRetryable = useApp(
    state => currentRecord(state).error?.retryable === true && !isCurrentBusy(state),
  );
  if (!message) return null;
  return (
    <div ref={returnToComposer} className="error-banner" role="alert">
      <span>
        <LongText text={message} />
      </span>
      {isRetryable && (
        <Button
          className="error-banner-retry"
          onClick={() => {
            app.runs.retryTurn();
            onRetried?.();
          }}
        >
          Retry
        </Button>
      )}
      <IconButton name="Dismiss error" onClick={app.runs.dismissError}>
        <Icon of={X} />
      </IconButton>
    </div>
  );
}
