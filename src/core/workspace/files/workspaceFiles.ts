import { isUtf8 } from 'node:buffer';
import { open, readdir, readFile, realpath, stat } from 'node:fs/promises';
import { dirname, extname, join, relative, resolve } from 'node:path';
import { compareNames } from '../../../protocol/values/nameOrder.ts';
import {
  OVERTAKEN_FILE,
  type FilePreview,
  type WorkspaceEntry,
} from '../../../protocol/workspace/workspaceFiles.ts';
import { isMissingFileError } from '../../storage/files/fileErrors.ts';
import { createFolder, SHARED_FOLDER } from '../../storage/files/folders.ts';
import { createFile } from '../../storage/files/createFile.ts';
import { inFileOrder } from '../../storage/files/fileOrder.ts';
import { overwriteRealFile } from '../../storage/files/overwriteFile.ts';
import { findRealPath } from '../../storage/files/realPath.ts';
import { isOutsideWorkspace, toPosix } from '../../tools/toolPaths.ts';
import { findGenerated } from './generatedFolders.ts';

const MAX_PREVIEW_BYTES = 512 * 1024;
/** What is being edited is read whole, unless somebody has put something quite different in its place. */
const MAX_EDITED_BYTES = 50 * 1024 * 1024;
const MAX_IMAGE_BYTES = 20 * 1024 * 1024;
const MAX_SVG_PREVIEW_BYTES = 2 * 1024 * 1024;

const SVG_TYPE = 'image/svg+xml';
const IMAGE_TYPES = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.bmp', 'image/bmp'],
  ['.ico', 'image/x-icon'],
  ['.avif', 'image/avif'],
  ['.svg', SVG_TYPE],
]);

const HIDDEN_NAMES = ['.git', '.DS_Store'];

/** Which disk each workspace was on when a file in it was read last. */
const diskByWorkspace = new Map<string, number>();

/** The absolute path; fails when it leaves the workspace. Looks at no file, so links may still lead elsewhere. */
export function resolveWorkspacePath(workspaceRoot: string, relativePath: string): string {
  const root = resolve(workspaceRoot);
  const target = resolve(root, relativePath || '.');
  refuseOutside(root, target);
  return target;
}

/** Where a new file or folder may be created; fails when that is outside the workspace, also by way of a link. */
export async function resolveWorkspaceCreationPath(
  workspaceRoot: string,
  relativePath: string,
): Promise<string> {
  const root = resolve(workspaceRoot);
  const target = resolveWorkspacePath(root, relativePath);
  const folder = dirname(target);
  refuseOutside(root, folder);
  if (isOutsideWorkspace(await realpath(root), await findRealPath(folder))) {
    throw new Error('Path follows a symbolic link outside the workspace.');
  }
  return target;
}

/** One level of a folder: folders first, without what is built, downloaded or git's own. */
export async function listWorkspaceEntries(
  workspaceRoot: string,
  relativePath = '',
): Promise<WorkspaceEntry[]> {
  const root = resolve(workspaceRoot);
  const folder = resolveWorkspacePath(root, relativePath);
  const entries = await readdir(folder, { withFileTypes: true });
  const generated = await findGenerated(
    folder,
    entries.map(({ name }) => name),
  );
  return entries
    .filter(({ name }) => !HIDDEN_NAMES.includes(name) && !generated.has(name))
    .map((entry): WorkspaceEntry => {
      const path = join(folder, entry.name);
      return {
        name: entry.name,
        path,
        relativePath: toPosix(relative(root, path)),
        type: entry.isDirectory() ? 'directory' : 'file',
      };
    })
    .sort((left, right) =>
      left.type === right.type
        ? compareNames(left.name, right.name)
        : Number(left.type === 'file') - Number(right.type === 'file'),
    );
}

/** Follows links wherever they lead. */
export async function readWorkspaceFile(
  workspaceRoot: string,
  relativePath: string,
  options?: { isEdited?: boolean },
): Promise<FilePreview> {
  const target = resolveWorkspacePath(workspaceRoot, await existingSpelling(workspaceRoot, relativePath));
  const preview = await readFilePreview(target, toPosix(relative(resolve(workspaceRoot), target)), options);
  diskByWorkspace.set(workspaceRoot, (await stat(workspaceRoot)).dev);
  return preview;
}

/** Letters such as "é" can be stored in two ways. A link may have the one, and the disk the other. */
async function existingSpelling(workspaceRoot: string, relativePath: string) {
  const others = [relativePath.normalize('NFC'), relativePath.normalize('NFD')];
  const spellings = new Set([relativePath, ...others]);
  if (spellings.size === 1) return relativePath;
  for (const spelling of spellings) {
    const found = await stat(resolveWorkspacePath(workspaceRoot, spelling)).catch(() => null);
    if (found) return spelling;
  }
  return relativePath;
}

/** Takes any absolute path. */
export async function readFilePreview(
  target: string,
  displayPath: string,
  { isEdited = false } = {},
): Promise<FilePreview> {
  const maxBytes = isEdited ? MAX_EDITED_BYTES : MAX_PREVIEW_BYTES;
  const size = await sizeOfFile(target);
  const mime = IMAGE_TYPES.get(extname(target).toLowerCase());
  const file = { path: target, relativePath: displayPath };

  if (mime && mime !== SVG_TYPE) {
    const image = size <= MAX_IMAGE_BYTES ? { dataUrl: dataUrlOf(mime, await readFile(target)) } : {};
    return { ...file, content: '', truncated: false, binary: true, image: { mime, size, ...image } };
  }

  const isWholeSvg = mime === SVG_TYPE && size <= MAX_SVG_PREVIEW_BYTES;
  const bytes = await readStart(target, isWholeSvg ? size : Math.min(size, maxBytes));
  const preview: FilePreview = {
    ...file,
    content: bytes.toString('utf8', 0, maxBytes),
    truncated: size > maxBytes,
    binary: bytes.includes(0),
  };
  if (mime) preview.image = { mime, size, ...(isWholeSvg && { dataUrl: dataUrlOf(mime, bytes) }) };
  // Text in another encoding: its accented letters are lost in `content`, and saving that would lose them on disk.
  if (!preview.binary && !preview.truncated && !isUtf8(bytes)) preview.readOnly = true;
  return preview;
}

/**
 * Writes over an existing file, which must lie inside the workspace also when links are followed. With `replaces`, it must
 * still hold that text: the agent may have edited it since the user's own text was begun. One that has gone is then made
 * anew, as nobody who deleted it knew of that text.
 */
export async function writeWorkspaceFile(
  workspaceRoot: string,
  relativePath: string,
  content: string,
  replaces?: string,
): Promise<FilePreview> {
  const target = resolveWorkspacePath(workspaceRoot, relativePath);
  await inFileOrder(target, async () => {
    const realRoot = await realpath(resolve(workspaceRoot));
    const realTarget = await realpath(target).catch(async error => {
      const isMade = replaces !== undefined && isMissingFileError(error);
      if (isMade && (await createMissing(workspaceRoot, relativePath, content))) return null;
      throw error;
    });
    if (realTarget === null) return;
    refuseOutside(realRoot, realTarget);
    await overwriteText(realTarget, content, replaces);
  });
  return readWorkspaceFile(workspaceRoot, relativePath, { isEdited: true });
}

/** False where a link stands that leads nowhere. */
async function createMissing(workspaceRoot: string, relativePath: string, content: string) {
  const path = await resolveWorkspaceCreationPath(workspaceRoot, relativePath);
  // Where a drive was mounted, an empty folder is left, and what is saved there lies hidden once the drive is back.
  const disk = diskByWorkspace.get(workspaceRoot);
  if (
    disk !== undefined &&
    disk !== (await stat(workspaceRoot)).dev &&
    !(await readdir(workspaceRoot)).length
  )
    throw new Error('The drive of this project is gone. Connect it again to save the file.');
  await createFolder(dirname(path), SHARED_FOLDER);
  return createFile(path, content, { flush: true });
}

/** Takes the real path of any file. */
export function overwriteTextFile(path: string, content: string, replaces?: string): Promise<void> {
  return inFileOrder(path, () => overwriteText(path, content, replaces));
}

async function overwriteText(path: string, content: string, replaces: string | undefined) {
  // Refuses what is no file.
  await sizeOfFile(path);
  await overwriteRealFile(path, present => {
    if (!present) throw new Error(`Cannot read ${path}, so it could not be compared before saving.`);
    if (present.length <= MAX_EDITED_BYTES && !present.includes(0)) refuseUnlessUtf8(present);
    // Of a file that has become long, the user may know only the part that is shown.
    const isPresent = (text: string) =>
      [MAX_EDITED_BYTES, MAX_PREVIEW_BYTES].some(length => text === present.toString('utf8', 0, length));
    if (replaces !== undefined && !isPresent(replaces) && !isPresent(content)) {
      throw new Error(OVERTAKEN_FILE);
    }
    return content;
  });
}

/** For what a file holds before a text is saved that was made from it. */
export function refuseUnlessUtf8(bytes: Uint8Array) {
  if (!isUtf8(bytes)) {
    throw new Error('This file is not UTF-8 text. Saving it here would damage its special characters.');
  }
}

function refuseOutside(root: string, path: string) {
  if (isOutsideWorkspace(root, path)) throw new Error('Path is outside the workspace.');
}

async function sizeOfFile(path: string): Promise<number> {
  const status = await stat(path);
  if (!status.isFile()) throw new Error('Selected path is not a file.');
  return status.size;
}

/** Fewer bytes when the file has become shorter. */
async function readStart(path: string, length: number): Promise<Buffer> {
  const file = await open(path);
  try {
    const bytes = Buffer.alloc(length);
    let filled = 0;
    while (filled < length) {
      const { bytesRead } = await file.read(bytes, filled, length - filled, filled);
      if (bytesRead === 0) break;
      filled += bytesRead;
    }
    return bytes.subarray(0, filled);
  } finally {
    await file.close();
  }
}

function dataUrlOf(mime: string, bytes: Buffer): string {
  return `data:${mime};base64,${bytes.toString('base64')}`;
}
