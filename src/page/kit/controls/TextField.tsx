import type { ComponentProps, ReactNode } from 'react';
import { classNames } from '../react/classNames.ts';
import './TextField.css';

interface TextFieldProps extends ComponentProps<'input'> {
  icon?: ReactNode;
  /** Stands at the end of the field, such as a button that clears it. */
  action?: ReactNode;
}

/** One line of text. A press on its icon or its edge is one on the field. */
export function TextField({ icon, action, className, ...props }: TextFieldProps) {
  return (
    <label
      className={classNames('text-field', className)}
      onMouseDown={event => {
        // The field has the focus already, or gets it by the click.
        if (!(event.target as Element).closest('input, button')) event.preventDefault();
      }}
    >
      {icon}
      <input type="text" autoComplete="off" spellCheck={false} {...props} />
      {action}
    </label>
  );
}
