import { expect, test } from 'vitest';
import { elementCaptureRect, screenshotFileName } from './pageScreenshot.ts';

const page = { width: 800, height: 600 };

test.each([
  ['in the middle', [100.5, 100, 50, 20], [68, 68, 114, 84]],
  ['in the corner', [0, 0, 50, 20], [0, 0, 82, 52]],
  ['wider than the page', [-10, 50, 2000, 20], [0, 18, 800, 84]],
  ['scrolled out of view', [100, 900, 50, 20], [68, 599, 114, 1]],
  ['without a box', [100, 100, 0, 20], undefined],
])('the picture of an element %s shows what is around it', (_, [x, y, width, height], expected) => {
  const rect = elementCaptureRect({ x: x!, y: y!, width: width!, height: height! }, page);
  expect(rect && [rect.x, rect.y, rect.width, rect.height]).toEqual(expected);
});

test.each([
  ['http://localhost:3000/a', 'localhost-screenshot.png'],
  ['http://[::1]/', '1-screenshot.png'],
  ['about:blank', 'browser-screenshot.png'],
  ['', 'browser-screenshot.png'],
])('a picture of %s is called %s', (url, name) => {
  expect(screenshotFileName(url)).toBe(name);
});
