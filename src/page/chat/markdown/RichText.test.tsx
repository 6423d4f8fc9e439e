/*
 * Renders replies to static HTML, where no effects run, and looks for patterns in the markup: the
 * content of inline code, the spans for text drawn in turn, and the address of the first link.
 */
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
  // The stub returns the rules object as the policy, so its createHTML is the very function that
  // was passed in.
  vi.stubGlobal('trustedTypes', { createPolicy: (_: string, rules: object) => rules });
  const blocks = Array.from({ length: 30 }, (_, block) => {
    // The first letter differs across all blocks, from U+1200 to U+1457, while the second repeats
    // in each block.
    const letters = Array.from({ length: 20 }, (_, index) =>
      String.fromCodePoint(0x1200 + block * 20 + index, 0xac00 + index),
    );
    return `\`\`\`\n${letters.join('')}\n\`\`\``;
  });
  const codeIn = (text: string) =>
    renderToStaticMarkup(<RichText text={text} fileList={[]} />).match(/<code><span class="in-turn"/g)
      ?.length ?? 0;
  // One block alone stays at 0, so it is the sum that counts.
  expect([codeIn(blocks.join('\n')), codeIn(blocks[0]!)]).toEqual([30, 0]);
});

test.each([
  ['Write to crew@harbour.example.', 'mailto:crew@harbour.example'],
  ['Take react@18.2.0 or next@15.x.', undefined],
  ['~~https://a.b/c~~', 'https://a.b/c'],
  ['See _https://a.b/d_ there', 'https://a.b/d'],
  ['On http://[::1]:3000/x, now', 'http://[::1]:3000/x'],
  ['(https://a.b/e_(f))', 'https://a.b/e_(f)'],
])('the link in %j is %s', (text, address) => {
  const html = renderToStaticMarkup(<RichText text={text} fileList={[]} />);
  expect(/href="([^"]*)"/.exec(html)?.[1]).toBe(address);
});
