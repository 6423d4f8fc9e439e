import { appendFile, readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isSideChatId } from '../../../protocol/workspace/workbench.ts';
import { fileIdentity } from '../files/fileIdentity.ts';
import { isMissingFileError } from '../files/fileErrors.ts';
import { createFolder } from '../files/folders.ts';
import { readTextIfPresent } from '../files/readText.ts';
import { HISTORY_FILE_NAME } from './historyLogFiles.ts';
import {
  BLOB_REFERENCE_PREFIX,
  collectSessionImageReferences,
  hashOfReference,
  isImageBlobReference,
  type ImageBlobs,
} from './imageBlobs.ts';
import { readRecord, STATE_FILE_NAME, type StateFiles } from './stateFiles.ts';

const BLOB_REFERENCE = new RegExp(`${BLOB_REFERENCE_PREFIX}[0-9a-f]{64}`, 'g');
/** In a conversation's folder: the references of all pictures that it has ever had. */
const PICTURES_FILE_NAME = 'pictures.txt';

/** What the project's store has of its own. */
interface ProjectFiles {
  readonly blobs: ImageBlobs;
  readonly stateFiles: StateFiles;
  readonly folderOf: (sessionId: string) => string;
  /** Of all conversations. */
  readonly listFolders: () => Promise<string[]>;
  /** Nobody writes meanwhile. */
  readonly enqueue: (operation: () => Promise<void>) => Promise<void>;
}

/** Finds and removes the pictures of a project that nothing uses any more. All conversations share them. */
export class UnusedPictures {
  readonly #files: ProjectFiles;
  /** By conversation, those of its pictures that are noted in its folder. */
  readonly #notedBySessionId = new Map<string, Set<string>>();
  #removing: Promise<unknown> = Promise.resolve();

  constructor(files: ProjectFiles) {
    this.#files = files;
  }

  /** A picture may be taken out of the conversation again, and has to go with it all the same. */
  async note(sessionId: string, references: string[]) {
    if (references.length === 0) return;
    const path = join(this.#files.folderOf(sessionId), PICTURES_FILE_NAME);
    try {
      let noted = this.#notedBySessionId.get(sessionId);
      if (!noted) {
        noted = new Set(await readReferences(path));
        this.#notedBySessionId.set(sessionId, noted);
      }
      const added = [...new Set(references)].filter(reference => !noted.has(reference));
      if (added.length === 0) return;
      await createFolder(dirname(path));
      await appendFile(path, added.map(reference => `${reference}\n`).join(''), { mode: 0o600 });
      for (const reference of added) noted.add(reference);
    } catch (error) {
      console.warn(`[SessionStorage] Could not note the pictures of ${sessionId}:`, error);
    }
  }

  /** For a conversation that is about to be deleted: all pictures that it has or had, also when its files are damaged. */
  async takeReferences(sessionId: string): Promise<string[]> {
    this.#notedBySessionId.delete(sessionId);
    const folder = this.#files.folderOf(sessionId);
    try {
      const noted = await readReferences(join(folder, PICTURES_FILE_NAME));
      const present = [
        ...(await readReferences(join(folder, STATE_FILE_NAME))),
        ...(await historyReferences(folder)),
      ];
      // Older versions noted none, and left behind what was taken out.
      const isFromBefore = present.length > 0 && noted.length === 0;
      return [...noted, ...present, ...(isFromBefore ? await this.#files.blobs.listSettled() : [])];
    } catch (error) {
      console.warn(
        `[SessionStorage] Could not inspect image references for deleted session ${sessionId}:`,
        error,
      );
      return [];
    }
  }

  /** Removes those of these pictures, which a conversation has had until now, that no other one has. */
  remove(sessionId: string, references: string[]) {
    if (references.length === 0) return;
    const removing = this.#remove(references).catch(error => {
      console.warn(`[SessionStorage] Background image cleanup failed for ${sessionId}:`, error);
    });
    this.#removing = Promise.all([this.#removing, removing]);
  }

  /** Settles when the pictures of deleted conversations are gone. */
  get removed(): Promise<unknown> {
    return this.#removing;
  }

  async #remove(references: string[]): Promise<void> {
    const { blobs, stateFiles, listFolders, enqueue } = this.#files;
    const candidates = new Set(references.filter(ref => isImageBlobReference({ ref })));
    const keep = (reference: string) => candidates.delete(reference);
    const stampByFolder = new Map<string, string>();
    const readOthers = async () => {
      const folders = await listFolders();
      const stamps = await Promise.all(folders.map(stampOf));
      for (const [index, folder] of folders.entries()) {
        if (candidates.size === 0) return;
        if (stampByFolder.get(folder) === stamps[index]) continue;
        stampByFolder.set(folder, stamps[index]);
        const record = await readRecord(join(folder, STATE_FILE_NAME));
        if (record) collectSessionImageReferences(record).forEach(keep);
        (await historyReferences(folder)).forEach(keep);
      }
    };
    // That can take seconds. While everybody waits, only what has changed meanwhile is read.
    await readOthers();
    if (candidates.size === 0) return;
    await enqueue(async () => {
      await readOthers();
      for (const sessionId of stateFiles.unwritten) {
        const record = await stateFiles.read(sessionId);
        if (record) collectSessionImageReferences(record).forEach(keep);
      }
      await blobs.remove([...candidates].map(hashOfReference));
    });
  }
}

/** The references in a conversation's log, in its side chats and in what was kept of its damaged files. */
async function historyReferences(folder: string): Promise<string[]> {
  const references: string[] = [];
  for (const name of (await namesIn(folder)).filter(isHistoryFile)) {
    references.push(...(await readReferences(join(folder, name))));
  }
  return references;
}

/** Changes whenever one of the files does that can refer to pictures. */
async function stampOf(folder: string): Promise<string> {
  const files = (await namesIn(folder)).filter(name => name === STATE_FILE_NAME || isHistoryFile(name));
  return JSON.stringify(
    await Promise.all(files.map(async name => [name, await fileIdentity(join(folder, name))])),
  );
}

/** None if the conversation has been deleted. */
async function namesIn(folder: string): Promise<string[]> {
  return readdir(folder).catch(error => {
    if (isMissingFileError(error)) return [];
    throw error;
  });
}

/** Also what was kept of a damaged one. */
const isHistoryFile = (name: string) =>
  name === HISTORY_FILE_NAME || name.includes('.damaged') || isSideChatId(name.replace(/\.json$/, ''));

/** Damaged text can't be parsed, and to keep a picture that is only spoken of costs little. */
export async function readReferences(path: string): Promise<string[]> {
  return (await readTextIfPresent(path))?.match(BLOB_REFERENCE) ?? [];
}
