import { basename } from 'node:path';
import { beginsTurn, getMessageTime, type CanonicalMessage } from '../../protocol/messages.ts';
import { parseJsonObject, trimmedText } from '../../protocol/values.ts';
import { fileIdentity, type FileIdentity } from '../storage/fileIdentity.ts';
import { findRealPath } from '../storage/realPath.ts';
import { RecentlyUsed } from '../storage/recentlyUsed.ts';
import { findToolPath } from './toolPaths.ts';

/** An agent that has not looked at a file for so long is taken at its word. */
const KEPT_FILES = 10_000;
/** In a longer time the user may have saved something, too: to a file that the command names, and to any other. */
const SHORT_COMMAND_MS = { named: 3000, others: 10_000 };
/** Looked at before and after each command. */
const WATCHED_FILES = 1000;
/** The files as the agent of each conversation knows them. */
const seen = new RecentlyUsed<FileIdentity>(KEPT_FILES);
/** The same files as its commands have left them since. */
const leftByCommands = new RecentlyUsed<FileIdentity>(KEPT_FILES);
/** When it was, by real path. */
const usersSaves = new RecentlyUsed<number>(KEPT_FILES);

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

/**
 * The agent runs a command. What that does at once to files that it names is no news to the agent. What else changes
 * meanwhile is, until an edit has found there what the agent expects.
 */
export async function seeCommand<Result>(
  sessionId: string | undefined,
  command: string,
  run: () => Promise<Result>,
): Promise<Result> {
  const start = keyAt(sessionId, '');
  const keys = seen.keys.filter(key => key.startsWith(start)).slice(-WATCHED_FILES);
  const paths = keys.map(key => key.slice(start.length));
  const before = await Promise.all(paths.map(identityOrNull));
  const begin = Date.now();
  const result = await run();
  const duration = Date.now() - begin;
  if (duration > SHORT_COMMAND_MS.others) return result;
  const isShort = duration <= SHORT_COMMAND_MS.named;
  const after = await Promise.all(paths.map(identityOrNull));
  for (const [index, key] of keys.entries()) {
    const [path, earlier, present] = [paths[index]!, before[index], after[index]];
    if (!earlier || !present || (usersSaves.get(path) ?? 0) >= begin) continue;
    const wasKnown = hasSameContent(seen.get(key), earlier);
    if (wasKnown && isShort && command.includes(basename(path))) seen.set(key, present, 1);
    else if (wasKnown || hasSameContent(leftByCommands.get(key), earlier))
      leftByCommands.set(key, present, 1);
  }
  return result;
}

/** The user saves the file in the application, perhaps while a command of the agent runs. */
export async function noteUsersSave(path: string): Promise<void> {
  usersSaves.set(await findRealPath(path), Date.now(), 1);
}

/**
 * The agent changes the file. What others have changed in it before stays news to the agent. `findLastSight` is asked when
 * this process doesn't know the file yet, as after a restart or a fork.
 */
export async function changeSeenFile<Result>(
  sessionId: string | undefined,
  path: string,
  change: (hasNews: boolean) => Promise<Result>,
  findLastSight: () => Promise<number | undefined> = async () => undefined,
): Promise<Result> {
  const key = await keyOf(sessionId, path);
  const known = seen.get(key);
  const present = await identityOrNull(path);
  // A file that was moved or copied here may have kept its old time, but not the one of its last change of any kind.
  const isNews = async ({ mtimeMs, ctimeMs }: FileIdentity) =>
    Math.max(mtimeMs, ctimeMs) > ((await findLastSight()) ?? Infinity);
  const hasNews = present !== null && (known ? !hasSameContent(known, present) : await isNews(present));
  const isOwnNews = present !== null && hasSameContent(leftByCommands.get(key), present);
  const result = await change(hasNews);
  const changed = hasNews && !isOwnNews ? null : await identityOrNull(path);
  if (changed) seen.set(key, changed, 1);
  return result;
}

/** When the agent knew all of the file for the last time, as its conversation tells; undefined when it doesn't. */
export async function findLastSight(
  messages: CanonicalMessage[],
  workspaceRoot: string,
  path: string,
): Promise<number | undefined> {
  const realPath = await findRealPath(path);
  for (let index = messages.length - 1; index > 0; index--) {
    const { toolName, toolCallId, text } = messages[index]!;
    if (toolName !== 'read_file' && toolName !== 'write_file') continue;
    if (parseJsonObject(text)?.error !== undefined) continue;
    const callIn = ({ toolCalls }: CanonicalMessage) =>
      Array.isArray(toolCalls) ? toolCalls.find(call => call?.id === toolCallId) : undefined;
    const asked = messages.slice(0, index).findLast(callIn);
    const args = parseJsonObject(asked && callIn(asked)!.function?.arguments);
    const name = trimmedText(args?.target_file ?? args?.file_path ?? args?.path);
    const place = name && (await findToolPath(workspaceRoot, name).then(findRealPath, () => ''));
    if (place !== realPath) continue;
    // The agent goes on when the tool is done.
    const next = messages.slice(index).find(each => beginsTurn(each) || getMessageTime(each));
    const time = next && !beginsTurn(next) ? getMessageTime(next) : getMessageTime(asked);
    return time ? Date.parse(time) : undefined;
  }
  return undefined;
}

/** Other rights or one more name don't matter. */
const hasSameContent = (known: FileIdentity | undefined, present: FileIdentity) =>
  known?.size === present.size && known.mtimeMs === present.mtimeMs && known.ino === present.ino;

const keyOf = async (sessionId: string | undefined, path: string) =>
  keyAt(sessionId, await findRealPath(path));

const keyAt = (sessionId = '', realPath: string) => `${sessionId}:${realPath}`;

/** Null when there is none, or nobody may ask. */
async function identityOrNull(path: string): Promise<FileIdentity | null> {
  const identity = await fileIdentity(path).catch(() => null);
  return identity?.ino ? identity : null;
}
