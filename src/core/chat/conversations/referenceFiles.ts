import { realpath, stat } from 'node:fs/promises';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { parseNamedLine } from '../../../protocol/conversation/responseFileLink.ts';
import { isObject } from '../../../protocol/values/values.ts';
import { EXTERNAL_FILE_REFUSALS, type FilePreview } from '../../../protocol/workspace/workspaceFiles.ts';
import { isMarkdownFile } from '../../library/scopedItems.ts';
import { createFolder, SHARED_FOLDER } from '../../storage/files/folders.ts';
import { createFile } from '../../storage/files/createFile.ts';
import { contains, findRealPath } from '../../storage/files/realPath.ts';
import { expandHome, getOrvanteelHomeDir, sameWorkspacePath } from '../../storage/identity.ts';
import { overwriteTextFile } from '../../workspace/files/workspaceFiles.ts';
import type { ChatHost } from '../chatHost.ts';
import { requireSession } from '../sessionWrites.ts';

type ReferenceFileHost = Pick<ChatHost, 'sessions' | 'libraries' | 'workspace'>;

interface ReferenceFileAuthorization {
  /** The file's real path. */
  path: string;
  readOnly: boolean;
}

/** Reads a file that a conversation has led to: by a link in a reply, or as a command or skill of a message. */
export async function readReferenceFile(
  host: ReferenceFileHost,
  request: unknown,
  clickedPath?: string,
): Promise<FilePreview> {
  const { path, readOnly } = await authorizeReferenceFile(host, request, clickedPath);
  const isEdited = isObject(request) && request.isEdited === true;
  const preview = await host.workspace.readFilePreview(path, path, { isEdited });
  return readOnly ? { ...preview, readOnly } : preview;
}

export async function writeReferenceFile(host: ReferenceFileHost, request: unknown): Promise<FilePreview> {
  const { content, replaces } = isObject(request) ? request : {};
  if (typeof content !== 'string') throw new Error('File content must be text.');
  const made = typeof replaces === 'string' && (await makeGoneItem(request, content));
  if (made) return host.workspace.readFilePreview(made, made, { isEdited: true });
  const { path, readOnly } = await authorizeReferenceFile(host, request);
  if (readOnly) throw new Error('This file is open read-only.');
  await overwriteTextFile(path, content, typeof replaces === 'string' ? replaces : undefined);
  return host.workspace.readFilePreview(path, path, { isEdited: true });
}

/** The user's command or skill may have been deleted while they were changing its text. Answers where it is again. */
async function makeGoneItem(request: unknown, content: string): Promise<string | undefined> {
  const { path: requested } = isObject(request) ? request : {};
  if (typeof requested !== 'string' || !isAbsolute(requested)) return undefined;
  const path = await findRealPath(requested);
  const folders = ['commands', 'skills'].map(kind => findRealPath(join(getOrvanteelHomeDir(), kind)));
  const isOwn = (await Promise.all(folders)).some(folder => contains(folder, path));
  if (!isOwn || !isMarkdownFile(path) || (await realPathOrNothing(path))) return undefined;
  await createFolder(dirname(path), SHARED_FOLDER);
  return (await createFile(path, content, { flush: true })) ? path : undefined;
}

/**
 * Fails for any file that the conversation has not led to, because the page can name every path.
 * `clickedPath` is the link that the user has just clicked, as the reply has it. It must not come from the page.
 */
async function authorizeReferenceFile(
  host: Pick<ChatHost, 'sessions' | 'libraries'>,
  request: unknown,
  clickedPath?: string,
): Promise<ReferenceFileAuthorization> {
  const { sessionId, path: requested } = isObject(request) ? request : {};
  if (typeof sessionId !== 'string' || typeof requested !== 'string') {
    throw new Error('Invalid file request.');
  }
  const named = expandHome(requested.trim());
  if (!isAbsolute(named)) throw new Error('Invalid file request.');
  const path = await realpath(named).catch(error => explainMissing(named, error));

  const { workspaceRoot } = await requireSession(host, sessionId.trim());
  if (typeof clickedPath === 'string' && clickedPath) {
    for (const clicked of [clickedPath, parseNamedLine(clickedPath)?.path]) {
      const target = clicked && resolve(workspaceRoot, expandHome(clicked.replaceAll('\\', '/')));
      if (!target || (await realPathOrNothing(target)) !== path) continue;
      const isFolder = (await stat(path)).isDirectory();
      if (isFolder && !contains(await findRealPath(workspaceRoot), path)) {
        throw new Error('This folder is outside the workspace.');
      }
      return { path, readOnly: true };
    }
  }

  const [skills, commands] = await Promise.all([
    host.libraries.listManualSkills(workspaceRoot),
    host.libraries.listScopedItems(workspaceRoot, 'all', 'commands'),
  ]);
  const skill = skills.find(skill => sameWorkspacePath(skill.path, path));
  if (skill) return { path, readOnly: skill.source !== 'orvanteel' };
  for (const command of commands) {
    const commandPath = await realPathOrNothing(command.path);
    if (commandPath && sameWorkspacePath(commandPath, path)) return { path, readOnly: false };
  }
  throw new Error(EXTERNAL_FILE_REFUSALS.unlinked);
}

/** A drive or a whole project may be away for a while; a deleted skill takes only its own folder with it. */
async function explainMissing(path: string, error: NodeJS.ErrnoException): Promise<never> {
  if (error.code !== 'ENOENT' && error.code !== 'ENOTDIR') throw error;
  const isPlaceThere = await realPathOrNothing(dirname(dirname(path)));
  throw new Error(isPlaceThere ? EXTERNAL_FILE_REFUSALS.gone : "The folder of this file can't be found.");
}

const realPathOrNothing = (path: string) => realpath(path).catch(() => undefined);
