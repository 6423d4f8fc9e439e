import './Spinner.css';

/** Something is going on. With a label it says so to assistive technology too. */
export function Spinner({ label }: { label?: string }) {
  return (
    <span className="spinner" role={label ? 'img' : undefined} aria-label={label} aria-hidden={!label} />
  );
}
