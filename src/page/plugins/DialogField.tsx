import { useId, type ComponentProps } from 'react';
import { TextField } from '../kit/TextField.tsx';
import './DialogField.css';

interface DialogFieldProps extends ComponentProps<typeof TextField> {
  label: string;
  help: string;
}

/** A line to be filled in, with its name above and what belongs in it below. */
export function DialogField({ label, help, ...props }: DialogFieldProps) {
  const id = useId();
  return (
    <div className="dialog-field">
      <label htmlFor={id}>{label}</label>
      <TextField {...props} id={id} aria-describedby={`${id}-help`} />
      <p id={`${id}-help`}>{help}</p>
    </div>
  );
}
