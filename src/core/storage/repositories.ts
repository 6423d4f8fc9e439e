import { mkdir } from 'node:fs/promises';
import { basename, dirname, join, resolve, sep } from 'node:path';
import type { RepositoryRecord } from '../../protocol/backend.ts';
import { formatUuid, getOrvanteelHomeDir, hashText } from './identity.ts';
import { inFileOrder } from './fileOrder.ts';
import { readJsonFile, writeJsonAtomic } from './jsonFile.ts';

export interface RepositoryList {
  /** The one opened last comes first. */
  repositories: RepositoryRecord[];
  /** The conversation that was active last. */
  activeSessionId?: string;
}

/** The project folders that the user has opened. Nothing is kept in memory: the file is the list. */
export class DesktopRepositoryStore {
  list(): Promise<RepositoryList> {
    return inFileOrder(listPath(), () => read('load'));
  }

  /** Adds the folder, or marks it opened now. */
  upsert(folder: string): Promise<RepositoryRecord> {
    return this.#change(list => opened(list, folder));
  }

  /** The folder's record as it is; adds the folder when it has none. */
  ensure(folder: string): Promise<RepositoryRecord> {
    return this.#change(list => {
      const known = findByFolder(list, folder);
      return known ? { result: known } : opened(list, folder);
    });
  }

  remove(id: string): Promise<void> {
    return this.#change(list => {
      const repositories = list.repositories.filter(record => record.id !== id);
      const removed = repositories.length < list.repositories.length;
      return { result: undefined, list: removed ? { ...list, repositories } : undefined };
    });
  }

  setActiveSession(sessionId?: string | null): Promise<void> {
    return this.#change(list => ({
      result: undefined,
      list: { ...list, activeSessionId: sessionId ?? undefined },
    }));
  }

  write(list: RepositoryList): Promise<void> {
    return inFileOrder(listPath(), () => save(list));
  }

  #change<T>(change: (list: RepositoryList) => Change<T>): Promise<T> {
    return inFileOrder(listPath(), async () => {
      const { result, list } = change(await read('change'));
      if (list) await save(list);
      return result;
    });
  }
}

/** How the service knows a project folder. Unlike the id of a workspace identity, a symbolic link has its own. */
export function repositoryId(folder: string): string {
  return hashUuid(resolve(folder));
}

/** How the service knows a conversation; the project is the `repositoryId` of its project folder. */
export function threadId(projectId: string, sessionId: string): string {
  return hashUuid(`${projectId}:${sessionId}`);
}

export function slugWorkspace(folder: string): string {
  const parts = resolve(folder)
    .replace(/^[A-Za-z]:/, '')
    .split(sep)
    .filter(Boolean);
  const readable = parts
    .join('-')
    .replace(/[^A-Za-z0-9_-]+/g, '-')
    .replace(/-+/g, '-')
    .slice(0, 80);
  return `${readable || 'workspace'}-${repositoryId(folder).slice(0, 8)}`;
}

/** What a change answers, and the list to store when it differs. */
interface Change<T> {
  result: T;
  list?: RepositoryList;
}

function opened(list: RepositoryList, folder: string): Change<RepositoryRecord> {
  const now = new Date().toISOString();
  const workspaceRoot = resolve(folder);
  const name = basename(workspaceRoot) || workspaceRoot;
  const known = findByFolder(list, folder);
  const record: RepositoryRecord = known
    ? { ...known, workspaceRoot, name: known.name || name, updatedAt: now, lastOpenedAt: now }
    : {
        id: repositoryId(workspaceRoot),
        workspaceRoot,
        name,
        slug: slugWorkspace(workspaceRoot),
        createdAt: now,
        updatedAt: now,
        lastOpenedAt: now,
      };
  const others = list.repositories.filter(other => other.id !== record.id);
  const repositories = [record, ...others].sort((a, b) => openedAt(b) - openedAt(a));
  return { result: record, list: { ...list, repositories } };
}

function findByFolder(list: RepositoryList, folder: string) {
  const workspaceRoot = resolve(folder);
  return list.repositories.find(record => resolve(record.workspaceRoot) === workspaceRoot);
}

function openedAt(record: RepositoryRecord) {
  return Date.parse(record.lastOpenedAt) || 0;
}

function listPath() {
  return join(getOrvanteelHomeDir(), 'desktop', 'repositories.json');
}

async function read(purpose: 'load' | 'change'): Promise<RepositoryList> {
  await makeFolder();
  const stored = (await readJsonFile(listPath(), purpose, '[Desktop] Failed to read repository store:')) as
    Partial<RepositoryList> | null | undefined;
  const repositories = Array.isArray(stored?.repositories)
    ? stored.repositories.filter(isRepositoryRecord)
    : [];
  const activeSessionId = stored?.activeSessionId;
  return typeof activeSessionId === 'string' ? { repositories, activeSessionId } : { repositories };
}

async function save(list: RepositoryList) {
  await makeFolder();
  await writeJsonAtomic(listPath(), list);
}

async function makeFolder() {
  await mkdir(dirname(listPath()), { recursive: true, mode: 0o700 });
}

function isRepositoryRecord(value: unknown): value is RepositoryRecord {
  const record = value as Partial<RepositoryRecord> | null;
  return [record?.id, record?.workspaceRoot, record?.name].every(field => typeof field === 'string');
}

function hashUuid(text: string) {
  return formatUuid(hashText(text).slice(0, 32));
}
