/**
 * Draws the logo in two forms that share one ring: white on a rounded square here, and without the
 * square in LogoMark. Each sets the colours on a group around the ring, which inherits them.
 */
export function Logo() {
  return (
    <svg className="logo" role="img" aria-label="Orvanteel" viewBox="0 0 48 48" width="48" height="48">
      <rect width="48" height="48" rx="12" fill="var(--accent-fill)" />
      <g stroke="#fff" fill="#fff">
        <Ring />
      </g>
    </svg>
  );
}

/** The logo without its ground, in the colour of the text. */
export function LogoMark({ size }: { size: number }) {
  // Ring and stroke reach from 10 to 38 on both axes, so this cut from 8 to 40 leaves a margin of
  // 2.
  return (
    <svg role="img" aria-label="Orvanteel" viewBox="8 8 32 32" width={size} height={size}>
      <g stroke="currentColor" fill="currentColor">
        <Ring />
      </g>
    </svg>
  );
}

function Ring() {
  // The arc leaves the upper right quarter open for the dot. Each shape switches off the inherited
  // paint that it must not have: the arc its fill, the dot its stroke.
  return (
    <>
      <path d="M24 12a12 12 0 1 0 12 12" fill="none" strokeWidth="4" strokeLinecap="round" />
      <circle cx="33" cy="15" r="3" stroke="none" />
    </>
  );
}
