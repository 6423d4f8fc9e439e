import { fileIdentity, type FileIdentity } from '../storage/fileIdentity.ts';
import { findRealPath } from '../storage/fileOrder.ts';
import { RecentlyUsed } from '../storage/recentlyUsed.ts';

/** An agent that has not looked at a file for so long is taken at its word. */
const KEPT_FILES = 10_000;
/** The files as the agent of each conversation knows them. */
const seen = new RecentlyUsed<FileIdentity>(KEPT_FILES);

/** The agent gets to know the file by this. */
export async function seeFile<Result>(
  sessionId: string | undefined,
  path: string,
  read: () => Promise<Result>,
): Promise<Result> {
  const key = await keyOf(sessionId, path);
  // Asked before reading: what is written meanwhile is news to the agent.
  const identity = await identityOrNull(path);
  const result = await read();
  if (identity) seen.set(key, identity, 1);
  return result;
}

/** The agent changes the file. What others have changed in it before stays news to the agent. */
export async function changeSeenFile<Result>(
  sessionId: string | undefined,
  path: string,
  change: (hasNews: boolean) => Promise<Result>,
): Promise<Result> {
  const key = await keyOf(sessionId, path);
  const known = seen.get(key);
  const present = await identityOrNull(path);
  const hasNews = known !== undefined && present !== null && !hasSameContent(known, present);
  const result = await change(hasNews);
  const changed = hasNews ? null : await identityOrNull(path);
  if (changed) seen.set(key, changed, 1);
  return result;
}

/** Other rights or one more name don't matter. */
const hasSameContent = (known: FileIdentity, present: FileIdentity) =>
  known.size === present.size && known.mtimeMs === present.mtimeMs && known.ino === present.ino;

const keyOf = async (sessionId = '', path: string) => `${sessionId}:${await findRealPath(path)}`;

/** Null when there is none, or nobody may ask. */
async function identityOrNull(path: string): Promise<FileIdentity | null> {
  const identity = await fileIdentity(path).catch(() => null);
  return identity?.ino ? identity : null;
}
