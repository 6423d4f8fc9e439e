export function Logo() {
  return (
    <svg className="logo" role="img" aria-label="Orvanteel" viewBox="0 0 48 48" width="48" height="48">
      <rect width="48" height="48" rx="12" fill="var(--accent-fill)" />
      <path d="M24 12a12 12 0 1 0 12 12" fill="none" stroke="#fff" strokeWidth="4" strokeLinecap="round" />
      <circle cx="33" cy="15" r="3" fill="#fff" />
    </svg>
  );
}
