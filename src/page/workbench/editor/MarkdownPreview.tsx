import { useLayoutEffect, useRef, type ComponentProps, type MouseEvent } from 'react';
import type { Components } from 'hast-util-to-jsx-runtime';
import { CodeBlock } from '../../chat/code/CodeBlock.tsx';
import { codeBlockOf, Markdown } from '../../chat/markdown/Markdown.tsx';
import { MissingPicture } from '../../chat/markdown/TextPicture.tsx';
import { ForeignPicture } from '../../kit/ForeignPicture.tsx';
import { isWebAddress, openExternal } from '../../kit/openExternal.ts';
import './MarkdownPreview.css';

interface MarkdownPreviewProps {
  content: string;
  /** The place in the document belongs to it, and lasts as long as this object. */
  placeKey: object;
}

const scrollTops = new WeakMap<object, number>();

/** A project's document. Whoever wrote it may not be trusted, and this page can do everything that its user can. */
export function MarkdownPreview({ content, placeKey }: MarkdownPreviewProps) {
  const scroller = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    scroller.current!.scrollTop = scrollTops.get(placeKey) ?? 0;
  }, [placeKey]);
  return (
    <div
      ref={scroller}
      className="markdown-preview"
      tabIndex={0}
      onScroll={({ currentTarget }) => scrollTops.set(placeKey, currentTarget.scrollTop)}
    >
      <div className="prose">
        <Markdown text={content} components={components} />
      </div>
    </div>
  );
}

const components: Components = { a: DocumentLink, img: Picture, pre: Code };

function Code(props: ComponentProps<'pre'>) {
  const { text, className, manyFonts } = codeBlockOf(props);
  return (
    <div className="md-pre">
      <CodeBlock className={className || 'language-text'} initialLines={Infinity} manyFonts={manyFonts}>
        {text}
      </CodeBlock>
    </div>
  );
}

/** Only addresses of the web, and places in the document. Any other would lead the application itself away. */
function DocumentLink({ href = '', children, ...props }: ComponentProps<'a'>) {
  const isWeb = isWebAddress(href);
  if (!isWeb && !href.startsWith('#')) return <span title={href}>{children}</span>;
  const follow = (event: MouseEvent<HTMLElement>) => {
    // The right button opens the menu.
    if (event.button === 2) return;
    event.preventDefault();
    if (isWeb) void openExternal(href);
    else placeInDocument(event.currentTarget.closest('.prose')!, href)?.scrollIntoView({ block: 'start' });
  };
  return (
    <a {...props} href={href} title={isWeb ? href : undefined} onClick={follow} onAuxClick={follow}>
      {children}
    </a>
  );
}

function placeInDocument(document: Element, href: string): Element | undefined {
  const name = decoded(href.slice(1));
  const byId = document.querySelector(`[id="${CSS.escape(name)}"]`);
  if (byId) return byId;
  const countBySlug = new Map<string, number>();
  for (const heading of document.querySelectorAll('h1, h2, h3, h4, h5, h6')) {
    const slug = headingSlug(heading.textContent);
    const count = countBySlug.get(slug) ?? 0;
    countBySlug.set(slug, count + 1);
    if (name.toLowerCase() === (count ? `${slug}-${count}` : slug)) return heading;
  }
  return undefined;
}

function decoded(text: string) {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** As documents refer to their headings everywhere. */
const headingSlug = (text: string) =>
  text
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{N}\p{M}\s_-]/gu, '')
    .replace(/\s/g, '-');

/** The page loads no pictures from elsewhere; their words take their place. */
function Picture({ src = '', alt, title }: ComponentProps<'img'>) {
  const address = String(src);
  const words = <MissingPicture title={title ?? address.slice(0, 200)}>{alt || 'Picture'}</MissingPicture>;
  if (!/^data:image\//i.test(address)) return words;
  return <ForeignPicture src={address} alt={alt} title={title} instead={words} />;
}
