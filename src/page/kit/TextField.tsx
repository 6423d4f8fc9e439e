import type { ComponentProps, ReactNode } from 'react';
import { classNames } from './classNames.ts';
import './TextField.css';

interface TextFieldProps extends ComponentProps<'input'> {
  icon?: ReactNode;
  /** Stands at the end of the field, such as a button that clears it. */
  action?: ReactNode;
}

/** One line of text. */
export function TextField({ icon, action, className, ...props }: TextFieldProps) {
  return (
    <div className={classNames('text-field', className)}>
      {icon}
      <input type="text" autoComplete="off" spellCheck={false} {...props} />
      {action}
    </div>
  );
}
