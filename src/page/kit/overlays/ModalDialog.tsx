import { useLayoutEffect, useRef, type ComponentProps, type ReactNode } from 'react';
import { createPortal } from 'react-dom';
import { expectStrayEnter } from '../../keyboard/strayEnter.ts';
import { classNames } from '../react/classNames.ts';
import { RevealedName } from '../text/RevealedName.tsx';
import { showModal } from './showModal.ts';
import './ModalDialog.css';

interface ModalDialogProps extends Omit<ComponentProps<'dialog'>, 'open' | 'onCancel' | 'title'> {
  title: string;
  icon?: ReactNode;
  /** Escape, or a press beside it. */
  onCancel: () => void;
  /** A press beside it does nothing. */
  staysOnPress?: boolean;
  children: ReactNode;
}

/** Holds the keyboard while it is shown, and gives the focus back afterwards. The element covers the whole window; what
 *  is seen of it is the panel in the middle. Whatever has `data-autofocus` gets the focus first. */
export function ModalDialog({
  title,
  icon,
  onCancel,
  staysOnPress,
  className,
  children,
  ...props
}: ModalDialogProps) {
  const dialogRef = useRef<HTMLDialogElement>(null);

  useLayoutEffect(() => {
    const dialog = dialogRef.current!;
    const listItem = document.activeElement?.closest('li');
    const neighbour = listItem?.nextElementSibling ?? listItem?.previousElementSibling;
    const close = showModal(dialog);
    dialog.querySelector<HTMLElement>('[data-autofocus]')?.focus();
    return () => {
      expectStrayEnter();
      // What it asked about may be gone from its list; whoever works by keyboard goes on with the next.
      if (!close()) neighbour?.querySelector('button')?.focus();
    };
  }, []);

  return createPortal(
    <dialog
      aria-label={title}
      {...props}
      ref={dialogRef}
      className={classNames('modal-backdrop', className)}
      onKeyDown={event => {
        event.stopPropagation();
        if (event.key !== 'Escape') return;
        // The browser would close it by itself; its owner takes it away, or doesn't.
        event.preventDefault();
        onCancel();
      }}
      // Escape too, while nothing in it has the focus. A file field's own event of that name comes by here as well.
      onCancel={event => {
        if (event.target !== event.currentTarget) return;
        event.preventDefault();
        onCancel();
      }}
      onPointerDown={event => event.stopPropagation()}
      onMouseDown={event => {
        if (event.target === event.currentTarget && event.button === 0 && !staysOnPress) onCancel();
      }}
      onClick={event => event.stopPropagation()}
    >
      <div className="modal-panel">
        <h2>
          {icon}
          <span>
            <RevealedName name={title} />
          </span>
        </h2>
        {children}
      </div>
    </dialog>,
    document.body,
  );
}

/** The row of buttons at a dialog's end. */
export function ModalActions({ children }: { children: ReactNode }) {
  return <div className="modal-actions">{children}</div>;
}
