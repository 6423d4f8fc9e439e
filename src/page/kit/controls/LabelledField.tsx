import { useId, type ComponentProps } from 'react';
import { TextField } from './TextField.tsx';
import './LabelledField.css';

interface LabelledFieldProps extends ComponentProps<typeof TextField> {
  label: string;
  /** Says below what belongs in it. */
  help?: string;
}

/** A line to be filled in, with its name above. */
export function LabelledField({ label, help, ...props }: LabelledFieldProps) {
  const id = useId();
  return (
    <div className="labelled-field">
      <label id={`${id}-label`} htmlFor={id}>
        {label}
      </label>
      <TextField
        {...props}
        id={id}
        // Not by what else stands in the field.
        aria-labelledby={`${id}-label`}
        aria-describedby={help && `${id}-help`}
      />
      {help && <p id={`${id}-help`}>{help}</p>}
    </div>
  );
}
