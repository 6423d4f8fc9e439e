/*
 * Carries out the user's changes to workspace entries and answers with a result object, also when
 * the file system refuses. Requested paths and names arrive as unknown values, so each method
 * checks them before it touches the disk. Rename and delete find the entry through `existingEntry`
 * and then do their work inside `inFileOrder`, so that it doesn't overlap with queued edits of the
 * same paths. `#changed` is called only after the disk has changed, with paths relative to the
 * workspace.
 */
import { lstat, mkdir, readdir, rename, writeFile } from 'node:fs/promises';
import { basename, dirname, isAbsolute, posix, resolve } from 'node:path';
import type { DoneOrError, WorkspaceEntryChange } from '../protocol/bridge/desktopApi.ts';
import { trimmedText } from '../protocol/values/values.ts';
import { inFileOrder } from '../core/storage/files/fileOrder.ts';
import {
  resolveWorkspaceCreationPath,
  resolveWorkspacePath,
} from '../core/workspace/files/workspaceFiles.ts';

/** Creates, renames and deletes files and folders for the user. */
export class FileOperations {
  readonly #trash: (path: string) => Promise<void>;
  readonly #changed: (workspaceRoot: string, relativePaths: string[]) => void;

  constructor(
    trash: (path: string) => Promise<void>,
    changed: (workspaceRoot: string, relativePaths: string[]) => void,
  ) {
    this.#trash = trash;
    this.#changed = changed;
  }

  async create(workspaceRoot: string, requestedPath: unknown, kind: unknown): Promise<WorkspaceEntryChange> {
    // Slashes at the end are dropped, so "src/new/" becomes "src/new" and its last part isn't
    // empty in the check below.
    const relativePath = trimmedText(requestedPath).replace(/\/+$/, '');
    const refuse = (error: string): WorkspaceEntryChange => ({ ok: false, relativePath, error });
    if (!relativePath) return refuse('A name is required.');
    if (kind !== 'file' && kind !== 'directory') return refuse('Select a valid entry type.');
    // Splitting shows empty parts too: "a//b" gives "a", "" and "b", and is refused like "a/../b".
    const names = relativePath.split('/');
    if (
      isAbsolute(relativePath) ||
      relativePath.includes('\\') ||
      names.some(name => ['', '.', '..'].includes(name))
    ) {
      return refuse('Enter a relative path using forward slashes.');
    }
    let target = '';
    try {
      target = await resolveWorkspaceCreationPath(workspaceRoot, relativePath);
      // Folders missing on the way are made as well. With `recursive`, a folder that is there
      // already is no error, so asking for it again succeeds.
      await mkdir(kind === 'file' ? dirname(target) : target, { recursive: true });
      // The flag `wx` makes the write fail with EEXIST when something has that name, so existing
      // content is never emptied.
      if (kind === 'file') await writeFile(target, '', { flag: 'wx' });
    } catch (error) {
      const { code, path } = error as NodeJS.ErrnoException;
      // A file in the place of a folder on the way has another path.
      if (code === 'EEXIST' && path === target) return refuse(`${relativePath} already exists.`);
      return refuse(messageOf(error) || 'Failed to create.');
    }
    // A new folder is reported with an empty list, as no file has changed.
    this.#changed(workspaceRoot, kind === 'file' ? [relativePath] : []);
    return { ok: true, relativePath };
  }

  async rename(
    workspaceRoot: string,
    requestedPath: unknown,
    requestedName: unknown,
  ): Promise<WorkspaceEntryChange> {
    // `refuse` reads this variable when it is called, so a refusal names the path as requested
    // until `existingEntry` has found the actual one.
    let relativePath = trimmedText(requestedPath);
    const refuse = (error: string): WorkspaceEntryChange => ({ ok: false, relativePath, error });
    try {
      relativePath = await existingEntry(workspaceRoot, requestedPath);
      if (!relativePath) return refuse('Nothing to rename.');
      const nextName = trimmedText(requestedName);
      if (!nextName || /[/\\]/.test(nextName) || nextName === '.' || nextName === '..') {
        return refuse('Enter a name without slashes.');
      }
      // For "src/a.ts" and "b.ts" this is "src/b.ts". At the top level the folder is ".", which
      // `join` drops again, leaving "b.ts".
      const nextPath = posix.join(posix.dirname(relativePath), nextName);
      if (nextPath === relativePath) return { ok: true, relativePath };
      const from = resolveWorkspacePath(workspaceRoot, relativePath);
      const to = resolveWorkspacePath(workspaceRoot, nextPath);
      // An agent's edit that is under way would else bring the old name back.
      const isRenamed = await inFileOrder([from, to], async () => {
        // Looked up inside the queued step, right before the rename, because `rename` replaces an
        // existing file without a word.
        if (await isTaken(to, from)) return false;
        await rename(from, to);
        return true;
      });
      if (!isRenamed) return refuse(`${nextName} already exists.`);
      this.#changed(workspaceRoot, [relativePath, nextPath]);
      return { ok: true, relativePath: nextPath };
    } catch (error) {
      return refuse(messageOf(error) || 'Failed to rename.');
    }
  }

  /** Into the system's trash. */
  async delete(workspaceRoot: string, requestedPath: unknown): Promise<DoneOrError> {
    try {
      const relativePath = await existingEntry(workspaceRoot, requestedPath);
      if (!relativePath) return { ok: false, error: 'Nothing to delete.' };
      const target = resolveWorkspacePath(workspaceRoot, relativePath);
      // Waits for edits of the target that are queued already. If the trash refuses, the error
      // goes to the catch below and no change is reported.
      await inFileOrder(target, () => this.#trash(target));
      this.#changed(workspaceRoot, [relativePath]);
      return { ok: true };
    } catch (error) {
      return { ok: false, error: messageOf(error) || 'Failed to delete.' };
    }
  }
}

/** The path without what surrounds it; empty when it means the workspace itself. Fails for one outside of it. */
async function existingEntry(workspaceRoot: string, requestedPath: unknown): Promise<string> {
  if (typeof requestedPath !== 'string') return '';
  // Only slashes are removed here, while the next line removes outer spaces too. "/notes /" gives
  // "notes " here and "notes" there; the disk is asked only when the two differ.
  const whole = requestedPath.replace(/^\/+|\/+$/g, '');
  const trimmed = requestedPath.trim().replace(/^\/+|\/+$/g, '');
  // "notes " and "notes" can lie side by side, and the user meant only one of them.
  const exists = whole !== trimmed && (await isThere(resolveWorkspacePath(workspaceRoot, whole)));
  const relativePath = exists ? whole : trimmed;
  // Compared as full paths rather than as text, since the workspace itself can be spelled in more
  // than one way.
  const isRoot = resolveWorkspacePath(workspaceRoot, relativePath) === resolve(workspaceRoot);
  return isRoot ? '' : relativePath;
}

/**
 * Tells whether another entry has the new name. Renaming "Readme" to "readme" where case doesn't
 * count finds the same device and inode for both, but the folder lists only "Readme", so the name
 * is free. If the source has gone while the target exists, the target counts as taken.
 */
async function isTaken(target: string, source: string): Promise<boolean> {
  const [existing, renamed] = await Promise.all([statOf(target), statOf(source)]);
  if (!existing) return false;
  if (existing.dev !== renamed?.dev || existing.ino !== renamed.ino) return true;
  // One file can have two names. But where case doesn't count, the folder knows it by the old name alone.
  return (await readdir(dirname(target))).includes(basename(target));
}

async function isThere(path: string) {
  return (await statOf(path)) !== undefined;
}

/** Of a link itself; undefined when there is nothing. */
function statOf(path: string) {
  // Each failure counts as nothing there, not just a missing entry. Big integers keep large inode
  // numbers exact, which `isTaken` relies on when it compares them.
  return lstat(path, { bigint: true }).catch(() => undefined);
}

/**
 * Empty for anything that isn't an Error, so that the callers fall back to their own wording.
 */
function messageOf(error: unknown) {
  return error instanceof Error ? error.message : '';
}
