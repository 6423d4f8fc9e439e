import './Switch.css';

interface SwitchProps {
  /** What it turns on and off, for assistive technology. */
  label: string;
  checked: boolean;
  disabled?: boolean;
  tooltip?: string;
  onChange: (checked: boolean) => void;
}

/** Turns something on and off at once. */
export function Switch({ label, checked, disabled, tooltip, onChange }: SwitchProps) {
  return (
    <button
      type="button"
      role="switch"
      className="switch"
      aria-label={label}
      title={tooltip}
      aria-checked={checked}
      disabled={disabled}
      onClick={() => onChange(!checked)}
    />
  );
}
