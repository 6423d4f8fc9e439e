import { join } from 'node:path';
import type { CanonicalMessage } from '../../protocol/messages.ts';
import type { HistoryReplaceReason, HistoryTurnStatus } from './historyLog.ts';
import { sanitizeStorageSegment } from './identity.ts';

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

export interface ProjectSessionFileStoreOptions {
  stateFileName?: string;
  blobNamespace?: string;
}

/** Keeps the conversations of one project on disk. Use one store for each project folder. */
export class ProjectSessionFileStore {
  readonly #sessionsFolder: string;

  constructor(projectRoot: string, _options: ProjectSessionFileStoreOptions = {}) {
    this.#sessionsFolder = join(projectRoot, 'sessions');
  }

  getSessionDirectory(sessionId: string): string {
    return join(this.#sessionsFolder, sanitizeStorageSegment(sessionId));
  }

  async initialize(): Promise<void> {
    throw new Error('Not built yet');
  }

  /** The record as it lies in the state file, or null. */
  async readPersistedSession(_sessionId: string): Promise<StoredSessionRecord | null> {
    throw new Error('Not built yet');
  }

  async readSession(_sessionId: string): Promise<OpenedSession | null> {
    throw new Error('Not built yet');
  }

  async listSessionMetadata(): Promise<SessionMetadata[]> {
    throw new Error('Not built yet');
  }

  /**
   * The stored record of every conversation that can be opened, newest first: damaged state files
   * are logged and left out, and so are copied session folders, whose id names another folder.
   */
  async listPersistedSessions(): Promise<StoredSessionRecord[]> {
    throw new Error('Not built yet');
  }

  async writeSession(_record: StoredSessionRecord): Promise<void> {
    throw new Error('Not built yet');
  }

  /**
   * Changes a stored record in one queued step, so that no write between reading and saving is lost.
   * `change` gets a copy of the record as it is stored now and returns the record to store, or null to
   * leave it. Answers the stored record, or null when there is none.
   */
  async updateSessionRecord(
    _sessionId: string,
    _change: (stored: StoredSessionRecord) => StoredSessionRecord | null,
  ): Promise<StoredSessionRecord | null> {
    throw new Error('Not built yet');
  }

  async updateSessionMeta(
    _sessionId: string,
    _changes: { title?: string },
    _options: { expectedTitle?: string } = {},
  ): Promise<StoredSessionRecord | null> {
    throw new Error('Not built yet');
  }

  async deleteSession(_sessionId: string): Promise<void> {
    throw new Error('Not built yet');
  }

  async readSessionHistory(_sessionId: string): Promise<SessionHistory> {
    throw new Error('Not built yet');
  }

  /**
   * Makes the log's list equal to these messages, comparing with the log itself: nothing is written
   * when they are equal, new messages are appended when the list only grew, anything else replaces
   * it. When the only difference is unfinished tool exchanges, which loading drops, they are first
   * dropped from the log too (reason "recovery"). `interrupted: false` closes a turn that an earlier
   * process left open.
   */
  async saveSessionHistory(
    _sessionId: string,
    _messages: CanonicalMessage[],
    _reason: HistoryReplaceReason = 'sync',
    _options: { interrupted?: boolean } = {},
  ): Promise<void> {
    throw new Error('Not built yet');
  }

  /** Opens a turn with its user message; first makes the log's list equal to the loaded one. */
  async startSessionHistoryTurn(
    _sessionId: string,
    _userMessage: CanonicalMessage,
    _displayText?: string,
  ): Promise<string> {
    throw new Error('Not built yet');
  }

  async startSessionHistoryTurnWithReplacement(
    _sessionId: string,
    _messages: CanonicalMessage[],
    _reason: HistoryReplaceReason,
  ): Promise<string> {
    throw new Error('Not built yet');
  }

  async appendSessionHistoryMessage(_sessionId: string, _message: CanonicalMessage): Promise<void> {
    throw new Error('Not built yet');
  }

  /** `index` counts only messages that the log keeps: see `storedHistoryIndex`. */
  async updateSessionHistoryMessage(
    _sessionId: string,
    _index: number,
    _message: CanonicalMessage,
  ): Promise<void> {
    throw new Error('Not built yet');
  }

  async replaceSessionHistory(
    _sessionId: string,
    _messages: CanonicalMessage[],
    _reason: HistoryReplaceReason,
  ): Promise<void> {
    throw new Error('Not built yet');
  }

  /** Closes the turn that this store holds open; does nothing when there is none. */
  async finishSessionHistoryTurn(_sessionId: string, _status: HistoryTurnStatus): Promise<void> {
    throw new Error('Not built yet');
  }

  async initializeForkSessionHistory(_sessionId: string, _messages: CanonicalMessage[]): Promise<void> {
    throw new Error('Not built yet');
  }
}
