import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test, vi } from 'vitest';
import { RichText } from './RichText.tsx';

test('code in a sentence keeps its tabs, and shows signs that would turn it around', () => {
  const html = renderToStaticMarkup(<RichText text={'Write `a\tb` and `c\u202Ed`.'} fileList={[]} />);
  expect(html.match(/(?<=<code>).*?(?=<\/code>)/g)).toEqual([
    'a\tb',
    'c<span class="revealed-mark">U+202E</span>d',
  ]);
});

test('small blocks of code that together need many fonts get them in turn', () => {
  vi.stubGlobal('trustedTypes', { createPolicy: (_: string, rules: object) => rules });
  const blocks = Array.from({ length: 30 }, (_, block) => {
    const letters = Array.from({ length: 20 }, (_, index) =>
      String.fromCodePoint(0x1200 + block * 20 + index, 0xac00 + index),
    );
    return `\`\`\`\n${letters.join('')}\n\`\`\``;
  });
  const codeIn = (text: string) =>
    renderToStaticMarkup(<RichText text={text} fileList={[]} />).match(/<code><span class="in-turn"/g)
      ?.length ?? 0;
  expect([codeIn(blocks.join('\n')), codeIn(blocks[0]!)]).toEqual([30, 0]);
});
