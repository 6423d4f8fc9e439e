/*
 * Draws the diff of one file as a card that starts with a few lines and unfolds to all that are
 * stored. Lines appear at once as escaped text; useHighlightedDiff swaps in the colours when it
 * has them for the whole diff, either straight from the cache or after highlightCached has
 * answered. linesToFirstChange works out a starting count that can be handed in as initialLines.
 */
import { useEffect, useMemo, useState } from 'react';
import { ChevronsDownUp, ChevronsUpDown } from 'lucide-react';
import { escapeHtml } from '../../../protocol/values/values.ts';
import { Badge } from '../../kit/controls/Badge.tsx';
import { IconButton } from '../../kit/controls/Button.tsx';
import { classNames } from '../../kit/react/classNames.ts';
import { DiffStats } from '../../kit/controls/DiffStats.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { needsManyFonts } from '../../kit/text/manyFonts.ts';
import { FileHeader } from './FileHeader.tsx';
import type { DiffContent, DiffLine } from '../../rows/types.ts';
import { cachedHighlight, highlightCached, transcriptOptions } from './highlight.ts';
import { HighlightedCode, linesOfHighlight } from './HighlightedCode.tsx';
import { languageOfPath } from './languageOfPath.ts';
import '../cards/Card.css';
import './DiffView.css';

interface DiffViewProps {
  /** Stands in for a name that the diff lacks. */
  filename: string;
  diffContent: DiffContent;
  /** So many are shown until the reader wants more. */
  initialLines?: number;
}

export function DiffView({ filename, diffContent, initialLines = 4 }: DiffViewProps) {
  const [expanded, setExpanded] = useState(false);
  const { diffLines, isNewFile } = diffContent;
  const path = diffContent.filename || filename;
  const htmlOfLines = useHighlightedDiff(diffLines, languageOfPath(path));
  // Nobody waits for the colours to read; they take the same room.
  const htmlOf = (index: number) => htmlOfLines?.[index] ?? escapeHtml(diffLines[index]!.content);
  const count = (type: DiffLine['type']) => diffLines.filter(line => line.type === type).length;
  // A count that comes with the diff wins, even when it is 0; the lines are counted only where it
  // is missing.
  const added = diffContent.added ?? count('add');
  const removed = diffContent.removed ?? count('del');
  // Decided once for the whole diff and handed to each line, so that HighlightedCode need not look
  // for itself.
  const manyFonts = useMemo(
    () => needsManyFonts(diffLines.map(line => line.content).join('\n')),
    [diffLines],
  );
  const isLong = diffLines.length > initialLines;
  // Clipped means that at least one line is left over, so the line at shownCount, drawn as a hint
  // of more, is there.
  const isClipped = isLong && !expanded;
  const shownCount = expanded ? diffLines.length : Math.min(diffLines.length, initialLines);
  const note = noteOf(diffContent);

  return (
    <div className="chat-card">
      <FileHeader path={path}>
        <DiffStats stats={{ additions: added, deletions: removed }} />
        {isNewFile && <Badge>new</Badge>}
      </FileHeader>
      {shownCount > 0 && (
        <div
          className="diff-body"
          data-state={expanded ? 'expanded' : isClipped ? 'clipped' : undefined}
          style={{ '--lines': shownCount }}
        >
          <div className="diff-lines" tabIndex={expanded ? 0 : undefined}>
            {diffLines.slice(0, shownCount).map((line, index) => (
              <Line key={index} line={line} html={htmlOf(index)} manyFonts={manyFonts} />
            ))}
          </div>
          {isClipped && (
            <div className="diff-more" aria-hidden>
              <Line line={diffLines[shownCount]!} html={htmlOf(shownCount)} manyFonts={manyFonts} />
            </div>
          )}
          {isLong && (
            <IconButton
              className="diff-toggle"
              name={expanded ? 'Collapse' : 'Expand'}
              aria-description={filename}
              aria-expanded={expanded}
              onClick={() => setExpanded(!expanded)}
            >
              <Icon of={expanded ? ChevronsDownUp : ChevronsUpDown} size={14} />
            </IconButton>
          )}
        </div>
      )}
      {note && <p className="diff-note">{note}</p>}
    </div>
  );
}

const CONTEXT_SHOWN = 1;
const CHANGES_SHOWN = 8;

/** So many lines are shown first that the reader sees what has changed: to the end of the first change, when it is short. */
export function linesToFirstChange({ diffLines }: DiffContent): number | undefined {
  const isChange = ({ type }: DiffLine) => type === 'add' || type === 'del';
  const start = diffLines.findIndex(isChange);
  // Passed on as initialLines, undefined lets the default of DiffView stand.
  if (start < 0) return undefined;
  // Counted from start, not from the top; -1 means that the change runs to the last line.
  const length = diffLines.slice(start).findIndex(line => !isChange(line));
  const end = length < 0 ? diffLines.length : start + length + CONTEXT_SHOWN;
  // With three lines of context and then twelve added ones, start is 3 and end is 16, so the limit
  // of 3 + 8 shows 11. The result can exceed the length of a very short diff, which DiffView evens
  // out.
  const shown = Math.max(4, Math.min(end, start + CHANGES_SHOWN));
  // One more line takes hardly more room than the sign that there is one.
  return shown === diffLines.length - 1 ? diffLines.length : shown;
}

function Line({ line: { type, content }, ...code }: { line: DiffLine; html: string; manyFonts: boolean }) {
  // A gap stands for left out code, so its text is drawn plainly and its html is not used.
  if (type === 'gap') return <div className="diff-gap">{content || '… code omitted …'}</div>;
  return (
    <pre className={classNames('diff-row', `diff-row-${type}`)}>
      <HighlightedCode {...code} />
    </pre>
  );
}

/** Null until the colours of all lines are known. Each is coloured by itself, since other diffs share many of them. */
function useHighlightedDiff(lines: DiffLine[], language: string): string[] | null {
  // Keeps the same object between renders; the memo and the effect below compare it by identity.
  const options = useMemo(() => transcriptOptions(language), [language]);
  // Holds the lines and options that the colours were made for, so that those of an earlier diff
  // are not drawn on a new one.
  const [ready, setReady] = useState<{ lines: DiffLine[]; options: object; html: string[] } | null>(null);
  const isReady = ready?.lines === lines && ready.options === options;
  const known = useMemo(() => {
    const html = lines.map(({ type, content }) =>
      type === 'gap' || !content ? content : linesOfKnown(cachedHighlight(content, options)),
    );
    // An empty result for a line that has content means that the cache lacks it, and one such line
    // makes the whole diff wait.
    return html.every((line, index) => line || !lines[index]!.content) ? html : null;
  }, [lines, options]);

  useEffect(() => {
    if (known) return;
    let isOld = false;
    const highlight = async ({ type, content }: DiffLine) => {
      if (type === 'gap' || !content) return content;
      try {
        // The frame is cut off because Line puts the code into an element of its own.
        return linesOfHighlight(await highlightCached(content, options));
      } catch {
        // One line that fails stays plain; a rejection here would keep the colours from all the
        // others.
        return escapeHtml(content);
      }
    };
    void Promise.all(lines.map(highlight)).then(html => {
      if (!isOld) setReady({ lines, options, html });
    });
    // Answers for lines that have since been replaced, or for a card that is gone, are dropped.
    return () => {
      isOld = true;
    };
  }, [known, lines, options]);

  // The memo does not look into the cache again when the colours arrive, so they are taken from
  // the state then.
  return known ?? (isReady ? ready.html : null);
}

function linesOfKnown(html: string) {
  return html && linesOfHighlight(html);
}

function noteOf({ diffUnavailable, noChanges, truncated }: DiffContent) {
  // The first that applies wins: a diff that is both unavailable and truncated is called
  // unavailable.
  if (diffUnavailable) return 'Diff preview unavailable';
  if (noChanges) return 'No content changes';
  return truncated ? 'Preview truncated; expansion shows stored lines only' : '';
}
