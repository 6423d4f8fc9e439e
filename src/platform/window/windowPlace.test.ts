/*
 * Runs a table of windows through the choice of a screen and then the placement on it, and
 * compares the resulting bounds.
 */
import { expect, test } from 'vitest';
import { areaOf, placeWithin, type Bounds } from './windowPlace.ts';

const bounds = (left: number, top: number, width: number, height: number): Bounds => ({
  left,
  top,
  width,
  height,
});
const laptop = bounds(0, 28, 1366, 692);
/**
 * Begins at 1366, where the laptop ends, so the two never overlap.
 */
const desktop = bounds(1366, 0, 1920, 1040);

// Third case: left becomes 1366 + 1920 - 1440 = 1846. Last case: the screen's height of 692 wins
// over the minimum of 720.
test.each<[what: string, window: Bounds, placed: Bounds]>([
  ['fits: it stays', bounds(1400, 50, 1440, 940), bounds(1400, 50, 1440, 940)],
  ['is larger than the screen: it fills it', bounds(10, 10, 1440, 940), laptop],
  ['leaves the screen at its end: it moves', bounds(2000, 500, 1440, 940), bounds(1846, 100, 1440, 940)],
  [
    'is too small: it grows, upwards where there is no room',
    bounds(1400, 900, 300, 100),
    bounds(1400, 320, 480, 720),
  ],
  ['lies outside every screen: it comes to the first', bounds(-3000, 0, 500, 720), bounds(0, 28, 500, 692)],
])('a window that %s', (_what, window, placed) => {
  // Undefined only for an empty list, hence the `!`.
  const area = areaOf([laptop, desktop], window)!;
  expect(placeWithin(area, window, { width: 480, height: 720 })).toEqual(placed);
});
