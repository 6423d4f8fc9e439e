/*
 * Draws a Lucide picture that assistive technology skips and that never shrinks in a flex row.
 */
import type { LucideIcon } from 'lucide-react';

interface IconProps {
  of: LucideIcon;
  size?: number;
  filled?: boolean;
}

export function Icon({ of: Picture, size = 16, filled }: IconProps) {
  const fill = filled ? 'currentColor' : 'none';
  return <Picture size={size} strokeWidth={1.6} fill={fill} aria-hidden style={{ flex: 'none' }} />;
}
