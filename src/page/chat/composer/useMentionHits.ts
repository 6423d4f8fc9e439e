import { useEffect, useState } from 'react';
import type { MentionHits } from '../../../protocol/workspace/workspaceFiles.ts';

/** Answers from an earlier listing of the files when a new one takes a while, unless it is to be patient. */
export type FindMentions = (query: string, isPatient: boolean) => Promise<MentionHits>;

const PATIENCE_MS = 1000;
const NONE: string[] = [];

/** The files and folders that a query finds; null searches nothing. Those of the query before stay until there is an answer. */
export function useMentionHits(query: string | null, find: FindMentions | undefined) {
  const [answer, setAnswer] = useState<{ query: string; paths: string[] } | null>(null);
  if (query === null && answer) setAnswer(null);
  useEffect(() => {
    if (query === null || !find) return;
    let isWanted = true;
    // Nobody waits for longer to go on writing.
    const timer = setTimeout(
      () => setAnswer(before => (before?.query === query ? before : { query, paths: NONE })),
      PATIENCE_MS,
    );
    const ask = async (isPatient: boolean) => {
      const { paths, isOld } = await find(query, isPatient).catch(() => ({ paths: NONE, isOld: false }));
      if (!isWanted) return;
      setAnswer({ query, paths });
      if (isOld && !isPatient) await ask(true);
    };
    void ask(false);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [query, find]);
  return {
    paths: answer?.paths ?? NONE,
    isSearching: find !== undefined && query !== null && answer?.query !== query,
  };
}
