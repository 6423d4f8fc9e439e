import type { List, Paragraph, Root, RootContent } from 'mdast';
import { fromMarkdown } from 'mdast-util-from-markdown';
import { gfmFromMarkdown } from 'mdast-util-gfm';
import { gfm } from 'micromark-extension-gfm';

/** A part of a text that can be drawn by itself. */
export interface MarkdownPiece {
  /** Where it begins in the text. */
  start: number;
  tree: Root;
  /** It is a paragraph, and goes on with that of the piece before it. */
  continuesParagraph: boolean;
}

/** The block that was cut; what follows belongs to it. */
type CutBlock = { type: 'paragraph' } | { type: 'list'; spread: boolean; nextNumber: number | undefined };

/** A block that has become longer than this is cut where nothing that follows can change what stands before. */
const LONG_BLOCK = 1500;
/** Text that follows may still give these a meaning. */
const OPEN_MARKUP = /[\\`*_~[<&]/;

/**
 * Reads a text that grows at its end. Each time it parses only the last block, since a new one closes those before it,
 * and it answers the same objects for the pieces that have not changed.
 */
export class MarkdownReader {
  #text: string | undefined;
  #pieces: MarkdownPiece[] = [];
  /** The pieces that won't change, and the text that they stand for, with and without the white space behind it. */
  #settled: MarkdownPiece[] = [];
  #settledText = '';
  #settledContentEnd = 0;
  #cut: CutBlock | null = null;

  read(text: string, streaming: boolean): readonly MarkdownPiece[] {
    // Links and footnotes can be explained anywhere, so a text that does is read as a whole once it is complete.
    const isInPieces = this.#settled.length > 0;
    if (!streaming && (!isInPieces || hasDefinitions(text))) {
      if (text === this.#text && !isInPieces) return this.#pieces;
      this.#forget();
      this.#pieces = [{ start: 0, tree: parse(text), continuesParagraph: false }];
    } else if (text !== this.#text) {
      if (!this.#continues(text)) this.#forget();
      const last = this.#readRest(text);
      this.#pieces = last ? [...this.#settled, last] : this.#settled;
    }
    this.#text = text;
    return this.#pieces;
  }

  /** The white space at the end may be gone again. */
  #continues(text: string) {
    const settled = this.#settledText;
    return text.startsWith(settled) || (text.length >= this.#settledContentEnd && settled.startsWith(text));
  }

  #forget() {
    this.#settled = [];
    this.#settledText = '';
    this.#settledContentEnd = 0;
    this.#cut = null;
  }

  /** Puts all but the end of the last block aside, and answers that. */
  #readRest(text: string): MarkdownPiece | null {
    for (;;) {
      const start = this.#settledText.length;
      const rest = text.slice(start);
      const { children } = parse(rest);
      const [first, second] = children;
      if (!first) return null;
      const continuesParagraph = this.#cut?.type === 'paragraph' && first.type === 'paragraph';
      if (this.#cut?.type === 'list' && first.type === 'list') continueList(first, this.#cut);

      const settled = second
        ? closedBlocks(continuesParagraph ? [first, second] : children, rest)
        : rest.length > LONG_BLOCK && cutBlock(first, rest);
      const piece = (nodes: RootContent[]) => ({ start, tree: rootOf(nodes), continuesParagraph });
      if (!settled) return piece(children);
      this.#settled = [...this.#settled, piece(settled.nodes)];
      this.#settledText = text.slice(0, start + settled.end);
      this.#settledContentEnd = start + settled.contentEnd;
      this.#cut = settled.cut;
    }
  }
}

interface Settled {
  nodes: RootContent[];
  /** Where the rest begins. */
  end: number;
  contentEnd: number;
  cut: CutBlock | null;
}

function closedBlocks(blocks: RootContent[], text: string): Settled {
  const nodes = blocks.slice(0, -1);
  return {
    nodes,
    end: lineStart(text, startOf(blocks.at(-1)!)),
    contentEnd: endOf(nodes.at(-1)!),
    cut: null,
  };
}

function cutBlock(block: RootContent, text: string): Settled | null {
  if (block.type === 'list') return cutList(block, text);
  return block.type === 'paragraph' ? cutParagraph(block) : null;
}

/** Puts all items aside but the last. */
function cutList(list: List, text: string): Settled | null {
  const children = list.children.slice(0, -1);
  if (children.length === 0) return null;
  return {
    nodes: [{ ...list, children }],
    end: lineStart(text, startOf(list.children.at(-1)!)),
    contentEnd: endOf(children.at(-1)!),
    cut: {
      type: 'list',
      spread: list.spread === true || children.some(({ spread }) => spread),
      nextNumber: list.ordered ? (list.start ?? 1) + children.length : undefined,
    },
  };
}

function continueList(list: List, { spread, nextNumber }: CutBlock & { type: 'list' }) {
  list.spread ||= spread;
  if (nextNumber !== undefined) list.start = nextNumber;
  list.data = { ...list.data, hProperties: { className: ['continues'] } };
}

/** Puts all words aside but the last few, as long as no markup is open. The rest begins with a letter, so that it can't
 *  be taken for the beginning of a list or a heading. */
function cutParagraph(paragraph: Paragraph): Settled | null {
  const last = paragraph.children.at(-1)!;
  const isOpen = paragraph.children.some(node => node.type === 'text' && OPEN_MARKUP.test(node.value));
  if (last.type !== 'text' || isOpen) return null;
  const lastLine = last.value.lastIndexOf('\n') + 1;
  const spaces = [...last.value.slice(lastLine).matchAll(/\s(?=\p{L})/gu)];
  const space = spaces.at(-2);
  if (!space) return null;
  const length = lastLine + space.index + 1;
  const text = { ...last, value: last.value.slice(0, length) };
  const end = endOf(last) - (last.value.length - length);
  return {
    nodes: [{ ...paragraph, children: [...paragraph.children.slice(0, -1), text] }],
    end,
    contentEnd: end,
    cut: { type: 'paragraph' },
  };
}

const syntax = { extensions: [gfm()], mdastExtensions: [gfmFromMarkdown()] };

function parse(text: string): Root {
  return fromMarkdown(text, syntax);
}

function rootOf(children: RootContent[]): Root {
  return { type: 'root', children };
}

function hasDefinitions(text: string) {
  return /^ {0,3}\[[^\]]+\]:/m.test(text);
}

type Placed = Pick<RootContent, 'position'>;

function startOf({ position }: Placed) {
  return position!.start.offset!;
}

function endOf({ position }: Placed) {
  return position!.end.offset!;
}

function lineStart(text: string, offset: number) {
  return text.lastIndexOf('\n', offset - 1) + 1;
}
