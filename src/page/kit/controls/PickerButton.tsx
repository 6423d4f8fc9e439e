import type { ComponentProps } from 'react';
import { ChevronDown } from 'lucide-react';
import { classNames } from '../react/classNames.ts';
import { Icon } from './Icon.tsx';
import './PickerButton.css';

/** Shows what is chosen, and opens what there is to choose from. Its text, in a "picker-label", is cut where room is
 *  short. */
export function PickerButton({ className, children, ...props }: ComponentProps<'button'>) {
  return (
    <button type="button" aria-haspopup="menu" {...props} className={classNames('picker', className)}>
      {children}
      <Icon of={ChevronDown} size={14} />
    </button>
  );
}
