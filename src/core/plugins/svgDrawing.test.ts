/*
 * Builds small SVG texts and checks that imageUrl refuses those whose nested references multiply
 * beyond bounds, however they are disguised, yet accepts plain reuse.
 */
import { expect, test } from 'vitest';
import { imageUrl } from './imageUrl.ts';

const svg = (content: string) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9">${content}</svg>`;
const times = (count: number, part: (index: number) => string) =>
  Array.from({ length: count }, (_, index) => part(index)).join('');
/** Drawn ten billion times. */
const bomb = (reference: (id: number) => string) =>
  svg(
    `<rect id="p0"/>${times(10, level => `<g id="p${level + 1}">${times(10, () => reference(level))}</g>`)}`,
  );
const use = (id: number) => `<use href="#p${id}"/>`;

// Posing as a gradient fails because each name is then defined twice but only once as a gradient,
// so the counts differ and its ten uses still multiply.
test.each([
  ['parts within parts', bomb(use)],
  ['masks within masks', bomb(id => `<rect mask="url( '#p${id}' )"/>`)],
  ['escapes in names', bomb(id => `<use href="#${['p', '&#112;', '&#x70;', '%70'][id % 4]}${id}"/>`)],
  ['escapes in styles', bomb(id => `<rect style="mask:u\\72l(#\\70 ${id})"/>`)],
  ['parts that pose as gradients', bomb(use) + times(11, id => `<linearGradient id="p${id}"/>`)],
  ['entities', `<!DOCTYPE svg [<!ENTITY a "x">]>${svg('&a;')}`],
  ['a picture in the picture', svg(`<image href="data:image/\nsvg+xml;base64,${btoa(bomb(use))}"/>`)],
])('an icon that could keep the window busy for good is none: %s', (_, text) => {
  expect(imageUrl(Buffer.from(text))).toBeUndefined();
});

test('an icon may use its parts many times', () => {
  // Gradients are exempt: counted, their 20 uses in each of 12 pictures would multiply to 20^12.
  // Each mask is used once, a factor of 1.
  const picture = (id: number) =>
    `<linearGradient id="g${id}"/><mask id="m${id}"><path fill="#fff"/></mask>` +
    `<g mask="url(#m${id})">${times(20, () => `<path fill="url(#g${id})"/>`)}</g>`;
  // About 1,900 characters times 100 uses make some 190,000, below the limit of 2,000,000.
  const dots = `<path id="dot"/>${times(100, () => '<use href="#dot"/>')}`;
  expect(imageUrl(Buffer.from(svg(times(12, picture))))).toMatch(/^data:image\/svg/);
  expect(imageUrl(Buffer.from(svg(dots)))).toMatch(/^data:image\/svg/);
});
