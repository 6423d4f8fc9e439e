/*
 * Draws the buttons for copying a reply and for forking the conversation, and the time of the
 * message. What it shows follows from the footer object alone, apart from the short-lived state
 * after copying.
 */
import { Check, Copy, GitBranch } from 'lucide-react';
import { IconButton } from '../../kit/controls/Button.tsx';
import { classNames } from '../../kit/react/classNames.ts';
import { Icon } from '../../kit/controls/Icon.tsx';
import { useCopy } from '../../kit/text/useCopy.ts';
import type { TurnFooter } from '../../rows/types.ts';
import { MessageTime } from './MessageTime.tsx';
import './ReplyFooter.css';

interface ReplyFooterProps {
  /**
   * Its fork field decides on the button: 'hidden' leaves it out, 'ready' enables it, and anything
   * else shows it disabled, with 'waiting' explained in the tooltip. An empty at leaves out the
   * time.
   */
  footer: TurnFooter;
  /** Whether the text has reached the clipboard. */
  onCopy: (text: string) => Promise<boolean>;
  /** Gets the id of the message that the reply answers. */
  onFork?: (askId: string) => void;
}

/** Stands under a turn's last reply while the pointer is on it. */
export function ReplyFooter({ footer: { forkFromId, fork, at, text }, onCopy, onFork }: ReplyFooterProps) {
  // The copied flag changes tooltip, class and icon together, while the button's name stays the
  // same.
  const { copied, copy } = useCopy(1500, onCopy);
  return (
    <div className="reply-footer">
      <IconButton
        name="Copy reply"
        tooltip={copied ? 'Copied' : 'Copy reply'}
        className={classNames('reply-footer-button', copied && 'is-done')}
        onClick={() => void copy(text)}
      >
        <Icon of={copied ? Check : Copy} size={14} />
      </IconButton>
      {fork !== 'hidden' && (
        <IconButton
          name="Fork from here"
          tooltip={fork === 'waiting' ? 'Fork once the current reply finishes' : 'Fork from here'}
          className="reply-footer-button"
          disabled={fork !== 'ready'}
          onClick={() => onFork?.(forkFromId)}
        >
          <Icon of={GitBranch} size={14} />
        </IconButton>
      )}
      {at && <MessageTime at={at} />}
    </div>
  );
}
