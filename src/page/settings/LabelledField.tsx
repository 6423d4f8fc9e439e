import { useId, type ComponentProps } from 'react';
import { TextField } from '../kit/TextField.tsx';
import './LabelledField.css';

interface LabelledFieldProps extends ComponentProps<typeof TextField> {
  label: string;
}

/** A line to be filled in, with its name above. */
export function LabelledField({ label, ...props }: LabelledFieldProps) {
  const id = useId();
  return (
    <div className="labelled-field">
      <label htmlFor={id}>{label}</label>
      <TextField {...props} id={id} />
    </div>
  );
}
