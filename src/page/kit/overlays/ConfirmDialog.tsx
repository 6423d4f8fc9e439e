import { useId } from 'react';
import { Button } from '../controls/Button.tsx';
import { ModalActions, ModalDialog } from './ModalDialog.tsx';
import { RevealedNames } from '../text/RevealedName.tsx';

interface ConfirmDialogProps {
  title: string;
  description: string;
  confirmLabel: string;
  /** What it confirms can't be undone. */
  danger?: boolean;
  /** A third way out, beside "Cancel". */
  alternateLabel?: string;
  alternateDanger?: boolean;
  onAlternate?: () => void;
  /** The confirmed action is running; the dialog stays until its owner takes it away. */
  pending?: boolean;
  onCancel: () => void;
  onConfirm: () => void;
}

export function ConfirmDialog({
  title,
  description,
  confirmLabel,
  danger = false,
  alternateLabel,
  alternateDanger = false,
  onAlternate,
  pending = false,
  onCancel,
  onConfirm,
}: ConfirmDialogProps) {
  const descriptionId = useId();
  return (
    <ModalDialog
      role="alertdialog"
      title={title}
      aria-describedby={descriptionId}
      onCancel={() => {
        if (!pending) onCancel();
      }}
    >
      <p id={descriptionId}>
        <RevealedNames text={description} />
      </p>
      <ModalActions>
        {alternateLabel && (
          <Button
            className="modal-alternate"
            danger={alternateDanger}
            disabled={pending}
            onClick={onAlternate}
          >
            {alternateLabel}
          </Button>
        )}
        {/* Enter, pressed too early, must not be what destroys something. */}
        <Button disabled={pending} onClick={onCancel} data-autofocus={danger || undefined}>
          Cancel
        </Button>
        <Button
          primary
          danger={danger}
          pending={pending}
          onClick={onConfirm}
          data-autofocus={!danger || undefined}
        >
          {confirmLabel}
        </Button>
      </ModalActions>
    </ModalDialog>
  );
}
