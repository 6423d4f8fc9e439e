import type { DesktopSessionSummary } from '../../../protocol/conversation/conversation.ts';
import { isObject } from '../../../protocol/values/values.ts';
import { writeRenewableJson } from '../files/atomicWrites.ts';
import { readJsonFile } from '../files/jsonFile.ts';
import type { ProjectSessionFileStore } from './projectSessionFileStore.ts';
import { toSidebarEntry } from './sidebarEntry.ts';
import { someAtOnce } from '../files/someAtOnce.ts';
import type { StoredSessionRecord } from './stateFiles.ts';

/** Stored entries that lack a field are made anew. If one is only to be made differently, raise the number. */
const INDEX_VERSION = `1 ${Object.keys(toSidebarEntry({ id: '' }, '')).join(' ')}`;

interface StoredEntry {
  /** The state file's stamp when the entry was made of it. */
  stamp: string;
  summary: DesktopSessionSummary;
}

/**
 * The sidebar entries of a project. State files hold whole transcripts, and reading them all would keep the window
 * empty for seconds; so the entries are stored, and only the files that have changed since are read again.
 */
export class SidebarIndex {
  readonly #path: string;
  readonly #store: ProjectSessionFileStore;
  #entryByFolderName: Promise<Map<string, StoredEntry>> | undefined;

  constructor(path: string, store: ProjectSessionFileStore) {
    this.#path = path;
    this.#store = store;
  }

  /** `projectRoot` stands in where an old record names no folder. */
  async list(projectRoot: string): Promise<DesktopSessionSummary[]> {
    const stateFiles = await this.#store.listStateFiles();
    const known = await (this.#entryByFolderName ??= this.#load());
    const entries = new Map<string, StoredEntry>();
    const listed: DesktopSessionSummary[] = [];
    const unread: typeof stateFiles = [];
    for (const file of stateFiles) {
      const entry = known.get(file.folderName);
      if (entry?.stamp !== file.stamp) {
        unread.push(file);
        continue;
      }
      entries.set(file.folderName, entry);
      listed.push(entry.summary);
    }
    // Their state files are missing: lost, unless the conversations have been deleted.
    const present = new Set(stateFiles.map(({ folderName }) => folderName));
    for (const folderName of known.keys())
      if (!present.has(folderName)) unread.push({ folderName, stamp: '' });
    await someAtOnce(unread, async ({ folderName, stamp }) => {
      const record = await this.#store.readListedSession(folderName);
      if (!record) return;
      if (record === 'unreadable') {
        const entry = known.get(folderName);
        if (entry) entries.set(folderName, entry);
        listed.push(entry?.summary ?? unreadableEntry(folderName, projectRoot));
        return;
      }
      const summary = toSidebarEntry(record, projectRoot);
      listed.push(summary);
      if (isComplete(record)) entries.set(folderName, { stamp, summary });
    });
    await this.#remember(entries, known);
    return listed.sort((left, right) => Date.parse(right.updatedAt) - Date.parse(left.updatedAt));
  }

  /** The fields of a conversation's record that its sidebar entry had the last time. */
  async recall(folderName: string): Promise<Partial<StoredSessionRecord> | undefined> {
    const entry = (await (this.#entryByFolderName ??= this.#load())).get(folderName);
    if (!entry) return undefined;
    const { mode, updatedAt, draft, draftPreview, ...fields } = entry.summary;
    return { ...fields, agent: mode, updatedAt: Date.parse(updatedAt) };
  }

  async #load() {
    const content = (await readJsonFile(
      this.#path,
      'load',
      '[SessionStorage] Reading every conversation anew:',
    )) as { version?: unknown; entries?: unknown } | null | undefined;
    const { version, entries } = content ?? {};
    const known: [string, StoredEntry][] =
      Array.isArray(entries) && entries.every(isStoredEntry) ? entries : [];
    return new Map(version === INDEX_VERSION ? known : known.map(asOutdated));
  }

  async #remember(entries: Map<string, StoredEntry>, known: Map<string, StoredEntry>) {
    const isSame =
      entries.size === known.size && [...entries].every(([name, entry]) => known.get(name) === entry);
    if (isSame) return;
    this.#entryByFolderName = Promise.resolve(entries);
    await writeRenewableJson(this.#path, { version: INDEX_VERSION, entries: [...entries] }).catch(error => {
      console.warn('[SessionStorage] Could not store the list of conversations:', error);
    });
  }
}

/** Whoever opens it is told why it can't be read. */
function unreadableEntry(id: string, projectRoot: string): DesktopSessionSummary {
  const lastSubmittedAt = new Date(0).toISOString();
  return toSidebarEntry({ id, title: 'Unreadable conversation', updatedAt: 0, lastSubmittedAt }, projectRoot);
}

/** Its state file is read again. Should that be lost, this is still what is known of the conversation. */
function asOutdated([folderName, { summary }]: [string, StoredEntry]): [string, StoredEntry] {
  return [folderName, { stamp: '', summary: { ...toSidebarEntry({ id: summary.id }, ''), ...summary } }];
}

function isStoredEntry(value: unknown): value is [string, StoredEntry] {
  const [folderName, entry] = Array.isArray(value) ? (value as unknown[]) : [];
  if (!isObject(entry) || !isObject(entry.summary)) return false;
  const { id, title, workspaceRoot, projectRoot, createdAt, updatedAt } = entry.summary;
  return [folderName, entry.stamp, id, title, workspaceRoot, projectRoot, createdAt, updatedAt].every(
    text => typeof text === 'string',
  );
}

/** Otherwise its entry depends on more than the state file: the project that asks, or the time. */
function isComplete({ workspaceRoot, projectRoot, updatedAt }: StoredSessionRecord) {
  return Boolean(workspaceRoot && projectRoot) && Number.isFinite(updatedAt);
}
