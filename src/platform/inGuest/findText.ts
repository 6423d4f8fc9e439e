import type { FoundInFrame } from '../line/guestMessage.ts';

const ALL = 'orvanteel-found';
const CURRENT = 'orvanteel-found-current';
/** Marking more would make the page slow, and nobody steps through them. */
const MOST_MATCHES = 10_000;

/** The main process calls these in each frame, by the names on the global object of this world. */
export interface Finder {
  search(text: string): FoundInFrame;
  /** Marks one of the matches as the current one and brings it into view; -1 for none. */
  show(index: number): void;
  clear(): void;
}

/** Finds text that may run through several elements, and marks it without touching the document. */
export function installFinder() {
  let matches: StaticRange[] = [];
  let sheet: CSSStyleSheet | null = null;

  const finder: Finder = {
    search(text) {
      matches = text ? findIn(document, text) : [];
      CSS.highlights.set(ALL, new Highlight(...matches));
      CSS.highlights.delete(CURRENT);
      if (!sheet) {
        sheet = new CSSStyleSheet();
        sheet.replaceSync(
          `::highlight(${ALL}) { background-color: #ffe45c; color: #000 }
          ::highlight(${CURRENT}) { background-color: #ff9632; color: #000 }`,
        );
      }
      if (!document.adoptedStyleSheets.includes(sheet)) document.adoptedStyleSheets.push(sheet);
      const next = matches.findIndex(match => liveRange(match).getBoundingClientRect().bottom >= 0);
      return { matches: matches.length, next: Math.max(next, 0) };
    },
    show(index) {
      const match = matches[index];
      if (!match) return void CSS.highlights.delete(CURRENT);
      const current = new Highlight(match);
      current.priority = 1;
      CSS.highlights.set(CURRENT, current);
      bringIntoView(liveRange(match));
    },
    clear() {
      matches = [];
      CSS.highlights.delete(ALL);
      CSS.highlights.delete(CURRENT);
      const at = sheet ? document.adoptedStyleSheets.indexOf(sheet) : -1;
      if (at >= 0) document.adoptedStyleSheets.splice(at, 1);
    },
  };
  Object.assign(globalThis, { finder });
}

function findIn(root: Document, text: string): StaticRange[] {
  const pattern = new RegExp(
    text
      .trim()
      .split(/\s+/)
      .map(word => word.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&'))
      // Line breaks and rows of blanks in the source show as one blank.
      .join('\\s+') || '\\s+',
    'giu',
  );
  const matches: StaticRange[] = [];
  for (const nodes of textByBlock(root)) {
    const starts: number[] = [];
    let whole = '';
    for (const node of nodes) {
      starts.push(whole.length);
      whole += node.data;
    }
    for (const { index, 0: found } of whole.matchAll(pattern)) {
      if (matches.length >= MOST_MATCHES) return matches;
      const [startContainer, startOffset] = placeOf(index, nodes, starts);
      // The end belongs to the last letter's node, not to the beginning of the next one.
      const [endContainer, lastOffset] = placeOf(index + found.length - 1, nodes, starts);
      matches.push(new StaticRange({ startContainer, startOffset, endContainer, endOffset: lastOffset + 1 }));
    }
  }
  return matches;
}

function placeOf(index: number, nodes: Text[], starts: number[]): [Text, number] {
  let low = 0;
  for (let high = starts.length - 1; low < high;) {
    const middle = (low + high + 1) >> 1;
    if (starts[middle]! <= index) low = middle;
    else high = middle - 1;
  }
  return [nodes[low]!, index - starts[low]!];
}

/** Visible text; what stands in one block, such as a paragraph, belongs together. */
function* textByBlock(root: Document): Generator<Text[]> {
  const blockByElement = new Map<Element, Element | null>();
  /** Null when it is not shown. */
  const blockOf = (element: Element): Element | null => {
    let block = blockByElement.get(element);
    if (block !== undefined) return block;
    const { display, visibility } = getComputedStyle(element);
    if (display === 'none' || visibility !== 'visible') block = null;
    else if (/^(inline|contents|ruby)/.test(display) && !/^inline-(block|flex|grid|table)/.test(display)) {
      block = element.parentElement ? blockOf(element.parentElement) : element;
    } else block = element;
    blockByElement.set(element, block);
    return block;
  };

  let nodes: Text[] = [];
  let current: Element | null = null;
  for (const node of textNodes(root)) {
    const parent = node.parentElement;
    if (!parent || /^(script|style|noscript|template|title|textarea|option)$/.test(parent.localName))
      continue;
    const block = blockOf(parent);
    if (!block || !parent.checkVisibility()) continue;
    if (block !== current && nodes.length) {
      yield nodes;
      nodes = [];
    }
    current = block;
    nodes.push(node);
  }
  if (nodes.length) yield nodes;
}

function* textNodes(root: Document | ShadowRoot): Generator<Text> {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  for (let node = walker.nextNode(); node; node = walker.nextNode()) {
    if (node instanceof Text) yield node;
    else if ((node as Element).shadowRoot) yield* textNodes((node as Element).shadowRoot!);
  }
}

function liveRange({ startContainer, startOffset, endContainer, endOffset }: StaticRange): Range {
  const range = document.createRange();
  // The page may have shortened its texts since they were searched.
  const within = (node: Node, offset: number) => Math.min(offset, (node as Text).length);
  range.setStart(startContainer, within(startContainer, startOffset));
  range.setEnd(endContainer, within(endContainer, endOffset));
  return range;
}

function bringIntoView(range: Range) {
  const element = range.startContainer.parentElement;
  if (!element) return;
  // Also scrolls the frames around this one.
  element.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  // A long element may be in view without the match.
  for (let scroller: Element | null = element; scroller; scroller = scroller.parentElement) {
    const isPage = scroller === document.scrollingElement;
    if (!isPage && !/auto|scroll/.test(getComputedStyle(scroller).overflow)) continue;
    const view = isPage
      ? { top: 0, bottom: innerHeight, left: 0, right: innerWidth }
      : scroller.getBoundingClientRect();
    const match = range.getBoundingClientRect();
    const middle = (start: number, end: number) => (start + end) / 2;
    if (match.top < view.top || match.bottom > view.bottom) {
      scroller.scrollTop += middle(match.top, match.bottom) - middle(view.top, view.bottom);
    }
    if (match.left < view.left || match.right > view.right) {
      scroller.scrollLeft += middle(match.left, match.right) - middle(view.left, view.right);
    }
  }
}
