/*
 * Asks the user before a conversation is renamed or deleted or a project is removed. The state's
 * kind chooses the dialog, and whatever is confirmed runs through one shared function that keeps
 * the pending flag and the error text. The dialog closes once the action has succeeded and stays
 * open if it fails. The rename form holds its own text and hands up only a trimmed title that
 * isn't empty.
 */
import { useLayoutEffect, useRef, useState } from 'react';
import type { RepositoryGroup } from '../../../protocol/settings/backend.ts';
import { Button } from '../../kit/controls/Button.tsx';
import { ConfirmDialog } from '../../kit/overlays/ConfirmDialog.tsx';
import { ModalActions, ModalDialog } from '../../kit/overlays/ModalDialog.tsx';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { TextField } from '../../kit/controls/TextField.tsx';
import type { SessionTarget } from '../../state/store/conversationList.ts';
import type { SidebarCallbacks } from './sidebarCallbacks.ts';
import { conversationDisplayTitle } from '../../../protocol/conversation/sidebarEntries.ts';

/**
 * Each kind must carry a repository, as the sidebar reads it to name the project whatever is being
 * asked.
 */
export type SidebarDialogState =
  | ({ kind: 'rename' | 'delete' } & SessionTarget)
  | { kind: 'remove-repository'; repository: RepositoryGroup };

interface SidebarDialogProps {
  dialog: SidebarDialogState;
  /**
   * Shown only when a project is to be removed.
   */
  projectName: string;
  callbacks: SidebarCallbacks;
  onClose(): void;
}

export function SidebarDialog({ dialog, projectName, callbacks, onClose }: SidebarDialogProps) {
  // Cleared only by a failure; after a success the dialog closes with it still set.
  const [pending, setPending] = useState(false);
  // Takes the place of the question in the two confirmations. While it is empty they show their
  // usual text.
  const [refusal, setRefusal] = useState('');
  const confirm = async (action: () => Promise<unknown>) => {
    if (pending) return;
    setPending(true);
    try {
      // Closing waits for this, so a rejected action skips it and finds the dialog still there.
      await action();
      onClose();
    } catch (error) {
      // Whoever carries out the action has told the user, too, but below this dialog; here they can try again.
      setRefusal(invokeErrorMessage(error, ''));
      setPending(false);
    }
  };

  const asking = { danger: true, pending, onCancel: onClose };
  switch (dialog.kind) {
    case 'rename':
      return (
        <RenameDialog
          title={conversationDisplayTitle(dialog.session)}
          pending={pending}
          onCancel={onClose}
          onConfirm={title => void confirm(() => callbacks.onRenameSession(dialog, title))}
        />
      );
    case 'delete':
      return (
        <ConfirmDialog
          {...asking}
          title="Delete conversation?"
          description={
            refusal ||
            `“${conversationDisplayTitle(dialog.session)}” and its saved history will be permanently deleted.`
          }
          confirmLabel="Delete"
          onConfirm={() => void confirm(() => callbacks.onDeleteSession(dialog))}
        />
      );
    case 'remove-repository':
      return (
        <ConfirmDialog
          {...asking}
          title="Remove repository?"
          description={
            refusal ||
            `“${projectName}” will be removed from the sidebar. Project files and conversations remain on disk.`
          }
          confirmLabel="Remove"
          onConfirm={() => void confirm(() => callbacks.onRemoveRepository(dialog.repository))}
        />
      );
    default:
      // Makes a kind without a case of its own a type error.
      return dialog satisfies never;
  }
}

interface RenameDialogProps {
  title: string;
  pending: boolean;
  onCancel(): void;
  onConfirm(title: string): void;
}

function RenameDialog({ title, pending, onCancel, onConfirm }: RenameDialogProps) {
  // The title is only the starting value; if the prop changes later, what has been typed stays.
  const [text, setText] = useState(title);
  const fieldRef = useRef<HTMLInputElement>(null);
  // Typing replaces the old title at once.
  useLayoutEffect(() => fieldRef.current!.select(), []);
  return (
    <ModalDialog
      title="Rename conversation"
      onCancel={() => {
        // While the renaming runs the dialog can't be dismissed, just as its Cancel button is
        // disabled.
        if (!pending) onCancel();
      }}
    >
      <form
        onSubmit={event => {
          // Otherwise the browser would submit the form itself and load a page.
          event.preventDefault();
          // Blank text disables the button, and is refused here as well. " Fix login " is handed
          // on as "Fix login".
          if (text.trim()) onConfirm(text.trim());
        }}
      >
        <TextField
          ref={fieldRef}
          className="rename-field"
          aria-label="Conversation title"
          data-autofocus
          maxLength={160}
          value={text}
          onChange={event => setText(event.target.value)}
        />
        <ModalActions>
          <Button disabled={pending} onClick={onCancel}>
            Cancel
          </Button>
          <Button type="submit" primary pending={pending} disabled={!text.trim()}>
            Rename
          </Button>
        </ModalActions>
      </form>
    </ModalDialog>
  );
}
