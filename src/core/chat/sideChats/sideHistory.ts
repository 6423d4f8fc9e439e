import { readdir, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { CanonicalMessage } from '../../../protocol/messages.ts';
import type { SideChatListEntry, SideMessage, SideMeter } from '../../../protocol/sideChats.ts';
import { cutText, isObject, onOneLine } from '../../../protocol/values.ts';
import { isSideChatId } from '../../../protocol/workbench.ts';
import { isMissingFileError, readTextIfPresent, renameOver } from '../../storage/atomicWrites.ts';

const MAX_TITLE_LENGTH = 60;

/** The file of a side chat. */
export interface SideHistory {
  /** The Codex account that it used last. */
  codexConnection?: string;
  /** It holds what was read through the built-in Google app. */
  orvanteelGoogle?: boolean;
  /** What the conversation had said when the side chat began; empty once that is part of `canonical`. */
  inherited: CanonicalMessage[];
  /** All that the model reads, the conversation's part included. Old files lack it. */
  canonical?: CanonicalMessage[];
  /** The questions and replies as the user reads them. */
  messages: SideMessage[];
  /** The side chat's own turns with all that was done in them. */
  transcript?: CanonicalMessage[];
  meter?: SideMeter;
}

/** Null when there is no such file; fails when the file is damaged. */
export async function readSideHistory(file: string): Promise<SideHistory | null> {
  const text = await readTextIfPresent(file);
  if (text === null) return null;
  const history: unknown = JSON.parse(text);
  if (!isSideHistory(history)) throw new Error(`The side chat in ${file} is damaged.`);
  return history;
}

export async function saveSideHistory(file: string, history: SideHistory): Promise<void> {
  await replaceFile(file, JSON.stringify(history));
}

export async function saveSideTitle(file: string, title: string): Promise<void> {
  await replaceFile(titleFileOf(file), title);
}

export async function deleteSideHistory(file: string): Promise<void> {
  const titleFile = titleFileOf(file);
  const files = [file, temporaryFileOf(file), titleFile, temporaryFileOf(titleFile)];
  await Promise.all(files.map(path => rm(path, { force: true })));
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
    const history = await readSideHistory(file);
    return cutText(onOneLine(history?.messages[0]?.text ?? ''), MAX_TITLE_LENGTH);
  } catch (error) {
    // One damaged file must not hide the other side chats.
    console.warn('[Desktop] Failed to read a side chat:', error);
    return '';
  }
}

const titleFileOf = (file: string) => `${file}.title`;
const temporaryFileOf = (file: string) => `${file}.tmp`;

/** The writes of one side chat come one after another, so the temporary name can be a fixed one. */
async function replaceFile(file: string, text: string) {
  const temporaryFile = temporaryFileOf(file);
  try {
    await writeFile(temporaryFile, text, { mode: 0o600 });
    await renameOver(temporaryFile, file);
  } catch (error) {
    await rm(temporaryFile, { force: true }).catch(() => {});
    throw error;
  }
}

function isSideHistory(value: unknown): value is SideHistory {
  if (!isObject(value)) return false;
  const { inherited, canonical = [], messages, transcript = [] } = value;
  return (
    [inherited, canonical, messages, transcript].every(list => Array.isArray(list) && list.every(isObject)) &&
    messages.every((message: Partial<SideMessage>) => typeof message.text === 'string')
  );
}
