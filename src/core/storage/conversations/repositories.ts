import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { basename, dirname, join, resolve, sep } from 'node:path';
import type { RepositoryRecord } from '../../../protocol/settings/backend.ts';
import { isObject } from '../../../protocol/values/values.ts';
import { leaveProjects } from '../../environment.ts';
import { keepDamagedFile, writeFileAtomically } from '../files/atomicWrites.ts';
import { readTextIfPresent } from '../files/readText.ts';
import { formatUuid, getOrvanteelHomeDir, hashText } from '../identity.ts';
import { inFileOrder } from '../files/fileOrder.ts';
import { changeInOrder } from '../files/processOrder.ts';
import { findRealPath } from '../files/realPath.ts';

interface RepositoryList {
  /** The one opened last comes first. */
  repositories: RepositoryRecord[];
  /** The conversation that was active last. */
  activeSessionId?: string;
}

/** A project that stored conversations belong to. Times are ISO 8601 texts. */
export interface KnownProject {
  workspaceRoot: string;
  createdAt: string;
  lastUsedAt: string;
}

interface RepositorySources {
  /** From these a damaged or lost list is made anew. */
  findProjects?(): Promise<KnownProject[]>;
  /** Tells the user. */
  report?(message: string): void;
}

/** The project folders that the user has opened. Nothing is kept in memory: the file is the list. */
export class DesktopRepositoryStore {
  readonly #sources: RepositorySources;

  constructor(sources: RepositorySources = {}) {
    this.#sources = sources;
  }

  /** An empty list when the file can't be read at the moment. */
  async list(): Promise<RepositoryList> {
    try {
      const { list, isWhole } = await inFileOrder(listPath(), read);
      return isWhole ? list : await this.#change(list => ({ result: list }));
    } catch (error) {
      console.warn('[Desktop] Failed to read repository store:', error);
      this.#sources.report?.(
        `The list of your projects can't be read. Check the file ${listPath()} and its permissions, then start Orvanteel again.`,
      );
      return { repositories: [] };
    }
  }

  /** Adds the folder, or marks it opened now. */
  upsert(folder: string): Promise<RepositoryRecord> {
    return this.#change(async list => opened(list, folder, await findByFolder(list, folder)));
  }

  /** The folder's record as it is; adds the folder when it has none. */
  ensure(folder: string): Promise<RepositoryRecord> {
    return this.#change(async list => {
      const known = await findByFolder(list, folder);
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

  /** The same for whoever only wants to read: a full disk must not keep anybody from that. */
  async noteActiveSession(sessionId?: string): Promise<void> {
    await this.setActiveSession(sessionId).catch(error => {
      console.warn('[Desktop] Failed to note the open conversation:', error);
    });
  }

  write(list: RepositoryList): Promise<void> {
    return changeInOrder(listPath(), () => save(list));
  }

  #change<T>(change: (list: RepositoryList) => Change<T> | Promise<Change<T>>): Promise<T> {
    return changeInOrder(listPath(), async () => {
      const { list: readable, isWhole, isDamaged } = await read();
      const { result, list } = await change(isWhole ? readable : await this.#rebuild(readable, isDamaged));
      if (list) await save(list);
      return result;
    });
  }

  /** Adds the projects of the stored conversations to what could be read. */
  async #rebuild(readable: RepositoryList, isDamaged: boolean): Promise<RepositoryList> {
    const projects = (await this.#sources.findProjects?.()) ?? [];
    // At the first start there is neither a list nor a project.
    if (!isDamaged && projects.length === 0) return readable;
    const repositories = await withoutDoubles([...readable.repositories, ...projects.map(toRecord)]);
    const list = { ...readable, repositories: byLastOpened(repositories) };
    const kept = isDamaged && ` The damaged file was kept as ${await keepDamagedFile(listPath())}.`;
    await save(list);
    this.#sources.report?.(
      `The list of your projects was ${isDamaged ? 'damaged' : 'missing'}. It has been made anew from your conversations.${kept || ''} If a project is missing, open its folder: its conversations are still there.`,
    );
    return list;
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

function opened(list: RepositoryList, folder: string, known?: RepositoryRecord): Change<RepositoryRecord> {
  const now = new Date().toISOString();
  const fresh = toRecord({ workspaceRoot: resolve(folder), createdAt: now, lastUsedAt: now });
  const { workspaceRoot } = fresh;
  const record = known
    ? { ...known, workspaceRoot, name: known.name || fresh.name, updatedAt: now, lastOpenedAt: now }
    : fresh;
  const others = list.repositories.filter(other => other !== known);
  // That of a project which was first opened through a link that now leads here.
  if (others.some(({ id }) => id === record.id)) record.id = randomUUID();
  return { result: record, list: { ...list, repositories: byLastOpened([record, ...others]) } };
}

function toRecord({ workspaceRoot, createdAt, lastUsedAt }: KnownProject): RepositoryRecord {
  return {
    id: repositoryId(workspaceRoot),
    workspaceRoot,
    name: nameOf(workspaceRoot),
    slug: slugWorkspace(workspaceRoot),
    createdAt,
    updatedAt: lastUsedAt,
    lastOpenedAt: lastUsedAt,
  };
}

function nameOf(folder: string) {
  return basename(folder) || folder;
}

function byLastOpened(records: RepositoryRecord[]) {
  return records.sort((a, b) => openedAt(b) - openedAt(a));
}

async function findByFolder({ repositories }: RepositoryList, folder: string) {
  const [place, ...places] = await Promise.all(
    [folder, ...repositories.map(({ workspaceRoot }) => workspaceRoot)].map(findPlace),
  );
  return repositories[places.indexOf(place!)];
}

/** One folder is one project, whatever link leads there. The spelling of a link is the one that the user chose. */
async function withoutDoubles(records: RepositoryRecord[]): Promise<RepositoryRecord[]> {
  const recordByPlace = new Map<string, RepositoryRecord>();
  const places = await Promise.all(records.map(({ workspaceRoot }) => findPlace(workspaceRoot)));
  for (const [index, record] of records.entries()) {
    const place = places[index]!;
    const known = recordByPlace.get(place);
    if (!known || (resolve(known.workspaceRoot) === place && resolve(record.workspaceRoot) !== place))
      recordByPlace.set(place, record);
  }
  return [...recordByPlace.values()];
}

/** Where a folder really lies, also when it can't be reached now. */
function findPlace(folder: string) {
  return findRealPath(resolve(folder));
}

/** To be called before anything else is started, as the user's PATH may lead into a project. */
export async function leaveKnownProjects(): Promise<void> {
  const { repositories } = parsed(await readTextIfPresent(listPath()));
  await leaveProjects(Array.isArray(repositories) ? foldersOf(repositories.filter(isRepositoryRecord)) : []);
}

function foldersOf(records: RepositoryRecord[]) {
  return records.map(({ workspaceRoot }) => workspaceRoot);
}

/** What can be read of the list. */
async function read(): Promise<{ list: RepositoryList; isWhole: boolean; isDamaged: boolean }> {
  await makeFolder();
  const text = await readTextIfPresent(listPath());
  const stored = parsed(text);
  const entries: unknown[] = Array.isArray(stored.repositories) ? stored.repositories : [];
  const { activeSessionId } = stored;
  const list: RepositoryList = {
    repositories: await withoutDoubles(entries.filter(isRepositoryRecord)),
    ...(typeof activeSessionId === 'string' && { activeSessionId }),
  };
  const isWhole = Array.isArray(stored.repositories) && entries.every(isRepositoryRecord);
  return { list, isWhole, isDamaged: !isWhole && text !== null };
}

function openedAt(record: RepositoryRecord) {
  return Date.parse(record.lastOpenedAt) || 0;
}

function listPath() {
  return join(getOrvanteelHomeDir(), 'desktop', 'repositories.json');
}

/** Anything but an object counts as an empty one. */
function parsed(text: string | null): { [key: string]: unknown } {
  try {
    const value: unknown = JSON.parse(text ?? '{}');
    return isObject(value) ? value : {};
  } catch {
    return {};
  }
}

async function save(list: RepositoryList) {
  await leaveProjects(foldersOf(list.repositories));
  await makeFolder();
  await writeFileAtomically(listPath(), JSON.stringify(list, null, 2));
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
