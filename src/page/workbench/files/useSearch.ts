import { useCallback, useEffect, useState } from 'react';
import { invokeErrorMessage } from '../../kit/requests/invokeErrorMessage.ts';
import { useLatest } from '../../kit/react/useLatest.ts';

interface SearchOptions<Found> {
  /** Another text is another search; null searches nothing. */
  question: string | null;
  /** Milliseconds without a change before it begins. */
  delay: number;
  search(): Promise<Found>;
  /** What to say of a failure that doesn't explain itself. */
  failure: string;
  /** Another number when there may be something else to find. What was found stays until that is there. */
  refreshToken?: number;
}

export interface SearchOutcome<Found> {
  question: string;
  /** As the search began. */
  refreshToken: number;
  found?: Found;
  error?: string;
}

/** Agents and tools write many files in a row. */
const RENEWAL_DELAY_MS = 500;

/** Searches while the user types. Only the answer to the latest question counts; until it is there, `outcome` stays that
 *  of an earlier one, unless nothing was searched for in between. */
export function useSearch<Found>(options: SearchOptions<Found>) {
  const { question, delay, search, failure, refreshToken = 0 } = options;
  const [outcome, setOutcome] = useState<SearchOutcome<Found> | null>(null);
  if (question === null && outcome) setOutcome(null);
  const latest = useLatest({ search, failure, refreshToken });
  const begin = useCallback(
    (question: string, delay: number) => {
      let isWanted = true;
      const timer = setTimeout(() => {
        const { search, failure, refreshToken } = latest.current;
        const settle = (result: Pick<SearchOutcome<Found>, 'found' | 'error'>) => {
          if (isWanted) setOutcome({ question, refreshToken, ...result });
        };
        search().then(
          found => settle({ found }),
          error => settle({ error: invokeErrorMessage(error, failure) }),
        );
      }, delay);
      return () => {
        isWanted = false;
        clearTimeout(timer);
      };
    },
    [latest],
  );
  useEffect(() => (question === null ? undefined : begin(question, delay)), [question, delay, begin]);
  const isOutdated = outcome?.question === question && outcome?.refreshToken !== refreshToken;
  useEffect(
    () => (question !== null && isOutdated ? begin(question, RENEWAL_DELAY_MS) : undefined),
    [question, isOutdated, refreshToken, begin],
  );
  return { outcome, isSearching: question !== null && outcome?.question !== question };
}
