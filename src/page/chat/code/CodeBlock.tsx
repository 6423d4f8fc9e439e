import { useState } from 'react';
import { Check, ChevronsDownUp, ChevronsUpDown, Copy } from 'lucide-react';
import { escapeHtml } from '../../../protocol/values/values.ts';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { useCopy } from '../../kit/text/useCopy.ts';
import { highlightCached, transcriptOptions } from './highlight.ts';
import { HighlightedCode } from './HighlightedCode.tsx';
import { useHighlightedLines } from './useHighlightedLines.ts';
import './CodeBlock.css';

const INITIAL_LINES = 12;

interface CodeBlockProps {
  children: string;
  /** "language-" and the language. */
  className?: string;
  /** So many are shown until the reader wants more. */
  initialLines?: number;
  /** The text that it stands in needs many fonts. */
  manyFonts?: boolean;
}

export function CodeBlock({
  children,
  className = '',
  initialLines = INITIAL_LINES,
  manyFonts,
}: CodeBlockProps) {
  const [expanded, setExpanded] = useState(false);
  const { copied, copy } = useCopy(1200);
  const { text, lines, language } = read(children, className);
  const isLong = lines.length > initialLines;
  const shown = expanded || !isLong ? lines : lines.slice(0, initialLines);
  const code = shown.join('\n');
  // Nobody waits for the colours to read; they take the same room.
  const html = useHighlightedLines(code, language) ?? escapeHtml(code);

  return (
    <div className="code-block" data-long={isLong || undefined} style={{ '--lines': shown.length }}>
      <div className="code-head">
        <span className="code-language">{language}</span>
        <span role="status">{copied && 'Copied!'}</span>
        {isLong && (
          <IconButton
            name={expanded ? 'Collapse' : 'Expand'}
            aria-description="Code"
            aria-expanded={expanded}
            onClick={() => setExpanded(!expanded)}
          >
            <Icon of={expanded ? ChevronsDownUp : ChevronsUpDown} size={14} />
          </IconButton>
        )}
        <IconButton name="Copy code" onClick={() => void copy(text)}>
          <Icon of={copied ? Check : Copy} size={14} />
        </IconButton>
      </div>
      <pre tabIndex={0}>
        <HighlightedCode html={html} manyFonts={manyFonts} />
        {shown !== lines && (
          <span className="folded-text" data-text={`\n${lines.slice(initialLines).join('\n')}`} />
        )}
      </pre>
      {isLong && !expanded && (
        <button type="button" className="code-expand" aria-expanded={false} onClick={() => setExpanded(true)}>
          … (expand)
        </button>
      )}
    </div>
  );
}

/** Has the colours of a block's first lines made, so that they are there once it is shown. */
export function prepareCodeBlock(code: string, className: string) {
  const { lines, language } = read(code, className);
  // One that fails is tried again, and reported, when the block is shown.
  highlightCached(lines.slice(0, INITIAL_LINES).join('\n'), transcriptOptions(language)).catch(() => {});
}

function read(code: string, className: string) {
  const text = code.replace(/(?<![\r\n])[\r\n]+$/, '');
  return { text, lines: text.split(/\r?\n/), language: className.replace(/^language-/, '') };
}
