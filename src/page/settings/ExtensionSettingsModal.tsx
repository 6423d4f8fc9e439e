import { useLayoutEffect, useRef, type KeyboardEvent } from 'react';
import { X } from 'lucide-react';
import { IconButton } from '../kit/controls/Button.tsx';
import { Icon } from '../kit/controls/Icon.tsx';
import { isOnlyPressed } from '../keyboard/pressInPassing.ts';
import { expectStrayEnter } from '../keyboard/strayEnter.ts';
import { PanelErrorBoundary } from '../kit/controls/PanelErrorBoundary.tsx';
import { showModal } from '../kit/overlays/showModal.ts';
import { SettingsView, type SettingsViewProps } from './SettingsView.tsx';
import './ExtensionSettingsModal.css';

interface ExtensionSettingsModalProps extends SettingsViewProps {
  onClose: () => void;
}

/** The settings above the window. While they are closed everything in them stays as it is, half-filled forms too. */
export function ExtensionSettingsModal({ open, onClose, ...view }: ExtensionSettingsModalProps) {
  const dialogRef = useRef<HTMLDialogElement>(null);
  useLayoutEffect(() => {
    const dialog = dialogRef.current!;
    if (!open) return;
    const isOpenedByMouse = isUsingMouse();
    const close = showModal(dialog);
    dialog.querySelector<HTMLElement>('[aria-current="page"]')?.focus();
    return () => {
      const isByMouse = isOpenedByMouse || isUsingMouse();
      expectStrayEnter();
      close();
      // The next key isn't meant for a button that was pressed before all this.
      const { activeElement } = document;
      // Without a place to go back to, it is still in here. Taken from there, it would be passed on to such a button.
      const isBack = activeElement instanceof HTMLElement && !dialog.contains(activeElement);
      if (isByMouse && isBack && isOnlyPressed(activeElement)) activeElement.blur();
    };
  }, [open]);

  return (
    <dialog
      ref={dialogRef}
      className="modal-backdrop settings-backdrop"
      aria-label="Settings"
      hidden={!open}
      // After a press on plain text nothing in it has the focus, and it hears no key.
      closedby="none"
      onKeyDown={keepOpen}
      // Older browsers close it all the same. Unless we know, it could never be opened again.
      onClose={({ currentTarget, target }) => {
        if (open && target === currentTarget && !currentTarget.open) onClose();
      }}
      onPointerDown={event => event.stopPropagation()}
      onMouseDown={event => {
        if (event.target === event.currentTarget && event.button === 0) onClose();
      }}
      onClick={event => event.stopPropagation()}
    >
      <div className="settings-modal">
        <header className="settings-title-bar">
          <h1>Settings</h1>
          <IconButton name="Close" onClick={onClose}>
            <Icon of={X} />
          </IconButton>
        </header>
        <PanelErrorBoundary label="Settings" content={String(open)}>
          <SettingsView open={open} {...view} />
        </PanelErrorBoundary>
      </div>
    </dialog>
  );
}

/** The browser marks what has got the focus by a key. */
const isUsingMouse = () => !document.activeElement?.matches(':focus-visible');

/** Escape is pressed to leave a field or a menu; it must not take the whole screen away. */
function keepOpen(event: KeyboardEvent) {
  event.stopPropagation();
  if (event.key === 'Escape') event.preventDefault();
}
