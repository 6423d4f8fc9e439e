import type { Size } from '../platform.ts';

/** As the browser tells it. */
export type Bounds = { left: number; top: number; width: number; height: number };

/** The same window, at least of this size, moved and cut so that it lies within the area. */
export function placeWithin(area: Bounds, window: Bounds, min: Size): Bounds {
  const [left, width] = fit(area.left, area.width, window.left, Math.max(window.width, min.width));
  const [top, height] = fit(area.top, area.height, window.top, Math.max(window.height, min.height));
  return { left, top, width, height };
}

/** Of several areas, the one with most of the window; the first one when it lies outside all of them. */
export function areaOf(areas: Bounds[], window: Bounds): Bounds | undefined {
  const shared = (area: Bounds) =>
    overlap(area.left, area.width, window.left, window.width) *
    overlap(area.top, area.height, window.top, window.height);
  return areas.toSorted((a, b) => shared(b) - shared(a))[0];
}

function fit(start: number, length: number, ownStart: number, ownLength: number): [number, number] {
  const fitted = Math.min(ownLength, length);
  return [Math.min(Math.max(ownStart, start), start + length - fitted), fitted];
}

function overlap(start: number, length: number, otherStart: number, otherLength: number) {
  return Math.max(0, Math.min(start + length, otherStart + otherLength) - Math.max(start, otherStart));
}
