import { isEditable } from '../../keyboard/textFields.ts';
import { unfolded } from './selectedText.ts';

/** These say what a text is, also when only a part of it is selected. */
const KINDS = 'a, b, strong, i, em, del, code, pre';
/** These only hold more than one of something. */
const LISTS = 'ul, ol, table';
const TABLE_PARTS = 'thead, tbody, tr';
const MARK = 'data-copied';
const KEPT_ATTRIBUTES = ['href', 'src', 'alt', 'start', 'colspan', 'rowspan', 'dir'];

/**
 * From now on all that is copied from the page keeps its structure, and leaves the theme behind: the browser would bring
 * pale letters, or a dark box, into a mail. Fields and editors see to their own text.
 */
export function copyWithoutTheme() {
  document.addEventListener('copy', event => {
    const selection = getSelection();
    if (event.defaultPrevented || !event.clipboardData || isEditable(event.target)) return;
    if (!selection || selection.isCollapsed) return;
    const [text, html] = unfolded(selection, () => [selection.toString(), structureOf(selection)] as const);
    // The browser leaves the clipboard as it is then, or copies a picture.
    if (!text) return;
    event.preventDefault();
    event.clipboardData.setData('text/plain', text);
    event.clipboardData.setData('text/html', html);
  });
}

function structureOf(selection: Selection): string {
  const range = selection.getRangeAt(0);
  const common = range.commonAncestorContainer;
  const around = common instanceof Element ? common : common.parentElement!;
  const marks = [around, ...around.querySelectorAll('*')]
    .filter(element => range.intersectsNode(element))
    .map(element => [element, markOf(element)] as const);
  for (const [element, mark] of marks) if (mark) element.setAttribute(MARK, mark);
  let content: Node = range.cloneContents();
  const holder = document.createElement('div');
  holder.setAttribute(MARK, markOf(around));

  const isInTable = around.matches(TABLE_PARTS);
  for (let each: Element | null = around; each; each = each.parentElement) {
    const holdsSeveral =
      each === around
        ? each.matches(`${LISTS}, ${TABLE_PARTS}`)
        : isInTable && each.matches(`table, ${TABLE_PARTS}`);
    // In a document that runs from left to right, the words of a line would change places.
    const isWholeFromRight =
      each.matches('[dir="rtl"]:is(p, h1, h2, h3, h4, h5, h6)') &&
      each.textContent.trim() === range.toString().trim();
    if (!holdsSeveral && !isWholeFromRight && !each.matches(KINDS)) continue;
    const outer = each.cloneNode() as Element;
    outer.append(content);
    content = outer;
  }
  for (const [element] of marks) element.removeAttribute(MARK);
  holder.append(content);
  for (const element of holder.querySelectorAll(`[${MARK}="nothing"], svg`)) element.remove();
  for (const element of [holder, ...holder.querySelectorAll('*')])
    if (element.matches(`[${MARK}="lines"]:not(pre, pre *)`)) keepLines(element);
  // Lines of a changed file stand each in a block of its own, which would be pasted with gaps between them.
  for (const line of holder.querySelectorAll('pre + pre')) {
    line.previousElementSibling!.append('\n', ...line.childNodes);
    line.remove();
  }
  dropEmptyEdge(holder, 'firstChild');
  dropEmptyEdge(holder, 'lastChild');
  for (const element of holder.querySelectorAll('*')) {
    for (const { name } of [...element.attributes])
      if (!KEPT_ATTRIBUTES.includes(name)) element.removeAttribute(name);
    // Other programs would draw a button, or nothing.
    if (element.matches('button, span')) element.replaceWith(...element.childNodes);
  }
  return holder.innerHTML;
}

/** What only the element's style says, which the copy no longer has: that it can't be selected, or keeps its lines. */
function markOf(element: Element) {
  const { userSelect, display, whiteSpaceCollapse } = getComputedStyle(element);
  if (userSelect === 'none' || display === 'none') return 'nothing';
  return whiteSpaceCollapse === 'collapse' ? '' : 'lines';
}

/** Other programs take line breaks and several spaces for a single one. */
function keepLines(element: Element) {
  for (const text of [...element.childNodes]) {
    if (!(text instanceof Text)) continue;
    const lines = text.data
      .replaceAll('\t', '    ')
      .replace(/^ | (?= )/gm, '\u00a0')
      .split('\n');
    text.replaceWith(...lines.flatMap((line, at) => (at ? [document.createElement('br'), line] : [line])));
  }
}

/** A whole paragraph is selected up to the beginning of the next one, which would be pasted as an empty one. */
function dropEmptyEdge(holder: Element, edge: 'firstChild' | 'lastChild') {
  let node: Node = holder;
  while (node[edge]) node = node[edge];
  // In code a space counts.
  const blank = node.parentElement?.closest('pre') ? /^$/ : /^[ \n]*$/;
  while (node !== holder && !node.hasChildNodes() && blank.test(node.textContent!)) {
    const parent = node.parentNode!;
    const isCellOfSeveral = node instanceof HTMLTableCellElement && parent.childNodes.length > 1;
    if (isCellOfSeveral || (node instanceof Element && node.matches('img, br, hr'))) return;
    parent.removeChild(node);
    node = parent;
  }
}
