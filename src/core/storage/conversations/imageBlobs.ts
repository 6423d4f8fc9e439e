import { createHash } from 'node:crypto';
import { readdir, readFile, rm, stat, utimes } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type {
  CanonicalMessage,
  ImageBlobReference,
  InlineImage,
} from '../../../protocol/conversation/messages.ts';
import { isObject } from '../../../protocol/values/values.ts';
import { writeFileAtomically } from '../files/atomicWrites.ts';
import { isMissingFileError } from '../files/fileErrors.ts';
import { createFolder, removeDirectoryIfEmpty } from '../files/folders.ts';
import { isStoredHistoryMessage } from './historyLog.ts';
import { someAtOnce } from '../files/someAtOnce.ts';

export const BLOB_REFERENCE_PREFIX = 'sha256:';
const BLOB_HASH_PATTERN = /^[0-9a-f]{64}$/;
/** A picture is stored moments before what refers to it. */
const SETTLING_MS = 24 * 60 * 60 * 1000;

/** Results by data text when encoding, by digest when decoding: each picture is stored and read once a call. */
type EncodingCache = Map<string, Promise<ImageBlobReference | null>>;
type DecodingCache = Map<string, Promise<Buffer | null>>;
/** A reference as it comes from a file or back from the page, which got a missing picture as a reference. */
type StoredImage = ImageBlobReference & Partial<InlineImage>;
type ImageTransform = (images: unknown[]) => Promise<unknown[]>;

const IMAGE_FIELDS = ['chat', 'images', 'messageQueue', 'unsentMessages'] as const;

/** The lists of a conversation's record whose items carry pictures. */
interface RecordWithImages {
  chat?: unknown;
  images?: unknown;
  messageQueue?: unknown;
  unsentMessages?: unknown;
  [key: string]: unknown;
}

/** The pictures of one project: each lies once in the folder, in a file named by its digest. */
export class ImageBlobs {
  readonly folder: string;

  constructor(folder: string) {
    this.folder = folder;
  }

  getBlobPath(hash: string): string {
    return join(this.folder, hash.slice(0, 2), hash);
  }

  /** Null when the data is no base64 picture; it then has to stay where it is. */
  async storeInlineImage(image: InlineImage): Promise<ImageBlobReference | null> {
    const parsed = parseInlineImage(image.data, image.mimeType);
    if (!parsed) return null;
    const { bytes, mimeType } = parsed;
    const hash = sha256(bytes);
    const path = this.getBlobPath(hash);
    await createFolder(dirname(path));
    const existing = await readFile(path).catch(error => {
      if (isMissingFileError(error)) return null;
      throw error;
    });
    if (!existing || sha256(existing) !== hash) {
      try {
        await writeFileAtomically(path, bytes);
      } catch (error) {
        // Somebody else may have put the same picture in place.
        await this.readBlob(hash).catch(() => {
          throw error;
        });
      }
    } else {
      // Whoever looks for pictures that nobody needs any more has to see that this one is about to be used.
      const now = new Date();
      await utimes(path, now, now).catch(() => {});
    }
    return { ref: BLOB_REFERENCE_PREFIX + hash, mimeType, bytes: bytes.length };
  }

  async readBlob(hash: string): Promise<Buffer> {
    if (!BLOB_HASH_PATTERN.test(hash)) throw new Error('Invalid image blob reference');
    const bytes = await readFile(this.getBlobPath(hash));
    if (sha256(bytes) !== hash) throw new Error(`Image blob hash mismatch for ${hash}`);
    return bytes;
  }

  async encodeImages(images: unknown[], cache: EncodingCache = new Map()): Promise<unknown[]> {
    return Promise.all(
      images.map(async image => {
        if (!isObject(image)) return image;
        if (isImageBlobReference(image)) {
          // Whether the blob is missing is found out at each read.
          const { data: _data, missing: _missing, ...reference } = image as StoredImage;
          return reference;
        }
        const { data, name } = image;
        if (typeof data !== 'string' || data === '') return { ...image };
        let storing = cache.get(data);
        if (!storing) cache.set(data, (storing = this.storeInlineImage(image as unknown as InlineImage)));
        const reference = await storing;
        if (!reference) return { ...image };
        return typeof name === 'string' && name !== '' ? { ...reference, name } : { ...reference };
      }),
    );
  }

  /** Never fails: a picture that can't be read is handed out as missing, and can still be stored again. */
  async decodeImages(images: unknown[], cache: DecodingCache = new Map()): Promise<unknown[]> {
    return Promise.all(
      images.map(async image => {
        if (!isImageBlobReference(image)) return isObject(image) ? { ...image } : image;
        const hash = hashOfReference(image.ref);
        let reading = cache.get(hash);
        if (!reading) {
          reading = this.readBlob(hash).catch(error => {
            console.warn(`[SessionStorage] Missing or invalid image blob ${hash}:`, error);
            return null;
          });
          cache.set(hash, reading);
        }
        const bytes = await reading;
        if (!bytes) return { ...image, data: '', missing: true };
        const { ref: _ref, bytes: _bytes, missing: _missing, data: _data, ...fields } = image as StoredImage;
        // In the order of a new picture, so that the service gets the same text again with each turn.
        return { data: `data:${image.mimeType};base64,${bytes.toString('base64')}`, ...fields };
      }),
    );
  }

  /** The record as it is stored. `changed` has, of the lists with pictures, only those that are not as in `inPlace`. */
  async encodeSession<Session extends RecordWithImages>(
    record: Session,
    inPlace: RecordWithImages | null = null,
  ): Promise<{ stored: Session; changed: RecordWithImages }> {
    const cache: EncodingCache = new Map();
    const names = IMAGE_FIELDS.filter(
      name => Array.isArray(record[name]) && record[name] === inPlace?.[name],
    );
    const unchanged = Object.fromEntries(names.map(name => [name, record[name]]));
    const others = { ...record, ...Object.fromEntries(names.map(name => [name, undefined])) };
    const changed = await transformSession(others, images => this.encodeImages(images, cache));
    return { stored: { ...changed, ...unchanged }, changed };
  }

  async decodeSession<Session extends RecordWithImages>(record: Session): Promise<Session> {
    const cache: DecodingCache = new Map();
    return transformSession(record, images => this.decodeImages(images, cache));
  }

  /** The messages as the log keeps them. */
  async encodeHistoryMessages(messages: CanonicalMessage[]): Promise<CanonicalMessage[]> {
    const cache: EncodingCache = new Map();
    return transformImageContainers(messages.filter(isStoredHistoryMessage), images =>
      this.encodeImages(images, cache),
    );
  }

  async decodeHistoryMessages(messages: CanonicalMessage[]): Promise<CanonicalMessage[]> {
    const cache: DecodingCache = new Map();
    return transformImageContainers(messages, images => this.decodeImages(images, cache));
  }

  /** The references of all pictures that nobody can be adding just now, also in another process. */
  async listSettled(): Promise<string[]> {
    const names = await readdir(this.folder, { recursive: true });
    const hashes = names.map(name => basename(name)).filter(name => BLOB_HASH_PATTERN.test(name));
    const times = await someAtOnce(hashes, async hash => (await stat(this.getBlobPath(hash))).mtimeMs);
    return hashes
      .filter((_, index) => Date.now() - times[index]! > SETTLING_MS)
      .map(hash => BLOB_REFERENCE_PREFIX + hash);
  }

  /** Removes blobs and the folders that they leave empty; answers how many there were. */
  async remove(hashes: Iterable<string>): Promise<number> {
    const folders = new Set<string>();
    let removed = 0;
    for (const hash of hashes) {
      const path = this.getBlobPath(hash);
      try {
        await rm(path);
      } catch (error) {
        if (isMissingFileError(error)) continue;
        throw error;
      }
      removed++;
      folders.add(dirname(path));
    }
    for (const folder of folders) await removeDirectoryIfEmpty(folder);
    return removed;
  }
}

/** The bytes of a base64 picture in a data URL, or null when the text is not one. */
export function parseInlineImage(
  data: string,
  fallbackMimeType?: string,
): { bytes: Buffer; mimeType: string } | null {
  const comma = data.indexOf(',');
  if (!data.startsWith('data:') || comma === -1) return null;
  const header = data.slice('data:'.length, comma);
  if (!/;base64(;|$)/i.test(header)) return null;
  const fallback = typeof fallbackMimeType === 'string' ? fallbackMimeType.trim() : '';
  const mimeType = header.split(';')[0].trim() || fallback || 'image/png';
  if (!/^image\//i.test(mimeType)) return null;
  // The decoder skips white space and reads the URL-safe alphabet too.
  const bytes = Buffer.from(data.slice(comma + 1), 'base64');
  return bytes.length > 0 ? { bytes, mimeType } : null;
}

/** Names the picture's file. */
export const hashOfReference = (reference: string) => reference.slice(BLOB_REFERENCE_PREFIX.length);

export function isImageBlobReference(value: unknown): value is ImageBlobReference {
  return (
    isObject(value) &&
    typeof value.ref === 'string' &&
    value.ref.startsWith(BLOB_REFERENCE_PREFIX) &&
    BLOB_HASH_PATTERN.test(hashOfReference(value.ref))
  );
}

/** A copy of the list in which the pictures of each item that has some are replaced. */
async function transformImageContainers<Item>(
  items: readonly Item[] | unknown,
  transform: ImageTransform,
): Promise<Item[]> {
  if (!Array.isArray(items)) return [];
  const copy = [...items];
  const replacing: Promise<void>[] = [];
  const replaceAt = async (position: number) => {
    const item = copy[position];
    copy[position] = { ...item, images: await transform(item.images) };
  };
  // Most items carry none; histories are long, so only the others cost a promise.
  for (let position = 0; position < copy.length; position++) {
    const images = copy[position]?.images;
    if (Array.isArray(images) && images.length > 0) replacing.push(replaceAt(position));
  }
  await Promise.all(replacing);
  return copy;
}

/** Every blob reference at any depth, in the order met. */
function findImageReferences(value: unknown, found: StoredImage[] = []): StoredImage[] {
  if (isImageBlobReference(value)) found.push(value);
  else if (typeof value === 'object' && value !== null) {
    for (const child of Object.values(value)) findImageReferences(child, found);
  }
  return found;
}

export function findSessionImageReferences(record: RecordWithImages): StoredImage[] {
  const { chat, images, messageQueue, unsentMessages } = record;
  return findImageReferences({ chat, images, messageQueue, unsentMessages });
}

export function collectSessionImageReferences(record: RecordWithImages): string[] {
  return findSessionImageReferences(record).map(image => image.ref);
}

async function transformSession<Session extends RecordWithImages>(
  record: Session,
  transform: ImageTransform,
): Promise<Session> {
  const [chat, images, messageQueue, unsentMessages] = await Promise.all([
    transformImageContainers(record.chat, transform),
    transform(Array.isArray(record.images) ? record.images : []),
    transformImageContainers(record.messageQueue, transform),
    transformImageContainers(record.unsentMessages, transform),
  ]);
  return {
    ...record,
    chat,
    images,
    messageQueue,
    ...(record.unsentMessages !== undefined && { unsentMessages }),
  };
}

function sha256(bytes: Uint8Array) {
  return createHash('sha256').update(bytes).digest('hex');
}
