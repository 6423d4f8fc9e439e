import type { ComponentProps, ReactNode } from 'react';
import { classNames } from '../react/classNames.ts';
import './PanelNote.css';

interface PanelNoteProps extends Omit<ComponentProps<'div'>, 'title'> {
  icon?: ReactNode;
  title?: string;
}

/** Says in the middle of a panel why there is nothing else to see. */
export function PanelNote({ icon, title, className, children, ...props }: PanelNoteProps) {
  return (
    <div {...props} className={classNames('panel-note', className)}>
      {icon}
      {title && <h2>{title}</h2>}
      {children}
    </div>
  );
}
