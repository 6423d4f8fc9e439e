import type { Nodes } from 'hast';

type Direction = 'ltr' | 'rtl';

const blocks = new Set([
  'p',
  'h1',
  'h2',
  'h3',
  'h4',
  'h5',
  'h6',
  'ul',
  'ol',
  'blockquote',
  'table',
  'th',
  'td',
]);
const rightToLeft =
  /[\p{Script=Arabic}\p{Script=Hebrew}\p{Script=Syriac}\p{Script=Thaana}\p{Script=Nko}\p{Script=Adlam}]/u;

/** Lets each block run as its first words do. The browser's own way would also go by names of files and by code. */
export function setDirections(node: Nodes, around: Direction = 'ltr') {
  let direction = around;
  if (node.type === 'element' && blocks.has(node.tagName)) {
    direction = directionOf(node) ?? around;
    if (direction !== around) node.properties.dir = direction;
  }
  if ('children' in node) for (const child of node.children) setDirections(child, direction);
}

/** That of the first letter which isn't part of code. */
export function directionOf(node: Nodes): Direction | undefined {
  if (node.type === 'text') {
    const letter = /\p{L}/u.exec(node.value);
    return letter ? (rightToLeft.test(letter[0]) ? 'rtl' : 'ltr') : undefined;
  }
  if (!('children' in node) || (node.type === 'element' && node.tagName === 'code')) return undefined;
  for (const child of node.children) {
    const direction = directionOf(child);
    if (direction) return direction;
  }
  return undefined;
}
