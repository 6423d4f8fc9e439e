import type { ComponentProps, ReactNode } from 'react';
import './Button.css';

export function Button({ primary, ...props }: ComponentProps<'button'> & { primary?: boolean }) {
  return <button type="button" {...props} className="button" data-primary={primary || undefined} />;
}

/** A button that shows only an icon; its name is its tooltip too. */
export function IconButton({
  name,
  children,
  ...props
}: ComponentProps<'button'> & { name: string; children: ReactNode }) {
  return (
    <button type="button" {...props} className="icon-button" aria-label={name} title={name}>
      {children}
    </button>
  );
}
