import { randomInt } from 'node:crypto';
import { access } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type {
  ChatMode,
  DesktopSession,
  DesktopSessionSummary,
  SentMessage,
} from '../../../protocol/conversation/conversation.ts';
import { normalizeMode } from '../../../protocol/conversation/conversation.ts';
import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import { recencyOf, sortSidebarEntries } from '../../../protocol/conversation/sidebarEntries.ts';
import { isRunOf } from '../../../protocol/conversation/sideChats.ts';
import {
  createDefaultWorkbenchState,
  isSideChatId,
  lastPathSegment,
} from '../../../protocol/workspace/workbench.ts';
import { contains, findRealPath } from '../files/realPath.ts';
import type { HistoryReplaceReason, HistoryTurnStatus } from './historyLog.ts';
import { storedHistoryIndex } from './historyLog.ts';
import {
  resolveWorkspaceIdentity,
  sameWorkspacePath,
  sanitizeStorageSegment,
  sanitizeWorkspacePath,
  storageRootOf,
} from '../identity.ts';
import { findMovedPlaces, findProjectPaths, findStorageRoots } from './projectPaths.ts';
import { ProjectSessionFileStore, type ChangeOptions, type SideChatFile } from './projectSessionFileStore.ts';
import type { KnownProject } from './repositories.ts';
import { deleteRunFolders, storageRootsOnDisk } from './runFolders.ts';
import type { SessionFields } from './sessionRecord.ts';
import {
  fromRecord,
  toRecord,
  withFields,
  withStoredChoices,
  withStoredPageFields,
  withStoredTimes,
} from './sessionRecord.ts';
import { toSidebarEntry } from './sidebarEntry.ts';
import { SidebarIndex } from './sidebarIndex.ts';
import { STATE_FILE_NAME, type StoredSessionRecord } from './stateFiles.ts';

const SIDEBAR_INDEX_FILE_NAME = 'desktop-summaries.json';
const LONGEST_GATHERING_MS = 50;

interface NewSession {
  workspaceRoot: string;
  projectRoot?: string;
  workspaceName?: string;
  title?: string;
  model?: string;
  mode?: ChatMode;
  yolo?: boolean;
}

export interface RunWriteOptions {
  /**
   * The title that the caller last loaded or saved. When another one is stored, the user has renamed
   * the conversation meanwhile: the stored title stays, and the answered conversation carries it.
   */
  knownTitle?: string;
}

interface ProjectStore {
  workspaceRoot: string;
  store: ProjectSessionFileStore;
  sidebarIndex: SidebarIndex;
}

/**
 * The conversations of all projects: one instance for the whole process.
 *
 * Whoever changes a conversation does all of it, from loading to saving, inside
 * `serializeSessionTurnStartWrite`, which the outermost caller takes once: a second one inside it would
 * wait for the first for ever. Reading needs no queue.
 *
 * - Draft, flags, title, account, model, usage: `updateSession` with the changed fields. It reads no
 *   history and writes none.
 * - A turn: `startSessionTurn`, then a canonical history write for each change of the messages, then
 *   `finishSessionTurn`, whatever happened between them. Between loading a conversation and its turn
 *   start nothing needs repair: the start makes the log agree with what loading gave, so that
 *   positions in `messages` stay valid for `updateCanonicalHistoryMessage`.
 * - A turn without a new message, such as a retry, begins with `continueSessionTurn` instead, which makes log and
 *   messages agree as well.
 * - A run keeps the answer of each write as its conversation, and names the title of the one before
 *   as `knownTitle`; so a title that the user chooses during the run stays.
 * - A slow answer (a summary): load again inside the queue, and save with `preserveRendererState`.
 * - Deleting: `clearSession`, inside the queue too, after the conversation's runs have ended. A late write
 *   of a run would bring the conversation back.
 * - Quitting waits for the values of `sessionTurnStartWrites`.
 */
export class DesktopSessionStore {
  /** The end of each conversation's queue, while it has one. */
  readonly sessionTurnStartWrites = new Map<string, Promise<void>>();

  // A file store knows the open turns and orders the writes of its folder, so no folder may have two.
  readonly #storesByStorageRoot = new Map<string, Omit<ProjectStore, 'workspaceRoot'>>();
  readonly #projectByStorageRoot = new Map<string, string>();
  readonly #storeBySessionId = new Map<string, ProjectSessionFileStore>();

  /** Runs the write after all earlier ones of the conversation, whether those succeeded or not. */
  serializeSessionTurnStartWrite<Result>(sessionId: string, write: () => Promise<Result>): Promise<Result> {
    const earlier = this.sessionTurnStartWrites.get(sessionId) ?? Promise.resolve();
    const result = earlier.then(write);
    const tail = result.then(
      () => {},
      () => {},
    );
    this.sessionTurnStartWrites.set(sessionId, tail);
    void tail.then(() => {
      if (this.sessionTurnStartWrites.get(sessionId) === tail) this.sessionTurnStartWrites.delete(sessionId);
    });
    return result;
  }

  /** A new conversation, not stored yet. */
  async createSession(input: NewSession): Promise<DesktopSession> {
    const { workspaceRoot } = await identityOf(input.workspaceRoot);
    const { workspaceRoot: projectRoot } = await this.storeForWorkspace(input.projectRoot || workspaceRoot);
    const isLocal = sameWorkspacePath(projectRoot, workspaceRoot);
    const now = new Date();
    return {
      id: newSessionId(now),
      workspaceRoot,
      projectRoot,
      workspaceKind: isLocal ? 'local' : 'worktree',
      workspaceName: isLocal ? undefined : input.workspaceName || lastPathSegment(workspaceRoot),
      title: input.title || 'New Session',
      model: input.model || 'auto',
      mode: normalizeMode(input.mode),
      yolo: Boolean(input.yolo),
      createdAt: now.toISOString(),
      updatedAt: now.toISOString(),
      messages: [],
      chat: [],
      tabs: [],
      workbench: createDefaultWorkbenchState(workspaceRoot),
      images: [],
      composerDraftText: '',
      composerDraftReferences: [],
      messageQueue: [],
      contextUsage: null,
      editBatches: [],
      archived: false,
      unread: false,
      empty: true,
      persisted: false,
      interrupted: false,
    };
  }

  /** The conversation as it is stored now, or null when no project holds it. */
  async loadSession(sessionId: string): Promise<DesktopSession | null> {
    const store = await this.storeForSession(sessionId);
    const opened = await store?.readSession(sessionId);
    if (!opened) return null;
    const { history, ...record } = opened;
    const stored = fromRecord(record, history);
    const session = await findMovedPlaces(store!.storageRoot)(stored);
    const unsentMessages = session.unsentMessages?.filter(message => !isHeldBy(history, message));
    return { ...session, unsentMessages };
  }

  /** Another one whenever `loadSession` may answer something else; empty when that can't be told. */
  async sessionVersion(sessionId: string): Promise<string> {
    const store = await this.storeForSession(sessionId);
    return (await store?.sessionVersion(sessionId)) ?? '';
  }

  /** In bytes, without pictures. */
  async sessionSize(sessionId: string): Promise<number> {
    const store = await this.storeForSession(sessionId);
    return (await store?.sessionSize(sessionId)) ?? 0;
  }

  /** Changes only these fields; everything else stays as it is stored at that moment. */
  async updateSession(
    sessionId: string,
    fields: SessionFields | ((stored: StoredSessionRecord) => SessionFields),
    options?: ChangeOptions,
  ): Promise<DesktopSessionSummary> {
    const { entry, written } = await this.changeSession(sessionId, fields, options);
    await written;
    return entry;
  }

  /** The same, for whoever makes room for the next change before this one is on the disk: both go there together. */
  async changeSession(
    sessionId: string,
    fields: SessionFields | ((stored: StoredSessionRecord) => SessionFields),
    options?: ChangeOptions,
  ): Promise<{ entry: DesktopSessionSummary; written: Promise<void> }> {
    const store = await this.storeForSession(sessionId);
    const changed = await store?.changeSessionRecord(
      sessionId,
      stored => withFields(stored, typeof fields === 'function' ? fields(stored) : fields),
      options,
    );
    if (!changed) throw new Error(`Session not found: ${sessionId}`);
    const entry = await findMovedPlaces(store!.storageRoot)(toSidebarEntry(changed.record, ''));
    return { entry, written: changed.written };
  }

  /**
   * Keeps a message for the user until its turn has begun. That, and what the page saves as it sends the message, go to
   * the disk in one write. Only if the turn takes long to begin, they don't wait for it.
   */
  async keepSubmission(sessionId: string, message: SentMessage): Promise<void> {
    (await this.storeForSession(sessionId))?.holdWrites(sessionId, LONGEST_GATHERING_MS);
    await this.changeSession(sessionId, { unsentMessages: [message] });
  }

  /** Whether anything is being written, or waits for it. */
  get isBehind(): boolean {
    return [...this.#storesByStorageRoot.values()].some(({ store }) => store.isBehind);
  }

  /** Stores all changes that still wait for others. */
  async writeAll(): Promise<void> {
    await Promise.all([...this.#storesByStorageRoot.values()].map(({ store }) => store.writeAll()));
  }

  /**
   * Stores a whole conversation. The page's fields are the given ones, or with `preserveRendererState`
   * those that are stored. The reason is recorded when the messages did not merely grow.
   */
  async saveSession(
    session: DesktopSession,
    reason: HistoryReplaceReason = 'sync',
    options: RunWriteOptions & { preserveRendererState?: boolean } = {},
  ): Promise<DesktopSession> {
    const store = await this.#storeOf(session);
    const saved = await writeRecord(store, session, options);
    await store.saveSessionHistory(session.id, session.messages, reason, {
      interrupted: session.interrupted,
    });
    return saved;
  }

  async saveForkSession(session: DesktopSession): Promise<void> {
    const store = await this.#storeOf(session);
    // Nobody finds the conversation before it has its record, and then it must not look as if it had lost its history.
    await store.initializeForkSessionHistory(session.id, session.messages);
    await store.writeSession(toRecord(session));
  }

  /** Opens a turn with the last message, the user's; with `replaceHistory` it rewrites what was before. */
  async startSessionTurn(
    session: DesktopSession,
    options: RunWriteOptions & { replaceHistory?: boolean; displayText?: string } = {},
  ): Promise<DesktopSession> {
    const userMessage = session.messages.at(-1);
    if (userMessage?.role !== 'user') throw new Error('Cannot start a turn without a user message.');
    const store = await this.#storeOf(session);
    // Nobody works on an earlier turn any more, or this one could not begin.
    await store.finishSessionHistoryTurn(session.id, 'error');
    store.releaseWrites(session.id);
    const saved = await writeRecord(store, session, { ...options, preserveRendererState: true });
    if (options.replaceHistory) {
      await store.startSessionHistoryTurnWithReplacement(session.id, session.messages, 'edit');
    } else {
      await store.startSessionHistoryTurn(session.id, userMessage, options.displayText);
    }
    const { messages } = session;
    const { unsentMessages = [] } = saved;
    if (!unsentMessages.some(message => isHeldBy(messages, message))) return saved;
    const leaveUnsent = (all: SentMessage[]) => all.filter(message => !isHeldBy(messages, message));
    // Until this is written, loading finds out by itself.
    await store.changeSessionRecord(
      session.id,
      stored => ({ ...stored, unsentMessages: leaveUnsent(stored.unsentMessages as SentMessage[]) }),
      { mayWait: true },
    );
    return { ...saved, unsentMessages: leaveUnsent(unsentMessages) };
  }

  /** Opens a turn that answers the messages as they are. */
  async continueSessionTurn(session: DesktopSession, options: RunWriteOptions = {}): Promise<DesktopSession> {
    const store = await this.#storeOf(session);
    await store.finishSessionHistoryTurn(session.id, 'error');
    const saved = await this.saveSession(session, 'sync', { ...options, preserveRendererState: true });
    await store.continueSessionHistoryTurn(session.id);
    return saved;
  }

  /** Stores a conversation whose messages have just got this one at their end. */
  appendCanonicalHistoryMessage(
    session: DesktopSession,
    message: CanonicalMessage,
    options: RunWriteOptions = {},
  ): Promise<DesktopSession> {
    return this.#writeHistory(session, options, store =>
      store.appendSessionHistoryMessage(session.id, message),
    );
  }

  /** Stores a conversation in whose messages the one at this index has changed. */
  updateCanonicalHistoryMessage(
    session: DesktopSession,
    index: number,
    message: CanonicalMessage,
    options: RunWriteOptions = {},
  ): Promise<DesktopSession> {
    return this.#writeHistory(session, options, store =>
      store.updateSessionHistoryMessage(session.id, storedHistoryIndex(session.messages, index), message),
    );
  }

  /** Stores a conversation whose messages have all been replaced. */
  replaceCanonicalHistory(
    session: DesktopSession,
    reason: HistoryReplaceReason,
    options: RunWriteOptions = {},
  ): Promise<DesktopSession> {
    return this.#writeHistory(session, options, async store => {
      // The page has just stored what it shows of the messages that go.
      if (reason === 'summary') await store.writeChanges(session.id);
      return store.replaceSessionHistory(session.id, session.messages, reason);
    });
  }

  async finishSessionTurn(sessionId: string, status: HistoryTurnStatus): Promise<void> {
    const store = await this.storeForSession(sessionId);
    await store?.finishSessionHistoryTurn(sessionId, status);
  }

  /** Sets a title that was made up for the conversation, unless the user has chosen one meanwhile. */
  async updateSessionTitleIfExpected(
    sessionId: string,
    expectedTitle: string,
    title: string,
  ): Promise<boolean> {
    const store = await this.storeForSession(sessionId);
    return Boolean(await store?.updateSessionMeta(sessionId, { title }, { expectedTitle }));
  }

  /** Deletes the conversation with everything that is kept for it, also when it can't be read any more. */
  async clearSession(sessionId: string): Promise<void> {
    const store = await this.storeForSession(sessionId);
    // The user may have copied it from one of them to the other, and it would be listed again.
    for (const storageRoot of store ? await findStorageRoots(store.storageRoot) : []) {
      await this.#storesAt(storageRoot).store.deleteSession(sessionId);
    }
    this.#storeBySessionId.delete(sessionId);
    await deleteRunFolders(runId => isRunOf(sanitizeStorageSegment(sessionId), runId));
  }

  /** A project's conversations in the order of the sidebar, whichever of its paths they name. */
  async listSessionSummaries(projectRoot: string): Promise<DesktopSessionSummary[]> {
    const { workspaceRoot, store } = await this.storeForWorkspace(projectRoot);
    const entryById = new Map<string, DesktopSessionSummary>();
    const add = (entries: DesktopSessionSummary[], from: ProjectSessionFileStore) => {
      for (const entry of entries) {
        // The user may have copied them from one storage folder to the other.
        if (entryById.has(entry.id)) continue;
        entryById.set(entry.id, entry);
        this.#storeBySessionId.set(entry.id, from);
      }
    };
    const entries = await this.#list(store.storageRoot, workspaceRoot);
    add(
      entries.filter(entry => !isOfOtherProject(entry, workspaceRoot)),
      store,
    );
    for (const path of await findProjectPaths(projectRoot, workspaceRoot)) {
      const storageRoot = storageRootOf(path);
      if (storageRoot === store.storageRoot) continue;
      const others = await this.#list(storageRoot, path);
      const ours = new Set<string>();
      for (const root of new Set(others.map(entry => entry.projectRoot)))
        if (sameWorkspacePath(await findRealPath(root), workspaceRoot)) ours.add(root);
      add(
        others.filter(entry => ours.has(entry.projectRoot)),
        this.#storesAt(storageRoot).store,
      );
    }
    return sortSidebarEntries([...entryById.values()]);
  }

  /** All that one storage folder holds. `projectRoot` stands in where an old record names no folder. */
  async #list(storageRoot: string, projectRoot = ''): Promise<DesktopSessionSummary[]> {
    const entries = await this.#storesAt(storageRoot).sidebarIndex.list(projectRoot);
    return Promise.all(entries.map(findMovedPlaces(storageRoot)));
  }

  /** The projects that any stored conversation belongs to. */
  async listProjects(): Promise<KnownProject[]> {
    const projectByRoot = new Map<string, KnownProject>();
    for (const storageRoot of await storageRootsOnDisk()) {
      const entries = await this.#list(storageRoot).catch(error => {
        console.warn(`[SessionStorage] Failed to list the conversations in ${storageRoot}:`, error);
        return [];
      });
      for (const entry of entries) {
        const { projectRoot: workspaceRoot, createdAt } = entry;
        if (!workspaceRoot) continue;
        const known = projectByRoot.get(workspaceRoot);
        const times = [recencyOf(entry), known?.lastUsedAt ?? ''].sort();
        projectByRoot.set(workspaceRoot, {
          workspaceRoot,
          createdAt: known && known.createdAt < createdAt ? known.createdAt : createdAt,
          lastUsedAt: times[1],
        });
      }
    }
    return [...projectByRoot.values()];
  }

  /** The conversations of all projects that work in the folder or below it. */
  async listSessionsIn(folder: string): Promise<DesktopSessionSummary[]> {
    const roots = await storageRootsOnDisk();
    const entries = await Promise.all(roots.map(root => this.#list(root)));
    const realFolder = await findRealPath(folder);
    const isInside = await Promise.all(
      // An old record names no folder. It is from before there were worktrees.
      entries.flat().map(async ({ workspaceRoot }) => {
        return workspaceRoot !== '' && contains(realFolder, await findRealPath(workspaceRoot));
      }),
    );
    return entries.flat().filter((_, index) => isInside[index]);
  }

  /** Whether a conversation besides the given one, and not archived, works in this folder. */
  async hasActiveSessionForWorkspace(workspaceRoot: string, exceptSessionId: string): Promise<boolean> {
    const entries = await this.listSessionsIn(workspaceRoot);
    return entries.some(entry => entry.id !== exceptSessionId && !entry.archived);
  }

  /** Where a side chat of the conversation is kept. */
  async sideChatFile(sessionId: string, sideChatId = 'side-chat'): Promise<SideChatFile> {
    if (!isSideChatId(sideChatId)) throw new Error('Invalid side chat.');
    const store = await this.storeForSession(sessionId);
    if (!store) throw new Error('Conversation not found.');
    return store.sideChatFile(sessionId, sideChatId);
  }

  /** Where the project lies now: it may have been moved since it was asked for last. */
  async storeForWorkspace(root: string): Promise<ProjectStore> {
    const { workspaceRoot, storageRoot } = await identityOf(root);
    this.#projectByStorageRoot.set(storageRoot, workspaceRoot);
    return { workspaceRoot, ...this.#storesAt(storageRoot) };
  }

  /** The store that holds the conversation. A damaged state file counts: it must be possible to delete it. */
  async storeForSession(sessionId: string): Promise<ProjectSessionFileStore | null> {
    const known = this.#storeBySessionId.get(sessionId);
    if (known) return known;
    const storageRoots = new Set([...this.#storesByStorageRoot.keys(), ...(await storageRootsOnDisk())]);
    for (const storageRoot of storageRoots) {
      const { store } = this.#storesAt(storageRoot);
      if (!(await holdsSession(store, sessionId))) continue;
      this.#storeBySessionId.set(sessionId, store);
      return store;
    }
    return null;
  }

  async #storeOf(session: DesktopSession) {
    // It stays where it is, also when its project has moved.
    const known = this.#storeBySessionId.get(session.id);
    if (known) return known;
    const { store } = await this.storeForWorkspace(session.projectRoot || session.workspaceRoot);
    this.#storeBySessionId.set(session.id, store);
    return store;
  }

  #storesAt(storageRoot: string) {
    let stores = this.#storesByStorageRoot.get(storageRoot);
    if (!stores) {
      const store = new ProjectSessionFileStore(storageRoot, async folderName => {
        const known = await sidebarIndex.recall(folderName);
        const projectRoot = this.#projectByStorageRoot.get(storageRoot);
        return {
          wasListed: known !== undefined,
          fields: known ?? { workspaceRoot: projectRoot, projectRoot },
        };
      });
      const sidebarIndex: SidebarIndex = new SidebarIndex(join(storageRoot, SIDEBAR_INDEX_FILE_NAME), store);
      stores = { store, sidebarIndex };
      this.#storesByStorageRoot.set(storageRoot, stores);
    }
    return stores;
  }

  async #writeHistory(
    session: DesktopSession,
    options: RunWriteOptions,
    write: (store: ProjectSessionFileStore) => Promise<void>,
  ) {
    const store = await this.#storeOf(session);
    const saved = await writeRecord(store, session, {
      ...options,
      preserveRendererState: true,
      isTurnOpen: true,
    });
    await write(store);
    return saved;
  }
}

interface RecordOptions extends RunWriteOptions {
  preserveRendererState?: boolean;
  /** The turn keeps the model and mode that it began with; the next one has what the user chooses meanwhile. */
  isTurnOpen?: boolean;
}

/** Stores the record; answers the conversation with the title that is stored now. */
async function writeRecord(
  store: ProjectSessionFileStore,
  session: DesktopSession,
  { knownTitle, preserveRendererState, isTurnOpen }: RecordOptions,
): Promise<DesktopSession> {
  let title = session.title;
  const stored = await store.updateSessionRecord(session.id, stored => {
    const isRenamed =
      knownTitle !== undefined && typeof stored.title === 'string' && stored.title !== knownTitle;
    if (isRenamed) title = stored.title as string;
    let record = withStoredTimes(toRecord({ ...session, title }), stored);
    if (isTurnOpen) record = withStoredChoices(record, stored);
    return preserveRendererState ? withStoredPageFields(record, stored) : record;
  });
  if (!stored) await store.writeSession(toRecord(session));
  return title === session.title ? session : { ...session, title };
}

/** Whether the turn that answers the message has begun. A change of an earlier message has that one's turn id. */
function isHeldBy(messages: CanonicalMessage[], { turnId, submittedAt }: SentMessage) {
  if (turnId === undefined) return false;
  // Most likely it is the last one, and there may be thousands.
  const position = messages.findLastIndex(
    ({ role, localMeta }) =>
      localMeta?.turnId === turnId &&
      role === 'user' &&
      Date.parse(localMeta.at ?? '') >= Date.parse(submittedAt ?? ''),
  );
  return position !== -1;
}

/** Projects whose paths differ in punctuation or other scripts only share one storage folder. */
function isOfOtherProject(entry: DesktopSessionSummary, projectRoot: string) {
  return (
    !sameWorkspacePath(entry.projectRoot, projectRoot) &&
    sanitizeWorkspacePath(entry.projectRoot) === sanitizeWorkspacePath(projectRoot)
  );
}

/** A link to a drive that is away still tells which project is meant. */
const identityOf = async (root?: string | null) =>
  resolveWorkspaceIdentity(await findRealPath(resolve(root || '.')));

async function holdsSession(store: ProjectSessionFileStore, sessionId: string) {
  return access(join(store.getSessionDirectory(sessionId), STATE_FILE_NAME)).then(
    () => true,
    () => false,
  );
}

function newSessionId(now: Date) {
  const random = Array.from({ length: 6 }, () => randomInt(36).toString(36)).join('');
  return `desktop-session-${now.getTime()}-${random}`;
}
