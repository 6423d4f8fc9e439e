import { useEffect, useState } from 'react';
import { invokeErrorMessage } from '../../kit/invokeErrorMessage.ts';
import { useLatest } from '../../kit/useLatest.ts';

interface SearchOptions<Found> {
  /** Another text is another search; null searches nothing. */
  question: string | null;
  /** Milliseconds without a change before it begins. */
  delay: number;
  search(): Promise<Found>;
  /** What to say of a failure that doesn't explain itself. */
  failure: string;
}

export interface SearchOutcome<Found> {
  question: string;
  found?: Found;
  error?: string;
}

/** Searches while the user types. Only the answer to the latest question counts; until it is there, `outcome` stays that
 *  of an earlier one, unless nothing was searched for in between. */
export function useSearch<Found>({ question, delay, search, failure }: SearchOptions<Found>) {
  const [outcome, setOutcome] = useState<SearchOutcome<Found> | null>(null);
  if (question === null && outcome) setOutcome(null);
  const latest = useLatest({ search, failure });
  useEffect(() => {
    if (question === null) return;
    let isWanted = true;
    const settle = (result: Omit<SearchOutcome<Found>, 'question'>) => {
      if (isWanted) setOutcome({ question, ...result });
    };
    const timer = setTimeout(() => {
      latest.current.search().then(
        found => settle({ found }),
        error => settle({ error: invokeErrorMessage(error, latest.current.failure) }),
      );
    }, delay);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [question, delay, latest]);
  return { outcome, isSearching: question !== null && outcome?.question !== question };
}
