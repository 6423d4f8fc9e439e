import { useLayoutEffect, useRef, type ReactNode } from 'react';
import { Button } from '../kit/controls/Button.tsx';
import { ModalActions, ModalDialog } from '../kit/overlays/ModalDialog.tsx';
import './PluginDialog.css';

interface PluginDialogProps {
  title: string;
  icon?: ReactNode;
  submitLabel: string;
  /** What it says while it is being carried out; empty when nothing runs. */
  pending: string;
  canSubmit: boolean;
  /** A new object for each. */
  failure: { text: string };
  onSubmit: () => void;
  /** Also while it is being carried out. */
  onCancel: () => void;
  /** The fields. The first one has the focus at the start and after every error. */
  children: ReactNode;
  /** Stands below the error. */
  note?: ReactNode;
}

/** What has to be filled in before something can be added or connected. */
export function PluginDialog(props: PluginDialogProps) {
  const { title, icon, submitLabel, pending, canSubmit, failure, onSubmit, onCancel, children, note } = props;
  const formRef = useRef<HTMLFormElement>(null);
  const cancelRef = useRef<HTMLButtonElement>(null);
  const isPending = pending !== '';
  // Disabled fields lose the focus, and with it Escape its way into the dialog.
  useLayoutEffect(() => {
    if (isPending) cancelRef.current!.focus();
    else formRef.current!.querySelector('input')!.focus();
  }, [isPending, failure]);
  return (
    <ModalDialog title={title} icon={icon} onCancel={onCancel} staysOnPress={isPending}>
      <form
        ref={formRef}
        className="plugin-dialog"
        onSubmit={event => {
          event.preventDefault();
          if (!isPending && canSubmit) onSubmit();
        }}
      >
        <div>
          {children}
          {failure.text && (
            <p className="plugin-dialog-error" role="alert">
              {failure.text}
            </p>
          )}
          {note}
        </div>
        <ModalActions>
          <Button ref={cancelRef} onClick={onCancel}>
            Cancel
          </Button>
          <Button
            type="submit"
            primary
            className="plugin-dialog-submit"
            pending={isPending && pending}
            disabled={!canSubmit}
          >
            {submitLabel}
          </Button>
        </ModalActions>
      </form>
    </ModalDialog>
  );
}
