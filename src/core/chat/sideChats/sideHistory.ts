import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import type { SideChatListEntry, SideMessage, SideMeter } from '../../../protocol/conversation/sideChats.ts';
import { cutText, isObject, onOneLine } from '../../../protocol/values/values.ts';
import { isSideChatId } from '../../../protocol/workspace/workbench.ts';
import { afterInterruption } from '../../storage/conversations/historyLog.ts';
import { writeFileAtomically } from '../../storage/files/atomicWrites.ts';
import { isMissingFileError } from '../../storage/files/fileErrors.ts';
import { readTextIfPresent } from '../../storage/files/readText.ts';
import type { SideChatFile } from '../../storage/conversations/projectSessionFileStore.ts';

const MAX_TITLE_LENGTH = 60;
const COMMA = Buffer.from(',');
/** In bytes. Small pieces are written together, and between two of them others get their turn. */
const PIECE_LENGTH = 256 * 1024;

/** The file of a side chat. */
export interface SideHistory {
  /** The Codex account that it used last. */
  codexConnection?: string;
  /** It holds what was read through the built-in Google app. */
  orvanteelGoogle?: boolean;
  /** The last turn has begun and not ended. */
  isRunning?: true;
  /** What the conversation had said when the side chat began; empty once that is part of `canonical`. */
  inherited: CanonicalMessage[];
  /** All that the model reads, the conversation's part included. Old files lack it. */
  canonical?: CanonicalMessage[];
  /** The questions and replies as the user reads them. */
  messages: SideMessage[];
  /** The side chat's own turns with all that was done in them. */
  transcript?: CanonicalMessage[];
  meter?: SideMeter;
  /** What the last reply had said until it failed. */
  brokenReply?: string;
}

/** As the last turn has left it, also when the application was killed in it. Null when there is no such file; fails when the file is damaged. */
export async function readSideHistory(file: SideChatFile): Promise<SideHistory | null> {
  const history = await parseSideHistory(file.path);
  if (!history) return null;
  const { inherited, canonical, transcript } = history;
  // Together, since the same pictures are in both.
  const messages = await file.decode([...inherited, ...(canonical ?? []), ...(transcript ?? [])]);
  const decoded: SideHistory = {
    ...history,
    inherited: messages.splice(0, inherited.length),
    ...(canonical && { canonical: messages.splice(0, canonical.length) }),
    ...(transcript && { transcript: messages }),
  };
  return decoded.isRunning ? afterKill(decoded) : decoded;
}

async function parseSideHistory(path: string): Promise<SideHistory | null> {
  const text = await readTextIfPresent(path);
  if (text === null) return null;
  try {
    const history: unknown = JSON.parse(text);
    if (isSideHistory(history)) return history;
  } catch {
    // No better than a wrong shape.
  }
  throw new Error(`The side chat in ${path} is damaged.`);
}

function afterKill({ isRunning: _isRunning, canonical, transcript, messages, ...others }: SideHistory) {
  const last = messages.at(-1);
  const hasReply = last?.role === 'assistant';
  const reply: SideMessage = { role: 'assistant', text: hasReply ? last.text : '', stopped: true };
  return {
    ...others,
    canonical: canonical && afterInterruption(canonical),
    transcript: transcript && afterInterruption(transcript),
    messages: [...messages.slice(0, hasReply ? -1 : undefined), reply],
  };
}

/** Messages as they are stored. A running turn saves all of them at each step. */
const jsonByMessage = new WeakMap<CanonicalMessage, Buffer>();

export async function saveSideHistory(file: SideChatFile, history: SideHistory): Promise<void> {
  const { inherited, canonical = [], transcript = [] } = history;
  await file.write(async () => {
    const withPictures = new Set([...inherited, ...canonical, ...transcript].filter(hasNewPictures));
    await Promise.all(
      [...withPictures].map(async message => {
        const [stored] = await file.encode([message]);
        jsonByMessage.set(message, Buffer.from(JSON.stringify(stored)));
      }),
    );
    await writeFileAtomically(file.path, inPieces(jsonOf(history)));
  });
}

const hasNewPictures = (message: CanonicalMessage) =>
  Boolean(message.images?.length) && !jsonByMessage.has(message);

function* jsonOf({ inherited, canonical, transcript, ...others }: SideHistory): Iterable<Buffer> {
  yield Buffer.from(JSON.stringify(others).slice(0, -1));
  for (const [name, messages] of Object.entries({ inherited, canonical, transcript })) {
    if (!messages) continue;
    yield Buffer.from(`,"${name}":[`);
    for (const [index, message] of messages.entries()) {
      if (index > 0) yield COMMA;
      let json = jsonByMessage.get(message);
      if (!json) jsonByMessage.set(message, (json = Buffer.from(JSON.stringify(message))));
      yield json;
    }
    yield Buffer.from(']');
  }
  yield Buffer.from('}');
}

function* inPieces(parts: Iterable<Buffer>): Iterable<Buffer> {
  let waiting: Buffer[] = [];
  let length = 0;
  for (const part of parts) {
    if (length + part.length > PIECE_LENGTH) {
      yield Buffer.concat(waiting);
      waiting = [];
      length = 0;
    }
    if (part.length > PIECE_LENGTH) {
      yield part;
      continue;
    }
    waiting.push(part);
    length += part.length;
  }
  yield Buffer.concat(waiting);
}

export async function saveSideTitle({ path }: SideChatFile, title: string): Promise<void> {
  await writeFileAtomically(titleFileOf(path), title);
}

export async function deleteSideHistory(file: SideChatFile): Promise<void> {
  await file.delete(async () => {
    await Promise.all([file.path, titleFileOf(file.path)].map(path => rm(path, { force: true })));
  });
}

/** The side chats in a conversation's folder, the latest first. */
export async function listSavedSideChats(folder: string): Promise<SideChatListEntry[]> {
  const ids = (await readdir(folder))
    .filter(name => name.endsWith('.json'))
    .map(name => name.slice(0, -'.json'.length))
    .filter(isSideChatId);
  const entries = await Promise.all(ids.map(id => readListEntry(join(folder, `${id}.json`), id)));
  return entries
    .filter(entry => entry !== null)
    .sort((a, b) => b.activity - a.activity || (a.id < b.id ? -1 : 1));
}

async function readListEntry(file: string, id: string): Promise<SideChatListEntry | null> {
  try {
    const { mtimeMs: activity } = await stat(file);
    const title = (await readTextIfPresent(titleFileOf(file))) || (await readFirstQuestion(file));
    return title ? { id, title, activity } : null;
  } catch (error) {
    // Deleted since the folder was read.
    if (isMissingFileError(error)) return null;
    throw error;
  }
}

async function readFirstQuestion(file: string) {
  try {
    const history = await parseSideHistory(file);
    return cutText(onOneLine(history?.messages[0]?.text ?? ''), MAX_TITLE_LENGTH);
  } catch (error) {
    // One damaged file must hide neither the other side chats nor itself: opening it tells what is wrong.
    console.warn('[Desktop] Failed to read a side chat:', error);
    return 'Damaged side chat';
  }
}

const titleFileOf = (file: string) => `${file}.title`;

function isSideHistory(value: unknown): value is SideHistory {
  if (!isObject(value)) return false;
  const { inherited, canonical = [], messages, transcript = [] } = value;
  return (
    [inherited, canonical, messages, transcript].every(list => Array.isArray(list) && list.every(isObject)) &&
    messages.every((message: Partial<SideMessage>) => typeof message.text === 'string')
  );
}
