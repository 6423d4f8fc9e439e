import { randomBytes } from 'node:crypto';
import { readdir, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { CanonicalMessage } from '../../../protocol/conversation/messages.ts';
import { keepDamagedFile } from '../files/atomicWrites.ts';
import { isMissingFileError, isUnreadableFileError } from '../files/fileErrors.ts';
import { createFolder } from '../files/folders.ts';
import { fileIdentity } from '../files/fileIdentity.ts';
import { HistoryLogFiles } from './historyLogFiles.ts';
import {
  buildHistoryTitle,
  isStoredHistoryMessage,
  loadableMessages,
  reconcileDisplayTexts,
  turnStart,
  type HistoryEventBody,
  type HistoryReplaceReason,
  type HistoryTurnStatus,
  type ReplayedHistory,
} from './historyLog.ts';
import { sanitizeStorageSegment } from '../identity.ts';
import {
  collectSessionImageReferences,
  findSessionImageReferences,
  hashOfReference,
  ImageBlobs,
  isImageBlobReference,
} from './imageBlobs.ts';
import { hasLostMessages, historySequenceOf, rebuiltRecord } from './sessionRecord.ts';
import {
  isDamage,
  readEnvelope,
  STATE_FILE_NAME,
  StateFiles,
  type StoredSessionRecord,
} from './stateFiles.ts';
import { readReferences, UnusedPictures } from './unusedPictures.ts';

/** What changes with every message of a turn, and is worth no write of its own. */
const BOOKKEEPING_FIELDS = ['updatedAt', 'messageCount', 'historySequence'];
/** For changes that may wait, but not for as long as a turn may take. */
const LONGEST_WAIT_MS = 5000;

interface SessionHistory {
  messages: CanonicalMessage[];
  /** The log ends inside a turn that this process does not hold open. */
  interrupted: boolean;
}

/** A stored record with inline pictures, its messages and how its log ended. */
type OpenedSession = StoredSessionRecord & { history: CanonicalMessage[]; interrupted: boolean };

/** A record with changes that are on their way to the disk. */
interface ChangedSession {
  record: StoredSessionRecord;
  /** Settles when the changes are stored; at once when they may wait. */
  written: Promise<void>;
}

export interface ChangeOptions {
  /** It is no loss if the application is killed before another change, or the end of the turn, takes this one along. */
  mayWait?: boolean;
}

/** A file beside a conversation's own, with messages whose pictures lie where all others of the project are. */
export interface SideChatFile {
  readonly path: string;
  /** The messages as they are stored, without their pictures. To be called within `write`. */
  encode(messages: CanonicalMessage[]): Promise<CanonicalMessage[]>;
  decode(messages: CanonicalMessage[]): Promise<CanonicalMessage[]>;
  /** No picture is taken away as unused meanwhile. */
  write(operation: () => Promise<void>): Promise<void>;
  /** The pictures that only this file had go with it. */
  delete(operation: () => Promise<void>): Promise<void>;
}

/** What is known of a conversation without its state file. */
interface RecalledSession {
  /** It was there the last time, so a missing file is a lost one. */
  wasListed: boolean;
  fields: Partial<StoredSessionRecord>;
}

/**
 * Keeps the conversations of one project on disk: for each a state file with its record and a log of its
 * messages, and the pictures of them all in one place. Everything that writes runs in one queue, so there
 * must be one store for each project folder.
 */
export class ProjectSessionFileStore {
  readonly storageRoot: string;
  readonly #sessionsFolder: string;
  readonly #blobs: ImageBlobs;
  readonly #pictures: UnusedPictures;
  readonly #recall: ((folderName: string) => Promise<RecalledSession>) | undefined;
  readonly #logs = new HistoryLogFiles(sessionId => this.getSessionDirectory(sessionId));
  /** The turns that this store has opened and not closed. */
  readonly #activeTurnIdBySessionId = new Map<string, string>();
  readonly #stateFiles = new StateFiles(sessionId => this.#stateFilePath(sessionId));
  /** For each conversation whose state file will be written, when it has been. */
  readonly #nextWriteBySessionId = new Map<string, Promise<void>>();
  /** Writes that wait for more, by conversation. */
  readonly #holdBySessionId = new Map<string, { released: Promise<void>; release: () => void }>();
  #lastOperation: Promise<void> = Promise.resolve();
  /** For each conversation with writes under way, what settles after the last of them. */
  readonly #pendingWriteBySessionId = new Map<string, Promise<void>>();

  /** With `recall`, the record of a conversation whose state file is damaged or lost is made anew. */
  constructor(storageRoot: string, recall?: (folderName: string) => Promise<RecalledSession>) {
    this.storageRoot = storageRoot;
    this.#recall = recall;
    this.#sessionsFolder = join(storageRoot, 'sessions');
    this.#blobs = new ImageBlobs(join(storageRoot, 'blobs', 'desktop', 'sha256'));
    this.#pictures = new UnusedPictures({
      blobs: this.#blobs,
      stateFiles: this.#stateFiles,
      folderOf: sessionId => this.getSessionDirectory(sessionId),
      listFolders: async () =>
        (await this.#sessionFolderNames()).map(name => join(this.#sessionsFolder, name)),
      enqueue: operation => this.#enqueue(operation),
    });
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
    const record = await this.#stateFiles.read(sessionId).catch(this.#ignoreDamage);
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

  /** Resolves when all changes of the record so far are on the disk. */
  async writeChanges(sessionId: string): Promise<void> {
    await this.#pendingWriteBySessionId.get(sessionId);
    if (this.#stateFiles.isUnwritten(sessionId)) await this.#write(sessionId);
  }

  /** Another one whenever the record or the messages have changed; empty while a turn is open, which keeps a part of
   *  both in memory. */
  async sessionVersion(sessionId: string): Promise<string> {
    await this.#pendingWriteBySessionId.get(sessionId);
    if (this.#activeTurnIdBySessionId.has(sessionId)) return '';
    await this.writeChanges(sessionId);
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

  /** The conversations' folders; the stamp changes whenever the state file does. Writes under way are waited for. */
  async listStateFiles(): Promise<{ folderName: string; stamp: string }[]> {
    await Promise.all(this.#pendingWriteBySessionId.values());
    // What has changed until here is on its way to the disk now.
    await Promise.allSettled([
      ...this.#nextWriteBySessionId.values(),
      ...this.#pendingWriteBySessionId.values(),
    ]);
    const listed = await Promise.all(
      (await this.#sessionFolderNames()).map(async folderName => {
        const path = join(this.#sessionsFolder, folderName, STATE_FILE_NAME);
        const stats = await stat(path).catch(error => {
          if (isMissingFileError(error)) return null;
          this.#warnOfStateFile(folderName, error);
          return 'unreadable' as const;
        });
        if (stats === 'unreadable') return { folderName, stamp: '' };
        return (
          stats && { folderName, stamp: [stats.ino, stats.size, stats.mtimeMs, stats.ctimeMs].join(' ') }
        );
      }),
    );
    return listed.filter(file => file !== null);
  }

  /**
   * The record in one of the folders, or null when there is none: damaged state files are logged, and a copied session
   * folder holds an id that names another one. "unreadable" when the system doesn't let anybody see what is there.
   */
  async readListedSession(folderName: string): Promise<StoredSessionRecord | 'unreadable' | null> {
    const record = await this.#readListedRecord(folderName);
    if (record === 'unreadable') return record;
    return record && folderName === sanitizeStorageSegment(record.id) ? record : null;
  }

  async writeSession(record: StoredSessionRecord): Promise<void> {
    const sessionId = record.id;
    await this.#enqueueWrite(sessionId, async () => {
      await this.initialize();
      await this.#changeRecord(sessionId, record, await this.#readOrRebuildRecord(sessionId));
    });
    await this.#write(sessionId);
  }

  /** The same as `changeSessionRecord`, for whoever has nothing to do until the change is stored. */
  async updateSessionRecord(
    sessionId: string,
    change: (stored: StoredSessionRecord) => StoredSessionRecord | null,
  ): Promise<StoredSessionRecord | null> {
    const changed = await this.changeSessionRecord(sessionId, change);
    await changed?.written;
    return changed && changed.record;
  }

  /**
   * Changes a record in one queued step, so that no change between reading and saving is lost. `change` gets the record
   * as it is now, which it must not alter, and returns the new one, or null to leave it. Everybody sees the change from
   * then on. What changes until the file is written goes to the disk in one write. Answers null when there is no record.
   */
  async changeSessionRecord(
    sessionId: string,
    change: (stored: StoredSessionRecord) => StoredSessionRecord | null,
    { mayWait = false }: ChangeOptions = {},
  ): Promise<ChangedSession | null> {
    return this.#enqueueWrite(sessionId, async () => {
      const stored = await this.#readOrRebuildRecord(sessionId);
      if (!stored) return null;
      const changed = change(stored);
      if (!changed) return { record: stored, written: Promise.resolve() };
      const record = await this.#changeRecord(sessionId, changed, stored);
      const isTurnOpen = this.#activeTurnIdBySessionId.has(sessionId);
      const waits = isTurnOpen && (mayWait || isBookkeeping(stored, record));
      return { record, written: waits ? Promise.resolve() : this.#write(sessionId) };
    });
  }

  /**
   * Lets changes of this conversation gather for up to so many milliseconds, or until `releaseWrites`: a turn is about to
   * begin, which will change the record too.
   */
  holdWrites(sessionId: string, milliseconds: number): void {
    this.releaseWrites(sessionId);
    let release = () => {};
    const released = new Promise<void>(resolve => (release = resolve));
    this.#holdBySessionId.set(sessionId, { released, release });
    void released.then(() => clearTimeout(timer));
    const timer = setTimeout(() => this.releaseWrites(sessionId), milliseconds);
  }

  releaseWrites(sessionId: string): void {
    this.#holdBySessionId.get(sessionId)?.release();
    this.#holdBySessionId.delete(sessionId);
  }

  /** Whether anything is being written, or waits for it. */
  get isBehind(): boolean {
    return this.#stateFiles.unwritten.length > 0 || this.#pendingWriteBySessionId.size > 0;
  }

  /** Stores all changes that still wait. Never fails: whoever waits for a change hears of its failure. */
  async writeAll(): Promise<void> {
    for (const sessionId of this.#holdBySessionId.keys()) this.releaseWrites(sessionId);
    await Promise.allSettled(this.#stateFiles.unwritten.map(sessionId => this.#write(sessionId)));
    await this.#pictures.removed;
    await this.#lastOperation;
  }

  /** Sets the title; null when there is no record or its title is no longer the expected one. */
  async updateSessionMeta(
    sessionId: string,
    changes: { title?: string },
    { expectedTitle }: { expectedTitle?: string } = {},
  ): Promise<StoredSessionRecord | null> {
    const title = typeof changes.title === 'string' ? changes.title.trim() : '';
    let isExpected = true;
    // Written at once, also during a turn: the sidebar's list is made of the files.
    const changed = await this.changeSessionRecord(sessionId, stored => {
      isExpected = expectedTitle === undefined || stored.title === expectedTitle;
      return isExpected && title !== '' ? { ...stored, title } : null;
    });
    if (!changed || !isExpected) return null;
    if (title !== '') {
      await this.#enqueueWrite(sessionId, () =>
        this.#logs.append(sessionId, () => [{ type: 'meta', patch: { title } }]),
      );
    }
    await changed.written;
    return changed.record;
  }

  async deleteSession(sessionId: string): Promise<void> {
    const references = await this.#enqueueWrite(sessionId, async () => {
      this.#activeTurnIdBySessionId.delete(sessionId);
      const found = await this.#pictures.takeReferences(sessionId);
      this.#stateFiles.forget(sessionId);
      this.#logs.forget(sessionId);
      await rm(this.getSessionDirectory(sessionId), { recursive: true, force: true, maxRetries: 5 });
      return found;
    });
    this.#pictures.remove(sessionId, references);
  }

  sideChatFile(sessionId: string, sideChatId: string): SideChatFile {
    const path = join(this.getSessionDirectory(sessionId), `${sideChatId}.json`);
    return {
      path,
      encode: messages => this.#encodeMessages(sessionId, messages),
      decode: messages => this.#blobs.decodeHistoryMessages(messages),
      write: operation => this.#enqueue(operation),
      delete: async operation => {
        const references = await this.#enqueue(async () => {
          const found = await readReferences(path).catch(() => []);
          await operation();
          return found;
        });
        this.#pictures.remove(sessionId, references);
      },
    };
  }

  /**
   * The messages as they can be sent and shown: without unfinished tool exchanges, unless a turn is open here. A log that
   * has lost messages is kept and repaired; with the record, also one that has lost its end, or all.
   */
  async readSessionHistory(sessionId: string, record?: StoredSessionRecord): Promise<SessionHistory> {
    // Outside the queue a turn could begin or end between reading the log and asking whether it is open here.
    const history = await this.#enqueue(async () => {
      let log = await this.#logs.read(sessionId);
      const hasLost = log.losesWholeLines || (record && hasLostMessages(record, log));
      if (hasLost && !this.#activeTurnIdBySessionId.has(sessionId)) {
        log = await this.#logs.noteLoss(sessionId, record ? historySequenceOf(record) : 0);
      }
      const { messages, interrupted } = log;
      if (interrupted && log.activeTurnId === this.#activeTurnIdBySessionId.get(sessionId)) {
        return { messages, interrupted: false };
      }
      this.#activeTurnIdBySessionId.delete(sessionId);
      return { messages: loadableMessages(log), interrupted };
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
      const stored = await this.#encodeMessages(sessionId, messages);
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
      const [message] = await this.#encodeMessages(sessionId, [userMessage]);
      return log => {
        const typedText = log.lastSequence === 0 ? displayText?.trim() : undefined;
        const title: HistoryEventBody[] = typedText
          ? [{ type: 'meta', patch: { title: buildHistoryTitle(typedText) }, turnId }]
          : [];
        return [
          ...recoveryOfHistory(log),
          ...title,
          turnStart(turnId),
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
        const stored = await this.#encodeMessages(sessionId, messages);
        return () => [turnStart(turnId), { type: 'replace_messages', messages: stored, reason, turnId }];
      },
      () => this.#compact(sessionId),
    );
  }

  /** Opens a turn that answers once more what is there. */
  async continueSessionHistoryTurn(sessionId: string): Promise<string> {
    return this.#startTurn(sessionId, async turnId => () => [turnStart(turnId)]);
  }

  async appendSessionHistoryMessage(sessionId: string, message: CanonicalMessage): Promise<void> {
    if (!isStoredHistoryMessage(message)) return;
    await this.#enqueueWrite(sessionId, async () => {
      const [stored] = await this.#encodeMessages(sessionId, [message]);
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
      const [stored] = await this.#encodeMessages(sessionId, [message]);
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
      const stored = await this.#encodeMessages(sessionId, messages);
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
      const turnId = this.#activeTurnIdBySessionId.get(sessionId);
      if (turnId === undefined) return;
      // Forgotten even when the write fails, or no other turn could ever start. The next one then finds
      // this turn open in the log and closes it.
      this.#activeTurnIdBySessionId.delete(sessionId);
      await this.#logs.append(sessionId, () => [{ type: 'turn', status, turnId }]);
      await this.#tidy(sessionId, () => this.#logs.compactIfNeeded(sessionId));
    });
    // The page has yet to store the turn's rows; what has waited until now goes along with them.
    this.#writeLater(sessionId);
  }

  async initializeForkSessionHistory(sessionId: string, messages: CanonicalMessage[]): Promise<void> {
    await this.#enqueueWrite(sessionId, async () => {
      await this.initialize();
      if (this.#activeTurnIdBySessionId.has(sessionId)) {
        throw new Error('Cannot initialize a fork while a turn is active');
      }
      const stored = await this.#encodeMessages(sessionId, messages);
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

  /** Takes the record in the place of this one, with its pictures stored. */
  async #changeRecord(
    sessionId: string,
    record: StoredSessionRecord,
    inPlace: StoredSessionRecord | null,
  ): Promise<StoredSessionRecord> {
    const { history: _history, interrupted: _interrupted, ...fields }: StoredSessionRecord = record;
    if (fields.editBatches === null) fields.editBatches = [];
    const historySequence = Math.max(
      this.#logs.lastSequence(sessionId) ?? 0,
      inPlace ? historySequenceOf(inPlace) : 0,
    );
    if (historySequence > 0) fields.historySequence = historySequence;
    if (record.id !== sessionId) {
      throw new Error(`Persisted session ID mismatch: expected ${sessionId}, received ${record.id}`);
    }
    const { stored, changed } = await this.#blobs.encodeSession(fields, inPlace);
    const images = findSessionImageReferences(changed);
    if (images.length > 0) {
      await this.#pictures.note(
        sessionId,
        images.map(({ ref }) => ref),
      );
      // A picture that is lost already must not keep the conversation from being saved ever after.
      const knownReferences = new Set(inPlace && collectSessionImageReferences(inPlace));
      for (const image of findSessionImageReferences(fields)) {
        if (image.missing) knownReferences.add(image.ref);
      }
      for (const reference of new Set(images.map(({ ref }) => ref))) {
        if (!knownReferences.has(reference)) await this.#blobs.readBlob(hashOfReference(reference));
      }
    }
    return this.#stateFiles.change(sessionId, stored);
  }

  /** Resolves when the file is up to date; fails when that can't be. Changes made before it begins go along. */
  #write(sessionId: string): Promise<void> {
    let writing = this.#nextWriteBySessionId.get(sessionId);
    if (!writing) {
      const released = this.#holdBySessionId.get(sessionId)?.released ?? Promise.resolve();
      writing = released.then(() =>
        this.#enqueueWrite(sessionId, () => {
          this.#nextWriteBySessionId.delete(sessionId);
          return this.#stateFiles.write(sessionId);
        }),
      );
      // Each of those who wait for it hears of a failure.
      writing.catch(() => {});
      this.#nextWriteBySessionId.set(sessionId, writing);
    }
    return writing;
  }

  /** Stores what waits, unless another write takes it along soon. */
  #writeLater(sessionId: string) {
    const write = () => {
      if (!this.#stateFiles.isUnwritten(sessionId)) return;
      this.#write(sessionId).catch(error => {
        console.warn(`[SessionStorage] Could not update the record of ${sessionId}:`, error);
      });
    };
    if (this.#stateFiles.isUnwritten(sessionId)) setTimeout(write, LONGEST_WAIT_MS).unref();
  }

  #stateFilePath(sessionId: string) {
    return join(this.getSessionDirectory(sessionId), STATE_FILE_NAME);
  }

  /** The record; when its file is damaged or lost, and the record can be made anew, that is stored. */
  async #readOrRebuildRecord(sessionId: string): Promise<StoredSessionRecord | null> {
    let damage: unknown;
    const record = await this.#stateFiles.read(sessionId).catch(error => {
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
    const rebuilt = await this.#changeRecord(sessionId, rebuiltRecord(sessionId, log, fields), null);
    await this.#stateFiles.write(sessionId);
    return rebuilt;
  }

  readonly #ignoreDamage = (error: unknown): null => {
    if (!this.#recall || !isDamage(error)) throw error;
    return null;
  };

  /** Also one that a newer version has written: it can be seen, but not opened. */
  async #readListedRecord(folderName: string): Promise<StoredSessionRecord | 'unreadable' | null> {
    try {
      const path = join(this.#sessionsFolder, folderName, STATE_FILE_NAME);
      const envelope = await readEnvelope(path).catch(this.#ignoreDamage);
      return envelope ? envelope.session : await this.readPersistedSession(folderName);
    } catch (error) {
      this.#warnOfStateFile(folderName, error);
      return isUnreadableFileError(error) ? 'unreadable' : null;
    }
  }

  #warnOfStateFile(folderName: string, error: unknown) {
    console.warn(`[SessionStorage] Invalid ${STATE_FILE_NAME} state for ${folderName}:`, error);
  }

  async #sessionFolderNames() {
    const entries = await readdir(this.#sessionsFolder, { withFileTypes: true }).catch(error => {
      if (isMissingFileError(error)) return [];
      throw error;
    });
    return entries.filter(entry => entry.isDirectory()).map(entry => entry.name);
  }

  /** The messages as they are stored. */
  async #encodeMessages(sessionId: string, messages: CanonicalMessage[]): Promise<CanonicalMessage[]> {
    const stored = await this.#blobs.encodeHistoryMessages(messages);
    const images: unknown[] = stored.flatMap(message => message.images ?? []);
    await this.#pictures.note(
      sessionId,
      images.filter(isImageBlobReference).map(({ ref }) => ref),
    );
    return stored;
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

/** Whether nothing else has changed. */
function isBookkeeping(stored: StoredSessionRecord, changed: StoredSessionRecord) {
  const names = new Set([...Object.keys(stored), ...Object.keys(changed)]);
  return [...names].every(
    name => BOOKKEEPING_FIELDS.includes(name) || isDeepStrictEqual(stored[name], changed[name]),
  );
}

/** Resolves when the promise is over, without keeping its result. */
async function settled(promise: Promise<unknown>): Promise<void> {
  await promise.then(
    () => {},
    () => {},
  );
}
