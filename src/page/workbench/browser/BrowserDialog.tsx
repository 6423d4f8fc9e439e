import { useLayoutEffect, useRef, useState } from 'react';
import type { PageDialog } from '../../../protocol/browser/guestPage.ts';
import { Button } from '../../kit/controls/Button.tsx';
import { isGuest } from '../../keyboard/textFields.ts';
import { TextField } from '../../kit/controls/TextField.tsx';
import './BrowserDialog.css';

interface BrowserDialogProps {
  dialog: PageDialog;
  onAnswer(accepts: boolean, text?: string): void;
}

/** What the page asks by `alert`, `confirm` or `prompt`, or the browser before it sends a form again. It lies over the
 *  page alone, so that no page can keep its user from anything else. */
export function BrowserDialog({ dialog, onAnswer }: BrowserDialogProps) {
  const { kind, url, message } = dialog;
  const [text, setText] = useState(dialog.value);
  const formRef = useRef<HTMLFormElement>(null);
  useLayoutEffect(() => {
    // Whoever writes elsewhere goes on there.
    if (dialog.leavesKeyboard || !isGuest(document.activeElement)) return;
    formRef.current!.querySelector<HTMLElement>('input, [type=submit]')!.focus();
  }, [dialog]);
  const host = URL.canParse(url) ? new URL(url).host : '';
  const isResend = kind === 'resend';
  const title = isResend ? 'Send the form again?' : `${host || 'This page'} says`;
  return (
    <div className="browser-dialog-layer">
      <form
        ref={formRef}
        className="browser-dialog"
        role="alertdialog"
        aria-label={title}
        onSubmit={event => {
          event.preventDefault();
          onAnswer(true, text);
        }}
        onKeyDown={event => {
          if (event.key !== 'Escape') return;
          event.preventDefault();
          event.stopPropagation();
          onAnswer(false);
        }}
      >
        <strong>{title}</strong>
        <p>
          {isResend
            ? 'This page answers a form. Reloading it sends the form again, and repeats what that did.'
            : message}
        </p>
        {kind === 'prompt' && (
          <TextField aria-label="Answer" value={text} onChange={({ target }) => setText(target.value)} />
        )}
        <div>
          {kind !== 'alert' && <Button onClick={() => onAnswer(false)}>Cancel</Button>}
          <Button type="submit" primary>
            {isResend ? 'Send again' : 'OK'}
          </Button>
        </div>
      </form>
    </div>
  );
}
