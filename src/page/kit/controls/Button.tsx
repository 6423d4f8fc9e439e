import type { ComponentProps, ReactNode } from 'react';
import { classNames } from '../react/classNames.ts';
import { Spinner } from './Spinner.tsx';
import './Button.css';

interface ButtonProps extends ComponentProps<'button'> {
  /** The one thing to do next. */
  primary?: boolean;
  /** What it does can't be undone. */
  danger?: boolean;
  /** Its action is running: it keeps the focus and takes no further press. A text says what it does meanwhile;
   *  otherwise the button keeps its size too. */
  pending?: boolean | string;
}

export function Button({ primary, danger, pending, className, children, onClick, ...props }: ButtonProps) {
  return (
    <button
      type="button"
      {...props}
      className={classNames('button', className)}
      data-primary={primary || undefined}
      data-danger={danger || undefined}
      aria-disabled={Boolean(pending) || undefined}
      aria-busy={Boolean(pending) || undefined}
      data-says={typeof pending === 'string' || undefined}
      onClick={event => {
        if (pending) event.preventDefault();
        else onClick?.(event);
      }}
    >
      {typeof pending === 'string' ? pending : children}
      {pending && <Spinner />}
    </button>
  );
}

interface IconButtonProps extends Omit<ComponentProps<'button'>, 'title'> {
  /** What assistive technology calls it; its tooltip too, unless that says more. */
  name: string;
  tooltip?: string;
  /** Its action is running: the icon turns, and the button keeps the focus and takes no further press. */
  pending?: boolean;
  children: ReactNode;
}

/** A button that shows only an icon. */
export function IconButton({
  name,
  tooltip = name,
  pending,
  className,
  children,
  onClick,
  ...props
}: IconButtonProps) {
  return (
    <button
      type="button"
      {...props}
      className={classNames('icon-button', className)}
      aria-label={name}
      aria-disabled={pending || props['aria-disabled']}
      aria-busy={pending || undefined}
      title={tooltip}
      onClick={pending ? undefined : onClick}
    >
      {children}
    </button>
  );
}
