/*
 * A modal form that asks for one name and hands it, trimmed, to `onConfirm`. The typed text lives
 * here, while `pending` and `error` come from the caller, who runs the action and decides when the
 * dialog goes away. Until then the text is kept, so a failed name can be corrected and sent again.
 */
import { useEffect, useId, useRef, useState } from 'react';
import { awaitWhatIsFound } from '../../keyboard/awaitedPlace.ts';
import { Button } from '../../kit/controls/Button.tsx';
import { ModalActions, ModalDialog } from '../../kit/overlays/ModalDialog.tsx';
import { RevealedNames } from '../../kit/text/RevealedName.tsx';
import { TextField } from '../../kit/controls/TextField.tsx';
import './NameDialog.css';

interface NameDialogProps {
  title: string;
  description?: string;
  placeholder?: string;
  initialValue?: string;
  confirmLabel?: string;
  error?: string;
  /** The confirmed action is running. */
  pending: boolean;
  onCancel(): void;
  onConfirm(name: string): void;
  /** What is made opens, and whoever writes on behind its name writes there. */
  opens?: boolean;
}

export function NameDialog(props: NameDialogProps) {
  const {
    title,
    description,
    placeholder,
    initialValue = '',
    confirmLabel = 'Create',
    error,
    pending,
    opens = false,
  } = props;
  const [text, setText] = useState(initialValue);
  const name = text.trim();
  const id = useId();
  const dialogRef = useRef<HTMLFormElement>(null);
  const fieldRef = useRef<HTMLInputElement>(null);
  // Runs on mount and whenever `pending` changes. When an action ends and the dialog is still
  // there, the field is enabled again by then and gets the focus back, which also selects its text
  // anew.
  useEffect(() => {
    // A disabled field loses the focus, and with it the keys would go to the page below.
    if (pending && opens) awaitWhatIsFound();
    else if (pending) dialogRef.current!.focus();
    else fieldRef.current!.focus();
  }, [pending, opens]);
  return (
    <ModalDialog
      title={title}
      aria-describedby={description && `${id}-description`}
      onCancel={() => {
        // The Cancel button is disabled while the action runs, but the dialog has its own ways to
        // cancel, so they are held back here.
        if (!pending) props.onCancel();
      }}
    >
      {description && (
        <p id={`${id}-description`}>
          <RevealedNames text={description} />
        </p>
      )}
      <form
        ref={dialogRef}
        className="name-dialog"
        tabIndex={-1}
        onSubmit={event => {
          event.preventDefault();
          // Enter in the field submits too. A name of nothing but spaces is trimmed to nothing and
          // not confirmed.
          if (!pending && name) props.onConfirm(name);
        }}
      >
        <TextField
          ref={fieldRef}
          aria-label="Name"
          aria-invalid={Boolean(error)}
          aria-errormessage={error && `${id}-error`}
          placeholder={placeholder}
          disabled={pending}
          value={text}
          onChange={event => setText(event.target.value)}
          onFocus={({ target }) => {
            // Most keep their extension.
            const dot = target.value.lastIndexOf('.');
            // `notes.txt` gets `notes` selected, and `a.test.ts` gets `a.test`. In `.env` the dot
            // is at 0, so the whole name is selected, as it is without a dot.
            target.setSelectionRange(0, dot > 0 ? dot : target.value.length);
          }}
        />
        {error && (
          <p id={`${id}-error`} role="alert">
            {error}
          </p>
        )}
        <ModalActions>
          <Button disabled={pending} onClick={props.onCancel}>
            Cancel
          </Button>
          <Button type="submit" primary pending={pending} disabled={pending || !name}>
            {confirmLabel}
          </Button>
        </ModalActions>
      </form>
    </ModalDialog>
  );
}
