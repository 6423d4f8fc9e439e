import { isEditable } from './contextTarget.ts';
import { unfolded } from './selectedText.ts';

/** These say what a text is, also when only a part of it is selected. */
const KINDS = 'a, b, strong, i, em, del, code, pre';
/** These only hold more than one of something. */
const LISTS = 'ul, ol, table';
const TABLE_PARTS = 'thead, tbody, tr';
const KEPT_ATTRIBUTES = ['href', 'src', 'alt', 'start', 'colspan', 'rowspan'];

/**
 * From now on all that is copied from the page keeps its structure, and leaves the theme behind: the browser would bring
 * pale letters, or a dark box, into a mail. Fields and editors see to their own text.
 */
export function copyWithoutTheme() {
  document.addEventListener('copy', event => {
    const selection = getSelection();
    if (event.defaultPrevented || !event.clipboardData || isEditable(event.target)) return;
    if (!selection || selection.isCollapsed) return;
    event.preventDefault();
    const { clipboardData } = event;
    unfolded(selection, () => {
      clipboardData.setData('text/plain', selection.toString());
      clipboardData.setData('text/html', structureOf(selection));
    });
  });
}

function structureOf(selection: Selection): string {
  const range = selection.getRangeAt(0);
  const common = range.commonAncestorContainer;
  const around = common instanceof Element ? common : common.parentElement!;
  // What can't be selected, such as a button's words, shows only by its style, which the copy no longer has.
  const hidden = [...around.querySelectorAll('*')].filter(
    element => range.intersectsNode(element) && getComputedStyle(element).userSelect === 'none',
  );
  for (const element of hidden) element.toggleAttribute('data-not-copied', true);
  let content: Node = range.cloneContents();
  for (const element of hidden) element.removeAttribute('data-not-copied');

  const isInTable = around.matches(TABLE_PARTS);
  for (let each: Element | null = around; each; each = each.parentElement) {
    const holdsSeveral =
      each === around
        ? each.matches(`${LISTS}, ${TABLE_PARTS}`)
        : isInTable && each.matches(`table, ${TABLE_PARTS}`);
    if (!holdsSeveral && !each.matches(KINDS)) continue;
    const outer = each.cloneNode() as Element;
    outer.append(content);
    content = outer;
  }
  const holder = document.createElement('div');
  holder.append(content);
  for (const element of holder.querySelectorAll('[data-not-copied], svg')) element.remove();
  for (const element of holder.querySelectorAll('*')) {
    for (const { name } of [...element.attributes])
      if (!KEPT_ATTRIBUTES.includes(name)) element.removeAttribute(name);
    // Other programs would draw a button, or nothing.
    if (element.matches('button, span')) element.replaceWith(...element.childNodes);
  }
  return holder.innerHTML;
}
