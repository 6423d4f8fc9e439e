import {
  Fragment,
  memo,
  useId,
  useState,
  type ComponentProps,
  type ReactElement,
  type ReactNode,
} from 'react';
import { jsx, jsxs } from 'react/jsx-runtime';
import { toJsxRuntime, type Components } from 'hast-util-to-jsx-runtime';
import type { Nodes } from 'hast';
import type { Html } from 'mdast';
import { toHast, type State } from 'mdast-util-to-hast';
import { defaultUrlTransform } from 'react-markdown';
import { directionOf, setDirections } from './textDirection.ts';
import { MarkdownReader, type MarkdownPiece } from './markdownPieces.ts';
import './Markdown.css';

interface MarkdownProps {
  text: string;
  /** More of it will come: then it costs only as much as the end that changes. */
  streaming?: boolean;
  /** Drawn in place of the HTML elements of these names; the same object each time. */
  components?: Components;
}

/** Text with GitHub's Markdown. HTML in it is shown as it is written. */
export function Markdown({ text, streaming = false, components }: MarkdownProps) {
  const [reader] = useState(() => new MarkdownReader());
  const id = useId();
  return <MarkdownPieces pieces={reader.read(text, streaming)} components={components} id={id} />;
}

interface MarkdownPiecesProps {
  pieces: readonly MarkdownPiece[];
  components?: Components;
  /** Keeps the footnotes of several texts apart. */
  id: string;
}

export function MarkdownPieces({ pieces, components = noComponents, id }: MarkdownPiecesProps) {
  return paragraphsOf(pieces).map(([first, ...others]) => {
    const draw = (piece: MarkdownPiece, inline: boolean) => (
      <Piece key={piece.start} piece={piece} components={components} inline={inline} id={id} />
    );
    if (others.length === 0) return draw(first!, false);
    return (
      <p key={first!.start} dir={directionOf(first!.tree) === 'rtl' ? 'rtl' : undefined}>
        {[first!, ...others].map(piece => draw(piece, true))}
      </p>
    );
  });
}

const noComponents: Components = {};

/** The pieces, those of one paragraph together. */
function paragraphsOf(pieces: readonly MarkdownPiece[]) {
  const paragraphs: MarkdownPiece[][] = [];
  for (const piece of pieces) {
    if (piece.continuesParagraph) paragraphs.at(-1)!.push(piece);
    else paragraphs.push([piece]);
  }
  return paragraphs;
}

interface PieceProps {
  piece: MarkdownPiece;
  components: Components;
  /** Without the paragraph around it. */
  inline: boolean;
  id: string;
}

const Piece = memo(function Piece({ piece, components, inline, id }: PieceProps) {
  const tree = toHast(piece.tree, { handlers: { html: showHtml }, clobberPrefix: `${id}-` });
  secureAddresses(tree);
  setDirections(tree);
  return toJsxRuntime(tree, {
    Fragment,
    jsx,
    jsxs,
    ignoreInvalidStyle: true,
    components: inline ? { ...components, p: Contents } : components,
  });
});

function Contents({ children }: { children?: ReactNode }) {
  return children;
}

function showHtml(_: State, { value }: Html) {
  return { type: 'text' as const, value };
}

/** Keeps only addresses that can do no more than load a page or a picture. */
function secureAddresses(node: Nodes) {
  if (node.type === 'element') {
    const { href, src } = node.properties;
    // An empty address would be that of the page.
    if (typeof href === 'string') node.properties.href = defaultUrlTransform(href) || undefined;
    if (typeof src === 'string' && !/^(?:data:image\/|blob:)/i.test(src))
      node.properties.src = defaultUrlTransform(src) || undefined;
  }
  if ('children' in node) node.children.forEach(secureAddresses);
}

/** The text and the language of a code block, from what stands in its `pre` element. */
export function codeBlockOf({ children }: ComponentProps<'pre'>): { text: string; className: string } {
  const { props } = children as ReactElement<{ className?: string; children?: string }>;
  return { text: props.children ?? '', className: props.className ?? '' };
}
