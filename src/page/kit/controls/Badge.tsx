import './Badge.css';

/** A word that sets something apart from most others of its kind. */
export function Badge({ isWarning, children }: { isWarning?: boolean; children: string }) {
  return (
    <span className="badge" data-warning={isWarning || undefined}>
      {children}
    </span>
  );
}
