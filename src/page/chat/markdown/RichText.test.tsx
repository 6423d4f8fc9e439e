import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { RichText } from './RichText.tsx';

test('code in a sentence keeps its tabs, and shows signs that would turn it around', () => {
  const html = renderToStaticMarkup(<RichText text={'Write `a\tb` and `c\u202Ed`.'} fileList={[]} />);
  expect(html.match(/(?<=<code>).*?(?=<\/code>)/g)).toEqual([
    'a\tb',
    'c<span class="revealed-mark">U+202E</span>d',
  ]);
});
