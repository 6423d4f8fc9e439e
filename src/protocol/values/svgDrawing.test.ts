/*
 * Pins down which drawings isSoonDrawn refuses and which it lets through. Small builders nest or
 * repeat tags as text, two tables feed the results to it, and a last test bounds the time it takes
 * on long input. Nothing is rendered: the verdict comes from the text alone.
 */
import { expect, test } from 'vitest';
import { processorTime } from '../../../testing/processorTime.ts';
import { isSoonDrawn } from './svgDrawing.ts';

const svg = (content: string) => `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9">${content}</svg>`;
/**
 * The index starts at 0 and the pieces are joined without a separator.
 */
const times = (count: number, part: (index: number) => string) =>
  Array.from({ length: count }, (_, index) => part(index)).join('');
/** Drawn ten billion times. */
const bomb = (reference: (id: number) => string) =>
  svg(
    `<rect id="p0"/>${times(10, level => `<g id="p${level + 1}">${times(10, () => reference(level))}</g>`)}`,
  );
/**
 * Each path has twelve points, ten of them between its ends, where marker-mid draws; so each level
 * multiplies by ten. The count multiplies by the length of the path's tag instead, which is more
 * than its points.
 */
const markers = () =>
  svg(
    times(
      10,
      id => `<marker id="p${id + 1}"><path marker-mid="url(#p${id})" d="M0 0${'h1'.repeat(11)}"/></marker>`,
    ),
  );
/**
 * The mask is named once, on the group, so it counts once; the twenty fills lead to a gradient,
 * which adds nothing.
 */
const shaded = (id: number) =>
  `<linearGradient id="g${id}"/><mask id="m${id}"><path fill="#fff"/></mask>` +
  `<g mask="url(#m${id})">${times(20, () => `<path fill="url(#g${id})"/>`)}</g>`;
const use = (id: number) => `<use href="#p${id}"/>`;

// Some cases exceed the limit, others are refused because they can't be judged. Nine feMorphology
// count 6,300,000 against 2,000,000 plus the text's length, and 200 blurs of 16,000 count
// 3,200,000. The UTF-16 case leaves a NUL behind each letter, which is refused before any parsing.
test.each([
  ['parts within parts', bomb(use)],
  ['masks within masks', bomb(id => `<rect mask="url( '#p${id}' )"/>`)],
  ['escapes in names', bomb(id => `<use href="#${['p', '&#112;', '&#x70;', '%70'][id % 4]}${id}"/>`)],
  ['escapes in styles', bomb(id => `<rect style="mask:u\\72l(#\\70 ${id})"/>`)],
  ['parts that pose as gradients', bomb(use) + times(11, id => `<linearGradient id="p${id}"/>`)],
  ['entities', `<!DOCTYPE svg [<!ENTITY a "&#60;g/>">]>${svg('&a;')}`],
  ['a picture in the picture', svg(`<image href="data:image/\nsvg+xml;base64,${btoa(bomb(use))}"/>`)],
  ['markers at each point', markers()],
  ['names that end at another character', bomb(id => `<use href="#p${id}"/>`).replace(/p(\d)/g, 'p;$1')],
  [
    'classes',
    svg(`<style>${times(10, id => `.c${id}{mask:url(#p${id})}`)}</style>`) +
      bomb(id => `<a class="c${id}"/>`),
  ],
  [
    'variables',
    svg(
      `<g style="${times(10, id => `--m${id}:url(#p${id});`)}">${bomb(id => `<a style="mask:var(--m${id})"/>`)}</g>`,
    ),
  ],
  [
    'names that the type of the document gives',
    '<!DOCTYPE svg [<!ATTLIST g id CDATA "p">]>' + svg('<g/>' + times(20, () => '<use href="#p"/>')),
  ],
  [
    'effects in a row',
    svg(`<filter id="f">${'<feMorphology radius="200"/>'.repeat(9)}</filter><g filter="url(#f)"/>`),
  ],
  ['effects in a style', svg(`<g style="${'filter:b\\6cur(9px);'.repeat(200)}"/>`)],
  ['effects of a class', svg('<style>g{filter:blur(9px)}</style>' + '<g/>'.repeat(200))],
  [
    'an effect drawn many times',
    svg(`<filter id="f"><feGaussianBlur/></filter>${'<path filter="url(#f)"/>'.repeat(200)}`),
  ],
  ['letters of two bytes', Buffer.from(bomb(use), 'utf16le').toString()],
])('a drawing that could keep the window busy for good is refused: %s', (_, text) => {
  expect(isSoonDrawn(text)).toBe(false);
});

// The shadows come close to the limit: 100 filters of 19,000 make 1,900,000, so raising the cost
// of an effect can break this case.
test.each([
  ['gradients and masks', svg(times(12, shaded))],
  [
    'shadows',
    svg(
      times(
        100,
        id =>
          `<filter id="f${id}"><feOffset/><feGaussianBlur/><feColorMatrix/><feBlend/></filter><g filter="url(#f${id})"/>`,
      ),
    ),
  ],
  ['many dots', svg(`<path id="dot"/>${times(100, () => '<use href="#dot"/>')}`)],
  [
    'the letters of a chart',
    svg(times(60, id => `<path id="letter-${id}"/>`) + times(600, id => `<use href="#letter-${id % 60}"/>`)),
  ],
  [
    'classes and short names of addresses',
    `<!DOCTYPE svg [<!ENTITY svg "http://www.w3.org/2000/svg">]><svg xmlns="&svg;"><style>.a{clip-path:url(#clip)}</style>
    <clipPath id="clip"><path/></clipPath>${times(50, () => '<path class="a"/>')}</svg>`,
  ],
])('a drawing may use its parts many times: %s', (_, text) => {
  expect(isSoonDrawn(text)).toBe(true);
});

test('even a long text is judged at once', () => {
  // With a million blanks, a pattern that backtracks quadratically would need about a trillion
  // steps.
  const spaces = ' '.repeat(1_000_000);
  const start = processorTime();
  for (const text of [`<!doctype${spaces}<`, `<a id=""><style>${spaces}</style>`, `<a id="b" ${spaces}`]) {
    isSoonDrawn(text);
  }
  // The limit holds for the three texts together; their verdicts don't matter here.
  expect(processorTime() - start).toBeLessThan(2000);
});
