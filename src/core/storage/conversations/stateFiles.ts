import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { isObject } from '../../../protocol/values/values.ts';
import { writeFileAtomically } from '../files/atomicWrites.ts';
import { createFolder } from '../files/folders.ts';
import { readTextIfPresent } from '../files/readText.ts';
import { fileIdentity, isSameFile, type FileIdentity } from '../files/fileIdentity.ts';
import { NewerFileError } from './newerFileError.ts';
import { RecentlyUsed } from '../files/recentlyUsed.ts';

/** In a conversation's folder. */
export const STATE_FILE_NAME = 'desktop.json';
const FILE_SESSION_STORAGE_VERSION = 1;
const KEPT_RECORD_BYTES = 16 * 1024 * 1024;

/** A conversation's record as its state file holds it; pictures are blob references. */
export interface StoredSessionRecord {
  id: string;
  [key: string]: unknown;
}

/** The whole content of a state file. */
interface SessionEnvelope {
  storageVersion: number;
  session: StoredSessionRecord;
}

interface KnownRecord {
  record: StoredSessionRecord;
  /** Of the fields that have been written out before: a transcript is long, and most changes leave it alone. */
  bytesByField: Map<string, Buffer>;
  /** Of the file that holds the record, or an earlier one of it. */
  identity: FileIdentity;
}

/**
 * The state files of one project's conversations. Changes gather here until they are written: a file holds the whole
 * transcript, so that writing it for each of them would take long. Changes and writes have to run in the project's queue.
 */
export class StateFiles {
  readonly #getPath: (sessionId: string) => string;
  readonly #recent = new RecentlyUsed<KnownRecord>(KEPT_RECORD_BYTES);
  /** Those that are newer than their files. */
  readonly #unwritten = new Map<string, KnownRecord>();

  constructor(getPath: (sessionId: string) => string) {
    this.#getPath = getPath;
  }

  /** The newest record, or null. Many share it, so nobody may change anything in it. */
  async read(sessionId: string): Promise<StoredSessionRecord | null> {
    const path = this.#getPath(sessionId);
    // Asked before reading: what is written meanwhile makes the identity old, never the record.
    const identity = await fileIdentity(path);
    const known = this.#unwritten.get(sessionId) ?? this.#recent.get(sessionId);
    if (known && isSameFile(known.identity, identity)) return known.record;
    const record = await readRecord(path);
    if (!record) return null;
    if (record.id !== sessionId) throw new Error(`Session file ID mismatch for ${sessionId}`);
    this.#recent.set(sessionId, { record, bytesByField: new Map(), identity }, identity.size);
    return record;
  }

  /** Takes a record that `write` will put in the place of the one that was read last. */
  async change(sessionId: string, record: StoredSessionRecord): Promise<StoredSessionRecord> {
    const known = this.#unwritten.get(sessionId) ?? this.#recent.get(sessionId);
    const changed: StoredSessionRecord = { id: sessionId };
    const bytesByField = new Map<string, Buffer>();
    for (const [name, value] of Object.entries(record)) {
      const isSame = known !== undefined && value === known.record[name];
      const bytes = encode(value, known?.record[name], known?.bytesByField.get(name));
      if (!bytes) continue;
      bytesByField.set(name, bytes);
      // Whoever has made the others may go on changing them.
      changed[name] = isSame ? value : ownCopy(value, known?.record[name]);
    }
    const identity = await fileIdentity(this.#getPath(sessionId));
    this.#unwritten.set(sessionId, { record: changed, bytesByField, identity });
    return changed;
  }

  /** Brings the file up to date. After a failure the record is again what the file says. */
  async write(sessionId: string): Promise<void> {
    const known = this.#unwritten.get(sessionId);
    if (!known) return;
    try {
      const written = await this.#writeFile(sessionId, known);
      this.#unwritten.delete(sessionId);
      this.#recent.set(sessionId, written, written.identity.size);
    } catch (error) {
      this.forget(sessionId);
      throw error;
    }
  }

  /** The conversations whose files are behind. */
  get unwritten(): string[] {
    return [...this.#unwritten.keys()];
  }

  isUnwritten(sessionId: string): boolean {
    return this.#unwritten.has(sessionId);
  }

  forget(sessionId: string): void {
    this.#unwritten.delete(sessionId);
    this.#recent.delete(sessionId);
  }

  async #writeFile(sessionId: string, known: KnownRecord): Promise<KnownRecord> {
    const parts: Buffer[] = [Buffer.from(`{"storageVersion":${FILE_SESSION_STORAGE_VERSION},"session":{`)];
    for (const [name, value] of known.bytesByField) {
      parts.push(Buffer.from(`${parts.length > 1 ? ',' : ''}${JSON.stringify(name)}:`), value);
    }
    parts.push(Buffer.from('}}'));
    const bytes = Buffer.concat(parts);
    const path = this.#getPath(sessionId);
    await createFolder(dirname(path));
    await writeFileAtomically(path, bytes);
    if (!bytes.equals(await readFile(path)))
      throw new Error(`Failed to verify session file for ${sessionId}`);
    return { ...known, identity: await fileIdentity(path) };
  }
}

/** As JSON; nothing for a value that JSON leaves out. A list that has only grown isn't written out anew. */
function encode(value: unknown, known: unknown, knownBytes: Buffer | undefined): Buffer | undefined {
  if (knownBytes && value === known) return knownBytes;
  const isGrown =
    knownBytes &&
    Array.isArray(value) &&
    Array.isArray(known) &&
    known.length > 0 &&
    known.length < value.length &&
    known.every((item, index) => item === value[index]);
  if (isGrown) {
    const added = JSON.stringify(value.slice(known.length));
    return Buffer.concat([knownBytes.subarray(0, -1), Buffer.from(`,${added.slice(1)}`)]);
  }
  const text = JSON.stringify(value);
  return text === undefined ? undefined : Buffer.from(text);
}

/** What is known already stays the same object, so that others can tell at once what is new. */
function ownCopy(value: unknown, known: unknown) {
  const copy = (data: unknown) => JSON.parse(JSON.stringify(data));
  if (!Array.isArray(value) || !Array.isArray(known)) return copy(value);
  const change = value.findIndex((item, index) => item !== known[index]);
  const kept = change === -1 ? value.length : change;
  return [...value.slice(0, kept), ...copy(value.slice(kept))];
}

export async function readRecord(path: string): Promise<StoredSessionRecord | null> {
  const envelope = await readEnvelope(path);
  if (!envelope) return null;
  if (envelope.storageVersion > FILE_SESSION_STORAGE_VERSION) throw new NewerFileError();
  return envelope.session;
}

/** The content of a state file as it lies on the disk, also that of a newer version; null when there is none. */
export async function readEnvelope(path: string): Promise<SessionEnvelope | null> {
  const text = await readTextIfPresent(path);
  if (text === null) return null;
  const envelope: unknown = JSON.parse(text);
  if (!isSessionEnvelope(envelope)) throw new InvalidSessionFileError('Invalid Orvanteel session file');
  return envelope;
}

/** Whether the file could be read, but holds no record. */
export function isDamage(error: unknown): boolean {
  return error instanceof SyntaxError || error instanceof InvalidSessionFileError;
}

class InvalidSessionFileError extends Error {}

function isSessionEnvelope(value: unknown): value is SessionEnvelope {
  const { storageVersion, session } = (value ?? {}) as Partial<SessionEnvelope>;
  if (typeof session?.id !== 'string' || !(Number(storageVersion) >= FILE_SESSION_STORAGE_VERSION))
    return false;
  // Nobody knows yet what a newer one holds.
  if (Number(storageVersion) > FILE_SESSION_STORAGE_VERSION) return true;
  const { title, composerDraftText, chat } = session;
  return (
    [title, composerDraftText].every(isTextIfAny) &&
    (!Array.isArray(chat) || chat.every(row => isObject(row) && isTextIfAny(row.text)))
  );
}

/** Old records leave some out. */
const isTextIfAny = (value: unknown) => value === undefined || value === null || typeof value === 'string';
