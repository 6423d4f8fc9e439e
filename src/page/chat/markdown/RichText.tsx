import { createContext, useContext, useEffect, type KeyboardEvent, type ReactNode } from 'react';
import type { Components } from 'hast-util-to-jsx-runtime';
import { RevealedName, RevealedNames } from '../../kit/text/RevealedName.tsx';
import { needsManyFonts, partsInTurn } from '../../kit/text/manyFonts.ts';
import { TextInTurn } from '../../kit/text/TextInTurn.tsx';
import { carryOut } from '../../kit/requests/pageActions.ts';
import { CodeBlock, prepareCodeBlock } from '../code/CodeBlock.tsx';
import { CodeSkeleton } from '../code/CodeSkeleton.tsx';
import { fileLinkTarget, looksLikePath, shortFileName } from './fileLinks.ts';
import { codeBlockOf, Markdown } from './Markdown.tsx';
import { readableText } from './streamingText.ts';

interface RichTextProps {
  text: string;
  streaming?: boolean;
  /** The project's files, which inline code can name. */
  fileList: readonly string[];
}

/** What the agent writes: code in its colours, and the names of files open them. */
export function RichText({ text, streaming = false, fileList }: RichTextProps) {
  return (
    <FileList value={fileList}>
      <IsStreaming value={streaming}>
        <Markdown
          text={streaming ? readableText(text) : text}
          streaming={streaming}
          components={components}
        />
      </IsStreaming>
    </FileList>
  );
}

// Read where they are needed, so that a change draws only the code again.
const FileList = createContext<readonly string[]>([]);
const IsStreaming = createContext(false);

const components: Components = { pre: BlockCode, code: InlineCode };

function BlockCode(props: { children?: ReactNode }) {
  const { text, className, manyFonts } = codeBlockOf(props);
  const streaming = useContext(IsStreaming);
  const language = className.startsWith('language-') ? className : 'language-text';
  useEffect(() => {
    if (streaming) prepareCodeBlock(text, language);
  }, [streaming, text, language]);
  return (
    <div className="md-pre">
      {streaming ? (
        <CodeSkeleton text={text} language={className.replace('language-', '') || 'code'} />
      ) : (
        <CodeBlock className={language} manyFonts={manyFonts}>
          {text}
        </CodeBlock>
      )}
    </div>
  );
}

function InlineCode({ children, className }: { children?: ReactNode; className?: string }) {
  const fileList = useContext(FileList);
  const text = String(children ?? '');
  if (!looksLikePath(text)) {
    return (
      <code className={className}>
        {typeof children === 'string' ? <CodeInSentence text={text} /> : children}
      </code>
    );
  }
  const path = fileLinkTarget(text, fileList);
  if (!path) {
    return (
      <code className="file-link" title={text}>
        <RevealedName name={text} />
      </code>
    );
  }
  return <FileLink path={path} name={shortFileName(path, fileList)} />;
}

/** A browser breaks the line before and behind a real button, also where only a comma follows. */
function FileLink({ path, name }: { path: string; name: string }) {
  const folders = path.slice(0, -name.length);
  return (
    <span
      ref={beginNoSelection}
      role="button"
      tabIndex={0}
      className="file-link"
      data-short={SHORT_NAME.test(name) || undefined}
      aria-label={path}
      title={path}
      onClick={() => carryOut({ type: 'openFile', path })}
      onKeyDown={pressByKey}
      onKeyUp={pressByKey}
    >
      {/* Not seen, but copied. */}
      {folders && <span className="file-link-folders">{folders}</span>}
      <RevealedName name={name} />
    </span>
  );
}

/** Has room in any line. East Asian letters are twice as wide. */
const SHORT_NAME = /^[\0-\u052f]{1,29}$/;

/** Whoever moves the mouse a little while they press it opens the file all the same, and selects nothing. */
function beginNoSelection(element: HTMLElement | null) {
  const prevent = (event: Event) => event.preventDefault();
  element?.addEventListener('selectstart', prevent);
  return () => element?.removeEventListener('selectstart', prevent);
}

/** As a real button does it: the file would take the next spaces of a key that is still held. */
function pressByKey(event: KeyboardEvent<HTMLElement>) {
  const { key, type, currentTarget } = event;
  if (key !== 'Enter' && key !== ' ') return;
  event.preventDefault();
  if (type === (key === ' ' ? 'keyup' : 'keydown')) currentTarget.click();
}

function CodeInSentence({ text }: { text: string }) {
  if (!needsManyFonts(text)) return <RevealedNames text={text} />;
  return partsInTurn(text).map((part, index) => (
    <TextInTurn key={index}>
      <RevealedNames text={part} />
    </TextInTurn>
  ));
}
