/*
 * Checks that an SVG drawing inside a data address is decoded and judged however it is written,
 * while other addresses pass.
 */
import { expect, test } from 'vitest';
import { isSoonDrawnAt } from './isSoonDrawnAt.ts';

const svg = (content: string) => `<svg xmlns="http://www.w3.org/2000/svg" width="50%">${content}</svg>`;
/**
 * Each group uses the one before it ten times, starting from the `p0` that the test adds: `p1`
 * draws it 10 times, `p2` 100 times and `p10` 10,000,000,000 times, out of only 100 `use`
 * elements.
 */
const levels = Array.from(
  { length: 10 },
  (_, level) => `<g id="p${level + 1}">${`<use href="#p${level}"/>`.repeat(10)}</g>`,
);

test.each([
  ['base64', (text: string) => `data:image/svg+xml;base64,${btoa(text)}`],
  ['percent signs', (text: string) => `data:image/svg+xml;charset=utf-8,${encodeURIComponent(text)}`],
  ['hardly any', (text: string) => `data:image/svg+xml,${text.replaceAll('#', '%23')}`],
  [
    'capitals and line ends',
    (text: string) => ` da\nta:image/SVG+XML;\tbase64,${btoa(text).replace(/.{60}/g, '$&\n')}`,
  ],
  ['a place in the picture', (text: string) => `data:image/svg+xml;base64,${btoa(text)}#p1`],
])('a drawing in an address is judged, written with %s', (_, addressOf) => {
  expect(isSoonDrawnAt(addressOf(svg('<rect id="p0"/>')))).toBe(true);
  expect(isSoonDrawnAt(addressOf(svg(`<rect id="p0"/>${levels.join('')}`)))).toBe(false);
});

test('other pictures are shown as they are', () => {
  for (const address of [
    'data:image/png;base64,iVBORw0KGgo=',
    'blob:null/1',
    'https://example.com/a.svg',
    'a.png',
  ]) {
    // None of these is a data address of an SVG, so nothing is decoded, not even for the web
    // address ending in ".svg".
    expect(isSoonDrawnAt(address)).toBe(true);
  }
});
