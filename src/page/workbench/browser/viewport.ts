import type { Size } from '../../kit/overlays/placement.ts';

interface ViewportPreset extends Size {
  id: string;
  label: string;
}

/** In CSS pixels. The first one stands for any size of the user's own. */
export const VIEWPORT_PRESETS: readonly ViewportPreset[] = [
  { id: 'responsive', label: 'Responsive', width: 390, height: 844 },
  { id: 'iphone-17', label: 'iPhone 17', width: 402, height: 874 },
  { id: 'pixel-10', label: 'Pixel 10', width: 412, height: 923 },
  { id: 'ipad-mini', label: 'iPad mini', width: 744, height: 1133 },
  { id: 'laptop', label: 'Laptop', width: 1366, height: 768 },
  { id: 'desktop', label: 'Desktop', width: 1920, height: 1080 },
];

export const OWN_SIZE = VIEWPORT_PRESETS[0]!.id;
export const SIZE_LIMITS = { width: [240, 2560], height: [320, 2560] } as const;
/** Around a page that is scaled to fit. */
const SPARE = 32;

/** What somebody typed as a size; undefined when it is no number. */
export function typedSize(text: string, side: keyof Size): number | undefined {
  const number = text.trim() === '' ? NaN : Math.round(Number(text));
  const [least, most] = SIZE_LIMITS[side];
  return Number.isFinite(number) ? Math.min(most, Math.max(least, number)) : undefined;
}

/** Makes a page of this size fit into the room there is; it is never enlarged. */
export function scaleToFit(page: Size, room: Size): number {
  const share = (side: keyof Size) => Math.max(1, room[side] - SPARE) / page[side];
  return Math.min(1, share('width'), share('height'));
}
