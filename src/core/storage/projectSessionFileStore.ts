import { randomBytes } from 'node:crypto';
import { readdir, readFile, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { CanonicalMessage } from '../../protocol/messages.ts';
import {
  createFolder,
  isMissingFileError,
  keepDamagedFile,
  readTextIfPresent,
  writeFileAtomically,
} from './atomicWrites.ts';
import { fileIdentity } from './fileIdentity.ts';
import { HISTORY_FILE_NAME, HistoryLogFiles } from './historyLogFiles.ts';
import {
  buildHistoryTitle,
  isStoredHistoryMessage,
  loadableMessages,
  reconcileDisplayTexts,
  type HistoryEventBody,
  type HistoryReplaceReason,
  type HistoryTurnStatus,
  type ReplayedHistory,
} from './historyLog.ts';
import { sanitizeStorageSegment } from './identity.ts';
import {
  BLOB_REFERENCE_PREFIX,
  collectSessionImageReferences,
  findSessionImageReferences,
  ImageBlobs,
  isImageBlobReference,
} from './imageBlobs.ts';
import { NewerFileError } from './newerFileError.ts';
import { RecordsOfOpenTurns } from './recordsOfOpenTurns.ts';
import { hasLostMessages, rebuiltRecord } from './sessionRecord.ts';

const FILE_SESSION_STORAGE_VERSION = 1;
const BLOB_REFERENCE = new RegExp(`${BLOB_REFERENCE_PREFIX}[0-9a-f]{64}`, 'g');
const DEFAULT_STATE_FILE_NAME = 'extension.json';
const METADATA_FIELDS = [
  'id',
  'title',
  'updatedAt',
  'model',
  'agent',
  'pinned',
  'empty',
  'workspaceRoot',
  'createdAt',
  'yolo',
  'messageCount',
] as const;

/** A conversation's record as its state file holds it; pictures are blob references. */
export interface StoredSessionRecord {
  id: string;
  [key: string]: unknown;
}

export interface SessionMetadata {
  id: string;
  title?: string;
  updatedAt?: number;
  model?: string;
  agent?: string;
  pinned?: boolean;
  empty?: boolean;
  workspaceRoot?: string;
  createdAt?: string;
  yolo?: boolean;
  messageCount?: number;
}

export interface SessionHistory {
  messages: CanonicalMessage[];
  /** One entry for each message: what the user typed for it, when that was recorded. */
  displayTexts: (string | undefined)[];
  /** The log ends inside a turn that this process does not hold open. */
  interrupted: boolean;
  lastSequence: number;
}

/** A stored record with inline pictures, its messages and how its log ended. */
export type OpenedSession = StoredSessionRecord & { history: CanonicalMessage[]; interrupted: boolean };

/** What is known of a conversation without its state file. */
export interface RecalledSession {
  /** It was there the last time, so a missing file is a lost one. */
  wasListed: boolean;
  fields: Partial<StoredSessionRecord>;
}

export interface ProjectSessionFileStoreOptions {
  stateFileName?: string;
  blobNamespace?: string;
  /** With it, the record of a conversation whose state file is damaged or lost is made anew. */
  recall?: (folderName: string) => Promise<RecalledSession>;
}

/** The whole content of a state file. */
interface SessionEnvelope {
  storageVersion: number;
  session: StoredSessionRecord;
}

/**
 * Keeps the conversations of one project on disk: for each a state file with its record and a log of its
 * messages, and the pictures of them all in one place. Everything that writes runs in one queue, so there
 * must be one store for each project folder.
 */
export class ProjectSessionFileStore {
  readonly #sessionsFolder: string;
  readonly #stateFileName: string;
  readonly #blobs: ImageBlobs;
  readonly #recall: ProjectSessionFileStoreOptions['recall'];
  readonly #logs = new HistoryLogFiles(sessionId => this.getSessionDirectory(sessionId));
  /** The turns that this store has opened and not closed. */
  readonly #activeTurnIdBySessionId = new Map<string, string>();
  readonly #recordsOfOpenTurns = new RecordsOfOpenTurns();
  #lastOperation: Promise<void> = Promise.resolve();
  /** For each conversation with writes under way, what settles after the last of them. */
  readonly #pendingWriteBySessionId = new Map<string, Promise<void>>();

  constructor(projectRoot: string, options: ProjectSessionFileStoreOptions = {}) {
    const stateFileName = options.stateFileName?.trim() || DEFAULT_STATE_FILE_NAME;
    if (!/^[A-Za-z0-9._-]*\.json$/.test(stateFileName)) {
      throw new Error(`Invalid session state file name: ${stateFileName}`);
    }
    const blobNamespace = options.blobNamespace?.trim() ?? '';
    if (!/^[A-Za-z0-9._-]*$/.test(blobNamespace) || blobNamespace === '.' || blobNamespace === '..') {
      throw new Error(`Invalid blob namespace: ${blobNamespace}`);
    }
    this.#stateFileName = stateFileName;
    this.#recall = options.recall;
    this.#sessionsFolder = join(projectRoot, 'sessions');
    this.#blobs = new ImageBlobs(join(projectRoot, 'blobs', blobNamespace, 'sha256'));
  }

  getSessionDirectory(sessionId: string): string {
    return join(this.#sessionsFolder, sanitizeStorageSegment(sessionId));
  }

  async initialize(): Promise<void> {
    await createFolder(this.#sessionsFolder);
    await createFolder(this.#blobs.folder);
  }

  /** The record as it lies in the state file, or null. */
  async readPersistedSession(sessionId: string): Promise<StoredSessionRecord | null> {
    await this.#pendingWriteBySessionId.get(sessionId);
    const record = await this.#readRecord(sessionId).catch(this.#ignoreDamage);
    if (record || !this.#recall) return record;
    return this.#enqueueWrite(sessionId, () => this.#readOrRebuildRecord(sessionId));
  }

  async readSession(sessionId: string): Promise<OpenedSession | null> {
    const record = await this.readPersistedSession(sessionId);
    if (!record) return null;
    const [decoded, { messages, interrupted }] = await Promise.all([
      this.#blobs.decodeSession(record),
      this.readSessionHistory(sessionId, record),
    ]);
    return { ...decoded, history: messages, interrupted };
  }

  /** Another one whenever the record or the messages have changed; empty while a turn is open, which keeps a part of
   *  both in memory. */
  async sessionVersion(sessionId: string): Promise<string> {
    await this.#pendingWriteBySessionId.get(sessionId);
    if (this.#activeTurnIdBySessionId.has(sessionId)) return '';
    return JSON.stringify(await this.#filesOf(sessionId));
  }

  async sessionSize(sessionId: string): Promise<number> {
    const [record, log] = await this.#filesOf(sessionId);
    return record.size + log.size;
  }

  #filesOf(sessionId: string) {
    return Promise.all([
      fileIdentity(this.#stateFilePath(sessionId)),
      fileIdentity(this.#logs.path(sessionId)),
    ]);
  }

  /** Newest first. */
  async listSessionMetadata(): Promise<SessionMetadata[]> {
    await this.initialize();
    const folderNames = await this.#sessionFolderNames();
    const records = await Promise.all(folderNames.map(name => this.#readListedRecord(name)));
    const updatedAt = (record: StoredSessionRecord) => Number(record.updatedAt) || 0;
    return records
      .filter(record => record !== null)
      .sort((left, right) => updatedAt(right) - updatedAt(left))
      .map(metadataOf);
  }

  /** The conversations' folders; the stamp changes whenever the state file does. Writes under way are waited for. */
  async listStateFiles(): Promise<{ folderName: string; stamp: string }[]> {
    await Promise.all(this.#pendingWriteBySessionId.values());
    await this.initialize();
    const listed = await Promise.all(
      (await this.#sessionFolderNames()).map(async folderName => {
        const path = join(this.#sessionsFolder, folderName, this.#stateFileName);
        const stats = await stat(path).catch(error => {
          if (!isMissingFileError(error)) this.#warnOfStateFile(folderName, error);
          return null;
        });
        return (
          stats && { folderName, stamp: [stats.ino, stats.size, stats.mtimeMs, stats.ctimeMs].join(' ') }
        );
      }),
    );
    return listed.filter(file => file !== null);
  }

  /**
   * The record in one of the folders, or null when there is none: damaged state files are logged, and a copied session
   * folder holds an id that names another one.
   */
  async readListedSession(folderName: string): Promise<StoredSessionRecord | null> {
    const record = await this.#readListedRecord(folderName);
    return record && folderName === sanitizeStorageSegment(record.id) ? record : null;
  }

  async writeSession(record: StoredSessionRecord): Promise<void> {
    const sessionId = record.id;
    await this.#enqueueWrite(sessionId, async () => {
      await this.initialize();
      const inPlace = await this.#readOrRebuildRecord(sessionId);
      await this.#storeRecord(sessionId, record, inPlace);
    });
  }

  /**
   * Changes a stored record in one queued step, so that no write between reading and saving is lost.
   * `change` gets the record as it is stored now, which it must not alter, and returns the record to
   * store, or null to leave it. Answers the stored record, or null when there is none.
   */
  async updateSessionRecord(
    sessionId: string,
    change: (stored: StoredSessionRecord) => StoredSessionRecord | null,
  ): Promise<StoredSessionRecord | null> {
    return this.#enqueueWrite(sessionId, async () => {
      const path = this.#stateFilePath(sessionId);
      let stored = await this.#recordsOfOpenTurns.get(sessionId, path);
      if (!stored) {
        stored = await this.#readOrRebuildRecord(sessionId);
        if (!stored) return null;
        await this.#recordsOfOpenTurns.remember(sessionId, path, stored);
      }
      const changed = change(stored);
      if (!changed) return stored;
      if (this.#recordsOfOpenTurns.postpone(sessionId, changed)) return changed;
      return this.#storeRecord(sessionId, changed, stored);
    });
  }

  /** Sets the title; null when there is no record or its title is no longer the expected one. */
  async updateSessionMeta(
    sessionId: string,
    changes: { title?: string },
    { expectedTitle }: { expectedTitle?: string } = {},
  ): Promise<StoredSessionRecord | null> {
    const title = typeof changes.title === 'string' ? changes.title.trim() : '';
    return this.#enqueueWrite(sessionId, async () => {
      const record = await this.#readOrRebuildRecord(sessionId);
      if (!record || (expectedTitle !== undefined && record.title !== expectedTitle)) return null;
      if (title !== '') record.title = title;
      await this.#writeStateFile(sessionId, stateFileText(record));
      if (title !== '') await this.#logs.append(sessionId, () => [{ type: 'meta', patch: { title } }]);
      return record;
    });
  }

  async deleteSession(sessionId: string): Promise<void> {
    const references = await this.#enqueueWrite(sessionId, async () => {
      this.#activeTurnIdBySessionId.delete(sessionId);
      await this.#recordsOfOpenTurns.end(sessionId, this.#stateFilePath(sessionId));
      this.#logs.forget(sessionId);
      const found = await this.#collectReferences(sessionId).catch(error => {
        console.warn(
          `[SessionStorage] Could not inspect image references for deleted session ${sessionId}:`,
          error,
        );
        return [];
      });
      await rm(this.getSessionDirectory(sessionId), { recursive: true, force: true, maxRetries: 5 });
      return found;
    });
    if (references.length === 0) return;
    this.#enqueue(() => this.#deleteUnreferencedBlobs(references)).catch(error => {
      console.warn(
        `[SessionStorage] Background image cleanup failed for deleted session ${sessionId}:`,
        error,
      );
    });
  }

  /**
   * The messages as they can be sent and shown: without unfinished tool exchanges, unless a turn is open here. A log that
   * has lost messages is kept and repaired; with the record, also one that has lost its end, or all.
   */
  async readSessionHistory(sessionId: string, record?: StoredSessionRecord): Promise<SessionHistory> {
    // Outside the queue a turn could begin or end between reading the log and asking whether it is open here.
    const history = await this.#enqueue(async () => {
      let log = await this.#logs.read(sessionId);
      const hasLost = log.losesWholeLines || (record && hasLostMessages(record, log.messages));
      if (hasLost && !this.#activeTurnIdBySessionId.has(sessionId))
        log = await this.#logs.noteLoss(sessionId);
      const { messages, displayTexts, interrupted, lastSequence } = log;
      if (interrupted && log.activeTurnId === this.#activeTurnIdBySessionId.get(sessionId)) {
        return { messages, displayTexts, interrupted: false, lastSequence };
      }
      this.#activeTurnIdBySessionId.delete(sessionId);
      const kept = loadableMessages(log);
      const keptTexts = reconcileDisplayTexts(messages, displayTexts, kept);
      return { messages: kept, displayTexts: keptTexts, interrupted, lastSequence };
    });
    return { ...history, messages: await this.#blobs.decodeHistoryMessages(history.messages) };
  }

  /**
   * Makes the log's list equal to these messages, comparing with the log itself: nothing is written
   * when they are equal, new messages are appended when the list only grew, anything else replaces
   * it. When the only difference is unfinished tool exchanges, which loading drops, they are first
   * dropped from the log too (reason "recovery"). `interrupted: false` closes a turn that an earlier
   * process left open.
   */
  async saveSessionHistory(
    sessionId: string,
    messages: CanonicalMessage[],
    reason: HistoryReplaceReason = 'sync',
    { interrupted }: { interrupted?: boolean } = {},
  ): Promise<void> {
    await this.#enqueueWrite(sessionId, async () => {
      const stored = await this.#blobs.encodeHistoryMessages(messages);
      const turnId = this.#activeTurnIdBySessionId.get(sessionId);
      let replaced = false;
      await this.#logs.readAndAppend(sessionId, log => {
        const events = interrupted === false ? closingOfAbandonedTurn(log, turnId) : [];
        const append = (from: number) => {
          for (const message of stored.slice(from)) events.push({ type: 'message', message, turnId });
        };
        const recovery = turnId === undefined ? recoveryOfHistory(log) : [];
        if (beginsWith(stored, log.messages)) {
          append(log.messages.length);
        } else if (recovery.length > 0 && beginsWith(stored, recovery[0].messages)) {
          events.push(...recovery);
          append(recovery[0].messages.length);
        } else {
          events.push({ type: 'replace_messages', messages: stored, reason, turnId });
          replaced = true;
        }
        return events;
      });
      if (replaced) await this.#compactAfterReplacement(sessionId, reason);
    });
  }

  /** Opens a turn with its user message; first makes the log's list equal to the loaded one. */
  async startSessionHistoryTurn(
    sessionId: string,
    userMessage: CanonicalMessage,
    displayText?: string,
  ): Promise<string> {
    if (!isStoredHistoryMessage(userMessage)) {
      throw new Error('Cannot start a history turn without a persistable user message');
    }
    return this.#startTurn(sessionId, async turnId => {
      const [message] = await this.#blobs.encodeHistoryMessages([userMessage]);
      return log => {
        const typedText = log.lastSequence === 0 ? displayText?.trim() : undefined;
        const title: HistoryEventBody[] = typedText
          ? [{ type: 'meta', patch: { title: buildHistoryTitle(typedText) }, turnId }]
          : [];
        return [
          ...recoveryOfHistory(log),
          ...title,
          { type: 'turn', status: 'started', turnId },
          { type: 'message', message, turnId, displayText },
        ];
      };
    });
  }

  async startSessionHistoryTurnWithReplacement(
    sessionId: string,
    messages: CanonicalMessage[],
    reason: HistoryReplaceReason,
  ): Promise<string> {
    return this.#startTurn(
      sessionId,
      async turnId => {
        const stored = await this.#blobs.encodeHistoryMessages(messages);
        return () => [
          { type: 'turn', status: 'started', turnId },
          { type: 'replace_messages', messages: stored, reason, turnId },
        ];
      },
      () => this.#compact(sessionId),
    );
  }

  async appendSessionHistoryMessage(sessionId: string, message: CanonicalMessage): Promise<void> {
    if (!isStoredHistoryMessage(message)) return;
    await this.#enqueueWrite(sessionId, async () => {
      const [stored] = await this.#blobs.encodeHistoryMessages([message]);
      const turnId = this.#activeTurnIdBySessionId.get(sessionId);
      await this.#logs.append(sessionId, () => [{ type: 'message', message: stored, turnId }]);
    });
  }

  /** `index` counts only messages that the log keeps: see `storedHistoryIndex`. */
  async updateSessionHistoryMessage(
    sessionId: string,
    index: number,
    message: CanonicalMessage,
  ): Promise<void> {
    const refuse = () => {
      throw new Error('Invalid canonical history message index');
    };
    if (!Number.isInteger(index) || index < 0) refuse();
    if (!isStoredHistoryMessage(message)) return;
    await this.#enqueueWrite(sessionId, async () => {
      const [stored] = await this.#blobs.encodeHistoryMessages([message]);
      const turnId = this.#activeTurnIdBySessionId.get(sessionId);
      await this.#logs.append(sessionId, messageCount => {
        // The replay would stop at an update of a message that isn't there.
        if (index >= messageCount) refuse();
        return [{ type: 'update_message', index, message: stored, turnId }];
      });
    });
  }

  async replaceSessionHistory(
    sessionId: string,
    messages: CanonicalMessage[],
    reason: HistoryReplaceReason,
  ): Promise<void> {
    await this.#enqueueWrite(sessionId, async () => {
      const stored = await this.#blobs.encodeHistoryMessages(messages);
      const turnId = this.#activeTurnIdBySessionId.get(sessionId);
      await this.#logs.append(sessionId, () => [
        { type: 'replace_messages', messages: stored, reason, turnId },
      ]);
      await this.#compactAfterReplacement(sessionId, reason);
    });
  }

  /** Closes the turn that this store holds open; does nothing when there is none. */
  async finishSessionHistoryTurn(sessionId: string, status: HistoryTurnStatus): Promise<void> {
    await this.#enqueueWrite(sessionId, async () => {
      const unwritten = await this.#recordsOfOpenTurns.end(sessionId, this.#stateFilePath(sessionId));
      if (unwritten) {
        await this.#writeStateFile(sessionId, stateFileText(unwritten)).catch(error => {
          console.warn(`[SessionStorage] Could not update the record of ${sessionId}:`, error);
        });
      }
      const turnId = this.#activeTurnIdBySessionId.get(sessionId);
      if (turnId === undefined) return;
      // Forgotten even when the write fails, or no other turn could ever start. The next one then finds
      // this turn open in the log and closes it.
      this.#activeTurnIdBySessionId.delete(sessionId);
      await this.#logs.append(sessionId, () => [{ type: 'turn', status, turnId }]);
      await this.#tidy(sessionId, () => this.#logs.compactIfNeeded(sessionId));
    });
  }

  async initializeForkSessionHistory(sessionId: string, messages: CanonicalMessage[]): Promise<void> {
    await this.#enqueueWrite(sessionId, async () => {
      await this.initialize();
      if (this.#activeTurnIdBySessionId.has(sessionId)) {
        throw new Error('Cannot initialize a fork while a turn is active');
      }
      const stored = await this.#blobs.encodeHistoryMessages(messages);
      const created = await this.#logs.create(
        sessionId,
        stored.map(message => ({ type: 'message', message })),
      );
      if (!created) throw new Error('Fork history is already initialized');
    });
  }

  async #startTurn(
    sessionId: string,
    prepare: (turnId: string) => Promise<(log: ReplayedHistory) => HistoryEventBody[]>,
    afterwards?: () => Promise<void>,
  ) {
    return this.#enqueueWrite(sessionId, async () => {
      if (this.#activeTurnIdBySessionId.has(sessionId)) {
        throw new Error('A turn is already active for this conversation');
      }
      const turnId = `${Date.now()}-${randomBytes(6).toString('hex')}`;
      const build = await prepare(turnId);
      await this.#logs.readAndAppend(sessionId, log => [...closingOfAbandonedTurn(log), ...build(log)]);
      this.#activeTurnIdBySessionId.set(sessionId, turnId);
      this.#recordsOfOpenTurns.begin(sessionId);
      await afterwards?.();
      return turnId;
    });
  }

  async #compactAfterReplacement(sessionId: string, reason: HistoryReplaceReason) {
    // The service replaces histories all the time while a run goes on; the end of the turn tidies up.
    if (reason !== 'backend') await this.#compact(sessionId, { preserveMeta: reason !== 'reset' });
  }

  async #compact(sessionId: string, options?: { preserveMeta: boolean }) {
    await this.#tidy(sessionId, () => this.#logs.compact(sessionId, options));
  }

  /** What the caller asked for is already written, so a failure to tidy up is not the caller's. */
  async #tidy(sessionId: string, compact: () => Promise<void>) {
    await compact().catch(error => {
      console.warn(`[SessionStorage] Could not compact the history of ${sessionId}:`, error);
    });
  }

  async #storeRecord(
    sessionId: string,
    record: StoredSessionRecord,
    inPlace: StoredSessionRecord | null,
  ): Promise<StoredSessionRecord> {
    const { history: _history, interrupted: _interrupted, ...fields }: StoredSessionRecord = record;
    if (fields.editBatches === null) fields.editBatches = [];
    if (record.id !== sessionId) {
      throw new Error(`Persisted session ID mismatch: expected ${sessionId}, received ${record.id}`);
    }
    const stored = await this.#blobs.encodeSession(fields);
    const text = stateFileText(stored);
    // Drafts are saved while the user types, and to look for pictures in a long transcript takes longer than the rest.
    if (text.includes(BLOB_REFERENCE_PREFIX)) {
      // A picture that is lost already must not keep the conversation from being saved ever after.
      const knownReferences = new Set(inPlace && collectSessionImageReferences(inPlace));
      for (const image of findSessionImageReferences(fields)) {
        if (image.missing) knownReferences.add(image.ref);
      }
      for (const reference of new Set(collectSessionImageReferences(stored))) {
        if (!knownReferences.has(reference)) await this.#blobs.readBlob(hashOf(reference));
      }
    }
    await this.#writeStateFile(sessionId, text);
    return stored;
  }

  async #writeStateFile(sessionId: string, text: string) {
    const bytes = Buffer.from(text);
    const path = this.#stateFilePath(sessionId);
    await createFolder(dirname(path));
    await writeFileAtomically(path, bytes);
    if (!bytes.equals(await readFile(path)))
      throw new Error(`Failed to verify session file for ${sessionId}`);
  }

  #stateFilePath(sessionId: string) {
    return join(this.getSessionDirectory(sessionId), this.#stateFileName);
  }

  async #readRecord(sessionId: string): Promise<StoredSessionRecord | null> {
    const open = await this.#recordsOfOpenTurns.get(sessionId, this.#stateFilePath(sessionId));
    if (open) return structuredClone(open);
    const record = await this.#readStateFile(this.getSessionDirectory(sessionId));
    if (record && record.id !== sessionId) throw new Error(`Session file ID mismatch for ${sessionId}`);
    return record;
  }

  /** The record; when its file is damaged or lost, and the record can be made anew, that is stored. */
  async #readOrRebuildRecord(sessionId: string): Promise<StoredSessionRecord | null> {
    let damage: unknown;
    const record = await this.#readRecord(sessionId).catch(error => {
      damage = error;
      return this.#ignoreDamage(error);
    });
    if (record || !this.#recall) return record;
    const path = this.#stateFilePath(sessionId);
    const { wasListed, fields } = await this.#recall(basename(dirname(path)));
    if (!damage && !wasListed) return null;
    const log = await this.#logs.read(sessionId);
    // One that is being deleted has no log either.
    if (!damage && log.eventCount === 0) return null;
    console.warn(`[SessionStorage] Making the lost record of ${sessionId} anew:`, damage ?? 'No file');
    if (damage) await keepDamagedFile(path);
    return this.#storeRecord(sessionId, rebuiltRecord(sessionId, log, fields), null);
  }

  readonly #ignoreDamage = (error: unknown): null => {
    if (!this.#recall || !isDamage(error)) throw error;
    return null;
  };

  async #readStateFile(folder: string): Promise<StoredSessionRecord | null> {
    const envelope = await this.#readEnvelope(folder);
    if (envelope && isNewer(envelope)) throw new NewerFileError('This conversation');
    return envelope && envelope.session;
  }

  async #readEnvelope(folder: string): Promise<SessionEnvelope | null> {
    const text = await readTextIfPresent(join(folder, this.#stateFileName));
    if (text === null) return null;
    const envelope: unknown = JSON.parse(text);
    if (!isSessionEnvelope(envelope)) throw new InvalidSessionFileError('Invalid Orvanteel session file');
    return envelope;
  }

  /** Also one that a newer version has written: it can be seen, but not opened. */
  async #readListedRecord(folderName: string): Promise<StoredSessionRecord | null> {
    try {
      const envelope = await this.#readEnvelope(join(this.#sessionsFolder, folderName)).catch(
        this.#ignoreDamage,
      );
      return envelope ? envelope.session : await this.readPersistedSession(folderName);
    } catch (error) {
      this.#warnOfStateFile(folderName, error);
      return null;
    }
  }

  #warnOfStateFile(folderName: string, error: unknown) {
    console.warn(`[SessionStorage] Invalid ${this.#stateFileName} state for ${folderName}:`, error);
  }

  async #sessionFolderNames() {
    const entries = await readdir(this.#sessionsFolder, { withFileTypes: true });
    return entries.filter(entry => entry.isDirectory()).map(entry => entry.name);
  }

  async #collectReferences(sessionId: string): Promise<string[]> {
    const record = await this.#readRecord(sessionId);
    const inLogs = await this.#collectHistoryReferences(basename(this.getSessionDirectory(sessionId)));
    return [...(record ? collectSessionImageReferences(record) : []), ...inLogs];
  }

  /** The references in a conversation's log and in what was kept of its damaged files. */
  async #collectHistoryReferences(folderName: string): Promise<string[]> {
    const folder = join(this.#sessionsFolder, folderName);
    const names = await readdir(folder).catch(error => {
      if (isMissingFileError(error)) return [];
      throw error;
    });
    const references: string[] = [];
    for (const name of names.filter(name => name === HISTORY_FILE_NAME || name.includes('.damaged'))) {
      // Damaged text can't be parsed, and to keep a picture that is only spoken of costs little.
      const text = (await readTextIfPresent(join(folder, name))) ?? '';
      references.push(...(text.match(BLOB_REFERENCE) ?? []));
    }
    return references;
  }

  async #deleteUnreferencedBlobs(references: string[]): Promise<number> {
    const candidates = new Set(references.filter(ref => isImageBlobReference({ ref })));
    const keep = (reference: string) => candidates.delete(reference);
    for (const folderName of await this.#sessionFolderNames()) {
      if (candidates.size === 0) return 0;
      const record = await this.#readStateFile(join(this.#sessionsFolder, folderName));
      if (record) collectSessionImageReferences(record).forEach(keep);
      (await this.#collectHistoryReferences(folderName)).forEach(keep);
    }
    return this.#blobs.remove([...candidates].map(hashOf));
  }

  /** Runs an operation after all that were queued before it, whether they succeeded or not. */
  #enqueue<Result>(operation: () => Promise<Result>): Promise<Result> {
    const result = this.#lastOperation.then(operation);
    this.#lastOperation = settled(result);
    return result;
  }

  async #enqueueWrite<Result>(sessionId: string, operation: () => Promise<Result>): Promise<Result> {
    const result = this.#enqueue(operation);
    const pending = settled(result);
    this.#pendingWriteBySessionId.set(sessionId, pending);
    try {
      return await result;
    } finally {
      if (this.#pendingWriteBySessionId.get(sessionId) === pending) {
        this.#pendingWriteBySessionId.delete(sessionId);
      }
    }
  }
}

/** Closes the turn in which the log ends, unless it is the one that is open here. */
function closingOfAbandonedTurn({ activeTurnId }: ReplayedHistory, openTurnId?: string): HistoryEventBody[] {
  if (activeTurnId === undefined || activeTurnId === openTurnId) return [];
  return [{ type: 'turn', status: 'interrupted', turnId: activeTurnId }];
}

/**
 * Loading settles unfinished tool exchanges, and later updates name messages by their position in the loaded
 * list. So the log has to be the same before anything is written behind them.
 */
function recoveryOfHistory(log: ReplayedHistory) {
  const { messages, displayTexts } = log;
  const kept = loadableMessages(log);
  if (kept === messages) return [];
  return [
    {
      type: 'replace_messages' as const,
      messages: kept,
      reason: 'recovery' as const,
      displayTexts: reconcileDisplayTexts(messages, displayTexts, kept).map(text => text ?? null),
    },
  ];
}

function beginsWith(messages: CanonicalMessage[], start: CanonicalMessage[]) {
  return (
    messages.length >= start.length &&
    start.every((message, position) => JSON.stringify(message) === JSON.stringify(messages[position]))
  );
}

function metadataOf(record: StoredSessionRecord): SessionMetadata {
  const metadata: Record<string, unknown> = {};
  for (const field of METADATA_FIELDS) if (field in record) metadata[field] = record[field];
  return metadata as unknown as SessionMetadata;
}

function stateFileText(session: StoredSessionRecord) {
  const envelope: SessionEnvelope = { storageVersion: FILE_SESSION_STORAGE_VERSION, session };
  return JSON.stringify(envelope);
}

/** Also that of a newer version. */
function isSessionEnvelope(value: unknown): value is SessionEnvelope {
  const { storageVersion, session } = (value ?? {}) as Partial<SessionEnvelope>;
  return Number(storageVersion) >= FILE_SESSION_STORAGE_VERSION && typeof session?.id === 'string';
}

function isNewer({ storageVersion }: SessionEnvelope) {
  return storageVersion > FILE_SESSION_STORAGE_VERSION;
}

class InvalidSessionFileError extends Error {}

/** Whether the file could be read, but holds no record. */
function isDamage(error: unknown) {
  return error instanceof SyntaxError || error instanceof InvalidSessionFileError;
}

function hashOf(reference: string) {
  return reference.slice(BLOB_REFERENCE_PREFIX.length);
}

/** Resolves when the promise is over, without keeping its result. */
async function settled(promise: Promise<unknown>): Promise<void> {
  await promise.then(
    () => {},
    () => {},
  );
}
