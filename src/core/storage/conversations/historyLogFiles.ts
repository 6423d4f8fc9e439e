import { open, truncate } from 'node:fs/promises';
import { join } from 'node:path';
import { keepDamagedFile, writeFileAtomically, writeJsonLinesAtomically } from '../files/atomicWrites.ts';
import { createFolder, syncFolder } from '../files/folders.ts';
import { readTextIfPresent } from '../files/readText.ts';
import { fileIdentity, identityOf, isSameFile, type FileIdentity } from '../files/fileIdentity.ts';
import {
  compactedHistory,
  createHistoryEvent,
  historyAfter,
  parseSessionHistory,
  type HistoryEvent,
  type HistoryEventBody,
  withLossNoted,
  type ReplayedHistory,
} from './historyLog.ts';
import { NewerFileError } from './newerFileError.ts';
import { RecentlyUsed } from '../files/recentlyUsed.ts';

export const HISTORY_FILE_NAME = 'history.jsonl';
const HISTORY_COMPACTION_MIN_EVENTS = 256;
const KEPT_HISTORY_BYTES = 16 * 1024 * 1024;
const HISTORY_COMPACTION_MIN_BYTES = 1024 * 1024;

/** What has to be known of a log to write behind its end without reading it. */
interface LogState {
  lastSequence: number;
  eventCount: number;
  messageCount: number;
  /** The file doesn't end with a whole line, so nothing may be written behind it. */
  needsRepair: boolean;
  /** The log's content without its history takes at least this much, when that was measured. */
  contentBytes?: number;
  identity: FileIdentity;
}

/** Many messages may follow before somebody asks for them again, so they wait as they were written. */
interface KeptHistory {
  history: ReplayedHistory;
  newLines: string[];
}

/**
 * The history logs of one project's conversations. Every method has to run in the project's queue: a log
 * read while another write goes on would pair the old last number with the new file.
 */
export class HistoryLogFiles {
  readonly #getSessionDirectory: (sessionId: string) => string;
  readonly #stateBySessionId = new Map<string, LogState>();
  /** What the logs used last say, as long as their states hold. A turn begins by reading all of its log. */
  readonly #histories = new RecentlyUsed<KeptHistory>(KEPT_HISTORY_BYTES);

  constructor(getSessionDirectory: (sessionId: string) => string) {
    this.#getSessionDirectory = getSessionDirectory;
  }

  /** Forgets what is known of a log, because it is removed. */
  forget(sessionId: string): void {
    this.#stateBySessionId.delete(sessionId);
    this.#histories.delete(sessionId);
  }

  /** The number of the last event that is sure to be on the disk; undefined while nobody has read the log. */
  lastSequence(sessionId: string): number | undefined {
    return this.#stateBySessionId.get(sessionId)?.lastSequence;
  }

  /** Replays a log. Only a read that a write follows repairs the file; to look at it changes nothing. */
  async read(sessionId: string, { repair = false } = {}): Promise<ReplayedHistory> {
    const path = this.path(sessionId);
    const known = this.#stateBySessionId.get(sessionId);
    if (known && !known.needsRepair && isSameFile(known.identity, await fileIdentity(path))) {
      const kept = this.#histories.get(sessionId);
      if (kept) return upToDate(kept);
    }
    const raw = (await readTextIfPresent(path)) ?? '';
    const parsed = parseSessionHistory(raw, sessionId);
    const { history } = parsed;
    if (history.isNewer) throw new NewerFileError();
    // A write can also be cut off just before its last line feed.
    let needsRepair = history.hasInvalidSuffix || (raw !== '' && !raw.endsWith('\n'));
    if (needsRepair && repair) {
      if (history.losesWholeLines) await keepDamagedFile(path);
      await writeFileAtomically(path, parsed.validContent);
      needsRepair = false;
    }
    const identity = await fileIdentity(path);
    this.#stateBySessionId.set(sessionId, {
      lastSequence: history.lastSequence,
      eventCount: history.eventCount,
      messageCount: history.messages.length,
      needsRepair,
      contentBytes: known && isSameFile(known.identity, identity) ? known.contentBytes : undefined,
      identity,
    });
    if (history.hasInvalidSuffix) this.#histories.delete(sessionId);
    else this.#histories.set(sessionId, { history, newLines: [] }, identity.size);
    return history;
  }

  /** Writes the events that `build` makes from the number of messages in the log. */
  async append(sessionId: string, build: (messageCount: number) => HistoryEventBody[]): Promise<void> {
    const known = this.#stateBySessionId.get(sessionId);
    const identity = await fileIdentity(this.path(sessionId));
    if (!known || known.needsRepair || !isSameFile(known.identity, identity)) {
      await this.read(sessionId, { repair: true });
    }
    await this.#appendEvents(sessionId, build(this.#stateBySessionId.get(sessionId)!.messageCount));
  }

  /** Writes the events that `build` makes from all that the log says. */
  async readAndAppend(
    sessionId: string,
    build: (history: ReplayedHistory) => HistoryEventBody[],
  ): Promise<void> {
    const history = await this.read(sessionId, { repair: true });
    await this.#appendEvents(sessionId, build(history));
  }

  /** Writes the first events of a log; answers false when it holds something already. */
  async create(sessionId: string, bodies: HistoryEventBody[]): Promise<boolean> {
    const { size } = await fileIdentity(this.path(sessionId));
    if (size > 0) return false;
    const events = bodies.map((body, index) => createHistoryEvent(sessionId, index + 1, body));
    await this.#write(sessionId, events, { lastSequence: 0, messageCount: 0 });
    return true;
  }

  /** Rewrites a log as one snapshot of what it says. */
  async compact(sessionId: string, { preserveMeta = true } = {}): Promise<void> {
    const history = await this.read(sessionId, { repair: true });
    if (history.eventCount === 0) return;
    const { lastSequence } = history;
    await this.#write(sessionId, compactedHistory(sessionId, history, preserveMeta), {
      lastSequence,
      messageCount: 0,
    });
  }

  /**
   * Keeps a log that has lost messages, and puts in its place what is left of it, with a note of the loss. Only for
   * whoever loads the conversation: the note moves all messages, and a run has counted them before. The log once had
   * events up to `lostSequence`.
   */
  async noteLoss(sessionId: string, lostSequence: number): Promise<ReplayedHistory> {
    const path = this.path(sessionId);
    const history = await this.read(sessionId);
    try {
      const { size } = await fileIdentity(path);
      const noted = withLossNoted(history, size > 0 ? await keepDamagedFile(path) : '', lostSequence);
      const { lastSequence } = noted;
      await this.#write(sessionId, compactedHistory(sessionId, noted, true), {
        lastSequence,
        messageCount: 0,
      });
      return await this.read(sessionId);
    } catch (error) {
      // Such as a full disk. To show the conversation is possible all the same.
      console.warn(`[SessionStorage] Could not repair the damaged history of ${sessionId}:`, error);
      return withLossNoted(history, path, lostSequence);
    }
  }

  /** Compacts a log once it holds much more than its content. */
  async compactIfNeeded(sessionId: string): Promise<void> {
    if (!this.#stateBySessionId.has(sessionId)) await this.read(sessionId);
    const { eventCount, messageCount, identity, ...state } = this.#stateBySessionId.get(sessionId)!;
    if (eventCount < HISTORY_COMPACTION_MIN_EVENTS) return;
    if (eventCount <= Math.max(HISTORY_COMPACTION_MIN_EVENTS, 2 * messageCount + 32)) {
      if (identity.size <= HISTORY_COMPACTION_MIN_BYTES) return;
      // Long conversations would otherwise be read and written out at the end of every turn.
      if (identity.size <= 2 * (state.contentBytes ?? 0)) return;
      const measured = contentBytes(await this.read(sessionId));
      this.#stateBySessionId.get(sessionId)!.contentBytes = measured;
      if (identity.size <= 2 * measured) return;
    }
    await this.compact(sessionId);
  }

  async #appendEvents(sessionId: string, bodies: HistoryEventBody[]) {
    if (bodies.length === 0) return;
    const state = this.#stateBySessionId.get(sessionId)!;
    const events = bodies.map((body, index) =>
      createHistoryEvent(sessionId, state.lastSequence + 1 + index, body),
    );
    const lines = events.map(event => JSON.stringify(event));
    const path = this.path(sessionId);
    const folder = this.#getSessionDirectory(sessionId);
    await createFolder(folder);

    // Until the write is known to be whole, the next one has to read the file.
    this.#stateBySessionId.delete(sessionId);
    const file = await open(path, 'a', 0o600);
    let identity: FileIdentity;
    try {
      await file.writeFile(lines.map(line => `${line}\n`).join(''));
      await file.sync();
      if (state.identity.size === 0) await syncFolder(folder);
      identity = identityOf(await file.stat());
    } catch (error) {
      // The caller is told that nothing was written, and would write the same again.
      await truncate(path, state.identity.size).catch(() => {});
      throw error;
    } finally {
      await file.close();
    }
    this.#stateBySessionId.set(sessionId, {
      ...stateAfter(state, events),
      eventCount: state.eventCount + events.length,
      identity,
    });
    const kept = this.#histories.get(sessionId);
    if (!kept) return;
    kept.newLines.push(...lines);
    this.#histories.set(sessionId, kept, identity.size);
  }

  async #write(sessionId: string, events: HistoryEvent[], before: LogEnd) {
    this.#histories.delete(sessionId);
    await writeJsonLinesAtomically(this.path(sessionId), events);
    this.#stateBySessionId.set(sessionId, {
      ...stateAfter(before, events),
      eventCount: events.length,
      identity: await fileIdentity(this.path(sessionId)),
    });
  }

  path(sessionId: string): string {
    return join(this.#getSessionDirectory(sessionId), HISTORY_FILE_NAME);
  }
}

type LogEnd = Pick<LogState, 'lastSequence' | 'messageCount' | 'contentBytes'>;

function upToDate(kept: KeptHistory): ReplayedHistory {
  const events = kept.newLines.splice(0).map(line => JSON.parse(line) as HistoryEvent);
  if (events.length > 0) kept.history = historyAfter(kept.history, events);
  return kept.history;
}

/** What a log's state becomes when these events follow. */
function stateAfter({ lastSequence, messageCount, contentBytes }: LogEnd, events: HistoryEvent[]) {
  for (const event of events) {
    lastSequence = event.seq;
    if (event.type === 'message') messageCount++;
    if (event.type === 'replace_messages') messageCount = event.messages.length;
    // Only appending is sure not to make the content smaller.
    if (event.type === 'replace_messages' || event.type === 'update_message') contentBytes = undefined;
  }
  return { lastSequence, messageCount, contentBytes, needsRepair: false };
}

function contentBytes({ messages, displayTexts, meta }: ReplayedHistory) {
  const snapshot = { messages, displayTexts: displayTexts.map(text => text ?? null), meta };
  return Buffer.byteLength(JSON.stringify(snapshot));
}
