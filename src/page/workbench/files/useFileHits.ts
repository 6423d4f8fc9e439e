import { useEffect, useId, useLayoutEffect, useRef, useState, type KeyboardEvent } from 'react';
import type { QuickOpenHit } from '../../../protocol/workspace/workspaceFiles.ts';
import { awaitWhatIsFound, stayWhereNothingIsFound } from '../../keyboard/awaitedPlace.ts';
import { untilWordEnds } from '../../keyboard/lastInput.ts';
import { useLatest } from '../../kit/react/useLatest.ts';
import { readQuickOpenRecents, rememberQuickOpenRecent } from './quickOpenRecents.ts';
import { useSearch, type SearchOutcome } from './useSearch.ts';

interface FileHitsOptions {
  workspaceRoot: string;
  /** Null searches nothing. */
  query: string | null;
  delay: number;
  limit: number;
  /** What an earlier query has found stays until there is an answer. */
  keepsEarlier?: boolean;
  /** What to say of a failure that doesn't explain itself. */
  failure: string;
  onOpen(relativePath: string): void;
}

export type FileHits = ReturnType<typeof useFileHits>;

const NONE: QuickOpenHit[] = [];

/** Files found by name, one of which is selected by the keys of the search field. */
export function useFileHits(options: FileHitsOptions) {
  const { workspaceRoot, query, delay, limit, keepsEarlier = false, failure, onOpen } = options;
  const id = useId();
  const { outcome, isSearching } = useSearch({
    question: query,
    delay,
    search: () =>
      orvanteelDesktop.searchWorkspaceFiles({
        workspaceRoot,
        query: query!,
        recentPaths: readQuickOpenRecents(workspaceRoot),
        limit,
      }),
    failure,
  });
  const hits = (isSearching && !keepsEarlier ? null : outcome?.found) ?? NONE;
  // Each answer begins with its first hit.
  const [selection, setSelection] = useState<{ of: SearchOutcome<QuickOpenHit[]> | null; index: number }>();
  const selectedIndex = selection?.of === outcome ? (selection?.index ?? 0) : 0;
  const select = (index: number) => setSelection({ of: outcome, index });

  const open = (hit: QuickOpenHit | undefined) => {
    if (!hit) return;
    rememberQuickOpenRecent(workspaceRoot, hit.relativePath);
    onOpen(hit.relativePath);
  };
  /** Enter, pressed before the answer was there, is about what will be found. */
  const enteredQuery = useRef<string>(null);
  const latestOpen = useLatest(open);
  useEffect(() => {
    if (!outcome || outcome.question !== enteredQuery.current) return;
    enteredQuery.current = null;
    const hit = outcome.found?.[0];
    // With its dialog an input method would lose the word that it is in.
    if (hit) void untilWordEnds().then(() => latestOpen.current(hit));
    else stayWhereNothingIsFound();
  }, [outcome, latestOpen]);
  // Enter may come right behind the last letter, before any other effect.
  useLayoutEffect(() => {
    enteredQuery.current = null;
  }, [query]);

  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (event.key === 'Enter') {
      if (isSearching) {
        enteredQuery.current = query;
        awaitWhatIsFound();
      } else open(hits[selectedIndex]);
    } else if (step && hits.length > 0) {
      select((selectedIndex + step + hits.length) % hits.length);
    } else {
      return;
    }
    event.preventDefault();
  };
  /** Tells assistive technology, on the search field, what its keys do in the list. */
  const fieldProps = hits.length > 0 && {
    'aria-controls': id,
    'aria-activedescendant': `${id}-${selectedIndex}`,
  };
  const error = isSearching ? undefined : outcome?.error;
  return { id, hits, selectedIndex, select, open, isSearching, error, onKeyDown, fieldProps };
}
