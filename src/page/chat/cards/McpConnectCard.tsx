/*
 * Offers a plugin sign-in as a card with two buttons, and shrinks it to a single status line once
 * there is a phase other than opening or waiting. The phase is worked out by connectPhase from the
 * message and the choice kept in local state, so a press can count before the message changes.
 * Both buttons go through submit, which keeps the choice and hands the answer to the parent.
 */
import { useState } from 'react';
import { CircleAlert, CircleCheck, CircleMinus } from 'lucide-react';
import { Badge } from '../../kit/controls/Badge.tsx';
import { Button } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { PluginIcon } from '../../kit/controls/PluginIcon.tsx';
import type { AnswersByQuestion, QuestionRow } from '../../rows/types.ts';
import { connectPhase, connectPhaseLabel, type ConnectChoice, type ConnectPhase } from './connectPhase.ts';
import './Card.css';
import './McpConnectCard.css';

interface McpConnectCardProps {
  message: QuestionRow;
  onSubmit: (answers: AnswersByQuestion) => void;
}

/**
 * These words leave with the answer as selected_labels. The buttons spell out their own text, so a
 * new wording has to be made in both places.
 */
const labelOfChoice: Record<ConnectChoice, string> = {
  authenticate: 'Connect',
  skip: 'Not now',
  cancel: 'Cancel',
};

/** Offers to sign in to a plugin's server, and tells how it went. */
export function McpConnectCard({ message, onSubmit }: McpConnectCardProps) {
  const [choice, setChoice] = useState<ConnectChoice>();
  // Uses || so that an empty name falls through as well. Without a plugin name, the title
  // "Authenticate Files" gives "Files", and a missing title gives "Server".
  const name = message.plugin?.name || message.title?.replace(/^Authenticate /, '') || 'Server';
  const { iconUrl, publisher, description, host, community } = message.plugin ?? {};
  const phase = connectPhase(message, choice);
  const busy = phase === 'opening' || phase === 'waiting';
  const submit = (chosen: ConnectChoice) => {
    // While the sign-in is being cancelled it goes on.
    if (chosen !== 'cancel') setChoice(chosen);
    // The answer has the shape of one given to a question with the id mcp_auth and a single chosen
    // option.
    onSubmit({ mcp_auth: { selected_option_ids: [chosen], selected_labels: [labelOfChoice[chosen]] } });
  };

  // No phase yet means that the offer still stands, so only a settled phase leaves the card for
  // the line.
  if (phase && !busy) {
    return (
      <div className="connect-line" role="status">
        <PluginIcon url={iconUrl} size={18} />
        {connectPhaseLabel(phase, name)}
        <PhaseMark phase={phase} />
      </div>
    );
  }
  // With publisher P, description D and no host this reads "By P · D". A host drops D, as the line
  // "Connects to" takes its place, and the filter keeps a missing part from leaving a stray dot.
  const details = [publisher && `By ${publisher}`, !host && description].filter(Boolean).join(' · ');
  return (
    <section className="chat-card connect-card" aria-label={`Connect ${name}`} aria-busy={busy}>
      <PluginIcon url={iconUrl} size={36} />
      <div className="connect-text">
        <div>
          <b>{name}</b>
          {community && <Badge>Community</Badge>}
        </div>
        {busy && <p role="status">Finish in your browser</p>}
        {!busy && details && <p title={message.questions?.[0]?.prompt}>{details}</p>}
        {!busy && host && <p>Connects to {host}</p>}
      </div>
      <div className="connect-buttons">
        <Button onClick={() => submit(busy ? 'cancel' : 'skip')}>{busy ? 'Cancel' : 'Not now'}</Button>
        <Button primary pending={busy && 'Connecting'} onClick={() => submit('authenticate')}>
          Connect
        </Button>
      </div>
    </section>
  );
}

function PhaseMark({ phase }: { phase: ConnectPhase }) {
  switch (phase) {
    case 'connected':
      return <Mark of={CircleCheck} className="mark-good" />;
    case 'failed':
      return <Mark of={CircleAlert} className="mark-bad" />;
    case 'skipped':
    case 'canceled':
      return <Mark of={CircleMinus} className="mark-quiet" />;
    // Opening and waiting end here, but the card shows its buttons then and draws no mark.
    default:
      return null;
  }
}

function Mark({ of, className }: { of: typeof CircleCheck; className: string }) {
  return (
    <span className={className}>
      <Icon of={of} />
    </span>
  );
}
