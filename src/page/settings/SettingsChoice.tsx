import { useId } from 'react';
import './SettingsChoice.css';

interface SettingsChoiceProps<Value extends string> {
  label: string;
  options: readonly { value: Value; label: string }[];
  value: Value;
  /** Also told of a choice that is shown already: the user may want to be sure of it. */
  onChange: (value: Value) => void;
}

/** One of a few, all of them in view. */
export function SettingsChoice<Value extends string>(props: SettingsChoiceProps<Value>) {
  const name = useId();
  return (
    <div className="settings-choice" role="radiogroup" aria-label={props.label}>
      {props.options.map(({ value, label }) => (
        <label key={value}>
          <input
            type="radio"
            name={name}
            checked={value === props.value}
            onChange={() => props.onChange(value)}
            onClick={() => value === props.value && props.onChange(value)}
          />
          {label}
        </label>
      ))}
    </div>
  );
}
