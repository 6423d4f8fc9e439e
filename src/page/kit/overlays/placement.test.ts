/*
 * Checks the placement functions as plain arithmetic on rectangles, without a DOM. The cases share
 * one window of 1000 by 700, and most of them push an element against an edge to see it held
 * inside or moved to the other side.
 */
import { expect, test } from 'vitest';
import { fitsOnlyAbove, placeMenu, placeQuoteButton, placeTooltip } from './placement.ts';

const window = { width: 1000, height: 700 };
const edges = (left: number, top: number, width: number, height: number) => ({
  left,
  top,
  right: left + width,
  bottom: top + height,
});

// In the corner, left is 1000 - 232 - 8 = 760 and top 700 - 260 - 8 = 432.
test.each([
  ['at the pointer', { x: 100, y: 50 }, 232, { left: 100, top: 50 }],
  ['in the bottom right corner', { x: 1000, y: 700 }, 232, { left: 760, top: 432 }],
  ['wider than the window', { x: 500, y: 50 }, 1200, { left: 8, top: 50 }],
])('a menu %s stays in the window', (_, point, width, place) => {
  // Compares left and top only; `maxHeight` is left unchecked here.
  expect(placeMenu(point, { width, height: 260 }, window)).toMatchObject(place);
});

test('a menu above its button stands on it, however long it is', () => {
  const place = placeMenu({ x: 4, y: 690 }, { width: 200, height: 206 }, window, 650);
  // `bottom` counts from the window's lower edge: 700 - 650 + 6 = 56. The height left is 650 - 6 -
  // 8 = 636.
  expect(place).toEqual({ left: 8, bottom: 56, maxHeight: 636 });
});

// In the last case 600 fits neither the 372 below nor the 300 above, so the larger side wins.
test.each([
  ['below where there is room', 100, 400, false],
  ['above where there is too little', 500, 400, true],
  ['below where there is too little on both sides, but more than above', 300, 600, false],
])("a button's menu stands %s", (_, top, height, isAbove) => {
  expect(fitsOnlyAbove(edges(400, top, 40, 28), height, window)).toBe(isAbove);
});

// Centred on 420, a width of 100 starts at 370.
test.each([
  ['below its element', edges(400, 100, 40, 28), { left: 370, top: 136 }],
  ['above it at the end of the window', edges(400, 650, 40, 28), { left: 370, top: 618 }],
  ['inside at the right', edges(980, 100, 20, 28), { left: 892, top: 136 }],
])('a tooltip appears %s', (_, anchor, place) => {
  expect(placeTooltip(anchor, { width: 100, height: 24 }, window)).toEqual(place);
});

test.each([
  ['above the selection', edges(300, 200, 100, 20), { centre: 350, top: 162 }],
  ['below one at the top', edges(0, 20, 60, 20), { centre: 74, top: 48 }],
  ['inside below one that fills the window', edges(0, 10, 1000, 680), { centre: 500, top: 662 }],
])('the quote button stands %s', (_, selection, place) => {
  expect(placeQuoteButton(selection, window)).toEqual(place);
});
