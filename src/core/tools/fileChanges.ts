import { constants } from 'node:fs';
import { mkdir, open, readFile, realpath, rm, stat, unlink, type FileHandle } from 'node:fs/promises';
import { dirname, relative, resolve } from 'node:path';
import type { FileEditRecord } from '../../protocol/toolCalls.ts';
import { trimmedText } from '../../protocol/values.ts';
import { isMissingFileError } from '../storage/atomicWrites.ts';
import { isOutsideWorkspace, resolveToolPath, toWorkspaceRelativePath } from './toolPaths.ts';

export interface FileEditOptions {
  /** Not told of changes outside the workspace. */
  onFileEdit?: (record: FileEditRecord) => void;
}

/** The tool "write_file". */
export async function writeFileHandler(args: any, workspaceRoot: string, { onFileEdit }: FileEditOptions) {
  const { file_path, path, contents, content } = Object(args);
  const filePath = trimmedText(typeof file_path === 'string' ? file_path : path);
  if (!filePath) return { success: false, error: 'file_path is required' };
  const text = typeof contents === 'string' ? contents : content;
  if (typeof text !== 'string') return { success: false, error: 'contents must be a string' };
  const record = await inTurn(resolve(workspaceRoot, filePath), () =>
    writeFileWithHistory(resolveToolPath(workspaceRoot, filePath), text, workspaceRoot),
  );
  if (record) onFileEdit?.(record);
  return { success: true, file_path: filePath };
}

/** The tool "delete_file", once the user has agreed. */
export async function deleteFileHandler(args: any, workspaceRoot: string, { onFileEdit }: FileEditOptions) {
  const { target_file: path } = Object(args);
  if (typeof path !== 'string' || !path) return { success: false, error: 'target_file is required' };
  const target = resolveToolPath(workspaceRoot, path);
  const refusal = { success: false, error: 'Refusing to delete outside workspace' };
  if (isOutsideWorkspace(workspaceRoot, target)) return refusal;
  try {
    if (await leavesThroughLinkedFolder(workspaceRoot, target)) return refusal;
    const record = await inTurn(resolve(target), () => deleteFileWithHistory(target, workspaceRoot));
    if (record) onFileEdit?.(record);
    return { success: true, path };
  } catch (error) {
    return { success: false, path, error: (error as Error).message || 'Failed to delete file' };
  }
}

/** Null when the file lies outside the workspace. */
export async function writeFileWithHistory(
  path: string,
  text: string,
  workspaceRoot: string,
): Promise<FileEditRecord | null> {
  const before = await readFileIfExists(path);
  await mkdir(dirname(path), { recursive: true });
  await writeFullFile(path, text, before);
  return editRecord(workspaceRoot, path, before, text);
}

/** Null when the file lies outside the workspace. */
export async function deleteFileWithHistory(
  path: string,
  workspaceRoot: string,
): Promise<FileEditRecord | null> {
  const before = await readFileIfExists(path);
  await unlink(path);
  return editRecord(workspaceRoot, path, before, null);
}

const lastChanges = new Map<string, Promise<unknown>>();

/** Two conversations may edit one file: without an order, the slower edit would undo the other. */
export async function inTurn<Result>(path: string, change: () => Promise<Result>): Promise<Result> {
  const changed = (lastChanges.get(path) ?? Promise.resolve()).then(change);
  const settled = changed.catch(() => {});
  lastChanges.set(path, settled);
  try {
    return await changed;
  } finally {
    if (lastChanges.get(path) === settled) lastChanges.delete(path);
  }
}

function editRecord(
  workspaceRoot: string,
  path: string,
  before: Buffer | null,
  afterText: string | null,
): FileEditRecord | null {
  const filePath = toWorkspaceRelativePath(workspaceRoot, path);
  return filePath === null
    ? null
    : { filePath, beforeText: textOf(before), afterText, appliedAt: Date.now() };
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

/**
 * Replaces the text within the same file, so that it keeps its links, owner, rights and whoever watches it.
 * Nothing is cut off before the new text is in place; when that fails, as on a full disk, the old text returns.
 */
async function writeFullFile(path: string, text: string, before: Buffer | null) {
  const existing = await stat(path).catch(error => {
    if (isMissingFileError(error)) return null;
    throw error;
  });
  if (existing && !existing.isFile() && !existing.isDirectory()) {
    throw new Error(`Cannot write ${path}: it is not a regular file.`);
  }
  // In folders like /tmp, others' files can't be opened with O_CREAT even when they may be written.
  const file = await open(path, existing ? constants.O_WRONLY : constants.O_WRONLY | constants.O_CREAT);
  try {
    await replaceContent(file, Buffer.from(text));
  } catch (error) {
    if (before) {
      await replaceContent(file, before).catch(restoring => {
        throw new Error(
          `${(error as Error).message}. ${path} is damaged: its old text could not be put back (${restoring.message}).`,
        );
      });
    } else if (!existing) {
      const created = await realpath(path).catch(() => path);
      await rm(created, { force: true }).catch(() => {});
    }
    throw error;
  } finally {
    await file.close();
  }
}

async function replaceContent(file: FileHandle, bytes: Buffer) {
  for (let written = 0; written < bytes.length;) {
    written += (await file.write(bytes, written, bytes.length - written, written)).bytesWritten;
  }
  await file.truncate(bytes.length);
  // A full network drive may say so only now.
  await file.sync();
}

async function leavesThroughLinkedFolder(workspaceRoot: string, target: string) {
  if (relative(workspaceRoot, target) === '') return false;
  return isOutsideWorkspace(await realpath(workspaceRoot), await realpath(dirname(target)));
}
