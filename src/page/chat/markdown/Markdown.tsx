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
import { Square, SquareCheck } from 'lucide-react';
import { Icon } from '../../kit/controls/Icon.tsx';
import { TextInTurn } from '../../kit/text/TextInTurn.tsx';
import { directionOf } from './textDirection.ts';
import { linesFor } from './longTexts.ts';
import { LONGEST_PARAGRAPH } from './markdownBlocks.ts';
import { TextPicture } from './TextPicture.tsx';
import { MarkdownReader, type MarkdownPiece } from './markdownPieces.ts';
import './LongText.css';
import './Markdown.css';

interface MarkdownProps {
  text: string;
  /** More of it will come: then it costs only as much as the end that changes. */
  streaming?: boolean;
  /** It is a whole document, whose harmless HTML is drawn. */
  drawsHtml?: boolean;
  /** Drawn in place of the HTML elements of these names; the same object each time. */
  components?: Components;
}

/** Text with GitHub's Markdown. HTML in it is shown as it is written, unless it is to be drawn. */
export function Markdown({ text, streaming = false, drawsHtml, components }: MarkdownProps) {
  const id = useId();
  const [reader] = useState(() => new MarkdownReader(`${id}-`, { drawsHtml }));
  return <MarkdownPieces pieces={reader.read(text, streaming)} components={components} />;
}

interface MarkdownPiecesProps {
  pieces: readonly MarkdownPiece[];
  components?: Components;
}

export function MarkdownPieces({ pieces, components = noComponents }: MarkdownPiecesProps) {
  return paragraphsOf(pieces).map(([first, ...others]) => {
    const draw = (piece: MarkdownPiece, inline: boolean) => (
      <Piece key={piece.key ?? piece.start} piece={piece} components={components} inline={inline} />
    );
    if (others.length === 0) return draw(first!, false);
    return (
      <p key={first!.start} dir={directionOf(first!.tree) === 'rtl' ? 'rtl' : undefined}>
        {partsOfParagraph([first!, ...others]).map((part, index) => {
          const content = part.map(piece => draw(piece, true));
          if (index === 0) return content;
          return (
            <span key={part[0]!.start} className="near-view" style={{ '--lines': linesFor(PARAGRAPH_PART) }}>
              {content}
            </span>
          );
        })}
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

const PARAGRAPH_PART = 5000;

/** The browser lays out a paragraph as a whole whenever it grows. One without end is continued in parts, which it leaves
 *  alone. */
function partsOfParagraph(pieces: MarkdownPiece[]) {
  const parts: MarkdownPiece[][] = [[]];
  let end = pieces[0]!.start + LONGEST_PARAGRAPH;
  for (const piece of pieces) {
    if (piece.start >= end) {
      parts.push([]);
      end = piece.start + PARAGRAPH_PART;
    }
    parts.at(-1)!.push(piece);
  }
  return parts;
}

interface PieceProps {
  piece: MarkdownPiece;
  components: Components;
  /** Without the paragraph around it. */
  inline: boolean;
}

const Piece = memo(function Piece({ piece, components, inline }: PieceProps) {
  return toJsxRuntime(piece.tree, {
    Fragment,
    jsx,
    jsxs,
    ignoreInvalidStyle: true,
    components: {
      a: TextLink,
      img: TextPicture,
      input: TaskMark,
      span: Part,
      ...components,
      ...(inline && { p: Contents }),
    },
  });
});

function Part({ className, ...props }: ComponentProps<'span'>) {
  return className === 'in-turn' ? <TextInTurn {...props} /> : <span className={className} {...props} />;
}

/** The address may be quite another than the words say. */
function TextLink({ href, ...props }: ComponentProps<'a'>) {
  return <a {...props} href={href} title={href?.startsWith('#') ? undefined : href} />;
}

function Contents({ children }: { children?: ReactNode }) {
  return children;
}

/** The only field that Markdown knows: the mark of a task in a list. */
function TaskMark({ checked }: ComponentProps<'input'>) {
  return (
    <span
      className="task-mark"
      data-done={checked || undefined}
      role="img"
      aria-label={checked ? 'Done' : 'To do'}
    >
      <Icon of={checked ? SquareCheck : Square} />
    </span>
  );
}

interface CodeOfBlock {
  text: string;
  className: string;
  manyFonts?: boolean;
}

/** The text and the language of a code block, from what stands in its `pre` element. */
export function codeBlockOf({ children }: ComponentProps<'pre'>): CodeOfBlock {
  const { props } = children as ReactElement<{
    className?: string;
    children?: string;
    'data-many-fonts'?: boolean;
  }>;
  const { className = '', children: text = '', 'data-many-fonts': manyFonts } = props;
  return { text, className, manyFonts };
}
