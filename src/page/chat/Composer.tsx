/*
 * Takes down a message and hands it trimmed to onSend, on Enter or by the button. The field is
 * emptied at once and gets its text back if nothing was sent. During a run the button stops it
 * instead, and Enter sends nothing, but the user can go on writing.
 */
import { useRef, useState, type KeyboardEvent } from 'react';
import { ArrowUp, Square } from 'lucide-react';
import { Icon } from '../kit/Icon.tsx';
import './Composer.css';

interface ComposerProps {
  running: boolean;
  /** Answers false when nothing was sent. */
  onSend(text: string): Promise<boolean>;
  onStop(): void;
}

export function Composer({ running, onSend, onStop }: ComposerProps) {
  const [text, setText] = useState('');
  // A ref, so that a second Enter is held back even before the next render.
  const sending = useRef(false);

  const send = async () => {
    if (running || sending.current || !text.trim()) return;
    sending.current = true;
    setText('');
    // What was refused comes back, unless the user has begun to write something else.
    if (!(await onSend(text.trim()))) setText(now => now || text);
    sending.current = false;
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Shift+Enter makes a new line, and an Enter that ends the composition of an input method
    // belongs to that. Both are left to the browser.
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    void send();
  };

  return (
    <div className="composer">
      <textarea
        aria-label="Message"
        placeholder="Ask a question, or describe the change you want."
        autoFocus
        spellCheck={false}
        rows={2}
        value={text}
        onChange={event => setText(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <div className="composer-controls">
        {running ? (
          <button type="button" className="send" aria-label="Stop" title="Stop" onClick={onStop}>
            <Icon of={Square} size={12} />
          </button>
        ) : (
          <button
            type="button"
            className="send"
            aria-label="Send"
            title="Send"
            disabled={!text.trim()}
            onClick={() => void send()}
          >
            <Icon of={ArrowUp} />
          </button>
        )}
      </div>
    </div>
  );
}
