import './StatusDot.css';

export type DotStatus = 'running' | 'done' | 'failed' | 'stopped' | 'gone';

interface StatusDotProps {
  status: DotStatus;
  /** For assistive technology, unless the words beside it say the same. */
  label?: string;
}

/** It beats as long as something runs. */
export function StatusDot({ status, label }: StatusDotProps) {
  return (
    <span
      className={`status-dot is-${status}`}
      role={label ? 'img' : undefined}
      aria-label={label}
      aria-hidden={!label}
    />
  );
}
