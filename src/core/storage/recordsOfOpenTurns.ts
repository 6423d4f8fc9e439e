import { isDeepStrictEqual } from 'node:util';
import { fileIdentity, isSameFile, type FileIdentity } from './fileIdentity.ts';
import type { StoredSessionRecord } from './projectSessionFileStore.ts';

/** What changes with every message of a turn, and is worth no write of its own. */
const BOOKKEEPING_FIELDS = ['updatedAt', 'messageCount'];

interface OpenRecord {
  record: StoredSessionRecord;
  identity: FileIdentity;
  isWritten: boolean;
}

/**
 * The records of conversations with an open turn. A state file holds the whole transcript, so writing it after
 * each message would make every step of a long conversation slow. As long as only bookkeeping changes, the
 * record waits here for the end of the turn; the messages themselves are safe in the log.
 */
export class RecordsOfOpenTurns {
  readonly #openBySessionId = new Map<string, OpenRecord | null>();

  begin(sessionId: string): void {
    this.#openBySessionId.set(sessionId, null);
  }

  /** The record that the state file holds or will hold; null when only the file can tell. */
  async get(sessionId: string, path: string): Promise<StoredSessionRecord | null> {
    const open = this.#openBySessionId.get(sessionId);
    return open && isSameFile(open.identity, await fileIdentity(path)) ? open.record : null;
  }

  /** Tells what was read from the state file. What a caller gave to write won't do: it may alter it. */
  async remember(sessionId: string, path: string, record: StoredSessionRecord): Promise<void> {
    if (!this.#openBySessionId.has(sessionId)) return;
    this.#openBySessionId.set(sessionId, { record, identity: await fileIdentity(path), isWritten: true });
  }

  /** Keeps a changed record for later; answers false when it has to be written now. */
  postpone(sessionId: string, record: StoredSessionRecord): boolean {
    const open = this.#openBySessionId.get(sessionId);
    if (!open) return false;
    const names = new Set([...Object.keys(open.record), ...Object.keys(record)]);
    for (const name of names) {
      if (BOOKKEEPING_FIELDS.includes(name)) continue;
      if (!isDeepStrictEqual(open.record[name], record[name])) return false;
    }
    // The caller may go on altering the rest of what it gave.
    const { updatedAt, messageCount } = record;
    open.record = { ...open.record, updatedAt, messageCount };
    open.isWritten = false;
    return true;
  }

  /** Ends the turn; answers the record that still has to be written, if any. */
  async end(sessionId: string, path: string): Promise<StoredSessionRecord | null> {
    const open = this.#openBySessionId.get(sessionId);
    this.#openBySessionId.delete(sessionId);
    if (!open || open.isWritten) return null;
    // Whatever was written since then is newer.
    return isSameFile(open.identity, await fileIdentity(path)) ? open.record : null;
  }
}
