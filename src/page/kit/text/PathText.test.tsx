/*
 * Renders paths to static markup and compares the runs of text between its tags with the parts
 * expected.
 */
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { PathText } from './PathText.tsx';

test.each([
  ['src/kit/short.ts', ['src/kit/', 'short.ts']],
  ['src/a-name-that-goes-on.test.ts', ['src/', 'a-name-that-goes-on.', 'test.ts']],
  // The accent is a character of its own.
  ['compte-rendu-du-the\u0301atre.md', ['compte-rendu-du-th', 'e\u0301atre.md']],
  ['كتاب المشروع النهائي الكبير.txt', ['كتاب المشروع النهائي الكبير.txt']],
])('only between letters, and never out of their order, %s is taken apart', (path, parts) => {
  const html = renderToStaticMarkup(<PathText path={path} />);
  // A run begins right behind a tag, so a name left whole, like the Arabic one, gives a single
  // match.
  expect(html.match(/(?<=>)[^<>]+/g)).toEqual(parts);
});
