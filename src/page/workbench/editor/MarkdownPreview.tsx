import {
  createContext,
  useContext,
  useLayoutEffect,
  useRef,
  type ComponentProps,
  type MouseEvent,
} from 'react';
import type { Components } from 'hast-util-to-jsx-runtime';
import { splitFrontMatter } from '../../../protocol/values/frontMatter.ts';
import {
  parseResponseFileLink,
  type ResponseFileLink,
} from '../../../protocol/conversation/responseFileLink.ts';
import { fileHref } from '../../chat/cards/FileLink.tsx';
import { CodeBlock } from '../../chat/code/CodeBlock.tsx';
import { codeBlockOf, Markdown } from '../../chat/markdown/Markdown.tsx';
import { MissingPicture, PictureFolder, TextPicture } from '../../chat/markdown/TextPicture.tsx';
import { useLatest } from '../../kit/react/useLatest.ts';
import { isWebAddress, openExternal } from '../../kit/requests/openExternal.ts';
import { pathFromDocument } from '../../state/data/workspacePaths.ts';
import type { EditorLocation } from './FileEditor.ts';
import { useAskedFocus } from '../../keyboard/askedFocus.ts';
import './MarkdownPreview.css';

interface MarkdownPreviewProps {
  content: string;
  /** The place in the document belongs to it, and lasts as long as this object. */
  placeKey: object;
  workspaceRoot: string;
  relativePath: string;
  /** Whoever has asked for it reads it by keyboard. */
  location?: EditorLocation;
  /** They write in it, too. */
  onShowText?: () => void;
  onOpenLink(link: ResponseFileLink): void;
}

/** What the links and pictures in it need to know. */
const Document = createContext({ relativePath: '', onOpenLink: (_: ResponseFileLink) => {} });

const scrollTops = new WeakMap<object, number>();

/** A project's document. Whoever wrote it may not be trusted, and this page can do everything that its user can. */
export function MarkdownPreview(props: MarkdownPreviewProps) {
  const { content, placeKey, workspaceRoot, relativePath, location, onShowText, onOpenLink } = props;
  const { body } = splitFrontMatter(content);
  const frontMatter = content.slice(0, content.length - body.length).replace(/^---\r?\n|\r?\n---\s*$/g, '');
  const scroller = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    scroller.current!.scrollTop = scrollTops.get(placeKey) ?? 0;
  }, [placeKey]);
  useAskedFocus(scroller, location, useLatest(onShowText));
  return (
    <div
      ref={scroller}
      className="markdown-preview"
      tabIndex={0}
      onScroll={({ currentTarget }) => scrollTops.set(placeKey, currentTarget.scrollTop)}
    >
      <PictureFolder value={workspaceRoot}>
        <Document value={{ relativePath, onOpenLink }}>
          <div className="prose">
            {frontMatter && (
              <div className="md-pre">
                <CodeBlock className="language-yaml">{frontMatter}</CodeBlock>
              </div>
            )}
            <Markdown text={body} drawsHtml components={components} />
          </div>
        </Document>
      </PictureFolder>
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

/** To the web, to a place in the document, or to a file. Any other would lead the application itself away. */
function DocumentLink({ href = '', children, ...props }: ComponentProps<'a'>) {
  const { onOpenLink } = useContext(Document);
  const isWeb = isWebAddress(href);
  const isPlace = href.startsWith('#');
  // What stands behind it is a place in that file.
  const file = parseResponseFileLink(/^[^#]+#L\d+$/.test(href) ? href : href.replace(/[?#].*/, ''));
  if (!isWeb && !isPlace && !file) return <span title={href || undefined}>{children}</span>;
  const follow = (event: MouseEvent<HTMLElement>) => {
    // The right button opens the menu.
    if (event.button === 2) return;
    event.preventDefault();
    if (isWeb) void openExternal(href);
    else if (file) onOpenLink(file);
    else placeInDocument(event.currentTarget.closest('.prose')!, href)?.scrollIntoView({ block: 'start' });
  };
  return (
    <a {...props} href={href} title={isPlace ? undefined : href} onClick={follow} onAuxClick={follow}>
      {children}
    </a>
  );
}

function placeInDocument(document: Element, href: string): Element | undefined {
  const name = decoded(href.slice(1));
  const byId = document.querySelector(`:is([id="${CSS.escape(name)}"], [data-name="${CSS.escape(name)}"])`);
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

/** Those of the project. Nothing is loaded from the web for a document; words take the place of such a picture. */
function Picture({ src = '', alt, title, ...props }: ComponentProps<'img'>) {
  const { relativePath } = useContext(Document);
  const address = String(src);
  if (isWebAddress(address))
    return <MissingPicture title={title ?? address}>{alt || 'Picture'}</MissingPicture>;
  const file = parseResponseFileLink(address.replace(/[?#].*/, ''));
  const place = file ? fileHref(pathFromDocument(relativePath, file.path)) : address;
  return <TextPicture {...props} src={place} alt={alt} title={title} />;
}
