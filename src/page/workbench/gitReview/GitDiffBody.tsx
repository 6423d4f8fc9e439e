import { memo, useMemo } from 'react';
import type { GitFileDiff } from '../../../protocol/workspace/git.ts';
import { escapeHtml } from '../../../protocol/values/values.ts';
import { HighlightedCode } from '../../chat/code/HighlightedCode.tsx';
import { languageOfPath } from '../../chat/code/languageOfPath.ts';
import { useHighlightedLines } from '../../chat/code/useHighlightedLines.ts';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import { WindowedRows } from '../../kit/scrolling/WindowedRows.tsx';
import { parseUnifiedDiff, type GitDiffRow } from './unifiedDiff.ts';
import { markDiffWords, pairChangedLines, wordDiff } from './wordDiff.ts';
import './GitDiffBody.css';

/** Rows that are drawn, or left out, together. */
interface Block {
  start: number;
  rows: GitDiffRow[];
}

const BLOCK_LENGTH = 40;
/** As long as nothing wraps. */
const ROW_HEIGHT = 20;
/** Colours for more than that take the highlighter seconds, in which nothing else gets any. */
const MOST_COLOURED = 500_000;

interface GitDiffBodyProps {
  /** Null while it is read. */
  result: GitFileDiff | null;
  relativePath: string;
}

/** The changes of one file. */
export const GitDiffBody = memo(function GitDiffBody({ result, relativePath }: GitDiffBodyProps) {
  const rows = useMemo(() => parseUnifiedDiff(result), [result]);
  const blocks = useMemo(() => blocksOf(rows), [rows]);
  const htmlOfRow = useHtmlOfRows(rows, relativePath);
  if (!result) {
    return (
      <div className="git-diff-loading">
        <Spinner label="Loading changes" />
      </div>
    );
  }
  const lastLine = rows.reduce((last, row) => Math.max(last, numberOf(row) ?? 0), 0);
  return (
    <div className="git-diff" style={{ '--digits': String(lastLine).length }}>
      <WindowedRows
        rows={blocks}
        keyOf={block => block.start}
        heightOf={block => block.rows.length * ROW_HEIGHT}
      >
        {block => <DiffBlock block={block} htmlOfRow={htmlOfRow} />}
      </WindowedRows>
      {result.truncated && <p className="git-diff-note">Preview truncated.</p>}
    </div>
  );
});

interface DiffBlockProps {
  block: Block;
  /** Null while the colours are on their way. */
  htmlOfRow: ((index: number) => string) | null;
}

const DiffBlock = memo(function DiffBlock({ block, htmlOfRow }: DiffBlockProps) {
  return block.rows.map((row, place) => {
    const isCode = row.kind !== 'collapsed' && row.kind !== 'meta';
    return (
      <div key={place} className="git-diff-row" data-kind={row.kind}>
        {isCode && <span className="git-diff-number">{numberOf(row)}</span>}
        <HighlightedCode
          html={
            isCode && htmlOfRow && row.text ? htmlOfRow(block.start + place) : escapeHtml(row.text || ' ')
          }
        />
      </div>
    );
  });
});

/** Answers each row's text in its colours and with the changed words marked, which is done only for rows that are
 *  drawn. */
function useHtmlOfRows(rows: GitDiffRow[], relativePath: string) {
  // Each row is a line, so that the highlighter's lines are the rows.
  const code = useMemo(
    () => rows.map(({ kind, text }) => (kind === 'collapsed' || kind === 'meta' ? '' : text)).join('\n'),
    [rows],
  );
  const language = code.length > MOST_COLOURED ? 'text' : languageOfPath(relativePath);
  const highlighted = useHighlightedLines(code, language);
  return useMemo(() => {
    const lines = highlighted?.split('\n') ?? [];
    if (lines.length < rows.length) return null;
    const pairOfRow = new Map(pairChangedLines(rows).flatMap(pair => pair.map(row => [row, pair] as const)));
    return (index: number) => {
      const pair = pairOfRow.get(index);
      if (!pair) return lines[index]!;
      const [removed, added] = pair;
      const changes = wordDiff(rows[removed]!.text, rows[added]!.text);
      return markDiffWords(lines[index]!, changes[index === removed ? 0 : 1]);
    };
  }, [rows, highlighted]);
}

function numberOf(row: GitDiffRow): number | undefined {
  return row.kind === 'removed' ? row.oldLine : 'newLine' in row ? row.newLine : undefined;
}

function blocksOf(rows: GitDiffRow[]): Block[] {
  return Array.from({ length: Math.ceil(rows.length / BLOCK_LENGTH) }, (_, block) => {
    const start = block * BLOCK_LENGTH;
    return { start, rows: rows.slice(start, start + BLOCK_LENGTH) };
  });
}
