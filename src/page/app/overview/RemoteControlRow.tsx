import { useEffect, useState } from 'react';
import { Check, ChevronRight, Copy, PowerOff, MonitorSmartphone } from 'lucide-react';
import type { RemoteState } from '../../../protocol/bridge/remote.ts';
import { Icon } from '../../kit/controls/Icon.tsx';
import { LatestRequest } from '../../kit/requests/LatestRequest.ts';

const FEEDBACK_MS = 2400;
const COPIED = 'Copied';

const STATUS_TEXTS = {
  connected: 'Connected',
  connecting: 'Connecting',
  reconnecting: 'Reconnecting',
};

/** Remote control of a conversation, while it is on. */
export function RemoteControlRow({ id }: { id: string }) {
  const [state, setState] = useState<RemoteState | null>(null);
  const [feedback, setFeedback] = useState('');
  const [expanded, setExpanded] = useState(false);
  const [requests] = useState(() => new LatestRequest());

  useEffect(() => {
    const refresh = async () => {
      const isLatest = requests.begin();
      const answer = await orvanteelDesktop.remoteControl(id, 'state').catch(() => null);
      if (isLatest()) setState(answer);
    };
    void refresh();
    const stop = orvanteelDesktop.onRemoteChanged(changedId => {
      if (changedId === id) void refresh();
    });
    return () => {
      stop();
      requests.cancel();
    };
  }, [id, requests]);

  useEffect(() => {
    if (!feedback) return;
    const timer = setTimeout(() => setFeedback(''), FEEDBACK_MS);
    return () => clearTimeout(timer);
  }, [feedback]);

  const copyLink = async () => {
    try {
      await orvanteelDesktop.remoteControl(id, 'copy');
      setFeedback(COPIED);
    } catch {
      setFeedback('Could not copy link');
    }
  };
  const turnOff = async () => {
    try {
      const answer = await orvanteelDesktop.remoteControl(id, 'off');
      requests.cancel();
      setState(answer);
      setExpanded(false);
      setFeedback('');
    } catch {
      setFeedback('Could not turn off remote control');
    }
  };

  if (!state) return null;
  const isCopied = feedback === COPIED;
  return (
    <>
      <button
        type="button"
        className="overview-row"
        aria-expanded={expanded}
        onClick={() => setExpanded(!expanded)}
      >
        <Icon of={MonitorSmartphone} />
        <span className="overview-text">Remote control</span>
        <small role="status" className="remote-status">
          <span className="remote-dot" data-connected={state.status === 'connected' || undefined} />
          {STATUS_TEXTS[state.status]}
        </small>
        <span className="turning-chevron">
          <Icon of={ChevronRight} size={14} />
        </span>
      </button>
      {expanded && (
        <div className="remote-actions">
          <button
            type="button"
            className="overview-row"
            aria-live="polite"
            disabled={!state.link}
            onClick={() => void copyLink()}
          >
            <Icon of={isCopied ? Check : Copy} size={14} />
            {isCopied ? COPIED : 'Copy link'}
          </button>
          <button
            type="button"
            className="overview-row"
            aria-label="Turn off remote control"
            onClick={() => void turnOff()}
          >
            <Icon of={PowerOff} size={14} />
            Turn off
          </button>
          {feedback && !isCopied && (
            <p role="alert" className="overview-error">
              {feedback}
            </p>
          )}
        </div>
      )}
    </>
  );
}
