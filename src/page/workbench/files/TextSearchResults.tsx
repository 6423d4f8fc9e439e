/*
 * Shows the result of a text search as one flat list, in which a file's header row is followed by
 * a row for each of its matches. Headers and matches share that list because the windowed rows
 * take a single array with a height for each row. Pressing a header adds its path to the set of
 * closed files or removes it, and the rows are built again without or with the matches. Pressing a
 * match reports its file and line to the caller.
 */
import { useMemo, useState } from 'react';
import { ChevronRight } from 'lucide-react';
import type {
  TextSearchFile,
  TextSearchMatch,
  TextSearchResult,
} from '../../../protocol/workspace/workspaceFiles.ts';
import { FileTypeIcon } from '../../kit/controls/FileTypeIcon.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { RevealedName } from '../../kit/text/RevealedName.tsx';
import { WindowedRows } from '../../kit/scrolling/WindowedRows.tsx';
import { FolderPath } from './FolderPath.tsx';
import { HighlightedMatchText } from './HighlightedMatchText.tsx';

interface TextSearchResultsProps {
  result: TextSearchResult;
  onOpenMatch(relativePath: string, line: number): void;
}

/**
 * Without `match` the row is the header of its file.
 */
type ResultRow = { file: TextSearchFile; match?: TextSearchMatch };

/** The matching lines below the files that they are in. */
export function TextSearchResults({ result, onOpenMatch }: TextSearchResultsProps) {
  const { files, matchCount, fileCount, truncated } = result;
  // Holds the closed files rather than the open ones, so a file that a later result brings in
  // starts open.
  const [closedFiles, setClosedFiles] = useState<ReadonlySet<string>>(() => new Set());
  const rows = useMemo(
    () =>
      files.flatMap((file): ResultRow[] => [
        { file },
        ...(closedFiles.has(file.relativePath) ? [] : file.matches.map(match => ({ file, match }))),
      ]),
    [files, closedFiles],
  );
  // Has to stay below the hooks, which must run in the same order on every render.
  if (matchCount === 0) return <p>No matches.</p>;
  const toggle = (path: string) => {
    // A changed copy, since React would take the same set for no change and the memoized rows
    // would stay as they were.
    const closed = new Set(closedFiles);
    if (!closed.delete(path)) closed.add(path);
    setClosedFiles(closed);
  };
  return (
    <>
      <p role="status">
        {matchCount} matching {matchCount === 1 ? 'line' : 'lines'} in {fileCount}{' '}
        {fileCount === 1 ? 'file' : 'files'}
        {truncated && ' · showing the first ones'}
      </p>
      <WindowedRows
        rows={rows}
        keyOf={({ file, match }) => `${match?.line ?? ''}:${file.relativePath}`}
        heightOf={({ match }) => (match ? 24 : 28)}
      >
        {({ file, match }) =>
          match ? (
            <button
              type="button"
              className="text-match"
              onClick={() => onOpenMatch(file.relativePath, match.line)}
            >
              <span className="text-match-line">{match.line}</span>
              <HighlightedMatchText {...match} />
            </button>
          ) : (
            <FileHeader
              file={file}
              isOpen={!closedFiles.has(file.relativePath)}
              onToggle={() => toggle(file.relativePath)}
            />
          )
        }
      </WindowedRows>
    </>
  );
}

function FileHeader({ file, isOpen, onToggle }: { file: TextSearchFile; isOpen: boolean; onToggle(): void }) {
  const { relativePath, matches } = file;
  // For `src/a.ts` this is 4, which gives the name `a.ts` and the folder `src`. For `a.ts` it is
  // 0, and `Math.max` keeps the end of the folder's slice from becoming -1, which would show `a.t`
  // as the folder.
  const nameStart = relativePath.lastIndexOf('/') + 1;
  const name = relativePath.slice(nameStart);
  return (
    <button
      type="button"
      className="text-match-file"
      title={relativePath}
      aria-expanded={isOpen}
      onClick={onToggle}
    >
      <Icon of={ChevronRight} size={14} />
      <FileTypeIcon name={name} />
      <span>
        <RevealedName name={name} />
      </span>
      <FolderPath path={relativePath.slice(0, Math.max(nameStart - 1, 0))} />
      <span className="text-match-count">{matches.length}</span>
    </button>
  );
}
