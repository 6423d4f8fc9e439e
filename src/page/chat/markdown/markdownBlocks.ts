import type { Element, ElementContent, Properties, Text } from 'hast';
import MarkdownIt, { type StateBlock, type Token } from 'markdown-it';
import footnotes from 'markdown-it-footnote';
import { needsManyFonts, partsInTurn } from '../../kit/text/manyFonts.ts';
import { readHtml, type HtmlPart } from './htmlParts.ts';
import { linesFor, partsOfLongText, partsOfManyLines } from './longTexts.ts';
import { setDirections } from './textDirection.ts';

// Whatever a text holds, it is read in a time that grows with its length, and becomes no more than the page can draw at
// once. What goes beyond that stands there as it was written.

/** The page draws so many in a moment. Even replies of 100 kB seldom have more than half of them. */
export const MOST_ELEMENTS = 6000;
/** Of a document, which is opened once, while a reply comes along with many others. */
const MOST_IN_DOCUMENT = 12_000;
/** Lists in lists count twice. Deeper ones would have no room for their words either. */
const DEEPEST = 24;
/** A line or paragraph that is longer holds data rather than words. */
export const LONGEST_PARAGRAPH = 20_000;
/** With HTML, as that for hundreds of a project's sponsors. */
const LONGEST_IN_DOCUMENT = 100_000;
/** Of a table: the browser takes long for its columns. */
const MOST_COLUMNS = 200;
/** What a code block takes with its head and its colours, in elements. */
const CODE_BLOCK_ELEMENTS = 40;
/** The mark of a task, which is a drawing. */
const TASK_ELEMENTS = 6;
/** A picture has to be fetched, too. */
const PICTURE_ELEMENTS = 20;

/** What a document's HTML may become. Nothing of it can do anything, or load anything by itself. */
const harmless = new Set(
  (
    'a abbr b blockquote br caption center code dd del details div dl dt em h1 h2 h3 h4 h5 h6 hr i img ins kbd li ' +
    'mark ol p pre q s samp small strike strong sub summary sup table tbody td tfoot th thead tr u ul var'
  ).split(' '),
);
const withoutContent = new Set(['br', 'hr', 'img']);
/** What ends an element whose own end was left out. */
const endedBy: Partial<Record<string, RegExp>> = {
  p: /^(?:p|div|h[1-6]|[uod]l|li|table|pre|blockquote|details|hr|section)$/,
  li: /^li$/,
  dt: /^d[td]$/,
  dd: /^d[td]$/,
  td: /^t[dhr]$/,
  th: /^t[dhr]$/,
  tr: /^tr$/,
};

/** A block that isn't part of another one. */
export interface MarkdownBlock {
  /** Where its first line begins in the text. */
  start: number;
  node: Element;
  /** Where the last item of a list begins. */
  lastItemStart: number;
}

const reader = new MarkdownIt({ html: true, linkify: true })
  .use(footnotes)
  .disable(['footnote_inline', 'footnote_tail']);
// Addresses stay as they were written; which of them may be followed is decided below.
// "react@18.2.0" names a version, and nobody to write to.
reader.validateLink = address => !/^mailto:[^@?]+@[^@?]*\.(?:\d[^.@?]*|[^.@?])(?:\?|$)/i.test(address);
reader.normalizeLinkText = text => text;
// With the brackets of hosts such as "[::1]".
reader.normalizeLink = address =>
  reader.utils.lib.mdurl.encode(address, `${reader.utils.lib.mdurl.encode.defaultChars}[]`);
const webAddresses = {
  validate(text: string, at: number, { re }: typeof reader.linkify) {
    const [ordinary, byNumber] = [
      re.get_http_validator(),
      /\/\/\[[\da-f:.]+\](?::\d+)?(?:[/?#][^\s<>"')\]]*)?/iy,
    ];
    ordinary.lastIndex = byNumber.lastIndex = at;
    const [address = ''] = ordinary.exec(text) ?? byNumber.exec(text) ?? [];
    // Marks of emphasis end with it.
    return address.replace(/[*_~]+$/, '').length;
  },
  normalize: () => {},
};
reader.linkify
  .set({ fuzzyLink: false })
  .add('http:', webAddresses)
  .add('https:', webAddresses)
  .add('ftp:', null)
  .add('//', null)
  .add('www.', {
    validate: (text, at) =>
      /^[\w-]+\.[^\s<]*[^\s<.,:;!?"')\]*_~]/.exec(text.slice(at, at + 2000))?.[0].length ?? 0,
    normalize: match => void (match.url = `http://${match.url}`),
  });
reader.block.ruler.before('table', 'as_written', takeAsWritten);
reader.core.ruler.before('inline', 'long_paragraphs', ({ tokens, env }) => {
  const longest = env.drawsHtml ? LONGEST_IN_DOCUMENT : LONGEST_PARAGRAPH;
  for (const token of tokens) {
    if (token.type === 'inline' && token.content.length > longest) token.type = 'long_paragraph';
  }
});

/** Doesn't look for markup in lines that are too long or have too many columns, or are nested too deeply. */
function takeAsWritten(state: StateBlock, startLine: number, endLine: number, silent: boolean) {
  const line = state.src.slice(state.bMarks[startLine], state.eMarks[startLine]);
  const isReadable =
    line.length <= LONGEST_PARAGRAPH && line.split('|', MOST_COLUMNS + 1).length <= MOST_COLUMNS;
  if (state.level < DEEPEST && isReadable) return false;
  if (silent) return true;
  let end = startLine + 1;
  while (end < endLine && !state.isEmpty(end) && state.sCount[end]! >= state.blkIndent) end++;
  const token = state.push('as_written', '', 0);
  token.content = state.getLines(startLine, end, state.blkIndent, false);
  token.map = [startLine, end];
  state.line = end;
  return true;
}

interface ReadOptions {
  /** Keeps the footnotes of several texts apart. */
  idPrefix: string;
  /** The letters for which the text before it needs fonts. */
  searched?: Set<string>;
  /** Its HTML is drawn, as far as that is harmless. Otherwise it stands as it is written. */
  drawsHtml?: boolean;
}

export function readMarkdown(
  text: string,
  { idPrefix, searched, drawsHtml = false }: ReadOptions,
): { blocks: MarkdownBlock[]; elements: number } {
  const notes: { drawsHtml: boolean; footnotes?: { list?: { label: string }[] } } = { drawsHtml };
  const builder = new BlockBuilder(text, idPrefix, drawsHtml);
  builder.add(reader.parse(text, notes));
  builder.addNotes(notes.footnotes?.list?.map(({ label }) => label) ?? []);
  const inTurn = needsManyFonts(text, searched);
  for (const { node } of builder.blocks) {
    setDirections(node);
    divideLongTexts(node, inTurn);
  }
  return builder;
}

function divideLongTexts(node: Element, inTurn: boolean, isInTable = node.tagName === 'table') {
  if (node.tagName === 'code') {
    // A block's code alone may need few.
    if (inTurn) node.properties.dataManyFonts = true;
    return;
  }
  node.children = node.children.flatMap<ElementContent>(child => {
    if (child.type === 'element') divideLongTexts(child, inTurn, isInTable || child.tagName === 'table');
    if (child.type !== 'text') return [child];
    if (inTurn) {
      return partsInTurn(child.value).map(part =>
        element('span', { className: ['in-turn'] }, [textNode(part)]),
      );
    }
    return isInTable ? withWholeWords(child.value) : dividedText(child.value);
  });
}

const dividedText = (text: string): ElementContent[] =>
  partsOfLongText(text).flatMap((part, index) =>
    index ? [element('wbr'), textNode(part)] : [textNode(part)],
  );

/** What stands between spaces, and amounts with their own. Some scripts have no spaces between their words. */
const WORDS =
  /(?:[^\s\p{Ideographic}\p{sc=Hira}\p{sc=Kana}\p{sc=Thai}\p{sc=Laoo}\p{sc=Khmr}\p{sc=Mymr}]|(?<=\d) (?=\d{3}(?!\d)|\p{Sc}|%)|(?<=\p{Sc}) (?=\d))+/gu;
/** Where the browser would break them. */
const BREAKS = /\S[-‐–—?]\S| /;
/** What is longer is an address or the like. */
const LONGEST_WORD = 40;

/** In a narrow column of a table, the browser would break dates and amounts, too. */
function withWholeWords(text: string): ElementContent[] {
  const parts: ElementContent[] = [];
  let end = 0;
  for (const { 0: word, index } of text.matchAll(WORDS)) {
    if (word.length > LONGEST_WORD || !BREAKS.test(word)) continue;
    if (index > end) parts.push(...dividedText(text.slice(end, index)));
    parts.push(element('span', { className: ['whole-word'] }, [textNode(word)]));
    end = index + word.length;
  }
  if (end < text.length) parts.push(...dividedText(text.slice(end)));
  return parts;
}

const nearView = (lines: number) => ({ className: ['near-view'], style: `--lines: ${lines}` });

/** Behind so much text, paragraphs and the like are left out of the page's layout while they are far from the view.
 *  Whatever a long reply holds, the page then has time for the rest. */
const LONG_REPLY = 10_000;
const textBlocks = new Set(['p', 'li', 'h1', 'h2', 'h3', 'h4', 'h5', 'h6']);
const containers = new Set(['ul', 'ol', 'blockquote', 'section']);

/** The blocks follow so many characters. */
export function layOutNearView(blocks: MarkdownBlock[], before: number) {
  let length = before;
  const add = (node: ElementContent) => {
    if (node.type === 'text') length += node.value.length;
    if (node.type !== 'element') return;
    const start = length;
    node.children.forEach(add);
    const holdsBlocks = node.children.some(
      child => child.type === 'element' && (textBlocks.has(child.tagName) || containers.has(child.tagName)),
    );
    if (start < LONG_REPLY || holdsBlocks || !textBlocks.has(node.tagName)) return;
    const { className, style } = nearView(linesFor(length - start));
    const { className: own = [] } = node.properties as { className?: string[] };
    Object.assign(node.properties, { className: [...own, ...className], style });
  };
  for (const { node } of blocks) add(node);
}

/** The rest of a text that has too much markup. */
export function restAsWritten(text: string, searched: Set<string>): Element {
  const node = asWritten(text);
  divideLongTexts(node, needsManyFonts(text, searched));
  return node;
}

/** Tens of thousands of lines would take the page a second, so those that are far away are left out of its layout. */
function asWritten(text: string): Element {
  const parts = partsOfManyLines(text);
  const content =
    parts.length === 1
      ? [textNode(text)]
      : parts.map(part => element('span', nearView(part.lines), [textNode(part.text)]));
  return element('p', {}, [element('span', { className: ['as-written'] }, content)]);
}

/** It has no end yet, and begins in this line. */
type OpenElement = { node: Element; line: number };

/** The number of the note, and of the reference to it, both from 0. */
type NoteReference = { id: number; subId: number };

/** Puts the reader's tokens together to blocks. */
class BlockBuilder {
  readonly blocks: MarkdownBlock[] = [];
  readonly #text: string;
  readonly #lineStarts: number[];
  readonly #idPrefix: string;
  readonly #drawsHtml: boolean;
  readonly #mostElements: number;
  readonly #open: OpenElement[] = [];
  readonly #fromHtml = new Set<Element>();
  readonly #noteByLabel = new Map<string, Element>();
  /** They are numbered in the order in which the text refers to them. */
  #highestNote = -1;
  elements = 0;

  constructor(text: string, idPrefix: string, drawsHtml: boolean) {
    this.#text = text;
    this.#lineStarts = [
      0,
      ...Array.from(text.matchAll(/\r\n?|\n/g), ({ 0: end, index }) => index + end.length),
    ];
    this.#idPrefix = idPrefix;
    this.#drawsHtml = drawsHtml;
    this.#mostElements = drawsHtml ? MOST_IN_DOCUMENT : MOST_ELEMENTS;
  }

  add(tokens: Token[]) {
    for (const token of tokens) {
      const line = token.nesting === -1 || !token.map ? -1 : token.map[0];
      // An element that begins in the same line would be left empty.
      if (this.elements > this.#mostElements && line > (this.#open.at(-1)?.line ?? -1)) {
        const start = this.#lineStarts[line]!;
        this.blocks.push({ start, lastItemStart: start, node: asWritten(this.#text.slice(start)) });
        return;
      }
      this.#addBlockToken(token);
    }
  }

  #addBlockToken(token: Token) {
    switch (token.type) {
      case 'inline':
        return this.#addInline(token);
      case 'long_paragraph':
        return void this.#open.at(-1)!.node.children.push(...asWritten(token.content).children);
      case 'fence':
      case 'code_block': {
        const language = token.info.trim().split(/\s/)[0];
        const className = language ? [`language-${unescapeText(language)}`] : undefined;
        this.elements += CODE_BLOCK_ELEMENTS;
        const code = element('code', { className }, [textNode(token.content)]);
        return this.#append(element('pre', {}, [code]), token);
      }
      case 'html_block':
      case 'as_written':
        if (this.#drawsHtml && token.type === 'html_block') return this.#addHtml(token);
        return this.#append(asWritten(token.content.trimEnd()), token);
      case 'footnote_reference_open': {
        const note = element('li');
        this.#noteByLabel.set(String(token.meta?.label), note);
        return void this.#open.push({ node: note, line: this.#open.at(-1)?.line ?? -1 });
      }
    }
    // Paragraphs of a list without blank lines.
    if (token.hidden) return;
    if (token.nesting === -1) return this.#close(this.#open);
    const node = element(token.tag, propertiesOf(token));
    this.#append(node, token);
    if (token.nesting === 1) this.#open.push({ node, line: token.map?.[0] ?? this.#open.at(-1)!.line });
  }

  #append(node: Element, { map }: Token) {
    this.elements++;
    this.#closeBefore(node);
    const parent = this.#open.at(-1)?.node;
    const start = this.#lineStarts[map?.[0] ?? 0]!;
    if (!parent) return void this.blocks.push({ start, lastItemStart: start, node });
    parent.children.push(node);
    if (node.tagName === 'li' && this.#open.length === 1) this.blocks.at(-1)!.lastItemStart = start;
  }

  #addInline({ content, children }: Token) {
    const { node } = this.#open.at(-1)!;
    const tokens = children ?? [];
    this.elements += tokens.length;
    // A single line of a text can have more markup than the page can draw.
    if (this.elements > 2 * this.#mostElements || tokens.some(({ level }) => level > DEEPEST)) {
      node.children.push(...asWritten(content).children);
      return;
    }
    const task = node.tagName === 'li' || node.tagName === 'p' ? /^\[([ xX])\]\s/.exec(content) : null;
    const item = task && this.#open.findLast(({ node: { tagName } }) => tagName !== 'p')?.node;
    if (item?.tagName === 'li' && item.children.length <= 1) {
      item.properties.className = ['task-list-item'];
      const checked = task![1] !== ' ';
      item.properties.dataSign = checked ? '☑' : '☐';
      this.elements += TASK_ELEMENTS;
      node.children.push(element('input', { type: 'checkbox', checked, disabled: true }));
      tokens[0]!.content = tokens[0]!.content.slice(3);
    }
    this.#addInlineTokens(node, tokens);
  }

  #addInlineTokens(parent: Element, tokens: Token[]) {
    const open: OpenElement[] = [{ node: parent, line: -1 }];
    for (const token of tokens) {
      const { children } = open.at(-1)!.node;
      const addText = (value: string) => {
        const last = children.at(-1);
        if (last?.type === 'text') last.value += value;
        else if (value) children.push(textNode(value));
      };
      switch (token.type) {
        case 'text':
        case 'text_special':
          addText(token.content);
          break;
        case 'html_inline':
          if (!this.#drawsHtml) addText(token.content);
          else for (const part of readHtml(token.content)) this.#addHtmlPart(part, open);
          break;
        case 'softbreak':
          addText('\n');
          break;
        case 'hardbreak':
          children.push(element('br'));
          break;
        case 'code_inline':
          children.push(element('code', {}, [textNode(token.content)]));
          break;
        case 'image':
          this.elements += PICTURE_ELEMENTS;
          children.push(element('img', { ...propertiesOf(token), alt: plainText(token) }));
          break;
        case 'footnote_ref':
          children.push(this.#noteReference(token.meta as NoteReference));
          break;
        default:
          if (token.nesting === -1) {
            this.#close(open);
          } else {
            const node = element(token.tag === 's' ? 'del' : token.tag, propertiesOf(token));
            children.push(node);
            open.push({ node, line: -1 });
          }
      }
    }
  }

  // ------------------------------------------------------------ HTML

  #addHtml(token: Token) {
    for (const part of readHtml(token.content.trimEnd())) {
      const isOutside = part.type === 'text' && this.#open.length === 0;
      if (isOutside) this.#append(element('span', {}, [textNode(withSigns(part.text))]), token);
      else this.#addHtmlPart(part, this.#open, token);
    }
  }

  #addHtmlPart(part: HtmlPart, open: OpenElement[], block?: Token) {
    if (part.type === 'text') {
      const { node } = open.at(-1)!;
      // The first line of such a text begins behind its tag.
      const isFirst = node.properties.dataTag === 'pre' && node.children.length === 0;
      const text = isFirst ? part.text.replace(/^\r?\n/, '') : part.text;
      node.children.push(textNode(withSigns(text)));
    } else if (part.type === 'end') {
      const index = open.findLastIndex(
        ({ node }) => !this.#fromHtml.has(node) || nameInHtml(node) === part.name,
      );
      if (index >= 0 && this.#fromHtml.has(open[index]!.node)) open.length = index;
    } else if (harmless.has(part.name) && open.length < DEEPEST && this.elements < 2 * this.#mostElements) {
      const node = elementOf(part);
      if (part.name === 'img') this.elements += PICTURE_ELEMENTS;
      if (block) this.#append(node, block);
      else open.at(-1)!.node.children.push(node);
      if (withoutContent.has(part.name)) return;
      this.#fromHtml.add(node);
      open.push({ node, line: block?.map?.[0] ?? -1 });
    }
  }

  /** Ends an element of the text, with those of its HTML that were left open in it. */
  #close(open: OpenElement[]) {
    while (this.#fromHtml.has(open.pop()!.node));
  }

  #closeBefore({ tagName }: Element) {
    for (;;) {
      const last = this.#open.at(-1)?.node;
      if (!last || !this.#fromHtml.has(last) || !endedBy[last.tagName]?.test(tagName)) return;
      this.#open.pop();
    }
  }

  // ------------------------------------------------------------ footnotes

  #noteReference({ id, subId }: NoteReference) {
    this.#highestNote = Math.max(this.#highestNote, id);
    const properties = {
      href: `#${this.#idPrefix}fn-${id + 1}`,
      id: `${this.#idPrefix}fnref-${id + 1}${subId ? `-${subId + 1}` : ''}`,
    };
    return element('sup', {}, [element('a', properties, [textNode(`${id + 1}`)])]);
  }

  /** In the order in which the text refers to them. */
  addNotes(labels: string[]) {
    const notes = labels.flatMap((label, index) => {
      const known = this.#noteByLabel.get(label);
      // Both the note and what refers to it stand as they were written.
      if (!known && index > this.#highestNote) return [];
      const note = known ?? element('li');
      note.properties.id = `${this.#idPrefix}fn-${index + 1}`;
      const back = element(
        'a',
        { href: `#${this.#idPrefix}fnref-${index + 1}`, ariaLabel: `Back to reference ${index + 1}` },
        [textNode('↩')],
      );
      const last = note.children.at(-1);
      const end = last?.type === 'element' && last.tagName === 'p' ? last : note;
      end.children.push(textNode(' '), back);
      return note;
    });
    if (notes.length === 0) return;
    const title = element('h2', { className: ['sr-only'] }, [textNode('Footnotes')]);
    const node = element('section', { className: ['footnotes'] }, [title, element('ol', {}, notes)]);
    this.blocks.push({ start: this.#text.length, lastItemStart: this.#text.length, node });
  }
}

function propertiesOf(token: Token): Properties {
  const text = (name: string) => token.attrGet(name)?.toString();
  return {
    href: safeAddress(text('href')),
    src: safeAddress(text('src'), /^(?:data:image\/|blob:)/i),
    title: text('title'),
    start: text('start'),
    align: /text-align:(\w+)/.exec(text('style') ?? '')?.[1],
  };
}

function elementOf({ name, attribute }: HtmlPart & { type: 'start' }): Element {
  const value = (key: string) => {
    const text = attribute(key);
    return text === undefined ? undefined : withSigns(text);
  };
  const number = (key: string) => /^\d{1,4}%?$/.exec(value(key) ?? '')?.[0];
  const align = name === 'center' ? 'center' : /^(?:left|center|right)$/i.exec(value('align') ?? '')?.[0];
  const tagName = { center: 'div', pre: 'div', strike: 'del' }[name] ?? name;
  return element(tagName, {
    align,
    className: name === 'pre' ? ['as-written'] : undefined,
    // Names of the document's own must not meet those of the page.
    dataName: value('id') ?? value('name'),
    dataTag: tagName === name ? undefined : name,
    title: value('title'),
    ...(name === 'a' && { href: safeAddress(value('href')) }),
    ...(name === 'img' && {
      src: safeAddress(value('src'), /^data:image\//i),
      alt: value('alt'),
      width: number('width'),
      height: number('height'),
    }),
    ...(name === 'details' && { open: value('open') !== undefined }),
    ...(name === 'ol' && { start: number('start') }),
    ...(/^t[dh]$/.test(name) && { colSpan: number('colspan'), rowSpan: number('rowspan') }),
  });
}

const nameInHtml = ({ tagName, properties }: Element) => properties.dataTag ?? tagName;

/** "&amp;" and the like as what they stand for. */
const withSigns = (text: string) => text.replace(/&(?:#x?[\da-f]+|[a-z][a-z\d]*);/gi, unescapeText);

/** Only an address that can do no more than load a page or a picture. An empty one would be that of the page. */
function safeAddress(address = '', alsoSafe?: RegExp): string | undefined {
  const scheme = /^[^/?#:]*(?=:)/.exec(address)?.[0];
  const isSafe = scheme === undefined || /^(?:https?|mailto)$/i.test(scheme) || alsoSafe?.test(address);
  return (isSafe && address) || undefined;
}

const plainText = (image: Token) =>
  reader.renderer.renderInlineAsText(image.children ?? [], reader.options, {});
const unescapeText = (text: string) => reader.utils.unescapeAll(text);
const textNode = (value: string): Text => ({ type: 'text', value });

function element(tagName: string, properties: Properties = {}, children: ElementContent[] = []): Element {
  return { type: 'element', tagName, properties, children };
}
