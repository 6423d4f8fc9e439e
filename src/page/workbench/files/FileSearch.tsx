/*
 * Puts a search field above the file tree and shows either matching file names or matches inside
 * files in the tree's place. Mode and query are shared by two searches, of which at most one gets
 * a question at a time; the other gets null. Requests from outside set the mode and query while
 * rendering, and are marked as handled once that render is committed. The tree stays mounted but
 * hidden during a search, so its state is there again when the field is cleared.
 */
import { useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { Search, TextSearch } from 'lucide-react';
import { IconButton } from '../../kit/controls/Button.tsx';
import { Icon } from '../../kit/controls/Icon.tsx';
import { hasGoneOn } from '../../keyboard/lastInput.ts';
import { SEARCH_FILES_SHORTCUT_LABEL } from '../../keyboard/shortcutLabels.ts';
import { Spinner } from '../../kit/controls/Spinner.tsx';
import { SearchField } from '../../kit/controls/SearchField.tsx';
import type { FileSearchRequest } from '../../state/data/workbenchTabs.ts';
import { FileHitList } from './FileHitList.tsx';
import { TextSearchResults } from './TextSearchResults.tsx';
import { useFileHits } from './useFileHits.ts';
import { useSearch } from './useSearch.ts';
import './FileSearch.css';

const FILE_SEARCH_NAME_LIMIT = 50;
/**
 * In milliseconds. Looking inside files is given the longer delay of the two.
 */
const NAME_DELAY_MS = 60;
const TEXT_DELAY_MS = 220;

interface FileSearchProps {
  workspaceRoot: string;
  /** Another number whenever the files may hold something else. */
  refreshToken: number;
  /** Each object is acted upon once. */
  request?: FileSearchRequest;
  onOpenMatch(relativePath: string, line?: number): void;
  /** Shown while nothing is searched for. */
  children: ReactNode;
}

/** Requests that were acted upon; the panel that they are made to comes and goes. */
const handledRequests = new WeakSet<FileSearchRequest>();

/** Looks for files by their names, or for text in them. */
export function FileSearch(props: FileSearchProps) {
  const { workspaceRoot, refreshToken, request, onOpenMatch, children } = props;
  const [mode, setMode] = useState<FileSearchRequest['mode']>('names');
  const [query, setQuery] = useState('');
  const fieldRef = useRef<HTMLInputElement>(null);
  const treeRef = useRef<HTMLDivElement>(null);
  const searchesText = mode === 'contents';
  // Spaces alone count as no search, so the tree stays in view.
  const wanted = query.trim();
  const isWanted = wanted !== '' && workspaceRoot !== '';

  const [latestRequest, setLatestRequest] = useState<FileSearchRequest>();
  // State is set while rendering, so the old mode is never painted for a new request.
  // `latestRequest` stops this from repeating in the next pass, as the request gets into
  // `handledRequests` only in the effect below. That set in turn stops a remounted panel, whose
  // `latestRequest` is empty, from taking up an old request again.
  if (request && request !== latestRequest && !handledRequests.has(request)) {
    // An empty query in the request leaves the typed one alone, except when going from text back
    // to names.
    setLatestRequest(request);
    setMode(request.mode);
    // No file is called like the text that was searched for.
    if (request.query || (searchesText && request.mode === 'names')) setQuery(request.query);
  }
  // At once, or the next key would go elsewhere.
  useLayoutEffect(() => {
    if (!request || handledRequests.has(request)) return;
    // Marked even if the field isn't selected below, so a request that came too late isn't made up
    // for later.
    handledRequests.add(request);
    if (!hasGoneOn(request.askedAt)) fieldRef.current!.select();
  }, [request]);

  const names = useFileHits({
    workspaceRoot,
    query: isWanted && !searchesText ? wanted : null,
    delay: NAME_DELAY_MS,
    limit: FILE_SEARCH_NAME_LIMIT,
    failure: 'Could not search file names.',
    // Passes on the path alone: a match by name has no line to go to.
    onOpen: relativePath => onOpenMatch(relativePath),
  });
  const texts = useSearch({
    question: isWanted && searchesText ? wanted : null,
    delay: TEXT_DELAY_MS,
    search: () => orvanteelDesktop.searchWorkspaceText({ workspaceRoot, query: wanted }),
    failure: 'Could not search files.',
    refreshToken,
  });
  const isSearching = names.isSearching || texts.isSearching;
  // Earlier results are put aside while a new text search runs, so they don't stand under words
  // that they don't belong to.
  const { outcome } = texts.isSearching ? {} : texts;
  const error = names.error ?? outcome?.error;
  // Another window's search has taken this one's place.
  const isReplaced = searchesText && error?.includes('replaced by a newer');

  return (
    <div className="file-search">
      <SearchField
        ref={fieldRef}
        icon={isSearching ? <Spinner label="Searching" /> : <Icon of={Search} size={14} />}
        action={
          <IconButton
            name="Search inside files"
            tooltip={
              searchesText ? 'Filter file names instead' : `Search in files (${SEARCH_FILES_SHORTCUT_LABEL})`
            }
            aria-pressed={searchesText}
            onClick={() => {
              // The query stays, so the same words are looked for in the other way at once.
              setMode(searchesText ? 'names' : 'contents');
              // The click may have taken the focus to the button, while typing should go on in the
              // field.
              fieldRef.current!.focus();
            }}
          >
            <Icon of={TextSearch} size={14} />
          </IconButton>
        }
        aria-label={searchesText ? 'Search inside files' : 'Filter files by name'}
        {...names.fieldProps}
        placeholder={searchesText ? 'Search in files' : 'Filter files'}
        value={query}
        onSearch={setQuery}
        onKeyDown={event => {
          if (event.key === 'Escape') {
            // Escape is used up here, whichever step it takes, and doesn't reach handlers further
            // out.
            event.stopPropagation();
            // Whoever leaves it goes on among the files.
            const file = treeRef.current!.querySelector<HTMLElement>('[tabindex="0"]');
            // One step for each press: the first clears the query, which also brings the tree
            // back. The next finds an empty field and goes to the tree's tab stop, or just leaves
            // the field if there is none.
            if (query) setQuery('');
            else if (file) file.focus();
            else event.currentTarget.blur();
          } else if (!searchesText && isWanted) {
            // Other keys go to the list of names only while it is in use; the text results get
            // none from here.
            names.onKeyDown(event);
          }
        }}
      />
      {wanted && (
        <div className="file-search-results">
          {error && !isReplaced && <p role="alert">{error}</p>}
          {!searchesText && !isSearching && !error && names.hits.length === 0 && <p>No files match.</p>}
          <FileHitList label="Matching files" found={names} hasTooltips />
          {outcome?.found && (
            <TextSearchResults key={outcome.question} result={outcome.found} onOpenMatch={onOpenMatch} />
          )}
        </div>
      )}
      <div ref={treeRef} className="file-search-tree" hidden={wanted !== ''}>
        {children}
      </div>
    </div>
  );
}
