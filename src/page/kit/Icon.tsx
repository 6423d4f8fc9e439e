/*
 * Draws a Lucide icon that assistive technology skips, so whatever holds it needs a name.
 */
import type { LucideIcon } from 'lucide-react';

export function Icon({ of: Picture, size = 16 }: { of: LucideIcon; size?: number }) {
  return <Picture size={size} strokeWidth={1.6} aria-hidden style={{ flex: 'none' }} />;
}
