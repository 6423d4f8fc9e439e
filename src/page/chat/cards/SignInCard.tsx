/*
 * Asks the user to sign in, with a button that starts it through carryOut and two ways to put the
 * card away. It keeps no state: signingIn comes from the parent and replaces the text by a hint to
 * finish in the browser.
 */
import { X } from 'lucide-react';
import { Button, IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { carryOut } from '../../kit/requests/pageActions.ts';
import type { AuthCardRow } from '../../rows/types.ts';
import './Card.css';
import './UsageLimitCard.css';

interface SignInCardProps {
  message: AuthCardRow;
  /** The browser has the turn. */
  signingIn?: boolean;
  /**
   * May be left out, in which case both the cross and "Not now" do nothing.
   */
  onDismissAuthCard?: (id: string) => void;
}

export function SignInCard({ message, signingIn, onDismissAuthCard }: SignInCardProps) {
  // An absent id becomes an empty string, so dismissing still calls the parent with a string. An
  // empty title falls back to the standard heading.
  const { id = '', title, text } = message;
  const dismiss = () => onDismissAuthCard?.(id);
  return (
    <div className="chat-card notice-card auth-card">
      <div className="notice-card-head">
        <h3>{title || 'Sign in to continue'}</h3>
        <IconButton name="Dismiss sign-in card" onClick={dismiss}>
          <Icon of={X} />
        </IconButton>
      </div>
      {(text || signingIn) && <p role="status">{signingIn ? 'Finish in your browser.' : text}</p>}
      <div className="notice-card-actions">
        <Button
          primary
          pending={signingIn}
          className="auth-card-primary"
          onClick={() => carryOut({ type: 'signIn' })}
        >
          Sign in
        </Button>
        <Button className="auth-card-secondary" onClick={dismiss}>
          Not now
        </Button>
      </div>
    </div>
  );
}
