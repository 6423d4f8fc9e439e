import { createHash } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

/** The folder's name in the user's home folder, and in a project folder for the project's own files. */
export const CODEX_DIR_NAME = '.orvanteel';

const MAX_PROJECT_SLUG_LENGTH = 180;
const MAX_SEGMENT_LENGTH = 120;
const PROJECT_HASH_LENGTH = 12;

/** How a project folder is known to every store that keeps files for it. */
interface WorkspaceIdentity {
  /** The folder's real path, as the system spells it. */
  workspaceRoot: string;
  projectId: string;
  /** The folder that holds everything stored for the project. */
  storageRoot: string;
}

/** Reads the file system for the real path only; creates nothing. */
export async function resolveWorkspaceIdentity(workspaceRoot?: string | null): Promise<WorkspaceIdentity> {
  const resolved = resolve(workspaceRoot || '.');
  // A folder that is gone or can't be read keeps its identity by the path alone.
  const root = await realpath(resolved).catch(() => resolved);
  return {
    workspaceRoot: root,
    // A backup or a Mac may spell the letters of a name in another way.
    projectId: formatUuid(hashText(root.normalize('NFC')).slice(0, 32)),
    storageRoot: storageRootOf(root),
  };
}

/** The storage folder that belongs to this very path; no link is followed. */
export function storageRootOf(path: string): string {
  return join(getWorkspacesStorageRoot(), sanitizeWorkspacePath(path));
}

export function getOrvanteelHomeDir(): string {
  return join(homedir(), CODEX_DIR_NAME);
}

/** The path with the user's home folder in place of a leading "~". */
export function expandHome(path: string): string {
  return path.replace(/^~(?=$|[\\/])/, () => homedir());
}

export function getWorkspacesStorageRoot(): string {
  return join(getOrvanteelHomeDir(), 'workspaces');
}

export function getWorkspaceSessionRoot(identity: WorkspaceIdentity, sessionId: string): string {
  return join(identity.storageRoot, 'sessions', sanitizeStorageSegment(sessionId));
}

/** The name of a project's storage folder. Different paths can share one. */
export function sanitizeWorkspacePath(path: string): string {
  const composed = path.normalize('NFC');
  const slug = dashed(composed, /[^A-Za-z0-9]/g) || 'workspace';
  if (slug.length <= MAX_PROJECT_SLUG_LENGTH) return slug;
  return withHash(slug, MAX_PROJECT_SLUG_LENGTH, composed);
}

/** The folder name of an id; an id that is no safe name by itself gets a hash that keeps it apart from others. */
export function sanitizeStorageSegment(id?: string | null): string {
  const source = String(id ?? '').trim();
  const cleaned = dashed(source, /[^A-Za-z0-9._-]/g) || 'session';
  // "." and ".." are made of allowed characters, but would name the parent folders.
  const isFolderName = source !== '.' && source !== '..';
  if (cleaned === source && isFolderName && source.length <= MAX_SEGMENT_LENGTH) return source;
  return withHash(cleaned, MAX_SEGMENT_LENGTH, source);
}

/** Whether two paths name one folder; links are not resolved. */
export function sameWorkspacePath(left: string, right: string): boolean {
  const [leftPath, rightPath] = [left, right].map(path => resolve(path).normalize('NFC'));
  if (process.platform === 'win32') return leftPath.toLowerCase() === rightPath.toLowerCase();
  return leftPath === rightPath;
}

export function hashText(text: string): string {
  return createHash('sha256').update(text, 'utf8').digest('hex');
}

/** Puts the dashes of a UUID into 32 hex digits. */
export function formatUuid(hex: string): string {
  return [hex.slice(0, 8), hex.slice(8, 12), hex.slice(12, 16), hex.slice(16, 20), hex.slice(20)].join('-');
}

function dashed(text: string, others: RegExp) {
  return text.replace(others, '-').replace(/-+/g, '-').replace(/^-|-$/g, '');
}

function withHash(name: string, maxLength: number, hashed: string) {
  const hash = hashText(hashed).slice(0, PROJECT_HASH_LENGTH);
  return `${name.slice(0, maxLength - PROJECT_HASH_LENGTH - 2)}--${hash}`;
}
