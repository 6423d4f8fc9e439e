import { closeSync, constants, fstatSync, fsyncSync, openSync, readSync, writeSync } from 'node:fs';
import { constants as os, setPriority } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { lowerCase } from './patternTrigrams.ts';
import { statusOf } from './fileStatus.ts';
import {
  ALWAYS_SEARCHED,
  fingerprintOf,
  FRESH_MS,
  INDEXED,
  LEFT_OUT,
  SegmentWriter,
  UNSETTLED,
} from './segment.ts';

const CHUNK_BYTES = 1024 * 1024;
/** Reading larger ones, mostly logs and data, would keep the others waiting. */
const MAX_INDEXED_BYTES = 32 * 1024 * 1024;
/** ripgrep skips a file with a NUL byte in this much of its beginning. */
const BINARY_CHECK_BYTES = 64 * 1024;

/** A program of its own: reads the files named on its standard input, and writes a segment about them. Those that
 *  are gone or change meanwhile aren't in it. What had been written to the files by the given time must have reached
 *  the disk. */
export async function indexFiles(root: string, segmentPath: string, writtenBackAt: number): Promise<void> {
  setPriority(os.priority.PRIORITY_LOW);
  const paths = (await text(process.stdin)).split('\0').filter(Boolean);
  const segment = new SegmentWriter();
  const reader = new TrigramReader();
  for (const path of paths) addFile(segment, reader, root, path, writtenBackAt);
  const file = openSync(segmentPath, 'wx', 0o600);
  for (const part of segment.encode()) {
    for (let done = 0; done < part.length;) done += writeSync(file, part, done);
  }
  fsyncSync(file);
  closeSync(file);
}

function addFile(
  segment: SegmentWriter,
  reader: TrigramReader,
  root: string,
  path: string,
  writtenBackAt: number,
) {
  const fullPath = join(root, path);
  let file;
  try {
    // A pipe that took the file's place would keep us waiting, and a link would lead elsewhere.
    file = openSync(fullPath, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0));
  } catch {
    const status = statusOf(fullPath);
    // ripgrep tells of those that can't be read, so it has to see them.
    if (status?.isFile()) segment.add(path, fingerprintOf(status), ALWAYS_SEARCHED);
    return;
  }
  try {
    const status = fstatSync(file);
    if (!status.isFile()) return;
    if (status.ctimeMs > writtenBackAt - FRESH_MS) {
      segment.add(path, fingerprintOf(status), UNSETTLED);
      return;
    }
    const content =
      status.size > MAX_INDEXED_BYTES ? { kind: ALWAYS_SEARCHED, trigrams: undefined } : reader.read(file);
    const { ctimeMs, size } = fstatSync(file);
    if (ctimeMs !== status.ctimeMs || size !== status.size) return;
    segment.add(path, fingerprintOf(status), content.kind, content.trigrams);
  } finally {
    closeSync(file);
  }
}

const LOWER_CASE = Uint8Array.from({ length: 256 }, (_, byte) => lowerCase(byte));

class TrigramReader {
  readonly #chunk = Buffer.alloc(CHUNK_BYTES);
  /** A bit for each trigram. */
  readonly #seen = new Uint32Array(1 << 19);
  #found = new Uint32Array(1 << 16);
  #count = 0;

  read(file: number): { kind: number; trigrams?: Uint32Array } {
    let kind = INDEXED;
    let trigram = 0;
    let bytesInLine = 0;
    for (let start = 0, length; (length = readSync(file, this.#chunk, 0, CHUNK_BYTES, start));) {
      const bytes = this.#chunk.subarray(0, length);
      if (start === 0) {
        if (isUtf16(bytes)) kind = ALWAYS_SEARCHED;
        else if (isBinary(bytes)) kind = LEFT_OUT;
      }
      if (foldsToAscii(bytes)) kind = ALWAYS_SEARCHED;
      if (kind !== INDEXED) break;
      // The next chunk begins with the last two bytes again, so that no sign is torn apart.
      const isLast = length < CHUNK_BYTES;
      const end = isLast ? length : length - 2;
      for (let position = 0; position < end; position++) {
        const byte = LOWER_CASE[bytes[position]];
        // No pattern relies on the end of a line.
        if (byte === 0x0a) {
          bytesInLine = 0;
          continue;
        }
        trigram = ((trigram << 8) | byte) & 0xffffff;
        if (++bytesInLine < 3 || (this.#seen[trigram >> 5] & (1 << (trigram & 31))) !== 0) continue;
        this.#seen[trigram >> 5] |= 1 << (trigram & 31);
        if (this.#count === this.#found.length) this.#grow();
        this.#found[this.#count++] = trigram;
      }
      start += end;
    }
    const trigrams = this.#found.slice(0, this.#count);
    for (const each of trigrams) this.#seen[each >> 5] = 0;
    this.#count = 0;
    return kind === INDEXED ? { kind, trigrams } : { kind };
  }

  #grow() {
    const found = new Uint32Array(this.#found.length * 2);
    found.set(this.#found);
    this.#found = found;
  }
}

/** ripgrep translates such files before it searches them. */
function isUtf16(bytes: Buffer): boolean {
  return bytes.length >= 2 && ['fffe', 'feff'].includes(bytes.toString('hex', 0, 2));
}

function isBinary(bytes: Buffer): boolean {
  const nul = bytes.indexOf(0);
  // The first three bytes are searched by themselves when a line ends there.
  return nul >= 0 && nul < BINARY_CHECK_BYTES && !bytes.subarray(0, 3).includes(0x0a);
}

/** "ſ" and the Kelvin sign match "s" and "k" when the case is ignored. */
function foldsToAscii(bytes: Buffer): boolean {
  return bytes.includes('\u017f') || bytes.includes('\u212a');
}
