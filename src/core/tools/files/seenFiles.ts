import { lstatSync } from 'node:fs';
import { lstat, readFile } from 'node:fs/promises';
import {
  isSummaryMessage,
  type CanonicalMessage,
  type MessageLocalMeta,
} from '../../../protocol/conversation/messages.ts';
import { normalizeToolName, type ToolRequest } from '../../../protocol/conversation/toolCalls.ts';
import { parseJsonObject, trimmedText } from '../../../protocol/values/values.ts';
import { fileIdentity, identityOf, type FileIdentity } from '../../storage/files/fileIdentity.ts';
import { findRealPath } from '../../storage/files/realPath.ts';
import { RecentlyUsed } from '../../storage/files/recentlyUsed.ts';
import { findToolPath } from '../toolPaths.ts';

/** Which others an agent has dealt with, its conversation tells, as after a restart. */
const KEPT_FILES = 10_000;
const FILE_TOOLS = ['read_file', 'write_file', 'search_replace', 'delete_file', 'CreatePlan'];

/** Notes that the agent gets to see the bytes from `start` up to, but without, `end`. */
export type Show = (start: number, end: number) => void;

/** A file as it was when the agent last dealt with it, and which bytes of that it wasn't shown. */
interface Sight {
  identity: FileIdentity;
  unseen: [start: number, end: number][];
}

/** By conversation and real path, and by conversation and the file's id. */
const sights = new RecentlyUsed<Sight>(2 * KEPT_FILES);

/** The agent deals with the file. What it is shown of one that stays the same adds up. */
export async function seeFile<Result>(
  sessionId: string | undefined,
  path: string,
  look: (show: Show) => Promise<Result>,
): Promise<Result> {
  const place = await findRealPath(path);
  const id = await findFileId(place);
  // Asked before looking: what is written meanwhile is news to the agent.
  const identity = await fileIdentity(path);
  const known = sights.get(keyOf(sessionId, place));
  const sight: Sight =
    known && hasSameContent(known.identity, identity) ? known : { identity, unseen: [[0, identity.size]] };
  for (const name of id ? [place, id] : [place]) sights.set(keyOf(sessionId, name), sight, 1);
  return look((start, end) => {
    sight.unseen = sight.unseen
      .flatMap(([from, to]): Sight['unseen'] => [
        [from, Math.min(to, start)],
        [Math.max(from, end), to],
      ])
      .filter(([from, to]) => from < to);
  });
}

/** The agent has changed the file, and knows the text that it left there; null when it doesn't know all of that. */
export async function noteChange(sessionId: string | undefined, path: string, text: string | null) {
  await seeFile(sessionId, path, async show => {
    // Somebody else may have saved the file since. One that can't be read any more is not known.
    const present = text === null ? null : await readFile(path).catch(() => null);
    if (present?.equals(Buffer.from(text!))) show(0, Infinity);
  });
}

/**
 * Whether the agent was shown all that the file holds now, or has written it; an empty one holds nothing to be known, nor
 * does a link that is to be deleted. Answers at once, so that whoever is about to write can be sure that nobody saves in between.
 * `name` is what "findKnownName" has answered.
 */
export function knowsFile(sessionId: string | undefined, realPath: string, name = realPath): boolean {
  const present = lstatSync(realPath, { throwIfNoEntry: false });
  if (!present?.isFile() || !present.size) return true;
  const known = sights.get(keyOf(sessionId, name));
  return known?.unseen.length === 0 && hasSameContent(known.identity, identityOf(present));
}

/** The user takes back a part of the conversation, and the agent may have been shown its files only there. */
export function forgetFiles(sessionId: string): void {
  for (const key of sights.keys.filter(each => each.startsWith(keyOf(sessionId, '')))) {
    const sight = sights.get(key)!;
    sight.unseen = [[0, sight.identity.size]];
  }
}

/**
 * By what the agent knows a file that it has read or changed in this conversation, perhaps before a restart: by its real
 * path, or by its id if it was renamed since. The path comes first. The agent may not have heard of the new name, and take
 * the file for the one that lay there, so that what it was shown under the old name doesn't count.
 */
export async function findKnownName(
  sessionId: string | undefined,
  realPath: string,
  workspaceRoot: string,
  messages: CanonicalMessage[],
): Promise<string | undefined> {
  if (await hasDealtWith(sessionId, realPath, workspaceRoot, messages)) return realPath;
  const id = await findFileId(realPath);
  const isRenamed =
    id && (sights.get(keyOf(sessionId, id)) || messages.some(({ localMeta }) => localMeta?.fileId === id));
  return isRenamed ? id : undefined;
}

async function hasDealtWith(
  sessionId: string | undefined,
  realPath: string,
  workspaceRoot: string,
  messages: CanonicalMessage[],
): Promise<boolean> {
  if (sights.get(keyOf(sessionId, realPath))) return true;
  // The calls before a summary are gone, as are those that the user took back. They may have named any file.
  if (messages.some(message => isSummaryMessage(message) || message.localMeta?.edited)) return true;
  if (messages.some(({ localMeta }) => localMeta?.filePlace === realPath)) return true;
  // Of earlier versions, and of projects that were moved since, the conversation has only the names.
  for (const name of namesOfFiles(messages)) {
    if ((await findPlace(workspaceRoot, name)) === realPath) return true;
  }
  return false;
}

/** Which file the agent's call was about. Later, its name may lead elsewhere, and the file may have another one. */
export async function findFileOfCall(
  workspaceRoot: string,
  { tool, args }: Pick<ToolRequest, 'tool' | 'args'>,
  result: unknown,
): Promise<Pick<MessageLocalMeta, 'filePlace' | 'fileId'> | undefined> {
  const name = FILE_TOOLS.includes(tool) && nameOfFile(tool === 'CreatePlan' ? result : args);
  const filePlace = name ? await findPlace(workspaceRoot, name) : undefined;
  return filePlace ? { filePlace, fileId: await findFileId(filePlace) } : undefined;
}

/** Undefined where nothing can lie. */
const findPlace = (workspaceRoot: string, name: string) =>
  findToolPath(workspaceRoot, name)
    .then(findRealPath)
    .catch(() => undefined);

/** As the agent's calls have named them. A call without an answer may be the one that asks. */
function namesOfFiles(messages: CanonicalMessage[]): Set<string> {
  const names = new Set<string>();
  const nameByCall = new Map<string | undefined, string>();
  for (const { toolCalls, toolName, toolCallId, text } of messages) {
    for (const call of Array.isArray(toolCalls) ? toolCalls : []) {
      nameByCall.set(call?.id, nameOfFile(parseJsonObject(call?.function?.arguments)));
    }
    if (!toolName || !FILE_TOOLS.includes(normalizeToolName(toolName))) continue;
    const isPlan = toolName === 'CreatePlan';
    names.add((isPlan ? nameOfFile(parseJsonObject(text)) : nameByCall.get(toolCallId)) ?? '');
  }
  names.delete('');
  return names;
}

/** In a call's arguments, or in the answer that names a new plan. */
function nameOfFile(named: any): string {
  return trimmedText(named?.target_file ?? named?.file_path ?? named?.path);
}

/** Other rights or one more name don't matter. */
const hasSameContent = (known: FileIdentity, present: FileIdentity) =>
  known.size === present.size && known.mtimeMs === present.mtimeMs && known.ino === present.ino;

/**
 * Names the file on its disk, and stays with it when it is renamed. The number of a deleted file soon belongs to a new one,
 * which was born later; that of the disk may change whenever the system starts, and is left out.
 */
const findFileId = (realPath: string) =>
  lstat(realPath, { bigint: true }).then(
    ({ ino, birthtimeNs }) => `${ino}-${birthtimeNs}`,
    () => undefined,
  );

const keyOf = (sessionId = '', name: string) => `${sessionId}:${name}`;
