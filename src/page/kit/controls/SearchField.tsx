/*
 * Wraps a text field whose text belongs to its owner: typing and the clear button both only report
 * through `onSearch`, and the field shows whatever `value` comes back. The clear button is there
 * only while there is text, ahead of the caller's own `action`.
 */
import type { ComponentProps } from 'react';
import { Search, X } from 'lucide-react';
import { IconButton } from './Button.tsx';
import { Icon } from './Icon.tsx';
import { TextField } from './TextField.tsx';

interface SearchFieldProps extends Omit<ComponentProps<typeof TextField>, 'onChange'> {
  value: string;
  onSearch(text: string): void;
}

/** Looks for something while the user types; a button empties it again. */
export function SearchField({ value, onSearch, action, ...props }: SearchFieldProps) {
  // The icon stands before the spread props, so a caller can replace it; `value` and `onChange`
  // can't be replaced.
  return (
    <TextField
      icon={<Icon of={Search} size={14} />}
      {...props}
      value={value}
      onChange={event => onSearch(event.target.value)}
      action={
        <>
          {value && (
            <IconButton
              name="Clear search"
              tooltip="Clear"
              onClick={event => {
                // The button goes, and the focus with it.
                event.currentTarget.closest('.text-field')!.querySelector('input')!.focus();
                onSearch('');
              }}
            >
              <Icon of={X} size={14} />
            </IconButton>
          )}
          {action}
        </>
      }
    />
  );
}
