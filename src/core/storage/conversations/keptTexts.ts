import { createHash } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isObject } from '../../../protocol/values/values.ts';
import { writeJsonAtomically } from '../files/atomicWrites.ts';
import { isMissingFileError } from '../files/fileErrors.ts';
import { createFolder, syncFolder } from '../files/folders.ts';
import { readText } from '../files/readText.ts';
import { getOrvanteelHomeDir } from '../identity.ts';

/**
 * What the user has begun to write outside of a conversation's draft: unsaved files, changes of sent messages and the
 * like. The page's own storage reaches the disk only now and then, and takes a few megabytes; here each text has a file.
 */
export class KeptTexts {
  readonly #folder: string;
  readonly #textByKey = new Map<string, string>();
  /** By key: the write that is under way, and the one that will follow it. */
  readonly #writing = new Map<string, Promise<void>>();
  readonly #waiting = new Map<string, Promise<void>>();

  private constructor(folder: string) {
    this.#folder = folder;
  }

  static async open(folder = join(getOrvanteelHomeDir(), 'desktop', 'texts')): Promise<KeptTexts> {
    const texts = new KeptTexts(folder);
    await texts.#read();
    return texts;
  }

  get all(): [key: string, text: string][] {
    return [...this.#textByKey];
  }

  /** Null takes it away. Resolves when that is on the disk. */
  keep(key: string, text: string | null): Promise<void> {
    if (text === null) this.#textByKey.delete(key);
    else this.#textByKey.set(key, text);
    // It will write the newest text.
    const waiting = this.#waiting.get(key);
    if (waiting) return waiting;
    const write = this.#writeAfter(this.#writing.get(key), key);
    this.#waiting.set(key, write);
    return write;
  }

  /** Takes this text away, unless another one has taken its place. */
  async forget(key: string, text: string) {
    if (this.#textByKey.get(key) === text) await this.keep(key, null);
  }

  async #writeAfter(earlier: Promise<void> | undefined, key: string) {
    // Whoever asked for that one has heard of its failure.
    await earlier?.catch(() => {});
    const writing = this.#write(key);
    this.#writing.set(key, writing);
    this.#waiting.delete(key);
    try {
      await writing;
    } finally {
      if (this.#writing.get(key) === writing) this.#writing.delete(key);
    }
  }

  async #write(key: string) {
    const path = join(this.#folder, `${createHash('sha256').update(key).digest('hex')}.json`);
    const text = this.#textByKey.get(key);
    if (text === undefined) {
      await rm(path, { force: true });
      await syncFolder(this.#folder).catch(error => {
        if (!isMissingFileError(error)) throw error;
      });
    } else {
      await createFolder(this.#folder);
      await writeJsonAtomically(path, { key, text });
    }
  }

  async #read() {
    const names = await readdir(this.#folder).catch(error => {
      if (!isMissingFileError(error))
        console.error('Could not look for texts that were begun earlier:', error);
      return [];
    });
    for (const name of names.filter(name => name.endsWith('.json'))) {
      try {
        const stored: unknown = JSON.parse(await readText(join(this.#folder, name)));
        if (!isObject(stored) || typeof stored.key !== 'string' || typeof stored.text !== 'string') {
          throw new Error('it holds no text.');
        }
        this.#textByKey.set(stored.key, stored.text);
      } catch (error) {
        // It stays where it is: somebody may still want to get at the words in it.
        console.error(`Could not read ${join(this.#folder, name)}:`, error);
      }
    }
  }
}
