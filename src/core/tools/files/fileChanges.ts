import { isUtf8 } from 'node:buffer';
import { unlinkSync } from 'node:fs';
import { readFile, realpath, stat } from 'node:fs/promises';
import { dirname, relative, sep } from 'node:path';
import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import type { FileEditRecord } from '../../../protocol/conversation/toolCalls.ts';
import { trimmedText } from '../../../protocol/values/values.ts';
import { inFileOrder } from '../../storage/files/fileOrder.ts';
import { overwriteRealFile, type TextFor } from '../../storage/files/overwriteFile.ts';
import { refuseProtectedDeletion, refuseProtectedFile } from '../consent/protectedFiles.ts';
import { findRealPath } from '../../storage/files/realPath.ts';
import { makeFolderOfFile } from './folderOfFile.ts';
import { findKnownName, knowsFile, noteChange } from './seenFiles.ts';
import { inFormOf } from './textForm.ts';
import { findToolPath, isOutsideWorkspace, toWorkspaceRelativePath } from '../toolPaths.ts';

const NOT_SHOWN =
  'holds text that you have not been shown since it last changed. Read it again, all of it, in parts if it is long, and';
const KEEP_NEWS =
  'keep what is new in it. Change what read_file cannot show with search_replace or a command.';
const unseenDeletion = (name: string) =>
  `${name} ${NOT_SHOWN} delete it only if nothing new in it is needed. Delete what read_file cannot show with a command.`;

export const NO_UTF8 =
  'is not valid UTF-8 text, and the letters that could not be read would be lost. Change it with a command that knows its encoding.';

export interface FileEditOptions {
  onFileEdit?: (record: FileEditRecord) => void;
  /** Whose agent it is. */
  sessionId?: string;
  /** What that has been told and has done so far. */
  readMessages?: () => Promise<CanonicalMessage[]>;
}

/** The tool "write_file". */
export async function writeFileHandler(args: any, workspaceRoot: string, options: FileEditOptions) {
  const { file_path, path, contents, content } = Object(args);
  const filePath = trimmedText(typeof file_path === 'string' ? file_path : path);
  if (!filePath) return { success: false, error: 'file_path is required' };
  const text = typeof contents === 'string' ? contents : content;
  if (typeof text !== 'string') return { success: false, error: 'contents must be a string' };
  const target = await findToolPath(workspaceRoot, filePath);
  const place = await refuseProtectedFile(target, workspaceRoot);
  const record = await inFileOrder(place, async () => {
    const isUnseen = await watchForUnseen(place, workspaceRoot, options);
    const textFor = (present: Buffer | null) => {
      if (isUnseen()) throw new Error(`${filePath} ${NOT_SHOWN} ${KEEP_NEWS}`);
      if (present && !isUtf8(present)) throw new Error(`${filePath} ${NO_UTF8}`);
      return inFormOf(textOf(present) ?? '', text);
    };
    const written = await writeFileWithHistory(target, place, textFor, workspaceRoot);
    await noteChange(options.sessionId, place, written.afterText);
    return written;
  });
  options.onFileEdit?.(record);
  return { success: true, file_path: filePath };
}

/**
 * What "delete_file" answers without a question where the user would agree in vain: the agent doesn't know the file.
 * Whatever else is in the way, deleting tells.
 */
export async function refuseUnseenDeletion(args: any, workspaceRoot: string, options: FileEditOptions) {
  const { target_file: path } = Object(args);
  const name = trimmedText(path);
  try {
    const deletion = await findDeletion(workspaceRoot, name);
    const isUnseen = deletion && (await watchForUnseen(deletion.place, workspaceRoot, options));
    return isUnseen?.() ? { success: false, path, error: unseenDeletion(name) } : null;
  } catch {
    return null;
  }
}

/** The tool "delete_file", once the user has agreed. */
export async function deleteFileHandler(args: any, workspaceRoot: string, options: FileEditOptions) {
  const { target_file: path } = Object(args);
  // The user was asked for the name without blanks around it.
  const name = trimmedText(path);
  if (!name) return { success: false, error: 'target_file is required' };
  try {
    const deletion = await findDeletion(workspaceRoot, name);
    if (!deletion) return { success: false, error: 'Refusing to delete outside workspace' };
    const { target, place } = deletion;
    const record = await inFileOrder(target, async () => {
      // The question may have been open for long.
      const isUnseen = await watchForUnseen(place, workspaceRoot, options);
      const before = await readFileIfExists(target);
      if (isUnseen()) throw new Error(unseenDeletion(name));
      // At once, so that nobody saves in between.
      unlinkSync(target);
      await noteChange(options.sessionId, place, null);
      return editRecord(workspaceRoot, target, before, null);
    });
    options.onFileEdit?.(record);
    return { success: true, path };
  } catch (error) {
    return { success: false, path, error: (error as Error).message || 'Failed to delete file' };
  }
}

/** Null outside the workspace. */
async function findDeletion(workspaceRoot: string, name: string) {
  const target = await findToolPath(workspaceRoot, name);
  if (isOutsideWorkspace(workspaceRoot, target)) return null;
  if (await leavesThroughLinkedFolder(workspaceRoot, target)) return null;
  return { target, place: await refuseProtectedDeletion(target, workspaceRoot) };
}

/** `place` is the file's real path, as it was checked. */
export async function writeFileWithHistory(
  path: string,
  place: string,
  textFor: TextFor,
  workspaceRoot: string,
): Promise<FileEditRecord> {
  // The system makes no such file, but the real path has no slash any more.
  if (path.endsWith(sep)) throw new Error(`Cannot write ${path}: only a folder's name ends with "${sep}".`);
  await makeFolderOfFile(dirname(place), workspaceRoot);
  let text = '';
  const before = await overwriteRealFile(place, present => (text = textFor(present)));
  // Through a link of the project it has changed something that isn't part of it.
  const leadsOut =
    !isOutsideWorkspace(workspaceRoot, path) && isOutsideWorkspace(await findRealPath(workspaceRoot), place);
  return editRecord(workspaceRoot, leadsOut ? place : path, before, text);
}

/** Answers whether the file, which the agent has dealt with, holds at that moment what it wasn't shown. */
async function watchForUnseen(
  place: string,
  workspaceRoot: string,
  { sessionId, readMessages }: FileEditOptions,
): Promise<() => boolean> {
  const name = await findKnownName(sessionId, place, workspaceRoot, (await readMessages?.()) ?? []);
  return () => name !== undefined && !knowsFile(sessionId, place, name);
}

function editRecord(
  workspaceRoot: string,
  path: string,
  before: Buffer | null,
  afterText: string | null,
): FileEditRecord {
  const filePath = toWorkspaceRelativePath(workspaceRoot, path) ?? path;
  return { filePath, beforeText: textOf(before), afterText, appliedAt: Date.now() };
}

function textOf(bytes: Buffer | null) {
  try {
    return bytes && bytes.toString('utf8');
  } catch {
    // Longer than any text can be.
    return null;
  }
}

/** Null when it can't be read, for whatever reason. */
async function readFileIfExists(path: string): Promise<Buffer | null> {
  try {
    // Reading from a pipe would wait for whoever writes to it.
    return (await stat(path)).isFile() ? await readFile(path) : null;
  } catch {
    return null;
  }
}

async function leavesThroughLinkedFolder(workspaceRoot: string, target: string) {
  if (relative(workspaceRoot, target) === '') return false;
  return isOutsideWorkspace(await realpath(workspaceRoot), await realpath(dirname(target)));
}
