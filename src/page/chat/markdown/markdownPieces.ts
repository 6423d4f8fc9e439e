import type { Element, Root, Text } from 'hast';
import {
  layOutNearView,
  MOST_ELEMENTS,
  readMarkdown,
  restAsWritten,
  type MarkdownBlock,
} from './markdownBlocks.ts';

/** A part of a text that can be drawn by itself. */
export interface MarkdownPiece {
  /** Where it begins in the text. */
  start: number;
  /** By this it is the same piece in a changed text. Otherwise its beginning tells. */
  key?: string;
  tree: Root;
  /** It is a paragraph, and goes on with that of the piece before it. */
  continuesParagraph: boolean;
}

/** The block that was cut; what follows belongs to it. */
type CutBlock = { type: 'paragraph' } | { type: 'list'; nextNumber: number | undefined };

/** A block that has become longer than this is cut where nothing that follows can change what stands before. */
const LONG_BLOCK = 1500;
/** Text that follows may still give these a meaning. */
const OPEN_MARKUP = /[\\`*_~[<&]/;
/** A block that is longer and can't be cut, such as a table, is read again only once it has grown by a tenth. */
const LONG_TO_READ = 10_000;

/**
 * Reads a text that grows at its end. Each time it parses only the last block, since a new one closes those before it,
 * and it answers the same objects for the pieces that have not changed.
 */
export class MarkdownReader {
  readonly #idPrefix: string;
  #text: string | undefined;
  #pieces: MarkdownPiece[] = [];
  /** The pieces that won't change, and the text that they stand for, with and without the white space behind it. */
  #settled: MarkdownPiece[] = [];
  #settledText = '';
  #settledContentEnd = 0;
  #settledElements = 0;
  /** The letters so far for which the browser has to search a font. */
  readonly #searched = new Set<string>();
  #cut: CutBlock | null = null;

  readonly #drawsHtml: boolean;

  /** The prefix keeps the footnotes of several texts apart. Only of a text that is complete is the HTML drawn. */
  constructor(idPrefix: string, { drawsHtml = false } = {}) {
    this.#idPrefix = idPrefix;
    this.#drawsHtml = drawsHtml;
  }

  read(text: string, streaming: boolean): readonly MarkdownPiece[] {
    // Links and footnotes can be explained anywhere, so a text that does is read as a whole once it is complete.
    const isInPieces = this.#settled.length > 0;
    if (!streaming && (!isInPieces || hasDefinitions(text))) {
      if (text === this.#text && !isInPieces) return this.#pieces;
      this.#forget();
      const { blocks } = readMarkdown(text, { idPrefix: this.#idPrefix, drawsHtml: this.#drawsHtml });
      layOutNearView(blocks, 0);
      this.#pieces = this.#drawsHtml
        ? blocksByText(blocks, text)
        : [{ start: 0, tree: rootOf(blocks), continuesParagraph: false }];
    } else if (text !== this.#text) {
      if (!this.#continues(text)) this.#forget();
      else if (streaming && this.#canWait(text)) return this.#pieces;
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

  #canWait(text: string) {
    const readLength = (this.#text?.length ?? 0) - this.#settledText.length;
    const growth = text.length - (this.#text?.length ?? 0);
    return readLength > LONG_TO_READ && growth >= 0 && growth < readLength / 10;
  }

  #forget() {
    this.#settled = [];
    this.#settledText = '';
    this.#settledContentEnd = 0;
    this.#settledElements = 0;
    this.#searched.clear();
    this.#cut = null;
  }

  /** Puts all but the end of the last block aside, and answers that. */
  #readRest(text: string): MarkdownPiece | null {
    for (;;) {
      const start = this.#settledText.length;
      const rest = ownCopy(text.slice(start));
      if (this.#settledElements > MOST_ELEMENTS) {
        if (!rest.trim()) return null;
        const continuesParagraph = this.#cut?.type === 'paragraph';
        const piece = (words: string) => ({
          start,
          tree: rootOf([{ node: restAsWritten(words, this.#searched) }]),
          continuesParagraph,
        });
        // Whole lines, or at least words.
        const end = rest.length > LONG_BLOCK && (rest.lastIndexOf('\n') + 1 || rest.lastIndexOf(' ') + 1);
        if (!end) return piece(rest);
        this.#settle(text, start + end, piece(rest.slice(0, end)), { type: 'paragraph' });
        continue;
      }
      const { blocks, elements } = readMarkdown(rest, {
        idPrefix: this.#idPrefix,
        searched: this.#searched,
      });
      layOutNearView(blocks, start);
      const [first, second] = blocks;
      if (!first) return null;
      const continuesParagraph = this.#cut?.type === 'paragraph' && first.node.tagName === 'p';
      if (this.#cut?.type === 'list' && isList(first.node)) continueList(first.node, this.#cut);

      const settled = second
        ? closedBlocks(continuesParagraph ? [first, second] : blocks)
        : rest.length > LONG_BLOCK && cutBlock(first, rest);
      const piece = (some: Pick<MarkdownBlock, 'node'>[]) => ({
        start,
        tree: rootOf(some),
        continuesParagraph,
      });
      if (!settled) return piece(blocks);
      this.#settledElements += elements;
      this.#settle(text, start + settled.end, piece(settled.blocks), settled.cut);
    }
  }

  #settle(text: string, end: number, piece: MarkdownPiece, cut: CutBlock | null) {
    this.#settled = [...this.#settled, piece];
    this.#settledText = text.slice(0, end);
    this.#settledContentEnd = this.#settledText.trimEnd().length;
    this.#cut = cut;
  }
}

/** A document may change in several places while it is read. Blocks that are known by their text stay in the page, and
 *  the browser keeps those in view where they are. */
function blocksByText(blocks: MarkdownBlock[], text: string): MarkdownPiece[] {
  const counts = new Map<string, number>();
  return blocks.map((block, index) => {
    const source = text.slice(block.start, blocks[index + 1]?.start).trim();
    const count = (counts.get(source) ?? 0) + 1;
    counts.set(source, count);
    const key = `${count} ${source}`;
    return { start: block.start, key, tree: rootOf([block]), continuesParagraph: false };
  });
}

interface Settled {
  blocks: Pick<MarkdownBlock, 'node'>[];
  /** Where the rest begins. */
  end: number;
  cut: CutBlock | null;
}

const closedBlocks = (blocks: MarkdownBlock[]): Settled => ({
  blocks: blocks.slice(0, -1),
  end: blocks.at(-1)!.start,
  cut: null,
});

function cutBlock(block: MarkdownBlock, text: string): Settled | null {
  if (isList(block.node)) return cutList(block);
  return block.node.tagName === 'p' ? cutParagraph(block.node, text) : null;
}

/** Puts all items aside but the last. */
function cutList({ node, lastItemStart }: MarkdownBlock): Settled | null {
  const children = node.children.slice(0, -1);
  if (children.length === 0) return null;
  const nextNumber = node.tagName === 'ol' ? Number(node.properties.start ?? 1) + children.length : undefined;
  return { blocks: [{ node: { ...node, children } }], end: lastItemStart, cut: { type: 'list', nextNumber } };
}

function continueList({ properties }: Element, { nextNumber }: CutBlock & { type: 'list' }) {
  if (nextNumber !== undefined) properties.start = nextNumber;
  properties.className = ['continues'];
}

/** Puts all words aside but the last few, as long as no markup is open. The rest begins with a letter, so that it can't
 *  be taken for the beginning of a list or a heading. */
function cutParagraph(paragraph: Element, text: string): Settled | null {
  const last = paragraph.children.at(-1)!;
  const isOpen = paragraph.children.some(node => node.type === 'text' && OPEN_MARKUP.test(node.value));
  if (last.type !== 'text' || isOpen) return null;
  const lastLine = last.value.lastIndexOf('\n') + 1;
  const contentEnd = text.trimEnd().length;
  // A character that was written in another way.
  if (!text.slice(0, contentEnd).endsWith(last.value.slice(lastLine))) return null;
  const spaces = [...last.value.slice(lastLine).matchAll(/\s(?=\p{L})/gu)];
  const space = spaces.at(-2);
  if (!space) return null;
  const length = lastLine + space.index + 1;
  const beginning: Text = { ...last, value: last.value.slice(0, length) };
  return {
    blocks: [{ node: { ...paragraph, children: [...paragraph.children.slice(0, -1), beginning] } }],
    end: contentEnd - (last.value.length - length),
    cut: { type: 'paragraph' },
  };
}

/** A part of a string keeps the whole in memory. Each piece would have another one, as long as the text was by then. */
const ownCopy = (part: string) => ` ${part}`.slice(1);

const isList = ({ tagName }: Element) => tagName === 'ul' || tagName === 'ol';

const rootOf = (blocks: Pick<MarkdownBlock, 'node'>[]): Root => ({
  type: 'root',
  children: blocks.map(({ node }) => node),
});

function hasDefinitions(text: string) {
  return /^ {0,3}\[[^\]]+\]:/m.test(text);
}
